#pragma once

namespace karst {

class MainWindow;

/// Fills the menu Paste Function: functions of the language, written out, to insert at the caret.
void addFunctionMenu(MainWindow& main);

}  // namespace karst
