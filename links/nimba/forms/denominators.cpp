#include "links/nimba/forms/denominators.h"

#include <bit>
#include <map>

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
    return function.domain().low >= 0 || !std::isfinite(function.value(0));
  });
}

// One row's code, step by step, and those of its values that may become columns.
class RowSteps {
 public:
  RowSteps(const ModelData& data, const CodeSpan& place)
      : data_(data), code_(data.code), words_(code_.at(place)) {
    for (int at = 0; at < static_cast<int>(words_.size());) {
      Step step{static_cast<int>(steps_.size()), at, 0, {}};
      if (!readStep(words_, at, step.row)) return;
      step.end = at;
      if (step.row.code == ScalarCode::MARKER) continue;
      for (int i = 0; i < step.row.arguments; ++i) step.first = steps_[step.first - 1].first;
      steps_.push_back(step);
    }
    for (int i = 0; i < static_cast<int>(steps_.size()); ++i) findArguments(i);
  }

  // The last steps of the values, each behind those within it.
  const std::vector<int>& arguments() const { return arguments_; }

  // The words of a value, with its numbers in place.
  std::vector<std::uint64_t> key(int last) const {
    std::vector<std::uint64_t> key;
    for (int i = steps_[last].first; i <= last; ++i) {
      const RowStep& step = steps_[i].row;
      key.push_back(step.code);
      for (const int operand : step.operands)
        key.push_back(step.code == ScalarCode::PUSHNUM ? std::bit_cast<std::uint64_t>(code_.numbers[operand])
                                                       : operand);
    }
    return key;
  }

  // Copies the row, or else the value that ends with a step, with columns in place of the values within it.
  // `columnOf` gives -1 for those that stay.
  template <class ColumnOf>
  void write(CodeWriter& writer, ColumnOf columnOf, int last = -1) const {
    const int end = last < 0 ? static_cast<int>(words_.size()) : steps_[last].end;
    int at = last < 0 ? 0 : steps_[steps_[last].first].start;
    std::vector<std::pair<int, int>> taken;  // where a value begins, and its last step
    for (const int argument : arguments_)
      if (const int start = steps_[steps_[argument].first].start;
          argument != last && start >= at && steps_[argument].end <= end && columnOf(argument) >= 0)
        taken.emplace_back(start, argument);
    std::ranges::sort(taken, [](const auto& a, const auto& b) {
      return a.first != b.first ? a.first < b.first : a.second > b.second;
    });
    for (const auto& [start, argument] : taken) {
      if (start < at) continue;  // within another one
      writer.copy(words_.subspan(at, start - at));
      writer.push({ScalarCode::PUSHVAR, columnOf(argument)});
      at = steps_[argument].end;
    }
    writer.copy(words_.subspan(at, end - at));
  }

 private:
  struct Step {
    int first;       // the first step of its arguments
    int start, end;  // where its words stand
    RowStep row;
  };

  bool isEvenPower(const Step& step, int exponent) const {
    return step.row.code == ScalarCode::SQR ||
           (step.row.code == ScalarCode::POWER && isWholePower(exponent) && isEven(numberOf(exponent)));
  }
  bool isWholePower(int exponent) const {
    return steps_[exponent].row.code == ScalarCode::PUSHNUM && numberOf(exponent) >= 0 &&
           isWhole(numberOf(exponent));
  }
  double numberOf(int step) const { return code_.numbers[steps_[step].row.operands[0]]; }

  void findArguments(int at) {
    const int last = at - 1;
    switch (steps_[at].row.code) {
      case ScalarCode::DIVIDE:
        return takeFactors(last);
      case ScalarCode::POWER:
        if (!isWholePower(last)) take(steps_[last].first - 1);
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
    if (row.code == ScalarCode::PUSHNUM) return;
    if (row.code == ScalarCode::PUSHVAR &&
        !hasBothSigns({data_.lower[row.operands[0]], data_.upper[row.operands[0]]}))
      return;
    const auto place = std::ranges::lower_bound(arguments_, step);
    if (place == arguments_.end() || *place != step) arguments_.insert(place, step);
  }
  // A product is 0 where one of its factors is.
  void takeFactors(int step) {
    std::vector<int> open{step};
    while (!open.empty()) {
      const int factor = open.back(), last = factor - 1;
      open.pop_back();
      const int code = steps_[factor].row.code;
      if (code == ScalarCode::MULTIPLY)
        open.insert(open.end(), {steps_[last].first - 1, last});
      else if (code == ScalarCode::NEGATE)
        open.push_back(last);
      else if (!isEvenPower(steps_[factor], last))
        take(factor);
    }
  }

  const ModelData& data_;
  const Instructions& code_;
  const std::span<const int> words_;
  std::vector<Step> steps_;
  std::vector<int> arguments_;
};

class DenominatorWriter {
 public:
  explicit DenominatorWriter(const NBmodel& model) : model_(model) {
    const Instructions& code = model.data.code;
    for (int row = -1; row < model.data.rows; ++row) {
      rows_.emplace_back(model.data, row < 0 ? code.objective : code.rows[row]);
      for (const int argument : rows_.back().arguments())
        if (values_.try_emplace(rows_.back().key(argument), static_cast<int>(places_.size())).second)
          places_.push_back({row, argument});
    }
    signs_.assign(places_.size(), 1);
  }

