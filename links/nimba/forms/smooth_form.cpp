#include "links/nimba/forms/smooth_form.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numeric>

#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/function_bounds.h"
#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/rows/row_code.h"
#include "links/nimba/rows/row_terms.h"

namespace karst::nimba {
namespace {

// Which way a value makes things worse.
enum Harm { Smaller = -1, Unknown = 0, Larger = 1 };

// The harm of a value that stands in another one with a factor; unknown for a factor that is no number.
Harm scaled(Harm harm, double factor) {
  return factor > 0 ? harm : factor < 0 ? static_cast<Harm>(-harm) : Unknown;
}

// Takes the bends out of rows, one after the other, and collects what replaces them.
class BendRemover {
 public:
  explicit BendRemover(ModelData& data) : data_(data), terms_(data.code.numbers, data.columns) {}
  // Also takes out bends that make things better, and steps, with switches that tell which side of them
  // holds. That needs straight arguments, and limits of all their columns. A column stays `gap` away from
  // the open end of a step.
  BendRemover(ModelData& data, const ModelData& region, double gap) : BendRemover(data) {
    lower_ = region.lower;
    upper_ = region.upper;
    gap_ = gap;
    switches_ = true;
  }

  // How many bends can go from a row.
  size_t find(std::span<const int> code, Harm harm);
  // The row's new code, without the bends that the last search found.
  std::vector<int> rewrite(int source);

  struct Row {
    std::vector<int> code;
    char type;
    int source;
  };
  std::vector<Row> added;
  bool hasSteps = false;  // a value leaps where a column with fractions passes a place

 private:
  // One step with all that its value is made of: the steps from `first` on.
  struct Value {
    RowStep step;
    int first;
    int start, end;  // words of the step itself
    Harm harm = Unknown;
    std::vector<int> words{};  // that take its place
  };

  // A linear expression.
  struct Line {
    std::vector<LinearTerm> terms;
    double constant = 0;
  };

  // How a value that depends on one column alone goes on behind a place: it leaps up, and its slope grows.
  // Else it is straight.
  struct Corner {
    double at, leap, turn;
    bool isBehind;  // whether the place itself belongs to what comes behind
  };
  struct Course {
    int column;
    Line start;
    std::vector<Corner> corners;
  };

  bool read(std::span<const int> code);
  void spread(int place);
  void replace(int place, int source);
  bool isHarmful(const Value& value) const;
  bool bends(int place);
  void replaceBySwitches(int place, int source);
  void replaceInside(int place, int source);
  void replaceLargest(int place, int source);
  void replaceChoice(int place, int source);
  void replaceCondition(int place, int source);
  int addColumn(char type, double lower, double upper);
  int addNumber(double number);

  std::optional<Line> lineOf(const std::vector<int>& code);
  static Line sum(const Line& a, double factor, const Line& b);
  std::vector<int> wordsOf(const Line& line);
  // What the line can be between its columns' limits.
  std::pair<double, double> limitsOf(const Line& line) const;
  // What follows from a switch: the line is at most, or at least, 0.
  void hold(Line line, char type, int source);
  bool isWhole(const Line& line) const;
  // The value as a line that is 0 or 1; nothing where it may be something else.
  std::optional<Line> switchOf(int place);
  Line positivePart(const Line& line, Harm harm, int isOver, int source);
  Line timesSwitch(const Line& line, const Line& isOn, int source);
  void tellSides(const Line& line, int isOver, bool zeroIsOver, Harm harm, double inside, int source);

  std::optional<Course> courseOf(int place);
  double valueAt(int place, double column) const;
  void follow(const Course& course, int place, int source);
  double constant(int place);  // NaN when it isn't one
  std::vector<int> wordsOf(int place) const;

