#include "links/nimba/integer/mip_solver.h"

namespace karst::nimba {

void fillMipSolver(const ModelData& data, Highs& solver) {
  solver.setOptionValue("output_flag", false);
  solver.setOptionValue("threads", 1);
  // With 1e-6, a binary that is almost 0 may still let a value pass a discontinuity.
  solver.setOptionValue("mip_feasibility_tolerance", 1e-9);
  // What lies beyond these counts as 0 or infinite.
  solver.setOptionValue("small_matrix_value", 1e-12);
  solver.setOptionValue("large_matrix_value", 1e20);
  solver.setOptionValue("mip_rel_gap", 0.0);
  solver.setOptionValue("mip_abs_gap", 0.0);

  const auto bound = [](double value) { return isInfinite(value) ? std::copysign(kHighsInf, value) : value; };
  HighsLp problem;
  problem.num_col_ = data.columns;
  problem.num_row_ = data.rows;
  for (int j = 0; j < data.columns; ++j) {
    problem.col_cost_.push_back(data.sense * data.cost[j]);
    problem.col_lower_.push_back(bound(data.lower[j]));
    problem.col_upper_.push_back(bound(data.upper[j]));
    problem.integrality_.push_back(data.columnType[j] == 'C' ? HighsVarType::kContinuous
                                                             : HighsVarType::kInteger);
  }
  for (int i = 0; i < data.rows; ++i) {
    problem.row_lower_.push_back(data.rowType[i] == 'L' ? -kHighsInf : data.rhs[i]);
    problem.row_upper_.push_back(data.rowType[i] == 'G' ? kHighsInf : data.rhs[i]);
  }
  problem.a_matrix_.format_ = MatrixFormat::kColwise;
  problem.a_matrix_.num_col_ = data.columns;
  problem.a_matrix_.num_row_ = data.rows;
  problem.a_matrix_.start_ = data.matrix.start;
  problem.a_matrix_.index_ = data.matrix.row;
  problem.a_matrix_.value_ = data.matrix.value;
  solver.passModel(std::move(problem));
}

HighsModelStatus runMipSolver(Highs& solver) {
  solver.run();
  if (solver.getModelStatus() == HighsModelStatus::kSolveError) {
    solver.clearSolver();
    solver.setOptionValue("presolve", "off");
    solver.run();
  }
  return solver.getModelStatus();
}

}  // namespace karst::nimba
