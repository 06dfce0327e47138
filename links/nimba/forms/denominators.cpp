/*
 * Finds values in denominators, logarithms, roots and powers whose sign the rows settle but limits
 * don't, and rewrites the model with a column for each, limited at 0. `RowSteps` splits the code
 * of the objective and each row into steps and lists candidates; `DenominatorWriter` gives equal
 * ones a common number. It writes the model twice: first with a free column for every value, from
 * which the signs are found, then with columns only where a sign was found. `postsolve` cuts the
 * additions off and evaluates the point in the given model.
 */
#include "links/nimba/forms/denominators.h"

#include <bit>
#include <map>
#include <ranges>

#include "links/nimba/point_evaluation.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/relations/sign_finder.h"
#include "links/nimba/rows/code_writer.h"

namespace karst::nimba {
namespace {

// What limits alone leave to each variable.
Box rangesOf(const Relations& relations) {
  Box box = relations.box;
  for (const Relation& relation : relations.relations)
    box[relation.result] = common(box[relation.result], resultRange(relations, relation, box));
  return box;
}

// Strict on both sides: a range such as 0..5 counts as one sign, since its limit already stands at
// 0.
bool hasBothSigns(const Interval& values) {
  return values.low < 0 && values.high > 0;
}

// Whether limits alone leave an argument on both sides of 0 where its function has a value on one of them
// only, or none at 0.
bool mayCrossPole(const NBmodel& model) {
  const Relations relations = relationsOf(model, model.data);
  const Box box = rangesOf(relations);
  return std::ranges::any_of(relations.relations, [&](const Relation& relation) {
    if (relation.kind == Relation::Quotient) return hasBothSigns(box[relation.second]);
    if (relation.kind != Relation::Univariate || !hasBothSigns(box[relation.first])) return false;
    const UnivariateFunction& function = relations.functions[relation.function];
    // Catches functions that begin at 0 or later, such as roots and logarithms, and those without
    // a finite value at 0, such as a negative power.
    return function.domain().low >= 0 || !std::isfinite(function.value(0));
  });
}

// A value that may become a column: what a row's code says up to the step `last`.
struct Argument {
  int last;
  int value;  // equal ones share one number
};

// One row's code, step by step.
class RowSteps {
 public:
  RowSteps(const ModelData& data, const CodeSpan& place)
      : data_(data), code_(data.code), words_(code_.at(place)) {
    for (int at = 0; at < static_cast<int>(words_.size());) {
      Step step{static_cast<int>(steps_.size()), at, 0, {}};
      // Code that can't be read leaves the candidates empty, since they are sought only after the
      // loop. The row is then copied as it stands.
      if (!readStep(words_, at, step.row)) return;
      step.end = at;
      if (step.row.code == ScalarCode::MARKER) continue;
      // The code is postfix: each argument ends just before the next one begins, so the walk goes
      // back from argument to argument. For a b +, the sum at step 2 goes to step 1, then to step
      // 0, its first.
      for (int i = 0; i < step.row.arguments; ++i) step.first = steps_[step.first - 1].first;
      steps_.push_back(step);
    }
    for (int i = 0; i < static_cast<int>(steps_.size()); ++i) findArguments(i);
    // The order by last step is what both searches in `write` rely on, and it puts inner values
    // before those that contain them.
    std::ranges::sort(arguments, {}, &Argument::last);
    const auto twice = std::ranges::unique(arguments, {}, &Argument::last);
    arguments.erase(twice.begin(), twice.end());
  }

  std::vector<Argument> arguments;  // each behind those within it

  // The words of a value, with its numbers in place.
  std::vector<std::uint64_t> key(const Argument& argument) const {
    std::vector<std::uint64_t> key;
    for (int i = steps_[argument.last].first; i <= argument.last; ++i) {
      const RowStep& step = steps_[i].row;
      key.push_back(step.code);
      // Numbers are compared by their bits instead of their place in the list, so x + 2 is
      // recognised even if its 2 is stored twice. Order counts: x + y and y + x have different
      // keys.
      for (const int operand : step.operands)
        key.push_back(step.code == ScalarCode::PUSHNUM ? std::bit_cast<std::uint64_t>(code_.numbers[operand])
                                                       : operand);
    }
    return key;
  }

  // Copies the row, with columns in place of the values that have one.
  void write(CodeWriter& writer, const std::vector<int>& columns) const {
    write(writer, columns, arguments, 0, static_cast<int>(words_.size()));
  }
  // The same with one of its values.
  void write(CodeWriter& writer, const std::vector<int>& columns, const Argument& whole) const {
    const Step& last = steps_[whole.last];
    // The range ends before the value itself. Otherwise its column would replace it in its own
    // definition, which would then say column - column = 0.
    const auto begin = std::ranges::lower_bound(arguments, last.first, {}, &Argument::last),
               end = std::ranges::lower_bound(arguments, whole.last, {}, &Argument::last);
    write(writer, columns, {begin, end}, steps_[last.first].start, last.end);
  }

