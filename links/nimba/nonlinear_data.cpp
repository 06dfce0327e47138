/*
 * Hands out through C functions which columns occur nonlinearly in the rows and the objective, and
 * with which slopes. NBgetNLPData collects the entries of the rows by column and leaves the
 * objective to NBgetNLPObjectiveData. Both ask a SlopeReader for slopes only if the caller passes
 * an array for them.
 */
#include "links/nimba/data_output.h"
#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/rows/evaluation.h"
#include "links/nimba/rows/matrix.h"

// Where columns occur nonlinearly, and with which slope.

namespace karst::nimba {
namespace {

// Slopes at the solution, or at the start point before there is one; 0 where there are none.
class SlopeReader {
 public:
  explicit SlopeReader(NBmodel& model)
      : evaluator_(userFunction(model)),
        point_(model.solution.primal.empty() ? startingPoint(model.data) : model.solution.primal) {}

  // The result is a member that the next call overwrites, so it must be used up before that. A
  // gradient that can't be computed becomes zeros, one for each column of the function.
  const std::vector<double>& of(const RowFunction& function) {
    double value;
    if (!evaluator_.gradient(function, point_.data(), value, slopes_))
      slopes_.assign(function.columns.size(), 0.0);
    return slopes_;
  }

 private:
  FunctionEvaluator evaluator_;
  std::vector<double> point_, slopes_;
};

}  // namespace

}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBgetNLPObjectiveData(NBmodel* model, int* count, int* columns, double* coefficients) {
  if (!model) return NB_ERR_ARGUMENT;
  // Row -1 is the objective. Without a function for it the count is 0 and the other arrays stay
  // untouched.
  const RowFunction* objective = model->nonlinear ? functionOf(*model->nonlinear, -1) : nullptr;
  give(count, objective ? static_cast<int>(objective->columns.size()) : 0);
  if (!objective) return NB_OK;
  give(columns, objective->columns);
  if (coefficients) give(coefficients, SlopeReader(*model).of(*objective));
  return NB_OK;
}

int NBgetNLPData(NBmodel* model, int* columnStarts, int* columnLengths, double* coefficients, int* rowIndices,
                 int* objectiveCount, int* objectiveColumns, double* objectiveCoefficients, char* rowFlags) {
  if (!model) return NB_ERR_ARGUMENT;
  const ModelData& data = model->data;
  // Cleared first, since the loop below sets flags only for rows that have a function.
  if (rowFlags) std::fill(rowFlags, rowFlags + data.rows, '\0');
  SlopeReader slopes(*model);
  const SparseMatrix found = columnWise(data.columns, [&](auto take) {
    for (const RowFunction& function : rowFunctions(*model)) {
      if (function.row < 0) continue;
      if (rowFlags) rowFlags[function.row] = 1;
      const double* slope = coefficients ? slopes.of(function).data() : nullptr;
      // The slopes stand in the order of function.columns, so pointer and column advance together.
      for (const int column : function.columns) take(function.row, column, slope ? *slope++ : 0);
    }
  });
  give(columnStarts, found.start);
  giveLengths(columnLengths, found);
  give(coefficients, found.value);
  give(rowIndices, found.row);
  return NBgetNLPObjectiveData(model, objectiveCount, objectiveColumns, objectiveCoefficients);
}

}  // extern "C"
