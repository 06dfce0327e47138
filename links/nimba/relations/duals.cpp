#include "links/nimba/relations/duals.h"

#include <ClpSimplex.hpp>
#include <ClpSolve.hpp>
#include <CoinPackedMatrix.hpp>
#include <algorithm>
#include <cmath>
#include <optional>

#include "links/nimba/linear/clp_model.h"
#include "links/nimba/relations/relations.h"
#include "links/nimba/rows/evaluation.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr double BESIDE = 1e-4;  // distance from a jump that solutions may keep for reports to show the side
constexpr double STATIONARY = 1e-5;  // a smaller reduced cost, relative to its terms, counts as 0
constexpr double REACH = 1e6;  // bound on steps in the linear program, where binding limits are relaxed by 1

// A linear program whose columns are steps from a point.
class TangentProgram {
 public:
  int addColumn(double lower, double upper, double cost) {
    lower_.push_back(lower);
    upper_.push_back(upper);
    cost_.push_back(cost);
    return static_cast<int>(cost_.size()) - 1;
  }
  int addRow(const std::vector<LinearTerm>& terms, double lower, double upper) {
    const int row = static_cast<int>(rowLower_.size());
    for (const LinearTerm& term : terms) {
      rows_.push_back(row);
      columns_.push_back(term.column);
      values_.push_back(term.coefficient);
    }
    rowLower_.push_back(lower);
    rowUpper_.push_back(upper);
    return row;
  }
  void addCost(int column, double cost) { cost_[column] += cost; }
  double reach(int column) const { return std::max(-lower_[column], upper_[column]); }

  bool solve() {
    constexpr double unbearable = 1e20;  // the solver would abort the process
    if (std::any_of(cost_.begin(), cost_.end(), [](double cost) { return std::abs(cost) >= unbearable; }))
      return false;
    CoinPackedMatrix matrix(true, rows_.data(), columns_.data(), values_.data(),
                            static_cast<CoinBigIndex>(values_.size()));
    matrix.setDimensions(static_cast<int>(rowLower_.size()), static_cast<int>(cost_.size()));
    IterationCounter counter;
    simplex_.setLogLevel(0);
    simplex_.passInEventHandler(&counter);
    simplex_.loadProblem(matrix, lower_.data(), upper_.data(), cost_.data(), rowLower_.data(),
                         rowUpper_.data());
    constexpr double finest = 1e-9;
    simplex_.setDualTolerance(finest);
    // Presolve removes the columns that kinks add.
    enum { SIGNALS = 2, LEFT_TO_HOST = 1 };
    constexpr int optimal = 0;
    ClpSolve options;
    options.setSolveType(ClpSolve::usePrimal);
    options.setSpecialOption(SIGNALS, LEFT_TO_HOST);
    simplex_.initialSolve(options);
    return simplex_.status() == optimal || resolve(simplex_);
  }

  double value(int column) const { return simplex_.primalColumnSolution()[column]; }
  double dual(int row) const { return simplex_.dualRowSolution()[row]; }
  // 0 where it is the rounding error of its terms.
  double reducedCost(int column) const {
    const double cost = simplex_.dualColumnSolution()[column];
    return std::abs(cost) > STATIONARY * sizes_[column] ? cost : 0;
  }

  // Whether the point is an optimum: no step with a reduced cost goes to its artificial bound.
  bool isOptimum() {
    sizes_.assign(cost_.size(), 1);
    for (size_t j = 0; j < sizes_.size(); ++j) sizes_[j] = scaleOf(cost_[j]);
    for (size_t k = 0; k < rows_.size(); ++k)
      sizes_[columns_[k]] = std::max(sizes_[columns_[k]], std::abs(values_[k] * dual(rows_[k])));
    for (int j = 0; j < static_cast<int>(sizes_.size()); ++j)
      if (std::abs(value(j)) > 0.5 * REACH && reducedCost(j) != 0) return false;
    return true;
  }

 private:
  std::vector<double> lower_, upper_, cost_, rowLower_, rowUpper_, values_;
  std::vector<int> rows_, columns_;
  std::vector<double> sizes_;  // by column: of the terms in its reduced cost
  ClpSimplex simplex_;
};

