#include "links/nimba/forms/big_m_form.h"

#include <utility>

#include "links/nimba/forms/big_m_rows.h"
#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/forms/extension.h"
#include "links/nimba/forms/product_form.h"
#include "links/nimba/forms/row_values.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/nonlinear/point_figures.h"
#include "links/nimba/parameters.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/relations/piecewise_linear.h"
#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {
namespace {

// Bounds that follow from rows have their rounding errors, and would make binary columns necessary that
// aren't.
double settled(double value) {
  const double shown = std::round(value * 1e6) / 1e6;
  return std::abs(value - shown) <= 1e-11 * std::max(1.0, std::abs(value)) ? shown : value;
}

class BigMWriter {
 public:
  BigMWriter(const NBmodel& model, BigMForm& form, double gap)
      : model_(model), form_(form), gap_(gap), relations_(relationsOf(model, model.data)) {}

  bool write(bool relax) {
    if (!relations_.isComplete || !findLimits()) return false;
    findFunctions();
    findSides(relax);
    ModelData& data = form_.model.data;
    const Box declared(declared_.begin(), declared_.begin() + data.columns),
        known(box_.begin(), box_.begin() + data.columns);
    BigMRows rows(data, declared, known, gap_);
    rows_ = &rows;
    values_.resize(relations_.variables());
    for (int j = 0; j < relations_.columns; ++j) values_[j] = AuxiliaryVariables::variable(j);
    try {
      for (const Relation& relation : relations_.relations)
        if (sides_[relation.result].any() && (!isProduct(relation) || isInside_[relation.result]))
          values_[relation.result] = valueOf(relation);
      rows.finish();
      writeRows();
    } catch (CannotWrite) {
      return false;
    }
    form_.hasBinaries = rows.hasBinaries;
    form_.hasJumps = rows.hasJumps;
    return true;
  }

 private:
  // The function of one value that a variable is. That value is a variable, or a sum of several.
  struct Function {
    int base;  // a variable, or behind them one of bases_; -1 = constant
    PiecewiseLinear of;
  };

  bool isProduct(const Relation& relation) const {
    return relation.kind == Relation::Product ||
           (relation.kind == Relation::Univariate &&
            relations_.functions[relation.function] == UnivariateFunction::power(2));
  }

  // What the columns have of their own, and what all rows leave to each variable.
  bool findLimits() {
    constexpr int passes = 10;
    declared_ = box_ = relations_.box;
    if (!BoundPropagator(relations_).tighten(box_, UNLIMITED, passes)) return false;
    for (Interval& values : box_) values = {settled(values.low), settled(values.high)};
    Relations alone = relations_;
    alone.rows.clear();
    return BoundPropagator(alone).tighten(declared_, UNLIMITED, 1);
  }

  void findFunctions() {
    functions_.reserve(relations_.variables());
    for (int i = 0; i < relations_.variables(); ++i) functions_.push_back({i, {1, 0}});
    for (const Relation& relation : relations_.relations) functions_[relation.result] = functionOf(relation);
    baseLimits_.resize(bases_.size());
    for (const Relation& relation : relations_.relations) {
      const Function& function = functions_[relation.result];
      if (function.base < relations_.variables() || !function.of.isStraight()) continue;
      const auto [slope, offset] = function.of.first();
      Interval& limits = baseLimits_[function.base - relations_.variables()];
      const Interval values = box_[relation.result];
      limits = common(limits, (1 / slope) * Interval{values.low - offset, values.high - offset});
    }
  }

