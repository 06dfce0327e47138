/*
 * Paints hills with a title as a splash over a window, and cuts the program icon out of the same
 * hills. Both use drawHills(), which works in the units of SIZE while its callers set the scale.
 * The splash looks after itself: an event filter on the application centres it and hides it at a
 * key or click, and a timer deletes it.
 */
#include "frontend/windows/splash_screen.h"

#include <QApplication>
#include <QEvent>
#include <QLabel>
#include <QPainter>
#include <QPainterPath>
#include <QTimer>

namespace karst {

namespace {

constexpr QSize SIZE(648, 460);
constexpr int SHOWN = 2500;  // milliseconds

/// Hills of limestone, one behind the other, over a field of SIZE.
void drawHills(QPainter& painter) {
  painter.setRenderHint(QPainter::Antialiasing);
  QLinearGradient sky(0, 0, 0, SIZE.height());
  sky.setColorAt(0, QColor("#f7f3ea"));
  sky.setColorAt(1, QColor("#cfdcdc"));
  painter.fillRect(QRect({}, SIZE), sky);
  painter.setPen(Qt::NoPen);
  const char* const colours[] = {"#a9c0c1", "#7c9c9f", "#4f767c", "#28505a"};
  for (int hill = 0; hill < 4; ++hill) {
    QPainterPath ridge(QPointF(0, SIZE.height()));
    for (int x = 0; x <= SIZE.width(); x += 4) {
      const double place = x / 92.0 + hill * 1.9;
      // The power needs the absolute value, as a negative base would give NaN; being below 1, it
      // makes broad tops and narrow gaps. Heights stay between -16 and 74, so even the front
      // ridge, based at 426, keeps above the lower edge at 460.
      const double height = 58 * std::pow(std::abs(std::sin(place)), 0.55) + 16 * std::sin(place * 2.7);
      ridge.lineTo(x, 300 + hill * 42 - height);
    }
    ridge.lineTo(SIZE.width(), SIZE.height());
    painter.setBrush(QColor(colours[hill]));
    painter.drawPath(ridge);
  }
}

QPixmap drawPicture(double scale) {
  QPixmap picture(SIZE * scale);
  // Set before painting, so that coordinates stay those of SIZE: at scale 2 the pixmap has 1296 x
  // 920 pixels but is drawn on as 648 x 460.
  picture.setDevicePixelRatio(scale);
  QPainter painter(&picture);
  drawHills(painter);

  QFont font = painter.font();
  font.setPixelSize(76);
  font.setWeight(QFont::Light);
  font.setLetterSpacing(QFont::AbsoluteSpacing, 14);
  painter.setFont(font);
  painter.setPen(QColor("#28505a"));
  painter.drawText(QPointF(48, 132), "KARST");
  font.setPixelSize(19);
  font.setLetterSpacing(QFont::AbsoluteSpacing, 0.5);
  painter.setFont(font);
  painter.drawText(QPointF(53, 166), "Write a model, find its best answer");
  return picture;
}

/// Part of the window, so that no other window comes between them.
class Splash : public QLabel {
 public:
  explicit Splash(QWidget& window) : QLabel(&window) {
    setPixmap(drawPicture(window.devicePixelRatio()));
    resize(SIZE);
    setAttribute(Qt::WA_TransparentForMouseEvents);
    qApp->installEventFilter(this);
    QTimer::singleShot(SHOWN, this, &QObject::deleteLater);
  }

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override {
    const QEvent::Type type = event->type();
    if (type == QEvent::KeyPress || type == QEvent::MouseButtonPress) {
      hide();
    } else if (watched == parent() && type == QEvent::Resize) {
      move(parentWidget()->rect().center() - rect().center());
      raise();
    }
    return false;
  }
};

}  // namespace

void showSplash(QWidget& window) {
  // The window owns it. Qt shows a child together with its parent, so this call must come before
  // the window is shown.
  new Splash(window);
}

QIcon drawProgramIcon() {
  constexpr int size = 128, part = 190;  // of the picture
  QPixmap icon(size, size);
  icon.fill(Qt::transparent);
  QPainter painter(&icon);
  QPainterPath frame;
  frame.addRoundedRect(icon.rect(), size / 6.0, size / 6.0);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setClipPath(frame);
  painter.scale(double(size) / part, double(size) / part);
  // Counts in units of the picture, since the scale is set first: the icon shows x from 70 to 260
  // and y from 225 to 415.
  painter.translate(-70, -225);
  drawHills(painter);
  return icon;
}

}  // namespace karst
