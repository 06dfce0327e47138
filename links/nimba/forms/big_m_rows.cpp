/*
 * Builds piecewise linear terms out of columns and linear rows. The builder methods append columns
 * to the model's data, collect rows in `rows` and return a line that stands for the value; `Sides`
 * decides which of the rows are worth writing. Limits come from two boxes that grow with the
 * columns: `declared_` shows whether a row is still needed, `known_` how large an M must be.
 * `isOver` only registers a switch, which equal lines share, so `finish` has to run after the last
 * request to write the rows that tie switches to their lines.
 */
#include "links/nimba/forms/big_m_rows.h"

#include <utility>

#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

LinearForm opposite(const LinearForm& a) {
  return sum({1, {}}, -1, a);
}

bool isLimited(double limit) {
  return std::abs(limit) < NB_INFINITY;
}

// An M is made of limits, so an infinite one gives no usable row. Throwing gives up the form in
// the midst of its construction, with columns already appended.
double limited(double limit) {
  if (!isLimited(limit)) throw CannotWrite{};
  return limit;
}

}  // namespace

// Keeps 40 binary digits of the mantissa, so that 0.1 + 0.2 and 0.3 become the same key. Values on
// two sides of a rounding step still differ; then two lines just don't share a switch.
double shortened(double value) {
  constexpr int digits = 40;  // binary ones
  int exponent;
  const double mantissa = std::frexp(value, &exponent);
  return std::ldexp(std::round(std::ldexp(mantissa, digits)), exponent - digits);
}

BigMRows::BigMRows(ModelData& data, Box declared, Box known, double gap)
    : data_(data), declared_(std::move(declared)), known_(std::move(known)), gap_(gap) {}

bool BigMRows::isBinary(int column) const {
  return data_.columnType[column] != 'C' && known_[column].low >= 0 && known_[column].high <= 1;
}

// The data and both boxes grow together, since all are indexed by column; the new column's index
// is the old count. Whole columns of type 'I' set `hasBinaries`, too.
LinearForm BigMRows::addColumn(char type, Interval declared, Interval known) {
  data_.columnType.push_back(type);
  data_.lower.push_back(std::max<double>(declared.low, -NB_INFINITY));
  data_.upper.push_back(std::min<double>(declared.high, NB_INFINITY));
  data_.cost.push_back(0);
  declared_.push_back(declared);
  known_.push_back(known);
  hasBinaries |= type != 'C';
  return variable(data_.columns++);
}

LinearForm BigMRows::columnOf(const LinearForm& line) {
  if (line.isConstant() || line.isVariable()) return line;
  const LinearForm column = addColumn('C', limitsOf(line));
  hold(sum(line, -1, column), 'E');
  return column;
}

void BigMRows::hold(LinearForm line, char type) {
  if (!line.isConstant()) rows.push_back({type, std::move(line)});
}

// Measured by `declared_`, as what is merely known may rest on other rows. A line declared within
// 0..10 that has to stay within 2..10 gets only the row line - 2 >= 0.
void BigMRows::holdWithin(const LinearForm& line, const Interval& limits) {
  const Interval own = rangeOf(line, declared_);
  if (own.low < limits.low) hold(sum(line, -1, {limits.low, {}}), 'G');
  if (own.high > limits.high) hold(sum(line, -1, {limits.high, {}}), 'L');
}

// Tries factors upwards, so the smallest one wins: 0.5 x + 0.25 y with whole columns gives 4. A
// continuous column, or no match up to 1000, gives 0.
double BigMRows::wholeFactor(const LinearForm& line) const {
  constexpr int most = 1000;
  if (hasFractions(line)) return 0;
  for (int factor = 1; factor <= most; ++factor) {
    const auto isWhole = [&](double value) {
      return std::abs(factor * value - std::round(factor * value)) <= 1e-12 * scaleOf(value);
    };
    if (isWhole(line.constant) &&
        std::all_of(line.terms.begin(), line.terms.end(),
                    [&](const LinearTerm& term) { return isWhole(term.coefficient); }))
      return factor;
  }
  return 0;
}

bool BigMRows::hasFractions(const LinearForm& line) const {
  return std::any_of(line.terms.begin(), line.terms.end(),
                     [&](const LinearTerm& term) { return data_.columnType[term.column] == 'C'; });
}

double BigMRows::gapOf(const LinearForm& line) const {
  // Such a line moves in steps of 1 / factor, so nothing is lost between 0 and the next value:
  // with factor 4, the gap is 0.25.
  if (const double factor = wholeFactor(line); factor > 0) return 1 / factor;
  // Comparisons have a tolerance relative to the numbers on both sides, so the gap is relative to them, too.
  double largest = 0;
  for (const LinearTerm& term : line.terms) largest = std::max(largest, std::abs(term.coefficient));
  return gap_ * std::max(largest, std::abs(line.constant));
}