 private:
  struct Step {
    int first;       // the first step of its arguments
    int start, end;  // where its words stand
    RowStep row;
  };

  void write(CodeWriter& writer, const std::vector<int>& columns, std::span<const Argument> within, int start,
             int end) const {
    // From the end, so that the outermost ones come first.
    std::vector<Argument> taken;
    int next = static_cast<int>(steps_.size());
    for (const Argument& argument : std::views::reverse(within)) {
      // A value that reaches into one already taken lies inside it and vanishes with it. In the
      // root of 1 / (y - z), the column for the quotient hides y - z, which reappears in the
      // quotient's own definition.
      if (argument.last >= next || columns[argument.value] < 0) continue;
      taken.push_back(argument);
      next = steps_[argument.last].first;
    }
    // They were gathered from the back, so this goes forwards: the words before each value are
    // copied, its column is pushed, and copying resumes behind it.
    for (const Argument& argument : std::views::reverse(taken)) {
      const Step& last = steps_[argument.last];
      writer.copy(words_.subspan(start, steps_[last.first].start - start));
      writer.push({ScalarCode::PUSHVAR, columns[argument.value]});
      start = last.end;
    }
    writer.copy(words_.subspan(start, end - start));
  }

  bool isNumber(int step) const { return steps_[step].row.code == ScalarCode::PUSHNUM; }
  double numberOf(int step) const { return code_.numbers[steps_[step].row.operands[0]]; }
  // Constant whole exponents from 0 upwards are defined for bases of either sign, so such a base
  // needs no column.
  bool isPolynomial(int exponent) const {
    return isNumber(exponent) && numberOf(exponent) >= 0 && isWhole(numberOf(exponent));
  }

  void findArguments(int at) {
    const int last = at - 1;
    switch (steps_[at].row.code) {
      case ScalarCode::DIVIDE:
        return takeFactors(last);
      case ScalarCode::POWER:
        // The exponent is the last argument, so the base ends one step before the exponent's
        // first.
        if (!isPolynomial(last)) take(steps_[last].first - 1);
        return;
      case ScalarCode::LN:
      case ScalarCode::LOG10:
      case ScalarCode::SQRT:
        return take(last);
      default:
        return;
    }
  }
  void take(int step) {
    const RowStep& row = steps_[step].row;
    const bool isColumn = row.code == ScalarCode::PUSHVAR;
    // A number can't change its sign, and a plain column that limits keep on one side already has
    // what a new one would give. The -1 stands until `DenominatorWriter` numbers the value.
    if (!isNumber(step) &&
        !(isColumn && !hasBothSigns({data_.lower[row.operands[0]], data_.upper[row.operands[0]]})))
      arguments.push_back({step, -1});
  }
  // A product is 0 where one of its factors is; what is squared has one sign.
  void takeFactors(int step) {
    // Splits the product so that each factor gets a sign of its own: in 1 / -(u v²), only u is
    // taken, as the minus is passed through and the square left out.
    std::vector<int> open{step};
    while (!open.empty()) {
      const int factor = open.back(), last = factor - 1;
      open.pop_back();
      const int code = steps_[factor].row.code;
      if (code == ScalarCode::MULTIPLY)
        open.insert(open.end(), {steps_[last].first - 1, last});
      else if (code == ScalarCode::NEGATE)
        open.push_back(last);
      else if (code != ScalarCode::SQR &&
               !(code == ScalarCode::POWER && isPolynomial(last) && isEven(numberOf(last))))
        take(factor);
    }
  }

  const ModelData& data_;
  const Instructions& code_;
  const std::span<const int> words_;
  std::vector<Step> steps_;
};

// Row -1 is the objective, so the steps of row r are at `rows_[r + 1]`. Values are numbered in
// order of first appearance, and that number also indexes `signs_`.
class DenominatorWriter {
 public:
  explicit DenominatorWriter(const NBmodel& model) : model_(model) {
    const Instructions& code = model.data.code;
    std::map<std::vector<std::uint64_t>, int> known;
    for (int row = -1; row < model.data.rows; ++row) {
      RowSteps& steps = rows_.emplace_back(model.data, row < 0 ? code.objective : code.rows[row]);
      for (Argument& argument : steps.arguments) {
        const auto [place, isNew] = known.try_emplace(steps.key(argument), static_cast<int>(values_.size()));
        argument.value = place->second;
        if (isNew) values_.push_back({row, argument});
      }
    }
    // Any sign other than 0 asks for a column, so the trial gets one for each value; the real
    // signs come from it.
    signs_.assign(values_.size(), 1);
  }

