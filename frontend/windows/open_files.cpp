/*
 * Finds the text window that shows a given file and, before a model runs, offers to save changed
 * files that the model's text names. Both compare paths through isSameFile(). saveDataOf() goes
 * through the open windows and passes over a file whose present text version was already declined
 * for this model.
 */
#include "frontend/windows/open_files.h"

#include <QDir>
#include <QFileInfo>
#include <QMessageBox>
#include <QRegularExpression>

#include "frontend/windows/main_window.h"
#include "frontend/windows/text_window.h"

namespace karst {

namespace {

/// Also by another road to it. Files that don't exist (any more) have only their names to compare.
bool isSameFile(const QString& path, const QString& other) {
  const QFileInfo one(path), two(other);
  if (QDir::cleanPath(one.absoluteFilePath()) == QDir::cleanPath(two.absoluteFilePath())) return true;
  // A missing file has an empty canonical path, so without the checks two missing files would
  // count as the same.
  return one.exists() && two.exists() && one.canonicalFilePath() == two.canonicalFilePath();
}

/// Whether the text names the file, from its own folder, and not as one to write: "@TEXT('file') = X".
bool reads(const QString& text, const QString& folder, const QString& file) {
  const QString name = QRegularExpression::escape(QFileInfo(file).fileName());
  // Captures the path up to a closing quote or parenthesis. In "@FILE('data.txt');" the lookahead
  // meets ";" and the name counts; in "@TEXT('out.txt') = X" it gets past ")" to "=" and the match
  // is dropped.
  const QRegularExpression naming("([^'\"(\\n]*" + name + ")['\")](?![^;)\\n]*\\)?\\s*=)");
  for (const QRegularExpressionMatch& match : naming.globalMatch(text))
    if (isSameFile(QDir(folder).absoluteFilePath(match.captured(1).trimmed()), file)) return true;
  return false;
}

}  // namespace

TextWindow* windowOfFile(const MainWindow& main, const QString& path, const TextWindow* except) {
  for (DocumentWindow* window : main.windows()) {
    auto* const text = qobject_cast<TextWindow*>(window);
    if (text && text != except && !text->path().isEmpty() && isSameFile(text->path(), path)) return text;
  }
  return nullptr;
}

bool saveDataOf(const MainWindow& main, TextWindow& model) {
  const QString text = model.text();
  for (DocumentWindow* window : main.windows()) {
    auto* const data = qobject_cast<TextWindow*>(window);
    if (!data || data == &model || data->path().isEmpty() || !data->isChanged()) continue;
    int& leftUnsaved = model.runChoices.leftUnsaved[data->path()];
    if (leftUnsaved == data->textVersion() || !reads(text, model.folder(), data->path())) continue;
    const auto answer =
        QMessageBox::question(model.window(), "Karst",
                              model.name() + " reads " + data->path() +
                                  ", which has changes that are not saved yet.\n\nSave them first?",
                              QMessageBox::Save | QMessageBox::No | QMessageBox::Cancel);
    // Kept with the model, so the question comes back only when this data has another text
    // version.
    if (answer == QMessageBox::No) leftUnsaved = data->textVersion();
    if (answer == QMessageBox::Cancel || (answer == QMessageBox::Save && !data->save())) return false;
  }
  return true;
}

}  // namespace karst
