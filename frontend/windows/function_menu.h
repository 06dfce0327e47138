#pragma once

#include <QString>

namespace karst {

class MainWindow;

/// Fills the menu Paste Function: functions of the language, written out, to insert at the caret.
void addFunctionMenu(MainWindow& main);

/// Topics of the manual from this one on are the lists of functions, one for each submenu.
constexpr int FIRST_FUNCTION_TOPIC = 10000;
QString functionListAt(int topic);  ///< its heading: "Set Looping"

}  // namespace karst
