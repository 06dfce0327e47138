/*
 * Rewrites a model as linear rows over its columns and extra variables, where each extra variable
 * is tied by one simple relation to variables that came before it. The builder walks through the
 * expressions from the arguments up, keeps every intermediate result as a linear form, and creates
 * a variable when a relation needs a single one as its argument. Equal steps share their variable
 * through maps. Because relations are stored in the order of their creation, one pass over them
 * computes the extra variables from the columns. An expression that can't be written this way ends
 * the whole attempt, and the caller gets no form.
 */
#include "links/nimba/global/factorable_form.h"

#include <map>
#include <utility>

#include "links/nimba/global/box_tightening.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/rows/row_code.h"

namespace karst::nimba {
namespace {

// Products of sums are multiplied out up to this many terms: that makes the better relaxation.
constexpr size_t MOST_PRODUCTS = 16;

// Values of the parameter.
enum class Reformulation { None = 0, Low = 2, Medium = 6, High = 18 };
constexpr size_t MOST_ADDED_PRODUCTS = 100;  // for multiplied equations

// A constant and terms, by variable and without zeros.
struct LinearForm {
  double constant = 0;
  std::vector<LinearTerm> terms;

  bool isConstant() const { return terms.empty(); }
  bool isVariable() const { return constant == 0 && terms.size() == 1 && terms[0].coefficient == 1; }
};

// Returns a + factor * b by merging the two lists, so both must be sorted by column. Terms that
// cancel are dropped: 2x0 + x3 with factor -2 and x0 + x1 gives -2x1 + x3.
LinearForm sum(const LinearForm& a, double factor, const LinearForm& b) {
  // Without this, the merge would add terms of b with a coefficient of 0, and isConstant would no
  // longer recognise constants.
  if (factor == 0) return a;
  LinearForm result{a.constant + factor * b.constant, {}};
  auto i = a.terms.begin();
  auto j = b.terms.begin();
  while (i != a.terms.end() || j != b.terms.end()) {
    if (j == b.terms.end() || (i != a.terms.end() && i->column < j->column)) {
      result.terms.push_back(*i++);
    } else if (i == a.terms.end() || j->column < i->column) {
      result.terms.push_back({j->column, factor * j->coefficient});
      ++j;
    } else {
      const double coefficient = i->coefficient + factor * j->coefficient;
      if (coefficient != 0) result.terms.push_back({i->column, coefficient});
      ++i;
      ++j;
    }
  }
  return result;
}

LinearForm scaled(double factor, const LinearForm& a) {
  return factor == 0 ? LinearForm{} : sum({}, factor, a);
}

// Thrown from any depth of an expression and caught in factorableForm, which then drops the
// half-built form.
struct NotUnderstood {};

// Fills the form that it is given. Indices below form_.columns are the model's columns, and those
// from there on are the extra variables. The maps at the end of the class remember what the extra
// variables stand for, so one builder serves one form.
class FormBuilder {
 public:
  FormBuilder(const NBmodel& model, const ModelData& data, FactorableForm& form)
      : model_(model), data_(data), form_(form) {}

  void build() {
    form_.columns = data_.columns;
    for (int j = 0; j < data_.columns; ++j) {
      form_.box.push_back({isInfinite(data_.lower[j]) ? -UNLIMITED : data_.lower[j],
                           isInfinite(data_.upper[j]) ? UNLIMITED : data_.upper[j]});
      form_.whole.push_back(data_.columnType[j] != 'C');
    }
    // Going column by column leaves the terms of each row sorted by column, as sum needs them.
    std::vector<LinearForm> linear(data_.rows);
    for (int j = 0; j < data_.columns; ++j)
      for (int k = data_.matrix.start[j]; k < data_.matrix.start[j + 1]; ++k)
        if (data_.matrix.value[k] != 0)
          linear[data_.matrix.row[k]].terms.push_back({j, data_.matrix.value[k]});
    LinearForm cost;
    for (int j = 0; j < data_.columns; ++j)
      if (data_.cost[j] != 0) cost.terms.push_back({j, data_.cost[j]});

    // Row -1 is the objective. The quadratic terms are passed once, so they must be sorted by row,
    // with those of the objective first.
    size_t next = 0;
    for (int row = -1; row < data_.rows; ++row) {
      const size_t first = next;
      while (next < data_.quadratic.size() && data_.quadratic[next].row == row) ++next;
      const std::span<const QuadraticTerm> products(data_.quadratic.data() + first, next - first);
      const LinearForm whole = joined(rowForm(row, row < 0 ? cost : linear[row], products));
      if (row < 0) {
        form_.constant = data_.sense * whole.constant;
        // The cost and its constant both get the factor sense, so that they stay consistent with
        // each other.
        form_.objective = scaled(data_.sense, whole).terms;
      } else if (const double rhs = data_.rhs[row] - whole.constant; true) {
        // The constant of the expression moves to the right-hand side: with a limit of 10 and a
        // constant of 4, the terms are limited by 6.
        form_.rows.push_back({data_.rowType[row] == 'L' ? -UNLIMITED : rhs,
                              data_.rowType[row] == 'G' ? UNLIMITED : rhs, whole.terms,
                              settledBy(row, whole)});
      }
    }
    multiplyEquations();
  }

