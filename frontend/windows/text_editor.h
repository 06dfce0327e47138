#pragma once

#include <QElapsedTimer>
#include <QPlainTextEdit>
#include <QTextLayout>
#include <QTimer>
#include <functional>
#include <memory>

#include "frontend/core/styled_text.h"

namespace karst {

/// A text to write in. Model text has colours; only lines that can be seen are coloured, so a long model is
/// as quick to write in as a short one.
class TextEditor : public QPlainTextEdit {
  Q_OBJECT

 public:
  explicit TextEditor(QWidget* parent = nullptr);
  ~TextEditor() override;

  /// Makes this the whole text: unchanged, with nothing to undo and the caret at its start.
  void setStyledText(const StyledText& text);
  StyledText styledText() const;

  /// The same for a text without styles. Of a long one the beginning can be read at once; the rest follows
  /// piece by piece, between all else that its user does.
  void setLongText(const QString& text);
  void completeText();  ///< for callers that need all of it now

  /// What is pasted or dropped goes to the function instead of into the text.
  void pasteWith(std::function<void(const QString&)> insert);

  void goToLine(int line);  ///< from 1; the nearest line when there is none such

  /// Keywords and comments. After a change the colours follow when the user hasn't typed for `delay` seconds.
  void showColours(bool on, int delay = 0);
  bool showsColours() const { return showsColours_; }
  /// For paper, with the colours as part of the text.
  std::unique_ptr<QTextDocument> printedText(bool selectionOnly);

  /// Whether the pair of the parenthesis before the caret is red.
  void showBrackets(bool on);
  /// The partner of the selected parenthesis, else the nearest one; false when there is none.
  bool selectMatchingBracket();

 signals:
  void overwriteModeChanged();

 protected:
  QMimeData* createMimeDataFromSelection() const override;
  void insertFromMimeData(const QMimeData* source) override;
  void keyPressEvent(QKeyEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  class Lines;

  void addText(qsizetype most);
  void followChange(int position, int removed, int added);
  QList<QTextLayout::FormatRange> coloursOf(const QTextBlock& line, bool onDark);
  void colourLine(const QTextBlock& line);
  void updateBrackets();

  std::unique_ptr<Lines> lines_;
  std::function<void(const QString&)> insertPasted_ = [this](const QString& text) { insertPlainText(text); };
  QString longText_;           ///< while pieces of it are still to come
  qsizetype textInPlace_ = 0;  ///< so much of it has come
  QTimer nextPiece_;
  QTimer typingPause_;
  bool showsColours_ = false;
  bool showsBrackets_ = false;
};

}  // namespace karst
