/*
 * Edits the font and colour of a character format, with Qt's font dialog embedded as a plain
 * widget. The format passed in stays the base of the result: a new colour goes into it at once,
 * while the font is read from the embedded dialog when format() is called. Other properties come
 * through unchanged.
 */
#include "frontend/windows/font_dialog.h"

#include <QColorDialog>
#include <QFontDialog>
#include <QFontInfo>
#include <QKeyEvent>
#include <QPushButton>
#include <QVBoxLayout>

#include "frontend/windows/dialog_buttons.h"

namespace karst {

FontDialog::FontDialog(const QTextCharFormat& format, const QFont& usualFont, QWidget* parent)
    : QDialog(parent), format_(format), fonts_(new QFontDialog(this)), colour_(new QPushButton("&Color...")) {
  setWindowTitle("Font");
  fonts_->setWindowFlags(Qt::Widget);
  fonts_->setOptions(QFontDialog::NoButtons | QFontDialog::DontUseNativeDialog);
  // What the format leaves open is filled in from the usual font.
  QFont font = format.font().resolve(usualFont);
  family_ = QFontInfo(font).family();
  font.setFamily(family_);
  fonts_->setCurrentFont(font);
  fonts_->installEventFilter(this);
  connect(fonts_, &QDialog::accepted, this, &QDialog::accept);  // by Return in its lists
  connect(colour_, &QPushButton::clicked, this, [this] {
    const QColor colour = QColorDialog::getColor(format_.foreground().color(), this, "Color");
    // An invalid colour means that the choice was cancelled.
    if (!colour.isValid()) return;
    format_.setForeground(colour);
    showColour();
  });
  QDialogButtonBox* buttons = makeButtons(*this, QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
  buttons->addButton(colour_, QDialogButtonBox::ActionRole);
  buttons->button(QDialogButtonBox::Ok)->setDefault(true);
  auto* layout = new QVBoxLayout(this);
  layout->addWidget(fonts_);
  layout->addWidget(buttons);
  showColour();
}

QTextCharFormat FontDialog::format() const {
  const QFont font = fonts_->currentFont();
  QTextCharFormat format = format_;
  // A family that wasn't changed isn't written, so the format keeps the one it names even where
  // another is shown in its place.
  if (font.family() != family_) format.setFontFamilies({font.family()});
  format.setFontPointSize(font.pointSizeF());
  // Only two weights come out: DemiBold, for example, turns into Bold.
  format.setFontWeight(font.bold() ? QFont::Bold : QFont::Normal);
  format.setFontItalic(font.italic());
  format.setFontUnderline(font.underline());
  format.setFontStrikeOut(font.strikeOut());
  return format;
}

bool FontDialog::eventFilter(QObject* watched, QEvent* event) {
  // Keys are for this dialog: Escape would close the one within.
  if (watched != fonts_ || event->type() != QEvent::KeyPress) return QDialog::eventFilter(watched, event);
  keyPressEvent(static_cast<QKeyEvent*>(event));
  return true;
}

void FontDialog::showColour() {
  // Without a colour of its own the format gets no sample on the button.
  if (!format_.hasProperty(QTextFormat::ForegroundBrush)) return;
  QPixmap sample(16, 16);
  sample.fill(format_.foreground().color());
  colour_->setIcon(sample);
}

}  // namespace karst
