#include "frontend/windows/function_menu.h"

#include <QMenu>
#include <QStringList>

#include "frontend/windows/main_window.h"
#include "frontend/windows/text_editor.h"
#include "frontend/windows/text_window.h"

namespace karst {
namespace {

void paste(MainWindow& main, const QString& function) {
  if (auto* window = qobject_cast<TextWindow*>(main.topWindow()))
    window->editor().insertPlainText(' ' + function);
}

void addFunction(MainWindow& main, QMenu& menu, const char* function, const char* purpose) {
  QAction* action = menu.addAction(function);
  action->setStatusTip(purpose);
  QObject::connect(action, &QAction::triggered, &main, [&main, function] { paste(main, function); });
}

}  // namespace

void addFunctionMenu(MainWindow& main) {
  const QString place = "Edit/Paste F&unction";
  QMenu* menu = nullptr;
#define CATEGORY(submenu, heading) menu = main.menu(place + '/' + QString(submenu).replace('|', '/'));
#define PASTED(function, purpose) addFunction(main, *menu, function, purpose);
#define LISTED(function, purpose)
#include "engine/commands/function_list.def"
#undef LISTED
#undef PASTED
#undef CATEGORY
}

}  // namespace karst
