/*
 * Creates and deletes the solver library's environment and the model in it, both held in
 * EngineObjects. newSolverModel deletes the old model, makes an environment if there is none,
 * creates the model and sets its log callbacks. A failing call goes through solverFailed, which
 * stores code and routine for a message but shows none itself.
 */
#include "engine/kernel/kernel.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

std::string firstLine(const char* text) {
  const std::string all(text);
  return all.substr(0, all.find_first_of("\r\n"));
}

}  // namespace

SolverLibraryVersion solverLibraryVersion() {
  // Both texts start out empty, so that firstLine finds an end even if the library fills in
  // nothing.
  char version[101] = "", build[257] = "";
  NBgetVersionInfo(version, build);
  return {firstLine(version), firstLine(build)};
}

bool solverFailed(KSTTYPE& ks, int code, std::string_view routine) {
  if (code == 0) return false;
  ks.message.number1 = code;
  setSourceText(ks, routine);
  return true;
}

bool createSolverEnvironment(KSTTYPE& ks) {
  EngineObjects& objects = *ks.objects;
  objects.solverModel = nullptr;  // it goes with its environment
  if (objects.environment != nullptr) NBdeleteEnv(&objects.environment);
  int code = 0;
  objects.environment = NBcreateEnvProdCode(&code, nullptr, nullptr, nullptr);
  if (!solverFailed(ks, code, "NBcreateEnvProdCode")) return true;
  // With the pointer cleared, newSolverModel tries again next time and deleteSolverEnvironment has
  // nothing to delete.
  objects.environment = nullptr;
  return false;
}

bool deleteSolverEnvironment(KSTTYPE& ks) {
  EngineObjects& objects = *ks.objects;
  if (objects.environment == nullptr) return false;
  const bool deleted = NBdeleteEnv(&objects.environment) == 0;
  objects.environment = nullptr;
  objects.solverModel = nullptr;
  return deleted;
}

// Gives 0 on success, 1 if the environment or the model can't be made, 2 if the log callbacks
// can't be set, though the model exists then, and 3 if the old model can't be deleted.
int newSolverModel(KSTTYPE& ks) {
  EngineObjects& objects = *ks.objects;
  if (objects.solverModel != nullptr &&
      solverFailed(ks, NBdeleteModel(&objects.solverModel), "NBdeleteModel"))
    return 3;
  if (objects.environment == nullptr && !createSolverEnvironment(ks)) return 1;
  int code = 0;
  objects.solverModel = NBcreateModel(objects.environment, &code);
  if (solverFailed(ks, code, "NBcreateModel")) return 1;
  return setLogCallbacks(ks) ? 0 : 2;
}

ModelChoice useModel(KSTTYPE& ks, int number) {
  const ModelChoice choice = chooseModel(ks, number);
  setLogCallbacks(ks);  // the log may have begun or ended since the model was last in work
  return choice;
}

}  // namespace karst
