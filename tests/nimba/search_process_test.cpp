/*
 * Tests running a search in a forked copy of the program. Each search gets a fresh watch and an
 * empty solution, and changes its own copies of model and solution. The checks afterwards run in
 * the host, so they see just what was carried back: the final result, incumbents sent on the way,
 * progress and callback calls. The last tests run several searches at once and order them with a
 * semaphore in shared memory.
 */
#include "links/nimba/runs/search_process.h"

#include <fcntl.h>
#include <semaphore.h>
#include <sys/mman.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <thread>

#include "tests/nimba/test_model.h"

using namespace karst::nimba;
using namespace nimba_test;

namespace {

struct SearchProcess : testing::Test {
  SearchProcess() : model(env) {
    model.minimise(model.column());
    EXPECT_EQ(model.load(), 0);
  }

  // Clears the solution first, so nothing of an earlier run can pass for a result. The default of
  // 0 seconds sets no limit.
  int run(const std::function<int()>& search, double seconds = 0) {
    RunWatch watch(*model.handle, seconds);
    solution = {};
    return runSearchProcess(*model.handle, watch, SharedState::None, solution, search);
  }

  Env env;
  Model model;
  Solution solution;
};

TEST_F(SearchProcess, BringsHomeWhatTheSearchLeaves) {
  const pid_t here = getpid();
  EXPECT_EQ(run([&] {
              solution.status = NB_STATUS_OPTIMAL;
              // Comes out as 2 if the search runs in a process of its own.
              solution.objective = getpid() == here ? 1 : 2;
              solution.primal.assign(1000000, 0.5);
              solution.slack = {3, 4};
              model.handle->progress.steps = 7;
              return int{NB_ERR_ITERATION_LIMIT};
            }),
            NB_ERR_ITERATION_LIMIT);
  EXPECT_EQ(solution.status, NB_STATUS_OPTIMAL);
  EXPECT_EQ(solution.objective, 2);
  EXPECT_EQ(solution.primal, std::vector<double>(1000000, 0.5));
  EXPECT_EQ(solution.slack, (std::vector<double>{3, 4}));
  EXPECT_EQ(model.handle->progress.steps, 7);
}

TEST_F(SearchProcess, KeepsTheBestSolutionOfSearchesThatDie) {
  // Four ways to die without a result: abort, an exception, an exit with status 0 and a kill that
  // can't be caught. The zero status must not pass for success.
  const std::function<void()> ends[] = {[] { std::abort(); }, [] { throw 1; }, [] { std::_Exit(0); },
                                        [] { raise(SIGKILL); }};
  for (const auto& end : ends) {
    EXPECT_EQ(run([&] {
                for (const double value : {5, 4}) {
                  solution.primal = {value};
                  sendIncumbent(solution);
                }
                // 3 is better than 4 but is never sent, so it's lost with the process and the host
                // keeps 4, the last incumbent sent.
                solution.primal = {3};
                end();
                return 0;
              }),
              NB_ERR_SOLVER);
    EXPECT_EQ(solution.primal, std::vector<double>{4});
  }
  // Running out of memory is different: it reaches the host as the same exception, not as an error
  // code.
  EXPECT_THROW(run([]() -> int { throw std::bad_alloc(); }), std::bad_alloc);
}

TEST_F(SearchProcess, EndsSearchesThatNeverLookAtTheClock) {
  const auto sleep = [&] {
    solution.primal = {1};
    sendIncumbent(solution);
    NBmodel& copy = *model.handle;
    copy.progress.bound = 0.5;
    copy.callback(&copy, NB_AT_SOLVE, copy.callbackData);
    for (;;) pause();
    return 0;
  };
  // The search pauses forever, so the host has to end it: here after half a second, below because
  // the callback returns 1.
  EXPECT_EQ(run(sleep, 0.5), NB_ERR_TIME_LIMIT);
  EXPECT_EQ(solution.primal, std::vector<double>{1});
  EXPECT_EQ(solution.bound, 0.5) << "the last one that was reported";
  NBsetCallback(
      model.handle, [](NBmodel*, int, void*) { return 1; }, nullptr);
  EXPECT_EQ(run(sleep), NB_ERR_INTERRUPTED);
}

TEST_F(SearchProcess, CallbacksAreAnsweredHere) {
  // Lives in the host. Text appended within the search process would be lost with it, so the final
  // comparison shows where the calls were answered and in which order.
  std::string heard;
  NBsetMIPCallback(
      model.handle,
      [](NBmodel* caller, void* data, double objective, double* values) {
        double value = 0;
        // During the callback the caller must also offer the solution just found: column 0 is 6,
        // and 10 + 6 gives "found 16".
        EXPECT_EQ(NBgetNodePrimalSolution(caller, 0, 0, &value), 0);
        EXPECT_EQ(value, values[0]);
        *static_cast<std::string*>(data) += "found " + std::to_string(int(objective + value)) + "\n";
        return -1;
      },
      &heard);
  NBsetModelLogfunc(
      model.handle,
      [](NBmodel*, char* text, void* data) {
        *static_cast<std::string*>(data) += text;
        return 0;
      },
      &heard);
  NBsetUsercalc(
      model.handle,
      [](NBmodel*, int count, double* values, void* data, double* result) {
        *static_cast<std::string*>(data) += "function\n";
        *result = values[0] * values[count - 1];
        return 0;
      },
      &heard);
  EXPECT_EQ(run([&] {
              NBmodel& copy = *model.handle;
              double values[] = {6, 0, 7}, product = 0;
              if (copy.usercalc(&copy, 3, values, copy.usercalcData, &product) != 0) return 1;
              writeLog(copy, "product " + std::to_string(int(product)) + "\n");
              return copy.mipCallback(&copy, copy.mipCallbackData, 10, values) == -1 ? 0 : 2;
            }),
            0);
  EXPECT_EQ(heard, "function\nproduct 42\nfound 16\n");
}

TEST_F(SearchProcess, HoldsNoFileOfTheHost) {
  int pipeEnds[2];
  ASSERT_EQ(pipe(pipeEnds), 0);
  EXPECT_EQ(run([&] {
              char one;
              // The write end must be closed here, since a forgotten copy would keep the pipe's
              // reader from end of file. Standard input must be at its end at once.
              return fcntl(pipeEnds[1], F_GETFD) < 0 && read(STDIN_FILENO, &one, 1) == 0 ? 0 : 1;
            }),
            0);
  for (const int end : pipeEnds) close(end);
}

TEST_F(SearchProcess, StartsWhereTheHostHasClosedItsStandardFiles) {
  const int kept = dup(STDIN_FILENO);
  // The next file opened gets the lowest free number, so whatever the run opens may now become
  // number 0, that of standard input.
  close(STDIN_FILENO);
  EXPECT_EQ(run([&] {
              solution.objective = 2;
              return 0;
            }),
            0);
  dup2(kept, STDIN_FILENO);
  close(kept);
  EXPECT_EQ(solution.objective, 2);
}

/// Searches wait here until this process has seen what comes before them.
class Gate {
 public:
  Gate() { sem_init(sign_, 1, 0); }
  ~Gate() { munmap(sign_, sizeof *sign_); }
  void open() { sem_post(sign_); }
  void wait() { EXPECT_EQ(sem_wait(sign_), 0); }

