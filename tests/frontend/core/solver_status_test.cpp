/*
 * Feeds SolverStatus with single figures and with whole progress reports, then reads the result
 * through news(). That call returns nothing when there is no change or when it is too early to
 * show one. Where time matters the test passes its own clock values instead of waiting.
 */
#include "frontend/core/solver_status.h"

#include <gtest/gtest.h>

#include "engine/kernel/state/solver_results.h"
#include "engine/kernel/status_items.h"

namespace karst {
namespace {

using namespace std::chrono_literals;
using P = SolverProgress;

/// What the engine sends while it solves.
struct Progress {
  // Starts with zeros; the tests fill in only the places they need, with the indices of
  // SolverProgress.
  int integers[16] = {};
  double reals[16] = {};
};

TEST(SolverStatus, ShowsNewsOnceAnIntervalAndUrgentOnesAtOnce) {
  SolverStatus status;
  auto now = SolverStatus::Clock::now();
  EXPECT_TRUE(status.news(now));
  EXPECT_FALSE(status.news(now + 1h)) << "nothing has happened";

  now += 1h;
  status.figure(item::Variables, 5);
  ASSERT_TRUE(status.news(now));
  status.figure(item::Variables, 6);
  // The change is held back, not lost: it comes out with the next news.
  EXPECT_FALSE(status.news(now + 1s));
  // A negated item number marks an urgent figure. It is shown within the interval and takes the
  // waiting 6 along.
  status.figure(-item::Constraints, 7);
  const auto figures = status.news(now + 1s);
  ASSERT_TRUE(figures);
  EXPECT_EQ(figures->counters[StatusFigures::Variables], 6);
  EXPECT_EQ(figures->counters[StatusFigures::Constraints], 7);

  status.setUpdateInterval(0s);
  status.figure(item::Variables, 8);
  EXPECT_TRUE(status.news(now + 1s));
}

TEST(SolverStatus, ContinuousSolversLeaveTheExtendedStatus) {
  SolverStatus status;
  Progress progress;
  progress.integers[P::Type] = SOLVER_BRANCHING;
  progress.integers[P::Status] = 5;
  progress.integers[P::Steps] = 12;
  progress.reals[P::Best] = 40;
  progress.reals[P::Bound] = -1e300;  // not known yet
  status.progress(progress.integers, progress.reals);
  progress.integers[P::Type] = SOLVER_CONTINUOUS;
  progress.integers[P::Steps] = -1;
  progress.integers[P::Iterations] = 99;
  progress.reals[P::Best] = 1;
  // Only the iterations of this second report get through. Type, steps and best value stay as the
  // branching solver left them.
  status.progress(progress.integers, progress.reals);

  const StatusFigures figures = *status.news();
  EXPECT_EQ(stateText(figures.state), "Feasible");
  EXPECT_EQ(solverTypeText(figures.solverType), "B-and-B");
  EXPECT_EQ(figures.steps, 12);
  EXPECT_EQ(figures.best, 40);
  EXPECT_EQ(figureText(figures.bound), ". . .");
  EXPECT_EQ(figures.iterations, 99);
}

TEST(SolverStatus, ANewRunKeepsTheSizesOfItsModel) {
  SolverStatus status;
  status.figure(item::Variables, 5);
  status.figure(item::ModelClass, 3);
  // false keeps the sizes but drops the model class; true drops the sizes as well.
  status.clear(false);
  const StatusFigures cleared = *status.news();
  EXPECT_EQ(cleared.counters[StatusFigures::Variables], 5);
  EXPECT_EQ(modelClassText(cleared), ". . .");
  status.clear(true);
  // The news of a cleared status come at once, though others were fetched just before.
  EXPECT_EQ(status.news()->counters[StatusFigures::Variables], 0);
}

TEST(SolverStatus, HasTexts) {
  StatusFigures figures;
  figures.hasSemidefiniteRows = true;
  // The flag alone gives no text, as the class isn't known yet.
  EXPECT_EQ(modelClassText(figures), ". . .");
  figures.modelClass = 3;
  EXPECT_EQ(modelClassText(figures), "MILP/POSD");
  EXPECT_EQ(stateText(12), "Unknown");
  // A negative zero is shown without its sign.
  EXPECT_EQ(figureText(-0.0), "0");
  EXPECT_EQ(figureText(1234567.0), "1.23457e+06");
  // 3661 = 3600 + 60 + 1. Hours aren't cut to two digits: 360000 / 3600 = 100.
  EXPECT_EQ(clockText(3661), "01:01:01");
  EXPECT_EQ(clockText(360000), "100:00:00");
}

}  // namespace
}  // namespace karst
