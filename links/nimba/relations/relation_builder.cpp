/*
 * Turns the objective and rows of a model into linear rows over its columns and auxiliary
 * variables, with relations for the operations that aren't linear. The nodes of a function are
 * read in order, arguments first, and each gets a linear form made from those of its arguments.
 * Where an operation needs a relation, its arguments become variables, and maps kept for all rows
 * find results that exist already. A flag set for each node marks what belongs to a branch of a
 * choice. An operation that can't be expressed is thrown, which ends either that node or the whole
 * attempt.
 */
#include <algorithm>
#include <cassert>
#include <cmath>
#include <functional>
#include <map>
#include <tuple>
#include <utility>

#include "fast_paths/fast_paths.h"
#include "links/nimba/parameters.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/relations/linear_form.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/rows/row_code.h"
#include "links/nimba/rows/row_reader.h"

namespace karst::nimba {
namespace {

// Values of the parameter.
enum class Reformulation { None = 0, Low = 2, Medium = 6, High = 18 };
constexpr size_t MOST_ADDED_PRODUCTS = 100;  // for multiplied equations
// Products of sums are multiplied out up to this many terms, which gives a tighter relaxation.
constexpr size_t MOST_PRODUCTS = 16;

// Thrown for functions that can't be written as relations.
struct NotUnderstood {};

// Writes functions as linear forms: an operation that isn't linear gets an auxiliary variable in the
// factorable reformulation, and equal ones share it.
//
// Either as written, or as the relaxation of the global search needs it: products of sums are multiplied out,
// and functions of one variable in a sum become one.
class RelationBuilder {
  using Steps = std::function<LinearForm(const LinearForm&)>;

 public:
  RelationBuilder(const NBmodel& model, const ModelData& data, Relations& form, bool isAsWritten,
                  Origins origins = Origins::None)
      : model_(model), data_(data), form_(form), isAsWritten_(isAsWritten), origins_(origins) {
    // The model's columns keep their indices and auxiliary variables come behind them, so
    // comparing an index with form_.columns tells the two apart.
    form_.columns = data_.columns;
    form_.box = columnBounds(data_);
    for (const char type : data_.columnType) form_.isIntegral.push_back(type != 'C');
  }

  void build() {
    const std::vector<std::vector<LinearTerm>> linear = termsByRow(data_);
    LinearForm cost;
    for (int j = 0; j < data_.columns; ++j)
      if (data_.cost[j] != 0) cost.terms.push_back({j, data_.cost[j]});

    form_.rows.resize(data_.rows);  // what functions need besides comes behind them
    size_t next = 0;
    // Row -1 is the objective. The quadratic terms are passed through once for all rows, so they
    // must be sorted by row, those of the objective first: `next` would never get past a term out
    // of order.
    for (int row = -1; row < data_.rows; ++row) {
      const size_t first = next;
      while (next < data_.quadratic.size() && data_.quadratic[next].row == row) ++next;
      const std::span<const QuadraticTerm> products(data_.quadratic.data() + first, next - first);
      const LinearForm whole = joined(rowForm(row, row < 0 ? cost : LinearForm{0, linear[row]}, products));
      if (row < 0) {
        form_.constant = data_.sense * whole.constant;
        form_.objective = scaled(data_.sense, whole).terms;
      } else if (const double rhs = data_.rhs[row] - whole.constant; true) {
        // The constant of the form moves to the other side: x + 3 <= 5 becomes x <= 2.
        form_.rows[row] = {data_.rowType[row] == 'L' ? -UNLIMITED : rhs,
                           data_.rowType[row] == 'G' ? UNLIMITED : rhs, whole.terms, settledBy(row, whole)};
      }
    }
    if (!isAsWritten_) multiplyEquations();
  }

  // Gives one unlimited row for each summand, in the order of the functions and of the summands in
  // them. The last node of a summand holds its value, as arguments come before what uses them.
  void buildSummands() {
    for (const RowFunction& function : model_.nonlinear->functions) {
      readNodes(function);
      for (const Summand& summand : function.summands)
        form_.rows.push_back(
            {-UNLIMITED, UNLIMITED, scaled(summand.coefficient, nodes_[summand.endNode - 1]).terms});
    }
  }

 private:
  // The one continuous column of an equation whose other columns are integers, since its value
  // follows from theirs: y in y - 2i - 3j = 0. The result is -1 if there is no such column or a
  // second one, if an auxiliary variable occurs, or if the row is an inequality.
  int settledBy(int row, const LinearForm& form) const {
    int settled = -1;
    for (const LinearTerm& term : form.terms) {
      if (term.column >= form_.columns) return -1;  // a function's value has its own rounding errors
      if (form_.isIntegral[term.column]) continue;
      if (settled >= 0) return -1;
      settled = term.column;
    }
    return data_.rowType[row] == 'E' ? settled : -1;
  }

