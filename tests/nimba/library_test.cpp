/*
 * Drives the solver library through its C functions and the Model and Env helpers, checking return
 * codes, statuses and objective values on very small problems. The logging, concurrency and thread
 * shortage tests share solve(), which builds one problem of a chosen class and returns its
 * optimum; the other tests build or load their own. A model first gets its columns, objective and
 * rows, then is loaded, then optimised, and only then read. Two tests touch state of the whole
 * process, the captured output streams and the default thread attributes, and put it back before
 * they end.
 */
#include <pthread.h>

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <limits>
#include <system_error>
#include <thread>

#include "tests/nimba/test_model.h"
#include "tests/own_folder.h"

using namespace nimba_test;

namespace {

// A small model of each class; `shift` makes them differ.
enum class Class { Linear, Integer, Quadratic, Nonlinear, NonlinearInteger };
// The position in this array doubles as the class index in the concurrency test's result table.
constexpr Class CLASSES[] = {Class::Linear, Class::Integer, Class::Quadratic, Class::Nonlinear,
                             Class::NonlinearInteger};

// Maximises 3x + 2y under 2x + y <= 10 + shift and x + 3y <= 15. For the linear class, shift 0
// gives x = 3, y = 4 and 17, while shift 1 gives x = 3.6, y = 3.8 and 18.4, so a result mixed up
// between models shows. Failures are recorded with EXPECT because ASSERT needs a function
// returning void; a failed load therefore still runs on to the solve.
double solve(const Env& env, Class kind, double shift, NBmodelLog log = nullptr, void* data = nullptr) {
  Model model(env);
  const bool integer = kind == Class::Integer || kind == Class::NonlinearInteger;
  const Expr x = model.column(0, 20, integer ? 'I' : 'C'), y = model.column(0, 20);
  Expr objective = 3 * x + 2 * y;
  // Both curved terms are subtracted from a maximised objective, which keeps it concave: with
  // continuous columns a local optimum is then also the global one, and repeated solves can be
  // compared by value.
  if (kind == Class::Quadratic) objective = objective - x * x / 10;
  if (kind == Class::Nonlinear || kind == Class::NonlinearInteger) objective = objective - exp(x / 4);
  model.maximise(objective);
  model.row(2 * x + y, 'L', 10 + shift);
  model.row(x + 3 * y, 'L', 15);
  EXPECT_EQ(model.load(), 0);
  // Without a log function the level parameters stay untouched, so the caller can also check that
  // a plain solve prints nothing.
  if (log) {
    EXPECT_EQ(NBsetModelLogfunc(model.handle, log, data), 0);
    for (const int level : {1035, 5320, 2503}) EXPECT_EQ(NBsetModelIntParameter(model.handle, level, 1), 0);
  }
  int status = 0;
  EXPECT_EQ(integer ? NBsolveMIP(model.handle, &status) : NBoptimize(model.handle, 0, &status), 0);
  EXPECT_TRUE(status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL) << status;
  return model.objectiveValue();
}

TEST(Library, OutputGoesToTheLogFunctionAlone) {
  const Env env;
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  std::string logged;
  // A lambda without captures converts to the C function pointer, so the string has to travel
  // through the data pointer.
  const auto keep = [](NBmodel*, char* text, void* data) {
    *static_cast<std::string*>(data) += text;
    return 0;
  };
  for (const Class kind : CLASSES) {
    // The first solve has no log function and the second has one; neither may write to the
    // captured streams.
    solve(env, kind, 0);
    logged.clear();
    solve(env, kind, 0, keep, &logged);
    if (kind != Class::NonlinearInteger) {
      EXPECT_NE(logged, "") << static_cast<int>(kind);
    }
  }
  std::fflush(stdout);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

// The callback is set before the first load because loading already reports to it. The optimum is
// x = 1, y = 4, where x + y <= 5 and y's upper bound bind: 2 + 12 = 14.
TEST(Library, CallbackFollowsLoadAndSolve) {
  const Env env;
  struct Seen {
    std::vector<int> locations;
    int stopAt = 0, iterations = 0, status = 0;
    double objective = 0, loaded = 0;
  } seen;
  // Every call overwrites the single values in Seen, so after a solve they hold what the last
  // successful queries gave; only the locations accumulate.
  const NBcallback watch = [](NBmodel* model, int location, void* data) {
    Seen& seen = *static_cast<Seen*>(data);
    seen.locations.push_back(location);
    NBgetCallbackInfo(model, location, NB_INFO_LOAD_PROGRESS, &seen.loaded);
    NBgetQuickbackInfo(model, location, NB_INFO_NOW_ITERATIONS, &seen.iterations);
    NBgetQuickbackInfo(model, location, NB_INFO_NOW_OBJECTIVE, &seen.objective);
    NBgetQuickbackInfo(model, location, NB_INFO_NOW_STATUS, &seen.status);
    // A nonzero return asks the library to stop. stopAt stays 0 until the last step of the test,
    // so the earlier loads and solves run through.
    return location == seen.stopAt ? -4 : 0;
  };
  Model model(env);
  const Expr x = model.column(0, 4), y = model.column(0, 4);
  model.maximise(2 * x + 3 * y);
  model.row(x + y, 'L', 5);
  model.row(x - y, 'L', 1);
  ASSERT_EQ(NBsetCallback(model.handle, watch, &seen), 0);
  ASSERT_EQ(model.load(), 0);
  EXPECT_EQ(seen.locations, (std::vector<int>{NB_AT_LOAD_START, NB_AT_LOAD, NB_AT_LOAD_END}));
  EXPECT_EQ(seen.loaded, 100);
  ASSERT_EQ(NBsetModelIntParameter(model.handle, 1041, 0), 0);
  ASSERT_EQ(NBoptimize(model.handle, NB_METHOD_PRIMAL, nullptr), 0);
  EXPECT_GT(seen.iterations, 0);
  EXPECT_NEAR(seen.objective, 14, 1e-9);
  EXPECT_EQ(seen.status, NB_STATUS_OPTIMAL);

  int error = 0;
  NBmodel* copy = NBcopyModel(model.handle, &error);  // parameters and callbacks go with it
  ASSERT_EQ(error, 0);
  // Emptied so that whatever is found afterwards must come from solving the copy.
  seen.locations.clear();
  EXPECT_EQ(NBoptimize(copy, NB_METHOD_DUAL, nullptr), 0);
  EXPECT_FALSE(seen.locations.empty());
  EXPECT_EQ(NBdeleteModel(&copy), 0);
  EXPECT_EQ(copy, nullptr);

  // The same model is loaded again, now stopped halfway, and the load itself has to report the
  // interruption.
  seen.stopAt = NB_AT_LOAD;
  EXPECT_EQ(model.load(), NB_ERR_INTERRUPTED);
}

TEST(Library, SeveralModelsSolveAtOnce) {
  const Env env;
  constexpr int threads = 8, rounds = 2;
  // The table is sized before the threads start and each solve writes its own slot, so no lock is
  // needed. Only the environment is shared; every solve() makes its own model.
  std::vector<double> wanted, found(threads * std::size(CLASSES) * rounds);
  for (int t = 0; t < threads; ++t)
    for (const Class kind : CLASSES) wanted.push_back(solve(env, kind, t));
  std::vector<std::thread> running;
  for (int t = 0; t < threads; ++t)
    running.emplace_back([&, t] {
      for (int round = 0; round < rounds; ++round)
        for (size_t k = 0; k < std::size(CLASSES); ++k)
          found[(round * threads + t) * std::size(CLASSES) + k] = solve(env, CLASSES[k], t);
    });
  for (std::thread& thread : running) thread.join();
  // One round fills 8 * 5 = 40 slots, the length of wanted. Round 1, thread 2, class 3 lands in (8
  // + 2) * 5 + 3 = 53, and 53 % 40 = 13 = 2 * 5 + 3, the matching sequential result.
  for (size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], wanted[i % wanted.size()], 1e-6);
}

TEST(Library, SolvesWhereNoThreadsCanBeHad) {
  pthread_attr_t usual, impossible;
  ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
  pthread_attr_init(&impossible);
  // A stack of 2^47 bytes, 128 TiB, cannot be mapped, so creating a thread with default attributes
  // fails. The std::thread check below proves this before the library is tried.
  pthread_attr_setstacksize(&impossible, std::size_t{1} << 47);
  ASSERT_EQ(pthread_setattr_default_np(&impossible), 0);
  EXPECT_THROW(std::thread([] {}), std::system_error);

  const Env env;
  constexpr int threads = 1048;
  // Asks for four threads, which cannot be had here; the solves must still succeed.
  NBsetEnvIntParameter(env.env, threads, 4);
  for (const Class kind : CLASSES) solve(env, kind, 0);
  Model model(env);
  Expr waves = 0.0;
  for (int i = 0; i < 100; ++i) {
    const Expr x = model.column(0, 10);
    if (i < 2) waves = waves + sin(x) * x;
    // Holds x below ln 30000, about 10.31, so the column's bound of 10 is the tighter one and the
    // rows never decide the optimum.
    model.row(exp(x), 'L', 30000);
  }
  model.minimise(waves);
  int status = 0;
  EXPECT_EQ(model.load(), 0);
  EXPECT_EQ(NBsolveGOP(model.handle, &status), 0);
  EXPECT_EQ(status, NB_STATUS_OPTIMAL);
  // On [0, 10], x * sin(x) has a local minimum of about -4.81 near x = 4.91, but reaches about
  // -5.44 at the bound 10. Two such columns give 20 * sin(10), about -10.88, which a search stuck
  // in the local minimum would miss.
  EXPECT_NEAR(model.objectiveValue(), 20 * std::sin(10), 1e-3);
  // The attributes apply to the whole process, so later tests could start no threads without this.
  pthread_setattr_default_np(&usual);
}

TEST(Library, MalformedCodeGivesAnError) {
  const struct {
    const char* what;
    std::vector<int> row;
    int code;
  } cases[] = {
      {"underflow", {1063, 0, 1002}, NB_ERR_CODE},
      {"two values left", {1063, 0, 1063, 0}, NB_ERR_CODE},
      {"no value", {1070, -101}, NB_ERR_CODE},
      {"column beyond the model", {1063, 2}, NB_ERR_CODE},
      {"number beyond the list", {1062, 7}, NB_ERR_CODE},
      {"negative column", {1063, -1}, NB_ERR_CODE},
      {"operand cut off", {1063}, NB_ERR_CODE},
      {"unknown code", {1063, 0, 999}, NB_ERR_CODE},
      {"count below 1", {1063, 0, 1055, -5}, NB_ERR_CODE},
      {"count beyond the stack", {1063, 0, 1058, 2000000000}, NB_ERR_CODE},
      {"products beyond the stack", {1063, 0, 1071, 70000, 70000}, NB_ERR_CODE},
      {"division by zero", {1063, 0, 1062, 0, 1004}, NB_ERR_NUMERIC},
      {"logarithm of zero", {1063, 0, 1062, 0, 1021, 1001}, NB_ERR_NUMERIC},
      {"negative random parameter", {1092, -1}, NB_ERR_CODE},
      {"sound", {1070, -101, 1063, 0, 1063, 1, 1070, -200, 1002}, NB_OK},
  };
  const Env env;
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    Model model(env);
    // The objective takes the first two words and the row's code follows from word 2. With two
    // columns and one number, index 2 after 1063 and index 7 after 1062 are out of range.
    std::vector<int> words{1063, 1};
    words.insert(words.end(), one.row.begin(), one.row.end());
    const int sense = 1, objectiveStart = 0, objectiveLength = 2, start = 2,
              length = static_cast<int>(one.row.size());
    const double numbers[] = {0}, lower[] = {0, 0}, upper[] = {1, 1};
    const auto load = [&](int rowStart) {
      return NBloadNLPCode(model.handle, 1, 1, 2, 1, &sense, "L", "CC", words.data(),
                           static_cast<int>(words.size()), nullptr, numbers, nullptr, &objectiveStart,
                           &objectiveLength, &rowStart, &length, lower, upper);
    };
    EXPECT_EQ(load(start), one.code);
    // Starts at -5 so that a row index never written cannot pass for row 0.
    int row = -5, status = 0;
    if (one.code == NB_ERR_NUMERIC) {
      EXPECT_EQ(NBgetErrorRowIndex(model.handle, &row), 0);
      EXPECT_EQ(row, 0);
    }
    // A rejected load leaves nothing to optimise, hence the empty model error.
    EXPECT_EQ(NBoptimize(model.handle, 0, &status), one.code == NB_OK ? NB_OK : NB_ERR_EMPTY_MODEL);
    // Shifting the start by one makes the row end one word past the buffer: the sound row has 9
    // words, and 3 + 9 = 12 exceeds the 11 there are.
    EXPECT_EQ(load(start + 1), NB_ERR_ARGUMENT);
  }
}

