/*
 * Turns chance constraints into big-M rows while a deterministic equivalent is being written. The
 * constructor works out how far rows can go: it narrows the column bounds by rows that hold in
 * each scenario, and takes quantiles of row constants where scenarios are comparable. `relax` then
 * uses that range to size the big-M term of a row's copy and creates the indicator columns it
 * needs. `limitViolations` adds up these indicators, so it has to follow the last `relax`, and
 * `addPenalties` needs the excess columns that `limitViolations` makes.
 */
#include "links/nimba/stochastic/chance_constraints.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/parameters.h"
#include "links/nimba/rows/bounds_from_rows.h"
#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {
namespace {

// The violation from which a row counts as violated, relative to its limit.
constexpr double CLEARLY_VIOLATED = 1e-5;
// Tolerance for sums of probabilities.
constexpr double ROUNDING = 1e-9;

}  // namespace

double limitSize(NBmodel& model, int row, const std::vector<double>& outcomes) {
  const std::vector<double> origin(model.data.columns);
  const double value =
      RowReader(model, origin, outcomes).value(model.data.code.at(model.data.code.rows[row]));
  // A value that is not a number counts as 0, and `relaxSide` then works with its floor of 1.
  return std::isnan(value) ? 0 : std::abs(value);
}

ChanceConstraints::ChanceConstraints(NBmodel& model, const ScenarioLayout& layout, CodeCopier& code)
    : model_(model),
      core_(model.data),
      layout_(layout),
      code_(code),
      defaultBigM_(realParameter(model, Parameter::StochasticBigM)),
      setOf_(core_.rows, -1),
      columns_(core_.stochastic.chanceSets.size()),
      outcomes_(core_.stochastic.parameterStage.size()),
      reader_(core_.code.numbers, core_.columns) {
  // Without sets, `setOf_` stays -1 for each row, so `relax` never reaches the bounds and
  // quantiles that are left empty here.
  if (columns_.empty()) return;
  for (size_t set = 0; set < columns_.size(); ++set) {
    for (const int row : core_.stochastic.chanceSets[set].rows) setOf_[row] = static_cast<int>(set);
    columns_[set].indicator.assign(layout.tree.scenarios(), -1);
    columns_[set].rowViolated.resize(layout.tree.scenarios());
  }
  // Only rows that hold unchanged in each scenario may narrow the bounds. A row of a set may be
  // violated, and one with random parameters differs between scenarios, so bounds derived from
  // them could cut off valid solutions. Nonlinear and quadratic rows don't take part either.
  std::vector<bool> alwaysHolds(core_.rows);
  const RowContents contents = contentsOfRows(core_);
  for (int i = 0; i < core_.rows; ++i)
    alwaysHolds[i] = setOf_[i] < 0 && contents.parameters[i].empty() &&
                     !(model.nonlinear && functionOf(*model.nonlinear, i));
  for (const QuadraticTerm& term : core_.quadratic)
    if (term.row >= 0) alwaysHolds[term.row] = false;
  ModelData narrowed = core_;
  // This works on a copy, which is dropped in favour of the model's own bounds if the result is
  // false.
  const bool possible = tightenBounds(narrowed, alwaysHolds);
  lower_ = possible ? std::move(narrowed.lower) : core_.lower;
  upper_ = possible ? std::move(narrowed.upper) : core_.upper;
  // These infinities mean that no quantile is known: the limits that `activity` derives from them
  // are infinite and change nothing.
  quantiles_.assign(core_.rows, {NB_INFINITY, -NB_INFINITY});
  for (const ChanceSet& set : core_.stochastic.chanceSets) computeQuantileBounds(set);
}

RowKind ChanceConstraints::read(int row, int scenario) {
  // `outcomes_` keeps this scenario's numbers after the call, and `activity` relies on that when
  // it calls `limitSize`.
  layout_.tree.takeOutcomes(scenario, outcomes_.data());
  reader_.setOutcomes(outcomes_);
  const RowKind kind = reader_.read(core_.code.at(core_.code.rows[row]));
  if (errorOf(kind)) throw CodeCopier::RowError{errorOf(kind)};
  return kind;
}