  // Reformulation-linearisation technique: a linear equation still holds when both sides are multiplied by a
  // variable. That links products which the relaxation would otherwise bound one by one.
  void multiplyEquations() {
    const auto level = static_cast<Reformulation>(intParameter(model_, Parameter::GlobalReformulation));
    if (level < Reformulation::Medium || !enabled(FastPath::ReformulationLinearisation)) return;
    std::map<std::pair<int, int>, bool> isThere;
    std::vector<bool> isFactor(form_.columns);
    for (const Relation& relation : form_.relations) {
      const bool square = relation.kind == Relation::Univariate &&
                          form_.functions[relation.function] == UnivariateFunction::power(2);
      if (relation.kind != Relation::Product && !square) continue;
      const int second = square ? relation.first : relation.second;
      isThere[std::minmax(relation.first, second)] = true;
      // The smaller index comes first in a product, so if the second factor is a column of the
      // model, the first is one too.
      if (second < form_.columns) isFactor[relation.first] = isFactor[second] = true;
    }
    // The highest level may add products, up to twice the number of pairs there are: 20 for 10
    // pairs. At the medium level the room is 0, so an equation is multiplied only by factors for
    // which all products exist.
    size_t room = level == Reformulation::High ? std::min(2 * isThere.size(), MOST_ADDED_PRODUCTS) : 0;
    // The multiplied equations hold whatever branch is chosen, so their products mustn't be
    // optional. The flag may still be that of the node read last.
    isOptional_ = false;
    // The rows grow in this loop. So the equation is copied, as a reference to it could be left
    // dangling, and the count is taken beforehand, so that new equations aren't multiplied again.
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
        // x + y + z = 4 times x needs x^2, x * y and x * z. If one is missing, 2 <= 3 lets it pass
        // as long as there is room; if two are, 4 > 3 stops it.
        if (2 * missing > equation.terms.size() || missing > room) continue;
        room -= missing;
        // Everything goes to one side: x + 2y = 4 times x becomes x^2 + 2 * x * y - 4x = 0.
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
    if (data_.code.rows.size() == static_cast<size_t>(model_.data.rows)) {
      const CodeSpan& place = row < 0 ? data_.code.objective : data_.code.rows[row];
      RowReader reader(data_.code.numbers, model_.data.columns);
      // Code that is empty or can't be read leaves the row to the products below. The right-hand
      // side is added here because `build` subtracts the constant of the form from it: it cancels,
      // and the constants of the row as written remain, negated.
      if (place.length > 0 && !errorOf(reader.readFunction(data_.code.at(place))))
        // The right-hand side already has the constant of the row as it was multiplied out.
        return sum({reader.constant + (row < 0 ? -data_.constant : data_.rhs[row]), reader.linear}, 1,
                   functionForm(reader.function));
    }
    LongSum sum{linear.constant, linear.terms};
    // The coefficient of a square counts half: 4 for x and x gives 2x^2, while 4 for x and y gives
    // 4 * x * y.
    for (const QuadraticTerm& term : products)
      sum.add(term.column1 == term.column2 ? term.coefficient / 2 : term.coefficient,
              product(variable(term.column1), variable(term.column2)));
    return sum.total();
  }

  void readNodes(const RowFunction& function) {
    nodes_.assign(function.nodes.size(), {});
    optional_.assign(function.nodes.size(), false);
    // Goes backwards, so that a node's own mark is final before it is handed to its arguments,
    // which come earlier. A choice marks its branches but not its condition, k = 0. One use in a
    // branch is enough to mark a node that others share.
    for (size_t i = function.nodes.size(); i-- > 0;) {
      const ExpressionNode& node = function.nodes[i];
      for (int k = 0; k < node.arguments; ++k)
        if (optional_[i] || (node.kind == ExpressionNode::Choice && k > 0))
          optional_[function.arguments[node.firstArgument + k].node] = true;
    }
    for (size_t i = 0; i < function.nodes.size(); ++i) {
      // Must be set before the node is read, as the methods below look at it when they add
      // relations and rows.
      isOptional_ = optional_[i];
      try {
        nodes_[i] = nodeForm(function, function.nodes[i]);
      } catch (NotUnderstood) {
        // For the relaxation, one such node ends the whole attempt, see makeRelations. As written,
        // just this node's value becomes unknown, and the nodes above it go on with that variable.
        if (!isAsWritten_) throw;
        nodes_[i] = unknown();
      }
      if (origins_ != Origins::None) findOrigin(function, static_cast<int>(i));
    }
  }

  LinearForm functionForm(const RowFunction& function) {
    readNodes(function);
    LongSum sum;
    // The function counts its columns by itself; function.columns leads from there to those of the
    // model.
    for (const LinearTerm& term : function.linear)
      sum.add(term.coefficient, variable(function.columns[term.column]));
    for (const Summand& summand : function.summands)
      sum.add(summand.coefficient, nodes_[summand.endNode - 1]);
    return sum.total();
  }

  // Notes which node an auxiliary variable stands for: the node's value is the constant of its
  // form plus the coefficient times that variable. Where equal nodes share a variable, the first
  // one keeps it, as try_emplace leaves an existing entry alone.
  void findOrigin(const RowFunction& function, int node) {
    LinearForm& form = nodes_[node];
    if (function.nodes[node].kind == ExpressionNode::Sum) return;
    // A function may have a form of several terms, such as a sign, which is the difference of two
    // conditions. It gets a variable of its own here, without a relation, so the relations no
    // longer are complete.
    if (origins_ == Origins::Complete && function.nodes[node].kind == ExpressionNode::Function &&
        form.terms.size() > 1)
      form = unknown();
    if (form.terms.size() == 1 && form.terms[0].column >= form_.columns)
      form_.origins.try_emplace(form.terms[0].column,
                                Origin{&function, node, form.constant, form.terms[0].coefficient});
  }

