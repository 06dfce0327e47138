/*
 * Runs many engines in one process, one after the other, in parallel threads and in forked copies,
 * and checks that none disturbs another. Most tests hand a small model to an engine, which is set
 * up, solves it, reports the value of X and is deleted again within one call. Threads count wrong
 * answers in an atomic, which is checked after they are joined. The callback at the end feeds
 * typed lines to the engine of the calling thread.
 */
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <deque>
#include <fstream>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "engine/karst.h"
#include "tests/own_folder.h"

// Hosts with many engines, one after the other and side by side.

namespace {

// The engine must be run by the thread that filled this queue, since the input callback takes the
// lines of the thread that it is called on.
thread_local std::deque<std::string> typedLines;  ///< each engine has a person of its own

struct Task {
  std::string model;
  double first;  // the value of the first scalar variable
};

constexpr int POOL_WORDS = 1 << 18;

/// What an engine of its own finds for X; it begins and ends here.
double solve(const std::string& model, std::vector<char>& record, std::vector<KarstPool>& pool) {
  const int bytes = static_cast<int>(pool.size() * sizeof(KarstPool)), solve = 0, none = 0, yes = -1;
  const int set = 1, outputLevel = 1, quiet = 3, length = static_cast<int>(model.size());
  // Stays at -1e30 when the model yields no X, so a failed run can't be taken for a solution.
  double real = 0, value = -1e30;
  int level = quiet;
  auto* const state = reinterpret_cast<KarstState*>(record.data());
  // The order matters: the record is initialised first, then told the size of the pool, and only
  // then is the pool set up.
  INIT(state);
  KARNHEAPSZ(state, &bytes);
  INTMEM(pool.data(), state);
  LINKTOKARN(pool.data(), state, &set, &outputLevel, &real, &level);
  LOADMODEL(pool.data(), state, model.c_str(), length, &length);
  SOLVER(pool.data(), state, &solve, &none, nullptr, &none, &none, "", 0, &yes);
  int number = 0, count = 0, status = 0;
  if (GETATTRLENGTH(pool.data(), state, "X", 1, &number) == 1)
    GETATTRVALUES(pool.data(), state, &number, &none, &count, &value, &status);
  // Ends the engine but not its buffers, which belong to the caller and serve the next run.
  DELETENIMBA(state);
  return value;
}

// The set has one member, so the models speak of X(1) and Y(1), and X has a single value to read.
std::string modelOf(const std::string& rows) {
  return "SETS: ONE/1/: X, Y; ENDSETS\r\n" + rows;
}

// Holds the memory for one engine at a time. Its runs may follow each other, but two threads must
// not share it.
struct Engine {
  std::vector<char> record = std::vector<char>(static_cast<std::size_t>(SIZEOFKSTTYPE()));
  std::vector<KarstPool> pool = std::vector<KarstPool>(POOL_WORDS);
  double solve(const std::string& model) { return ::solve(model, record, pool); }
};

/// A process has only one R.
TEST(Engines, TakeTurnsWithR) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "R doesn't start beside the sanitizer.";
#endif
  std::atomic<int> wrong = 0;
  std::vector<std::thread> threads;
  // The engines all use the same R variable y. Thread 3 sets it to 3, adds 1 twenty times and
  // expects 23; if another engine got at R in between, the sum would be off. So R has to stay with
  // one engine over several commands.
  for (int t = 1; t <= 4; ++t)
    threads.emplace_back([&, t] {
      Engine engine;
      const std::string number = std::to_string(t);
      const std::string model =
          modelOf("CALC: Y(1) = " + number + "; @R('y') = Y; K = 0;\r\n" +
                  "@WHILE(K #LT# 20: K = K + 1; @RCMD('y <- y + 1')); Y = @R('y');\r\n" +
                  "ENDCALC\r\nMAX = X(1); X(1) <= Y(1);\r\n");
      if (engine.solve(model) != 20 + t) ++wrong;
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST(Engines, SolveSideBySide) {
  const std::string numbers = ownFolder() + "numbers.txt";
  // The stream is closed at the end of the statement, so the file is complete before the threads
  // read it.
  std::ofstream(numbers) << "7 ~\n";
  // In the second model the best point without the integer condition is X = 3, Y = 1.5 with 21.
  // Among whole numbers X = 4, Y = 0 wins with 20, against 19 for 3 and 1.
  const Task tasks[] = {
      {modelOf("MAX = 2*X(1) + 3*Y(1);\r\nX(1) + Y(1) <= 4;\r\nX(1) + 3*Y(1) <= 6;\r\n"), 3},
      {modelOf("MAX = 5*X(1) + 4*Y(1);\r\n6*X(1) + 4*Y(1) <= 24;\r\nX(1) + 2*Y(1) <= 6;\r\n@GIN(X(1)); "
               "@GIN(Y(1));\r\n"),
       4},
      {modelOf("MIN = (X(1) - 2)^2 + @EXP(Y(1)) + @EXP(-Y(1));\r\n@FREE(Y(1));\r\n"), 2},
      {modelOf("DATA: Y = @FILE('" + numbers + "'); ENDDATA\r\nMAX = X(1); X(1) <= Y(1);\r\n"), 7},
  };
  std::atomic<int> wrong = 0;
  std::vector<std::thread> threads;
  for (std::size_t t = 0; t < 16; ++t)
    threads.emplace_back([&, t] {
      Engine engine;
      for (std::size_t run = 0; run < 8; ++run) {
        // Neighbouring threads start with different models, and over eight runs each engine solves
        // each of the four twice.
        const Task& task = tasks[(t + run) % std::size(tasks)];
        if (std::abs(engine.solve(task.model) - task.first) > 1e-4) ++wrong;
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST(Engines, InvertMatricesSideBySide) {
  // WRONG counts the inversions where a diagonal element of A times B is off from 1 by more than
  // 1E-9. It raises the bound of X(1), so the answer is 1 only if all ten were right; two bad ones
  // would give 3.
  const std::string model = modelOf(
      "SETS: N/1..100/; NN(N,N): A, B; ENDSETS\r\n"
      "CALC: @FOR(NN(I,J): A(I,J) = @SIN(I*J) + 30*(I #EQ# J)); K = 0; WRONG = 0;\r\n"
      "@WHILE(K #LT# 10: K = K + 1; B, ERR = @INVERSE(A);\r\n"
      "WRONG = WRONG + (@MAX(N(I): @ABS(@SUM(N(J): A(I,J)*B(J,I)) - 1)) #GT# 1E-9)); ENDCALC\r\n"
      "MAX = X(1); X(1) <= 1 + WRONG;\r\n");
  std::atomic<int> wrong = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 6; ++t)
    threads.emplace_back([&] {
      Engine engine;
      for (int run = 0; run < 4; ++run)
        if (engine.solve(model) != 1) ++wrong;
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST(Engines, AskForPasswordsSideBySide) {
  std::atomic<int> hidden = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t)
    threads.emplace_back([&] {
      Engine engine;
      auto* const state = reinterpret_cast<KarstState*>(engine.record.data());
      const int none = 0, bytes = POOL_WORDS * sizeof(KarstPool), get = 0, isHidden = 26;
      INIT(state);
      KARNHEAPSZ(state, &bytes);
      INTMEM(engine.pool.data(), state);
      // Filled inside the thread, because the queue belongs to it.
      typedLines = {"SET TERSEO 3", "MODEL:", "MAX = X;", "X <= 1;", "END"};
      for (int i = 0; i < 50; ++i)  // it is hidden with two answers, and comes back with one
        typedLines.insert(typedLines.end(), {"HIDE", "secret", "secret", "HIDE", "secret"});
      // The loop ends with the model visible. This last pair of answers hides it again, so each
      // engine should report 1 and the eight together 8.
      typedLines.insert(typedLines.end(), {"HIDE", "secret", "secret"});
      COMMND(engine.pool.data(), state, &none);
      int answer = 0;
      double real = 0;
      LINKTOKARN(engine.pool.data(), state, &get, &isHidden, &real, &answer);
      hidden += answer;
      DELETENIMBA(state);
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(hidden, 8);
}

TEST(Engines, SolveInCopiesOfTheirProcess) {
  const std::string models[] = {
      modelOf("MAX = X(1); X(1) + Y(1) <= 3;\r\n"),
      modelOf("MIN = (X(1) - 3)^2 + @EXP(Y(1)) + @EXP(-Y(1));\r\n@FREE(Y(1));\r\n"),
      modelOf("MAX = 2*X(1) - Y(1); 3*X(1) <= 11; Y(1) >= X(1); @GIN(X(1));\r\n"),
  };
  const std::string threads = "CALC: @SET('NTHRDS', 4); ENDCALC\r\n";
  Engine engine;
  // The engine solves with four threads before the first fork, so the copies start from a process
  // that has already used them. X(1) is 3 in all three models; in the last, 11/3 is cut to a whole
  // number.
  for (const std::string& model : models) EXPECT_NEAR(engine.solve(threads + model), 3, 1e-4);
  std::atomic<bool> ended = false;
  std::thread other([&] {  // the copies don't have it, nor what it would unlock
    Engine engine;
    while (!ended) engine.solve(models[1]);
  });
  for (const std::string& model : models) {
    const pid_t copy = fork();
    if (copy == 0) {
      // A copy that waits for a lock or thread it doesn't have would hang forever. The alarm ends
      // it, and the parent sees a status other than 0.
      alarm(30);
      // Leaves at once, without the exit handlers and buffered output that the copy took over from
      // its parent.
      _exit(std::abs(engine.solve(threads + model) - 3) > 1e-4);
    }
    int end = -1;
    waitpid(copy, &end, 0);
    EXPECT_EQ(end, 0) << model;
  }
  ended = true;
  other.join();
  // The parent's own engine must still work after the forks.
  EXPECT_NEAR(engine.solve(threads + models[0]), 3, 1e-4);
}

TEST(Engines, UseRInCopiesOfTheirProcess) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "R doesn't start beside the sanitizer.";
#endif
  const auto model = [](const std::string& command) {
    return modelOf("CALC: @RCMD('" + command + "'); Y = @R('y'); ENDCALC\r\nMAX = X(1); X(1) <= Y(1);\r\n");
  };
  Engine engine;
  // Uses R in the parent first, so that it is already there when the process is copied.
  EXPECT_EQ(engine.solve(model("y <- 3")), 3);
  const struct {
    const char* command;  // of another thread meanwhile
    double expected;      // in the copy, which has no R when it was in use
  } cases[] = {{"y <- 4", 3}, {"Sys.sleep(2); y <- 4", -1e30}};
  for (const auto& each : cases) {
    std::atomic<bool> ended = false;
    std::thread other([&] {
      Engine engine;
      while (!ended) EXPECT_EQ(engine.solve(model(each.command)), 4);
    });
    // Gives the other thread time to get into its command. In the second case R is then in its two
    // seconds of sleep when the process is copied, so the copy must fail with -1e30 instead of
    // waiting.
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    const pid_t copy = fork();
    if (copy == 0) {
      alarm(30);
      Engine engine;
      _exit(engine.solve(model("y <- 3")) != each.expected);
    }
    int end = -1;
    waitpid(copy, &end, 0);
    EXPECT_EQ(end, 0) << each.command;
    ended = true;
    other.join();
  }
}

TEST(Engines, LeaveNothingBehind) {
#if defined(__SANITIZE_ADDRESS__)
  GTEST_SKIP() << "the sanitizer itself looks for what is left";
#endif
  Engine engine;
  // The long remark makes the model text over 20000 bytes. If one copy were left behind per run,
  // 200 runs would add some 4 million bytes.
  const std::string model = modelOf("MAX = X(1); X(1) <= 3;\r\n") + "! " + std::string(20000, 'x') + ";\r\n";
  const auto used = [&](int runs) {
    for (int run = 0; run < runs; ++run) engine.solve(model);
    return mallinfo2().uordblks;
  };
  // The first 20 runs let memory that is taken once and kept settle, so that it doesn't count as
  // growth.
  const std::size_t before = used(20);
  EXPECT_LT(used(200), before + 20000);
}

}  // namespace

// On entry the length is the room in the buffer, on return the number of characters, or -1 when
// the lines are used up. A longer line is cut, and its rest is lost.
int GETCALLINPUT(int*, char* buffer, int, int* length) {
  if (typedLines.empty()) {
    *length = -1;
    return 1;
  }
  *length = static_cast<int>(typedLines.front().copy(buffer, static_cast<std::size_t>(*length)));
  typedLines.pop_front();
  return 1;
}