  Function functionOf(const Relation& relation) {
    const Function own{relation.result, {1, 0}};
    const auto of = [&](int variable) -> const Function& { return functions_[variable]; };
    // The base of all these variables, if it is the same one.
    const auto baseOf = [&](std::initializer_list<int> variables) -> std::optional<int> {
      int base = -1;
      for (const int variable : variables) {
        if (of(variable).base < 0) continue;
        if (base >= 0 && base != of(variable).base) return {};
        base = of(variable).base;
      }
      return base;
    };
    switch (relation.kind) {
      case Relation::Sum:
        return sumOf(relation);
      case Relation::Sign:
        return {of(relation.first).base, PiecewiseLinear::sign(of(relation.first).of)};
      case Relation::Zero:
        return {of(relation.first).base, PiecewiseLinear::zero(of(relation.first).of)};
      case Relation::Univariate: {
        if (relations_.functions[relation.function] != UnivariateFunction::size()) return own;
        PiecewiseLinear minus(0, 0);
        minus.add(-1, of(relation.first).of);
        return {of(relation.first).base, PiecewiseLinear::largest(of(relation.first).of, minus)};
      }
      case Relation::Largest:
      case Relation::Smallest: {
        const std::optional<int> base = baseOf({relation.first, relation.second});
        if (!base) return own;
        if (relation.kind == Relation::Largest)
          return {*base, PiecewiseLinear::largest(of(relation.first).of, of(relation.second).of)};
        PiecewiseLinear result = of(relation.first).of;  // a + b - the largest
        result.add(1, of(relation.second).of);
        result.add(-1, PiecewiseLinear::largest(of(relation.first).of, of(relation.second).of));
        return {*base, result};
      }
      case Relation::Choice: {
        const std::optional<int> base = baseOf({relation.first, relation.second, relation.third});
        if (!base) return own;
        return {*base, PiecewiseLinear::choice(of(relation.first).of, of(relation.second).of,
                                               of(relation.third).of)};
      }
      default:
        return own;
    }
  }

  Function sumOf(const Relation& relation) {
    Function result{-1, {0, relation.constant}};
    bool hasOneBase = true;
    for (const LinearTerm& term : relation.terms) {
      const int base = functions_[term.column].base;
      hasOneBase &= result.base < 0 || base < 0 || base == result.base;
      if (base >= 0) result.base = base;
    }
    if (hasOneBase) {
      for (const LinearTerm& term : relation.terms)
        result.of.add(term.coefficient, functions_[term.column].of);
      return result;
    }
    // Sums that only differ by a factor are the same value.
    const double first = relation.terms[0].coefficient;
    std::vector<std::pair<int, double>> key;
    for (const LinearTerm& term : relation.terms)
      key.emplace_back(term.column, shortened(term.coefficient / first));
    const auto [place, isNew] = knownBases_.try_emplace(key, static_cast<int>(bases_.size()));
    if (isNew) bases_.push_back(relation.terms);
    const double slope = first / bases_[place->second][0].coefficient;
    return {relations_.variables() + place->second, {slope, relation.constant}};
  }

  Interval limitsOfBase(int base) const {
    return base < relations_.variables() ? box_[base] : baseLimits_[base - relations_.variables()];
  }
  std::vector<LinearTerm> termsOfBase(int base) const {
    return base < relations_.variables() ? std::vector<LinearTerm>{{base, 1}}
                                         : bases_[base - relations_.variables()];
  }

  // Nothing where the relation is better written by itself.
  std::optional<PiecewiseLinear::Course> courseOf(const Relation& relation) const {
    const Function& function = functions_[relation.result];
    if (relation.kind == Relation::Sum || function.base == relation.result) return {};
    if (function.base < 0) return function.of.courseIn({});
    // The terms of a long sum would stand in several rows.
    constexpr size_t shortSum = 2;
    if (relation.kind == Relation::Univariate && termsOfBase(function.base).size() > shortSum) return {};
    const Interval limits = limitsOfBase(function.base);
    if (!(limits.low < limits.high)) return {};
    return function.of.courseIn(limits);
  }

  // The values whose largest, or smallest, it is.
  std::vector<int> argumentsOf(const Relation& relation) const {
    std::vector<int> arguments, open{relation.second, relation.first};
    while (!open.empty()) {
      const int variable = open.back();
      open.pop_back();
      const Relation* inner = relationOf(variable);
      if (inner && inner->kind == relation.kind && functions_[variable].base == variable)
        open.insert(open.end(), {inner->second, inner->first});
      else if (std::find(arguments.begin(), arguments.end(), variable) == arguments.end())
        arguments.push_back(variable);
    }
    return arguments;
  }
  const Relation* relationOf(int variable) const {
    return variable < relations_.columns || place_[variable] < 0 ? nullptr
                                                                 : &relations_.relations[place_[variable]];
  }