// Where scenarios differ in a row's constant alone, and the set has to hold often, the row holds up to a
// quantile of these constants. Its violation in the other scenarios, and so the big-M, is at most their
// distance from it.
void ChanceConstraints::computeQuantileBounds(const ChanceSet& set) {
  // A set with a weight may exceed its probability at a price, so no quantile is certain to hold
  // for it.
  if (set.sense != 'G' || set.weight != 0) return;
  const ScenarioTree& tree = layout_.tree;
  const auto sameTerm = [](const LinearTerm& a, const LinearTerm& b) {
    return a.column == b.column && a.coefficient == b.coefficient;
  };
  for (const int row : set.rows) {
    std::vector<LinearTerm> terms;
    std::vector<std::pair<double, double>> constants;  // and their probabilities
    bool comparable = true;
    for (int s = 0; s < tree.scenarios() && comparable; ++s) {
      comparable = read(row, s) == RowKind::Linear;
      if (s == 0) terms = reader_.linear;
      // Terms are compared in order with those of the first scenario. If one differs, the row gets
      // no quantile and relies on the column bounds alone.
      comparable &=
          std::equal(terms.begin(), terms.end(), reader_.linear.begin(), reader_.linear.end(), sameTerm);
      constants.emplace_back(reader_.constant, tree.probability(s));
    }
    if (!comparable) continue;
    std::sort(constants.begin(), constants.end());
    const auto limit = [&](auto first, auto last) {
      // Skips the outermost constants for as long as their total probability fits into what may
      // fail. With a probability of 0.9 and constants 1 to 10 at 0.1 each, 1 is skipped from below
      // and 10 from above, which leaves 2 and 9. ROUNDING lets a total that equals the allowance
      // still fit.
      double left = 1 - set.probability + ROUNDING;
      while (first != last && (left -= first->second) >= 0) ++first;
      return first;
    };
    // Reaching the end means that the set may fail in all scenarios, so nothing is known.
    if (const auto found = limit(constants.begin(), constants.end()); found != constants.end())
      quantiles_[row].least = found->first;
    if (const auto found = limit(constants.rbegin(), constants.rend()); found != constants.rend())
      quantiles_[row].most = found->first;
  }
}

// The range of a row's left side less its right within the bounds.
ChanceConstraints::Range ChanceConstraints::activity(int row, int scenario) {
  if (read(row, scenario) != RowKind::Linear)
    return {-defaultBigM_, defaultBigM_, limitSize(model_, row, outcomes_)};
  Range range{reader_.constant, reader_.constant, std::abs(reader_.constant)};
  // Infinite bounds are only noted, not added, as the sum would be meaningless. For 2x - y - 5
  // with x in [0, 4] and y in [0, 3], the range is -8 to 3.
  bool hasLeast = true, hasMost = true;
  for (const LinearTerm& term : reader_.linear) {
    const double low = term.coefficient > 0 ? lower_[term.column] : upper_[term.column];
    const double high = term.coefficient > 0 ? upper_[term.column] : lower_[term.column];
    isInfinite(low) ? hasLeast = false : range.least += term.coefficient * low;
    isInfinite(high) ? hasMost = false : range.most += term.coefficient * high;
  }
  if (!hasLeast) range.least = -NB_INFINITY;
  if (!hasMost) range.most = NB_INFINITY;
  range.least = std::max(range.least, reader_.constant - quantiles_[row].least);
  // Continues the example of 1 to 10: an upper row x + c <= 0 has to hold for some c >= 9, so x <=
  // -9. Where c is 10, the row is then at most 10 - 9 = 1, and where c is 5 it can't be violated.
  range.most = std::min(range.most, reader_.constant - quantiles_[row].most);
  return {isInfinite(range.least) ? -defaultBigM_ : range.least,
          isInfinite(range.most) ? defaultBigM_ : range.most, range.limit};
}

CodeSpan ChanceConstraints::relax(int row, int scenario, char& type, ModelData& data) {
  const int set = setOf_[row];
  if (set < 0) return code_.cut();
  const Range range = activity(row, scenario);
  if (type != 'E') return relaxSide(set, scenario, range, type == 'L', type, data);

  // An equation has two sides, the second in a row of its own.
  const CodeSpan first = relaxSide(set, scenario, range, true, type, data);
  // The first side has taken the code, so the row is written again for the second. Both sides
  // share the range, since their left side is the same.
  code_.copy(core_.code.rows[row], scenario, [&](int column) { return layout_.columnAt(column, scenario); });
  char other = 'G';
  data.code.rows.push_back(relaxSide(set, scenario, range, false, other, data));
  addRow(data, other, rowName(core_, row) + "_" + std::to_string(scenario + 1) + "_G");
  return first;
}