 private:
  // Finds the column whose value an equation determines once its integer variables are known, for
  // settledValue. That takes exactly one variable that isn't whole, and it must be a column of the
  // model: x + 3n = 7 with an integer n settles x. Otherwise the result is -1.
  int settledBy(int row, const LinearForm& form) const {
    int settled = -1;
    for (const LinearTerm& term : form.terms) {
      if (form_.whole[term.column]) continue;
      if (settled >= 0 || term.column >= form_.columns) return -1;
      settled = term.column;
    }
    return data_.rowType[row] == 'E' ? settled : -1;
  }

  // Reformulation-linearisation: a linear equation still holds when both sides are multiplied by a variable.
  // That ties together products which the relaxation would otherwise take one by one.
  void multiplyEquations() {
    const auto level = static_cast<Reformulation>(intParameter(model_, Parameter::GlobalReformulation));
    // Medium multiplies an equation if all the products are there already, since there is no room
    // for new ones. High may add twice as many products as there are, up to the limit.
    if (level < Reformulation::Medium) return;
    std::map<std::pair<int, int>, bool> isThere;
    std::vector<bool> isFactor(form_.columns);
    for (const Relation& relation : form_.relations) {
      const bool square = relation.kind == Relation::Bend && form_.curves[relation.curve] == Curve::power(2);
      if (relation.kind != Relation::Product && !square) continue;
      const int second = square ? relation.first : relation.second;
      // The smaller index comes first, so that x * y and y * x are one entry. A square is an entry
      // with the same index twice.
      isThere[std::minmax(relation.first, second)] = true;
      if (second < form_.columns) isFactor[relation.first] = isFactor[second] = true;
    }
    size_t room = level == Reformulation::High ? std::min(2 * isThere.size(), MOST_ADDED_PRODUCTS) : 0;
    // The products that follow belong to rows that must hold. The flag may still be set from the
    // last expression that was read.
    isOptional_ = false;
    // The count is taken before the loop, so the rows added here aren't multiplied again. The
    // equation is copied because adding rows may move the others in memory.
    for (size_t i = 0, count = form_.rows.size(); i < count; ++i) {
      const BoundedRow equation = form_.rows[i];
      if (equation.low != equation.high || equation.terms.size() < 2 ||
          std::any_of(equation.terms.begin(), equation.terms.end(),
                      [&](const LinearTerm& term) { return term.column >= form_.columns; }))
        continue;
      for (int factor = 0; factor < form_.columns; ++factor) {
        if (!isFactor[factor]) continue;
        size_t missing = 0;
        for (const LinearTerm& term : equation.terms)
          missing += !isThere.contains(std::minmax(term.column, factor));
        // At most half of the products may be new. Three terms with one new product pass, as 2 <=
        // 3, but two new ones don't, as 4 > 3.
        if (2 * missing > equation.terms.size() || missing > room) continue;
        room -= missing;
        // Everything is brought to one side: x + y = 3 times x becomes x^2 + x * y - 3x = 0.
        LinearForm sides = scaled(-equation.low, variable(factor));
        for (const LinearTerm& term : equation.terms) {
          isThere[std::minmax(term.column, factor)] = true;
          sides = sum(sides, term.coefficient, productOf(term.column, factor));
        }
        if (!sides.isConstant()) form_.rows.push_back({0, 0, sides.terms});
      }
    }
  }

  // A quadratic row may have been written as squares of sums, which say more than the products.
  LinearForm rowForm(int row, const LinearForm& linear, std::span<const QuadraticTerm> products) {
    if (model_.nonlinear)
      if (const RowFunction* function = functionOf(*model_.nonlinear, row))
        return sum(linear, 1, functionForm(*function));
    if (products.empty()) return linear;
    // The code of the rows can only be looked up by index if it has an entry for each row of the
    // model. If it doesn't, or if the code can't be read, the products below are used.
    if (data_.code.rows.size() == static_cast<size_t>(model_.data.rows)) {
      const CodeSpan& place = row < 0 ? data_.code.objective : data_.code.rows[row];
      RowFunction function;
      double constant = 0;
      std::vector<LinearTerm> alone;
      if (place.length > 0 &&
          !errorOf(readFunction({data_.code.words.data() + place.start, static_cast<size_t>(place.length)},
                                data_.code.numbers, model_.data.columns, function, constant, alone)))
        // The right-hand side already has the constant of the row as it was multiplied out.
        return sum({constant + (row < 0 ? -data_.constant : data_.rhs[row]), alone}, 1,
                   functionForm(function));
    }
    LinearForm result = linear;
    // The coefficient of a square is stored twice as large as it counts: 6 for the pair (x, x)
    // means 3x^2.
    for (const QuadraticTerm& term : products)
      result = sum(result, term.column1 == term.column2 ? term.coefficient / 2 : term.coefficient,
                   product(variable(term.column1), variable(term.column2)));
    return result;
  }

  static LinearForm variable(int index) { return {0, {{index, 1}}}; }