  LinearForm nodeForm(const RowFunction& function, const ExpressionNode& node) {
    const Argument* arguments = function.arguments.data() + node.firstArgument;
    // The arguments' nodes are done already, and nodes_ has its full size from the start, so these
    // references stay valid while variables are added.
    const auto argument = [&](int i) -> const LinearForm& { return nodes_[arguments[i].node]; };
    switch (node.kind) {
      case ExpressionNode::Number:
        return std::isfinite(node.constant) ? LinearForm{node.constant, {}} : undefined();
      case ExpressionNode::Column:
        return variable(function.columns[node.column]);
      case ExpressionNode::Sum: {
        if (!std::isfinite(node.constant)) return undefined();
        LongSum sum{node.constant};
        for (int i = 0; i < node.terms; ++i) {
          const LinearTerm& term = function.terms[node.firstTerm + i];
          sum.add(term.coefficient, variable(function.columns[term.column]));
        }
        for (int i = 0; i < node.arguments; ++i) sum.add(arguments[i].coefficient, argument(i));
        return sum.total();
      }
      case ExpressionNode::Product:
        return isSquare(function, node) ? power(argument(0), 2) : product(argument(0), argument(1));
      case ExpressionNode::Choice:
        return choice(truth(argument(0)), argument(1), argument(2));
      case ExpressionNode::User:
        throw NotUnderstood{};
      case ExpressionNode::Function:
        break;
    }
    std::vector<LinearForm> values;
    for (int i = 0; i < node.arguments; ++i) values.push_back(argument(i));
    return apply(*node.function, values);
  }

  // The arguments are still forms, not variables, so that many functions can be rewritten by
  // simpler ones and constants can be folded. Variables are made only where a relation needs them.
  // A function without a case of its own goes by its table at the end, if no more than one
  // argument varies.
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
        if (a[1].isConstant()) return power(a[0], a[1].constant);
        // By the logarithm for positive bases; negative ones have a value for integer exponents only.
        if (isWholeNumber(a[1]) && mayBeNegative(a[0])) return wholePower(a[0], a[1]);
        // Integer ones among these exponents may be the solution.
        if (mayBeNegative(a[0])) {
          if (isAsWritten_) throw NotUnderstood{};
          form_.isComplete = false;
        }
        // A base that may be negative but never positive leaves the logarithm nothing to work
        // with.
        if (const Interval base = rangeOf(a[0], form_.box); base.low < 0 && base.high <= 0)
          throw NotUnderstood{};
        // x^y is exp(y * ln x): for 2^3, 3 * 0.693 = 2.079, and the exponential of that is about
        // 8.
        return univariate(UnivariateFunction::exponential(),
                          product(a[1], univariate(UnivariateFunction::logarithmOfBase(), a[0])));
      case ScalarCode::EXP:
        return univariate(UnivariateFunction::exponential(), a[0]);
      case ScalarCode::LN:
        return univariate(UnivariateFunction::logarithm(), a[0]);
      case ScalarCode::ABS:
        return univariate(UnivariateFunction::size(), a[0]);
      case ScalarCode::SIN:
        return univariate(UnivariateFunction::sine(0), a[0]);
      case ScalarCode::COS:
        // cos x is sin(x + pi / 2), so one kind of curve serves for both.
        return univariate(UnivariateFunction::sine(M_PI_2), a[0]);
      case ScalarCode::TAN:
        return quotient(univariate(UnivariateFunction::sine(0), a[0]),
                        univariate(UnivariateFunction::sine(M_PI_2), a[0]));
      case ScalarCode::LOGB:
        return quotient(univariate(UnivariateFunction::logarithm(), a[0]),
                        univariate(UnivariateFunction::logarithm(), a[1]));
      case ScalarCode::FPL:
        return presentValue(a[0], a[1]);
      case ScalarCode::FPA:
        // At a rate of 0.1 for 2 periods, this is (1 - 0.8264) / 0.1 = 1.736.
        return quotient(sum({1, {}}, -1, presentValue(a[0], a[1])), a[0]);
      case ScalarCode::EP_LMTD:
        return logMean(a[0], a[1]);
      case ScalarCode::EP_RLMTD:
        return power(logMean(a[0], a[1]), -1);
      case ScalarCode::SIGN:
        // 3 gives 1 - 0, -3 gives 0 - 1, and 0 gives 1 - 1.
        return sum(order(a[0], {}), -1, order({}, a[0]));
      case ScalarCode::MAX:
      case ScalarCode::MIN: {
        const Relation::Kind kind =
            function.scalarCode == ScalarCode::MAX ? Relation::Largest : Relation::Smallest;
        // The relation takes two arguments, so max(a, b, c) becomes max(max(a, b), c). A single
        // argument is the result itself.
        LinearForm result = a[0];
        for (size_t i = 1; i < a.size(); ++i) result = add({kind, 0, variableOf(result), variableOf(a[i])});
        return result;
      }
      case ScalarCode::FLOOR:
        // Goes towards 0, unlike INT: -2.5 gives -2 here and -3 there.
        return signedSteps(a[0], [&](const LinearForm& size) { return wholeOf(size); });
      case ScalarCode::INT:
        return wholeOf(a[0]);
      case ScalarCode::EP_ROUND:
        // Rounds the size, so halves go away from 0: 2.5 gives floor(3) = 3, and -2.5 gives -3.
        return rounded(a, [&](const LinearForm& size) { return wholeOf(sum({0.5, {}}, 1, size)); });
      case ScalarCode::EP_ROUNDUP:
        // 2.1 gives -floor(-2.1) = 3, and -2.1 gives -3.
        return rounded(a, [&](const LinearForm& size) { return scaled(-1, wholeOf(scaled(-1, size))); });
      case ScalarCode::EP_ROUNDDOWN:
        return rounded(a, [&](const LinearForm& size) { return wholeOf(size); });
      case ScalarCode::MOD:
        // The result has the sign of the divisor: 7 and 3 give 7 - 3 * 2 = 1, while -7 and 3 give
        // -7 + 3 * 3 = 2.
        return sum(a[0], -1, product(a[1], wholeOf(quotient(a[0], a[1]))));
      case ScalarCode::WRAP:
        // Whole numbers run from 1 up to the divisor, not from 0: with 7 as the divisor, 7 gives 7
        // - 7 * floor(6 / 7) = 7, and 8 gives 8 - 7 * 1 = 1.
        return sum(a[0], -1, product(a[1], wholeOf(quotient(sum(a[0], -1, {1, {}}), a[1]))));
      case ScalarCode::ATAN2:
        return angle(a[0], a[1]);
      case ScalarCode::EQUAL:
        return equality(a[0], a[1]);
      case ScalarCode::NOTEQUAL:
        return sum({1, {}}, -1, equality(a[0], a[1]));
      case ScalarCode::GTOREQ:
        return order(a[0], a[1]);
      case ScalarCode::LTOREQ:
        return order(a[1], a[0]);
      // The relaxation can't tell strict inequalities from others: at equality, it allows both values.
      case ScalarCode::GTHAN:
        // As written, a > b is the opposite of b >= a, which is right at equality too: 3 > 3 gives
        // 1 - 1 = 0.
        return isAsWritten_ ? sum({1, {}}, -1, order(a[1], a[0])) : order(a[0], a[1]);
      case ScalarCode::LTHAN:
        return isAsWritten_ ? sum({1, {}}, -1, order(a[0], a[1])) : order(a[1], a[0]);
      case ScalarCode::NOT:
        return sum({1, {}}, -1, truth(a[0]));
      case ScalarCode::AND:
        // Of values that are 0 or 1, the smaller is 1 only if both are, and the larger if at least
        // one is. So the arguments must go through `truth` first: 2 AND 3 would be 2 otherwise.
        return add({Relation::Smallest, 0, variableOf(truth(a[0])), variableOf(truth(a[1]))});
      case ScalarCode::OR:
        return add({Relation::Largest, 0, variableOf(truth(a[0])), variableOf(truth(a[1]))});
      default:
        break;
    }
    int place = -1;
    std::vector<double> constants;
    // Looks for the one argument that varies. If there is none, `place` stays -1 and the function
    // is simply evaluated; with a second one, no curve of one variable can describe it.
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
    const std::optional<UnivariateFunction> curve = UnivariateFunction::ofTable(function, constants, place);
    if (!curve) throw NotUnderstood{};
    return univariate(*curve, a[place]);
  }