  ModelData& data_;
  TermReader terms_;
  std::span<const int> code_;
  std::vector<Value> values_;
  std::vector<int> bends_;
  std::vector<double> lower_, upper_;
  double gap_ = 0;
  bool switches_ = false;
};

bool BendRemover::read(std::span<const int> code) {
  code_ = code;
  values_.clear();
  std::vector<int> stack;
  for (int position = 0; position < static_cast<int>(code.size());) {
    const int start = position;
    RowStep step;
    if (!readStep(code, position, step) || static_cast<size_t>(step.arguments) > stack.size()) return false;
    if (step.code == ScalarCode::MARKER) continue;
    if (step.code == ScalarCode::EP_POSD || step.code == ScalarCode::PUSHRNDV) return false;
    const int place = static_cast<int>(values_.size());
    const int first = step.arguments > 0 ? values_[stack[stack.size() - step.arguments]].first : place;
    stack.resize(stack.size() - step.arguments);
    stack.push_back(place);
    values_.push_back({step, first, start, position});
  }
  return stack.size() == 1;
}

bool isComparison(int code) {
  return code >= ScalarCode::EQUAL && code <= ScalarCode::GTHAN;
}

bool isCondition(int code) {
  return isComparison(code) || code == ScalarCode::AND || code == ScalarCode::OR || code == ScalarCode::NOT;
}

bool BendRemover::bends(int place) {
  const Value& value = values_[place];
  const int code = value.step.code;
  if (isHarmful(value)) return true;
  if (switches_)
    return code == ScalarCode::ABS || code == ScalarCode::MAX || code == ScalarCode::MIN ||
           code == ScalarCode::IF || isCondition(code);
  if (code != ScalarCode::IF || value.harm == Unknown) return false;
  const std::optional<Course> course = courseOf(place);
  return course && std::all_of(course->corners.begin(), course->corners.end(), [&](const Corner& corner) {
           return corner.leap == 0 && corner.turn * value.harm > 0;
         });
}

bool BendRemover::isHarmful(const Value& value) const {
  switch (value.step.code) {
    case ScalarCode::ABS:
    case ScalarCode::MAX:
      return value.harm == Larger;
    case ScalarCode::MIN:
      return value.harm == Smaller;
    default:
      return false;
  }
}

double BendRemover::constant(int place) {
  for (int i = values_[place].first; i <= place; ++i)
    if (values_[i].step.code == ScalarCode::PUSHVAR) return std::nan("");
  const int start = values_[values_[place].first].start;
  return terms_.read(code_.subspan(start, values_[place].end - start)) == RowKind::Linear ? terms_.constant
                                                                                          : std::nan("");
}

// Tells the arguments of a sum or product which way they harm.
void BendRemover::spread(int place) {
  const Value& value = values_[place];
  const int last = place - 1;
  switch (value.step.code) {
    case ScalarCode::PLUS:
    case ScalarCode::SUM:
    case ScalarCode::AVG:
    case ScalarCode::POSATE:
    case ScalarCode::PERCENT:
      for (int i = 0, argument = last; i < value.step.arguments; ++i, argument = values_[argument].first - 1)
        values_[argument].harm = value.harm;
      break;
    case ScalarCode::NEGATE:
      values_[last].harm = scaled(value.harm, -1);
      break;
    case ScalarCode::MINUS:
      values_[last].harm = scaled(value.harm, -1);
      values_[values_[last].first - 1].harm = value.harm;
      break;
    case ScalarCode::MULTIPLY:
    case ScalarCode::DIVIDE: {
      const int left = values_[last].first - 1;
      values_[left].harm = scaled(value.harm, constant(last));
      if (value.step.code == ScalarCode::MULTIPLY) values_[last].harm = scaled(value.harm, constant(left));
    }
  }
}

// The words of a value in which columns have taken the place of bends.
std::vector<int> BendRemover::wordsOf(int place) const {
  std::vector<int> replacement(place + 1, -1);  // by first step
  for (int i = values_[place].first; i <= place; ++i)
    if (!values_[i].words.empty()) replacement[values_[i].first] = i;
  std::vector<int> words;
  for (int i = values_[place].first; i <= place; ++i) {
    if (const int replaced = replacement[i]; replaced >= 0) {
      words.insert(words.end(), values_[replaced].words.begin(), values_[replaced].words.end());
      i = replaced;
    } else {
      words.insert(words.end(), code_.begin() + values_[i].start, code_.begin() + values_[i].end);
    }
  }
  return words;
}

int BendRemover::addColumn(char type, double lower, double upper) {
  data_.columnType.push_back(type);
  data_.lower.push_back(lower);
  data_.upper.push_back(upper);
  lower_.push_back(lower);
  upper_.push_back(upper);
  if (!data_.start.empty()) data_.start.push_back(std::nan(""));
  if (!data_.priorities.empty()) data_.priorities.push_back(0);
  return data_.columns++;
}

int BendRemover::addNumber(double number) {
  data_.code.numbers.push_back(number);
  terms_.setNumbers(data_.code.numbers);
  return static_cast<int>(data_.code.numbers.size()) - 1;
}

std::optional<BendRemover::Line> BendRemover::lineOf(const std::vector<int>& code) {
  TermReader reader(data_.code.numbers, data_.columns);
  if (reader.read(code) != RowKind::Linear) return {};
  return Line{std::move(reader.linear), reader.constant};
}

BendRemover::Line BendRemover::sum(const Line& a, double factor, const Line& b) {
  std::map<int, double> terms;
  for (const LinearTerm& term : a.terms) terms[term.column] = term.coefficient;
  for (const LinearTerm& term : b.terms) {
    double& total = terms[term.column];
    const double more = factor * term.coefficient;
    total = settledSum(total + more, std::abs(total) + std::abs(more));
  }
  const double more = factor * b.constant;
  Line result{{}, settledSum(a.constant + more, std::abs(a.constant) + std::abs(more))};
  for (const auto& [column, coefficient] : terms)
    if (coefficient != 0) result.terms.push_back({column, coefficient});
  return result;
}

std::vector<int> BendRemover::wordsOf(const Line& line) {
  std::vector<int> words{ScalarCode::PUSHNUM, addNumber(line.constant)};
  for (const LinearTerm& term : line.terms)
    words.insert(words.end(), {ScalarCode::PUSHNUM, addNumber(term.coefficient), ScalarCode::PUSHVAR,
                               term.column, ScalarCode::MULTIPLY, ScalarCode::PLUS});
  return words;
}

std::pair<double, double> BendRemover::limitsOf(const Line& line) const {
  double low = line.constant, high = line.constant;
  for (const LinearTerm& term : line.terms) {
    const double lower = lower_[term.column], upper = upper_[term.column];
    if (isInfinite(lower) || isInfinite(upper)) return {-NB_INFINITY, NB_INFINITY};
    low += std::min(term.coefficient * lower, term.coefficient * upper);
    high += std::max(term.coefficient * lower, term.coefficient * upper);
  }
  return {low, high};
}

void BendRemover::hold(Line line, char type, int source) {
  if (!line.terms.empty()) added.push_back({wordsOf(line), type, source});
}

bool BendRemover::isWhole(const Line& line) const {
  const auto isWholeNumber = [](double value) { return value == std::round(value); };
  return isWholeNumber(line.constant) &&
         std::all_of(line.terms.begin(), line.terms.end(), [&](const LinearTerm& term) {
           return data_.columnType[term.column] != 'C' && isWholeNumber(term.coefficient);
         });
}

std::optional<BendRemover::Line> BendRemover::switchOf(int place) {
  const Value& value = values_[place];
  const int column = value.step.code == ScalarCode::PUSHVAR ? value.step.operands[0] : -1;
  if (column >= 0 ? data_.columnType[column] != 'C' && lower_[column] >= 0 && upper_[column] <= 1
                  : isCondition(value.step.code))
    return lineOf(wordsOf(place));
  return {};
}

// The switch is on where the line is above 0, and off where it is below; at 0 as `zeroIsOver` says. Where one
// of both is worse, nothing else needs to keep the switch from it. The line stays a little inside, so that no
// rounding error leads across the edge.
void BendRemover::tellSides(const Line& line, int isOver, bool zeroIsOver, Harm harm, double inside,
                            int source) {
  const auto [low, high] = limitsOf(line);
  const double apart = isWhole(line) ? 1 : gap_;
  hasSteps |= !isWhole(line) && (zeroIsOver ? harm != Smaller : harm != Larger);
  if (isWhole(line)) inside = 0;
  const double most = zeroIsOver      ? -apart
                      : low < -inside ? -inside
                                      : 0,
               least = !zeroIsOver     ? apart
                       : high > inside ? inside
                                       : 0;
  if (harm != Smaller) hold(sum(line, -1, {{{isOver, high - most}}, most}), 'L', source);
  if (harm != Larger) hold(sum(line, -1, {{{isOver, least - low}}, low}), 'G', source);
}

// The line where it is above 0, else 0. `isOver` is a switch that tells this already, or -1.
BendRemover::Line BendRemover::positivePart(const Line& line, Harm harm, int isOver, int source) {
  const auto [low, high] = switches_ ? limitsOf(line) : std::pair(-NB_INFINITY, NB_INFINITY);
  if (low >= 0) return line;
  if (high <= 0) return {};
  const Line part{{{addColumn('C', 0, high), 1}}};
  hold(sum(line, -1, part), 'L', source);
  if (harm == Larger) return part;
  if (isOver < 0) isOver = addColumn('B', 0, 1);
  hold(sum(part, -1, {{{isOver, high}}}), 'L', source);
  hold(sum(sum(part, -1, line), -1, {{{isOver, low}}, -low}), 'L', source);
  return part;
}

// The line where the switch is on, else 0.
BendRemover::Line BendRemover::timesSwitch(const Line& line, const Line& isOn, int source) {
  if (line.terms.empty()) return sum({}, line.constant, isOn);
  const auto [low, high] = limitsOf(line);
  const Line part{{{addColumn('C', std::min(low, 0.0), std::max(high, 0.0)), 1}}};
  hold(sum(part, -high, isOn), 'L', source);
  hold(sum(part, -low, isOn), 'G', source);
  const Line isOff = sum({{}, 1}, -1, isOn), rest = sum(part, -1, line);
  hold(sum(rest, low, isOff), 'L', source);
  hold(sum(rest, high, isOff), 'G', source);
  return part;
}

// A value whose only column is `column`.
double BendRemover::valueAt(int place, double column) const {
  std::vector<double> stack;
  for (int i = values_[place].first; i <= place; ++i) {
    RowStep step = values_[i].step;
    double value = column;
    if (step.code == ScalarCode::PUSHNUM) {
      value = data_.code.numbers[step.operands[0]];
    } else if (step.code != ScalarCode::PUSHVAR) {
      if (!step.function) step.function = findByScalarCode(step.code);
      const auto first = stack.end() - step.arguments;
      value = step.code == ScalarCode::SUM ? std::accumulate(first, stack.end(), 0.0)
                                           : valueOfConstants(step, {first, stack.end()});
      stack.erase(first, stack.end());
    }
    stack.push_back(value);
  }
  return stack.back();
}

// Nothing where the value depends on several columns, or is curved.
std::optional<BendRemover::Course> BendRemover::courseOf(int place) {
  Course course{-1, {}, {}};
  std::vector<double> places;
  for (int i = values_[place].first; i <= place; ++i) {
    const Value& value = values_[i];
    const int code = value.step.code, last = i - 1;
    switch (code) {
      case ScalarCode::PUSHVAR:
        if (course.column >= 0 && course.column != value.step.operands[0]) return {};
        course.column = value.step.operands[0];
        break;
      case ScalarCode::MULTIPLY:
        if (std::isnan(constant(last)) && std::isnan(constant(values_[last].first - 1))) return {};
        break;
      case ScalarCode::DIVIDE:
        if (std::isnan(constant(last))) return {};
        break;
      case ScalarCode::EQUAL:
      case ScalarCode::NOTEQUAL:
      case ScalarCode::LTOREQ:
      case ScalarCode::GTOREQ:
      case ScalarCode::LTHAN:
      case ScalarCode::GTHAN: {
        const std::optional<Line> right = lineOf(wordsOf(last)),
                                  left = lineOf(wordsOf(values_[last].first - 1));
        if (!right || !left) return {};
        const Line difference = sum(*left, -1, *right);
        if (difference.terms.size() == 1)
          places.push_back(-difference.constant / difference.terms[0].coefficient);
        break;
      }
      case ScalarCode::IF:
        if (!isCondition(values_[values_[values_[last].first - 1].first - 1].step.code)) return {};
        break;
      case ScalarCode::AND:
      case ScalarCode::OR:
        if (!isCondition(values_[values_[last].first - 1].step.code)) return {};
        [[fallthrough]];
      case ScalarCode::NOT:
        if (!isCondition(values_[last].step.code)) return {};
        break;
      case ScalarCode::PUSHNUM:
      case ScalarCode::PLUS:
      case ScalarCode::MINUS:
      case ScalarCode::SUM:
      case ScalarCode::NEGATE:
        break;
      default:
        return {};
    }
  }
  if (course.column < 0) return {};
  const double low = switches_ ? lower_[course.column] : data_.lower[course.column],
               high = switches_ ? upper_[course.column] : data_.upper[course.column];
  if (!(low < high)) return {};
  std::erase_if(places, [&](double at) { return !(at >= low && at <= high); });
  std::sort(places.begin(), places.end());
  places.erase(std::unique(places.begin(), places.end()), places.end());

  // The line between two neighbours.
  const auto lineBetween = [&](double from, double to) {
    if (isInfinite(from) && isInfinite(to)) from = 0;
    if (isInfinite(from)) from = to - std::max(1.0, std::abs(to));
    if (isInfinite(to)) to = from + std::max(1.0, std::abs(from));
    const double x1 = from + (to - from) / 4, x2 = to - (to - from) / 4;
    const double y1 = valueAt(place, x1), y2 = valueAt(place, x2);
    const double slope = settledSum((y2 - y1) / (x2 - x1), 1e4 * (std::abs(y1) + std::abs(y2)) / (x2 - x1));
    return std::pair(slope, y1 - slope * x1);
  };
  std::pair<double, double> line;
  const bool isFirst = !places.empty() && places[0] == low, isLast = !places.empty() && places.back() == high;
  for (size_t i = 0; i <= places.size(); ++i) {
    const bool empty = (i == 0 && isFirst) || (i == places.size() && isLast);
    const double from = i == 0 ? low : places[i - 1], to = i == places.size() ? high : places[i];
    std::pair<double, double> next = line;
    if (!empty) next = lineBetween(from, to);
    if (i == 0) {
      // At the end of the range there is only the place itself.
      if (empty) {
        next.first = lineBetween(low, places.size() > 1 ? places[1] : high).first;
        next.second = valueAt(place, low) - next.first * low;
      }
      course.start = {{{course.column, next.first}}, next.second};
    } else {
      const double at = places[i - 1], here = valueAt(place, at);
      if (empty) next.second = here - next.first * at;
      const double before = line.first * at + line.second, behind = next.first * at + next.second;
      const double rounding = 1e-9 * std::max({1.0, std::abs(before), std::abs(behind)});
      const bool leaps = std::abs(behind - before) > rounding, isBehind = std::abs(here - behind) <= rounding;
      if (!isBehind && std::abs(here - before) > rounding) return {};
      const double turn = next.first - line.first;
      const Corner corner{at, leaps ? behind - before : 0,
                          std::abs(turn) > 1e-9 * std::max(1.0, std::abs(line.first)) ? turn : 0, isBehind};
      if (corner.leap != 0 || corner.turn != 0) course.corners.push_back(corner);
    }
    if (!std::isfinite(next.first) || !std::isfinite(next.second)) return {};
    line = next;
  }
  return course;
}

// Writes a value as what it is at first, and what each corner adds.
void BendRemover::follow(const Course& course, int place, int source) {
  const Harm harm = values_[place].harm;
  const bool limited = switches_ && !isInfinite(limitsOf(course.start).second);
  Line value = course.start;
  for (const Corner& corner : course.corners) {
    if (!limited && (corner.leap != 0 || scaled(harm, corner.turn) != Larger)) return;
    const Line beyond{{{course.column, 1}}, -corner.at};
    int isOver = -1;
    if (corner.leap != 0) {
      isOver = addColumn('B', 0, 1);
      // A slope that changes here as well needs to know exactly.
      tellSides(beyond, isOver, corner.isBehind, corner.turn == 0 ? scaled(harm, corner.leap) : Unknown,
                gap_ / 1000, source);
      value = sum(value, corner.leap, {{{isOver, 1}}});
    }
    if (corner.turn != 0)
      value = sum(value, corner.turn, positivePart(beyond, scaled(harm, corner.turn), isOver, source));
  }
  values_[place].words = wordsOf(value);
}

// What is bent inside a bend.
void BendRemover::replaceInside(int place, int source) {
  const Value& value = values_[place];
  if (value.step.code != ScalarCode::ABS && !isCondition(value.step.code)) {
    const int conditions = value.step.code == ScalarCode::IF ? 1 : 0;
    for (int i = conditions, argument = place - 1; i < value.step.arguments;
         ++i, argument = values_[argument].first - 1)
      values_[argument].harm = value.harm;
  }
  for (int i = place - 1; i >= value.first; --i)
    if (bends(i)) {
      replace(i, source);
      i = values_[i].first;
    } else if (values_[i].harm != Unknown) {
      spread(i);
    }
}

void BendRemover::replaceBySwitches(int place, int source) {
  const int code = values_[place].step.code;
  if (code == ScalarCode::IF)
    if (const std::optional<Course> course = courseOf(place)) {
      follow(*course, place, source);
      return;
    }
  replaceInside(place, source);
  if (code == ScalarCode::IF)
    replaceChoice(place, source);
  else if (isCondition(code))
    replaceCondition(place, source);
  else
    replaceLargest(place, source);
}

void BendRemover::replaceChoice(int place, int source) {
  const int other = place - 1, one = values_[other].first - 1, condition = values_[one].first - 1;
  const std::optional<Line> isOne = switchOf(condition), first = lineOf(wordsOf(one)),
                            second = lineOf(wordsOf(other));
  if (!first || !second || !isOne) return;
  const Line difference = sum(*first, -1, *second);
  if (!isInfinite(limitsOf(difference).second))
    values_[place].words = wordsOf(sum(*second, 1, timesSwitch(difference, *isOne, source)));
}

// Switches take the place of a condition.
void BendRemover::replaceCondition(int place, int source) {
  const int code = values_[place].step.code, last = place - 1, before = values_[last].first - 1;
  const auto take = [&](const Line& isTrue) { values_[place].words = wordsOf(isTrue); };
  const auto opposite = [](const Line& isTrue) { return sum({{}, 1}, -1, isTrue); };
  if (!isComparison(code)) {
    const std::optional<Line> right = switchOf(last);
    if (!right) return;
    if (code == ScalarCode::NOT) return take(opposite(*right));
    const std::optional<Line> left = switchOf(before);
    if (!left) return;
    // One of both decides: off for #AND#, on for #OR#.
    const bool all = code == ScalarCode::AND;
    const Line result{{{addColumn('B', 0, 1), 1}}};
    for (const Line* part : {&*left, &*right}) hold(sum(result, -1, *part), all ? 'L' : 'G', source);
    hold(sum(sum(sum(*left, 1, *right), -1, result), 1, {{}, all ? -1.0 : 0.0}), all ? 'L' : 'G', source);
    return take(result);
  }
  const std::optional<Line> left = lineOf(wordsOf(before)), right = lineOf(wordsOf(last));
  if (!left || !right) return;
  const Line difference = sum(*left, -1, *right);
  if (difference.terms.empty())
    return take({{}, valueOfConstants(values_[place].step, std::array{left->constant, right->constant})});
  if (isInfinite(limitsOf(difference).second)) return;
  const bool isExact = code == ScalarCode::EQUAL || code == ScalarCode::NOTEQUAL;
  const auto isOver = [&](bool zeroIsOver) {
    const int column = addColumn('B', 0, 1);
    tellSides(difference, column, zeroIsOver, Unknown, isExact ? 0 : gap_ / 1000, source);
    return Line{{{column, 1}}};
  };
  if (isExact) {
    const Line isLeast = isOver(true), isAbove = isOver(false), isEqual = sum(isLeast, -1, isAbove);
    hold(isEqual, 'G', source);
    return take(code == ScalarCode::EQUAL ? isEqual : opposite(isEqual));
  }
  const Line over = isOver(code == ScalarCode::GTOREQ || code == ScalarCode::LTHAN);
  take(code == ScalarCode::GTOREQ || code == ScalarCode::GTHAN ? over : opposite(over));
}

// A column takes the place of a bend. It is on one side of each argument, and at the one whose switch is on.
void BendRemover::replaceLargest(int place, int source) {
  const RowStep step = values_[place].step;
  const int sign = step.code == ScalarCode::MIN ? -1 : 1;
  std::vector<Line> sides;
  for (int i = 0, argument = place - 1; i < step.arguments; ++i, argument = values_[argument].first - 1) {
    const std::optional<Line> side = lineOf(wordsOf(argument));
    if (!side) return;
    sides.push_back(*side);
  }
  if (step.code == ScalarCode::ABS) sides.push_back(sum({}, -1, sides[0]));
  double low = NB_INFINITY, high = -NB_INFINITY;
  std::vector<std::pair<double, double>> limits;
  for (const Line& side : sides) {
    limits.push_back(limitsOf(side));
    low = std::min(low, limits.back().first);
    high = std::max(high, limits.back().second);
  }
  if (isInfinite(low) || isInfinite(high)) return;
  if (sides.size() == 2) {
    const Line difference = sum(sides[0], -1, sides[1]);
    const Line more = positivePart(difference, Unknown, -1, source);
    values_[place].words = wordsOf(sign > 0 ? sum(sides[1], 1, more) : sum(sides[0], -1, more));
    return;
  }
  const Line column{{{addColumn('C', low, high), 1}}};
  Line choice{{}, -1};
  for (size_t k = 0; k < sides.size(); ++k) {
    const int isAt = addColumn('B', 0, 1);
    const double reach = sign > 0 ? high - limits[k].first : limits[k].second - low;
    const Line beyond = sum(sides[k], -1, column);
    hold(beyond, sign > 0 ? 'L' : 'G', source);
    hold(sum(beyond, sign, {{{isAt, -reach}}, reach}), sign > 0 ? 'G' : 'L', source);
    choice = sum(choice, 1, {{{isAt, 1}}});
  }
  hold(choice, 'E', source);
  values_[place].words = wordsOf(column);
}

// A column takes the place of a bend; rows hold it beyond each argument.
void BendRemover::replace(int place, int source) {
  Value& value = values_[place];
  if (!isHarmful(value)) return replaceBySwitches(place, source);
  if (switches_) replaceInside(place, source);
  const bool isSize = value.step.code == ScalarCode::ABS;
  double low = isSize ? 0 : NB_INFINITY, high = -NB_INFINITY;
  for (int i = 0, argument = place - 1; i < value.step.arguments;
       ++i, argument = values_[argument].first - 1) {
    const std::optional<Line> side = switches_ ? lineOf(wordsOf(argument)) : std::nullopt;
    const auto [least, most] = side ? limitsOf(*side) : std::pair(-NB_INFINITY, NB_INFINITY);
    if (!isSize) low = std::min(low, least);
    high = std::max({high, most, isSize ? -least : most});
  }
  const int column = addColumn('C', low, high);

  const auto hold = [&](std::vector<int> code) {
    code.insert(code.end(), {ScalarCode::PUSHVAR, column, ScalarCode::MINUS});
    added.push_back({std::move(code), value.harm == Larger ? 'L' : 'G', source});
  };
  for (int i = 0, argument = place - 1; i < value.step.arguments;
       ++i, argument = values_[argument].first - 1) {
    std::vector<int> code = wordsOf(argument);
    hold(code);
    if (!isSize) continue;
    code.push_back(ScalarCode::NEGATE);
    hold(std::move(code));
  }
  value.words = {ScalarCode::PUSHVAR, column};
}

size_t BendRemover::find(std::span<const int> code, Harm harm) {
  bends_.clear();
  if ((harm == Unknown && !switches_) || !read(code)) return 0;
  values_.back().harm = harm;
  for (int i = static_cast<int>(values_.size()) - 1; i >= 0; --i) {
    if (bends(i)) {
      bends_.push_back(i);
      i = values_[i].first;  // bends inside its arguments go with the rows that hold it
    } else if (values_[i].harm != Unknown) {
      spread(i);
    }
  }
  return bends_.size();
}

std::vector<int> BendRemover::rewrite(int source) {
  for (const int bend : bends_) replace(bend, source);
  return wordsOf(static_cast<int>(values_.size()) - 1);
}

Harm harmOf(char rowType) {
  return rowType == 'L' ? Larger : rowType == 'G' ? Smaller : Unknown;
}

}  // namespace

namespace {

std::optional<SmoothForm> withoutBends(const NBmodel& model, bool relax, const ModelData* region,
                                       double gap) {
  if (!model.nonlinear) return {};
  SmoothForm form{model, {}, {}};
  form.gap = gap;
  ModelData& data = form.model.data;
  Instructions& code = data.code;
  BendRemover remover = region ? BendRemover(data, *region, gap) : BendRemover(data);
  const auto put = [&](const std::vector<int>& words) {
    const CodeSpan place{static_cast<int>(code.words.size()), static_cast<int>(words.size())};
    code.words.insert(code.words.end(), words.begin(), words.end());
    return place;
  };
  const auto wordsAt = [&](const CodeSpan& place) {
    return std::span<const int>(code.words).subspan(place.start, place.length);
  };
  const auto rewriteRow = [&](int row, int source) {
    CodeSpan& place = code.rows[row];
    if (data.rowType[row] != 'E' || region) {
      if (remover.find(wordsAt(place), harmOf(data.rowType[row])) > 0) place = put(remover.rewrite(source));
    } else if (relax) {
      const size_t above = remover.find(wordsAt(place), Larger),
                   below = remover.find(wordsAt(place), Smaller);
      if ((above > 0) == (below > 0)) return;
      data.rowType[row] = above > 0 ? 'L' : 'G';
      form.relaxed.push_back(row);
      if (above > 0) remover.find(wordsAt(place), Larger);
      place = put(remover.rewrite(source));
    }
  };
  for (const RowFunction& function : model.nonlinear->functions) {
    if (function.row >= 0)
      rewriteRow(function.row, function.row);
    else if (remover.find(wordsAt(code.objective), data.sense > 0 ? Larger : Smaller) > 0)
      code.objective = put(remover.rewrite(function.row));
  }
  if (remover.added.empty()) return {};

  for (size_t i = 0; i < remover.added.size(); ++i) {  // grows while bends lie within bends
    const BendRemover::Row row = remover.added[i];
    code.rows.push_back(put(row.code));
    data.rowType.push_back(row.type);
    form.source.push_back(row.source);
    rewriteRow(data.rows++, row.source);
  }
  form.hasSteps = remover.hasSteps;
  data.names = {};
  data.property.clear();
  data.blocks = {};
  form.model.callback = nullptr;  // no news of this load
  if (finishLoad(form.model, true) != NB_OK) return {};
  form.model.callback = model.callback;
  form.model.excluded = model.excluded;
  return form;
}

}  // namespace

// Whether no function is curved otherwise, as far as its steps tell.
static bool hasOnlyBends(const Nonlinear& rows) {
  return std::all_of(rows.functions.begin(), rows.functions.end(), [](const RowFunction& function) {
    return std::all_of(function.nodes.begin(), function.nodes.end(), [](const ExpressionNode& node) {
      if (node.kind == ExpressionNode::User) return false;
      if (node.kind != ExpressionNode::Function) return true;
      const int code = node.function->scalarCode;
      return isCondition(code) || code == ScalarCode::ABS || code == ScalarCode::MAX ||
             code == ScalarCode::MIN;
    });
  });
}

std::optional<SmoothForm> smoothForm(const NBmodel& model, bool relax) {
  return withoutBends(model, relax, nullptr, 0);
}

std::optional<SmoothForm> linearForm(const NBmodel& model, double gap) {
  if (!model.nonlinear || !hasOnlyBends(*model.nonlinear)) return {};
  ModelData region = model.data;
  for (const AllDifferent& set : model.data.allDifferent)
    for (const int column : set.columns) {
      region.lower[column] = std::max<double>(region.lower[column], set.lower);
      region.upper[column] = std::min<double>(region.upper[column], set.upper);
    }
  if (!narrowByFunctions(model, region)) return {};
  std::optional<SmoothForm> form = withoutBends(model, false, &region, gap);
  if (form && (form->model.nonlinear || !form->model.data.quadratic.empty())) return {};
  return form;
}

namespace {

// A variable that a relaxed equation defines may lie beyond its value where that costs nothing: such ones
// move back onto it, those that depend on others after them.
void settleEquations(NBmodel& model, const std::vector<int>& equations, Solution& point) {
  constexpr int mostPasses = 20;
  const ModelData& data = model.data;
  std::vector<LinearTerm> defined(data.rows, {-1, 0});  // by row
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1] && data.columnType[j] == 'C'; ++k)
      defined[data.matrix.row[k]] = {j, data.matrix.value[k]};
  bool moved = true;
  for (int pass = 0; moved && pass < mostPasses; ++pass) {
    moved = false;
    for (const int row : equations) {
      const auto [column, coefficient] = defined[row];
      if (column < 0 || point.slack[row] == 0) continue;
      double& value = point.primal[column];
      const double settled =
          std::clamp(value + point.slack[row] / coefficient, data.lower[column], data.upper[column]);
      moved |= std::abs(settled - value) > 1e-9 * std::max(1.0, std::abs(value));
      value = settled;
    }
    if (!describePoint(model, data, point)) return;
  }
}

}  // namespace

