#include "links/nimba/orders/subtour_generator.h"

#include <OsiCuts.hpp>
#include <OsiSolverInterface.hpp>

namespace karst::nimba {

void SubtourGenerator::generateCuts(const OsiSolverInterface& solver, OsiCuts& cuts, const CglTreeInfo) {
  // A search that starts anew on what is left of its columns keeps its generators.
  if (solver.getNumCols() != static_cast<int>(columns_.size())) return;
  std::vector<double> values(allColumns_);  // without those that presolve took out, a limit still holds
  std::vector<int> place(allColumns_, -1);
  for (size_t j = 0; j < columns_.size(); ++j) {
    if (columns_[j] < 0) continue;
    values[columns_[j]] = solver.getColSolution()[j];
    place[columns_[j]] = static_cast<int>(j);
  }
  for (const SubtourCuts::Limit& limit : network_->brokenLimits(values)) {
    std::vector<int> columns;
    for (const int column : limit.columns)
      if (place[column] >= 0) columns.push_back(place[column]);
    const std::vector<double> ones(columns.size(), 1);
    OsiRowCut cut;
    cut.setRow(static_cast<int>(columns.size()), columns.data(), ones.data());
    cut.setUb(limit.most);
    cut.setGloballyValid();
    cuts.insert(cut);
  }
}

}  // namespace karst::nimba