  // Equations that define a column are held on one side only as long as nothing gains by the other one.
  void findSides(bool relax) {
    place_.assign(relations_.variables(), -1);
    for (size_t i = 0; i < relations_.relations.size(); ++i)
      place_[relations_.relations[i].result] = static_cast<int>(i);
    defined_.assign(relations_.rows.size(), {-1, 0});
    if (relax)
      for (int i = 0; i < model_.data.rows; ++i) defined_[i] = definedBy(relations_.rows[i]);
    held_.assign(relations_.rows.size(), Sides::both());
    for (size_t i = 0; i < held_.size(); ++i)
      if (defined_[i].column >= 0) held_[i] = {};
    for (bool changed = true; std::exchange(changed, false);) {
      passSides();
      for (size_t i = 0; i < held_.size(); ++i) {
        if (defined_[i].column < 0) continue;
        // The value that the column stands for may not go beyond its own limits either.
        const Interval rest = restOf(relations_.rows[i], defined_[i]), own = declared_[defined_[i].column];
        Sides needed = sides_[defined_[i].column];
        needed |= {own.low > rest.low, own.high < rest.high};
        needed = defined_[i].coefficient * needed;
        needed |= held_[i];
        changed |= needed.above != held_[i].above || needed.below != held_[i].below;
        held_[i] = needed;
      }
    }
    for (int i = 0; i < model_.data.rows; ++i)
      if (defined_[i].column >= 0 && !(held_[i].above && held_[i].below)) form_.relaxed.push_back(i);
  }

  // What an equation leaves to the column that it defines.
  Interval restOf(const BoundedRow& row, const LinearTerm& defined) const {
    Interval rest{row.low, row.low};
    for (const LinearTerm& term : row.terms)
      if (term.column != defined.column) rest = rest + -term.coefficient * declared_[term.column];
    return (1 / defined.coefficient) * rest;
  }

  // The column that an equation defines, if it can take all values that this may give.
  LinearTerm definedBy(const BoundedRow& row) const {
    if (row.low != row.high) return {-1, 0};
    const bool isCurved = std::any_of(row.terms.begin(), row.terms.end(), [&](const LinearTerm& term) {
      return term.column >= relations_.columns;
    });
    for (const LinearTerm& term : row.terms) {
      if (term.column >= relations_.columns || relations_.isIntegral[term.column]) continue;
      const Interval rest = restOf(row, term), own = declared_[term.column];
      if (own.low <= rest.low && own.high >= rest.high) return term;
      if (isCurved && (own.low <= rest.low || own.high >= rest.high)) return term;
    }
    return {-1, 0};
  }

  void passSides() {
    sides_.assign(relations_.variables(), {});
    isInside_.assign(relations_.variables(), false);
    for (const LinearTerm& term : relations_.objective)
      sides_[term.column] |= term.coefficient * Sides{false, true};
    for (size_t i = 0; i < relations_.rows.size(); ++i) {
      const BoundedRow& row = relations_.rows[i];
      // A row whose sum is held from above has terms that gain by being too small.
      const Sides sides{row.low > -UNLIMITED && held_[i].below, row.high < UNLIMITED && held_[i].above};
      for (const LinearTerm& term : row.terms)
        if (term.column != defined_[i].column) sides_[term.column] |= term.coefficient * sides;
    }
    for (size_t i = relations_.relations.size(); i-- > 0;)
      if (const Relation& relation = relations_.relations[i]; sides_[relation.result].any())
        passToArguments(relation);
  }

  void passToArguments(const Relation& relation) {
    const Sides sides = sides_[relation.result];
    const auto pass = [&](int variable, const Sides& wanted) {
      sides_[variable] |= wanted;
      isInside_[variable] = true;
    };
    const auto signOf = [](const Interval& values) {
      return values.low >= 0 ? 1 : values.high <= 0 ? -1 : 0;
    };
    const auto byRange = [&](const Interval& values) {
      const int sign = signOf(values);
      return sign != 0 ? sign * sides : Sides::both();
    };
    if (const std::optional<PiecewiseLinear::Course> course = courseOf(relation)) {
      const int base = functions_[relation.result].base;
      if (base < 0) return;
      bool rises = course->start.slope > 0, falls = course->start.slope < 0;
      double slope = course->start.slope;
      for (const PiecewiseLinear::Corner& corner : course->corners) {
        slope += corner.turn;
        rises |= slope > 1e-12 || corner.jump > 0;
        falls |= slope < -1e-12 || corner.jump < 0;
      }
      for (const LinearTerm& term : termsOfBase(base))
        pass(term.column, rises && falls ? Sides::both() : term.coefficient * ((falls ? -1 : 1) * sides));
      return;
    }
    switch (relation.kind) {
      case Relation::Sum:
        for (const LinearTerm& term : relation.terms) pass(term.column, term.coefficient * sides);
        return;
      case Relation::Largest:
      case Relation::Smallest:
        for (const int argument : argumentsOf(relation)) pass(argument, sides);
        return;
      case Relation::Choice: {
        const Interval truth = box_[relation.first];
        if (truth.high > 0) pass(relation.second, sides);
        if (truth.low < 1) pass(relation.third, sides);
        pass(relation.first,
             truth.isNumber() ? Sides::both() : byRange(box_[relation.second] - box_[relation.third]));
        return;
      }
      case Relation::Sign:
        return pass(relation.first, sides);
      case Relation::Product:
        pass(relation.first, byRange(box_[relation.second]));
        pass(relation.second, byRange(box_[relation.first]));
        return;
      default:
        pass(relation.first, Sides::both());
    }
  }

