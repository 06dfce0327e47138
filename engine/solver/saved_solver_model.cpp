/*
 * Takes the generated model out of the kernel state in the constructor and puts it back in the
 * destructor. Row blocks, matrix and library model are handed over as they are, while the
 * per-variable arrays are copied, because they stay in use meanwhile. Both ends pack the variable
 * slots first, and the copies go back only if the slot count is the same as before.
 */
#include "engine/solver/saved_solver_model.h"

#include <algorithm>
#include <utility>

#include "engine/kernel/kernel.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

// Copies are indexed by slot, so gaps must go before the count can serve as their length.
int packedSlots(KSTTYPE& ks) {
  removeFreeSlots(ks);
  return ks.vars.totalCount;
}

}  // namespace

template <class T>
SavedSolverModel::Copy<T> SavedSolverModel::copyOf(Block<T>& array) {
  // An array without storage gives an empty copy, and restoring that writes nothing.
  const T* const first = view(ks_, array).data();
  return {array, {first, first + (first == nullptr ? 0 : slots_)}};
}

template <class T>
void SavedSolverModel::restore(const Copy<T>& copy) {
  std::ranges::copy(copy.elements, view(ks_, copy.array).data());
}

// Members are initialized in the order of their declaration, so the slots are packed after the
// priorities and the library model were taken out, and the three counts after slots_ are read once
// packing is done.
SavedSolverModel::SavedSolverModel(KSTTYPE& ks)
    : ks_(ks),
      rows_(ks.rows),
      generated_(ks.generated),
      stochastic_(ks.stochastic),
      results_(ks.solver),
      text_(ks.model),
      prioritySlots_(std::exchange(ks.vars.prioritySlots, {})),
      priorities_(std::exchange(ks.vars.priorities, {})),
      matrix_(std::move(ks.objects->matrix)),
      rowInstances_(std::move(ks.objects->rowInstances)),
      stochasticModel_(std::move(ks.objects->stochasticModel)),
      solverModel_(std::exchange(ks.objects->solverModel, nullptr)),
      slots_(packedSlots(ks)),
      fixedCount_(ks.vars.fixedCount),
      explicitCount_(ks.vars.explicitCount),
      parameterCount_(ks.vars.parameterCount) {
  Variables& v = ks.vars;
  for (Block<int>* array : std::initializer_list<Block<int>*>{&v.fixingStep, &v.variableStatus, &v.isInteger,
                                                              &v.slotAtPosition, &v.positionOfSlot})
    integers_.push_back(copyOf(*array));
  if (stochastic_.stageCount >= 0)
    for (Block<int>* array : {&v.variableStage, &v.variableStageSource, &v.variableStageGiven})
      integers_.push_back(copyOf(*array));
  for (Block<double>* array : {&v.variableValue, &v.reducedCostValue, &v.lowerBound, &v.upperBound})
    reals_.push_back(copyOf(*array));
  // With the state emptied, the next model doesn't work on the saved rows. The name table is
  // handed on to it.
  ks.rows = {};
  ks.rows.names = rows_.names;
  ks.generated = {};
  ks.stochastic = {};
  // A negative stage count marks a model that isn't stochastic; an emptied struct alone wouldn't
  // be sure to say so.
  ks.stochastic.stageCount = -1;
  ks.model.generated = {};
}

SavedSolverModel::~SavedSolverModel() {
  // The current name table is set aside before the other model's blocks are released, and replaces
  // the saved one below.
  const NameTable names = std::exchange(ks_.rows.names, {});
  ks_.rows.blocks([&](auto&... blocks) { (release(ks_, blocks), ...); });
  dropGeneratedModel(ks_);
  release(ks_, ks_.vars.prioritySlots);
  release(ks_, ks_.vars.priorities);
  if (ks_.objects->solverModel != nullptr) NBdeleteModel(&ks_.objects->solverModel);

  ks_.rows = rows_;
  ks_.rows.names = names;
  ks_.generated = generated_;
  ks_.stochastic = stochastic_;
  ks_.vars.prioritySlots = prioritySlots_;
  ks_.vars.priorities = priorities_;
  ks_.objects->matrix = matrix_;
  ks_.objects->rowInstances = rowInstances_;
  ks_.objects->stochasticModel = stochasticModel_;
  ks_.objects->solverModel = solverModel_;
  ks_.model.generated = text_.generated;

  if (packedSlots(ks_) != slots_) {  // the other model has built sets: no slot is where it was
    dropGeneratedModel(ks_);
    ks_.solver.valuesKnown = ks_.solver.dualsKnown = 0;
    return;
  }
  for (const Copy<int>& copy : integers_) restore(copy);
  for (const Copy<double>& copy : reals_) restore(copy);
  ks_.vars.fixedCount = fixedCount_;
  ks_.vars.explicitCount = explicitCount_;
  ks_.vars.parameterCount = parameterCount_;
  // Both counters belong to the run that is still going on, so they keep their present values when
  // the saved results return.
  const int depth = ks_.solver.depth, solvedInModel = ks_.solver.solvedInModel;
  ks_.solver = results_;
  ks_.solver.depth = depth;
  ks_.solver.solvedInModel = solvedInModel;
  ks_.model.solutionStatus = text_.solutionStatus;
  ks_.model.modelClass = text_.modelClass;
}

}  // namespace karst
