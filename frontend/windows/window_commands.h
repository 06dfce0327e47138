#pragma once

namespace karst {

class EngineWindows;
class MainWindow;

/// The commands that arrange and close windows, and the one that opens the command window.
void connectWindowCommands(MainWindow& main, EngineWindows& engineWindows);

}  // namespace karst
