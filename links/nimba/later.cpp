#include "links/nimba/nimba.h"

// Calls whose parts aren't built yet: global solver, stochastic programs, branch and price. Each answers
// with NB_ERR_NOT_BUILT, for which NBgetErrorMessage has a text.

namespace {

NBmodel* noModel(int* error) {
  if (error) *error = NB_ERR_NOT_BUILT;
  return nullptr;
}

}  // namespace

extern "C" {

int NBsolveGOP(NBmodel*, int*) {
  return NB_ERR_NOT_BUILT;
}
int NBsolveSP(NBmodel*, int*) {
  return NB_ERR_NOT_BUILT;
}
int NBgetNodePrimalSolution(NBmodel*, int, int, double*) {
  return NB_ERR_NOT_BUILT;
}
int NBsolveMipBnp(NBmodel*, int, const char*, int*) {
  return NB_ERR_NOT_BUILT;
}

NBmodel* NBgetDeteqModel(NBmodel*, int, int* error) {
  return noModel(error);
}
NBmodel* NBgetDeteqModelPtr(NBmodel*, int, int* error) {
  return noModel(error);
}
NBmodel* NBgetScenarioModel(NBmodel*, int, int* error) {
  return noModel(error);
}

int NBaddChanceConstraint(NBmodel*, int, int, const int*, double, double) {
  return NB_ERR_NOT_BUILT;
}
int NBsetNumStages(NBmodel*, int) {
  return NB_ERR_NOT_BUILT;
}
int NBloadVariableStages(NBmodel*, const int*) {
  return NB_ERR_NOT_BUILT;
}
int NBloadConstraintStages(NBmodel*, const int*) {
  return NB_ERR_NOT_BUILT;
}
int NBloadStocParData(NBmodel*, const int*, const double*) {
  return NB_ERR_NOT_BUILT;
}
int NBaddDiscreteBlocks(NBmodel*, int, int, const double*, const int*, const int*, const int*, const int*,
                        const double*, int) {
  return NB_ERR_NOT_BUILT;
}
int NBloadSampleSizes(NBmodel*, const int*) {
  return NB_ERR_NOT_BUILT;
}
int NBaddParamDistIndep(NBmodel*, int, int, int, int, int, const double*, int) {
  return NB_ERR_NOT_BUILT;
}
int NBloadCorrelationMatrix(NBmodel*, int, int, int, const int*, const int*, const double*) {
  return NB_ERR_NOT_BUILT;
}

int NBgetVariableStages(NBmodel*, int*) {
  return NB_ERR_NOT_BUILT;
}
int NBgetConstraintStages(NBmodel*, int*) {
  return NB_ERR_NOT_BUILT;
}
int NBgetStocParData(NBmodel*, int*, double*) {
  return NB_ERR_NOT_BUILT;
}
int NBgetCorrelationMatrix(NBmodel*, int, int, int*, int*, int*, double*) {
  return NB_ERR_NOT_BUILT;
}
int NBgetChanceConstraint(NBmodel*, int, int*, int*, int*, double*, double*) {
  return NB_ERR_NOT_BUILT;
}
int NBgetStocInfo(NBmodel*, int, int, void*) {
  return NB_ERR_NOT_BUILT;
}
int NBgetStocCCPInfo(NBmodel*, int, int, int, void*) {
  return NB_ERR_NOT_BUILT;
}
int NBgetScenarioPrimalSolution(NBmodel*, int, double*, double*) {
  return NB_ERR_NOT_BUILT;
}
int NBgetScenarioDualSolution(NBmodel*, int, double*) {
  return NB_ERR_NOT_BUILT;
}
int NBgetScenarioReducedCost(NBmodel*, int, double*) {
  return NB_ERR_NOT_BUILT;
}
int NBgetStocParOutcomes(NBmodel*, int, double*, double*) {
  return NB_ERR_NOT_BUILT;
}
int NBwriteSMPSFile(NBmodel*, const char*, const char*, const char*, int) {
  return NB_ERR_NOT_BUILT;
}
int NBwriteSMPIFile(NBmodel*, const char*, const char*, const char*) {
  return NB_ERR_NOT_BUILT;
}
int NBwriteScenarioSolutionFile(NBmodel*, int, const char*) {
  return NB_ERR_NOT_BUILT;
}

}  // extern "C"
