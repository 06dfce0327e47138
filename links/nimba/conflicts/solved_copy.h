#pragma once

#include "links/nimba/conflicts/conflict_search.h"

namespace karst::nimba {

// Solves a model with other data for each test of a search.
class SolvedCopy {
 public:
  SolvedCopy(NBmodel& model, ConflictSearch& search);
  ~SolvedCopy() { NBdeleteModel(&copy_); }
  SolvedCopy(const SolvedCopy&) = delete;

  enum class Outcome { Feasible, Unbounded, Infeasible, Unknown };
  Outcome solve(ModelData data);

 private:
  ConflictSearch& search_;
  NBmodel* copy_ = nullptr;
};

// The same problem with any feasible point as its optimum.
ModelData withoutObjective(ModelData data);

}  // namespace karst::nimba