  // Of 1 after so many periods at this rate.
  LinearForm presentValue(const LinearForm& rate, const LinearForm& periods) {
    // (1 + rate)^-periods as exp(-periods * ln(1 + rate)): a rate of 0.1 and 2 periods give 1 /
    // 1.21 = 0.826.
    const LinearForm growth = univariate(UnivariateFunction::logarithm(), sum({1, {}}, 1, rate));
    return univariate(UnivariateFunction::exponential(), scaled(-1, product(periods, growth)));
  }

  int addVariable(bool whole, Interval values) {
    // Both lists are indexed by variable, so they must grow together.
    form_.box.push_back(values);
    form_.isIntegral.push_back(whole);
    return form_.variables() - 1;
  }

  // The result of a relation whose two arguments are the same variable. The rows of its relaxation would name
  // that twice.
  LinearForm ofEquals(const Relation& relation) {
    // x / x is 1, while the larger, the smaller and the mean of x and x are x. Products don't get
    // here, as productOf makes equal factors a power.
    if (relation.kind == Relation::Quotient) return {1, {}};
    // Without a relation, nothing else would keep x from being negative, where the mean has no
    // value. In a branch that isn't required.
    if (relation.kind == Relation::LogMean && !isOptional_)
      form_.rows.push_back({0, UNLIMITED, {{relation.first, 1}}});
    return variable(relation.first);
  }

  // Powers of powers are one power, as long as that leaves the domain as it is.
  LinearForm powerOf(int base, double exponent) {
    // (x^2)^3 becomes x^6. But (x^2)^0.5 is the size of x, not x, so only whole positive exponents
    // are joined, and only such powers are noted.
    if (const auto known = powers_.find(base); known != powers_.end() && isWhole(exponent) && exponent > 0)
      return powerOf(known->second.first, known->second.second * exponent);
    const LinearForm result = univariate(UnivariateFunction::power(exponent), variable(base));
    if (isWhole(exponent) && exponent > 0) powers_[result.terms[0].column] = {base, exponent};
    return result;
  }

