#include "links/nimba/data_output.h"
#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/rows/evaluation.h"

// Where columns occur nonlinearly, and with which slope.

namespace karst::nimba {
namespace {

// Slopes at the solution, or at the start point before there is one; 0 where there are none.
class SlopeReader {
 public:
  explicit SlopeReader(NBmodel& model)
      : evaluator_(userFunction(model)),
        point_(model.solution.primal.empty() ? startingPoint(model.data) : model.solution.primal) {}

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

struct Occurrence {
  int row;
  double slope;
};

}  // namespace

const RowFunction* functionOf(const Nonlinear& nonlinear, int row) {
  const auto found =
      std::lower_bound(nonlinear.functions.begin(), nonlinear.functions.end(), row,
                       [](const RowFunction& function, int wanted) { return function.row < wanted; });
  return found != nonlinear.functions.end() && found->row == row ? &*found : nullptr;
}

}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBgetNLPObjectiveData(NBmodel* model, int* count, int* columns, double* coefficients) {
  if (!model) return NB_ERR_ARGUMENT;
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
  std::vector<std::vector<Occurrence>> occurrences(data.columns);
  if (rowFlags) std::fill(rowFlags, rowFlags + data.rows, '\0');
  if (model->nonlinear) {
    SlopeReader slopes(*model);
    for (const RowFunction& function : model->nonlinear->functions) {
      if (function.row < 0) continue;
      if (rowFlags) rowFlags[function.row] = 1;
      const double* slope = coefficients ? slopes.of(function).data() : nullptr;
      for (const int column : function.columns)
        occurrences[column].push_back({function.row, slope ? *slope++ : 0});
    }
  }
  int at = 0;
  for (int j = 0; j < data.columns; ++j) {
    if (columnStarts) columnStarts[j] = at;
    if (columnLengths) columnLengths[j] = static_cast<int>(occurrences[j].size());
    for (const Occurrence& occurrence : occurrences[j]) {
      if (rowIndices) rowIndices[at] = occurrence.row;
      if (coefficients) coefficients[at] = occurrence.slope;
      ++at;
    }
  }
  if (columnStarts) columnStarts[data.columns] = at;
  return NBgetNLPObjectiveData(model, objectiveCount, objectiveColumns, objectiveCoefficients);
}

}  // extern "C"
