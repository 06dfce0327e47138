/*
 * Copies the solver library's loaded model into a LoadedMatrix and derives counts and sensitivity
 * ranges from it. readLoadedMatrix takes the linear data first, then gathers nonlinear and
 * quadratic occurrences in one list, which it sorts and turns into an index by column. The matrix
 * goes into ks.objects when it is complete, and countOccurrences needs it there. readAllowedRanges
 * relies on sizes already stored in ks.generated and fills pool blocks for costs and right-hand
 * sides.
 */
#include <algorithm>

#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"
#include "engine/solver/loaded_matrix.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// A column and a row in which it occurs nonlinearly.
struct Occurrence {
  // Row -1 is the objective.
  int column, row;
  // Orders by column, then by row, so the objective comes first among the occurrences of a column.
  auto operator<=>(const Occurrence&) const = default;
};

// Asks for the objective's count first, so that the vector has its size before the second call
// fills it. The rows work alike: the last of the columns + 1 starts is the length of the row list.
// Returns the library's code, 0 for success.
int readNonlinear(NBmodel* model, const LoadedMatrix& m, std::vector<Occurrence>& occurrences) {
  int count = 0;
  if (const int code = NBgetNLPObjectiveData(model, &count, nullptr, nullptr)) return code;
  std::vector<int> objective(count), starts(m.columns + 1);
  if (const int code = NBgetNLPObjectiveData(model, nullptr, objective.data(), nullptr)) return code;
  for (const int column : objective) occurrences.push_back({column, -1});

  if (const int code =
          NBgetNLPData(model, starts.data(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr))
    return code;
  std::vector<int> rows(starts.back());
  if (const int code =
          NBgetNLPData(model, nullptr, nullptr, nullptr, rows.data(), nullptr, nullptr, nullptr, nullptr))
    return code;
  for (int column = 0; column < m.columns; ++column)
    for (int k = starts[column]; k < starts[column + 1]; ++k) occurrences.push_back({column, rows[k]});
  return 0;
}

// A term touches two columns, so it yields two occurrences. A square such as x * x yields the same
// pair twice; readLoadedMatrix removes such duplicates.
int readQuadratic(NBmodel* model, int terms, std::vector<Occurrence>& occurrences) {
  std::vector<int> rows(terms), first(terms), second(terms);
  if (const int code = NBgetQCData(model, rows.data(), first.data(), second.data(), nullptr)) return code;
  for (int k = 0; k < terms; ++k) {
    occurrences.push_back({first[k], rows[k]});
    occurrences.push_back({second[k], rows[k]});
  }
  return 0;
}

}  // namespace

// Returns 0, or 2 when a library call has failed. The old matrix goes first, so after a failure
// there is none rather than one of an earlier model.
int readLoadedMatrix(KSTTYPE& ks) {
  ks.objects->matrix.reset();
  NBmodel* const model = ks.objects->solverModel;
  const auto matrix = std::make_shared<LoadedMatrix>();
  LoadedMatrix& m = *matrix;
  int nonzeros = 0, quadratic = 0, inRows = 0, inObjective = 0;
  if (solverFailed(ks,
                   NBgetDimensions(model, &m.columns, &m.rows, nullptr, &nonzeros, &quadratic, nullptr,
                                   &inRows, &inObjective, nullptr, nullptr, nullptr),
                   "NBgetDimensions"))
    return 2;
  for (std::vector<double>* perColumn : {&m.costs, &m.lower, &m.upper}) perColumn->resize(m.columns);
  m.rhs.resize(m.rows);
  m.rowType.resize(m.rows);
  m.start.resize(m.columns + 1);
  m.row.resize(nonzeros);
  m.value.resize(nonzeros);
  if (solverFailed(
          ks,
          NBgetLPData(model, &m.sense, &m.constant, m.costs.data(), m.rhs.data(), m.rowType.data(),
                      m.start.data(), nullptr, m.value.data(), m.row.data(), m.lower.data(), m.upper.data()),
          "NBgetLPData"))
    return 2;

  std::vector<Occurrence> occurrences;
  if (inRows + inObjective > 0 && solverFailed(ks, readNonlinear(model, m, occurrences), "NBgetNLPData"))
    return 2;
  if (quadratic > 0 && solverFailed(ks, readQuadratic(model, quadratic, occurrences), "NBgetQCData"))
    return 2;
  // unique drops equal neighbours only, so the sort must come first. It also gives the column
  // order that the index below needs.
  std::sort(occurrences.begin(), occurrences.end());
  occurrences.erase(std::unique(occurrences.begin(), occurrences.end()), occurrences.end());
  // Entry j + 1 first counts the occurrences of column j; the running sum below makes starts of
  // the counts. With three columns and the occurrences (0,-1), (0,3), (2,1), the counts 0 2 0 1
  // become 0 2 2 3, so column 1 is empty.
  m.nonlinearStart.assign(m.columns + 1, 0);
  // Shifted by one: place 0 belongs to the objective, place i + 1 to row i.
  m.isNonlinear.assign(m.rows + 1, 0);
  for (const Occurrence& o : occurrences) {
    ++m.nonlinearStart[o.column + 1];
    m.nonlinearRow.push_back(o.row);
    m.isNonlinear[o.row + 1] = 1;
  }
  for (int j = 0; j < m.columns; ++j) m.nonlinearStart[j + 1] += m.nonlinearStart[j];
  ks.objects->matrix = matrix;
  return 0;
}