  // Whether a binary is multiplied with a whole function. The function's range is tighter than those of its
  // terms: a squared distance isn't negative, but some of its terms are.
  bool isChosenFunction(const LinearForm& choice, const LinearForm& function) const {
    // The choice must have a term, which `product` ensures by dealing with constants first.
    if (choice.terms.size() > 1 || function.terms.size() < 2) return false;
    const int decision = choice.terms[0].column;
    return form_.isIntegral[decision] && form_.box[decision].low >= 0 && form_.box[decision].high <= 1 &&
           std::any_of(function.terms.begin(), function.terms.end(),
                       [&](const LinearTerm& term) { return term.column >= form_.columns; });
  }

  // A variable for an unknown value, which makes the relations incomplete.
  LinearForm unknown() {
    form_.isComplete = false;
    return variable(addVariable(false, {}));
  }

  // A constant without a value: unless it is optional, there is no solution.
  LinearForm undefined() {
    if (isAsWritten_) return unknown();
    // An empty sum is 0, so a row that wants 1 can't be met. In a branch, a free variable stands
    // for the value, since the other branch may be the one that counts.
    if (!isOptional_) form_.rows.push_back({1, 1, {}});
    return isOptional_ ? variable(addVariable(false, {})) : LinearForm{};
  }

  // The variable of a relation's result; equal relations share it.
  LinearForm add(Relation relation) {
    // In a choice, the condition and a branch may be the same variable, yet the result isn't that
    // variable: x ? x : 1 is 1 at x = 0.
    if (relation.first == relation.second && relation.kind != Relation::Choice) return ofEquals(relation);
    relation.optional = isOptional_;
    // `optional` belongs to the key, so that a relation from a branch isn't taken for one that has
    // to hold in any case.
    const auto key = std::tuple(relation.kind, relation.first, relation.second, relation.third,
                                relation.function, relation.optional);
    if (const auto known = known_.find(key); known != known_.end()) return variable(known->second);
    const bool joinsTruths = isAsWritten_ &&
                             (relation.kind == Relation::Largest || relation.kind == Relation::Smallest) &&
                             isTruth(relation.first) && isTruth(relation.second);
    // Conditions get an integer variable from 0 to 1, by which isTruth knows them later. AND and
    // OR get that only as written; for the relaxation, `truth` finds them by their relation.
    const bool isCondition =
        relation.kind == Relation::Sign || relation.kind == Relation::Zero || joinsTruths;
    relation.result = addVariable(isCondition || relation.kind == Relation::Integral,
                                  isCondition ? Interval{0, 1} : Interval{});
    known_[key] = relation.result;
    form_.relations.push_back(std::move(relation));
    return variable(form_.variables() - 1);
  }

  int variableOf(const LinearForm& given) {
    if (given.isVariable()) return given.terms[0].column;
    const LinearForm form = isOptional_ ? given : joined(given);
    if (form.isVariable()) return form.terms[0].column;
    // No column has the index -1, so the constant can be part of the key like a term.
    std::vector<std::pair<int, double>> key{{-1, form.constant}};
    for (const LinearTerm& term : form.terms) key.push_back({term.column, term.coefficient});
    // The index noted here is the one that addVariable gives next, so no other variable may be
    // added before that.
    const auto [place, isNew] = sums_.try_emplace(key, form_.variables());
    if (isNew) {
      // As written, a whole combination of integers stays an integer variable, so that
      // isWholeNumber still sees it as whole and wholeOf needs no relation for it.
      const int result = isAsWritten_ && isWholeNumber(form) ? addVariable(true, rangeOf(form, form_.box))
                                                             : addVariable(false, {});
      form_.relations.push_back(
          {.kind = Relation::Sum, .result = result, .constant = form.constant, .terms = form.terms});
    }
    return place->second;
  }

  // Functions of the same variable in one sum, some convex and some concave, become one function: its
  // relaxation is tighter than the sum of theirs.
  LinearForm joined(const LinearForm& form) {
    if (isAsWritten_ || !enabled(FastPath::UnivariateSums)) return form;
    std::map<int, std::vector<LinearTerm>> groups;  // by variable
    for (const LinearTerm& term : form.terms)
      if (const auto found = univariateTerms_.find(term.column); found != univariateTerms_.end())
        groups[found->second.variable].push_back(term);
    LinearForm result = form;
    for (const auto& [variable, terms] : groups) {
      if (terms.size() < 2) continue;
      std::vector<UnivariateFunction::Part> parts;
      bool mayRise = false, mayFall = false;  // the slope
      const Interval x = form_.box[variable];
      for (const LinearTerm& term : terms) {
        const UnivariateTerm& univariate = univariateTerms_.at(term.column);
        parts.push_back(
            {term.coefficient, form_.functions[univariate.curve], univariate.scale, univariate.shift});
        const Interval argument = univariate.scale * x;
        const auto curvature =
            parts.back().curve.curvature({argument.low + univariate.shift, argument.high + univariate.shift});
        // A negative coefficient turns the curve over: the slope of x^2 rises, that of -2 * x^2
        // falls. The scale doesn't matter for this, as the second derivative is multiplied by its
        // square. Where the curvature isn't known, both are assumed.
        mayRise |= !curvature || (term.coefficient > 0 ? curvature->high > 0 : curvature->low < 0);
        mayFall |= !curvature || (term.coefficient > 0 ? curvature->low < 0 : curvature->high > 0);
      }
      // Functions that all curve one way can stay apart: over an interval, the envelopes of their
      // sum are the sums of their envelopes.
      if (!mayRise || !mayFall) continue;
      LinearForm part{0, terms};
      double line = 0;
      // The linear term of the variable goes into the curve too, so x^2 - 3 * sin(x) + 2x becomes
      // a single function of x.
      for (const LinearTerm& term : form.terms)
        if (term.column == variable) line = term.coefficient;
      if (line != 0) part = sum(part, 1, {0, {{variable, line}}});
      const std::optional<UnivariateFunction> curve = UnivariateFunction::sum(std::move(parts), line, x);
      if (!curve) continue;
      form_.functions.push_back(*curve);
      // The row below ties the new function to its parts in any case, so its relation can't be
      // optional.
      isOptional_ = false;
      const LinearForm whole =
          add({Relation::Univariate, 0, variable, -1, static_cast<int>(form_.functions.size()) - 1});
      // The single functions keep their relations and may occur in other rows, so this row links
      // them with their sum.
      form_.rows.push_back({0, 0, sum(part, -1, whole).terms});
      // Subtracting the same coefficients gives exact zeros, which `sum` drops. The new variable
      // takes the place of all these terms.
      result = sum(sum(result, -1, part), 1, whole);
    }
    return result;
  }

