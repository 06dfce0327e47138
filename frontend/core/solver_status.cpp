/*
 * Collects what the worker thread reports of a run and hands it to a window that polls from
 * another thread. Reports change one record under the mutex; isNew_ marks news that can wait for
 * the update interval, showAtOnce_ news that can't. news() weighs both flags and the clock, gives
 * out a copy and lowers the flags, so a second poller would miss what the first one took. The
 * run's time is worked out from its start, which waits for the user push forward. The text
 * functions touch no shared state.
 */
#include "frontend/core/solver_status.h"

#include <algorithm>
#include <cmath>

#include "engine/kernel/state/solver_results.h"
#include "engine/kernel/status_items.h"

namespace karst {
namespace {

constexpr const char* PLACEHOLDER = ". . .";
constexpr int WORDS_PER_KILOBYTE = 256;
constexpr int PHASE_TO_SHOW = 3;  // a load phase that is shown at once

// Indexes from the engine are checked against the table's own size, so a table can grow without a
// constant to adjust.
template <std::size_t size>
QString nameAt(const char* const (&names)[size], int index, const char* otherwise) {
  return index >= 0 && index < int(size) ? names[index] : otherwise;
}

/// Continuous solvers have no bounds, steps and branches to show.
bool hasExtendedStatus(int solverType) {
  return solverType == SOLVER_GLOBAL || solverType == SOLVER_MULTISTART || solverType == SOLVER_BRANCHING ||
         solverType == SOLVER_DEBUGGER || solverType == SOLVER_BRANCH_PRICE;
}

// False for NaN as well, because a comparison with NaN fails.
bool isKnown(double figure) {
  return std::abs(figure) < StatusFigures::NOT_KNOWN;
}

}  // namespace

QString modelClassText(const StatusFigures& figures) {
  static constexpr const char* names[] = {PLACEHOLDER, "LP",    "PILP",  "MILP", "QP",     "PIQP",  "MIQP",
                                          "NLP",       "PINLP", "MINLP", "CONE", "PICONE", "MICONE"};
  const QString name = nameAt(names, figures.modelClass, PLACEHOLDER);
  // Class 3 gives "MILP", or "MILP/POSD" with semidefinite rows; class 0 stays the bare
  // placeholder.
  return figures.hasSemidefiniteRows && figures.modelClass >= 1 ? name + "/POSD" : name;
}

QString stateText(int state) {
  static constexpr const char* names[] = {"Unknown",   "Global Opt", "Global Opt", "Infeasible",
                                          "Unbounded", "Feasible",   "Inf or Unb", "Near Opt",
                                          "Local Opt", "Local Inf",  "Feas/Cut",   "Numeric Err"};
  // The initial state -1 is outside the table and so becomes "Unknown".
  return nameAt(names, state, names[0]);
}

QString solverTypeText(int type) {
  static constexpr const char* names[] = {PLACEHOLDER, "Global",   "Multistart", "B-and-B",
                                          PLACEHOLDER, "Debugger", PLACEHOLDER,  "BNP"};
  return nameAt(names, type, PLACEHOLDER);
}

QString figureText(int figure) {
  return figure < 0 ? PLACEHOLDER : QString::number(figure);
}

QString figureText(double figure) {
  if (!isKnown(figure)) return PLACEHOLDER;
  // Six significant digits, Qt's default: 1234567 is shown as "1.23457e+06".
  return QString::number(figure == 0 ? 0.0 : figure, 'g');  // also for minus zero
}

QString clockText(int seconds) {
  // 3725 seconds give "01:02:05". Hours aren't wrapped into days: 360000 seconds give "100:00:00".
  return QString::asprintf("%02d:%02d:%02d", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

void SolverStatus::runStarted() {
  const std::lock_guard lock(mutex_);
  runSince_ = Clock::now();
  isNew_ = true;
}

void SolverStatus::runEnded() {
  const std::lock_guard lock(mutex_);
  // Without a run under way the time of the last one stays. It must be taken before runSince_ is
  // reset.
  if (runSince_) lastRun_ = Clock::now() - *runSince_;
  runSince_.reset();
  isNew_ = showAtOnce_ = true;
}

void SolverStatus::waitForUser(bool on) {
  const std::lock_guard lock(mutex_);
  const Clock::time_point now = Clock::now();
  // Moves the start forward by the length of the wait: a run begun at 0 that waits from 10 to 25
  // then counts from 15, and at 30 it has taken 15 seconds. During the wait secondsRun() stops the
  // clock at waitsSince_.
  if (!on && waitsSince_ && runSince_) *runSince_ += now - *waitsSince_;
  waitsSince_.reset();
  if (on) waitsSince_ = now;
}

void SolverStatus::figure(int code, int value) {
  const std::lock_guard lock(mutex_);
  // The sign only asks for haste, the magnitude names the figure. This variable doesn't hide the
  // namespace of the same name, as lookup before "::" passes over variables.
  const int item = std::abs(code);
  if (item >= item::Variables && item <= item::NonlinearVariables)
    figures_.counters[item - item::Variables] = value;
  else if (item == item::ModelClass)
    figures_.modelClass = value;
  isNew_ = true;
  if (code < 0) showAtOnce_ = true;
}

void SolverStatus::semidefiniteRows(int count) {
  const std::lock_guard lock(mutex_);
  // Raises no flag: the change goes out with the next figures that news() returns.
  figures_.hasSemidefiniteRows = count > 0;
}

void SolverStatus::progress(const int* integers, const double* reals) {
  using P = SolverProgress;
  // A record on hold is dropped whole, before the lock is taken.
  if (integers[P::Hold] >= 1) return;
  const std::lock_guard lock(mutex_);
  // Values of 1e200 and beyond mean "not known"; the last known one then stays on show instead of
  // giving way to the placeholder.
  const auto keepKnown = [](double& figure, double value) {
    if (isKnown(value)) figure = value;
  };
  keepKnown(figures_.objective, reals[P::Objective]);
  figures_.infeasibility = reals[P::Infeasibility];
  figures_.iterations = integers[P::Iterations];
  figures_.counters[StatusFigures::Nonzeros] = integers[P::Nonzeros];
  figures_.counters[StatusFigures::NonlinearNonzeros] = integers[P::NonlinearNonzeros];
  figures_.counters[StatusFigures::NonlinearConstraints] = integers[P::NonlinearRows];
  figures_.counters[StatusFigures::NonlinearVariables] = integers[P::NonlinearVariables];
  figures_.modelClass = integers[P::ModelClass];
  // Reports of other solvers leave these figures as they were, so the last bound and branch count
  // survive them.
  if (hasExtendedStatus(integers[P::Type])) {
    figures_.solverType = integers[P::Type];
    keepKnown(figures_.best, reals[P::Best]);
    keepKnown(figures_.bound, reals[P::Bound]);
    figures_.steps = integers[P::Steps];
    figures_.active = integers[P::Active];
  }
  figures_.state = integers[P::Status];
  isNew_ = true;
  // A final record, an interrupt or the chosen load phase doesn't wait for the update interval.
  if (integers[P::Final] != 0 || integers[P::HostInterrupt] != 0 || integers[P::LoadPhase] == PHASE_TO_SHOW)
    showAtOnce_ = true;
}

void SolverStatus::clear(bool countersToo) {
  const std::lock_guard lock(mutex_);
  // Memory and semidefinite rows have reports of their own that a clear doesn't repeat, so they
  // are carried over; the rest returns to its defaults, such as state -1 and an unknown bound.
  const StatusFigures before = figures_;
  figures_ = {};
  figures_.kilobytes = before.kilobytes;
  figures_.hasSemidefiniteRows = before.hasSemidefiniteRows;
  if (!countersToo) figures_.counters = before.counters;
  isNew_ = showAtOnce_ = true;
}

void SolverStatus::memory(int freeWords, int totalWords) {
  const std::lock_guard lock(mutex_);
  // Words have four bytes, so 256 make a kilobyte: 1024000 in total with 512000 free give 2000.
  // The sign of the free count is ignored.
  figures_.kilobytes = (totalWords - std::abs(freeWords)) / WORDS_PER_KILOBYTE;
  isNew_ = true;
}

void SolverStatus::restartClock() {
  const std::lock_guard lock(mutex_);
  // A run under way counts from now on; without one, the zeroed lastRun_ makes the clock show
  // 00:00:00.
  if (runSince_) runSince_ = Clock::now();
  lastRun_ = {};
  isNew_ = true;
}

void SolverStatus::state(int state) {
  const std::lock_guard lock(mutex_);
  figures_.state = state;
  isNew_ = showAtOnce_ = true;
}

void SolverStatus::interruptible(bool on) {
  const std::lock_guard lock(mutex_);
  isInterruptible_ = on;
  isNew_ = showAtOnce_ = true;
}

void SolverStatus::counters(int (&counts)[7]) const {
  const std::lock_guard lock(mutex_);
  // The caller's array has as many elements as figures_.counters; both sizes must change together.
  std::copy(figures_.counters.begin(), figures_.counters.end(), counts);
}

std::optional<StatusFigures> SolverStatus::news(Clock::time_point now) {
  const std::lock_guard lock(mutex_);
  // The clock alone is reason enough to show figures again, even when the engine reports nothing.
  const bool clockMoved = secondsRun(now) != figures_.seconds;
  const bool isDue = !lastShown_ || now - *lastShown_ >= updateInterval_;
  // With an interval of 2 seconds and figures shown at 10.0, a report at 10.5 comes out with the
  // first poll from 12.0 on; one that raised showAtOnce_ comes out with the next poll.
  if (!showAtOnce_ && !(isDue && (isNew_ || clockMoved))) return {};
  lastShown_ = now;
  isNew_ = showAtOnce_ = false;
  figures_.seconds = secondsRun(now);
  return figures_;
}

void SolverStatus::setUpdateInterval(std::chrono::seconds interval) {
  const std::lock_guard lock(mutex_);
  updateInterval_ = interval;
}

std::chrono::seconds SolverStatus::updateInterval() const {
  const std::lock_guard lock(mutex_);
  return updateInterval_;
}

void SolverStatus::setModelName(const QString& name) {
  const std::lock_guard lock(mutex_);
  modelName_ = name;
  // The name isn't among the figures: the flags only make news() answer, and the window then has
  // to ask modelName().
  isNew_ = showAtOnce_ = true;
}

QString SolverStatus::modelName() const {
  const std::lock_guard lock(mutex_);
  return modelName_;
}

bool SolverStatus::isInterruptible() const {
  const std::lock_guard lock(mutex_);
  return isInterruptible_;
}

// Callers must hold the mutex. It isn't recursive, so locking it here again would be an error.
int SolverStatus::secondsRun(Clock::time_point now) const {
  const Clock::duration time = runSince_ ? waitsSince_.value_or(now) - *runSince_ : lastRun_;
  // Rounded to the nearest second, halves to the even one: 1.5 and 2.5 both give 2.
  return int(std::chrono::round<std::chrono::seconds>(time).count());
}

}  // namespace karst
