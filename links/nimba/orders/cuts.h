#pragma once

#include <memory>

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Valid inequalities that follow from a structure in the rows of a linear problem, where its relaxation is
// weak. Another structure is a class like this, and a line in `findCuts`.
class Cuts {
 public:
  // The terms come to at most `most`.
  struct Cut {
    std::vector<LinearTerm> terms;
    double most;
  };

  virtual ~Cuts() = default;
  // Whether the problem lacks the structure.
  virtual bool empty() const = 0;
  // Whether they are worth looking for at each node of the search, not only at its start.
  virtual bool helpInTree() const { return false; }
  virtual std::vector<Cut> violatedBy(const std::vector<double>& values) const = 0;
};

std::vector<std::shared_ptr<const Cuts>> findCuts(const ModelData& data);

// Adds the cuts that the relaxation's solution violates, and solves again until none is violated. `relaxed`
// and `basis` are that solution and its basis, before and after.
void addCuts(NBmodel& model, ModelData& data, Solution& relaxed, std::vector<unsigned char> basis,
             RunWatch& watch);

}  // namespace karst::nimba