  LinearForm univariate(const UnivariateFunction& curve, const LinearForm& argument) {
    if (argument.isConstant()) {
      const double value = curve.value(argument.constant);
      return std::isfinite(value) ? LinearForm{value, {}} : undefined();
    }
    // Equal curves share an index, and only so can `add` find equal relations, as its key has the
    // index and not the curve.
    const auto [place, isNew] = functions_.try_emplace(curve.key(), static_cast<int>(form_.functions.size()));
    const int index = place->second;
    if (isNew) form_.functions.push_back(curve);
    const int first = variableOf(argument);
    const LinearForm result = add({Relation::Univariate, 0, first, -1, index});
    // exp(2x + 1) is noted as a function of x with scale 2 and shift 1, though its relation has
    // the variable of 2x + 1 as argument. So `joined` can group it with x^2. An argument with
    // several terms counts as the variable of that sum. Functions in a branch are left out, as
    // `joined` makes relations that hold in any case.
    if (!isOptional_ && !isAsWritten_)
      univariateTerms_[result.terms[0].column] =
          argument.terms.size() == 1 ? UnivariateTerm{argument.terms[0].column, index,
                                                      argument.terms[0].coefficient, argument.constant}
                                     : UnivariateTerm{first, index};
    return result;
  }

  LinearForm power(const LinearForm& base, double exponent) {
    if (exponent == 0) return {1, {}};
    if (exponent == 1) return base;
    if (exponent == 2) return product(base, base);
    // (4x)^0.5 becomes 2 * x^0.5, so other multiples of x can share the relation. A negative
    // coefficient stays inside, as it may have no such power.
    if (base.constant == 0 && base.terms.size() == 1 && base.terms[0].coefficient > 0)
      return scaled(std::pow(base.terms[0].coefficient, exponent), powerOf(base.terms[0].column, exponent));
    return univariate(UnivariateFunction::power(exponent), base);
  }

  LinearForm product(const LinearForm& a, const LinearForm& b) {
    if (a.isConstant()) return scaled(a.constant, b);
    if (b.isConstant()) return scaled(b.constant, a);
    const bool same =
        a.terms.size() == b.terms.size() && sum(a, -1, b).isConstant() && a.constant == b.constant;
    // As the square of one variable, this is known not to be negative, which its products one by
    // one wouldn't tell. A single term goes on below: (2x + 1)^2 becomes 1 + 4x + 4x^2.
    if (same && a.terms.size() > 1) return univariate(UnivariateFunction::power(2), a);
    if (isAsWritten_ || a.terms.size() * b.terms.size() > MOST_PRODUCTS || isChosenFunction(a, b) ||
        isChosenFunction(b, a))
      return productOf(variableOf(a), variableOf(b));
    // (x + 2) * (y - 3) gives -6 first, then 2y, then -3x, and at last the product x * y.
    LinearForm result{a.constant * b.constant, {}};
    result = sum(result, a.constant, {0, b.terms});
    result = sum(result, b.constant, {0, a.terms});
    for (const LinearTerm& i : a.terms)
      for (const LinearTerm& j : b.terms)
        result = sum(result, i.coefficient * j.coefficient, productOf(i.column, j.column));
    return result;
  }

  LinearForm productOf(int a, int b) {
    // x * x^2 is a power of x.
    const auto baseOf = [&](int index) {
      const auto known = powers_.find(index);
      return known == powers_.end() ? std::pair(index, 1.0) : known->second;
    };
    // A variable that isn't a noted power counts as its own base with exponent 1, so x * x becomes
    // x^2, and x^2 * x^3 becomes x^5.
    const auto [baseA, exponentA] = baseOf(a);
    const auto [baseB, exponentB] = baseOf(b);
    if (baseA == baseB) return powerOf(baseA, exponentA + exponentB);
    // A factor that occurs already is joined with it: (x * y) * x is x^2 * y.
    for (const auto& [whole, part] : {std::pair(a, b), std::pair(b, a)})
      if (const auto known = products_.find(whole); known != products_.end()) {
        const auto [first, second] = known->second;
        const int base = baseOf(part).first;
        if (baseOf(first).first == base) return product(productOf(first, part), variable(second));
        if (baseOf(second).first == base) return product(productOf(second, part), variable(first));
      }
    // In rising order, x * y and y * x have the same key. multiplyEquations relies on this order
    // too.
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
    // The coefficient of a single divisor is drawn out: 6x / (2y) becomes 6 * (x / y) / 2 = 3 * (x
    // / y), which shares its relation with other quotients of x and y. A divisor with a constant
    // or several terms needs a variable for the whole.
    if (b.constant == 0 && b.terms.size() == 1) {
      divisor = b.terms[0].coefficient;
      below = b.terms[0].column;
    } else {
      below = variableOf(b);
    }
    LinearForm result;
    // With a constant above, the reciprocal is enough, a function of one variable. With several
    // terms above, their sum gets a variable, so the divisor occurs in one quotient only.
    if (a.isConstant())
      result = scaled(a.constant, univariate(UnivariateFunction::power(-1), variable(below)));
    else if (a.constant != 0 || a.terms.size() > 1)
      result = add({Relation::Quotient, 0, variableOf(a), below});
    else
      result = a.terms[0].column == below
                   ? LinearForm{a.terms[0].coefficient, {}}
                   : scaled(a.terms[0].coefficient, add({Relation::Quotient, 0, a.terms[0].column, below}));
    return scaled(1 / divisor, result);
  }

