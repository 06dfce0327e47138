/*
 * Lets one engine hold several models by swapping them. The model in work lies in `ks` and its
 * objects; the others wait in a list, each with a copy of its areas and with its objects moved in.
 * chooseModel puts the current one at the end of the list and takes the chosen one out, so the
 * front has waited longest and shrinkWaitingModel starts there. The list is created on first need;
 * until then the model in work counts as number 0.
 */
#include "engine/kernel/several_models.h"

#include <algorithm>
#include <list>
#include <utility>

#include "engine/kernel/kernel.h"
#include "links/nimba/nimba.h"

namespace karst {

struct OtherModels {
  struct Model {
    int number;
    ModelAreas areas;
    ModelObjects objects;
    // Keeps shrinkWaitingModel from picking the same model twice. The mark goes with the entry
    // when the model is chosen, so it can be shrunk again after its next turn.
    bool isShrunk = false;
  };
  std::list<Model> waiting;  ///< the one that has waited longest first
  int inWork = 0;            ///< number of the model in work
  int ofCommands = -1;       ///< see modelOfCommands

  auto find(int number) { return std::ranges::find(waiting, number, &Model::number); }
};

namespace {

OtherModels& otherModels(KSTTYPE& ks) {
  std::shared_ptr<OtherModels>& models = ks.objects->otherModels;
  if (models == nullptr) models = std::make_shared<OtherModels>();
  return *models;
}

void releaseCompiled(KSTTYPE& ks, ModelAreas& areas, ModelObjects& objects) {
  releaseCompiledModel(ks, areas, objects);
  if (objects.environment != nullptr) NBdeleteEnv(&objects.environment);
  objects.solverModel = nullptr;
}

}  // namespace

bool isAtWork(const KSTTYPE& ks) {
  return ks.solver.depth != 0 || ks.executor.running != 0 || ks.compiler.compiling != 0;
}

ModelChoice chooseModel(KSTTYPE& ks, int number) {
  if (number < 0) return ModelChoice::NoSuchModel;
  if (isAtWork(ks)) return ModelChoice::AtWork;
  OtherModels& others = otherModels(ks);
  if (number == others.inWork) return ModelChoice::Done;

  ModelObjects& objects = *ks.objects;
  // Moving the objects out leaves empty ones behind, ready for the chosen or the new model.
  others.waiting.push_back({others.inWork, ks, std::exchange(objects, {})});
  others.inWork = number;
  const auto chosen = others.find(number);
  if (chosen == others.waiting.end()) {
    beginEmptyModel(ks);
    return ModelChoice::Done;
  }
  static_cast<ModelAreas&>(ks) = chosen->areas;
  objects = std::move(chosen->objects);
  // Nothing is released with the entry: its blocks belong to the model in work now.
  others.waiting.erase(chosen);
  return ModelChoice::Done;
}

ModelChoice dropModel(KSTTYPE& ks, int number) {
  if (isAtWork(ks)) return ModelChoice::AtWork;
  OtherModels& others = otherModels(ks);
  const auto waiting = others.find(number);
  const bool isInWork = number == others.inWork;
  if (!isInWork && waiting == others.waiting.end()) return ModelChoice::NoSuchModel;
  // `waiting` is the end of the list when the model is in work, so it is followed only in the
  // other case.
  ModelAreas& areas = isInWork ? ks : waiting->areas;
  ModelObjects& objects = isInWork ? *ks.objects : waiting->objects;
  releaseCompiled(ks, areas, objects);
  releaseModelText(ks, areas.model);
  if (isInWork) {
    objects = {};
    beginEmptyModel(ks);
  } else {
    others.waiting.erase(waiting);
  }
  return ModelChoice::Done;
}

int modelInWork(const KSTTYPE& ks) {
  return ks.objects->otherModels == nullptr ? 0 : ks.objects->otherModels->inWork;
}

int modelOfCommands(const KSTTYPE& ks) {
  return ks.objects->otherModels == nullptr ? -1 : ks.objects->otherModels->ofCommands;
}

void setModelOfCommands(KSTTYPE& ks, int number) {
  otherModels(ks).ofCommands = number;
}

bool shrinkWaitingModel(KSTTYPE& ks) {
  if (ks.objects->otherModels == nullptr) return false;
  auto& waiting = ks.objects->otherModels->waiting;
  const auto model = std::ranges::find(waiting, false, &OtherModels::Model::isShrunk);
  if (model == waiting.end()) return false;
  releaseCompiled(ks, model->areas, model->objects);
  // The solution went with the compiled model, so its status must not outlast it.
  model->areas.model.solutionStatus = NB_STATUS_UNKNOWN;
  model->isShrunk = true;
  return true;
}

void forgetWaitingModels(KSTTYPE& ks) {
  if (ks.objects->otherModels == nullptr) return;
  OtherModels& others = *ks.objects->otherModels;
  // Only the solver environments are deleted here; nothing is given back to the pool.
  for (OtherModels::Model& model : others.waiting)
    if (model.objects.environment != nullptr) NBdeleteEnv(&model.objects.environment);
  others.waiting.clear();
  others.inWork = 0;
}

}  // namespace karst