  LinearForm functionForm(const RowFunction& function) {
    nodes_.assign(function.nodes.size(), {});
    optional_.assign(function.nodes.size(), false);
    // Arguments stand before the nodes that use them, so going backwards passes the mark from a
    // node to all that is below it. The two values of a choice are optional, but its condition is
    // needed in any case.
    for (size_t i = function.nodes.size(); i-- > 0;) {
      const ExpressionNode& node = function.nodes[i];
      for (int k = 0; k < node.arguments; ++k)
        if (optional_[i] || (node.kind == ExpressionNode::Choice && k > 0))
          optional_[function.arguments[node.firstArgument + k].node] = true;
    }
    // Going forwards, the forms of the arguments are ready when a node needs them. The flag tells
    // the methods below whether the node at hand may lack a value.
    for (size_t i = 0; i < function.nodes.size(); ++i) {
      isOptional_ = optional_[i];
      nodes_[i] = nodeForm(function, function.nodes[i]);
    }
    LinearForm result;
    for (const LinearTerm& term : function.linear)
      result = sum(result, term.coefficient, variable(function.columns[term.column]));
    // The last node of a summand is its root, whose form stands for the whole summand.
    for (const Summand& summand : function.summands)
      result = sum(result, summand.coefficient, nodes_[summand.endNode - 1]);
    return result;
  }

  LinearForm nodeForm(const RowFunction& function, const ExpressionNode& node) {
    const Argument* arguments = function.arguments.data() + node.firstArgument;
    const auto argument = [&](int i) -> const LinearForm& { return nodes_[arguments[i].node]; };
    switch (node.kind) {
      case ExpressionNode::Number:
        return std::isfinite(node.constant) ? LinearForm{node.constant, {}} : undefined();
      case ExpressionNode::Column:
        return variable(function.columns[node.column]);
      case ExpressionNode::Sum: {
        if (!std::isfinite(node.constant)) return undefined();
        LinearForm result{node.constant, {}};
        for (int i = 0; i < node.terms; ++i) {
          const LinearTerm& term = function.terms[node.firstTerm + i];
          result = sum(result, term.coefficient, variable(function.columns[term.column]));
        }
        for (int i = 0; i < node.arguments; ++i) result = sum(result, arguments[i].coefficient, argument(i));
        return result;
      }
      case ExpressionNode::Product:
        return isSquare(function, node) ? power(argument(0), 2) : product(argument(0), argument(1));
      case ExpressionNode::Choice: {
        const LinearForm is = truth(argument(0));
        // Written as c + is * (b - c), which needs one product instead of two: it gives b when the
        // condition is 1 and c when it is 0.
        return sum(argument(2), 1, product(is, sum(argument(1), -1, argument(2))));
      }
      case ExpressionNode::User:
        throw NotUnderstood{};
      case ExpressionNode::Function:
        break;
    }
    std::vector<LinearForm> values;
    for (int i = 0; i < node.arguments; ++i) values.push_back(argument(i));
    return apply(*node.function, values);
  }

