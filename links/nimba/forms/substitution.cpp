#include "links/nimba/forms/substitution.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <unordered_map>

#include "links/nimba/displayed_values.h"
#include "links/nimba/rows/evaluation.h"
#include "links/nimba/rows/row_code.h"

namespace karst::nimba {
namespace {

constexpr double ROOM = 1e-6;  // by which a column may be outside its bounds

// The nonzeros of the Jacobian by row and by column.
class Occurrences {
 public:
  explicit Occurrences(const ProblemEvaluation& evaluation, const ModelData& data)
      : places_(evaluation.jacobianPlaces()), rowStart_(data.rows + 1), columnStart_(data.columns + 1) {
    for (const Position& place : places_) {
      ++rowStart_[place.row + 1];
      ++columnStart_[place.column + 1];
    }
    std::partial_sum(rowStart_.begin(), rowStart_.end(), rowStart_.begin());
    std::partial_sum(columnStart_.begin(), columnStart_.end(), columnStart_.begin());
    byColumn_.resize(places_.size());
    std::vector<int> next(columnStart_.begin(), columnStart_.end() - 1);
    for (size_t i = 0; i < places_.size(); ++i)
      byColumn_[next[places_[i].column]++] = static_cast<int>(i);  // places go row by row
  }

  std::span<const Position> ofRow(int row) const {
    return {places_.data() + rowStart_[row], places_.data() + rowStart_[row + 1]};
  }
  // Indices of the places of a column.
  std::span<const int> ofColumn(int column) const {
    return {byColumn_.data() + columnStart_[column], byColumn_.data() + columnStart_[column + 1]};
  }
  int rowOf(int place) const { return places_[place].row; }

 private:
  const std::vector<Position>& places_;
  std::vector<int> rowStart_, columnStart_, byColumn_;
};

class Simplifier {
 public:
  Simplifier(const NBmodel& model, const Occurrences& occurrences, SubstitutedForm& form)
      : model_(model),
        occurrences_(occurrences),
        form_(form),
        data_(form.model.data),
        free_(data_.columns, true),
        used_(data_.rows) {
    for (const SpecialSet& set : data_.sets) keep(set.columns);
    for (const AllDifferent& set : data_.allDifferent) keep(set.columns);
    for (const SemiContinuous& semi : data_.semiContinuous) free_[semi.column] = false;
  }

  // False when the problem stays as it is.
  bool run() {
    std::vector<SubstitutedForm::Definition>& definitions = form_.definitions;
    replaceObjective();
    const size_t named = definitions.size();
    replaceResiduals();
    // The definitions of the objective's own columns depend on the residuals.
    std::rotate(definitions.begin(), definitions.begin() + named, definitions.end());
    for (const SubstitutedForm::Definition& definition : definitions) empty(definition.row);
    return !definitions.empty();
  }

 private:
  void keep(const std::vector<int>& columns) {
    for (const int column : columns) free_[column] = false;
  }

  int addNumber(double number) {
    data_.code.numbers.push_back(number);
    return static_cast<int>(data_.code.numbers.size()) - 1;
  }

  CodeSpan put(const std::vector<int>& words) {
    std::vector<int>& all = data_.code.words;
    const CodeSpan place{static_cast<int>(all.size()), static_cast<int>(words.size())};
    all.insert(all.end(), words.begin(), words.end());
    return place;
  }

  // A row that always holds.
  void empty(int row) {
    data_.code.rows[row] = put({ScalarCode::PUSHNUM, addNumber(-1)});
    data_.rowType[row] = 'L';
  }

  using Meanings = std::unordered_map<int, std::vector<int>>;  // words by column

  // The code with these words in place of the columns.
  std::vector<int> substituted(const CodeSpan& place, const Meanings& meanings) const {
    const std::span<const int> words = data_.code.at(place);
    std::vector<int> result;
    RowStep step;
    for (int position = 0; position < place.length;) {
      const int start = position;
      if (!readStep(words, position, step)) break;
      const auto meaning =
          step.code == ScalarCode::PUSHVAR ? meanings.find(words[start + 1]) : meanings.end();
      if (meaning != meanings.end())
        result.insert(result.end(), meaning->second.begin(), meaning->second.end());
      else
        result.insert(result.end(), words.begin() + start, words.begin() + position);
    }
    return result;
  }