  LinearForm logMean(const LinearForm& a, const LinearForm& b) {
    return add({Relation::LogMean, 0, variableOf(a), variableOf(b)});
  }

  LinearForm choice(const LinearForm& truth, const LinearForm& yes, const LinearForm& no) {
    if (truth.isConstant()) return truth.constant != 0 ? yes : no;
    if (isAsWritten_)
      return add({Relation::Choice, 0, variableOf(truth), variableOf(yes), -1, variableOf(no)});
    // A condition of 1 leaves no + yes - no = yes, and 0 leaves `no`; other values would mix the
    // two, which is why `truth` comes before this. Where both branches are equal, the difference
    // is 0 and no product is needed.
    return sum(no, 1, product(truth, sum(yes, -1, no)));
  }

  // The angle of the point (x, y), by the half-angle formula: twice the one between the x axis and the point
  // moved by its own size. Where the angle jumps, that point is the origin, which has none.
  LinearForm angle(const LinearForm& x, const LinearForm& y) {
    const Interval rangeX = rangeOf(x, form_.box), rangeY = rangeOf(y, form_.box);
    // Where x is negative, the angle jumps from pi to -pi as y passes 0.
    if (rangeX.low < 0 && rangeY.holds(0)) throw NotUnderstood{};
    const UnivariateFunction arc = *UnivariateFunction::ofTable(*findByScalarCode(ScalarCode::ATAN), {0}, 0);
    if (rangeX.low > 0) return univariate(arc, quotient(y, x));
    const LinearForm size = power(sum(product(x, x), 1, product(y, y)), 0.5);
    // For the point (-1, 1), the size is 1.414 and the quotient 1 / 0.414 = 2.414. Its arc tangent
    // is 67.5 degrees, and twice that is 135.
    return scaled(2, univariate(arc, quotient(y, sum(size, 1, x))));
  }

  bool isWholeNumber(const LinearForm& a) const {
    return isWhole(a.constant) && std::all_of(a.terms.begin(), a.terms.end(), [&](const LinearTerm& term) {
             return isWhole(term.coefficient) && form_.isIntegral[term.column];
           });
  }

  bool mayBeNegative(const LinearForm& a) const {
    if (rangeOf(a, form_.box).low >= 0) return false;
    // Just this copy is tightened; the bounds of the form stay as they are.
    Box box = form_.box;  // where the ranges of functions aren't known yet
    constexpr int passes = 5;
    return BoundPropagator(form_).tighten(box, UNLIMITED, passes) && rangeOf(a, box).low < 0;
  }

  // A sum over all integer exponents, each power times a binary that is 1 for the right one.
  LinearForm wholePower(const LinearForm& base, const LinearForm& exponent) {
    constexpr double mostExponents = 30;
    const Interval exponents = rangeOf(exponent, form_.box);
    // In this form, the test turns away infinite ranges and NaN as well.
    if (!(exponents.high - exponents.low < mostExponents)) throw NotUnderstood{};
    LinearForm result, choices;
    // For an exponent from 1 to 3, this gives b1 * x + b2 * x^2 + b3 * x^3, and the row behind the
    // loop makes b1 + b2 + b3 = 1.
    for (double one = std::ceil(exponents.low); one <= exponents.high; ++one) {
      const LinearForm isIt = equality(exponent, {one, {}});
      choices = sum(choices, 1, isIt);
      // Only the chosen power needs a value: at x = 0, x^-1 has none, but x^2 may be the right
      // one. The flag is set back before the product with the binary, which counts in any case.
      const bool wasOptional = std::exchange(isOptional_, true);
      const LinearForm value = power(base, one);
      isOptional_ = wasOptional;
      result = sum(result, 1, product(isIt, value));
    }
    form_.rows.push_back({1 - choices.constant, 1 - choices.constant, choices.terms});
    return result;
  }

  LinearForm wholeOf(const LinearForm& a) {
    if (a.isConstant()) return {std::floor(a.constant), {}};
    // Integers are their own floor, so they need no relation.
    return isWholeNumber(a) ? a : add({Relation::Integral, 0, variableOf(a)});
  }

