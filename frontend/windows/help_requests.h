#pragma once

#include <QObject>

class QWidget;

namespace karst {

/// F1 tells about the menu item or window in use; after Shift+F1 the next click tells about what it hits.
class HelpRequests : public QObject {
  Q_OBJECT

 public:
  explicit HelpRequests(QObject* parent);

  void askAtNextClick();
  void askAboutFocus();

  /// The topic of a dialog or window; also for all that it holds.
  static void setTopic(QWidget& widget, int topic);

 signals:
  void wanted(int topic);

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  bool isAtNextClick_ = false;
};

}  // namespace karst
