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

  /// The topic of an item of a menu, or of a dialog or window and all that it holds.
  static void setTopic(QObject& object, int topic);

 signals:
  void wanted(int topic);

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  bool isAtNextClick_ = false;
};

}  // namespace karst
