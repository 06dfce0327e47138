#include "links/nimba/forms/substitution.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/rows/code_writer.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {
namespace {

// Finds equations that define columns: nonlinear ones, each with a column that occurs in no other row, and in
// this one in a linear term.
class DefinitionFinder {
 public:
  // Functions of the rows from `firstRow` on may not contain the columns either; the objective is row -1.
  DefinitionFinder(const NBmodel& model, int firstRow)
      : data_(model.data), isKept_(data_.columns), isUsed_(linearRows(model, data_)) {
    for (const RowFunction& function : rowFunctions(model))
      if (function.row >= firstRow) keep(function.columns);
    for (const QuadraticTerm& term : data_.quadratic)
      if (term.row >= firstRow) isKept_[term.column1] = isKept_[term.column2] = true;
    for (const SpecialSet& set : data_.sets) keep(set.columns);
    for (const SemiContinuous& semi : data_.semiContinuous) isKept_[semi.column] = true;
    for (const SemidefiniteMatrix& matrix : data_.matrices)
      for (const SemidefiniteMatrix::Element& element : matrix.elements) isKept_[element.column] = true;
  }

  // The same equation defines one column only.
  std::optional<Definition> of(int column) {
    const SparseMatrix& matrix = data_.matrix;
    const int place = matrix.start[column];
    if (isKept_[column] || data_.columnType[column] != 'C' || matrix.start[column + 1] != place + 1)
      return {};
    const int row = matrix.row[place];
    if (isUsed_[row] || data_.rowType[row] != 'E') return {};
    isUsed_[row] = true;
    return Definition{row, {column, matrix.value[place]}};
  }

 private:
  void keep(const std::vector<int>& columns) {
    for (const int column : columns) isKept_[column] = true;
  }

  const ModelData& data_;
  std::vector<bool> isKept_;  // by column
  std::vector<bool> isUsed_;  // by row
};

// The columns of the objective's linear terms that an equation defines.
std::vector<Definition> findNames(const NBmodel& model) {
  constexpr long mostColumns = 64;  // a longer objective has no columns that only name a function
  const std::vector<double>& cost = model.data.cost;
  if (model.data.columns - std::count(cost.begin(), cost.end(), 0.0) > mostColumns) return {};
  DefinitionFinder finder(model, -1);
  std::vector<Definition> definitions;
  for (int j = 0; j < model.data.columns; ++j)
    if (const auto found = cost[j] != 0 ? finder.of(j) : std::nullopt) definitions.push_back(*found);
  return definitions;
}

std::vector<int> columnsOf(const Instructions& code, const CodeSpan& row) {
  const std::span<const int> words = code.at(row);
  std::vector<int> columns;
  RowStep step;
  for (int position = 0; readStep(words, position, step);)
    if (step.code == ScalarCode::PUSHVAR) columns.push_back(step.operands[0]);
  sortUnique(columns);
  return columns;
}

// The residuals of a fit: free columns of the objective, many more than the others in their equations.
std::vector<Definition> findResiduals(const NBmodel& model) {
  constexpr size_t mostShared = 50;
  const ModelData& data = model.data;
  DefinitionFinder finder(model, 0);
  std::vector<Definition> residuals;
  std::vector<int> shared;
  for (const int column : columnsOf(data.code, data.code.objective)) {
    if (!isInfinite(data.lower[column]) || !isInfinite(data.upper[column])) continue;
    const std::optional<Definition> found = finder.of(column);
    if (!found) continue;
    residuals.push_back(*found);
    for (const int other : columnsOf(data.code, data.code.rows[found->row]))
      if (other != column) shared.push_back(other);
    sortUnique(shared);
    if (shared.size() > mostShared) return {};
  }
  if (residuals.size() < 2 * shared.size()) return {};
  return residuals;
}

// Writes the objective and the rows of a form anew, in which columns have given way to their definitions.
class Substitution {
 public:
  explicit Substitution(SubstitutedForm& form) : form_(form), data_(form.model.data), writer_(data_.code) {}

