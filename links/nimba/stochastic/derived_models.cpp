/*
 * Hands out deterministic models made from a stochastic one. Two entry points build a new model
 * through derive, which checks the model, runs the writer inside guardedCall and passes the result
 * to adopt. The third lends an equivalent that the model already holds.
 */
#include "links/nimba/runs/guarded_call.h"
#include "links/nimba/stochastic/stochastic_solution.h"

// Deterministic models that are made from a stochastic one.

namespace karst::nimba {
namespace {

template <class Write>
NBmodel* derive(NBmodel* model, int* error, Write write) {
  NBmodel* derived = nullptr;
  // This code stays for a null model; one without stages gets NB_ERR_NO_DATA.
  int code = NB_ERR_ARGUMENT;
  if (model && model->data.stochastic.stages < 1) code = NB_ERR_NO_DATA;
  if (model && model->data.stochastic.stages >= 1)
    code = guardedCall([&] {
      int result = NB_OK;
      if (std::unique_ptr<NBmodel> written = write(result)) derived = adopt(*model->env, std::move(written));
      return result;
    });
  if (error) *error = code;
  return derived;
}

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

NBmodel* NBgetDeteqModel(NBmodel* model, int, int* error) {
  return derive(model, error,
                [&](int& result) { return writeEquivalent(*model, layOutScenarios(*model), result); });
}

NBmodel* NBgetDeteqModelPtr(NBmodel* model, int, int* error) {
  // Nothing is built here: the pointer still belongs to model->scenarios and is valid only while
  // that keeps it.
  NBmodel* solved = model && model->scenarios ? model->scenarios->equivalent.get() : nullptr;
  if (error) *error = solved ? NB_OK : model ? NB_ERR_NO_SOLUTION : NB_ERR_ARGUMENT;
  return solved;
}

NBmodel* NBgetScenarioModel(NBmodel* model, int scenario, int* error) {
  return derive(model, error, [&](int& result) -> std::unique_ptr<NBmodel> {
    const ScenarioTree tree = buildTree(*model);
    // The number of scenarios is known only once the tree is built, so the index is checked here.
    if (scenario >= 0 && scenario < tree.scenarios()) return writeScenario(*model, tree, scenario, result);
    result = NB_ERR_INDEX;
    return nullptr;
  });
}

}  // extern "C"
