/*
 * Loads the R link at run time and calls its C functions by name. SetUp starts an instance, call()
 * passes its number as the first argument, and TearDown ends it. The helpers put values in, run R
 * commands and fetch results; numbers and texts are fetched in two calls, the first with null
 * buffers to learn the sizes. Status codes report the outcome, and error() fetches the text of the
 * last failure.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "links/r/karnr1.h"

namespace {

using Numbers = std::vector<double>;

/// The link as the engine has it: a library that is loaded while the program runs.
class RLink : public testing::Test {
 protected:
  // Not closed again, so the link stays loaded from one test to the next, and a later dlopen
  // returns the same handle.
  void* const library = dlopen(KARNR1_PATH, RTLD_NOW | RTLD_LOCAL);
  int instance = 0;

  void SetUp() override {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The sanitizer puts functions of its own in place of some that R loads later.";
#endif
    ASSERT_NE(library, nullptr) << dlerror();
    ASSERT_EQ(entry<decltype(RKarstInit)>("RKarstInit")(&instance), R_LINK_DONE);
  }
  void TearDown() override {
    // TearDown also runs after a skipped or failed SetUp; instance is then still 0 and there is
    // nothing to delete.
    if (instance != 0) call<decltype(RKarstDelete)>("RKarstDelete");
  }

  // dlsym knows no types: the signature comes from the header through decltype, and the name must
  // match it. A name that is not exported gives null.
  template <class Function>
  Function* entry(const char* name) const {
    return reinterpret_cast<Function*>(dlsym(library, name));
  }
  template <class Function, class... Arguments>
  int call(const char* name, Arguments... arguments) const {
    return entry<Function>(name)(instance, arguments...);
  }

  int query(const char* commands) const {
    return call<decltype(RKarstQuery)>("RKarstQuery", commands);
  }

  int put(const char* name, std::vector<int> sizes, const Numbers& values) const {
    return call<decltype(RKarstPutNumericObject)>("RKarstPutNumericObject", name,
                                                  static_cast<int>(sizes.size()), sizes.data(),
                                                  static_cast<int>(values.size()), values.data());
  }

  // Both calls must return the expected status. count starts at 0, so a failing call that leaves
  // it alone gives an empty list.
  Numbers numbers(const char* name, int expected = R_LINK_DONE) const {
    const char* function = "RKarstGetNumericObject";
    int count = 0;
    EXPECT_EQ(call<decltype(RKarstGetNumericObject)>(function, name, &count, nullptr), expected) << error();
    Numbers values(count);
    EXPECT_EQ(call<decltype(RKarstGetNumericObject)>(function, name, &count, values.data()), expected);
    return values;
  }

  /// All texts of an object, each with a '|' behind it.
  std::string texts(const char* name) const {
    const char* function = "RKarstGetTextObject";
    int strings = 0, characters = 0;
    EXPECT_EQ(call<decltype(RKarstGetTextObject)>(function, name, &strings, nullptr, &characters, nullptr),
              R_LINK_DONE)
        << error();
    std::vector<int> offsets(strings);
    // The filler would show up in the result if the library left out a zero byte between two
    // texts.
    std::string text(characters, '-');
    EXPECT_EQ(call<decltype(RKarstGetTextObject)>(function, name, &strings, offsets.data(), &characters,
                                                  text.data()),
              R_LINK_DONE);
    std::string all;
    for (const int offset : offsets) all += std::string(text.c_str() + offset) + '|';
    return all;
  }

  // Returns the dimensions followed by the number of elements: a 2 by 3 matrix gives 2, 3, 6, and
  // a plain vector of three gives just 3.
  std::vector<int> shape(const char* name) const {
    int dimensions[8], count = 0, elements = 0;
    EXPECT_EQ(call<decltype(RKarstGetObjectDimensions)>("RKarstGetObjectDimensions", name, &count, dimensions,
                                                        &elements),
              R_LINK_DONE);
    std::vector<int> all(dimensions, dimensions + count);
    all.push_back(elements);
    return all;
  }

  std::string error() const {
    const char* text = nullptr;
    int length = 0;
    call<decltype(RKarstGetLastErrorMessage)>("RKarstGetLastErrorMessage", &text, &length);
    return {text, static_cast<std::size_t>(length)};
  }
};

TEST_F(RLink, ComputesARegression) {
  // x goes in without dimensions and y with one; lm must accept both. The points lie on y = 1 +
  // 2x, hence the coefficients 1 and 2.
  EXPECT_EQ(put("x", {}, {1, 2, 3, 4}), R_LINK_DONE);
  EXPECT_EQ(put("y", {4}, {3, 5, 7, 9}), R_LINK_DONE);
  ASSERT_EQ(query("fit <- lm(y ~ x)\nprint(fit)\nline <- coef(fit)"), R_LINK_DONE) << error();
  const Numbers line = numbers("line");
  ASSERT_EQ(line.size(), 2);
  EXPECT_NEAR(line[0], 1, 1e-12);
  EXPECT_NEAR(line[1], 2, 1e-12);
}

TEST_F(RLink, KeepsShapes) {
  EXPECT_EQ(put("m", {2, 3}, {1, 2, 3, 4, 5, 6}), R_LINK_DONE);
  EXPECT_EQ(shape("m"), (std::vector{2, 3, 6}));
  // R fills a matrix column by column, so row 1 of the values 1 to 6 is 1, 3, 5.
  EXPECT_EQ(query("first <- m[1, ]"), R_LINK_DONE);
  EXPECT_EQ(numbers("first"), (Numbers{1, 3, 5}));
  EXPECT_EQ(shape("first"), std::vector{3});
}

TEST_F(RLink, PassesTextsRowByRow) {
  // Three rows of two texts, each ended by a zero byte, the last by the literal's own. Column 1
  // must be A, B, Zürich; filling by columns, as R does by itself, would make it A, B, B.
  const char arcs[] = "A\0B\0B\0C\0Z\u00fcrich\0D";
  EXPECT_EQ(call<decltype(RKarstPutStrings)>("RKarstPutStrings", "arcs", 2, 3, arcs), R_LINK_DONE);
  EXPECT_EQ(texts("arcs"), "A|B|B|C|Z\u00fcrich|D|");
  // A factor holds whole numbers inside, yet its labels must come back as texts.
  EXPECT_EQ(query("from <- factor(arcs[, 1])"), R_LINK_DONE);
  EXPECT_EQ(texts("from"), "A|B|Z\u00fcrich|");
}

TEST_F(RLink, ReportsErrorsAndGoesOn) {
  // The assignment before the error stays in force: x is read at the end of the test.
  EXPECT_EQ(query("x <- 1; stop('no stock')"), R_LINK_FAILED);
  EXPECT_NE(error().find("no stock"), std::string::npos) << error();
  EXPECT_EQ(query("x <- ("), R_LINK_FAILED);
  // quit() would normally end the whole process; here it must come back as an error.
  EXPECT_EQ(query("quit()"), R_LINK_FAILED);
  EXPECT_EQ(query("name <- 'A'"), R_LINK_DONE);
  EXPECT_EQ(error(), "");
  numbers("name", R_LINK_NOT_NUMERIC);
  numbers("unknown", R_LINK_FAILED);
  EXPECT_EQ(numbers("x"), Numbers{1});
}

TEST_F(RLink, LeavesConsoleAndSignalsAlone) {
  struct sigaction before {
  }, after{};
  // Read after SetUp, so the comparison covers what the queries do to the handler.
  sigaction(SIGINT, nullptr, &before);
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  EXPECT_EQ(query("print(1); cat('text'); message('note'); warning('careful'); writeLines('line')"),
            R_LINK_DONE);
  EXPECT_EQ(query("stop('failed')"), R_LINK_FAILED);
  EXPECT_EQ(testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr(), "");
  sigaction(SIGINT, nullptr, &after);
  EXPECT_EQ(before.sa_handler, after.sa_handler);
}

TEST_F(RLink, ANewInstanceKnowsNothingOfTheLast) {
  EXPECT_EQ(put("x", {}, {1}), R_LINK_DONE);
  // instance keeps its old number, and a query with it must find nothing. SetUp then stores a new
  // one, which the fixture ends after the test.
  TearDown();
  EXPECT_EQ(query("x"), R_LINK_NONE);
  SetUp();
  EXPECT_EQ(query("x"), R_LINK_FAILED);
}

TEST_F(RLink, InstancesHaveObjectsOfTheirOwn) {
  const int first = instance;
  int second = 0;
  EXPECT_EQ(entry<decltype(RKarstInit)>("RKarstInit")(&second), R_LINK_DONE);
  EXPECT_EQ(put("x", {}, {1}), R_LINK_DONE);
  // The helpers read the member instance, so assigning it switches between the two.
  instance = second;
  EXPECT_EQ(query("x"), R_LINK_FAILED);
  EXPECT_EQ(put("x", {}, {2}), R_LINK_DONE);
  instance = first;
  EXPECT_EQ(numbers("x"), Numbers{1});
  instance = second;
  EXPECT_EQ(numbers("x"), Numbers{2});
  TearDown();
  instance = first;
  EXPECT_EQ(numbers("x"), Numbers{1});
}

TEST_F(RLink, EndlessCallsAndLoopsEnd) {
  const std::string endless = "f <- function(n) 1 + f(n + 1); f(1)";
  EXPECT_EQ(query(endless.c_str()), R_LINK_FAILED);
  EXPECT_NE(error(), "");
  // R guards its stack against deep recursion, and another thread has another stack, so the guard
  // must work there too. The join comes at once, so no two queries overlap.
  std::thread([&] { EXPECT_EQ(query(endless.c_str()), R_LINK_FAILED); }).join();

  const auto watch = entry<decltype(RKarstWatch)>("RKarstWatch");
  int questions = 0;
  // Answers 0 twice and 1 from the third question on. The loop catches each interrupt and goes on,
  // so one interrupt is not enough to end it. The counter is not reset, so the sleep is stopped at
  // its first question.
  watch([](void* data) { return static_cast<int>(++*static_cast<int*>(data) > 2); }, &questions);
  EXPECT_EQ(query("repeat tryCatch(sum(1:9), interrupt = function(e) NULL)"), R_LINK_FAILED);
  EXPECT_EQ(query("Sys.sleep(1000)"), R_LINK_FAILED);
  // The watch holds a pointer to the local questions and must be removed before that goes out of
  // scope.
  watch(nullptr, nullptr);
  EXPECT_EQ(query("x <- 1"), R_LINK_DONE);
}

/// GoogleTest runs death tests first, before R has started in this process.
TEST(RLinkDeathTest, SaysWhatIsMissing) {
  const struct {
    const char *home, *path;
    int result;
  } cases[] = {{"/nowhere", "/usr/bin:/bin", R_LINK_NO_LIBRARY}, {nullptr, "/nowhere", R_LINK_NO_R_HOME}};
  for (const auto& c : cases) {
    // The block runs in a child process, so the changed environment does not reach other tests,
    // and the status returns as the exit code.
    EXPECT_EXIT(
        {
          setenv("PATH", c.path, 1);
          c.home != nullptr ? setenv("R_HOME", c.home, 1) : unsetenv("R_HOME");
          int instance = 0;
          void* library = dlopen(KARNR1_PATH, RTLD_NOW);
          std::exit(reinterpret_cast<decltype(&RKarstInit)>(dlsym(library, "RKarstInit"))(&instance));
        },
        testing::ExitedWithCode(c.result), "");
  }
}

}  // namespace
