/*
 * Shows messages, progress and small state panes along the edge of a window. Hints and locked
 * messages share one label, and isLocked_ decides whether a hint may replace the text; an
 * operation with progress takes that lock in startProgress() and gives it back in endProgress().
 * The clock has its own timer, while the keyboard panes follow the key presses that an event
 * filter on the application sees.
 */
#include "frontend/windows/status_bar.h"

#include <QApplication>
#include <QKeyEvent>
#include <QProgressBar>
#include <QTime>

namespace karst {

namespace {

constexpr const char* IDLE_HINT = "For Help, press F1";
constexpr int CLOCK_INTERVAL = 30000;  // milliseconds
constexpr int PROGRESS_WIDTH = 160;

void setPane(QLabel* pane, const char* text, bool on) {
  pane->setText(on ? text : "");
}

}  // namespace

QString clockText(const QTime& time) {
  // 13:05 becomes "1:05 pm", which then gets one space in front to be as long as "12:05 pm".
  const int hour = time.hour() > 12 ? time.hour() - 12 : time.hour();
  const QString text = QString("%1:%2 %3")
                           .arg(hour)
                           .arg(time.minute(), 2, 10, QChar('0'))
                           .arg(time.hour() >= 12 ? "pm" : "am");
  return text.rightJustified(8);
}

StatusBar::StatusBar(QWidget* parent)
    : QStatusBar(parent), message_(new QLabel(IDLE_HINT, this)), progress_(new QProgressBar(this)) {
  message_->setIndent(4);
  // A long one would widen the window.
  message_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
  addWidget(message_, 1);
  progress_->setFixedWidth(PROGRESS_WIDTH);
  progress_->setTextVisible(false);
  progress_->hide();
  addPermanentWidget(progress_);
  capsLock_ = addPane("CAP");
  numLock_ = addPane("NUM");
  overwrite_ = addPane("OVR");
  changed_ = addPane("MOD");
  solving_ = addPane("SOLVE");
  caret_ = addPane("Ln 00000, Col 000");
  clock_ = addPane("00:00 AM");

  const auto showTime = [this] { clock_->setText(clockText(QTime::currentTime())); };
  connect(&clockTimer_, &QTimer::timeout, this, showTime);
  clockTimer_.start(CLOCK_INTERVAL);
  // The timer first fires after 30 seconds, and until then the clock would be empty.
  showTime();
  qApp->installEventFilter(this);
}

QLabel* StatusBar::addPane(const QString& widest) {
  auto* pane = new QLabel(this);
  pane->setMinimumWidth(pane->fontMetrics().horizontalAdvance(widest) + 8);
  pane->setAlignment(Qt::AlignCenter);
  addPermanentWidget(pane);
  return pane;
}

void StatusBar::showHint(const QString& text) {
  if (!isLocked_) message_->setText(text.isEmpty() ? IDLE_HINT : text);
}

void StatusBar::lockMessage(const QString& text) {
  message_->setText(text.trimmed());
  isLocked_ = true;
}

void StatusBar::unlockMessage(const QString& text) {
  // Unlocked first, as showHint() does nothing while the lock is on. An empty text brings back the
  // idle hint.
  isLocked_ = false;
  showHint(text.trimmed());
}

bool StatusBar::startProgress(int total, const QString& caption) {
  // A bar that isn't hidden is the sign that it is taken. isVisible() wouldn't do, as it is also
  // false while the window itself is hidden.
  if (!progress_->isHidden()) return false;
  scale_ = ProgressScale(total);
  // Without a total the bar shows only that something goes on.
  progress_->setRange(0, scale_.range());
  progress_->setValue(0);
  progress_->show();
  lockMessage(caption);
  return true;
}

void StatusBar::stepProgress(int position) {
  if (!progress_->isHidden() && scale_.moves(position)) progress_->setValue(scale_.valueOf(position));
}

void StatusBar::endProgress() {
  // With no operation running, a locked message belongs to another caller and must stay.
  if (progress_->isHidden()) return;
  progress_->hide();
  unlockMessage({});
}

void StatusBar::showCaret(std::optional<DocumentWindow::CaretPlace> caret) {
  caret_->setText(caret ? QString("Ln %1, Col %2").arg(caret->line).arg(caret->column) : QString());
}

void StatusBar::showModes(bool overwrites, bool isChanged, bool isSolving) {
  setPane(overwrite_, "OVR", overwrites);
  setPane(changed_, "MOD", isChanged);
  setPane(solving_, "SOLVE", isSolving);
}

bool StatusBar::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() == QEvent::KeyPress) showKeyLocks(*static_cast<QKeyEvent*>(event));
  return QStatusBar::eventFilter(watched, event);
}

/// The toolkit can't tell whether these keys are locked, but what is typed does.
void StatusBar::showKeyLocks(const QKeyEvent& key) {
  const QString text = key.text();
  if (key.key() == Qt::Key_CapsLock) return setPane(capsLock_, "CAP", capsLock_->text().isEmpty());
  if (key.key() == Qt::Key_NumLock) return setPane(numLock_, "NUM", numLock_->text().isEmpty());
  if (text.size() != 1 || key.modifiers().testAnyFlags(Qt::ControlModifier | Qt::AltModifier)) return;
  // A keypad digit proves that Num Lock is on; other keypad keys leave the pane as it is.
  if (key.modifiers().testFlag(Qt::KeypadModifier) && text[0].isDigit()) setPane(numLock_, "NUM", true);
  // Only letters with two cases count. Shift turns the case round under Caps Lock: "a" with Shift
  // means locked, "A" with Shift means not locked.
  if (text[0].isUpper() != text[0].isLower())
    setPane(capsLock_, "CAP", text[0].isUpper() != key.modifiers().testFlag(Qt::ShiftModifier));
}

}  // namespace karst