  std::optional<DenominatorForm> write() {
    if (values_.empty()) return {};
    {
      // First all of them are columns without limits.
      std::optional<DenominatorForm> trial = written(false);
      if (!trial) return {};
      findSigns(trial->model);
    }
    // With no sign found, the second writing would only repeat the given model.
    if (std::ranges::count(signs_, 0) == std::ssize(signs_)) return {};
    std::optional<DenominatorForm> form = written(true);
    // An equation that defines a column by a curved function can destroy convexity. A convex model
    // is worth more than the limits, so the form is dropped then.
    if (form && isConvex(model_) && !isConvex(form->model)) return {};
    return form;
  }

 private:
  struct Value {
    int row;  // where it stands first
    Argument argument;
  };

  void findSigns(const NBmodel& trial) {
    const Relations relations = relationsOf(trial, trial.data);
    const Box limits = rangesOf(relations);
    std::optional<SignFinder> finder;
    for (size_t i = 0; i < signs_.size(); ++i) {
      // Value i has this column and the i-th added row only because the trial leaves none out.
      const int column = model_.data.columns + static_cast<int>(i);
      const BoundedRow& definition = relations.rows[model_.data.rows + i];
      // Recovers the value from value - column = 0: for x - 3 the row reads x - column = 3, so its
      // limit with the sign turned is the constant -3, and the column's own term has to go.
      LinearForm value{-definition.low, definition.terms};
      std::erase_if(value.terms, [&](const LinearTerm& term) { return term.column == column; });
      signs_[i] = 0;
      // Where limits alone settle the sign, the value stays as written. The finder, which looks at
      // the rows, is built for the first value that needs it.
      if (!hasBothSigns(rangeOf(value, limits))) continue;
      if (!finder) finder.emplace(relations);
      signs_[i] = finder->signOf(value);
    }
  }

  std::optional<DenominatorForm> written(bool hasLimits) const {
    DenominatorForm form(model_);
    ModelData& data = form.model.data;
    data.code = {};
    // Copied words refer to numbers by their place, so the list has to be kept as it is while the
    // code is written anew.
    data.code.numbers = model_.data.code.numbers;
    std::vector<int> columns;
    // All columns are numbered before any row is written, because a row or a definition may
    // contain several values.
    for (const int sign : signs_) columns.push_back(sign == 0 ? -1 : data.columns++);
    CodeWriter writer(data.code);
    for (size_t i = 0; i < rows_.size(); ++i) {
      rows_[i].write(writer, columns);
      const CodeSpan code = writer.cut();
      if (i == 0)
        data.code.objective = code;
      else
        data.code.rows.push_back(code);
    }
    for (size_t i = 0; i < values_.size(); ++i) {
      if (columns[i] < 0) continue;
      // The definition is written with columns for the values within it, then completed to value -
      // column = 0. Its owner is -1 if the value stands first in the objective.
      rows_[values_[i].row + 1].write(writer, columns, values_[i].argument);
      writer.push({ScalarCode::PUSHVAR, columns[i], ScalarCode::MINUS});
      data.code.rows.push_back(writer.cut());
      data.rowType.push_back('E');
      data.columnType.push_back('C');
      data.lower.push_back(hasLimits && signs_[i] > 0 ? 0 : -NB_INFINITY);
      data.upper.push_back(hasLimits && signs_[i] < 0 ? 0 : NB_INFINITY);
      form.owners.push_back(values_[i].row);
      ++data.rows;
    }
    dropText(data);
    if (!form.load(true)) return {};
    return form;
  }

  const NBmodel& model_;
  std::vector<RowSteps> rows_;  // the objective first
  std::vector<Value> values_;
  std::vector<int> signs_;  // by value; 0 = it stays as it is written
};

}  // namespace

std::optional<DenominatorForm> denominatorForm(const NBmodel& model) {
  // The rewriting needs code for every row. The look at limits comes last, and spares models
  // without a doubtful sign both writings.
  if (!model.nonlinear || model.data.code.rows.size() != static_cast<size_t>(model.data.rows) ||
      !mayCrossPole(model))
    return {};
  return DenominatorWriter(model).write();
}

bool DenominatorForm::postsolve(NBmodel& given) {
  Solution& found = model.solution;
  const ModelData& data = given.data;
  // An error in an added equation is reported for the row its value came from. Given rows and
  // columns keep their places, so cutting off the ends is enough for the rest.
  if (found.errorRow >= data.rows) found.errorRow = owners[found.errorRow - data.rows];
  if (!found.primal.empty()) found.primal.resize(data.columns);
  if (!found.dual.empty()) found.dual.resize(data.rows);
  // The point has to be cut to the given columns before this. If it can't be described, the given
  // model keeps its former solution.
  if (!found.primal.empty() && !describePoint(given, data, found)) return false;
  given.solution = std::move(found);
  given.progress = model.progress;
  return true;
}

}  // namespace karst::nimba
