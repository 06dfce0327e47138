#include "links/nimba/forms/bend_rows.h"

namespace karst::nimba {

Interval SwitchStyle::withRoom(const Interval& limits) const {
  const double more = 100 * room;
  return {limits.low - more * std::max(1.0, std::abs(limits.low)),
          limits.high + more * std::max(1.0, std::abs(limits.high))};
}

BendRows::BendRows(ModelData& data, const ModelData& region, const SwitchStyle* style)
    : data_(data), hasSwitches_(style != nullptr), style_(style ? *style : SwitchStyle{}) {
  for (int j = 0; j < data.columns; ++j) limits_.push_back({region.lower[j], region.upper[j]});
}

bool BendRows::isSwitch(int column) const {
  return data_.columnType[column] != 'C' && limits_[column].low >= 0 && limits_[column].high <= 1;
}

Interval BendRows::limitsOf(const LinearExpression& line) const {
  constexpr Interval anything{-NB_INFINITY, NB_INFINITY};
  if (!hasSwitches_) return anything;
  for (const LinearTerm& term : line.terms) {
    const Interval& column = limits_[term.column];
    if (isInfinite(column.low) || isInfinite(column.high)) return anything;
  }
  return reachOf(line);
}

Interval BendRows::reachOf(const LinearExpression& line) const {
  Interval reach{line.constant, line.constant};
  for (const LinearTerm& term : line.terms) reach = reach + term.coefficient * limits_[term.column];
  return reach;
}

std::optional<bool> BendRows::sideOf(const LinearExpression& line, bool zeroIsOver) const {
  const auto [low, high] = reachOf(line);
  if (zeroIsOver ? low >= 0 : low > 0) return true;
  if (zeroIsOver ? high < 0 : high <= 0) return false;
  return {};
}

std::vector<int> BendRows::wordsOf(const LinearExpression& line) {
  std::vector<double>& numbers = data_.code.numbers;
  const auto add = [&](double number) {
    numbers.push_back(number);
    return static_cast<int>(numbers.size()) - 1;
  };
  std::vector<int> words{ScalarCode::PUSHNUM, add(line.constant)};
  for (const LinearTerm& term : line.terms)
    words.insert(words.end(), {ScalarCode::PUSHNUM, add(term.coefficient), ScalarCode::PUSHVAR, term.column,
                               ScalarCode::MULTIPLY, ScalarCode::PLUS});
  return words;
}

int BendRows::addColumn(char type, double lower, double upper) {
  data_.columnType.push_back(type);
  data_.lower.push_back(lower);
  data_.upper.push_back(upper);
  limits_.push_back({lower, upper});
  if (!data_.start.empty()) data_.start.push_back(std::nan(""));
  if (!data_.priorities.empty()) data_.priorities.push_back(0);
  return data_.columns++;
}

void BendRows::hold(const LinearExpression& line, char type) {
  if (!line.terms.empty()) rows.push_back({wordsOf(line), type, source});
}

double BendRows::wholeFactor(const LinearExpression& line, double unit) const {
  constexpr int most = 1000;
  if (hasFractions(line)) return 0;
  for (int factor = 1; factor <= most; ++factor) {
    const auto isWhole = [&](double value) {
      return std::abs(factor * value - std::round(factor * value)) <= 1e-12 * std::max(1.0, std::abs(value));
    };
    if (isWhole(line.constant) && isWhole(unit) &&
        std::all_of(line.terms.begin(), line.terms.end(),
                    [&](const LinearTerm& term) { return isWhole(term.coefficient); }))
      return factor;
  }
  return 0;
}

bool BendRows::hasFractions(const LinearExpression& line) const {
  return std::any_of(line.terms.begin(), line.terms.end(),
                     [&](const LinearTerm& term) { return data_.columnType[term.column] == 'C'; });
}

int BendRows::addSide(const LinearExpression& given, bool zeroIsOver, Harm harm, bool staysInside) {
  if (const std::optional<bool> known = sideOf(given, zeroIsOver)) return addColumn('B', *known, *known);
  const int isOver = addSwitch();
  const double factor = wholeFactor(given, 0);
  const bool whole = factor > 0;
  hasSteps |= !whole;
  // Readers compare what stands on both sides of the edge.
  double largest = 0;
  for (const LinearTerm& term : given.terms) largest = std::max(largest, std::abs(term.coefficient));
  const LinearExpression line = whole ? inWholeNumbers(given, factor) : sum({}, 1 / largest, given);
  const auto [low, high] = style_.withRoom(limitsOf(line));
  const double gap = style_.gap * (hasFractions(line) ? std::max(1.0, std::abs(line.constant)) : 1);
  // How far the line stays away from 0 on the side that 0 belongs to, and on the other one.
  const double inside = staysInside && !whole ? gap / 1000 : 0, apart = whole ? 1 : gap;
  // What it is at most where the switch is off, and at least where it is on.
  const double most = (zeroIsOver ? -apart : low < -inside ? -inside : 0) + style_.room;
  const double least = (!zeroIsOver ? apart : high > inside ? inside : 0) - style_.room;
  if (harm != Harm::Smaller) hold(sum(line, -1, {{{isOver, high - most}}, most}), 'L');
  if (harm != Harm::Larger) hold(sum(line, -1, {{{isOver, least - low}}, low}), 'G');
  return isOver;
}

LinearExpression BendRows::positivePart(const LinearExpression& line, Harm harm, int isOver) {
  const auto [low, high] = limitsOf(line);
  if (low >= 0) return line;
  if (high <= 0) return {};
  const Interval reach = style_.withRoom({low, high});
  const LinearExpression part{{{addColumn('C', 0, reach.high), 1}}};
  const LinearExpression room{{}, style_.room};
  hold(sum(sum(line, -1, part), -1, room), 'L');
  if (harm == Harm::Larger) return part;
  if (isOver < 0) isOver = addSwitch();
  hold(sum(part, -1, {{{isOver, reach.high}}}), 'L');
  hold(sum(sum(sum(part, -1, line), -1, room), -1, {{{isOver, reach.low}}, -reach.low}), 'L');
  return part;
}

LinearExpression BendRows::multipleBelow(const LinearExpression& line, double unit) {
  const auto [low, high] = limitsOf(line);
  const auto count = [&](double limit) { return isInfinite(limit) ? limit : std::floor(limit / unit); };
  const LinearExpression multiple{{{addColumn('I', count(low), count(high)), unit}}};
  const double factor = wholeFactor(line, unit);
  LinearExpression rest = sum(line, -1, multiple);
  if (factor > 0) {
    rest = inWholeNumbers(std::move(rest), factor);
    hold(rest, 'G');
    hold(sum(rest, 1, {{}, 1 - std::round(factor * unit)}), 'L');
    return multiple;
  }
  hasSteps = true;
  hold(sum(rest, 1, {{}, style_.room}), 'G');
  LinearExpression beyond = sum(rest, 1, {{}, style_.gap - unit - style_.room});
  if (const double below = std::max(0.0, -reachOf(line).low); hasFractions(line) && !isInfinite(below))
    beyond = sum(sum(beyond, style_.gap, line), 1, {{}, 2 * style_.gap * below});
  hold(beyond, 'L');
  return multiple;
}

LinearExpression BendRows::timesSwitch(const LinearExpression& line, const LinearExpression& isOn) {
  if (line.terms.empty()) return sum({}, line.constant, isOn);
  const auto [low, high] = style_.withRoom(limitsOf(line));
  const LinearExpression part{{{addColumn('C', std::min(low, 0.0), std::max(high, 0.0)), 1}}};
  hold(sum(part, -high, isOn), 'L');
  hold(sum(part, -low, isOn), 'G');
  const LinearExpression isOff = opposite(isOn), rest = sum(part, -1, line);
  hold(sum(rest, low, isOff), 'L');
  hold(sum(rest, high, isOff), 'G');
  return part;
}

}  // namespace karst::nimba