  LinearForm lineOf(double constant, const std::vector<LinearTerm>& terms) const {
    FormSum sum(constant);
    for (const LinearTerm& term : terms) sum.add(term.coefficient, values_[term.column]);
    return sum.result();
  }

  Interval limitsOf(int variable) const { return common(box_[variable], rows_->limitsOf(values_[variable])); }

  LinearForm valueOf(const Relation& relation) {
    const Sides sides = sides_[relation.result];
    if (const std::optional<PiecewiseLinear::Course> course = courseOf(relation))
      return valueOf(*course, functions_[relation.result].base, sides);
    const LinearForm& first = relation.first >= 0 ? values_[relation.first] : LinearForm{};
    const Interval result = box_[relation.result];
    switch (relation.kind) {
      case Relation::Sum:
        return lineOf(relation.constant, relation.terms);
      case Relation::Univariate:
        if (relations_.functions[relation.function] != UnivariateFunction::size()) throw CannotWrite{};
        return rows_->size(first, limitsOf(relation.first), sides);
      case Relation::Largest:
      case Relation::Smallest: {
        const double sign = relation.kind == Relation::Largest ? 1 : -1;
        std::vector<LinearForm> lines;
        for (const int argument : argumentsOf(relation)) lines.push_back(scaled(sign, values_[argument]));
        return scaled(sign, rows_->largest(lines, sign * sides));
      }
      case Relation::Choice: {
        if (const Interval truth = box_[relation.first]; truth.isNumber()) {
          rows_->hold(sum(first, -1, {truth.low, {}}), 'E');
          return values_[truth.low != 0 ? relation.second : relation.third];
        }
        const LinearForm &yes = values_[relation.second], &no = values_[relation.third];
        return sum(no, 1, rows_->timesSwitch(sum(yes, -1, no), first, sides));
      }
      case Relation::Sign:
        return rows_->isOver(first, limitsOf(relation.first), true, sides, result);
      case Relation::Zero: {
        const Interval limits = limitsOf(relation.first);
        const LinearForm isLeast = rows_->isOver(first, limits, true, Sides::both()),
                         isAbove = rows_->isOver(first, limits, false, Sides::both());
        rows_->hold(sum(isLeast, -1, isAbove), 'G');
        return sum(isLeast, -1, isAbove);
      }
      case Relation::Integral:
        return rows_->wholeBelow(first, result);
      case Relation::Product: {
        const LinearForm& second = values_[relation.second];
        if (rows_->isSwitch(first)) return rows_->timesSwitch(second, first, sides);
        if (rows_->isSwitch(second)) return rows_->timesSwitch(first, second, sides);
        throw CannotWrite{};
      }
      default:
        throw CannotWrite{};
    }
  }

  // What the function is at first, and what each corner adds.
  LinearForm valueOf(const PiecewiseLinear::Course& course, int base, Sides sides) {
    if (base < 0) return {course.start.offset, {}};
    const LinearForm line = lineOf(0, termsOfBase(base));
    const Interval limits = limitsOfBase(base);
    rows_->holdWithin(line, course.holds);
    FormSum value(course.start.offset);
    value.add(course.start.slope, line);
    for (const PiecewiseLinear::Corner& corner : course.corners) {
      const LinearForm beyond = sum(line, -corner.at, {1, {}});
      const Interval range{limits.low - corner.at, limits.high - corner.at};
      // A slope that changes here as well needs to know exactly.
      if (corner.jump != 0)
        value.add(corner.jump, rows_->isOver(beyond, range, corner.isBehind,
                                             corner.turn == 0 ? corner.jump * sides : Sides::both()));
      if (corner.turn != 0)
        value.add(corner.turn, rows_->positivePart(beyond, range, corner.turn * sides, corner.isBehind));
    }
    return value.result();
  }

