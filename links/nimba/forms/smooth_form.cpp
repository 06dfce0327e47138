/*
 * Builds models in which bends or steps of the rows give way to other code and added rows, and
 * takes what was found for such a form back to the given model. The kinds of form share one
 * routine, which rewrites a copy of the model row by row and then goes through the rows this adds.
 * No form comes back when no code changed, so callers must be ready for that. Where equations were
 * relaxed or steps replaced, an optimum counts only if its point holds up in the given model.
 */
#include "links/nimba/forms/smooth_form.h"

#include <utility>

#include "links/nimba/forms/bend_remover.h"
#include "links/nimba/nonlinear/point_figures.h"
#include "links/nimba/parameters.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {
namespace {

Harm harmOf(char rowType) {
  return rowType == 'L' ? Harm::Larger : rowType == 'G' ? Harm::Smaller : Harm::Unknown;
}

// What rows and sets leave to the columns, as readers see it. Nothing where that is no point.
std::optional<ModelData> regionOf(const NBmodel& model) {
  ModelData region = model.data;
  if (!narrowByFunctions(model, region)) return {};
  region.lower = asRead(model.data, std::move(region.lower));
  region.upper = asRead(model.data, std::move(region.upper));
  return region;
}

// By row: whether it has a column that no other row has. Such a row binds wherever the column costs anything.
std::vector<bool> rowsWithOwnColumn(const ModelData& data) {
  std::vector<bool> hasOwn(data.rows);
  const SparseMatrix& matrix = data.matrix;
  for (int j = 0; j < data.columns; ++j)
    if (matrix.start[j + 1] == matrix.start[j] + 1) hasOwn[matrix.row[matrix.start[j]]] = true;
  return hasOwn;
}

// With a point, only steps go: what they are worth there takes their place.
std::optional<SmoothForm> withoutBends(const NBmodel& model, bool relax, const ModelData& region,
                                       bool takesRoots = false, const std::vector<double>* point = nullptr) {
  const bool hasCode = !model.data.code.words.empty();  // a component of another model has none
  if (!model.nonlinear || !hasCode) return {};
  SmoothForm form(model);
  ModelData& data = form.model.data;
  Instructions& code = data.code;
  BendRemover remover(data, region);
  remover.takesRoots = takesRoots;
  remover.point = point;
  remover.relativeGap = realParameter(model, Parameter::LinearizationDelta);
  const auto put = [&](const std::vector<int>& words) {
    // New words go to the end, and a place is a start and a length, so the places of other rows
    // stay right. Views from wordsAt may not, because the words can move as they grow.
    const CodeSpan place{static_cast<int>(code.words.size()), static_cast<int>(words.size())};
    code.words.insert(code.words.end(), words.begin(), words.end());
    return place;
  };
  const auto wordsAt = [&](const CodeSpan& place) {
    return std::span<const int>(code.words).subspan(place.start, place.length);
  };
  bool isRewritten = false;
  const auto rewrite = [&](CodeSpan& place, int source, bool alwaysBinds) {
    const std::vector<int> words = remover.rewrite(source, alwaysBinds);
    isRewritten |= !std::ranges::equal(words, wordsAt(place));
    place = put(words);
  };
  const std::vector<bool> hasOwnColumn = rowsWithOwnColumn(model.data);
  const auto rewriteRow = [&](int row, int source) {
    CodeSpan& place = code.rows[row];
    const bool alwaysBinds = row < model.data.rows && hasOwnColumn[row];
    if (remover.find(wordsAt(place), harmOf(data.rowType[row])) > 0) rewrite(place, source, alwaysBinds);
    if (data.rowType[row] == 'E' && relax) {
      // An equation is relaxed only when the search succeeds for one direction of harm and not for
      // the other. With larger harm alone it becomes an 'L' row; with both or neither it stays an
      // equation.
      const size_t above = remover.find(wordsAt(place), Harm::Larger),
                   below = remover.find(wordsAt(place), Harm::Smaller);
      if ((above > 0) == (below > 0)) return;
      data.rowType[row] = above > 0 ? 'L' : 'G';
      form.relaxed.push_back(row);
      // The rewriting is told no direction and goes by the last search, which was for smaller
      // harm, so the one for larger harm is repeated.
      if (above > 0) remover.find(wordsAt(place), Harm::Larger);
      rewrite(place, source, alwaysBinds);
    }
  };
  for (const RowFunction& function : model.nonlinear->functions) {
    if (function.row >= 0)
      rewriteRow(function.row, function.row);
    else if (remover.find(wordsAt(code.objective), data.sense > 0 ? Harm::Larger : Harm::Smaller) > 0)
      rewrite(code.objective, function.row, true);
  }
  const std::vector<BendRows::Row>& added = remover.added.rows;
  if (!isRewritten) return {};

  for (size_t i = 0; i < added.size(); ++i) {  // grows while bends lie within bends
    // A copy, since rewriting this row can add others and move the elements of the list.
    const BendRows::Row row = added[i];
    code.rows.push_back(put(row.code));
    data.rowType.push_back(row.type);
    form.source.push_back(row.source);
    rewriteRow(data.rows++, row.source);
  }
  form.hasSteps = point != nullptr;
  data.names = {};
  data.property.clear();
  data.blocks = {};
  if (!form.load(true)) return {};
  return form;
}

// Whether all functions in the rows are of a kind.
template <class IsKnown>
bool hasOnly(const Nonlinear& rows, IsKnown isKnown) {
  return std::all_of(rows.functions.begin(), rows.functions.end(), [&](const RowFunction& function) {
    return std::all_of(function.nodes.begin(), function.nodes.end(), [&](const ExpressionNode& node) {
      if (node.kind == ExpressionNode::User) return false;
      return node.kind != ExpressionNode::Function || isKnown(node.function->scalarCode);
    });
  });
}

}  // namespace

