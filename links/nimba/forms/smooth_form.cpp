#include "links/nimba/forms/smooth_form.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/function_bounds.h"
#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/rows/row_code.h"
#include "links/nimba/rows/row_terms.h"

namespace karst::nimba {
namespace {

constexpr int NO_LINEARIZATION = 1;  // value of the parameter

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
  // Also takes out bends that make things better, with switches that tell which side of them holds. That
  // needs straight arguments, and limits of all their columns.
  BendRemover(ModelData& data, const ModelData& region) : BendRemover(data) {
    lower_ = region.lower;
    upper_ = region.upper;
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

 private:
  // One step with all that its value is made of: the steps from `first` on.
  struct Value {
    RowStep step;
    int first;
    int start, end;  // words of the step itself
    Harm harm = Unknown;
    int column = -1;  // that takes its place
  };

  bool read(std::span<const int> code);
  void spread(int place);
  void replace(int place, int source);
  bool isHarmful(const Value& value) const;
  bool bends(const Value& value) const;
  void replaceBySwitches(int place, int source);
  int addColumn(char type, double lower, double upper);
  int addNumber(double number);
  // The values that a linear expression can have; infinite where it isn't one.
  std::pair<double, double> limitsOf(const std::vector<int>& code);
  double constant(int place);  // NaN when it isn't one
  std::vector<int> wordsOf(int place) const;

  ModelData& data_;
  TermReader terms_;
  std::span<const int> code_;
  std::vector<Value> values_;
  std::vector<int> bends_;
  std::vector<double> lower_, upper_;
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

bool BendRemover::bends(const Value& value) const {
  const int code = value.step.code;
  return isHarmful(value) ||
         (switches_ && (code == ScalarCode::ABS || code == ScalarCode::MAX || code == ScalarCode::MIN));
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
    if (values_[i].column >= 0) replacement[values_[i].first] = i;
  std::vector<int> words;
  for (int i = values_[place].first; i <= place; ++i) {
    if (const int replaced = replacement[i]; replaced >= 0) {
      words.insert(words.end(), {ScalarCode::PUSHVAR, values_[replaced].column});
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

std::pair<double, double> BendRemover::limitsOf(const std::vector<int>& code) {
  TermReader reader(data_.code.numbers, data_.columns);
  if (reader.read(code) != RowKind::Linear) return {-NB_INFINITY, NB_INFINITY};
  double low = reader.constant, high = reader.constant;
  for (const LinearTerm& term : reader.linear) {
    const double lower = lower_[term.column], upper = upper_[term.column];
    if (isInfinite(lower) || isInfinite(upper)) return {-NB_INFINITY, NB_INFINITY};
    low += std::min(term.coefficient * lower, term.coefficient * upper);
    high += std::max(term.coefficient * lower, term.coefficient * upper);
  }
  return {low, high};
}

// A column takes the place of a bend. It is on one side of each argument, and at the one whose switch is on.
void BendRemover::replaceBySwitches(int place, int source) {
  const RowStep step = values_[place].step;
  std::vector<std::vector<int>> sides;
  for (int i = 0, argument = place - 1; i < step.arguments; ++i, argument = values_[argument].first - 1)
    sides.push_back(wordsOf(argument));
  if (step.code == ScalarCode::ABS) {
    sides.push_back(sides[0]);
    sides[1].push_back(ScalarCode::NEGATE);
  }
  const int sign = step.code == ScalarCode::MIN ? -1 : 1;
  double low = NB_INFINITY, high = -NB_INFINITY;
  std::vector<std::pair<double, double>> limits;
  for (const std::vector<int>& side : sides) {
    limits.push_back(limitsOf(side));
    low = std::min(low, limits.back().first);
    high = std::max(high, limits.back().second);
  }
  if (isInfinite(low) || isInfinite(high)) return;
  const int column = addColumn('C', step.code == ScalarCode::ABS ? 0 : low, high);
  std::vector<int> choice;
  for (size_t k = 0; k < sides.size(); ++k) {
    const int isAt = addColumn('B', 0, 1);
    const double reach = sign > 0 ? high - limits[k].first : limits[k].second - low;
    std::vector<int> beyond = sides[k];
    beyond.insert(beyond.end(), {ScalarCode::PUSHVAR, column, ScalarCode::MINUS});
    std::vector<int> at = beyond;
    at.insert(at.end(),
              {ScalarCode::PUSHNUM, addNumber(sign * reach), ScalarCode::PUSHVAR, isAt, ScalarCode::MULTIPLY,
               ScalarCode::MINUS, ScalarCode::PUSHNUM, addNumber(sign * reach), ScalarCode::PLUS});
    added.push_back({std::move(beyond), sign > 0 ? 'L' : 'G', source});
    added.push_back({std::move(at), sign > 0 ? 'G' : 'L', source});
    choice.insert(choice.end(), {ScalarCode::PUSHVAR, isAt});
    if (k > 0) choice.push_back(ScalarCode::PLUS);
  }
  choice.insert(choice.end(), {ScalarCode::PUSHNUM, addNumber(1), ScalarCode::MINUS});
  added.push_back({std::move(choice), 'E', source});
  values_[place].column = column;
}

// A column takes the place of a bend; rows hold it beyond each argument.
void BendRemover::replace(int place, int source) {
  Value& value = values_[place];
  if (!isHarmful(value)) return replaceBySwitches(place, source);
  const int column = addColumn('C', value.step.code == ScalarCode::ABS ? 0 : -NB_INFINITY, NB_INFINITY);

  const auto hold = [&](std::vector<int> code) {
    code.insert(code.end(), {ScalarCode::PUSHVAR, column, ScalarCode::MINUS});
    added.push_back({std::move(code), value.harm == Larger ? 'L' : 'G', source});
  };
  for (int i = 0, argument = place - 1; i < value.step.arguments;
       ++i, argument = values_[argument].first - 1) {
    std::vector<int> code = wordsOf(argument);
    hold(code);
    if (value.step.code != ScalarCode::ABS) continue;
    code.push_back(ScalarCode::NEGATE);
    hold(std::move(code));
  }
  value.column = column;
}

size_t BendRemover::find(std::span<const int> code, Harm harm) {
  bends_.clear();
  if ((harm == Unknown && !switches_) || !read(code)) return 0;
  values_.back().harm = harm;
  for (int i = static_cast<int>(values_.size()) - 1; i >= 0; --i) {
    if (bends(values_[i])) {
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

std::optional<SmoothForm> withoutBends(const NBmodel& model, bool relax, const ModelData* region) {
  if (!model.nonlinear || intParameter(model, Parameter::Linearization) == NO_LINEARIZATION) return {};
  SmoothForm form{model, {}, {}};
  ModelData& data = form.model.data;
  Instructions& code = data.code;
  BendRemover remover = region ? BendRemover(data, *region) : BendRemover(data);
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

std::optional<SmoothForm> smoothForm(const NBmodel& model, bool relax) {
  return withoutBends(model, relax, nullptr);
}

std::optional<SmoothForm> linearForm(const NBmodel& model) {
  if (!model.nonlinear) return {};
  ModelData region = model.data;
  for (const AllDifferent& set : model.data.allDifferent)
    for (const int column : set.columns) {
      region.lower[column] = std::max<double>(region.lower[column], set.lower);
      region.upper[column] = std::min<double>(region.upper[column], set.upper);
    }
  if (!narrowByFunctions(model, region)) return {};
  std::optional<SmoothForm> form = withoutBends(model, false, &region);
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
  model.solution = std::move(found);
  model.progress = form.model.progress;

  // In a row that doesn't bind, the new columns needn't lie on the bend.
  Solution& solution = model.solution;
  Solution point = solution;
  const bool defined = !point.primal.empty() && describePoint(model, data, point);
  if (defined && !form.relaxed.empty()) settleEquations(model, form.relaxed, point);
  const double size = std::max(1.0, std::abs(solution.objective));
  const bool holds =
      form.relaxed.empty() || solution.status == NB_STATUS_INFEASIBLE ||
      (defined && solution.status != NB_STATUS_UNBOUNDED && solution.status != NB_STATUS_LOCAL_INFEASIBLE &&
       point.infeasibility <=
           10 * realParameter(model, Parameter::NonlinearFeasibility) * std::max(1, data.rows) &&
       data.sense * (point.objective - solution.objective) <= 1e-6 * size);
  if (!holds) {
    solution = {};
    solution.status = NB_STATUS_UNKNOWN;
  } else if (defined) {
    solution.primal = std::move(point.primal);
    solution.objective = point.objective;
    solution.slack = std::move(point.slack);
  }
  return holds;
}

}  // namespace karst::nimba
