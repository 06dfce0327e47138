#pragma once

#include <functional>
#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

class ProblemEvaluation;
class RunWatch;
enum class BarrierUpdate;
struct BlockSplit;
struct ConePoint;
struct ConeProgram;
struct RunResult;
struct TreeResult;

// The functions that need the large integer and nonlinear solver libraries. Loading those takes longer than
// solving a small linear model, so these functions are in a library of their own. Its own files call them by
// name, all others as searchLibrary().NAME(...).
struct SearchLibrary {
  // integer/tree_search.h
  TreeResult (*searchTree)(NBmodel& model, const ModelData& data, double cutoff, RunWatch& watch,
                           const std::function<void(const std::vector<double>&)>& take);
  // branch_price/price_search.h
  TreeResult (*branchAndPrice)(NBmodel& model, const ModelData& data, const BlockSplit& split,
                               const Solution& relaxed, double leastBound, double cutoff, RunWatch& watch);
  // nonlinear/interior_point.h
  RunResult (*runInterior)(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation,
                           RunWatch& watch, const std::vector<double>& start, int iterationsLeft,
                           double tolerance, BarrierUpdate barrierUpdate);
  // conic/cone_program.h
  ConePoint (*solveConeProgram)(const ConeProgram& program, RunWatch& watch, Progress& now,
                                int mostIterations);
  // model.h
  bool (*quadraticIsConvex)(const ModelData& data);
};

// Loaded by the first call: make that before a fork whose child process will need it.
const SearchLibrary& searchLibrary();

}  // namespace karst::nimba
