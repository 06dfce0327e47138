#pragma once

#include <CglCutGenerator.hpp>
#include <memory>

#include "links/nimba/orders/subtour_cuts.h"

namespace karst::nimba {

// The limits of a SubtourCuts as cuts while the search is under way.
class SubtourGenerator : public CglCutGenerator {
 public:
  // `columns` tells which column of the network's problem each one of the search is, -1 for none.
  SubtourGenerator(std::shared_ptr<const SubtourCuts> network, std::vector<int> columns, int allColumns)
      : network_(std::move(network)), columns_(std::move(columns)), allColumns_(allColumns) {}

  void generateCuts(const OsiSolverInterface& solver, OsiCuts& cuts, const CglTreeInfo info) override;
  CglCutGenerator* clone() const override { return new SubtourGenerator(*this); }

 private:
  std::shared_ptr<const SubtourCuts> network_;
  std::vector<int> columns_;
  int allColumns_;
};

}  // namespace karst::nimba