// The kinks and jumps at which a point lies, and the values that depend on them.
class Kinks {
 public:
  Kinks(const NBmodel& model, const ModelData& data, const std::vector<double>& point)
      : form_(relationsOf(model, data)), values_(point) {
    follows_.assign(form_.variables(), false);
    relationOf_.assign(form_.variables(), -1);
    sides_.assign(form_.relations.size(), Side::Smooth);
    if (!completeValues(form_, values_)) return;
    for (const double value : values_) sizes_.push_back(scaleOf(value));
    for (size_t i = 0; i < form_.relations.size(); ++i)
      relationOf_[form_.relations[i].result] = static_cast<int>(i);
    for (Relation& relation : form_.relations)
      if (relation.kind == Relation::Choice) writeAsKink(relation);
    for (size_t i = 0; i < form_.relations.size(); ++i) find(static_cast<int>(i));
  }

  // Whether a row, or the objective (-1), depends on one.
  bool reach(int row) const {
    return std::any_of(termsOf(row).begin(), termsOf(row).end(),
                       [&](const LinearTerm& term) { return follows_[term.column]; });
  }

  // The row's linear terms, in columns of the program; values at kinks have columns of their own.
  std::vector<LinearTerm> write(int row, TangentProgram& program) {
    std::vector<LinearTerm> terms = termsOf(row);
    for (LinearTerm& term : terms) term.column = columnOf(term.column, program);
    return terms;
  }
  void begin(TangentProgram& program) {
    columns_.assign(form_.variables(), -1);
    if (!keepsJumps_) return;
    for (Relation& relation : form_.relations)
      if (isAtJump(relation) && isHeld(relation)) columnOf(relation.result, program);
  }

  // A kink is relaxed to an inequality for each side. If the program's solution satisfies neither as an
  // equation, the side that counts there is fixed. When no such kink is left, the point is kept on its side
  // of all jumps. False when nothing is left to fix.
  bool settle(const TangentProgram& program) {
    bool isSettled = false;
    for (size_t i = 0; i < sides_.size(); ++i) {
      const Relation& relation = form_.relations[i];
      if (sides_[i] != Side::Kink || columns_[relation.result] < 0) continue;
      const double result = program.value(columns_[relation.result]),
                   first = program.value(columns_[relation.first]),
                   second = relation.second < 0 ? -first : program.value(columns_[relation.second]);
      const bool isSmallest = relation.kind == Relation::Smallest;
      const double value = isSmallest ? std::min(first, second) : std::max(first, second);
      if (isNear(result, value, REACHED)) continue;
      sides_[i] = value == first ? Side::First : Side::Second;
      isSettled = true;
    }
    if (isSettled || keepsJumps_) return isSettled;
    return keepsJumps_ = true;
  }

 private:
  enum class Side : char { Smooth, Kink, First, Second };

  const std::vector<LinearTerm>& termsOf(int row) const {
    return row < 0 ? form_.objective : form_.rows[row].terms;
  }

  bool isClose(const Relation& relation, double difference, double room = REACHED) const {
    return std::abs(difference) <= room * sizes_[relation.first];
  }

  bool isAtJump(const Relation& relation) const {
    if (relation.kind != Relation::Sign && relation.kind != Relation::Zero &&
        relation.kind != Relation::Integral)
      return false;
    const double first = values_[relation.first];
    return isClose(relation, relation.kind == Relation::Integral ? first - std::round(first) : first, BESIDE);
  }