TEST(Library, RowWiseBuildTakesLinearRowsOnly) {
  const Env env;
  Model model(env);
  const double lower[] = {0, 0}, upper[] = {10, INF}, numbers[] = {3, 4, 12};
  ASSERT_EQ(NBloadLPInstRowWise(model.handle, 2, 1, 2, "CC", nullptr, nullptr, lower, upper), 0);
  ASSERT_EQ(NBaddLRWNumbers(model.handle, 2, numbers, nullptr), 0);
  const int objective[] = {1063, 0, 1062, 0, 1003, 1063, 1, 1001};
  ASSERT_EQ(NBaddLRWobjective(model.handle, -1, 8, objective, nullptr), 0);
  ASSERT_EQ(NBaddLRWNumbers(model.handle, 1, numbers + 2, nullptr), 0);  // the third number of the model
  const int row[] = {1070, -101, 1063, 0, 1062, 1, 1003, 1063, 1, 1001, 1062, 2, 1002};
  int nonzeros = 0;
  ASSERT_EQ(NBaddLRWconstraint(model.handle, 'L', 13, row, &nonzeros), 0);
  EXPECT_EQ(nonzeros, 2);
  // A product of two columns is refused without using up one of the two declared rows: the next
  // row still fits, and only the one after it gets the index error.
  const int curved[] = {1063, 0, 1063, 1, 1003};
  EXPECT_EQ(NBaddLRWconstraint(model.handle, 'L', 5, curved, nullptr), NB_ERR_NOT_LINEAR);
  const int second[] = {1063, 0, 1062, 0, 1002};
  ASSERT_EQ(NBaddLRWconstraint(model.handle, 'L', 5, second, nullptr), 0);
  EXPECT_EQ(NBaddLRWconstraint(model.handle, 'L', 5, second, nullptr), NB_ERR_INDEX);
  ASSERT_EQ(NBbuildLRWModel(model.handle), 0);
  int status = 0;
  ASSERT_EQ(NBoptimize(model.handle, 0, &status), 0);
  EXPECT_NEAR(model.objectiveValue(), 12, 1e-9);
}