  LinearForm apply(const NumericFunction& function, const std::vector<LinearForm>& a) {
    switch (function.scalarCode) {
      case ScalarCode::NEGATE:
        return scaled(-1, a[0]);
      case ScalarCode::DIVIDE:
        return quotient(a[0], a[1]);
      case ScalarCode::SQR:
        return product(a[0], a[0]);
      case ScalarCode::SQRT:
        return power(a[0], 0.5);
      case ScalarCode::POWER:
        // The order of the cases matters. A constant exponent needs no logarithm, and a whole one
        // must be caught before the logarithm rules out negative bases: (-2)^3 is -8, but ln(-2)
        // has no value.
        if (a[1].isConstant()) return power(a[0], a[1].constant);
        if (isWholeNumber(a[1]) && mayBeNegative(a[0])) return wholePower(a[0], a[1]);
        // The whole ones among these exponents may be the solution.
        if (const Interval base = rangeOf(a[0], form_.box); base.low < 0 && base.high <= 0)
          throw NotUnderstood{};
        return bend(Curve::exponential(), product(a[1], bend(Curve::logarithm(), a[0])));
      case ScalarCode::EXP:
        return bend(Curve::exponential(), a[0]);
      case ScalarCode::LN:
        return bend(Curve::logarithm(), a[0]);
      case ScalarCode::ABS:
        return bend(Curve::size(), a[0]);
      case ScalarCode::SIN:
        return bend(Curve::sine(0), a[0]);
      case ScalarCode::COS:
        return bend(Curve::sine(M_PI_2), a[0]);
      case ScalarCode::TAN:
        return quotient(bend(Curve::sine(0), a[0]), bend(Curve::sine(M_PI_2), a[0]));
      case ScalarCode::LOGB:
        return quotient(bend(Curve::logarithm(), a[0]), bend(Curve::logarithm(), a[1]));
      case ScalarCode::FPL:
        return presentValue(a[0], a[1]);
      case ScalarCode::FPA:
        // At a rate of 0.1 over 2 periods, the present value is 1 / 1.21, about 0.826, and the
        // result is (1 - 0.826) / 0.1, about 1.736.
        return quotient(sum({1, {}}, -1, presentValue(a[0], a[1])), a[0]);
      case ScalarCode::EP_LMTD:
        return logMean(a[0], a[1]);
      case ScalarCode::EP_RLMTD:
        return power(logMean(a[0], a[1]), -1);
      case ScalarCode::SIGN:
        // The relation is 1 at 0 too, so the two cancel there: the difference is 1 above 0, 0 at 0
        // and -1 below.
        return sum(order(a[0], {}), -1, order({}, a[0]));
      case ScalarCode::MAX:
      case ScalarCode::MIN: {
        const Relation::Kind kind =
            function.scalarCode == ScalarCode::MAX ? Relation::Largest : Relation::Smallest;
        LinearForm result = a[0];
        // Arguments are taken two at a time, with each result going into the next step. A single
        // argument comes back as it is.
        for (size_t i = 1; i < a.size(); ++i) result = add({kind, 0, variableOf(result), variableOf(a[i])});
        return result;
      }
      case ScalarCode::FLOOR:
        // This one cuts towards 0, so -2.5 becomes -2, whereas the next case rounds down and gives
        // -3.
        return signedSteps(a[0], [&](const LinearForm& size) { return wholeOf(size); });
      case ScalarCode::INT:
        return wholeOf(a[0]);
      case ScalarCode::EP_ROUND:
        // Halves go away from 0, because signedSteps works on the size of the number: -2.5 becomes
        // -floor(2.5 + 0.5) = -3.
        return rounded(a, [&](const LinearForm& size) { return wholeOf(sum({0.5, {}}, 1, size)); });
      case ScalarCode::EP_ROUNDUP:
        // The negative of the floor of -size is the next integer up, so 2.1 becomes 3 and -2.1
        // becomes -3.
        return rounded(a, [&](const LinearForm& size) { return scaled(-1, wholeOf(scaled(-1, size))); });
      case ScalarCode::EP_ROUNDDOWN:
        return rounded(a, [&](const LinearForm& size) { return wholeOf(size); });
      case ScalarCode::MOD:
        // The quotient is rounded down, so the result takes the sign of the divisor: -7 and 3 give
        // -7 - 3 * (-3) = 2.
        return sum(a[0], -1, product(a[1], wholeOf(quotient(a[0], a[1]))));
      case ScalarCode::WRAP:
        // Shifting by 1 makes the values run from 1 to the divisor for integers: 6 and 3 give 6 -
        // 3 * floor(5 / 3) = 3, not 0.
        return sum(a[0], -1, product(a[1], wholeOf(quotient(sum(a[0], -1, {1, {}}), a[1]))));
      case ScalarCode::ATAN2:
        return angle(a[0], a[1]);
      case ScalarCode::EQUAL:
        return equality(a[0], a[1]);
      case ScalarCode::NOTEQUAL:
        return sum({1, {}}, -1, equality(a[0], a[1]));
      case ScalarCode::GTOREQ:
      case ScalarCode::GTHAN:
        return order(a[0], a[1]);
      case ScalarCode::LTOREQ:
      case ScalarCode::LTHAN:
        return order(a[1], a[0]);
      case ScalarCode::NOT:
        return sum({1, {}}, -1, truth(a[0]));
      case ScalarCode::AND:
        // For values that are 0 or 1, the smaller one is 1 only if both are, and the larger one
        // below is 1 if either is.
        return add({Relation::Smallest, 0, variableOf(truth(a[0])), variableOf(truth(a[1]))});
      case ScalarCode::OR:
        return add({Relation::Largest, 0, variableOf(truth(a[0])), variableOf(truth(a[1]))});
      default:
        break;
    }
    // Functions without a case above are still possible if at most one argument varies. Then they
    // are a curve in that argument, with the others held constant; without a varying argument they
    // are simply computed.
    int place = -1;
    std::vector<double> constants;
    for (size_t i = 0; i < a.size(); ++i) {
      constants.push_back(a[i].constant);
      if (a[i].isConstant()) continue;
      if (place >= 0) throw NotUnderstood{};
      place = static_cast<int>(i);
    }
    if (place < 0) {
      const NumericResult result = function.value(constants.data(), static_cast<int>(constants.size()));
      return result.ok() ? LinearForm{result.value, {}} : undefined();
    }
    const std::optional<Curve> curve = Curve::ofTable(function, constants, place);
    if (!curve) throw NotUnderstood{};
    return bend(*curve, a[place]);
  }

  // Of 1 after so many periods at this rate.
  LinearForm presentValue(const LinearForm& rate, const LinearForm& periods) {
    const LinearForm growth = bend(Curve::logarithm(), sum({1, {}}, 1, rate));
    return bend(Curve::exponential(), scaled(-1, product(periods, growth)));
  }

  // ---- Functions with jumps

  LinearForm wholeOf(const LinearForm& a) {
    // A form that is certain to be an integer needs no relation, which saves an integer variable.
    if (a.isConstant()) return {std::floor(a.constant), {}};
    return isWholeNumber(a) ? a : add({Relation::Whole, 0, variableOf(a)});
  }

  // steps(x), and -steps(-x) below 0.
  template <class Steps>
  LinearForm signedSteps(const LinearForm& a, Steps steps) {
    const Interval range = rangeOf(a, form_.box);
    if (range.low >= 0) return steps(a);
    const LinearForm minus = scaled(-1, a);
    if (range.high <= 0) return scaled(-1, steps(minus));
    const int zero = variableOf({});
    // If the sign is open, both sides are computed from max(x, 0) and max(-x, 0). One of them is 0
    // and adds nothing, since the steps used here map 0 to 0.
    const auto above = [&](const LinearForm& x) { return add({Relation::Largest, 0, variableOf(x), zero}); };
    return sum(steps(above(a)), -1, steps(above(minus)));
  }

  // The second argument is the number of digits, cut to an integer, and must be constant. With -1
  // digits the unit is 0.1: 27 becomes 2.7, is rounded to 3 and comes back as 30.
  template <class Steps>
  LinearForm rounded(const std::vector<LinearForm>& a, Steps steps) {
    if (!a[1].isConstant()) throw NotUnderstood{};
    const double unit = std::pow(10, std::trunc(a[1].constant));
    return scaled(1 / unit, signedSteps(scaled(unit, a[0]), steps));
  }