  // Where both sides of a choice meet at the point, as in price steps, it is the larger or the smaller of
  // them.
  void writeAsKink(Relation& choice) {
    const double apart = values_[choice.second] - values_[choice.third];
    if (std::abs(apart) > REACHED * std::max(sizes_[choice.second], sizes_[choice.third])) return;
    // The condition is a comparison, or 1 less one.
    const auto of = [&](int variable) {
      return relationOf_[variable] < 0 ? nullptr : &form_.relations[relationOf_[variable]];
    };
    const Relation* condition = of(choice.first);
    if (condition && condition->kind == Relation::Sum && condition->terms.size() == 1)
      condition = of(condition->terms[0].column);
    if (!condition || condition->kind != Relation::Sign || !isClose(*condition, values_[condition->first]))
      return;
    const Relation* compared = of(condition->first);
    std::vector<LinearTerm> terms{{condition->first, 1}};
    if (compared) terms = compared->terms;
    // By how much the side that is taken is larger, a little before the place and behind it.
    double gains[2];
    for (const int way : {0, 1}) {
      constexpr double little = 1e-3;
      std::vector<double> values(values_.begin(), values_.begin() + form_.columns);
      for (const LinearTerm& term : terms) {
        if (term.column >= form_.columns) return;
        values[term.column] += (way == 0 ? -little : little) * sizes_[term.column] * term.coefficient;
      }
      if (!completeValues(form_, values)) return;
      const double gain = values[choice.second] - values[choice.third];
      gains[way] = values[choice.first] != 0 ? gain : -gain;
    }
    if (gains[0] * gains[1] <= 0) return;
    // Both sides count only where the objective prefers the value that the choice takes; elsewhere the dual
    // values are those of the side that is taken.
    const std::vector<double> higher = valuesWith(choice, values_[choice.result] + 1);
    double change = 0;
    for (const LinearTerm& term : form_.objective)
      if (!higher.empty()) change += term.coefficient * (higher[term.column] - values_[term.column]);
    if (change * gains[0] >= 0) return;
    choice = {.kind = gains[0] > 0 ? Relation::Largest : Relation::Smallest,
              .result = choice.result,
              .first = choice.second,
              .second = choice.third};
  }

  // All values where the relation has another result; nothing where some have none.
  std::vector<double> valuesWith(Relation& relation, double result) {
    Relation other{.kind = Relation::Sum, .result = relation.result, .constant = result};
    std::vector<double> values = values_;
    std::swap(relation, other);
    const bool isDefined = completeValues(form_, values);
    std::swap(relation, other);
    return isDefined ? values : std::vector<double>();
  }

  // Whether a row would be violated on the other side of the jump.
  bool isHeld(Relation& relation) {
    const double here = values_[relation.result], first = values_[relation.first];
    const double beyond = relation.kind != Relation::Integral ? 1 - here
                          : here == std::round(first)         ? here - 1
                                                              : here + 1;
    const std::vector<double> values = valuesWith(relation, beyond);
    return values.empty() || std::ranges::any_of(form_.rows, [&](const BoundedRow& row) {
             double sum = 0, size = 1;
             for (const LinearTerm& term : row.terms) {
               sum += term.coefficient * values[term.column];
               size = std::max(size, std::abs(term.coefficient * values[term.column]));
             }
             return sum < row.low - REACHED * size || sum > row.high + REACHED * size;
           });
  }

  void find(int index) {
    const Relation& relation = form_.relations[index];
    bool follows = false;
    for (const LinearTerm& term : relation.terms) {
      follows |= follows_[term.column];
      double& size = sizes_[relation.result];
      size = std::max(size, std::abs(term.coefficient) * sizes_[term.column]);
    }
    for (const int argument : {relation.first, relation.second, relation.third})
      follows |= argument >= 0 && follows_[argument];
    switch (relation.kind) {
      case Relation::Univariate:
        if (form_.functions[relation.function] == UnivariateFunction::size() &&
            isClose(relation, values_[relation.first]))
          sides_[index] = Side::Kink;
        break;
      case Relation::Largest:
      case Relation::Smallest:
        if (isClose(relation, values_[relation.first] - values_[relation.second])) sides_[index] = Side::Kink;
        break;
      default:
        follows |= isAtJump(relation);
    }
    follows_[relation.result] = follows || sides_[index] == Side::Kink;
  }