  std::optional<DenominatorForm> write() {
    if (places_.empty()) return {};
    {
      // First all of them are columns without limits.
      std::optional<DenominatorForm> trial = written(false);
      if (!trial) return {};
      findSigns(trial->model);
    }
    if (std::ranges::count(signs_, 0) == static_cast<long>(signs_.size())) return {};
    std::optional<DenominatorForm> form = written(true);
    if (form && isConvex(model_) && !isConvex(form->model)) return {};
    return form;
  }

 private:
  struct Place {
    int row, argument;
  };

  void findSigns(const NBmodel& trial) {
    const Relations relations = relationsOf(trial, trial.data);
    const Box limits = rangesOf(relations);
    std::optional<SignFinder> finder;
    for (size_t i = 0; i < signs_.size(); ++i) {
      const int column = model_.data.columns + static_cast<int>(i);
      const BoundedRow& definition = relations.rows[model_.data.rows + i];
      LinearForm value{-definition.low, definition.terms};
      std::erase_if(value.terms, [&](const LinearTerm& term) { return term.column == column; });
      signs_[i] = 0;
      if (!hasBothSigns(rangeOf(value, limits))) continue;
      if (!finder) finder.emplace(relations);
      signs_[i] = finder->signOf(value);
    }
  }

  std::optional<DenominatorForm> written(bool hasLimits) const {
    DenominatorForm form(model_);
    ModelData& data = form.model.data;
    data.code = {};
    data.code.numbers = model_.data.code.numbers;
    std::vector<int> columns;
    for (const int sign : signs_) columns.push_back(sign == 0 ? -1 : data.columns++);
    CodeWriter writer(data.code);
    const auto rowAt = [&](int row) -> const RowSteps& { return rows_[row + 1]; };
    const auto columnsIn = [&](int row) {
      return [&, row](int argument) { return columns[values_.at(rowAt(row).key(argument))]; };
    };
    for (int row = -1; row < model_.data.rows; ++row) {
      rowAt(row).write(writer, columnsIn(row));
      const CodeSpan code = writer.cut();
      if (row < 0)
        data.code.objective = code;
      else
        data.code.rows.push_back(code);
    }
    for (size_t i = 0; i < places_.size(); ++i) {
      if (columns[i] < 0) continue;
      const auto [row, argument] = places_[i];
      rowAt(row).write(writer, columnsIn(row), argument);
      writer.push({ScalarCode::PUSHVAR, columns[i], ScalarCode::MINUS});
      data.code.rows.push_back(writer.cut());
      data.rowType.push_back('E');
      data.columnType.push_back('C');
      data.lower.push_back(hasLimits && signs_[i] > 0 ? 0 : -NB_INFINITY);
      data.upper.push_back(hasLimits && signs_[i] < 0 ? 0 : NB_INFINITY);
      form.owners.push_back(row);
      ++data.rows;
    }
    dropText(data);
    if (!form.load(true)) return {};
    return form;
  }

  const NBmodel& model_;
  std::vector<RowSteps> rows_;  // the objective first
  std::map<std::vector<std::uint64_t>, int> values_;
  std::vector<Place> places_;  // by value: where it stands first
  std::vector<int> signs_;     // by value; 0 = it stays as it is written
};

}  // namespace

std::optional<DenominatorForm> denominatorForm(const NBmodel& model) {
  if (!model.nonlinear || model.data.code.rows.size() != static_cast<size_t>(model.data.rows) ||
      !mayCrossPole(model))
    return {};
  return DenominatorWriter(model).write();
}

bool DenominatorForm::postsolve(NBmodel& given) {
  Solution& found = model.solution;
  const ModelData& data = given.data;
  if (found.errorRow >= data.rows) found.errorRow = owners[found.errorRow - data.rows];
  if (!found.primal.empty()) found.primal.resize(data.columns);
  if (!found.dual.empty()) found.dual.resize(data.rows);
  if (!found.primal.empty() && !describePoint(given, data, found)) return false;
  given.solution = std::move(found);
  given.progress = model.progress;
  return true;
}

}  // namespace karst::nimba