TEST(Library, RefusesWhatTheModelHasNot) {
  const Env env;
  Model model(env);
  const Expr x = model.column(), y = model.column();
  model.maximise(x + y);
  model.row(x + y, 'L', 4);
  ASSERT_EQ(model.load(), 0);
  // Larger than any column count here, so the calls must reject the count before they read the
  // one-entry arrays.
  constexpr int most = std::numeric_limits<int>::max();
  const int first = 0, low = 0, high = 9;  // one entry each: nothing behind it is read
  const double number = 1;
  EXPECT_EQ(NBloadMIPVarStartPointPartial(model.handle, most, &first, &first), NB_ERR_INDEX);
  EXPECT_EQ(NBloadVarStartPointPartial(model.handle, most, &first, &number), NB_ERR_INDEX);
  EXPECT_EQ(NBloadSemiContData(model.handle, most, &first, &number, &number), NB_ERR_INDEX);
  EXPECT_EQ(NBmodifyUpperBounds(model.handle, most, &first, &number), NB_ERR_INDEX);
  // Here the oversized value is passed by pointer, next to an ordinary count of 1.
  EXPECT_EQ(NBloadALLDIFFData(model.handle, 1, &most, &low, &high, &first, &first), NB_ERR_INDEX);
  EXPECT_EQ(NBoptimize(model.handle, NB_METHOD_BARRIER + 1, nullptr), NB_ERR_ARGUMENT);
}

