/*
 * Finds the help topic for what the user points at or works in, and hands it on with the signal
 * wanted(). Topics are numbers kept as a dynamic property of actions and widgets; where a thing
 * has none, the search climbs through the widgets around it and ends at a general topic. An event
 * filter on the whole application serves F1 in menus and modal dialogs, and the click that follows
 * askAtNextClick(). That waiting state is a flag and an override cursor, set and taken back
 * together.
 */
#include "frontend/windows/help_requests.h"

#include <QAction>
#include <QApplication>
#include <QKeyEvent>
#include <QMenu>
#include <QMenuBar>
#include <QToolButton>

namespace karst {

namespace {

constexpr const char* TOPIC = "helpTopic";
constexpr int OVERVIEW = 2835;

// 0 means no topic, for a null object too, so callers can pass on an action they haven't found.
int topicOf(const QObject* object) {
  const QVariant topic = object == nullptr ? QVariant() : object->property(TOPIC);
  return topic.isValid() ? topic.toInt() : 0;
}

/// Of the widget, or of the one around it that has one.
int topicAround(const QWidget* widget) {
  for (; widget != nullptr; widget = widget->parentWidget())
    if (const int topic = topicOf(widget)) return topic;
  return OVERVIEW;
}

int topicAt(QWidget* widget, const QPoint& place) {
  const QAction* action = nullptr;
  if (const auto* button = qobject_cast<QToolButton*>(widget)) action = button->defaultAction();
  if (const auto* menu = qobject_cast<QMenu*>(widget)) action = menu->actionAt(menu->mapFromGlobal(place));
  const int topic = topicOf(action);
  return topic != 0 ? topic : topicAround(widget);
}

}  // namespace

HelpRequests::HelpRequests(QObject* parent) : QObject(parent) {
  qApp->installEventFilter(this);
}

void HelpRequests::setTopic(QObject& object, int topic) {
  object.setProperty(TOPIC, topic);
}

void HelpRequests::askAtNextClick() {
  // Override cursors form a stack: a second push would outlast the single restore in
  // eventFilter().
  if (isAtNextClick_) return;
  isAtNextClick_ = true;
  QApplication::setOverrideCursor(Qt::WhatsThisCursor);
}

void HelpRequests::askAboutFocus() {
  emit wanted(topicAround(QApplication::focusWidget()));
}

bool HelpRequests::eventFilter(QObject* watched, QEvent* event) {
  auto* widget = qobject_cast<QWidget*>(watched);
  if (widget == nullptr) return false;
  if (event->type() == QEvent::KeyPress) {
    const int key = static_cast<QKeyEvent*>(event)->key();
    const auto* menu = qobject_cast<QMenu*>(widget);
    if (key == Qt::Key_F1 && menu != nullptr) {
      // Read before the menus close, as closing may clear the active item.
      const int topic = topicOf(menu->activeAction());
      // An open menu would keep mouse and keyboard focus from the manual.
      while (QWidget* open = QApplication::activePopupWidget()) open->close();
      emit wanted(topic != 0 ? topic : OVERVIEW);
      return true;
    }
    // A modal dialog keeps key events from the main window.
    if (key == Qt::Key_F1 && QApplication::activeModalWidget() != nullptr) {
      askAboutFocus();
      return true;
    }
    if (key != Qt::Key_Escape) return false;
  }
  const bool isClick = event->type() == QEvent::MouseButtonPress;
  if (!isAtNextClick_ || (!isClick && event->type() != QEvent::KeyPress)) return false;
  // Menus open as usual: their items are what people want to know about.
  if (isClick && qobject_cast<QMenuBar*>(widget) != nullptr) return false;
  // Cleared before the signal goes out, so that a click made while its receiver works isn't taken
  // for another question. Escape ends the waiting too, but asks nothing.
  isAtNextClick_ = false;
  QApplication::restoreOverrideCursor();
  if (isClick) emit wanted(topicAt(widget, static_cast<QMouseEvent*>(event)->globalPosition().toPoint()));
  // Swallowed, so a click on a button asks about it without pressing it.
  return true;
}

}  // namespace karst