std::optional<SmoothForm> smoothForm(const NBmodel& model, bool relax) {
  if (!model.nonlinear) return {};
  // When narrowing leaves no point, the limits of the model itself are used instead.
  const std::optional<ModelData> region = regionOf(model);
  return withoutBends(model, relax, region ? *region : model.data);
}

std::optional<SmoothForm> distanceForm(const NBmodel& model) {
  const auto isKnown = [](int code) { return code == ScalarCode::SQRT || isBent(code); };
  // Together these tests ask for at least one root, with bent functions as the only others.
  if (!model.nonlinear || !hasOnly(*model.nonlinear, isKnown) || hasOnly(*model.nonlinear, isBent)) return {};
  std::optional<SmoothForm> form = withoutBends(model, true, model.data, true);
  // Only a form left without nonlinear functions is handed out.
  if (form && form->model.nonlinear) return {};
  return form;
}

std::optional<SmoothForm> formBeside(const NBmodel& model, const std::vector<double>& point) {
  return withoutBends(model, false, model.data, false, &point);
}

namespace {

// Gives the model its own part of what was found for the form.
void takeFigures(SmoothForm& form, NBmodel& model) {
  Solution& found = form.model.solution;
  const ModelData &data = model.data, &longer = form.model.data;
  const auto cut = [](std::vector<double>& values, int count) {
    if (values.size() > static_cast<size_t>(count)) values.resize(count);
  };
  cut(found.primal, data.columns);
  cut(found.reducedCost, data.columns);
  cut(found.slack, data.rows);
  cut(found.dual, data.rows);
  // The model's own rows come first: with 3 of them, row 4 of the form is the second added one,
  // and source[1] names the row it came from.
  if (found.errorRow >= data.rows) found.errorRow = form.source[found.errorRow - data.rows];
  found.addedRows = longer.rows - data.rows;
  found.addedColumns = longer.columns - data.columns;
  model.solution = std::move(found);
  model.progress = form.model.progress;
}

}  // namespace

bool SmoothForm::takeSolution(NBmodel& given) {
  // This moves the solution out of the form, so it can be taken once for each solve.
  takeFigures(*this, given);
  const ModelData& data = given.data;
  Solution& solution = given.solution;

  // In a row that doesn't bind, the new columns needn't lie on the bend.
  Solution point = solution;
  if (hasSteps) point.primal = asRead(data, std::move(point.primal));
  const bool defined = !point.primal.empty() && describePoint(given, data, point);
  if (defined && !relaxed.empty()) settleEquations(given, relaxed, point);
  const auto isAsGood = [&] {
    const double mostInfeasible =
        10 * realParameter(given, Parameter::NonlinearFeasibility) * std::max(1, data.rows);
    // A sense of -1 turns the sign, so a positive difference is worse either way. With an
    // objective of 100 the point may be worse by 1e-4; for a merely feasible solution with steps
    // the objective doesn't count.
    const double worse = data.sense * (point.objective - solution.objective);
    return defined && point.infeasibility <= mostInfeasible &&
           (worse <= 1e-6 * std::max(1.0, std::abs(solution.objective)) ||
            (hasSteps && solution.status == NB_STATUS_FEASIBLE));
  };
  // Inequalities in place of equations admit more points: if even these have none, neither has the
  // model, but an unbounded form proves nothing about it.
  const bool holds =
      (relaxed.empty() && !hasSteps) || solution.status == NB_STATUS_INFEASIBLE ||
      (solution.status != NB_STATUS_UNBOUNDED && solution.status != NB_STATUS_LOCAL_INFEASIBLE && isAsGood());
  if (!holds) {
    solution = {};
    solution.status = NB_STATUS_UNKNOWN;
  } else if (defined) {
    // Point, objective and slacks now are those of the given model, while dual values and reduced
    // costs stay as found for the form.
    solution.primal = std::move(point.primal);
    solution.objective = point.objective;
    solution.slack = std::move(point.slack);
  }
  return holds;
}

}  // namespace karst::nimba
