#include "engine/kernel/kernel.h"
#include "engine/kernel/member_index.h"
#include "links/nimba/nimba.h"

// A model's life in the pool: an empty workspace, then the compiled model, then the generated one on top.

namespace karst {
namespace {

constexpr int FIRST_WORDS = 1000;  // length of an empty instruction list

/// Releases the blocks of an area and sets every other word of it to 0.
template <class Area>
void releaseArea(KSTTYPE& ks, Area& area) {
  area.blocks([&](auto&... blocks) { (release(ks, blocks), ...); });
  area = {};
}

/// Releases the blocks whose handles lie in the first `count` elements of a block.
void releaseListed(KSTTYPE& ks, Block<int> handles, int count) {
  if (handles.handle == 0) return;
  const View<int> listed = view(ks, handles);
  for (int i = 1; i <= count; ++i) releaseBlock(ks, listed[i]);
}

void releaseGenerated(KSTTYPE& ks, ModelAreas& areas, ModelObjects& objects) {
  release(ks, areas.model.generated);
  objects.matrix.reset();
  releaseArea(ks, areas.generated);
  releaseArea(ks, areas.stochastic);
  areas.stochastic.stageCount = -1;
  objects.stochasticModel.reset();
}

}  // namespace

void dropGeneratedModel(KSTTYPE& ks) {
  releaseGenerated(ks, ks, *ks.objects);
}

void releaseCompiledModel(KSTTYPE& ks, ModelAreas& areas, ModelObjects& objects) {
  releaseGenerated(ks, areas, objects);
  release(ks, areas.model.compiled);
  release(ks, areas.model.solved);
  areas.solver.valuesKnown = areas.solver.dualsKnown = 0;
  const int sets = areas.sets.setNames.names.count;
  releaseListed(ks, areas.sets.tupleBlock, sets);
  releaseListed(ks, areas.sets.tupleHash, sets);
  releaseListed(ks, areas.sets.addedSlots, sets);
  releaseListed(ks, areas.compiler.setUse, areas.compiler.submodels.names.count + 1);
  areas.areas([&](auto& area) { releaseArea(ks, area); });
  areas.stochastic.stageCount = -1;
  objects.rowInstances.reset();
  objects.solutionPool.reset();
  objects.outputs.reset();
  objects.placesOfSets.reset();
  objects.warnedOf.clear();
}

void dropCompiledModel(KSTTYPE& ks) {
  releaseCompiledModel(ks, ks, *ks.objects);
  dropMemberIndex(ks);
  if (!reserve(ks, ks.code.words, FIRST_WORDS, FIRST_WORDS)) showMessage(ks, msg::GeneratorOutOfMemory);
}

void releaseModelText(KSTTYPE& ks, ModelText& model) {
  release(ks, model.text);
  release(ks, model.lineStart);
  release(ks, model.title);
}

void beginEmptyModel(KSTTYPE& ks) {
  static_cast<ModelAreas&>(ks) = {};
  ks.model.solutionStatus = NB_STATUS_UNKNOWN;
  ks.stochastic.stageCount = -1;
  forgetSolveInformation(ks);
}

void forgetSolveInformation(KSTTYPE& ks) {
  SolverResults& s = ks.solver;
  s.objective = s.infeasibility = s.bestBound = ks.run.minusInfinity;
  s.iterations = s.bestStart = 0;
  for (int i = 0; i < 16; ++i)
    if (i < SolverProgress::Nonzeros || i > SolverProgress::NonlinearVariables) s.integers[i] = 0;
  s.integers[SolverProgress::Steps] = s.integers[SolverProgress::Active] = -1;
  for (double& value : s.reals) value = ks.run.minusInfinity;
  s.equivalent = {-1, -1, -1, -1, -1, -1, -1};
  s.reals[SolverProgress::LoadProgress] = 0;
}

int prepareWorkspace(KSTTYPE& ks) {
  dropCompiledModel(ks);
  ks.objects->objectView.reset();
  release(ks, ks.model.title);
  ks.model.titleLength = 0;
  ks.model.solutionStatus = NB_STATUS_UNKNOWN;
  ks.model.modelClass = CLASS_UNKNOWN;
  ks.message.runStatus = 0;
  const int openSolves = ks.solver.depth;
  ks.solver = {};
  ks.solver.depth = openSolves;
  forgetSolveInformation(ks);
  ks.generated.columnNameWidth = ks.generated.rowNameWidth = 32;

  const int status = growSetTable(ks);
  if (status != POOL_DONE) return status;
  // Ranges of set k start at entry k; the first one starts at 1.
  for (Block<int> starts :
       {ks.sets.firstIndexSet, ks.sets.firstAttribute, ks.sets.firstParentSet, ks.sets.firstConditionWord})
    at(ks, starts, 1) = 1;
  return POOL_DONE;
}

}  // namespace karst
