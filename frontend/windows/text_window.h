#pragma once

#include <QDateTime>
#include <QTimer>
#include <functional>
#include <map>

#include "frontend/core/solution_request.h"
#include "frontend/core/text_files.h"
#include "frontend/windows/document_window.h"
#include "frontend/windows/look_dialog.h"

class QSplitter;

namespace karst {

class FindBar;
class MainWindow;
class TextEditor;

/// A window with a text: a model, data, a script, a report.
class TextWindow : public DocumentWindow {
  Q_OBJECT

 public:
  TextWindow(MainWindow& main, WindowKind kind);

  const QString& path() const { return path_; }          ///< empty until it is saved
  const QString& baseName() const { return baseName_; }  ///< of the file, or a name for a new text
  /// In titles, its own and those of its reports: "plan", or "plan (north)" beside another one.
  QString name() const;
  void setBaseName(const QString& name);
  QString folder() const;  ///< from where file names in a model count

  QString text() const;
  void setText(const QString& text);  ///< unchanged, with nothing to undo
  void setChanged(bool changed);
  void goToLine(int line);  ///< from 1
  void useRowSyntax();      ///< the model turned out to be written row by row

  bool load(const QString& path);  ///< false after a message
  bool readAgain();                ///< if the file holds something else; false after a message
  void followFile();               ///< quietly, as long as the window has no changes of its own
  bool save();                     ///< false = not saved: cancelled, or failed with a message
  bool saveAs();                   ///< asks for a name

  int textVersion() const { return textVersion_; }  ///< another one after each change

  /// What the user chose last for runs of this model.
  struct RunChoices {
    int scenario = 1;
    LineRange lines;
    SolutionRequest solution;
    std::map<QString, int> leftUnsaved;  ///< files that it reads, with versions of changes not to be saved
  } runChoices;

  TextEditor& editor() const { return *editor_; }

  /// The factory of the outline beside a model's text; to be set before the first window opens.
  using MakeOutline = std::function<QWidget*(TextWindow&)>;
  static void makeOutlinesWith(MakeOutline makeOutline);
  QWidget* outline() const { return outline_; }  ///< null beside other texts
  void showOutline(bool on);

  QString tabText() const override;
  bool isEmpty() const override;
  bool isChanged() const override;
  bool hasSelection() const override;
  bool overwrites() const override;
  bool isOutlineShown() const override;
  std::optional<CaretPlace> caret() const override;
  bool mayClose() override;
  std::optional<bool> canDo(CommandId id) const override;
  void carryOut(CommandId id) override;

 protected:
  void closeEvent(QCloseEvent* event) override;
  bool eventFilter(QObject* watched, QEvent* event) override;
  MainWindow& main() const { return main_; }

 private:
  void addOutline();  ///< to windows of a kind that has one
  void updateTitle();
  void changeKind(WindowKind kind);
  bool write(const QString& path);
  bool mayReplace(const TextWindow& other);
  bool isSure(const QString& question);
  void noteFileTime();
  bool isFileNewer() const;
  void updateColours();
  void showContextMenu(const QPoint& place);
  void selectFont();
  void pasteSpecial();

  MainWindow& main_;
  QString path_, baseName_;
  QDateTime fileTime_;  ///< when the file was last read or written here
  TextEncoding encoding_ = TextEncoding::Utf8;
  QSplitter* columns_;
  TextEditor* editor_;
  FindBar* findBar_;
  QWidget* outline_ = nullptr;
  QTimer colourCheck_;  ///< soon after a change
  bool isJustLoaded_ = false;
  int textVersion_ = 0;
  int askedVersion_ = -1;  ///< whose length the user was asked about
};

/// Lets the main window make windows for all kinds of texts.
void connectTextWindows(MainWindow& main);

}  // namespace karst