  // Of the point (x, y), between -pi and pi: twice the one between the x axis and the point moved by its own
  // size. Where the angle jumps, that point is gone.
  LinearForm angle(const LinearForm& x, const LinearForm& y) {
    const Interval rangeX = rangeOf(x, form_.box), rangeY = rangeOf(y, form_.box);
    // The angle jumps between pi and -pi on the negative x axis, so a box that may touch it there
    // is given up.
    if (rangeX.low < 0 && rangeY.holds(0)) throw NotUnderstood{};
    const Curve arc = *Curve::ofTable(*findByScalarCode(ScalarCode::ATAN), {0}, 0);
    if (rangeX.low > 0) return bend(arc, quotient(y, x));
    const LinearForm size = power(sum(product(x, x), 1, product(y, y)), 0.5);
    // For the point (0, 1) the size is 1, and 2 * arctan(1 / (1 + 0)) is pi / 2.
    return scaled(2, bend(arc, quotient(y, sum(size, 1, x))));
  }

  // ---- Steps that get a variable of their own

  LinearForm logMean(const LinearForm& a, const LinearForm& b) {
    return add({Relation::LogMean, 0, variableOf(a), variableOf(b)});
  }

  // What a relation gives for twice the same variable. The rows of its relaxation would name that twice.
  LinearForm ofEquals(const Relation& relation) {
    if (relation.kind == Relation::Quotient) return {1, {}};
    // The logarithmic mean of x and x is x, but that would lose its demand on the sign of x. The
    // row keeps it, except where the value may not be needed.
    if (relation.kind == Relation::LogMean && !isOptional_)
      form_.rows.push_back({0, UNLIMITED, {{relation.first, 1}}});
    return variable(relation.first);
  }

  // The box and the list of integer variables grow together, and the new index is their last
  // place.
  int addVariable(bool whole, Interval values) {
    form_.box.push_back(values);
    form_.whole.push_back(whole);
    return form_.variables() - 1;
  }

  // The variable of a relation's result; equal relations share it.
  LinearForm add(Relation relation) {
    if (relation.first == relation.second) return ofEquals(relation);
    relation.optional = isOptional_;
    // The optional mark is part of the key. An optional result may be replaced by 0 when it has no
    // value, so a step that must have one can't share it.
    const auto key =
        std::tuple(relation.kind, relation.first, relation.second, relation.curve, relation.optional);
    if (const auto known = known_.find(key); known != known_.end()) return variable(known->second);
    const bool isTruth = relation.kind == Relation::Sign || relation.kind == Relation::Zero;
    relation.result =
        addVariable(isTruth || relation.kind == Relation::Whole, isTruth ? Interval{0, 1} : Interval{});
    known_[key] = relation.result;
    form_.relations.push_back(std::move(relation));
    return variable(form_.variables() - 1);
  }

  // Functions of the same variable that stand in one sum and bend in different ways become one function: that
  // knows its valleys, where its parts only know their own.
  LinearForm joined(const LinearForm& form) {
    std::map<int, std::vector<LinearTerm>> groups;  // by variable
    for (const LinearTerm& term : form.terms)
      if (const auto found = bends_.find(term.column); found != bends_.end())
        groups[found->second.variable].push_back(term);
    LinearForm result = form;
    for (const auto& [variable, terms] : groups) {
      if (terms.size() < 2) continue;
      std::vector<Curve::Part> parts;
      bool mayRise = false, mayFall = false;  // the slope
      const Interval x = form_.box[variable];
      for (const LinearTerm& term : terms) {
        const PlainBend& bend = bends_.at(term.column);
        parts.push_back({term.coefficient, form_.curves[bend.curve], bend.scale, bend.shift});
        const Interval argument = bend.scale * x;
        // A negative coefficient turns the curvature round, and an unknown curvature counts as
        // both directions. The scale enters squared and so can't change the sign.
        const auto curvature =
            parts.back().curve.curvature({argument.low + bend.shift, argument.high + bend.shift});
        mayRise |= !curvature || (term.coefficient > 0 ? curvature->high > 0 : curvature->low < 0);
        mayFall |= !curvature || (term.coefficient > 0 ? curvature->low < 0 : curvature->high > 0);
      }
      // If all parts bend the same way, their separate envelopes already add up well, and no
      // further variable is spent.
      if (!mayRise || !mayFall) continue;
      LinearForm part{0, terms};
      double line = 0;
      for (const LinearTerm& term : form.terms)
        if (term.column == variable) line = term.coefficient;
      if (line != 0) part = sum(part, 1, {0, {{variable, line}}});
      const std::optional<Curve> curve = Curve::sum(std::move(parts), line, x);
      if (!curve) continue;
      form_.curves.push_back(*curve);
      // The joined curve belongs to a sum that must have a value, but the flag may still be set
      // from an earlier node when build gets here.
      isOptional_ = false;
      const LinearForm whole =
          add({Relation::Bend, 0, variable, -1, static_cast<int>(form_.curves.size()) - 1});
      // The parts stay in the form and are tied to the joined curve by an equation, so the rows of
      // both apply.
      form_.rows.push_back({0, 0, sum(part, -1, whole).terms});
      result = sum(sum(result, -1, part), 1, whole);
    }
    return result;
  }

