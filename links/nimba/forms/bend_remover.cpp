#include "links/nimba/forms/bend_remover.h"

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
  if (code == ScalarCode::IF)
    if (const std::optional<Course> course = courseOf(row_, place, added.limits()))
      return replaceByCourse(*course, place);
  // Bends inside the arguments go with the rows that hold these.
  if (code == ScalarCode::SQRT)
    replaceRoot(place);
  else
    replaceHarmful(place);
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
  const double gap = relativeGap * std::max({1.0, std::abs(last), std::abs(second)});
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
  LinearExpression value = course.start;
  for (const Course::Corner& corner : course.corners)
    value = sum(value, corner.turn, added.positivePart({{{course.column, 1}}, -corner.at}));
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
  const int column = added.addColumn(isSize ? 0 : -NB_INFINITY);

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
  const LinearExpression above{{{added.addColumn(0), 1}}}, below{{{added.addColumn(0), 1}}};
  added.hold(sum(sum(argument, -1, above), 1, below), 'E');
  row_[place].words = added.wordsOf(sum(above, 1, below));
}

// A column whose square is held beyond the argument.
void BendRemover::replaceRoot(int place) {
  const int column = added.addColumn(0);
  std::vector<int> code = row_.wordsOf(row_.argumentsOf(place)[0]);
  code.insert(code.end(), {ScalarCode::PUSHVAR, column, ScalarCode::PUSHVAR, column, ScalarCode::MULTIPLY,
                           ScalarCode::MINUS});
  added.rows.push_back({std::move(code), 'L', added.source});
  row_[place].words = {ScalarCode::PUSHVAR, column};
}

}  // namespace karst::nimba