// What follows from all rows may follow from this step alone: then a row has to say it.
void BigMRows::holdKnown(const LinearForm& line, bool isOver, bool zeroIsOver, Sides sides) {
  const auto [low, high] = rangeOf(line, declared_);
  const bool isDeclared =
      isOver ? low > 0 || (zeroIsOver && low == 0) : high < 0 || (!zeroIsOver && high == 0);
  if (isDeclared || !(isOver ? sides.above : sides.below)) return;
  // Where 0 belongs to the side that holds, the plain row will do. Otherwise the end is open and
  // the line has to keep its gap: line - gap >= 0 above, line + gap <= 0 below.
  if (isOver == zeroIsOver) return hold(line, isOver ? 'G' : 'L');
  hold(sum(line, isOver ? -1 : 1, {gapOf(line), {}}), isOver ? 'G' : 'L');
  hasJumps |= wholeFactor(line) == 0;
}

LinearForm BigMRows::isOver(const LinearForm& line, const Interval& limits, bool zeroIsOver, Sides sides,
                            const Interval& known) {
  if (line.isConstant()) return {line.constant > 0 || (zeroIsOver && line.constant == 0) ? 1.0 : 0.0, {}};
  // The answer is fixed if either the line's limits or those of the switch itself leave one side.
  // No binary is spent then, but `holdKnown` may have to write the side down.
  const bool isNever = known.high < 1 || (zeroIsOver ? limits.high < 0 : limits.high <= 0),
             isAlways = !isNever && (known.low > 0 || (zeroIsOver ? limits.low >= 0 : limits.low > 0));
  if (isAlways || isNever) {
    holdKnown(line, isAlways, zeroIsOver, sides);
    return {isAlways ? 1.0 : 0.0, {}};
  }
  const double first = line.terms[0].coefficient;
  // Makes the first coefficient positive, so that 3 - x > 0 is asked as the opposite of x - 3 >= 0
  // and shares its switch. The limits swap, 0 changes sides, and an error that was too large
  // becomes too small.
  if (first < 0)
    return opposite(isOver(scaled(-1, line), {-limits.high, -limits.low}, !zeroIsOver, -1 * sides));
  // Dividing by the first coefficient gives 2x - 6 and x - 3 the same key. The leading -1 or -2
  // tells how 0 counts and can't be mistaken for a column.
  std::vector<std::pair<int, double>> key{{zeroIsOver ? -1 : -2, shortened(line.constant / first)}};
  for (const LinearTerm& term : line.terms)
    key.emplace_back(term.column, shortened(term.coefficient / first));
  const auto [place, isNew] = knownSwitches_.try_emplace(key, switches_.size());
  if (isNew) switches_.push_back({line, limits, zeroIsOver, addBinary().terms[0].column, {}});
  Switch& shared = switches_[place->second];
  // Later requests may need the other side as well; `finish` writes rows for all that were
  // gathered.
  shared.sides |= sides;
  return variable(shared.column);
}

LinearForm BigMRows::positivePart(const LinearForm& line, const Interval& limits, Sides sides,
                                  bool zeroIsOver) {
  if (line.isConstant()) return {std::max(line.constant, 0.0), {}};
  if (limits.low >= 0 || limits.high <= 0) {
    const bool isOver = limits.low >= 0;
    // Both replacements err only by being too small: the line if it fell below 0, and 0 if the
    // line rose above it. So the row matters just for `sides.below`.
    if (sides.below) holdKnown(line, isOver, isOver, Sides::both());
    return isOver ? line : LinearForm{};
  }
  // Nothing gains by a part that is too large, so part >= 0 and part >= line suffice, without a
  // binary and even where limits are infinite.
  if (!sides.above) {
    const LinearForm part = addColumn('C', {0, limits.high});
    hold(sum(line, -1, part), 'L');
    return part;
  }
  const double low = limited(limits.low), high = limited(limits.high);
  // No sides are requested, because the rows below tie the switch themselves. For a line within
  // -4..6 they say part <= 6 isOn and part <= line + 4 (1 - isOn): on gives at most the line, off
  // gives 0.
  const LinearForm part = addColumn('C', {0, high}), isOn = isOver(line, limits, zeroIsOver, {});
  if (sides.below) hold(sum(line, -1, part), 'L');
  hold(sum(part, -high, isOn), 'L');
  hold(sum(sum(part, -1, line), low, opposite(isOn)), 'L');
  return part;
}

LinearForm BigMRows::root(const LinearForm& line) {
  const LinearForm column = addColumn('C', {0, UNLIMITED});
  // Reads line - column² <= 0. It holds the column from below only, so it may be larger than the
  // root.
  rows.push_back({'L', line, column.terms[0].column});
  return column;
}