  // Gives the index of a variable that equals the form. A plain variable is returned as it is;
  // otherwise a Sum relation defines a new one. As this happens before the caller adds its own
  // relation, arguments are always defined first.
  int variableOf(const LinearForm& given) {
    if (given.isVariable()) return given.terms[0].column;
    const LinearForm form = isOptional_ ? given : joined(given);
    if (form.isVariable()) return form.terms[0].column;
    // The constant is entered under -1, which no column has: 2x0 + 3 has the key (-1, 3), (0, 2).
    // Sums with the same constant and terms share a variable.
    std::vector<std::pair<int, double>> key{{-1, form.constant}};
    for (const LinearTerm& term : form.terms) key.push_back({term.column, term.coefficient});
    const auto [place, isNew] = sums_.try_emplace(key, form_.variables());
    if (isNew) {
      const int result = addVariable(false, {});
      form_.relations.push_back({Relation::Sum, result, -1, -1, -1, form.constant, form.terms});
    }
    return place->second;
  }

  // Constants without a value: no solution can need them.
  LinearForm undefined() {
    // A row without terms that must equal 1 can't be met, which makes the model infeasible. Where
    // the value is optional, an unrestricted variable takes its place instead, so that the other
    // branch remains possible.
    if (!isOptional_) form_.rows.push_back({1, 1, {}});
    return isOptional_ ? variable(addVariable(false, {})) : LinearForm{};
  }

  LinearForm bend(const Curve& curve, const LinearForm& argument) {
    if (argument.isConstant()) {
      const double value = curve.value(argument.constant);
      return std::isfinite(value) ? LinearForm{value, {}} : undefined();
    }
    const auto found = std::find(form_.curves.begin(), form_.curves.end(), curve);
    // The index stays valid although variableOf may add curves when it joins a sum, since new
    // curves go to the end.
    const int index = static_cast<int>(found - form_.curves.begin());
    if (found == form_.curves.end()) form_.curves.push_back(curve);
    const int first = variableOf(argument);
    const LinearForm result = add({Relation::Bend, 0, first, -1, index});
    // Remembers the curve in terms of the original variable if there is just one: exp(2x + 3) is
    // noted as a curve over x with scale 2 and shift 3. So joined can combine it with other
    // functions of x. Optional results are left out because a joined curve must have a value.
    if (!isOptional_)
      bends_[result.terms[0].column] =
          argument.terms.size() == 1
              ? PlainBend{argument.terms[0].column, index, argument.terms[0].coefficient, argument.constant}
              : PlainBend{first, index};
    return result;
  }

  LinearForm power(const LinearForm& base, double exponent) {
    if (exponent == 0) return {1, {}};
    if (exponent == 1) return base;
    if (exponent == 2) return product(base, base);
    // A positive factor is taken out of the power, so that multiples of a variable share one
    // curve: (4x)^0.5 is 2 * x^0.5. With a negative factor, its own power might have no value.
    if (base.constant == 0 && base.terms.size() == 1 && base.terms[0].coefficient > 0)
      return scaled(std::pow(base.terms[0].coefficient, exponent), powerOf(base.terms[0].column, exponent));
    return bend(Curve::power(exponent), base);
  }

  // ---- Powers with an exponent that varies. The logarithm serves those of positive numbers; negative ones
  // have a value where the exponent is whole.

  bool isWholeNumber(const LinearForm& a) const {
    return isWhole(a.constant) && std::all_of(a.terms.begin(), a.terms.end(), [&](const LinearTerm& term) {
             return isWhole(term.coefficient) && form_.whole[term.column];
           });
  }

  // Adds up the ranges of the terms as if they were independent, so the result may be too wide but
  // not too narrow.
  static Interval rangeOf(const LinearForm& a, const Box& box) {
    Interval range{a.constant, a.constant};
    for (const LinearTerm& term : a.terms) range = range + term.coefficient * box[term.column];
    return range;
  }

  bool mayBeNegative(const LinearForm& a) const {
    if (rangeOf(a, form_.box).low >= 0) return false;
    // The tightening works on a copy, with the relations that exist so far. The form's own box
    // stays as it is.
    Box box = form_.box;  // where the ranges of functions aren't known yet
    constexpr int passes = 5;
    return BoxTightener(form_).tighten(box, UNLIMITED, passes) && rangeOf(a, box).low < 0;
  }

  // The sum over all exponents, of which one is the right one.
  LinearForm wholePower(const LinearForm& base, const LinearForm& exponent) {
    constexpr double mostExponents = 30;
    const Interval exponents = rangeOf(exponent, form_.box);
    // The comparison is negated so that a range without a finite width fails too.
    if (!(exponents.high - exponents.low < mostExponents)) throw NotUnderstood{};
    LinearForm result, choices;
    for (double one = std::ceil(exponents.low); one <= exponents.high; ++one) {
      const LinearForm isIt = equality(exponent, {one, {}});
      choices = sum(choices, 1, isIt);
      // Powers that aren't chosen need no value: with a base of 0, an exponent of -1 has none, but
      // 2 does.
      const bool wasOptional = std::exchange(isOptional_, true);
      const LinearForm value = power(base, one);
      isOptional_ = wasOptional;
      result = sum(result, 1, product(isIt, value));
    }
    // Exactly one of the conditions must hold. That also keeps the exponent on integers within its
    // range.
    form_.rows.push_back({1 - choices.constant, 1 - choices.constant, choices.terms});
    return result;
  }