  bool isNonlinear(int column, int row) const {
    if (model_.nonlinear)
      if (const RowFunction* function = functionOf(*model_.nonlinear, row))
        return std::binary_search(function->columns.begin(), function->columns.end(), column);
    return std::any_of(model_.data.quadratic.begin(), model_.data.quadratic.end(), [&](const auto& term) {
      return term.row == row && (term.column1 == column || term.column2 == column);
    });
  }

  bool isNonlinear(int row) const {
    return (model_.nonlinear && functionOf(*model_.nonlinear, row)) ||
           std::any_of(model_.data.quadratic.begin(), model_.data.quadratic.end(),
                       [&](const auto& term) { return term.row == row; });
  }

  // Replaces columns of the objective by their definitions.
  void replaceObjective() {
    constexpr int mostColumns = 64;  // a longer objective has no columns that only name a function
    const std::vector<double>& cost = model_.data.cost;
    if (data_.columns - std::count(cost.begin(), cost.end(), 0.0) > mostColumns) return;
    Meanings meanings;
    for (int j = 0; j < data_.columns; ++j) {
      if (cost[j] == 0 || isNonlinear(j, -1)) continue;
      const int row = definitionOf(j);
      if (row >= 0 && isNonlinear(row) && !isNonlinear(j, row)) define(j, row, meanings);
    }
    putIntoObjective(meanings);
  }

  // Replaces thousands of residuals that all depend on the same few parameters, as in
  // "MIN = @SUM(OBS: E^2)": the problem that is left has only the parameters.
  void replaceResiduals() {
    constexpr int mostShared = 50, leastResiduals = 10;  // of these for each shared column
    std::vector<bool> isBent(data_.columns), isShared(data_.columns), isTaken(data_.rows);
    for (const RowFunction& function : rowFunctions(model_))
      if (function.row >= 0 && !used_[function.row])
        for (const int column : function.columns) isBent[column] = true;
    for (const QuadraticTerm& term : model_.data.quadratic)
      if (term.row >= 0 && !used_[term.row]) isBent[term.column1] = isBent[term.column2] = true;

    std::vector<SubstitutedForm::Definition> residuals;
    int shared = 0;
    for (const int column : columnsOfObjective()) {
      const int row = isBent[column] ? -1 : definitionOf(column);
      if (row < 0 || isTaken[row]) continue;
      isTaken[row] = true;
      residuals.push_back({row, column});
      for (const Position& place : occurrences_.ofRow(row))
        if (place.column != column && !isShared[place.column]) {
          isShared[place.column] = true;
          if (++shared > mostShared) return;
        }
    }
    if (residuals.size() < static_cast<size_t>(leastResiduals) * std::max(shared, 1)) return;
    Meanings meanings;
    for (const auto& [row, column] : residuals)
      if (!isShared[column]) define(column, row, meanings);
    putIntoObjective(meanings);
  }

  std::vector<int> columnsOfObjective() const {
    const std::span<const int> words = data_.code.at(data_.code.objective);
    std::vector<int> columns;
    RowStep step;
    for (int position = 0; position < static_cast<int>(words.size()) && readStep(words, position, step);)
      if (step.code == ScalarCode::PUSHVAR) columns.push_back(step.operands[0]);
    sortUnique(columns);
    return columns;
  }

  // The only row with the column, if that is an equation; else -1.
  int definitionOf(int column) const {
    if (!free_[column] || data_.columnType[column] != 'C') return -1;
    int found = -1;
    for (const int place : occurrences_.ofColumn(column)) {
      const int row = occurrences_.rowOf(place);
      if (used_[row]) continue;
      if (found >= 0 || data_.rowType[row] != 'E') return -1;
      found = row;
    }
    return found;
  }