  // A sum of variables; products among them become quadratic terms.
  LinearForm rowOf(int row, double constant, const std::vector<LinearTerm>& terms) {
    FormSum sum(constant);
    for (const LinearTerm& term : terms) {
      const Relation* relation = relationOf(term.column);
      if (relation && isProduct(*relation) && !isInside_[term.column])
        addProduct(row, term.coefficient, *relation, sum);
      else
        sum.add(term.coefficient, values_[term.column]);
    }
    return sum.result();
  }

  void addProduct(int row, double factor, const Relation& relation, FormSum& sum) {
    constexpr size_t most = 16;  // pairs
    LinearForm a = values_[relation.first],
               b = values_[relation.second < 0 ? relation.first : relation.second];
    if (a.terms.size() * b.terms.size() > most)
      for (LinearForm* side : {&a, &b}) *side = rows_->columnOf(*side);
    sum.add(factor * a.constant * b.constant);
    sum.add(factor * b.constant, {0, a.terms});
    sum.add(factor * a.constant, {0, b.terms});
    for (const LinearTerm& i : a.terms)
      for (const LinearTerm& j : b.terms)
        products_[{row, std::min(i.column, j.column), std::max(i.column, j.column)}] +=
            factor * i.coefficient * j.coefficient;
  }

  void writeRows() {
    ModelData& data = form_.model.data;
    const LinearForm cost = rowOf(-1, relations_.constant, relations_.objective);
    std::vector<LinearForm> lines;
    for (size_t i = 0; i < relations_.rows.size(); ++i)
      lines.push_back(rowOf(static_cast<int>(i), 0, relations_.rows[i].terms));
    data.cost.assign(data.columns, 0);
    for (const LinearTerm& term : cost.terms) data.cost[term.column] = data.sense * term.coefficient;
    data.constant += data.sense * cost.constant;

    data.matrix = {};
    data.matrix.start.assign(data.columns + 1, 0);
    data.rows = 0;
    data.rowType.clear();
    data.rhs.clear();
    Extension extension(data);
    for (size_t i = 0; i < lines.size(); ++i) {
      const BoundedRow& row = relations_.rows[i];
      const bool above = row.high < UNLIMITED && held_[i].above,
                 below = row.low > -UNLIMITED && held_[i].below;
      if (!above && !below)
        extension.addRow('E', 0, {});
      else
        extension.addRow(above && below ? 'E'
                         : above        ? 'L'
                                        : 'G',
                         (above ? row.high : row.low) - lines[i].constant, std::move(lines[i].terms));
    }
    for (BigMRows::Row& row : rows_->rows) {
      extension.addRow(row.type, -row.line.constant, std::move(row.line.terms));
    }
    extension.finish();
    data.quadratic.clear();
    for (const auto& [key, coefficient] : products_) {
      const auto [row, first, second] = key;
      const double inSense = row < 0 ? data.sense * coefficient : coefficient;
      if (coefficient != 0)
        data.quadratic.push_back({row, first, second, first == second ? 2 * inSense : inSense});
    }
  }

