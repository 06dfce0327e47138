#include "links/nimba/relations/relations.h"

#include <map>
#include <utility>

#include "fast_paths/fast_paths.h"
#include "links/nimba/parameters.h"
#include "links/nimba/relations/auxiliary_variables.h"
#include "links/nimba/rows/careful_sum.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/rows/row_reader.h"

namespace karst::nimba {
namespace {

// Values of the parameter.
enum class Reformulation { None = 0, Low = 2, Medium = 6, High = 18 };
constexpr size_t MOST_ADDED_PRODUCTS = 100;  // for multiplied equations

class RelationBuilder : private AuxiliaryVariables {
 public:
  RelationBuilder(const NBmodel& model, const ModelData& data, Relations& form, bool isAsWritten,
                  Origins origins = Origins::None)
      : AuxiliaryVariables(form, isAsWritten),
        model_(model),
        data_(data),
        form_(form),
        isAsWritten_(isAsWritten),
        origins_(origins) {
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
    for (int row = -1; row < data_.rows; ++row) {
      const size_t first = next;
      while (next < data_.quadratic.size() && data_.quadratic[next].row == row) ++next;
      const std::span<const QuadraticTerm> products(data_.quadratic.data() + first, next - first);
      const LinearForm whole = joined(rowForm(row, row < 0 ? cost : LinearForm{0, linear[row]}, products));
      if (row < 0) {
        form_.constant = data_.sense * whole.constant;
        form_.objective = scaled(data_.sense, whole).terms;
      } else if (const double rhs = data_.rhs[row] - whole.constant; true) {
        form_.rows[row] = {data_.rowType[row] == 'L' ? -UNLIMITED : rhs,
                           data_.rowType[row] == 'G' ? UNLIMITED : rhs, whole.terms, settledBy(row, whole)};
      }
    }
    if (!isAsWritten_) multiplyEquations();
  }

  void buildSummands() {
    for (const RowFunction& function : model_.nonlinear->functions) {
      readNodes(function);
      for (const Summand& summand : function.summands)
        form_.rows.push_back(
            {-UNLIMITED, UNLIMITED, scaled(summand.coefficient, nodes_[summand.endNode - 1]).terms});
    }
  }

 private:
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
      if (second < form_.columns) isFactor[relation.first] = isFactor[second] = true;
    }
    size_t room = level == Reformulation::High ? std::min(2 * isThere.size(), MOST_ADDED_PRODUCTS) : 0;
    setOptional(false);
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
        if (2 * missing > equation.terms.size() || missing > room) continue;
        room -= missing;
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
      if (place.length > 0 && !errorOf(reader.readFunction(data_.code.at(place))))
        // The right-hand side already has the constant of the row as it was multiplied out.
        return sum({reader.constant + (row < 0 ? -data_.constant : data_.rhs[row]), reader.linear}, 1,
                   functionForm(reader.function));
    }
    LongSum sum{linear.constant, linear.terms};
    for (const QuadraticTerm& term : products)
      sum.add(term.column1 == term.column2 ? term.coefficient / 2 : term.coefficient,
              product(variable(term.column1), variable(term.column2)));
    return sum.total();
  }

  void readNodes(const RowFunction& function) {
    nodes_.assign(function.nodes.size(), {});
    optional_.assign(function.nodes.size(), false);
    for (size_t i = function.nodes.size(); i-- > 0;) {
      const ExpressionNode& node = function.nodes[i];
      for (int k = 0; k < node.arguments; ++k)
        if (optional_[i] || (node.kind == ExpressionNode::Choice && k > 0))
          optional_[function.arguments[node.firstArgument + k].node] = true;
    }
    for (size_t i = 0; i < function.nodes.size(); ++i) {
      setOptional(optional_[i]);
      try {
        nodes_[i] = nodeForm(function, function.nodes[i]);
      } catch (NotUnderstood) {
        if (!isAsWritten_) throw;
        nodes_[i] = unknown();
      }
      if (origins_ != Origins::None) findOrigin(function, static_cast<int>(i));
    }
  }

  LinearForm functionForm(const RowFunction& function) {
    readNodes(function);
    LongSum sum;
    for (const LinearTerm& term : function.linear)
      sum.add(term.coefficient, variable(function.columns[term.column]));
    for (const Summand& summand : function.summands)
      sum.add(summand.coefficient, nodes_[summand.endNode - 1]);
    return sum.total();
  }

  void findOrigin(const RowFunction& function, int node) {
    LinearForm& form = nodes_[node];
    if (function.nodes[node].kind == ExpressionNode::Sum) return;
    if (origins_ == Origins::Complete && function.nodes[node].kind == ExpressionNode::Function &&
        form.terms.size() > 1)
      form = unknown();
    if (form.terms.size() == 1 && form.terms[0].column >= form_.columns)
      form_.origins.try_emplace(form.terms[0].column,
                                Origin{&function, node, form.constant, form.terms[0].coefficient});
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
        if (isWholeNumber(a[1]) && mayBeNegative(a[0])) return wholePower(a[0], a[1]);
        // Integer ones among these exponents may be the solution.
        if (mayBeNegative(a[0])) {
          if (isAsWritten_) throw NotUnderstood{};
          form_.isComplete = false;
        }
        if (const Interval base = rangeOf(a[0], form_.box); base.low < 0 && base.high <= 0)
          throw NotUnderstood{};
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
        return quotient(sum({1, {}}, -1, presentValue(a[0], a[1])), a[0]);
      case ScalarCode::EP_LMTD:
        return logMean(a[0], a[1]);
      case ScalarCode::EP_RLMTD:
        return power(logMean(a[0], a[1]), -1);
      case ScalarCode::SIGN:
        return sum(order(a[0], {}), -1, order({}, a[0]));
      case ScalarCode::MAX:
      case ScalarCode::MIN: {
        const Relation::Kind kind =
            function.scalarCode == ScalarCode::MAX ? Relation::Largest : Relation::Smallest;
        LinearForm result = a[0];
        for (size_t i = 1; i < a.size(); ++i) result = add({kind, 0, variableOf(result), variableOf(a[i])});
        return result;
      }
      case ScalarCode::FLOOR:
        return signedSteps(a[0], [&](const LinearForm& size) { return wholeOf(size); });
      case ScalarCode::INT:
        return wholeOf(a[0]);
      case ScalarCode::EP_ROUND:
        return rounded(a, [&](const LinearForm& size) { return wholeOf(sum({0.5, {}}, 1, size)); });
      case ScalarCode::EP_ROUNDUP:
        return rounded(a, [&](const LinearForm& size) { return scaled(-1, wholeOf(scaled(-1, size))); });
      case ScalarCode::EP_ROUNDDOWN:
        return rounded(a, [&](const LinearForm& size) { return wholeOf(size); });
      case ScalarCode::MOD:
        return sum(a[0], -1, product(a[1], wholeOf(quotient(a[0], a[1]))));
      case ScalarCode::WRAP:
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
        return isAsWritten_ ? sum({1, {}}, -1, order(a[1], a[0])) : order(a[0], a[1]);
      case ScalarCode::LTHAN:
        return isAsWritten_ ? sum({1, {}}, -1, order(a[0], a[1])) : order(a[1], a[0]);
      case ScalarCode::NOT:
        return sum({1, {}}, -1, truth(a[0]));
      case ScalarCode::AND:
        return add({Relation::Smallest, 0, variableOf(truth(a[0])), variableOf(truth(a[1]))});
      case ScalarCode::OR:
        return add({Relation::Largest, 0, variableOf(truth(a[0])), variableOf(truth(a[1]))});
      default:
        break;
    }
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
    const std::optional<UnivariateFunction> curve = UnivariateFunction::ofTable(function, constants, place);
    if (!curve) throw NotUnderstood{};
    return univariate(*curve, a[place]);
  }

  // Of 1 after so many periods at this rate.
  LinearForm presentValue(const LinearForm& rate, const LinearForm& periods) {
    const LinearForm growth = univariate(UnivariateFunction::logarithm(), sum({1, {}}, 1, rate));
    return univariate(UnivariateFunction::exponential(), scaled(-1, product(periods, growth)));
  }

  const NBmodel& model_;
  const ModelData& data_;
  Relations& form_;
  const bool isAsWritten_;
  const Origins origins_;
  std::vector<LinearForm> nodes_;  // of the function at hand
  std::vector<bool> optional_;
};

}  // namespace

