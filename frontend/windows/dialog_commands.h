#pragma once

namespace karst {

class EngineWindows;
class MainWindow;
class ModelRuns;
class SolverStatus;

/// The commands that open dialogs, and the windows that the engine opens beside the others: its status and
/// the solutions that it has found.
void connectDialogs(MainWindow& main, ModelRuns& runs, EngineWindows& engineWindows, SolverStatus& status);

}  // namespace karst
