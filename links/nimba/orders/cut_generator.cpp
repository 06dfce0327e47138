#include "links/nimba/orders/cut_generator.h"

#include <OsiCuts.hpp>
#include <OsiSolverInterface.hpp>

namespace karst::nimba {

void CutGenerator::generateCuts(const OsiSolverInterface& solver, OsiCuts& cuts, const CglTreeInfo) {
  // After a restart on fewer columns, the solver still calls the generators of the larger problem.
  if (solver.getNumCols() != static_cast<int>(columns_.size())) return;
  std::vector<double> values(lower_);  // for columns that presolve removed, whose values aren't known
  std::vector<int> place(lower_.size(), -1);
  for (size_t j = 0; j < columns_.size(); ++j) {
    if (columns_[j] < 0) continue;
    values[columns_[j]] = solver.getColSolution()[j];
    place[columns_[j]] = static_cast<int>(j);
  }
  for (const auto& structure : structures_)
    for (const Cuts::Cut& violated : structure->violatedBy(values)) {
      double most = violated.most;
      std::vector<int> columns;
      std::vector<double> coefficients;
      for (const auto& [column, coefficient] : violated.terms) {
        if (place[column] < 0) {  // the cut has to hold for any value of a removed column
          most -= coefficient * (coefficient > 0 ? lower_ : upper_)[column];
          continue;
        }
        columns.push_back(place[column]);
        coefficients.push_back(coefficient);
      }
      OsiRowCut cut;
      cut.setRow(static_cast<int>(columns.size()), columns.data(), coefficients.data());
      cut.setUb(most);
      cut.setGloballyValid();
      cuts.insert(cut);
    }
}

}  // namespace karst::nimba