// Needs the matrix of readLoadedMatrix. A column counts once in the objective, even if it occurs
// there both linearly and nonlinearly.
ModelOccurrences countOccurrences(KSTTYPE& ks) {
  const LoadedMatrix& m = *ks.objects->matrix;
  const bool quadratic = ks.generated.quadraticNonzeros > 0;  // then those terms are counted apart
  ModelOccurrences counts{};
  for (int column = 0; column < m.columns; ++column) {
    const std::span<const int> nonlinear = m.nonlinearRowsOf(column);
    counts.nonlinearVariables += !nonlinear.empty();
    // The rows of a column are sorted, so a look at the first one tells whether the objective is
    // among them.
    const bool nonlinearInObjective = !nonlinear.empty() && nonlinear.front() < 0;
    counts.objectiveNonzeros += m.costs[column] != 0 || (nonlinearInObjective && !quadratic);
  }
  // The objective counts as a row here when it is nonlinear.
  counts.nonlinearRows = static_cast<int>(std::ranges::count(m.isNonlinear, 1));
  return counts;
}

// One failed query discards the other numbers too: the caller gets three counts or three zeros. A
// model with a stageCount of 0 or more gets zeros without a query.
AddedParts countAddedParts(KSTTYPE& ks) {
  NBmodel* const model = ks.objects->solverModel;
  AddedParts added{};
  if (ks.stochastic.stageCount >= 0 || NBgetInfo(model, NB_INFO_ADDED_ROWS, &added.rows) != NB_OK ||
      NBgetInfo(model, NB_INFO_ADDED_COLUMNS, &added.columns) != NB_OK ||
      NBgetInfo(model, NB_INFO_ADDED_INTEGERS, &added.integers) != NB_OK)
    return {};
  return added;
}

// Returns 0 also where there are no ranges to be had, 1 when the pool has no room, and 3 when the
// library fails otherwise. Columns of quadratic terms count as nonlinear variables too, so a model
// with such terms leaves at the first test.
int readAllowedRanges(KSTTYPE& ks) {
  if (ks.generated.nonlinearVariables > 0 && ks.generated.quadraticNonzeros > 0) return 0;
  GeneratedModel& g = ks.generated;
  // g.rows includes the objective; the library's constraints don't.
  const int columns = g.columns, rows = g.rows - 1;
  if (resize(ks, g.costDecrease, columns) != POOL_DONE || resize(ks, g.costIncrease, columns) != POOL_DONE ||
      resize(ks, g.rhsDecrease, rows + 1) != POOL_DONE || resize(ks, g.rhsIncrease, rows + 1) != POOL_DONE)
    return 1;
  NBmodel* const model = ks.objects->solverModel;
  double* const costDown = view(ks, g.costDecrease).data();
  double* const costUp = view(ks, g.costIncrease).data();
  double* const rhsDown = view(ks, g.rhsDecrease).data() + 1;  // the objective's place stays free
  double* const rhsUp = view(ks, g.rhsIncrease).data() + 1;
  const char* routine = "NBgetObjectiveRanges";
  int code = 0;
  if (g.nonlinearVariables > 0) {
    routine = "NBgetNLPRanges";
    code = NBgetNLPRanges(model, nullptr, rhsDown, rhsUp, costDown, costUp, nullptr, nullptr);
  } else if ((code = NBgetObjectiveRanges(model, costDown, costUp)) == 0) {
    routine = "NBgetConstraintRanges";
    code = NBgetConstraintRanges(model, rhsDown, rhsUp);
  }
  if (!solverFailed(ks, code, routine)) return 0;
  // After a failure none of the four blocks may stay, since they could be filled in part.
  for (Block<double>* block : {&g.costDecrease, &g.costIncrease, &g.rhsDecrease, &g.rhsIncrease})
    release(ks, *block);
  return code == NB_ERR_NO_SOLUTION ? 0 : 3;  // one that a search has found belongs to no basis
}

}  // namespace karst