  int columnOf(int variable, TangentProgram& program) {
    if (variable < form_.columns) return columns_[variable] = variable;
    if (columns_[variable] >= 0) return columns_[variable];
    // A variable without a relation stands for an unknown function, so its value is fixed.
    const Relation none{.kind = Relation::Sum, .result = variable};
    const Relation& relation = relationOf_[variable] < 0 ? none : form_.relations[relationOf_[variable]];
    const double first = relation.first < 0 ? 0 : values_[relation.first],
                 second = relation.second < 0 ? 0 : values_[relation.second];
    const auto follow = [&](std::vector<LinearTerm> terms) { tie(variable, std::move(terms), program); };
    switch (relation.kind) {
      case Relation::Sum:
        follow(relation.terms);
        break;
      case Relation::Univariate:
        if (sides_[relationOf_[variable]] == Side::Smooth) {
          follow({{relation.first, form_.functions[relation.function].slope(first)}});
          break;
        }
        [[fallthrough]];
      case Relation::Largest:
      case Relation::Smallest:
        tieToSides(relation, program);
        break;
      case Relation::Product:
        follow({{relation.first, second}, {relation.second, first}});
        break;
      case Relation::Quotient:
        follow({{relation.first, 1 / second}, {relation.second, -first / (second * second)}});
        break;
      case Relation::LogMean: {
        double slopes[2];
        logarithmicMean(first, second, slopes);
        follow({{relation.first, slopes[0]}, {relation.second, slopes[1]}});
        break;
      }
      case Relation::Choice:
        columnOf(relation.first, program);
        follow({{first != 0 ? relation.second : relation.third, 1}});
        break;
      case Relation::Sign:
      case Relation::Zero:
      case Relation::Integral:
        follow({});
        if (keepsJumps_ && isAtJump(relation)) {
          const double beyond = first - (relation.kind == Relation::Integral ? std::round(first) : 0);
          const bool isAbove = beyond >= 0, isOn = relation.kind == Relation::Zero && beyond == 0;
          program.addRow({{columnOf(relation.first, program), 1}}, isAbove ? 0 : -COIN_DBL_MAX,
                         isAbove && !isOn ? COIN_DBL_MAX : 0);
        }
        break;
    }
    return columns_[variable];
  }

  // Ties a variable to its arguments.
  void tie(int variable, std::vector<LinearTerm> terms, TangentProgram& program, double lower = 0,
           double upper = 0) {
    double reach = 0;
    for (LinearTerm& term : terms) {
      term.column = columnOf(term.column, program);
      reach += std::abs(term.coefficient) * program.reach(term.column);
    }
    if (columns_[variable] < 0)
      columns_[variable] = program.addColumn(-REACH - 2 * reach, REACH + 2 * reach, 0);
    terms.push_back({columns_[variable], -1});
    program.addRow(terms, lower, upper);
  }

  // The larger or smaller of two values, or of a value and its opposite: at a kink both count.
  void tieToSides(const Relation& relation, TangentProgram& program) {
    const LinearTerm one{relation.first, 1},
        other = relation.second < 0 ? LinearTerm{relation.first, -1} : LinearTerm{relation.second, 1};
    const bool isSmallest = relation.kind == Relation::Smallest;
    Side side = sides_[relationOf_[relation.result]];
    if (side == Side::Smooth) {
      const double second = relation.second < 0 ? 0 : values_[relation.second];
      side = (values_[relation.first] < second) == isSmallest ? Side::First : Side::Second;
    }
    const double lower = side == Side::Kink && !isSmallest ? -COIN_DBL_MAX : 0,
                 upper = side == Side::Kink && isSmallest ? COIN_DBL_MAX : 0;
    if (side != Side::Second) tie(relation.result, {one}, program, lower, upper);
    if (side != Side::First) tie(relation.result, {other}, program, lower, upper);
  }

  Relations form_;
  std::vector<double> values_, sizes_;  // by variable; sizes: of the numbers behind a value
  std::vector<char> follows_;           // by variable: whether it depends on a kink or jump
  std::vector<int> relationOf_;         // by variable, -1 = none
  std::vector<Side> sides_;             // by relation
  std::vector<int> columns_;            // by variable: its column in the program at hand, -1 = none
  bool keepsJumps_ = false;
};

