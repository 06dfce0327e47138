#pragma once

#include <QMap>
#include <QToolBar>

#include "frontend/core/command_ids.h"

class QMainWindow;
class QMenu;

namespace karst {

/// The menus, keys and buttons of all commands, made from their table.
class CommandMenus : public QObject {
  Q_OBJECT

 public:
  explicit CommandMenus(QMainWindow& window);

  QAction* action(CommandId id) const { return actions_.value(id); }
  QMenu* menu(const QString& place);  ///< "Edit" or "File/&Export File"; made when there is none

 signals:
  void chosen(CommandId id);
  void aboutToShow();  ///< a menu opens: its items must tell whether they can be used

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  void addEntry(const CommandEntry& entry);
  void drawTools();

  QMainWindow& window_;
  QToolBar* toolBar_;
  QMap<CommandId, QAction*> actions_;
  QMap<QString, QMenu*> menus_;
};

}  // namespace karst
