/*
 * Turns formulas written with C++ operators into postfix code and hands them to the library as one
 * model. Operators and functions join the code of their operands; a Model gathers columns, rows
 * and an objective, load() flattens them into arrays, and optimise() loads, solves and returns the
 * status, after which the getters can be asked for results. An Env declared before its Model is
 * destroyed after it, so the model is deleted while its environment still exists.
 */
#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

#include "links/nimba/nimba.h"

// Small models for tests, written as expressions: they reach the library as postfix code.
namespace nimba_test {

// A finite number rather than the infinity of double; it marks the side on which a column is open.
constexpr double INF = 1e307;

// One word of postfix code; a number becomes a place in the model's list of constants.
struct Word {
  // Not used when isNumber is set: load() then writes the place of the number instead.
  int word;
  double number = 0;
  bool isNumber = false;
};

struct Expr {
  std::vector<Word> code;
  Expr() = default;
  // Left implicit so that plain numbers mix with expressions, as in 2 * x.
  Expr(double number) : code{{1062}, {0, number, true}} {}
};

// Operands come first, in order, then the function. With x as column 0, x - 3 becomes 1063, 0,
// 1062, the place of 3, 1002. If counted, the number of arguments follows the function as a plain
// word.
inline Expr call(int function, std::initializer_list<Expr> arguments, bool counted = false) {
  Expr result;
  for (const Expr& argument : arguments)
    result.code.insert(result.code.end(), argument.code.begin(), argument.code.end());
  result.code.push_back({function});
  if (counted) result.code.push_back({static_cast<int>(arguments.size())});
  return result;
}
// The code of both sides is copied, so a sum that grows term by term in a loop takes time
// quadratic in its length.
inline Expr operator+(const Expr& a, const Expr& b) {
  return call(1001, {a, b});
}
inline Expr operator-(const Expr& a, const Expr& b) {
  return call(1002, {a, b});
}
inline Expr operator*(const Expr& a, const Expr& b) {
  return call(1003, {a, b});
}
inline Expr operator/(const Expr& a, const Expr& b) {
  return call(1004, {a, b});
}
inline Expr operator-(const Expr& a) {
  return call(1017, {a});
}
inline Expr pow(const Expr& a, const Expr& b) {
  return call(1005, {a, b});
}
inline Expr exp(const Expr& a) {
  return call(1030, {a});
}
inline Expr sqrt(const Expr& a) {
  return call(1019, {a});
}
inline Expr sin(const Expr& a) {
  return call(1023, {a});
}
inline Expr log(const Expr& a) {
  return call(1021, {a});
}

struct Env {
  NBenv* env = nullptr;
  Env() {
    // Starts at a value that fails the check below, in case the call does not set it.
    int error = -1;
    env = NBcreateEnv(&error, nullptr);
    EXPECT_EQ(error, 0);
  }
  ~Env() { NBdeleteEnv(&env); }
  // The destructor deletes the handle, so a copy would delete it a second time.
  Env(const Env&) = delete;
  Env& operator=(const Env&) = delete;
};

class Model {
 public:
  explicit Model(const Env& env) {
    int error = -1;
    handle = NBcreateModel(env.env, &error);
    EXPECT_EQ(error, 0);
  }
  ~Model() { NBdeleteModel(&handle); }
  Model(const Model&) = delete;
  Model& operator=(const Model&) = delete;

  // The result refers to the column by its index, which is the number of columns added before it;
  // it has meaning only within this model.
  Expr column(double low = 0, double high = INF, char type = 'C') {
    lower.push_back(low);
    upper.push_back(high);
    columnTypes += type;
    Expr result;
    result.code = {{1063}, {static_cast<int>(lower.size()) - 1}};
    return result;
  }
  void minimise(const Expr& value) { objective = value, sense = 1; }
  void maximise(const Expr& value) { objective = value, sense = -1; }
  // Both sides become one expression, left minus right: row(a * x, 'G', 12) stores a * x - 12.
  void row(const Expr& left, char type, const Expr& right) { bareRow(left - right, type); }
  // With the code as it stands.
  void bareRow(const Expr& code, char type) {
    rows.push_back(code);
    rowTypes += type;
  }

  int load() {
    std::vector<int> words, starts, lengths;
    std::vector<double> numbers;
    const auto append = [&](const Expr& value) {
      const int start = static_cast<int>(words.size());
      for (const Word& word : value.code) {
        // The place is read before the number is appended, so it is the index the number is about
        // to get. Equal constants are stored again, not shared.
        words.push_back(word.isNumber ? static_cast<int>(numbers.size()) : word.word);
        if (word.isNumber) numbers.push_back(word.number);
      }
      return std::pair<int, int>(start, static_cast<int>(words.size()) - start);
    };
    const auto [objectiveStart, objectiveLength] = append(objective);
    for (const Expr& value : rows) {
      const auto [start, length] = append(value);
      starts.push_back(start);
      lengths.push_back(length);
    }
    // Here start is the member again, not the offset from the loop above; left empty, it passes no
    // starting point.
    return NBloadNLPCode(handle, static_cast<int>(rows.size()), 1, static_cast<int>(lower.size()),
                         static_cast<int>(numbers.size()), &sense, rowTypes.data(), columnTypes.data(),
                         words.data(), static_cast<int>(words.size()), nullptr, numbers.data(),
                         start.empty() ? nullptr : start.data(), &objectiveStart, &objectiveLength,
                         starts.data(), lengths.data(), lower.data(), upper.data());
  }

  template <class Getter>
  std::vector<double> values(Getter get, size_t count) const {
    // The buffer is sized by the model as built so far, so columns or rows added after load()
    // would no longer match what was solved.
    std::vector<double> result(count);
    EXPECT_EQ(get(handle, result.data()), 0);
    return result;
  }
  std::vector<double> primal() const { return values(NBgetPrimalSolution, lower.size()); }
  std::vector<double> duals() const { return values(NBgetDualSolution, rows.size()); }
  std::vector<double> slacks() const { return values(NBgetSlacks, rows.size()); }
  std::vector<double> reducedCosts() const { return values(NBgetReducedCosts, lower.size()); }
  double objectiveValue() const {
    double value = 0;
    EXPECT_EQ(NBgetObjective(handle, &value), 0);
    return value;
  }

  NBmodel* handle = nullptr;
  std::vector<double> lower, upper, start;

 private:
  Expr objective = 0.0;
  std::vector<Expr> rows;
  std::string rowTypes, columnTypes;
  int sense = 1;
};

// A log level for integer searches. With 1 the MIP solver solves small models, too, since only it writes a
// log.
constexpr int MIP_LOG_LEVEL = 5320;

// Loads and solves a model; the status of its solution.
inline int optimise(Model& model) {
  // ASSERT_EQ needs a function that returns void, so after a failed load this still goes on to
  // optimise.
  EXPECT_EQ(model.load(), 0);
  int status = 0;
  EXPECT_EQ(NBoptimize(model.handle, 0, &status), 0);
  return status;
}

inline void expectNear(const std::vector<double>& found, const std::vector<double>& wanted,
                       double tolerance = 1e-6) {
  // Stops before the loop could read past the shorter list; the calling test itself goes on.
  ASSERT_EQ(found.size(), wanted.size());
  for (size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], wanted[i], tolerance) << "at " << i;
}

}  // namespace nimba_test