  // steps(x), and -steps(-x) below 0.
  LinearForm signedSteps(const LinearForm& a, const Steps& steps) {
    const Interval range = rangeOf(a, form_.box);
    if (range.low >= 0) return steps(a);
    const LinearForm minus = scaled(-1, a);
    if (range.high <= 0) return scaled(-1, steps(minus));
    // -2.5 becomes steps(0) - steps(2.5). This works only with steps that give 0 at 0, as all
    // those passed in do, so that the side with the wrong sign adds nothing.
    const int zero = variableOf({});
    const auto above = [&](const LinearForm& x) { return add({Relation::Largest, 0, variableOf(x), zero}); };
    return sum(steps(above(a)), -1, steps(above(minus)));
  }

  LinearForm rounded(const std::vector<LinearForm>& a, const Steps& steps) {
    if (!a[1].isConstant()) throw NotUnderstood{};
    // 2 digits give a unit of 100: 1.234 becomes 123.4, then 123, then 1.23. Negative digits round
    // to tens or more: with -1, 127 becomes 12.7, then 13, then 130.
    const double unit = std::pow(10, std::trunc(a[1].constant));
    return scaled(1 / unit, signedSteps(scaled(unit, a[0]), steps));
  }

  // Conditions are 1 or 0.
  LinearForm order(const LinearForm& above, const LinearForm& below) {
    const LinearForm difference = sum(above, -1, below);
    // Decided at once only as written. For the relaxation, a strict inequality comes here as the
    // one that allows equality, so a constant difference of 0 would wrongly settle 3 > 3 as 1.
    if (isAsWritten_ && difference.isConstant()) return {difference.constant >= 0 ? 1.0 : 0.0, {}};
    return add({Relation::Sign, 0, variableOf(difference)});
  }

  LinearForm equality(const LinearForm& a, const LinearForm& b) {
    const LinearForm difference = sum(a, -1, b);
    if (isAsWritten_ && difference.isConstant()) return {difference.constant == 0 ? 1.0 : 0.0, {}};
    return add({Relation::Zero, 0, variableOf(difference)});
  }

  LinearForm truth(const LinearForm& a) {
    if (a.isConstant()) return {a.constant != 0 ? 1.0 : 0.0, {}};
    // A condition b and its opposite 1 - b are 0 or 1 already and stay as they are; 2b isn't and
    // is compared with 0 below.
    if (a.terms.size() == 1 && isTruth(a.terms[0].column) &&
        ((a.constant == 0 && a.terms[0].coefficient == 1) ||
         (a.constant == 1 && a.terms[0].coefficient == -1)))
      return a;
    // For the relaxation, the variable of an AND or OR isn't marked as an integer, so only its
    // relation shows that it is 0 or 1.
    if (!isAsWritten_ && a.isVariable())
      for (const Relation& relation : form_.relations)
        if (relation.result == a.terms[0].column &&
            (relation.kind == Relation::Largest || relation.kind == Relation::Smallest) &&
            isTruth(relation.first) && isTruth(relation.second))
          return a;
    // Whatever differs from 0 is true: 5 gives 1 - 0 = 1.
    return sum({1, {}}, -1, equality(a, {}));
  }

  bool isTruth(int index) const {
    return form_.isIntegral[index] && form_.box[index].low >= 0 && form_.box[index].high <= 1;
  }

  // A univariate function of scale * variable + shift.
  struct UnivariateTerm {
    // `curve` is an index in form_.functions.
    int variable, curve;
    double scale = 1, shift = 0;
  };

  const NBmodel& model_;
  const ModelData& data_;
  Relations& form_;
  const bool isAsWritten_;
  const Origins origins_;
  // One form for each node, replaced with each function that is read.
  std::vector<LinearForm> nodes_;  // of the function at hand
  std::vector<bool> optional_;
  bool isOptional_ = false;  // whether the next operations belong to one branch of a choice, see Relation
  // From kind, arguments, function and `optional` to the variable of the result.
  std::map<std::tuple<Relation::Kind, int, int, int, int, bool>, int> known_;
  // From the constant and the terms of a sum to its variable.
  std::map<std::vector<std::pair<int, double>>, int> sums_;
  // From the key of a curve to its index in form_.functions.
  std::map<decltype(std::declval<UnivariateFunction>().key()), int> functions_;
  std::map<int, std::pair<int, double>> powers_;  // by result: base and exponent
  // By result: the two factors, in the order in which they were given.
  std::map<int, std::pair<int, int>> products_;
  std::map<int, UnivariateTerm> univariateTerms_;  // by result
};

}  // namespace

// Builds the form for the relaxation. A single operation that can't be expressed gives nothing at
// all, and the relations made up to there are dropped.
std::optional<Relations> makeRelations(const NBmodel& model, const ModelData& data) {
  Relations form;
  try {
    RelationBuilder(model, data, form, false).build();
  } catch (NotUnderstood) {
    return {};
  }
  assert(form.isWellFormed());
  return form;
}

// Builds the form as written, and always returns one: operations that can't be expressed are
// caught at their node and leave a free variable, with isComplete false.
Relations relationsOf(const NBmodel& model, const ModelData& data, Origins origins) {
  Relations form;
  RelationBuilder(model, data, form, true, origins).build();
  assert(form.isWellFormed());
  return form;
}

// Reads the functions as written but makes no rows of the model, only those of the summands.
Relations summandsOf(const NBmodel& model, const ModelData& data) {
  Relations form;
  RelationBuilder(model, data, form, true).buildSummands();
  assert(form.isWellFormed());
  return form;
}

}  // namespace karst::nimba
