/*
 * Builds the submenus that paste functions into a text, and gives the headings of the matching
 * manual topics. Both come from the same list of macros, included twice under different
 * definitions. A topic's number is the position of its category in that list, so a category put in
 * between shifts the topics of those after it.
 */
#include "frontend/windows/function_menu.h"

#include <QMenu>
#include <QRegularExpression>
#include <QStringList>

#include "frontend/windows/help_requests.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/text_editor.h"
#include "frontend/windows/text_window.h"

namespace karst {
namespace {

/// Functions about which a page of the manual tells more than their list does.
constexpr struct {
  int topic;
  const char* functions;
} EXPLAINED[] = {
    {2725, "CARD"},
    {2861, "IFC STOP WHILE BREAK"},
    {2901, "FILE OLE ODBC TEXT POINTER"},
    {2990, "SOLVE DEBUG"},
    {2991, "RELEASE GEN PIC SMPI"},
    {3027, "PAUSE DIVERT SOLU"},
    {3030, "SET APISET"},
    {3104, "SEMIC"},
    {3109, "FOR MIN MAX SUM PROD"},
    {3138, "SOS"},
    {3321, "BIN BND FREE GIN"},
    {3322, "PRIORITY"},
};

// Takes the letters and digits behind the @, so "@FOR" gives "FOR" and topic 3109. Entire words
// are compared, so a mere part of a listed name doesn't match; without a match the topic of the
// list is used.
int helpTopicOf(const QString& function, int listTopic) {
  static const QRegularExpression afterSign("(?<=@)[A-Z0-9]+");
  const QString name = afterSign.match(function).captured();
  for (const auto& [topic, functions] : EXPLAINED)
    if (QString(functions).split(' ').contains(name)) return topic;
  return listTopic;
}

void paste(MainWindow& main, const QString& function) {
  // The blank keeps the function apart from a word before the caret.
  if (auto* window = qobject_cast<TextWindow*>(main.activeDocument()))
    window->editor().insertPlainText(' ' + function);
}

void addFunction(MainWindow& main, QMenu& menu, const char* function, const char* purpose, int listTopic) {
  QAction* action = menu.addAction(function);
  action->setStatusTip(purpose);
  HelpRequests::setTopic(*action, helpTopicOf(function, listTopic));
  // The lambda keeps just the pointer, so the name must outlive the menu, as a string literal
  // does.
  QObject::connect(action, &QAction::triggered, &main, [&main, function] { paste(main, function); });
}

}  // namespace

void addFunctionMenu(MainWindow& main) {
  const QString place = "Edit/Paste Funct&ion";
  QMenu* menu = nullptr;
  // CATEGORY counts up before its functions are added, so the first category gets
  // FIRST_FUNCTION_TOPIC itself.
  int listTopic = FIRST_FUNCTION_TOPIC - 1;
// A | in the name of a submenu marks a level: "A|B" becomes the path "A/B" here and the heading
// "A: B" in functionListAt().
#define CATEGORY(submenu, heading)                                    \
  menu = main.menu(place + '/' + QString(submenu).replace('|', '/')); \
  ++listTopic;
#define PASTED(function, purpose) addFunction(main, *menu, function, purpose, listTopic);
#define LISTED(function, purpose)
#include "engine/commands/function_list.def"
#undef LISTED
#undef PASTED
#undef CATEGORY
}

QString functionListAt(int topic) {
  static const QStringList lists = {
#define CATEGORY(submenu, heading) submenu,
#define PASTED(function, purpose)
#define LISTED(function, purpose)
#include "engine/commands/function_list.def"
#undef LISTED
#undef PASTED
#undef CATEGORY
  };
  // value() gives an empty string for topics outside the list.
  return lists.value(topic - FIRST_FUNCTION_TOPIC).replace("|", ": ");
}

}  // namespace karst