TEST(Library, ParametersPassFromEnvironmentToModelAndFile) {
  const Env env;
  Model model(env);
  const std::string file = ownFolder() + "nimba_parameters.txt";
  int value = 0;
  // Set after the model was created, yet the model must see it. The model's own value of 3 then
  // replaces it and is what the file carries to the other model.
  EXPECT_EQ(NBsetEnvIntParameter(env.env, 2521, 7), 0);
  EXPECT_EQ(NBgetModelIntParameter(model.handle, 2521, &value), 0);
  EXPECT_EQ(value, 7);
  EXPECT_EQ(NBsetModelIntParameter(model.handle, 2521, 3), 0);
  EXPECT_EQ(NBsetModelIntParameter(model.handle, 99, 3), NB_ERR_PARAMETER);
  EXPECT_EQ(NBsetModelDouParameter(model.handle, 2521, 3), NB_ERR_PARAMETER);
  EXPECT_EQ(NBsetModelStocIntParameter(model.handle, 2521, 3), NB_ERR_PARAMETER);
  EXPECT_EQ(NBsetModelStocIntParameter(model.handle, 6601, 3), 0);

  ASSERT_EQ(NBwriteModelParameter(model.handle, file.c_str()), 0);
  Model other(env);
  ASSERT_EQ(NBreadModelParameter(other.handle, file.c_str()), 0);
  EXPECT_EQ(NBgetModelIntParameter(other.handle, 2521, &value), 0);
  EXPECT_EQ(value, 3);
  // The temporary stream closes at the end of the statement, so the file is complete before it is
  // read. Its first line is valid and would set 5; the value staying 3 shows that nothing is
  // applied when a later line fails.
  std::ofstream(file) << "2521 5\n2521 five\n";
  EXPECT_EQ(NBreadModelParameter(other.handle, file.c_str()), NB_ERR_FILE_FORMAT);
  int line = 0;
  char text[256];
  EXPECT_EQ(NBgetFileError(other.handle, &line, text), 0);
  EXPECT_EQ(line, 2);
  EXPECT_EQ(NBgetModelIntParameter(other.handle, 2521, &value), 0);
  EXPECT_EQ(value, 3);  // a faulty file changes nothing
  std::filesystem::remove(file);
}

}  // namespace