 private:
  // An anonymous shared mapping stays common to both sides of a fork, where plain members are
  // copied. The gate therefore has to exist before the searches start.
  sem_t* const sign_ = static_cast<sem_t*>(
      mmap(nullptr, sizeof *sign_, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
};

TEST_F(SearchProcess, SeveralRunSideBySide) {
  RunWatch watch(*model.handle, 0);
  Gate othersTaken;
  int taken = 0;
  std::vector<double> brought(5);
  // Runs in the host, so it may count in plain variables. Searches 0 to 3 open the gate for 4,
  // whose false then ends the run. There are five entries to fill, as 5 and 6 must never get here.
  const auto take = [&](int number, int code, Solution& found) {
    EXPECT_EQ(code, number == 2 ? int{NB_ERR_SOLVER} : number);
    brought[number] = found.objective;
    if (++taken == 4) othersTaken.open();
    return number != 4;
  };
  const auto search = [&](int number, Solution& found) {
    if (number == 2) std::abort();
    if (number > 4) pause();  // nobody waits for it
    if (number == 4) othersTaken.wait();
    found.objective = 10 + number;
    return number;
  };
  runSideBySide(*model.handle, watch, SharedState::None, 7, 7, search, take);
  EXPECT_EQ(brought, (std::vector<double>{10, 11, 0, 13, 14}));
}

TEST_F(SearchProcess, OfSeveralTheHostSeesEachBetterSolution) {
  struct {
    std::vector<double> objectives;
    Gate gate;
  } seen;
  const auto see = [](NBmodel*, void* data, double objective, double*) {
    auto& host = *static_cast<decltype(seen)*>(data);
    host.objectives.push_back(objective);
    if (host.objectives.size() == 2) host.gate.open();
    return 0;
  };
  NBsetMIPCallback(model.handle, see, &seen);
  NBsetCallback(
      model.handle, [](NBmodel*, int, void*) { return 0; }, nullptr);
  RunWatch watch(*model.handle, 0);
  const auto search = [&](int number, Solution&) {
    NBmodel& copy = *model.handle;
    // Search 0 tells of 5 and 4 first. Search 1 then offers 6 and 5, which don't beat 4 and must
    // not reach the host.
    if (number == 1) seen.gate.wait();
    for (const double objective : {5.0, 4.0}) {
      copy.progress.status = NB_STATUS_FEASIBLE;
      // The progress report already names this objective, yet the solution that follows with the
      // same value must still count as new.
      copy.progress.best = objective + number;
      copy.callback(&copy, NB_AT_SOLVE, nullptr);  // tells of it before the solution is complete
      double value = objective;
      copy.mipCallback(&copy, copy.mipCallbackData, objective + number, &value);
    }
    return 0;
  };
  runSideBySide(*model.handle, watch, SharedState::None, 2, 2, search,
                [](int, int, Solution&) { return true; });
  EXPECT_EQ(seen.objectives, (std::vector<double>{5, 4}));
}

}  // namespace