  // Powers of powers are one power, as long as that leaves the domain as it is.
  LinearForm powerOf(int base, double exponent) {
    // (x^2)^3 becomes x^6. Both exponents must be positive integers: (x^2)^0.5 is the size of x
    // rather than x, and (x^0.5)^2 has no value below 0 whereas x has.
    if (const auto known = powers_.find(base); known != powers_.end() && isWhole(exponent) && exponent > 0)
      return powerOf(known->second.first, known->second.second * exponent);
    const LinearForm result = bend(Curve::power(exponent), variable(base));
    if (isWhole(exponent) && exponent > 0) powers_[result.terms[0].column] = {base, exponent};
    return result;
  }

  LinearForm product(const LinearForm& a, const LinearForm& b) {
    if (a.isConstant()) return scaled(a.constant, b);
    if (b.isConstant()) return scaled(b.constant, a);
    const bool same =
        a.terms.size() == b.terms.size() && sum(a, -1, b).isConstant() && a.constant == b.constant;
    // The square of a sum stays whole, as its curve knows that it can't be below 0. Multiplied
    // out, (x - y)^2 would have the product x * y, whose envelope doesn't know that.
    if (same && a.terms.size() > 1) return bend(Curve::power(2), a);
    // Two sums of 4 terms give 16 products and are multiplied out; 4 and 5 terms give 20, so each
    // sum gets a variable and there is one product.
    if (a.terms.size() * b.terms.size() > MOST_PRODUCTS || isChosenFunction(a, b) || isChosenFunction(b, a))
      return productOf(variableOf(a), variableOf(b));
    LinearForm result{a.constant * b.constant, {}};
    // The constants are left out of the copies because their product is already in the result: (x
    // + 2) * (y + 3) is 6 + 2y + 3x + x * y.
    result = sum(result, a.constant, {0, b.terms});
    result = sum(result, b.constant, {0, a.terms});
    for (const LinearTerm& i : a.terms)
      for (const LinearTerm& j : b.terms)
        result = sum(result, i.coefficient * j.coefficient, productOf(i.column, j.column));
    return result;
  }

  // Whether a decision turns a whole function on and off. Its range says more than those of its parts: a
  // square distance isn't below 0, but it has parts that are.
  bool isChosenFunction(const LinearForm& choice, const LinearForm& function) const {
    // Constants must have been dealt with before the call, since the choice is expected to have a
    // term.
    if (choice.terms.size() > 1 || function.terms.size() < 2) return false;
    const int decision = choice.terms[0].column;
    return form_.whole[decision] && form_.box[decision].low >= 0 && form_.box[decision].high <= 1 &&
           std::any_of(function.terms.begin(), function.terms.end(),
                       [&](const LinearTerm& term) { return term.column >= form_.columns; });
  }

  // Brings products to a common shape before it creates a relation, so that the same product
  // reached in different ways gets the same variable. It calls itself through product when a
  // factor joins its like.
  LinearForm productOf(int a, int b) {
    // x * x^2 is a power of x.
    const auto baseOf = [&](int index) {
      const auto known = powers_.find(index);
      return known == powers_.end() ? std::pair(index, 1.0) : known->second;
    };
    const auto [baseA, exponentA] = baseOf(a);
    const auto [baseB, exponentB] = baseOf(b);
    if (baseA == baseB) return powerOf(baseA, exponentA + exponentB);
    // A factor that is there already joins its like: (x * y) * x is x^2 * y.
    for (const auto& [whole, part] : {std::pair(a, b), std::pair(b, a)})
      if (const auto known = products_.find(whole); known != products_.end()) {
        const auto [first, second] = known->second;
        const int base = baseOf(part).first;
        if (baseOf(first).first == base) return product(productOf(first, part), variable(second));
        if (baseOf(second).first == base) return product(productOf(second, part), variable(first));
      }
    // The order of the indices is fixed, so that x * y and y * x find the same relation.
    const LinearForm result = add({Relation::Product, 0, std::min(a, b), std::max(a, b)});
    products_[result.terms[0].column] = {a, b};
    return result;
  }

  LinearForm quotient(const LinearForm& a, const LinearForm& b) {
    if (b.isConstant()) {
      if (b.constant == 0) return undefined();
      return scaled(1 / b.constant, a);
    }
    double divisor = 1;
    int below;
    // The factor of a single variable is taken out of the divisor, so 6x / (2y) uses the relation
    // x / y and scales it by 6 and then by 1 / 2.
    if (b.constant == 0 && b.terms.size() == 1) {
      divisor = b.terms[0].coefficient;
      below = b.terms[0].column;
    } else {
      below = variableOf(b);
    }
    LinearForm result;
    // A constant over a variable is a curve in one variable, which can be enclosed more tightly
    // than a quotient of two.
    if (a.isConstant())
      result = scaled(a.constant, bend(Curve::power(-1), variable(below)));
    else if (a.constant != 0 || a.terms.size() > 1)
      result = add({Relation::Quotient, 0, variableOf(a), below});
    else
      result = a.terms[0].column == below
                   ? LinearForm{a.terms[0].coefficient, {}}
                   : scaled(a.terms[0].coefficient, add({Relation::Quotient, 0, a.terms[0].column, below}));
    return scaled(1 / divisor, result);
  }

  // ---- Conditions, 1 or 0

