#pragma once

#include "links/nimba/forms/row_values.h"
#include "numerics/interval.h"

namespace karst::nimba {

// The room that a form's own limits get where prices are asked for: they follow from rows of the model, and
// where both would bind, the price belongs to the model's.
constexpr double PRICE_ROOM = 5e-7;

// How a form with switches is written. A column stays away from the open end of a step by `gap`, beside the
// size of what is there: a reader has to see it.
struct SwitchStyle {
  double gap = 0, room = 0;

  // For limits of what a switch lets through: more than the edges between two sides have.
  Interval withRoom(const Interval& limits) const;
};

// The columns and rows that take the place of bends and steps. Where columns have limits, these may be in
// big-M form: switches tell which side of a bend or step holds.
class BendRows {
 public:
  struct Row {
    std::vector<int> code;
    char type;
    int source;
  };

  // Without a style there are no switches; they need the limits of `region`.
  BendRows(ModelData& data, const ModelData& region, const SwitchStyle* style);

  std::vector<Row> rows;
  int source = -1;        // of the next rows: the row whose bends they replace, -1 = objective
  bool hasSteps = false;  // a value leaps where a column with fractions passes a place

  bool hasSwitches() const { return hasSwitches_; }
  const SwitchStyle& style() const { return style_; }
  bool isSwitch(int column) const;
  std::span<const Interval> limits() const { return limits_; }
  // What the line can be between its columns' limits; anything where there are no switches.
  Interval limitsOf(const LinearExpression& line) const;
  // The same, also where only one side is limited.
  Interval reachOf(const LinearExpression& line) const;
  // Whether the line is above 0 wherever its columns can be, with 0 as `zeroIsOver` says; nothing where that
  // depends on them.
  std::optional<bool> sideOf(const LinearExpression& line, bool zeroIsOver) const;
  std::vector<int> wordsOf(const LinearExpression& line);

  int addColumn(char type, double lower, double upper);
  int addSwitch() { return addColumn('B', 0, 1); }
  // The line is at most ('L'), at least ('G') or just ('E') 0.
  void hold(const LinearExpression& line, char type);

  // A switch that is on where the line is above 0, and off where it is below; at 0 as `zeroIsOver` says.
  // Where one of both is worse, nothing else needs to keep the switch from it. With `staysInside` the line
  // keeps a little away from 0, so that no rounding error leads across the edge.
  int addSide(const LinearExpression& line, bool zeroIsOver, Harm harm, bool staysInside);
  // The line where it is above 0, else 0. `isOver` is a switch that tells this already, or -1.
  LinearExpression positivePart(const LinearExpression& line, Harm harm, int isOver);
  // The largest multiple of the unit that isn't above the line.
  LinearExpression multipleBelow(const LinearExpression& line, double unit);
  // The line where the switch is on, else 0.
  LinearExpression timesSwitch(const LinearExpression& line, const LinearExpression& isOn);

 private:
  // With this factor, a line of whole columns has whole numbers only, and so has the unit; 0 where none does.
  double wholeFactor(const LinearExpression& line, double unit) const;
  bool hasFractions(const LinearExpression& line) const;

  ModelData& data_;
  std::vector<Interval> limits_;  // by column
  bool hasSwitches_;
  SwitchStyle style_;
};

}  // namespace karst::nimba