  void define(int column, int row, Meanings& meanings) {
    const SparseMatrix& matrix = model_.data.matrix;
    double coefficient = 0;
    for (int k = matrix.start[column]; k < matrix.start[column + 1]; ++k)
      if (matrix.row[k] == row) coefficient = matrix.value[k];
    if (coefficient == 0 || used_[row]) return;
    used_[row] = true;
    std::vector<int> meaning =
        substituted(data_.code.rows[row], {{column, {ScalarCode::PUSHNUM, addNumber(0)}}});
    meaning.insert(meaning.end(), {ScalarCode::PUSHNUM, addNumber(-coefficient), ScalarCode::DIVIDE});
    meanings.emplace(column, std::move(meaning));
    data_.lower[column] = data_.upper[column] = 0;
    form_.definitions.push_back({row, column});
  }

  void putIntoObjective(const Meanings& meanings) {
    if (!meanings.empty()) data_.code.objective = put(substituted(data_.code.objective, meanings));
  }

  const NBmodel& model_;
  const Occurrences& occurrences_;
  SubstitutedForm& form_;
  ModelData& data_;
  std::vector<bool> free_;  // by column: in no set, and not semicontinuous
  std::vector<bool> used_;  // by row: defines a column of the objective
};

}  // namespace

std::optional<SubstitutedForm> substitutedForm(const NBmodel& model) {
  const ModelData& data = model.data;
  if (!isNonlinear(model) || data.code.rows.size() != static_cast<size_t>(data.rows)) return {};
  SubstitutedForm form(model);
  const ProblemEvaluation evaluation(form.model, data);
  const Occurrences occurrences(evaluation, data);
  if (!Simplifier(model, occurrences, form).run()) return {};
  if (!form.load(true)) return {};
  // The terms are enough for a quadratic model, which solvers copy often.
  if (!form.model.nonlinear && isConvex(form.model)) form.model.data.code = {};
  return form;
}

namespace {

// Computes the replaced columns from their equations. A second pass serves those that depend on others.
void valueDefinitions(const SubstitutedForm& form, NBmodel& model, ProblemEvaluation& evaluation,
                      const Occurrences& occurrences, Solution& solution) {
  std::vector<double> rows(model.data.rows), slopes(evaluation.jacobianPlaces().size());
  constexpr int levels = 2;
  for (int level = 0; level < levels; ++level) {
    if (!evaluation.rows(solution.primal.data(), rows.data()) ||
        !evaluation.jacobian(solution.primal.data(), slopes.data()))
      return;
    for (const auto& [row, column] : form.definitions)
      for (const int place : occurrences.ofColumn(column))
        if (occurrences.rowOf(place) == row && slopes[place] != 0)
          solution.primal[column] += (model.data.rhs[row] - rows[row]) / slopes[place];
  }
}

}  // namespace

bool SubstitutedForm::postsolve(NBmodel& given) {
  Solution& found = model.solution;
  const ModelData& data = given.data;
  const bool bounded = std::any_of(definitions.begin(), definitions.end(), [&](const auto& one) {
    return model.data.lower[one.column] == 0 && model.data.upper[one.column] == 0 &&
           !(isInfinite(data.lower[one.column]) && isInfinite(data.upper[one.column]));
  });
  given.solution = {};
  given.solution.status = NB_STATUS_UNKNOWN;
  if (found.status == NB_STATUS_UNBOUNDED && bounded) return false;
  if (!found.primal.empty()) {
    ProblemEvaluation evaluation(given, data);
    const Occurrences occurrences(evaluation, data);
    valueDefinitions(*this, given, evaluation, occurrences, found);
    found.dual.clear();
    if (!describePoint(given, data, found)) return false;
    for (const auto& [row, column] : definitions)
      if (found.primal[column] < data.lower[column] - ROOM ||
          found.primal[column] > data.upper[column] + ROOM)
        return false;
  }
  given.solution = std::move(found);
  given.progress = model.progress;
  return true;
}

}  // namespace karst::nimba