  const NBmodel& model_;
  BigMForm& form_;
  const double gap_;
  Relations relations_;
  Box declared_, box_;
  std::vector<Function> functions_;             // by variable
  std::vector<std::vector<LinearTerm>> bases_;  // sums that are the one value of some functions
  std::map<std::vector<std::pair<int, double>>, int> knownBases_;
  Box baseLimits_;
  std::vector<int> place_;           // by variable: its relation, or -1
  std::vector<LinearTerm> defined_;  // by row: the column that it defines, or -1
  std::vector<Sides> held_;          // by row
  std::vector<Sides> sides_;         // by variable
  std::vector<bool> isInside_;       // by variable: whether it is an argument of a relation
  BigMRows* rows_ = nullptr;
  std::vector<LinearForm> values_;                        // by variable
  std::map<std::tuple<int, int, int>, double> products_;  // by row and columns
};

// Whether all functions are piecewise linear, as far as their arguments are.
bool hasOnlyPieces(const Nonlinear& rows) {
  return std::ranges::all_of(rows.functions, [](const RowFunction& function) {
    return std::ranges::all_of(function.nodes, [](const ExpressionNode& node) {
      if (node.kind == ExpressionNode::User) return false;
      return node.kind != ExpressionNode::Function || isBent(node.function->scalarCode);
    });
  });
}

// A problem whose products all have a binary factor, as a linear one.
bool writeProducts(BigMForm& form) {
  ModelData& data = form.model.data;
  ModelData region = data;
  if (!narrowByFunctions(form.model, region) || !writeOutProducts(data, region)) return false;
  form.hasProducts = true;
  return true;
}

void dropText(ModelData& data) {
  data.code = {};
  data.names = {};
  data.property.clear();
  data.blocks = {};
  if (!data.start.empty()) data.start.resize(data.columns, std::nan(""));
  if (!data.priorities.empty()) data.priorities.resize(data.columns);
}

}  // namespace

std::optional<BigMForm> bigMForm(const NBmodel& model, double gap, bool relax) {
  const bool isQuadratic = !model.data.quadratic.empty();
  if (model.nonlinear ? !hasOnlyPieces(*model.nonlinear) : !isQuadratic || isConvex(model)) return {};
  BigMForm form(model);
  ModelData& data = form.model.data;
  if (model.nonlinear && !BigMWriter(model, form, gap).write(relax)) return {};
  dropText(data);
  if (!isQuadratic && !form.load(false)) return {};
  if (data.quadratic.empty() || isConvex(form.model)) return form;
  if (!writeProducts(form)) return {};
  dropText(data);
  if (!form.load(false)) return {};
  return form;
}

namespace {

// The problem that the integer columns of a solution leave open. They stand in its right-hand sides, so that
// no tolerance moves them.
ModelData continuousRest(const ModelData& problem, const std::vector<double>& values) {
  ModelData data = fixDecisions(problem, values);
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1] && data.columnType[j] != 'C'; ++k) {
      double& side = data.rhs[data.matrix.row[k]];
      const double used = data.matrix.value[k] * data.lower[j];
      side = settledSum(side - used, std::abs(side) + std::abs(used));
      data.matrix.value[k] = 0;
    }
  return data;
}

}  // namespace

bool BigMForm::takeSolution(NBmodel& given) {
  Solution& found = model.solution;
  const ModelData& data = given.data;
  const std::vector<char>& types = model.data.columnType;
  found.addedRows = model.data.rows - data.rows;
  found.addedColumns = model.data.columns - data.columns;
  found.addedIntegers = static_cast<int>(std::count(types.begin() + data.columns, types.end(), 'B'));
  if (found.errorRow >= data.rows) found.errorRow = -1;
  given.progress = model.progress;

  Incumbent best(given);
  // Whether the values are worth in the model what the solver said.
  const auto offer = [&](const std::vector<double>& values) {
    Solution point;
    point.primal.assign(values.begin(), values.begin() + data.columns);
    if (!relaxed.empty() && describePoint(given, data, point)) settleEquations(given, relaxed, point);
    best.offer(point.primal);
    return data.sense * (best.objective() - found.objective) <=
           1e-6 * std::max(1.0, std::abs(found.objective));
  };
  bool holds = found.primal.empty() && found.status == NB_STATUS_INFEASIBLE;
  const bool isUnbounded = found.status == NB_STATUS_UNBOUNDED;
  if (!found.primal.empty() && !isUnbounded && model.data.quadratic.empty() && isDiscrete(model.data))
    if (Solution exact; solveUndisturbed(model, continuousRest(model.data, found.primal), exact))
      holds = offer(exact.primal);
  if (!found.primal.empty() && !holds) holds = offer(found.primal);
  if (isUnbounded) holds = relaxed.empty() && !hasJumps;
  holds |= found.status == NB_STATUS_FEASIBLE && !best.isEmpty();

  Solution& solution = given.solution;
  solution = {};
  if (!holds) return false;
  static_cast<SolutionFigures&>(solution) = found;
  if (!best.isEmpty()) best.copyTo(solution);
  return true;
}

}  // namespace karst::nimba
