#include "links/nimba/forms/substitution.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/rows/code_writer.h"
#include "links/nimba/rows/matrix.h"

namespace karst::nimba {
namespace {

// The columns of the objective that occur in one row only, a nonlinear equation, and there in a linear term.
std::vector<Definition> findDefinitions(const NBmodel& model) {
  constexpr long mostColumns = 64;  // a longer objective has no columns that only name a function
  const ModelData& data = model.data;
  if (data.columns - std::count(data.cost.begin(), data.cost.end(), 0.0) > mostColumns) return {};
  std::vector<int> others = nonlinearColumns(model);
  for (const SpecialSet& set : data.sets) others.insert(others.end(), set.columns.begin(), set.columns.end());
  for (const SemiContinuous& semi : data.semiContinuous) others.push_back(semi.column);
  for (const SemidefiniteMatrix& matrix : data.matrices)
    for (const SemidefiniteMatrix::Element& element : matrix.elements) others.push_back(element.column);
  sortUnique(others);

  std::vector<bool> isUsed = linearRows(model, data);
  std::vector<Definition> definitions;
  const SparseMatrix& matrix = data.matrix;
  for (int j = 0; j < data.columns; ++j) {
    const int place = matrix.start[j];
    if (data.cost[j] == 0 || data.columnType[j] != 'C' || matrix.start[j + 1] != place + 1) continue;
    const int row = matrix.row[place];
    if (isUsed[row] || data.rowType[row] != 'E' || std::binary_search(others.begin(), others.end(), j))
      continue;
    isUsed[row] = true;
    definitions.push_back({row, {j, matrix.value[place]}});
  }
  return definitions;
}

}  // namespace

std::optional<SubstitutedForm> substitutedForm(const NBmodel& model) {
  if (!isNonlinear(model) || model.data.code.rows.size() != static_cast<size_t>(model.data.rows)) return {};
  SubstitutedForm form(model);
  form.relaxed = findDefinitions(model);
  if (form.relaxed.empty()) return {};
  ModelData& data = form.model.data;
  Instructions& code = data.code;
  CodeWriter writer(code);
  // The equation is added to the objective, so many times that its column disappears there.
  writer.copy(code.objective);
  for (const auto& [row, column] : form.relaxed) {
    writer.copy(code.rows[row]);
    writer.pushNumber(-data.cost[column.column] / column.coefficient);
    writer.push({ScalarCode::MULTIPLY, ScalarCode::PLUS});
    data.lower[column.column] = data.upper[column.column] = 0;
  }
  code.objective = writer.cut();
  for (const Definition& definition : form.relaxed) {  // 0 = 0
    writer.pushNumber(0);
    code.rows[definition.row] = writer.cut();
  }
  if (!form.load(true)) return {};
  // The terms are enough for a quadratic model, which solvers copy often.
  if (!form.model.nonlinear && isConvex(form.model)) code = {};
  return form;
}

bool SubstitutedForm::postsolve(NBmodel& given) {
  constexpr double tolerance = 1e-6;
  Solution& found = model.solution;
  const ModelData& data = given.data;
  given.solution = {};
  given.solution.status = NB_STATUS_UNKNOWN;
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
