#pragma once

#include <optional>

#include "links/nimba/forms/linear_expression.h"
#include "links/nimba/model.h"
#include "links/nimba/rows/comparisons.h"
#include "links/nimba/rows/row_code.h"

namespace karst::nimba {

// Which way a value makes things worse: the objective, or a row that is harder to keep.
enum class Harm { Smaller, Unknown, Larger };

// The harm of a value that stands in another one with a factor; unknown for a factor that is no number.
Harm scaled(Harm harm, double factor);

// A comparison, or several that are joined.
bool isCondition(int code);
// A rounding function or a remainder.
bool isRounding(int code);
// Whether such a value may leap.
bool isStep(int code);
// Whether the value of such a step bends or leaps, but is straight otherwise.
bool isBent(int code);

// A row's postfix code as a tree. Each step makes a value of earlier ones, its arguments; the place of the
// step stands for the value.
class RowValues {
 public:
  struct Value {
    RowStep step;
    int first;       // all that the value is made of: the steps from this one on
    int start, end;  // words of the step itself
    Harm harm = Harm::Unknown;
    std::vector<int> words{};  // that take the value's place
  };

  explicit RowValues(const ModelData& data) : data_(data) {}

  // False for code that isn't a single value, or has steps that nobody looks into here.
  bool read(std::span<const int> code);

  int size() const { return static_cast<int>(values_.size()); }
  Value& operator[](int place) { return values_[place]; }
  const Value& operator[](int place) const { return values_[place]; }
  // The last one comes first. The largest of some values and of the largest of others is that of them all.
  std::vector<int> argumentsOf(int place) const;
  // Tells the arguments of a sum or product which way they harm.
  void passHarm(int place);

  // The value's code, with the words that have taken the place of others.
  std::vector<int> wordsOf(int place) const;
  // Nothing when that code isn't linear.
  std::optional<LinearExpression> linear(int place) const;
  // NaN when the value depends on columns.
  double constant(int place) const;
  // What the value is where its only column is at `column`, or at a point. NaN where nobody can tell here.
  double valueAt(int place, double column) const { return valueAt(place, {&column, 1}); }
  double valueAt(int place, std::span<const double> point) const;

 private:
  std::optional<LinearExpression> readLinear(std::span<const int> code) const;

  const ModelData& data_;
  std::span<const int> code_;
  std::vector<Value> values_;
};

}  // namespace karst::nimba
