#pragma once

#include <memory>

#include "frontend/core/engine_thread.h"
#include "frontend/core/solver_status.h"
#include "frontend/windows/engine_windows.h"

namespace karst {

class FileCommands;
class MainWindow;

/// The program: the engine, its windows, and what joins them.
class Application {
 public:
  Application();
  ~Application();

  /// The words of the command line, without the program's name. False after a message: the program can't run.
  bool start(const QStringList& words);

  MainWindow& mainWindow() { return *main_; }
  EngineThread& engine() { return *engine_; }
  EngineWindows& engineWindows() { return windows_; }

 private:
  void makeWindows();
  void openFiles(const QStringList& words);

  SolverStatus status_;
  EngineWindows windows_;
  std::unique_ptr<EngineThread> engine_;
  std::unique_ptr<MainWindow> main_;
  FileCommands* files_ = nullptr;
};

}  // namespace karst
