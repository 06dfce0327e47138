#pragma once

#include <QDialog>
#include <QTextCharFormat>

class QFontDialog;
class QPushButton;

namespace karst {

/// Chooses font and colour of a piece of text.
class FontDialog : public QDialog {
 public:
  FontDialog(const QTextCharFormat& format, const QFont& usualFont, QWidget* parent);
  QTextCharFormat format() const;

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  void showColour();

  QTextCharFormat format_;
  QString family_;  ///< in which the text is shown now, perhaps in place of one that isn't installed
  QFontDialog* fonts_;
  QPushButton* colour_;
};

}  // namespace karst
