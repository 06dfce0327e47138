#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

namespace karst {

/// The task queue from the windows to the engine: lines and other work, in the order in which they were
/// posted. The worker thread waits here while its interpreter wants a command.
class CommandQueue {
 public:
  using Work = std::function<void()>;

  // For the GUI thread.
  void addLine(std::string line);  ///< read after those that came before
  /// `afterwards` runs when the engine is idle again. Without any work it also runs when the next command
  /// stops for a line that hasn't come, and the engine counts as idle until then.
  void addWork(Work work, Work afterwards);
  void endWait();      ///< the interpreter gets an empty line, and reads on from the file that it was given
  void forgetLines();  ///< that no command has taken yet
  void quit();
  void start();                   ///< from now on the interpreter runs, until it first waits
  bool hasStarted() const;        ///< it has waited
  std::string lineAhead() const;  ///< that has come before the interpreter wanted it; empty = none
  bool isIdle() const;            ///< the interpreter waits for a command and nothing is on its way to it
  bool waitsForLine() const;      ///< a command wants one more line, and none is on its way to it
  void leaveCommand();            ///< that command gets no line any more, as at the end of a file
  bool isLeaving() const;         ///< from then on until the interpreter waits for a command
  /// Runs `question` on the caller's thread while nothing else may use the engine; false = it isn't idle.
  bool whileIdle(const Work& question);

  // For the worker thread.
  /// Whether the interpreter can take work when it next waits: while a command runs, only answers count.
  void setFree(bool free);
  struct Next {
    std::string line;
    bool quits = false;  ///< no line will come
  };
  /// Runs the work that comes meanwhile.
  Next nextLine();

 private:
  bool wantsLine() const;  ///< and none is on its way
  bool canWork() const;    ///< what isIdle() tells
  void callWaiting();      ///< tasks that would otherwise run only after the command

  mutable std::mutex mutex_;
  std::condition_variable news_;
  std::deque<std::string> lines_;
  struct QueuedTask {
    Work work, afterwards;
    std::size_t linesBefore;  ///< still to be read
  };
  std::deque<QueuedTask> work_;
  bool isFree_ = true;
  bool waits_ = true;  ///< also before the interpreter runs
  bool hasStarted_ = false;
  bool isAsked_ = false;
  bool endsWait_ = false;
  bool leaves_ = false;  ///< until the interpreter waits for a command
  bool quits_ = false;
};

}  // namespace karst
