#pragma once

#include <QString>
#include <functional>
#include <memory>

#include "frontend/core/engine_calls.h"

namespace karst {

struct EngineHost;
class LogFile;
class RunStatus;
class WindowCalls;

/// The engine, at work on a thread of its own so that the windows never wait for it. All calls here belong to
/// the GUI thread. A process has one engine at a time.
class EngineThread {
 public:
  using Work = std::function<void(EngineCalls&)>;

  /// The engine tells its news to both, which must outlive this object.
  EngineThread(WindowCalls& windows, RunStatus& status);
  ~EngineThread();  ///< stops what runs and waits for the end

  // Its start, step by step. Questions can be asked once it has memory.
  void readSettings(const QString& folder1, const QString& folder2);  ///< KARST.CNF, which may be in either
  bool writeSettings();  ///< to where they were read, or would have been
  bool takeMemory();     ///< false = there is too little
  void createSolver();
  void start();  ///< from now on it works on its own thread

  /// Runs `work` on the worker thread as soon as its interpreter waits for a command, then `done` on the GUI
  /// thread. The engine counts as busy from now on until `done` begins.
  void run(Work work, std::function<void()> done = {});

  /// Calls `action` once the engine has done what it was asked for before. If a command then waits for a line
  /// (see waitsForLine), the action has to deal with that.
  void whenFree(std::function<void()> action);

  /// For short questions, answered before it returns; false, with nothing done, while the engine is busy.
  bool ask(const Work& question);

  bool isBusy() const;        ///< a command, a script or a task is running: start no other
  bool waitsForLine() const;  ///< it can't go on: a typed command wants one more line
  bool isAtWork() const { return isBusy() && !waitsForLine(); }
  void leaveCommand();               ///< ends that command; soon the engine is free
  bool isSolving() const;            ///< a run that can be interrupted is under way
  bool solvesInCalculation() const;  ///< that a model's own statements have started

  int lastModel() const;  ///< the number of the one that runs, or has run last

  /// 0 = go on, 1 = stop with the best solution so far, 4 = stop only the solve inside a calculation.
  void interrupt(int code);
  int interruptCode() const;

  /// A line for the command interpreter, as typed in the command window.
  void typeCommand(const QString& line);
  void takeCommands(const QString& file);  ///< commands from a file; the engine tells when it can't be read

  LogFile& log();  ///< gets what the command window shows

 private:
  class Worker;
  int unfinished_ = 0;     ///< tasks whose `done` has not begun
  bool isEnding_ = false;  ///< objects that posted tasks may be deleted already, so `done` isn't called
  std::unique_ptr<EngineHost> host_;
  std::unique_ptr<Worker> worker_;
};

}  // namespace karst