// Whether the rows can be taken away one after the other so that each has a column that no other one has:
// then they are linearly independent, whatever their coefficients are.
bool areSurelyIndependent(const std::vector<std::vector<LinearTerm>>& rows, int columns) {
  std::vector<int> uses(columns), sums(columns);  // of the rows in which each column still stands
  for (size_t i = 0; i < rows.size(); ++i)
    for (const LinearTerm& term : rows[i]) {
      ++uses[term.column];
      sums[term.column] += static_cast<int>(i);
    }
  std::vector<int> single;
  for (int j = 0; j < columns; ++j)
    if (uses[j] == 1) single.push_back(j);
  size_t taken = 0;
  while (!single.empty()) {
    const int column = single.back();
    single.pop_back();
    if (uses[column] != 1) continue;
    ++taken;
    const int row = sums[column];
    for (const LinearTerm& term : rows[row]) {
      sums[term.column] -= row;
      if (--uses[term.column] == 1) single.push_back(term.column);
    }
  }
  return taken == rows.size();
}

// The problem's linearisation at a solution, with the integers fixed.
class Tangent {
 public:
  Tangent(NBmodel& model, const Solution& solution)
      : solution_(solution),
        data_(fixIntegers(model.data, solution.primal)),
        evaluation_(model, data_),
        places_(evaluation_.jacobianPlaces()) {}

  // False where it can't be computed.
  bool compute() {
    const double* x = solution_.primal.data();
    std::vector<double> rows(data_.rows);
    costs_.resize(data_.columns);
    slopes_.resize(places_.size());
    if (!evaluation_.rows(x, rows.data()) || !evaluation_.objectiveGradient(x, costs_.data()) ||
        !evaluation_.jacobian(x, slopes_.data()))
      return false;
    for (int i = 0; i < data_.rows; ++i) sizes_.push_back(scaleOf(data_.rhs[i]));
    for (size_t k = 0; k < places_.size(); ++k) {
      double& size = sizes_[places_[k].row];
      size = std::max(size, std::abs(slopes_[k] * x[places_[k].column]));
    }
    for (int i = 0; i < data_.rows; ++i)
      binds_.push_back(data_.rowType[i] == 'E' || std::abs(data_.rhs[i] - rows[i]) <= REACHED * sizes_[i]);
    return true;
  }

  // Whether the solution's duals satisfy the optimality conditions, and are unique.
  bool hasItsDuals() const {
    if (solution_.dual.size() != static_cast<size_t>(data_.rows) ||
        solution_.reducedCost.size() != static_cast<size_t>(data_.columns))
      return false;
    for (int i = 0; i < data_.rows; ++i) {
      const double dual = data_.sense * solution_.dual[i];
      if ((!binds_[i] && dual != 0) || (data_.rowType[i] == 'L' && dual > STATIONARY) ||
          (data_.rowType[i] == 'G' && dual < -STATIONARY))
        return false;
    }
    std::vector<double> prices(costs_), sizes(data_.columns, 1);
    std::vector<std::vector<LinearTerm>> between(data_.rows);
    for (int j = 0; j < data_.columns; ++j) sizes[j] = scaleOf(costs_[j]);
    for (size_t k = 0; k < places_.size(); ++k) {
      const auto [row, column] = places_[k];
      const double worth = data_.sense * solution_.dual[row] * slopes_[k];
      prices[column] -= worth;
      sizes[column] = std::max(sizes[column], std::abs(worth));
      if (slopes_[k] != 0 && !isAt(column, data_.lower) && !isAt(column, data_.upper))
        between[row].push_back({column, slopes_[k]});
    }
    for (int j = 0; j < data_.columns; ++j) {
      const double room = STATIONARY * sizes[j];
      if ((prices[j] > room && !isAt(j, data_.lower)) || (prices[j] < -room && !isAt(j, data_.upper)) ||
          std::abs(data_.sense * solution_.reducedCost[j] - prices[j]) > room)
        return false;
    }
    std::vector<std::vector<LinearTerm>> binding;
    for (int i = 0; i < data_.rows; ++i)
      if (binds_[i]) binding.push_back(std::move(between[i]));
    return areSurelyIndependent(binding, data_.columns);
  }