std::optional<Relations> makeRelations(const NBmodel& model, const ModelData& data) {
  Relations form;
  try {
    RelationBuilder(model, data, form, false).build();
  } catch (NotUnderstood) {
    return {};
  }
  return form;
}

Relations relationsOf(const NBmodel& model, const ModelData& data, Origins origins) {
  Relations form;
  RelationBuilder(model, data, form, true, origins).build();
  return form;
}

Relations summandsOf(const NBmodel& model, const ModelData& data) {
  Relations form;
  RelationBuilder(model, data, form, true).buildSummands();
  return form;
}

Box columnBounds(const ModelData& data) {
  const auto between = [](double lower, double upper) {
    return Interval{isInfinite(lower) ? -UNLIMITED : lower, isInfinite(upper) ? UNLIMITED : upper};
  };
  Box box;
  for (int j = 0; j < data.columns; ++j) box.push_back(between(data.lower[j], data.upper[j]));
  for (const SemiContinuous& semi : data.semiContinuous)
    box[semi.column] =
        common(box[semi.column], between(std::min(semi.lower, 0.0), std::max(semi.upper, 0.0)));
  for (const AllDifferent& set : data.allDifferent)
    for (const int column : set.columns) box[column] = common(box[column], between(set.lower, set.upper));
  return box;
}

double logarithmicMean(double a, double b, double* slopes) {
  const NumericFunction& function = *findByScalarCode(ScalarCode::EP_LMTD);
  const double arguments[] = {a, b};
  const NumericResult mean = function.value(arguments, 2);
  const bool isDefined = mean.ok() && (!slopes || differentiate(function, arguments, 2, slopes, nullptr));
  return isDefined ? mean.value : std::nan("");
}

bool completeValues(const Relations& form, std::vector<double>& values) {
  values.resize(form.variables());
  for (const Relation& relation : form.relations) {
    const double first = relation.first < 0 ? 0 : values[relation.first],
                 second = relation.second < 0 ? 0 : values[relation.second];
    double& result = values[relation.result];
    switch (relation.kind) {
      case Relation::Sum: {
        result = relation.constant;
        double size = std::abs(result);
        for (const LinearTerm& term : relation.terms) {
          const double value = term.coefficient * values[term.column];
          result += value;
          size += std::abs(value);
        }
        result = settledSum(result, size);  // comparisons forgive rounding errors
        break;
      }
      case Relation::Univariate:
        result = form.functions[relation.function].value(first);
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
      case Relation::Choice:
        result = first != 0 ? second : values[relation.third];
        break;
      case Relation::Integral:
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
      if (!relation.optional) return false;
      result = 0;
    }
  }
  return true;
}

}  // namespace karst::nimba