  // The equation is added to the objective, so many times that its column disappears there.
  bool replaceNames(const std::vector<Definition>& names) {
    writer_.copy(data_.code.objective);
    for (const auto& [row, term] : names) {
      writer_.copy(data_.code.rows[row]);
      writer_.pushNumber(-data_.cost[term.column] / term.coefficient);
      writer_.push({ScalarCode::MULTIPLY, ScalarCode::PLUS});
    }
    return finish(names);
  }

  // In the objective's code, equations without their columns take the place of these.
  bool replaceResiduals(const std::vector<Definition>& residuals) {
    std::vector<const Definition*> definitionOf(data_.columns);
    for (const Definition& residual : residuals) definitionOf[residual.term.column] = &residual;
    const int zero = static_cast<int>(data_.code.numbers.size());
    data_.code.numbers.push_back(0);
    const auto copy = [&](const CodeSpan& span, auto pushColumn) {
      RowStep step;
      for (int position = span.start, start = position; position < span.start + span.length;
           start = position) {
        if (!readStep(data_.code.words, position, step)) return;
        if (step.code == ScalarCode::PUSHVAR && definitionOf[step.operands[0]])
          pushColumn(*definitionOf[step.operands[0]]);
        else
          writer_.copy({start, position - start});
      }
    };
    copy(data_.code.objective, [&](const Definition& residual) {
      copy(data_.code.rows[residual.row], [&](const Definition&) {
        writer_.push({ScalarCode::PUSHNUM, zero});
      });
      writer_.pushNumber(-1 / residual.term.coefficient);
      writer_.push({ScalarCode::MULTIPLY});
    });
    return finish(residuals);
  }

 private:
  bool finish(const std::vector<Definition>& definitions) {
    data_.code.objective = writer_.cut();
    for (const auto& [row, term] : definitions) {  // 0 = 0
      writer_.pushNumber(0);
      data_.code.rows[row] = writer_.cut();
      data_.lower[term.column] = data_.upper[term.column] = 0;
    }
    form_.relaxed.insert(form_.relaxed.end(), definitions.begin(), definitions.end());
    return form_.load(true);
  }

  SubstitutedForm& form_;
  ModelData& data_;
  CodeWriter writer_;
};

}  // namespace

std::optional<SubstitutedForm> substitutedForm(const NBmodel& model) {
  if (!isNonlinear(model) || model.data.code.rows.size() != static_cast<size_t>(model.data.rows)) return {};
  SubstitutedForm form(model);
  if (const std::vector<Definition> names = findNames(model);
      !names.empty() && !Substitution(form).replaceNames(names))
    return {};
  if (const std::vector<Definition> residuals = findResiduals(form.model);
      !residuals.empty() && !Substitution(form).replaceResiduals(residuals))
    return {};
  if (form.relaxed.empty()) return {};
  // The terms are enough for a quadratic model, which solvers copy often.
  if (!form.model.nonlinear && isConvex(form.model)) form.model.data.code = {};
  return form;
}

bool SubstitutedForm::postsolve(NBmodel& given) {
  constexpr double tolerance = 1e-6;
  Solution& found = model.solution;
  const ModelData& data = given.data;
  given.solution = {};
  given.solution.status = NB_STATUS_UNKNOWN;
  if (found.status == NB_STATUS_NUMERIC_ERROR) return false;  // the row without a value is to be named
  if (found.status == NB_STATUS_UNBOUNDED && std::ranges::any_of(relaxed, [&](const Definition& one) {
        return !isInfinite(data.lower[one.term.column]) || !isInfinite(data.upper[one.term.column]);
      }))
    return false;
  if (!found.primal.empty()) {
    if (!found.dual.empty())
      for (const auto& [row, term] : relaxed) found.dual[row] = data.cost[term.column] / term.coefficient;
    if (!moveOntoEquations(given, relaxed, found) || std::ranges::any_of(relaxed, [&](const Definition& one) {
          return std::abs(found.slack[one.row] / one.term.coefficient) > tolerance;
        }))
      return false;
  }
  given.solution = std::move(found);
  given.progress = model.progress;
  return true;
}

}  // namespace karst::nimba