LinearForm BigMRows::largest(const std::vector<LinearForm>& lines, Sides sides) {
  if (lines.size() == 1) return lines[0];
  // Uses max(a, b) = b + max(a - b, 0), which takes one binary at most, where the general way
  // below takes one for each line.
  if (lines.size() == 2 && sides.above) {
    const LinearForm difference = sum(lines[0], -1, lines[1]);
    return sum(lines[1], 1, positivePart(difference, limitsOf(difference), sides));
  }
  Interval all = limitsOf(lines[0]);
  for (const LinearForm& line : lines) {
    const Interval limits = limitsOf(line);
    all = {std::max(all.low, limits.low), std::max(all.high, limits.high)};
  }
  const LinearForm column = addColumn('C', all);
  LinearForm choices{-1, {}};
  for (const LinearForm& line : lines) {
    if (sides.below) hold(sum(line, -1, column), 'L');
    if (!sides.above) continue;
    // The most by which the maximum can exceed this line. The row column <= line + distance (1 -
    // isIt) thus binds only for the chosen line, and exactly one is chosen.
    const double distance = limited(all.high) - limited(limitsOf(line).low);
    const LinearForm isIt = addBinary();
    hold(sum(sum(column, -1, line), -distance, opposite(isIt)), 'L');
    choices = sum(choices, 1, isIt);
  }
  if (sides.above) hold(choices, 'E');
  return column;
}

LinearForm BigMRows::timesSwitch(const LinearForm& line, const LinearForm& isOn, Sides sides) {
  if (line.isConstant()) return scaled(line.constant, isOn);
  if (isOn.isConstant()) return scaled(isOn.constant, line);
  const auto [low, high] = limitsOf(line);
  limited(low), limited(high);
  // The range has to include 0, the value when the switch is off. For a line within 2..5, the part
  // lies within 0..5; when on, the rows leave it the line's value.
  const LinearForm part = addColumn('C', {std::min(low, 0.0), std::max(high, 0.0)}), isOff = opposite(isOn),
                   rest = sum(part, -1, line);
  if (sides.above) {
    hold(sum(part, -high, isOn), 'L');
    hold(sum(rest, low, isOff), 'L');
  }
  if (sides.below) {
    hold(sum(part, -low, isOn), 'G');
    hold(sum(rest, high, isOff), 'G');
  }
  return part;
}

std::optional<LinearForm> BigMRows::product(const LinearForm& a, const LinearForm& b, Sides sides) {
  for (const auto& [factor, line] : {std::pair(&a, &b), std::pair(&b, &a)}) {
    if (factor->isConstant() ||
        !std::ranges::all_of(factor->terms, [&](const LinearTerm& term) { return isBinary(term.column); }))
      continue;
    LinearForm result = scaled(factor->constant, *line);
    // Multiplies out: (3 - 2b) x becomes 3x - 2 (b x). The negative coefficient swaps the sides,
    // as a product that is too large then comes from a b x that is too small.
    for (const auto& [column, coefficient] : factor->terms)
      result = sum(result, coefficient, timesSwitch(*line, variable(column), coefficient * sides));
    return result;
  }
  return {};
}

LinearForm BigMRows::wholeBelow(const LinearForm& line, const Interval& limits) {
  // The 1e-9 keeps a limit such as 2.9999999999, meant by rounding as 3, from cutting off the
  // count 3.
  const auto whole = [](double limit) { return isLimited(limit) ? std::floor(limit + 1e-9) : limit; };
  const LinearForm count = addColumn('I', {whole(limits.low), whole(limits.high)});
  const LinearForm rest = sum(line, -1, count);
  hold(rest, 'G');
  // Together with count <= line this says count >= line - 1 + gap. At line = 3 the gap rules out
  // 2, which would otherwise fit as well.
  hold(sum(rest, 1, {gapOf(line) - 1, {}}), 'L');
  hasJumps |= wholeFactor(line) == 0;
  return count;
}

void BigMRows::finish() {
  for (const Switch& known : switches_) {
    const double factor = wholeFactor(known.line);
    if (factor == 0 && known.sides.any()) hasJumps = true;
    LinearForm line = known.line;
    // Whole coefficients make the distance from 0 exactly 1, and rounding removes what the
    // multiplication left behind. The limits are scaled along with them below.
    if (factor > 0) {
      line.constant = std::round(factor * line.constant);
      for (LinearTerm& term : line.terms) term.coefficient = std::round(factor * term.coefficient);
    }
    const double scale = factor > 0 ? factor : 1, apart = factor > 0 ? 1 : gapOf(line);
    const LinearForm isOn = variable(known.column);
    // What the line is at most where the switch is off, and at least where it is on.
    const double most = known.zeroIsOver ? -apart : 0, least = known.zeroIsOver ? 0 : apart;
    // For x within -4..6, 0 counting as over and a gap of 0.001: off means x <= -0.001, on relaxes
    // that to x <= 6. The second row says x >= 0 when on and x >= -4 when off.
    if (known.sides.below)
      hold(sum(sum(line, -1, {most, {}}), most - scale * limited(known.limits.high), isOn), 'L');
    if (known.sides.above)
      hold(sum(sum(line, -1, {least, {}}), least - scale * limited(known.limits.low), opposite(isOn)), 'G');
  }
}

}  // namespace karst::nimba
