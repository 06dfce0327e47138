#pragma once

#include <map>

#include "links/nimba/relations/linear_form.h"

namespace karst::nimba {

// On which sides rows have to hold a value: where something gains by one that is too large, and where
// something gains by one that is too small.
struct Sides {
  bool above = false, below = false;

  static constexpr Sides both() { return {true, true}; }
  bool any() const { return above || below; }
  void operator|=(const Sides& other) {
    above |= other.above;
    below |= other.below;
  }
};
inline Sides operator*(double factor, const Sides& a) {
  return factor > 0 ? a : factor < 0 ? Sides{a.below, a.above} : Sides{};
}

// Without the last digits, which depend on how something was written.
double shortened(double value);

// Thrown where a column lacks a bound that the form needs, or a term isn't piecewise linear.
struct CannotWrite {};

// The columns and rows of a big-M form.
class BigMRows {
 public:
  // line <= 0, >= 0 or = 0; or less the square of a column
  struct Row {
    char type;
    LinearForm line;
    int squared = -1;
  };

  // `declared` are the limits that the columns have of their own, `known` what all rows leave to them. A
  // column keeps away from the open end of a step by `gap`, beside the size of what is there.
  BigMRows(ModelData& data, Box declared, Box known, double gap);

  std::vector<Row> rows;
  bool hasBinaries = false;
  bool hasJumps = false;  // a term is discontinuous in a continuous column

  Interval limitsOf(const LinearForm& line) const { return rangeOf(line, known_); }
  LinearForm addColumn(char type, Interval limits) { return addColumn(type, limits, limits); }
  LinearForm addColumn(char type, Interval declared, Interval known);
  LinearForm addBinary() { return addColumn('B', {0, 1}); }
  // The line as a column.
  LinearForm columnOf(const LinearForm& line);
  void hold(LinearForm line, char type);
  // Keeps the line within these limits where those of its columns don't.
  void holdWithin(const LinearForm& line, const Interval& limits);

  // 1 where the line is above 0, 0 where it is below; at 0 as `zeroIsOver` says. `known` is what other rows
  // leave of both.
  LinearForm isOver(const LinearForm& line, const Interval& limits, bool zeroIsOver, Sides sides,
                    const Interval& known = {0, 1});
  // The line where it is above 0, else 0. Its binary column is that of `isOver`.
  LinearForm positivePart(const LinearForm& line, const Interval& limits, Sides sides,
                          bool zeroIsOver = true);
  // A column that isn't below the root of the line.
  LinearForm root(const LinearForm& line);
  LinearForm largest(const std::vector<LinearForm>& lines, Sides sides);
  // The line where the switch is on, else 0.
  LinearForm timesSwitch(const LinearForm& line, const LinearForm& isOn, Sides sides);
  // Nothing where neither of them is a sum of binaries.
  std::optional<LinearForm> product(const LinearForm& a, const LinearForm& b, Sides sides);
  // The largest whole number that isn't above the line.
  LinearForm wholeBelow(const LinearForm& line, const Interval& limits);

  // Writes the rows that keep switches where they belong: equal ones share a switch.
  void finish();

 private:
  struct Switch {
    LinearForm line;
    Interval limits;
    bool zeroIsOver;
    int column;
    Sides sides;
  };

  bool isBinary(int column) const;
  void holdKnown(const LinearForm& line, bool isOver, bool zeroIsOver, Sides sides);
  // With this factor, a line of whole columns has whole numbers only; 0 where none does.
  double wholeFactor(const LinearForm& line) const;
  bool hasFractions(const LinearForm& line) const;
  // How far the line stays away from the open end of a step.
  double gapOf(const LinearForm& line) const;

  ModelData& data_;
  Box declared_, known_;  // by column
  double gap_;
  std::vector<Switch> switches_;
  std::map<std::vector<std::pair<int, double>>, size_t> knownSwitches_;
};

}  // namespace karst::nimba
