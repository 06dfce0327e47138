#pragma once

#include <QString>
#include <array>
#include <chrono>
#include <mutex>
#include <optional>

#include "frontend/core/window_calls.h"

namespace karst {

/// How a run gets on, as the status window shows it.
struct StatusFigures {
  enum Counter {
    Variables,
    Constraints,
    Nonzeros,
    Integers,
    NonlinearNonzeros,
    NonlinearConstraints,
    NonlinearVariables
  };
  static constexpr double NOT_KNOWN = 1e200;

  std::array<int, 7> counters{};
  int modelClass = 0;
  bool hasSemidefiniteRows = false;
  int state = -1;
  int iterations = 0;
  double objective = 0, infeasibility = 0;
  int solverType = 0;
  double best = NOT_KNOWN, bound = NOT_KNOWN;
  int steps = -1, active = -1;  ///< -1 = not known
  int kilobytes = 0;            ///< of the generator's memory
  int seconds = 0;              ///< that the run has taken
};

// Their texts; what is not known is ". . .".
QString modelClassText(const StatusFigures& figures);  ///< "MILP", with "/POSD" for semidefinite matrices
QString stateText(int state);
QString solverTypeText(int type);
QString figureText(int figure);  ///< a negative one is not known
QString figureText(double figure);
QString clockText(int seconds);

/// Keeps the run's progress as the worker thread reports it, for the status window, which polls it.
class SolverStatus final : public RunStatus {
 public:
  using Clock = std::chrono::steady_clock;

  void runStarted() override;
  void runEnded() override;
  void waitForUser(bool on) override;
  void figure(int code, int value) override;
  void semidefiniteRows(int count) override;
  void progress(const int* integers, const double* reals) override;
  void clear(bool countersToo) override;
  void memory(int freeWords, int totalWords) override;
  void clearModelName() override { setModelName({}); }
  void restartClock() override;
  void state(int state) override;
  void interruptible(bool on) override;
  void counters(int (&counts)[7]) const override;

  /// What a window should show now. None: nothing is new, or the last figures are younger than the update
  /// interval and nothing asks to be shown at once.
  std::optional<StatusFigures> news(Clock::time_point now = Clock::now());

  void setUpdateInterval(std::chrono::seconds interval);
  std::chrono::seconds updateInterval() const;
  void setModelName(const QString& name);
  QString modelName() const;
  bool isInterruptible() const;

 private:
  int secondsRun(Clock::time_point now) const;

  mutable std::mutex mutex_;
  StatusFigures figures_;
  QString modelName_;
  std::chrono::seconds updateInterval_{2};
  std::optional<Clock::time_point> lastShown_, runSince_, waitsSince_;
  Clock::duration lastRun_{};
  bool isInterruptible_ = false;
  bool isNew_ = true, showAtOnce_ = true;
};

}  // namespace karst
