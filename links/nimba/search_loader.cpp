#include <dlfcn.h>

#include <filesystem>
#include <stdexcept>

#include "links/nimba/search_library.h"

namespace karst::nimba {
namespace {

// The library stands beside this one.
const SearchLibrary& load() {
  Dl_info here{};
  dladdr(reinterpret_cast<void*>(&NBcreateEnv), &here);
  const auto path = std::filesystem::path(here.dli_fname).replace_filename("libnimba_search.so");
  void* const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  const void* const found = library ? dlsym(library, "karstSearchLibrary") : nullptr;
  if (!found) throw std::runtime_error(dlerror());
  return *static_cast<const SearchLibrary*>(found);
}

}  // namespace

const SearchLibrary& searchLibrary() {
  static const SearchLibrary& library = load();
  return library;
}

TreeResult searchTree(NBmodel& model, const ModelData& data, const std::vector<unsigned char>& basis,
                      double cutoff, SearchWay way, RunWatch& watch) {
  return searchLibrary().searchTree(model, data, basis, cutoff, way, watch);
}

TreeResult searchStandIn(NBmodel& model, const ModelData& data, double cutoff, SearchWay way, RunWatch& watch,
                         const SolutionTaker& take) {
  return searchLibrary().searchStandIn(model, data, cutoff, way, watch, take);
}

void showSolution(NBmodel& model, RunWatch& watch, std::vector<double> values) {
  searchLibrary().showSolution(model, watch, std::move(values));
}

int solveNonlinearInteger(NBmodel& model, RunWatch& watch, Solution& solution) {
  return searchLibrary().solveNonlinearInteger(model, watch, solution);
}

int settleContinuous(NBmodel& model, RunWatch& watch, Solution& solution) {
  return searchLibrary().settleContinuous(model, watch, solution);
}

PriceSearchResult searchByPrices(NBmodel& model, const ModelData& data, const BlockSplit& split,
                                 const Solution& relaxed, double cutoff, RunWatch& watch) {
  return searchLibrary().searchByPrices(model, data, split, relaxed, cutoff, watch);
}

double boundOfBlocks(NBmodel& model, const ModelData& data, const BlockSplit& split, const Solution& relaxed,
                     RunWatch& watch) {
  return searchLibrary().boundOfBlocks(model, data, split, relaxed, watch);
}

RunResult runInterior(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
                      const std::vector<double>& start, int iterationsLeft, double tolerance,
                      Descent descent) {
  return searchLibrary().runInterior(model, data, evaluation, watch, start, iterationsLeft, tolerance,
                                     descent);
}

ConePoint solveConeProgram(const ConeProgram& program, RunWatch& watch, Progress& now) {
  return searchLibrary().solveConeProgram(program, watch, now);
}

bool quadraticIsConvex(const ModelData& data) {
  return searchLibrary().quadraticIsConvex(data);
}

}  // namespace karst::nimba
