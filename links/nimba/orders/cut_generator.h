#pragma once

#include <CglCutGenerator.hpp>

#include "links/nimba/orders/cuts.h"

namespace karst::nimba {

// Separates the cuts of a problem's structures during branch and bound.
class CutGenerator : public CglCutGenerator {
 public:
  // `columns` gives the problem's column for each one of the solver, -1 for none.
  CutGenerator(const ModelData& data, std::vector<std::shared_ptr<const Cuts>> structures,
               std::vector<int> columns)
      : lower_(data.lower),
        upper_(data.upper),
        structures_(std::move(structures)),
        columns_(std::move(columns)) {}

  void generateCuts(const OsiSolverInterface& solver, OsiCuts& cuts, const CglTreeInfo info) override;
  CglCutGenerator* clone() const override { return new CutGenerator(*this); }

 private:
  std::vector<double> lower_, upper_;
  std::vector<std::shared_ptr<const Cuts>> structures_;
  std::vector<int> columns_;
};

}  // namespace karst::nimba