bool takeSolution(SmoothForm& form, NBmodel& model) {
  Solution& found = form.model.solution;
  const ModelData& data = model.data;
  if (found.integer && !found.primal.empty())  // prices of the decisions
    NBgetDualMIPsolution(&form.model, nullptr, nullptr, nullptr, nullptr, nullptr);
  const auto cut = [](std::vector<double>& values, int count) {
    if (values.size() > static_cast<size_t>(count)) values.resize(count);
  };
  cut(found.primal, data.columns);
  cut(found.reducedCost, data.columns);
  cut(found.slack, data.rows);
  cut(found.dual, data.rows);
  if (found.errorRow >= data.rows) found.errorRow = form.source[found.errorRow - data.rows];
  const std::vector<char>& types = form.model.data.columnType;
  found.addedRows = form.model.data.rows - data.rows;
  found.addedColumns = form.model.data.columns - data.columns;
  found.addedIntegers = static_cast<int>(std::count(types.begin() + data.columns, types.end(), 'B'));
  model.solution = std::move(found);
  model.progress = form.model.progress;

  // In a row that doesn't bind, the new columns needn't lie on the bend.
  Solution& solution = model.solution;
  Solution point = solution;
  bool defined = !point.primal.empty() && describePoint(model, data, point);
  if (defined && !form.relaxed.empty()) settleEquations(model, form.relaxed, point);
  const double size = std::max(1.0, std::abs(solution.objective));
  const auto isAsGood = [&] {
    return defined &&
           point.infeasibility <=
               10 * realParameter(model, Parameter::NonlinearFeasibility) * std::max(1, data.rows) &&
           (data.sense * (point.objective - solution.objective) <= 1e-6 * size ||
            (form.hasSteps && solution.status == NB_STATUS_FEASIBLE));
  };
  if (form.hasSteps && defined) {
    // Whoever is beside a step by a rounding error stands on it.
    const std::vector<double> found = point.primal;
    for (double& value : point.primal)
      if (const double nearby = std::round(value * 1e7) / 1e7; std::abs(value - nearby) < 3e-9)
        value = nearby;
    defined = describePoint(model, data, point);
    if (form.gap > 0 && !isAsGood()) {
      point.primal = found;
      defined = describePoint(model, data, point);
    }
  }
  const bool holds =
      (form.relaxed.empty() && !form.hasSteps) ||
      (solution.status == NB_STATUS_INFEASIBLE && form.gap == 0) ||
      (solution.status != NB_STATUS_UNBOUNDED && solution.status != NB_STATUS_LOCAL_INFEASIBLE && isAsGood());
  if (!holds) {
    solution = {};
    solution.status = NB_STATUS_UNKNOWN;
  } else if (defined) {
    solution.primal = std::move(point.primal);
    solution.objective = point.objective;
    solution.slack = std::move(point.slack);
    // There may be something better in the gaps.
    if (form.gap > 0 && solution.status == NB_STATUS_OPTIMAL) solution.status = NB_STATUS_LOCAL_OPTIMAL;
  }
  return holds;
}

}  // namespace karst::nimba