  LinearForm order(const LinearForm& above, const LinearForm& below) {
    return add({Relation::Sign, 0, variableOf(sum(above, -1, below))});
  }
  LinearForm equality(const LinearForm& a, const LinearForm& b) {
    return add({Relation::Zero, 0, variableOf(sum(a, -1, b))});
  }
  // Turns a number into 1 if it isn't 0, and into 0 otherwise. Forms that already are 0 or 1 come
  // back as they are, which avoids further integer variables.
  LinearForm truth(const LinearForm& a) {
    const auto isTruth = [&](int index) {
      return form_.whole[index] && form_.box[index].low >= 0 && form_.box[index].high <= 1;
    };
    if (a.isConstant()) return {a.constant != 0 ? 1.0 : 0.0, {}};
    // Both x and 1 - x have the values 0 and 1 if x does, so the negation of a condition passes
    // too.
    if (a.terms.size() == 1 && isTruth(a.terms[0].column) &&
        ((a.constant == 0 && a.terms[0].coefficient == 1) ||
         (a.constant == 1 && a.terms[0].coefficient == -1)))
      return a;
    // The results of AND and OR aren't marked as integers, so isTruth doesn't recognise them. They
    // are found by the relation that defines them, whose arguments must both be conditions.
    if (a.isVariable())
      for (const Relation& relation : form_.relations)
        if (relation.result == a.terms[0].column &&
            (relation.kind == Relation::Largest || relation.kind == Relation::Smallest) &&
            isTruth(relation.first) && isTruth(relation.second))
          return a;
    return sum({1, {}}, -1, equality(a, {}));
  }

  // The result of a curve over scale * variable + shift.
  struct PlainBend {
    int variable, curve;
    double scale = 1, shift = 0;
  };

  const NBmodel& model_;
  const ModelData& data_;
  FactorableForm& form_;
  std::vector<LinearForm> nodes_;  // of the function at hand
  std::vector<bool> optional_;
  // Whether the step at hand lies in a branch that may not be chosen. Then a missing value doesn't
  // make the model infeasible.
  bool isOptional_ = false;
  std::map<std::tuple<Relation::Kind, int, int, int, bool>, int> known_;
  std::map<std::vector<std::pair<int, double>>, int> sums_;
  // Holds positive whole exponents only, which lets powerOf and productOf multiply and add them
  // without a look at the domain.
  std::map<int, std::pair<int, double>> powers_;  // by result: base and exponent
  std::map<int, std::pair<int, int>> products_;
  std::map<int, PlainBend> bends_;  // by result
};

}  // namespace

std::optional<FactorableForm> factorableForm(const NBmodel& model, const ModelData& data) {
  FactorableForm form;
  try {
    FormBuilder(model, data, form).build();
  } catch (NotUnderstood) {
    return {};
  }
  return form;
}

// Solves an equation for its settled variable: 2x + 3n = 7 with n = 1 gives (7 - 3) / 2 = 2. The
// row must have such a variable, and the old value of that variable isn't read.
double settledValue(const BoundedRow& row, const std::vector<double>& values) {
  double rest = row.low, factor = 1;
  for (const LinearTerm& term : row.terms)
    if (term.column == row.settled)
      factor = term.coefficient;
    else
      rest -= term.coefficient * values[term.column];
  return rest / factor;
}

// Gives NaN where the mean, or the slopes if they are asked for, can't be computed; callers test
// for that. The slopes must have room for two numbers.
double logarithmicMean(double a, double b, double* slopes) {
  const NumericFunction& function = *findByScalarCode(ScalarCode::EP_LMTD);
  const double arguments[] = {a, b};
  const NumericResult mean = function.value(arguments, 2);
  const bool isDefined = mean.ok() && (!slopes || differentiate(function, arguments, 2, slopes, nullptr));
  return isDefined ? mean.value : std::nan("");
}

// Computes the extra variables from the model's columns at the front of the values. One pass is
// enough because relations stand after those that define their arguments. On false, the values are
// only filled in up to the relation that failed.
bool completeValues(const FactorableForm& form, std::vector<double>& values) {
  values.resize(form.variables());
  for (const Relation& relation : form.relations) {
    // Relations without a first or second argument have a negative index there, which must not be
    // used to read the values.
    const double first = relation.first < 0 ? 0 : values[relation.first],
                 second = relation.second < 0 ? 0 : values[relation.second];
    double& result = values[relation.result];
    switch (relation.kind) {
      case Relation::Sum:
        result = relation.constant;
        for (const LinearTerm& term : relation.terms) result += term.coefficient * values[term.column];
        break;
      case Relation::Bend:
        result = form.curves[relation.curve].value(first);
        break;
      case Relation::Product:
        result = first * second;
        break;
      case Relation::Quotient:
        result = first / second;
        break;
      case Relation::LogMean:
        result = logarithmicMean(first, second);
        break;
      case Relation::Largest:
        result = std::max(first, second);
        break;
      case Relation::Smallest:
        result = std::min(first, second);
        break;
      case Relation::Whole:
        result = wholeBelow(first);
        break;
      case Relation::Sign:
        result = first >= 0;
        break;
      case Relation::Zero:
        result = first == 0;
        break;
    }
    if (!std::isfinite(result)) {
      // A missing value in a branch that isn't chosen becomes 0. Left as NaN, it would spoil the
      // product with the condition, as 0 * NaN is NaN.
      if (!relation.optional) return false;
      result = 0;
    }
  }
  return true;
}

}  // namespace karst::nimba
