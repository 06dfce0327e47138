#include "links/nimba/forms/bend_remover.h"

#include <array>

namespace karst::nimba {

size_t BendRemover::find(std::span<const int> code, Harm harm) {
  bends_.clear();
  if (!row_.read(code)) return 0;
  const int last = row_.size() - 1;
  row_[last].harm = harm;
  bends_ = bendsIn(0, last);
  return bends_.size();
}

std::vector<int> BendRemover::rewrite(int source, bool alwaysBinds) {
  added.source = source;
  alwaysBinds_ = alwaysBinds;
  for (const int bend : bends_) replace(bend);
  return row_.wordsOf(row_.size() - 1);
}

// The bends that can go from some values, without those inside others. On the way, values learn how they
// harm.
std::vector<int> BendRemover::bendsIn(int first, int last) {
  std::vector<int> bends;
  for (int i = last; i >= first; --i) {
    if (canGo(i) && std::isnan(row_.constant(i))) {
      bends.push_back(i);
      i = row_[i].first;
    } else if (row_[i].harm != Harm::Unknown) {
      row_.passHarm(i);
    }
  }
  return bends;
}

// Whether a bend only makes things worse: then it is enough to hold a column beyond each argument.
bool BendRemover::isHarmful(int place) const {
  const RowValues::Value& value = row_[place];
  switch (value.step.code) {
    case ScalarCode::ABS:
    case ScalarCode::MAX:
      return value.harm == Harm::Larger;
    case ScalarCode::MIN:
      return value.harm == Harm::Smaller;
    case ScalarCode::SQRT:
      return takesRoots && value.harm == Harm::Larger;
    default:
      return false;
  }
}

// Whether a condition holds wherever its columns can be; nothing where that depends on them.
std::optional<bool> BendRemover::truthOf(int place) const {
  const int code = row_[place].step.code;
  if (!isCondition(code)) return {};
  const std::vector<int> arguments = row_.argumentsOf(place);
  if (!isComparison(code)) {
    const std::optional<bool> last = truthOf(arguments[0]);
    if (code == ScalarCode::NOT) return last ? std::optional(!*last) : last;
    const bool decides = code == ScalarCode::OR;
    const std::optional<bool> first = truthOf(arguments[1]);
    if (first == decides || last == decides) return decides;
    return first && last ? std::optional(!decides) : std::nullopt;
  }
  const std::optional<LinearExpression> left = row_.linear(arguments[1]), right = row_.linear(arguments[0]);
  if (!left || !right) return {};
  const LinearExpression difference = sum(*left, -1, *right);
  const std::optional<bool> isLeast = added.sideOf(difference, true),
                            isAbove = added.sideOf(difference, false);
  const auto opposite = [](std::optional<bool> known) { return known ? std::optional(!*known) : known; };
  switch (code) {
    case ScalarCode::GTOREQ:
      return isLeast;
    case ScalarCode::LTHAN:
      return opposite(isLeast);
    case ScalarCode::GTHAN:
      return isAbove;
    case ScalarCode::LTOREQ:
      return opposite(isAbove);
  }
  const bool isOther = isLeast == false || isAbove == true;
  if (!isOther && !(isLeast && isAbove)) return {};
  return isOther == (code == ScalarCode::NOTEQUAL);
}

bool BendRemover::canGo(int place) const {
  const RowValues::Value& value = row_[place];
  if (point) return isStep(value.step.code);
  if (isHarmful(place)) return true;
  if (added.hasSwitches()) return isBent(value.step.code);
  if (value.step.code != ScalarCode::IF) return false;
  if (truthOf(row_.argumentsOf(place)[2])) return true;
  if (value.harm == Harm::Unknown) return false;
  const std::optional<Course> course = courseOf(row_, place, added.limits());
  return course && std::all_of(course->corners.begin(), course->corners.end(), [&](const auto& corner) {
           return corner.leap == 0 && scaled(value.harm, corner.turn) == Harm::Larger;
         });
}

void BendRemover::replace(int place) {
  const int code = row_[place].step.code;
  if (point) return replaceAtPoint(place);
  if (code == ScalarCode::IF)
    if (const std::optional<bool> isFirst = truthOf(row_.argumentsOf(place)[2]))
      return replaceByValue(row_.argumentsOf(place)[*isFirst ? 1 : 0], place);
  if (code == ScalarCode::IF || code == ScalarCode::SIGN)
    if (const std::optional<Course> course = courseOf(row_, place, added.limits()))
      return replaceByCourse(*course, place);
  // Without switches, bends inside the arguments go with the rows that hold these.
  if (added.hasSwitches()) replaceInside(place);
  if (code == ScalarCode::SQRT)
    replaceRoot(place);
  else if (isHarmful(place))
    replaceHarmful(place);
  else if (code == ScalarCode::IF)
    replaceChoice(place);
  else if (isComparison(code))
    replaceComparison(place);
  else if (code == ScalarCode::SIGN)
    replaceSign(place);
  else if (isCondition(code))
    replaceJoined(place);
  else if (isRounding(code))
    replaceRounding(place);
  else
    replaceLargest(place);
}

void BendRemover::replaceInside(int place) {
  const RowValues::Value& value = row_[place];
  const int code = value.step.code;
  const std::vector<int> arguments = row_.argumentsOf(place);
  if (code != ScalarCode::ABS && !isCondition(code) && !isRounding(code)) {
    const size_t conditions = code == ScalarCode::IF ? 1 : 0;
    for (size_t i = 0; i + conditions < arguments.size(); ++i) row_[arguments[i]].harm = value.harm;
  }
  for (const int argument : arguments)
    for (const int bend : bendsIn(row_[argument].first, argument)) replace(bend);
}

// Nothing but one of its arguments is left of a choice whose condition is known.
void BendRemover::replaceByValue(int argument, int place) {
  row_[argument].harm = row_[place].harm;
  for (const int bend : bendsIn(row_[argument].first, argument)) replace(bend);
  row_[place].words = row_.wordsOf(argument);
}

// A row keeps a value at a number (0), above it (1) or below (-1).
void BendRemover::holdSide(std::vector<int> code, double from, int side) {
  const std::vector<int> number = added.wordsOf({{}, from});
  code.insert(code.end(), number.begin(), number.end());
  code.push_back(ScalarCode::MINUS);
  added.rows.push_back({std::move(code), side == 0 ? 'E' : side > 0 ? 'G' : 'L', added.source});
}

// What a step is worth at the point takes its place, and rows keep the columns where that is so: away from
// the open end as far as a reader sees.
void BendRemover::replaceAtPoint(int place) {
  const int code = row_[place].step.code;
  const std::vector<int> arguments = row_.argumentsOf(place);
  const auto at = [&](int argument) { return row_.valueAt(argument, *point); };
  const double value = at(place);
  if (std::isnan(value)) return;
  const auto settle = [&](int argument) {
    for (const int bend : bendsIn(row_[argument].first, argument)) replace(bend);
  };
  if (code == ScalarCode::IF) {
    const bool isFirst = at(arguments[2]) != 0;
    settle(arguments[2]);
    return replaceByValue(arguments[isFirst ? 1 : 0], place);
  }
  for (const int argument : arguments) settle(argument);
  const double last = at(arguments.back()), second = at(arguments[0]);
  const double gap = added.style().gap * std::max({1.0, std::abs(last), std::abs(second)});
  std::vector<int> line = row_.wordsOf(arguments.back());
  if (isComparison(code)) {
    const std::vector<int> other = row_.wordsOf(arguments[0]);
    line.insert(line.end(), other.begin(), other.end());
    line.push_back(ScalarCode::MINUS);
    const bool isEqual = code == ScalarCode::EQUAL || code == ScalarCode::NOTEQUAL,
               zeroIsOver = code == ScalarCode::GTOREQ || code == ScalarCode::LTHAN;
    const bool isOver = last > second || (last == second && zeroIsOver);
    if (isEqual && last == second)
      holdSide(std::move(line), 0, 0);
    else
      holdSide(std::move(line), isEqual || isOver != zeroIsOver ? (isOver ? gap : -gap) : 0, isOver ? 1 : -1);
  } else if (code == ScalarCode::SIGN) {
    holdSide(std::move(line), value * gap, static_cast<int>(value));
  } else if (!isCondition(code)) {  // a rounding function or a remainder
    const double unit = code == ScalarCode::MOD ? second : 1,
                 begin = code == ScalarCode::MOD ? last - value : value;
    const bool isMirrored = code == ScalarCode::FLOOR && last < 0;
    holdSide(line, isMirrored ? begin - unit + gap : begin, 1);
    holdSide(line, isMirrored ? begin : begin + unit - gap, -1);
    if (code == ScalarCode::MOD) {
      const std::vector<int> number = added.wordsOf({{}, begin});
      line.insert(line.end(), number.begin(), number.end());
      line.push_back(ScalarCode::MINUS);
      row_[place].words = std::move(line);
      return;
    }
  }
  row_[place].words = added.wordsOf({{}, value});
}

// Writes a value as what it is at first, and what each corner adds.
void BendRemover::replaceByCourse(const Course& course, int place) {
  const Harm harm = row_[place].harm;
  const bool limited = !isInfinite(added.limitsOf(course.start).high);
  LinearExpression value = course.start;
  for (const Course::Corner& corner : course.corners) {
    if (!limited && (corner.leap != 0 || scaled(harm, corner.turn) != Harm::Larger)) return;
    const LinearExpression beyond{{{course.column, 1}}, -corner.at};
    int isOver = -1;
    if (corner.leap != 0) {
      // A slope that changes here as well needs to know exactly.
      const Harm leapHarm = corner.turn == 0 ? scaled(harm, corner.leap) : Harm::Unknown;
      isOver = added.addSide(beyond, corner.isBehind, leapHarm, true);
      value = sum(value, corner.leap, {{{isOver, 1}}});
    }
    if (corner.turn != 0)
      value = sum(value, corner.turn, added.positivePart(beyond, scaled(harm, corner.turn), isOver));
  }
  row_[place].words = added.wordsOf(value);
}

// A column takes the place of a bend; rows hold it beyond each argument.
void BendRemover::replaceHarmful(int place) {
  RowValues::Value& value = row_[place];
  const std::vector<int> arguments = row_.argumentsOf(place);
  const bool isSize = value.step.code == ScalarCode::ABS;
  if (isSize && alwaysBinds_) {
    constexpr size_t shortLine = 2;  // columns: two such rows cost no more than one
    const std::optional<LinearExpression> inside = row_.linear(arguments[0]);
    if (inside && inside->terms.size() > shortLine) return replaceSize(*inside, place);
  }
  double low = isSize ? 0 : NB_INFINITY, high = -NB_INFINITY;
  for (const int argument : arguments) {
    Interval limits{-NB_INFINITY, NB_INFINITY};
    if (added.hasSwitches())
      if (const std::optional<LinearExpression> side = row_.linear(argument)) limits = added.limitsOf(*side);
    if (!isSize) low = std::min(low, limits.low);
    high = std::max({high, limits.high, isSize ? -limits.low : limits.high});
  }
  const Interval reach = SwitchStyle{0, PRICE_ROOM}.withRoom({low, high});
  const int column = added.addColumn('C', isSize ? 0 : reach.low, reach.high);

  const auto hold = [&](std::vector<int> code) {
    code.insert(code.end(), {ScalarCode::PUSHVAR, column, ScalarCode::MINUS});
    added.rows.push_back({std::move(code), value.harm == Harm::Larger ? 'L' : 'G', added.source});
  };
  for (const int argument : arguments) {
    std::vector<int> code = row_.wordsOf(argument);
    hold(code);
    if (!isSize) continue;
    code.push_back(ScalarCode::NEGATE);
    hold(std::move(code));
  }
  value.words = {ScalarCode::PUSHVAR, column};
}

// A size is what the argument has above 0 and what it has below: one row with two columns.
void BendRemover::replaceSize(const LinearExpression& argument, int place) {
  const auto [low, high] = added.limitsOf(argument);
  const auto addPart = [&](double most) {
    const Interval reach = SwitchStyle{0, PRICE_ROOM}.withRoom({0, std::max(most, 0.0)});
    return LinearExpression{{{added.addColumn('C', 0, reach.high), 1}}};
  };
  const LinearExpression above = addPart(high), below = addPart(-low);
  added.hold(sum(sum(argument, -1, above), 1, below), 'E');
  row_[place].words = added.wordsOf(sum(above, 1, below));
}

// A column whose square is held beyond the argument.
void BendRemover::replaceRoot(int place) {
  const int column = added.addColumn('C', 0, NB_INFINITY);
  std::vector<int> code = row_.wordsOf(row_.argumentsOf(place)[0]);
  code.insert(code.end(), {ScalarCode::PUSHVAR, column, ScalarCode::PUSHVAR, column, ScalarCode::MULTIPLY,
                           ScalarCode::MINUS});
  added.rows.push_back({std::move(code), 'L', added.source});
  row_[place].words = {ScalarCode::PUSHVAR, column};
}

// A column takes the place of a bend. It is on one side of each argument, and at the one whose switch is on.
void BendRemover::replaceLargest(int place) {
  const int code = row_[place].step.code;
  const int sign = code == ScalarCode::MIN ? -1 : 1;
  std::vector<LinearExpression> sides;
  for (const int argument : row_.argumentsOf(place)) {
    const std::optional<LinearExpression> side = row_.linear(argument);
    if (!side) return;
    sides.push_back(*side);
  }
  if (code == ScalarCode::ABS) sides.push_back(sum({}, -1, sides[0]));
  Interval all = added.limitsOf(sides[0]);
  std::vector<Interval> limits;
  for (const LinearExpression& side : sides) {
    limits.push_back(added.limitsOf(side));
    all = hull(all, limits.back());
  }
  if (isInfinite(all.low) || isInfinite(all.high)) return;
  all = added.style().withRoom(all);
  if (sides.size() == 2) {
    const LinearExpression difference = sum(sides[0], -1, sides[1]);
    const LinearExpression more = added.positivePart(difference, Harm::Unknown, -1);
    row_[place].words = added.wordsOf(sign > 0 ? sum(sides[1], 1, more) : sum(sides[0], -1, more));
    return;
  }
  const LinearExpression column{{{added.addColumn('C', all.low, all.high), 1}}};
  LinearExpression choice{{}, -1};
  for (size_t k = 0; k < sides.size(); ++k) {
    const int isAt = added.addSwitch();
    const double reach = sign > 0 ? all.high - limits[k].low : limits[k].high - all.low;
    const LinearExpression beyond = sum(sides[k], -1, column);
    added.hold(sum(beyond, -sign, {{}, added.style().room}), sign > 0 ? 'L' : 'G');
    added.hold(sum(beyond, sign, {{{isAt, -reach}}, reach}), sign > 0 ? 'G' : 'L');
    choice = sum(choice, 1, {{{isAt, 1}}});
  }
  added.hold(choice, 'E');
  row_[place].words = added.wordsOf(column);
}

// The second value, and the difference of both where the condition holds.
void BendRemover::replaceChoice(int place) {
  const std::vector<int> arguments = row_.argumentsOf(place);
  const std::optional<LinearExpression> isFirst = switchOf(arguments[2]), first = row_.linear(arguments[1]),
                                        second = row_.linear(arguments[0]);
  if (!first || !second || !isFirst) return;
  const LinearExpression difference = sum(*first, -1, *second);
  if (!isInfinite(added.limitsOf(difference).high))
    row_[place].words = added.wordsOf(sum(*second, 1, added.timesSwitch(difference, *isFirst)));
}

std::pair<LinearExpression, LinearExpression> BendRemover::sidesOf(const LinearExpression& line) {
  const LinearExpression isLeast{{{added.addSide(line, true, Harm::Unknown, false), 1}}},
      isAbove{{{added.addSide(line, false, Harm::Unknown, false), 1}}};
  added.hold(sum(isLeast, -1, isAbove), 'G');
  return {isLeast, isAbove};
}

void BendRemover::replaceSign(int place) {
  const std::optional<LinearExpression> argument = row_.linear(row_.argumentsOf(place)[0]);
  if (!argument || isInfinite(added.limitsOf(*argument).high)) return;
  const auto [isLeast, isAbove] = sidesOf(*argument);
  row_[place].words = added.wordsOf(sum(sum({{}, -1}, 1, isLeast), 1, isAbove));
}

// A switch takes the place of a comparison.
void BendRemover::replaceComparison(int place) {
  const RowStep& step = row_[place].step;
  const std::vector<int> arguments = row_.argumentsOf(place);
  const std::optional<LinearExpression> left = row_.linear(arguments[1]), right = row_.linear(arguments[0]);
  if (!left || !right) return;
  const LinearExpression difference = sum(*left, -1, *right);
  LinearExpression isTrue;
  if (difference.terms.empty()) {
    isTrue.constant = valueOfConstants(step, std::array{left->constant, right->constant});
  } else if (isInfinite(added.limitsOf(difference).high)) {
    return;
  } else if (step.code == ScalarCode::EQUAL || step.code == ScalarCode::NOTEQUAL) {
    const auto [isLeast, isAbove] = sidesOf(difference);
    isTrue = sum(isLeast, -1, isAbove);
    if (step.code == ScalarCode::NOTEQUAL) isTrue = opposite(isTrue);
  } else {
    const bool zeroIsOver = step.code == ScalarCode::GTOREQ || step.code == ScalarCode::LTHAN;
    isTrue.terms = {{added.addSide(difference, zeroIsOver, Harm::Unknown, true), 1}};
    if (step.code == ScalarCode::LTOREQ || step.code == ScalarCode::LTHAN) isTrue = opposite(isTrue);
  }
  row_[place].words = added.wordsOf(isTrue);
}

// #NOT#, #AND# and #OR#.
void BendRemover::replaceJoined(int place) {
  std::vector<LinearExpression> parts;
  for (const int argument : row_.argumentsOf(place)) {
    const std::optional<LinearExpression> part = switchOf(argument);
    if (!part) return;
    parts.push_back(*part);
  }
  const int code = row_[place].step.code;
  if (code == ScalarCode::NOT) {
    row_[place].words = added.wordsOf(opposite(parts[0]));
    return;
  }
  // One of both decides: off for #AND#, on for #OR#.
  const bool all = code == ScalarCode::AND;
  const char type = all ? 'L' : 'G';
  const LinearExpression isTrue{{{added.addSwitch(), 1}}};
  for (const int i : {1, 0}) added.hold(sum(isTrue, -1, parts[i]), type);
  added.hold(sum(sum(sum(parts[1], 1, parts[0]), -1, isTrue), 1, {{}, all ? -1.0 : 0.0}), type);
  row_[place].words = added.wordsOf(isTrue);
}

// A whole column counts units.
void BendRemover::replaceRounding(int place) {
  const int code = row_[place].step.code;
  const std::vector<int> arguments = row_.argumentsOf(place);
  const std::optional<LinearExpression> value = row_.linear(arguments.back());
  const double second = arguments.size() > 1 ? row_.constant(arguments[0]) : 0;
  if (!value || std::isnan(second)) return;
  LinearExpression result;
  if (code == ScalarCode::INT) {
    result = added.multipleBelow(*value, 1);
  } else if (code == ScalarCode::MOD || code == ScalarCode::WRAP) {
    if (second <= 0) return;
    const double first = code == ScalarCode::WRAP ? 1 : 0;
    result = sum(*value, -1, added.multipleBelow(sum(*value, -1, {{}, first}), second));
  } else {  // these take numbers below 0 like those above
    const auto [low, high] = added.reachOf(*value);
    if (low < 0 && high > 0) return;
    const double unit = std::pow(10, -std::trunc(second));
    const double way = (low >= 0 ? 1 : -1) * (code == ScalarCode::EP_ROUNDUP ? -1 : 1);
    const double half = code == ScalarCode::EP_ROUND ? unit / 2 : 0;
    result = sum({}, way, added.multipleBelow(sum({{}, half}, way, *value), unit));
  }
  row_[place].words = added.wordsOf(result);
}

// The value as a line that is 0 or 1; nothing where it may be something else.
std::optional<LinearExpression> BendRemover::switchOf(int place) const {
  const RowStep& step = row_[place].step;
  const bool isSwitch =
      step.code == ScalarCode::PUSHVAR ? added.isSwitch(step.operands[0]) : isCondition(step.code);
  return isSwitch ? row_.linear(place) : std::nullopt;
}

}  // namespace karst::nimba