CodeSpan ChanceConstraints::relaxSide(int set, int scenario, const Range& range, bool isUpper, char& type,
                                      ModelData& data) {
  const std::string suffix = std::to_string(set + 1) + "_" + std::to_string(scenario + 1);
  SetColumns& columns = columns_[set];
  int& indicator = columns.indicator[scenario];
  if (core_.stochastic.chanceSets[set].sense == 'G') {
    type = isUpper ? 'L' : 'G';
    const double size = isUpper ? range.most : -range.least;
    // A side that can't be violated within the bounds needs no term and no indicator. Otherwise,
    // with a most of 3, the row becomes value - 3 * indicator <= 0, which demands nothing where
    // the indicator is 1. The rows of a set share one indicator for each scenario.
    if (size > 0) {
      if (indicator < 0) indicator = addColumn(data, 'B', "PARDON" + suffix);
      code_.addTerm(isUpper ? -size : size, indicator);
    }
    return code_.cut();
  }
  // The row has to be violated where its column is 1.
  type = isUpper ? 'G' : 'L';
  if (indicator < 0) indicator = addColumn(data, 'B', "PARDON" + suffix);
  std::vector<int>& rowViolated = columns.rowViolated[scenario];
  rowViolated.push_back(
      addColumn(data, 'B', "BROKEN" + suffix + "_" + std::to_string(rowViolated.size() + 1)));
  // With a least of -8 and a limit of 5, an upper side becomes value + 8 - 8.00005 * column >= 0.
  // A column of 0 allows all values down to -8, and a column of 1 demands at least 0.00005, a
  // clear violation.
  const double most = std::max(0.0, isUpper ? -range.least : range.most);
  const double size = most + CLEARLY_VIOLATED * std::max(1.0, range.limit);
  code_.pushNumber(isUpper ? most : -most);
  code_.push({ScalarCode::PLUS});
  code_.addTerm(isUpper ? -size : size, rowViolated.back());
  return code_.cut();
}

void ChanceConstraints::limitViolations(ModelData& data) {
  for (size_t k = 0; k < columns_.size(); ++k) {
    const ChanceSet& set = core_.stochastic.chanceSets[k];
    const std::string number = std::to_string(k + 1);
    SetColumns& columns = columns_[k];
    for (int s = 0; s < layout_.tree.scenarios(); ++s) {
      // Only sets that have to be violated have such columns. Their row demands that the indicator
      // or at least one of them is 1, so the set can't hold unless its indicator says so.
      if (columns.rowViolated[s].empty()) continue;
      code_.pushNumber(-1);
      code_.addTerm(1, columns.indicator[s]);
      for (const int rowViolated : columns.rowViolated[s]) code_.addTerm(1, rowViolated);
      data.code.rows.push_back(code_.cut());
      addRow(data, 'G', "FAILS" + number + "_" + std::to_string(s + 1));
    }
    // A set that has to hold with probability 0.9 gets a limit of 0.1 here. For the other sense
    // the indicators mark where the set may hold, so the limit is the probability itself. ROUNDING
    // keeps a sum that just equals the limit feasible.
    code_.pushNumber(-(set.sense == 'G' ? 1 - set.probability : set.probability) - ROUNDING);
    for (int s = 0; s < layout_.tree.scenarios(); ++s)
      if (columns.indicator[s] >= 0) code_.addTerm(layout_.tree.probability(s), columns.indicator[s]);
    // The excess column is subtracted, so it can make up for whatever the indicators add beyond
    // the limit.
    if (set.weight != 0) {
      columns.excess = addColumn(data, 'C', "EXCESS" + number);
      code_.addTerm(-1, columns.excess);
    }
    data.code.rows.push_back(code_.cut());
    addRow(data, 'L', "CHANCE" + number);
  }
}

// The absolute weight is used, so the sign of the penalty depends on `sense` alone.
void ChanceConstraints::addPenalties(int sense) {
  for (size_t k = 0; k < columns_.size(); ++k)
    if (columns_[k].excess >= 0)
      code_.addTerm(sense * std::abs(core_.stochastic.chanceSets[k].weight), columns_[k].excess);
}

// The bounds of 0 and 1 suit the binary columns and also the excess, which is a probability.
int ChanceConstraints::addColumn(ModelData& data, char type, const std::string& name) const {
  data.columnType.push_back(type);
  data.lower.push_back(0);
  data.upper.push_back(1);
  // Names are kept for all columns or for none, so a model without names stays without.
  if (!data.names.columns.empty()) data.names.columns.push_back(name);
  return static_cast<int>(data.columnType.size()) - 1;
}

// Adds the type and name only. The caller appends the row's code itself, and the two have to stay
// in step.
void ChanceConstraints::addRow(ModelData& data, char type, const std::string& name) const {
  data.rowType.push_back(type);
  if (!data.names.rows.empty()) data.names.rows.push_back(name);
}

}  // namespace karst::nimba