  // The linearised problem. Binding rows and limits are relaxed by a unit: where duals aren't unique, this
  // gives the smallest ones.
  TangentProgram program(std::optional<Kinks>& kinks) {
    TangentProgram program;
    const bool isSmooth = !kinks || !kinks->reach(-1);
    // A column that occurs only where an equation defines it needs no artificial bound, and presolve removes
    // both.
    std::vector<int> uses(data_.columns, isSmooth ? 0 : 2);
    for (size_t k = 0; k < places_.size(); ++k) {
      const auto [row, column] = places_[k];
      const bool defines =
          data_.rowType[row] == 'E' && std::abs(slopes_[k]) == 1 && !(kinks && kinks->reach(row));
      uses[column] += defines ? 1 : 2;
    }
    for (int j = 0; j < data_.columns; ++j) {
      const bool isFixed = data_.lower[j] == data_.upper[j];
      const double reach = uses[j] == 1 ? COIN_DBL_MAX : REACH;
      program.addColumn(isFixed                ? 0
                        : isAt(j, data_.lower) ? -1
                                               : -reach,
                        isFixed                ? 0
                        : isAt(j, data_.upper) ? 1
                                               : reach,
                        isSmooth ? costs_[j] : 0);
    }
    if (kinks) kinks->begin(program);
    if (!isSmooth)
      for (const auto& [column, cost] : kinks->write(-1, program)) program.addCost(column, cost);
    std::vector<std::vector<LinearTerm>> terms(data_.rows);
    for (size_t k = 0; k < places_.size(); ++k)
      terms[places_[k].row].push_back({places_[k].column, slopes_[k]});
    rowOf_.assign(data_.rows, -1);
    for (int i = 0; i < data_.rows; ++i) {
      if (!binds_[i]) continue;
      if (kinks && kinks->reach(i)) terms[i] = kinks->write(i, program);
      double size = 0;
      for (const LinearTerm& term : terms[i]) size = std::max(size, std::abs(term.coefficient));
      const char type = data_.rowType[i];
      rowOf_[i] = program.addRow(terms[i],
                                 type == 'L'   ? -COIN_DBL_MAX
                                 : type == 'G' ? -size
                                               : 0,
                                 type == 'G'   ? COIN_DBL_MAX
                                 : type == 'L' ? size
                                               : 0);
    }
    return program;
  }

  void take(const TangentProgram& program, Solution& solution) const {
    solution.dual.assign(data_.rows, 0);
    solution.reducedCost.resize(data_.columns);
    for (int i = 0; i < data_.rows; ++i)
      if (rowOf_[i] >= 0) solution.dual[i] = data_.sense * program.dual(rowOf_[i]);
    for (int j = 0; j < data_.columns; ++j) solution.reducedCost[j] = data_.sense * program.reducedCost(j);
  }

 private:
  bool isAt(int column, const std::vector<double>& bounds) const {
    const double bound = bounds[column];
    return isNear(solution_.primal[column], bound, REACHED);
  }

  const Solution& solution_;
  const ModelData data_;
  ProblemEvaluation evaluation_;
  const std::vector<Position>& places_;
  std::vector<double> costs_, slopes_;  // to be minimised; slopes: by place
  std::vector<double> sizes_;           // by row, of the numbers in it
  std::vector<bool> binds_;             // by row
  std::vector<int> rowOf_;              // in the program
};

}  // namespace

bool computeDuals(NBmodel& model, Solution& solution) {
  Tangent tangent(model, solution);
  if (!tangent.compute()) return false;
  if (tangent.hasItsDuals()) return true;
  std::optional<Kinks> kinks;
  if (model.nonlinear) kinks.emplace(model, model.data, solution.primal);
  constexpr int mostRounds = 10;
  for (int round = 0; round < mostRounds; ++round) {
    TangentProgram program = tangent.program(kinks);
    if (!program.solve()) return false;
    if (program.isOptimum()) {
      tangent.take(program, solution);
      return true;
    }
    if (!kinks || !kinks->settle(program)) return false;
  }
  return false;
}

}  // namespace karst::nimba
