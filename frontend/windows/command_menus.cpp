/*
 * Turns the table of commands into actions and places them in menus, on the toolbar or, for those
 * without a menu, on the window itself. Every action reports through the one signal chosen(),
 * carrying its command's id, so listeners need not know the actions. Menus are made on first use
 * from their path, and icons are redrawn whenever the toolbar's palette changes.
 */
#include "frontend/windows/command_menus.h"

#include <QEvent>
#include <QMainWindow>
#include <QMenu>
#include <QMenuBar>

#include "frontend/windows/command_icons.h"
#include "frontend/windows/help_requests.h"

namespace karst {

namespace {

constexpr int TOOL_SIZE = 22;

// A text such as "Ctrl+C; Ctrl+Ins" gives two keys, an empty one none. The first is the main one,
// which the tooltip shows.
QList<QKeySequence> keysOf(const CommandEntry& entry) {
  QList<QKeySequence> keys;
  for (const QString& key : QString(entry.keys).split("; ", Qt::SkipEmptyParts)) keys += QKeySequence(key);
  return keys;
}

/// "Edit", "&Edit" and "File/&Export File" name menus; "&" only marks the key.
QString withoutMark(QString name) {
  return name.remove('&');
}

}  // namespace

CommandMenus::CommandMenus(QMainWindow& window)
    : QObject(&window), window_(window), toolBar_(window.addToolBar("KARST")) {
  toolBar_->setObjectName("toolbar");
  toolBar_->setIconSize({TOOL_SIZE, TOOL_SIZE});
  // The entries come before the buttons, which look up their actions by id and would find none
  // otherwise.
  for (const CommandEntry& entry : commandEntries()) addEntry(entry);
  for (const Tool& tool : tools()) {
    if (*tool.picture == '\0')
      toolBar_->addSeparator();
    else
      toolBar_->addAction(action(tool.command));
  }
  drawTools();
  toolBar_->installEventFilter(this);
}

void CommandMenus::addEntry(const CommandEntry& entry) {
  // An entry without a name is a separator in its menu and gets no action.
  if (*entry.name == '\0') {
    menu(entry.menu)->addSeparator();
    return;
  }
  auto* action = new QAction(entry.text, &window_);
  action->setObjectName(entry.name);
  action->setShortcuts(keysOf(entry));
  action->setStatusTip(entry.statusText);
  HelpRequests::setTopic(*action, entry.helpTopic);
  const QString key = action->shortcut().toString(QKeySequence::NativeText);
  const QString name = withoutMark(entry.text).remove("...");
  action->setToolTip(key.isEmpty() ? name : name + " (" + key + ")");
  connect(action, &QAction::triggered, this, [this, id = entry.id] { emit chosen(id); });
  actions_[entry.id] = action;
  // A command without a menu is added to the window, or its keys would not work.
  if (*entry.menu != '\0')
    menu(entry.menu)->addAction(action);
  else
    window_.addAction(action);
}

// "File/&Export File" is split at the last slash: the submenu is "&Export File", its parent "File"
// is found or made by the same method.
QMenu* CommandMenus::menu(const QString& place) {
  // The mark is left out of the key, so "Edit" and "&Edit" find the same menu. The reference must
  // survive the recursive call below, which may add the parent: QMap leaves its entries in place,
  // while a QHash could move them.
  QMenu*& menu = menus_[withoutMark(place)];
  if (menu != nullptr) return menu;
  const QString name = place.section('/', -1);
  // A name without a mark gets its first letter as the key: "Edit" becomes "&Edit".
  const QString title = name.contains('&') ? name : '&' + name;
  const QString parent = place.section('/', 0, -2);
  menu = parent.isEmpty() ? window_.menuBar()->addMenu(title) : this->menu(parent)->addMenu(title);
  connect(menu, &QMenu::aboutToShow, this, &CommandMenus::aboutToShow);
  return menu;
}

void CommandMenus::drawTools() {
  const QPalette& palette = toolBar_->palette();
  for (const Tool& tool : tools())
    if (*tool.picture != '\0')
      action(tool.command)->setIcon(drawIcon(tool.picture, palette.color(QPalette::ButtonText)));
  // Icons belong to the toolbar: menus stay calm.
  for (QAction* action : actions_) action->setIconVisibleInMenu(false);
}

bool CommandMenus::eventFilter(QObject* watched, QEvent* event) {
  // The icons were painted in the old text colour, so they must be drawn anew. The event still
  // goes on to the toolbar.
  if (event->type() == QEvent::PaletteChange) drawTools();
  return QObject::eventFilter(watched, event);
}

}  // namespace karst
