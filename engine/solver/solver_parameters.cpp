/*
 * Translates the engine's options into parameters of the solver library. The mapping goes through
 * its groups one after the other, converts each option to the library's coding and passes it on
 * through a small wrapper that sets environment, model or both. Iteration and time limits have a
 * function of their own, which the general group calls and which can also be called separately,
 * for a solve or for debugging. A refused parameter leads to a message but doesn't stop the ones
 * after it.
 */
#include <algorithm>

#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/threads.h"
#include "engine/solver/library_parameters.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// Passes parameters to the solver library; only the first refusal is reported.
class Parameters {
 public:
  explicit Parameters(KSTTYPE& ks) : ks_(ks) {}

  // The type of the value picks the library function. A whole number meant for a double parameter
  // has to be cast by the caller, or the int function gets it.
  void environment(param::Parameter id, int value) {
    check(NBsetEnvIntParameter(ks_.objects->environment, id, value));
  }
  void environment(param::Parameter id, double value) {
    check(NBsetEnvDouParameter(ks_.objects->environment, id, value));
  }
  void model(param::Parameter id, int value) {
    check(NBsetModelIntParameter(ks_.objects->solverModel, id, value));
  }
  void model(param::Parameter id, double value) {
    check(NBsetModelDouParameter(ks_.objects->solverModel, id, value));
  }
  void stochastic(param::Parameter id, int value) {
    check(NBsetModelStocIntParameter(ks_.objects->solverModel, id, value));
  }
  void stochastic(param::Parameter id, double value) {
    check(NBsetModelStocDouParameter(ks_.objects->solverModel, id, value));
  }
  // One type serves both calls, so environment and model are set through functions of the same
  // kind.
  template <class T>
  void both(param::Parameter id, T value) {
    environment(id, value);
    model(id, value);
  }
  // Later refusals are dropped silently, yet the calls go on, so one refused parameter doesn't
  // keep the rest from being set.
  void check(int code) {
    if (code == 0 || reported_) return;
    reported_ = true;
    ks_.message.number1 = code;
    showMessage(ks_, msg::SolverLibraryFailed);
  }

 private:
  KSTTYPE& ks_;
  // Belongs to one object: passSolveLimits makes its own, so a run of the mapping can show one
  // message for the limits and one for everything else.
  bool reported_ = false;
};

/// Makes the library's parameters out of the engine's options.
class OptionMapping {
 public:
  explicit OptionMapping(KSTTYPE& ks) : ks_(ks), set_(ks) {}

  void run() {
    general();
    integerSolver();
    nonlinearSolver();
    globalSolver();
    stochasticSolver();
    externalSolvers();
  }

 private:
  int integer(opt::Opt o) const { return integerOption(ks_, o); }
  double real(opt::Opt o) const { return realOption(ks_, o); }

  void general();
  void integerSolver();
  void nonlinearSolver();
  void globalSolver();
  void stochasticSolver();
  void externalSolvers();
  int cutMask() const;
  int starts() const;
  int threads() const;
  bool modelGivesSampleSizes() const;
  // Decided by the generated model, so generation must have taken place before the options are
  // passed.
  bool linear() const { return ks_.generated.nonlinearVariables == 0; }

  KSTTYPE& ks_;
  Parameters set_;
};

void OptionMapping::general() {
  const int mode = integer(opt::MTMODE);
  set_.both(param::CheckLevel, 0);
  // Needs both more than one thread and a mode other than 2.
  set_.both(param::MipParallel, threadCount(ks_) != 1 && mode != 2 ? 1 : 0);
  set_.both(param::NonlinearCheck, 1);
  set_.model(param::LinearFileOrder, 0);
  set_.both(param::Threads, threads());
  set_.both(param::ThreadMode, mode);
  set_.both(param::LinearFeasibility, real(opt::FLFTOL));
  set_.both(param::LinearOptimality, real(opt::LOPTOL));
  passSolveLimits(ks_, false);
  set_.both(param::LinearPresolve, integer(opt::REDUCE) == 0 ? 0 : 126);
  set_.both(param::Scaling, integer(opt::SCALEM));
  const int primal = integer(opt::PRIMPR), dual = integer(opt::DUALPR);
  // The option's numbers are not the library's: primal 1 and 2 become 1 and 0, dual 1 to 4 become
  // 0 to 3, and other values become -1.
  set_.both(param::PrimalPricing, primal == 1 ? 1 : primal == 2 ? 0 : -1);
  set_.both(param::DualPricing, dual >= 1 && dual <= 4 ? dual - 1 : -1);
  set_.model(param::Decomposition, integer(opt::DECOMP) == 1 ? 2 : 1);
  set_.both(param::DebugColdSolver, integer(opt::DBGCLD));
  set_.both(param::DebugWarmSolver, integer(opt::DBGWRM));
  // These two must stay opposites; both come from BCROSS, where 1 gives 0 here and 1 in the next
  // line.
  set_.both(param::NoCrossover, 1 - integer(opt::BCROSS));
  set_.both(param::Crossover, integer(opt::BCROSS));
  set_.both(param::RefactorFrequency, integer(opt::REFRAQ) == 0 ? 200 : integer(opt::REFRAQ));
  const int blocks = integer(opt::BNPBLK);
  // BNPBLK wins with -1 or 1; with other values BNPHEU decides.
  set_.both(param::BlockSearch, blocks == -1 ? 4 : blocks == 1 ? 5 : integer(opt::BNPHEU));
  const bool reproducible = integer(opt::REPROD) > 0;
  set_.both(param::MipReproducible, reproducible ? 2 : 0);
  set_.both(param::NonlinearReproducible, reproducible ? 400 : -1);
}

// Packs the cut options into one number, the first kind at bit 1 and the last at bit 12, with bit
// 14 set in every case. With only GUBCTS and GOMCTS at 1 the result is 16384 + 2 + 256 = 16642.
// The order of the kinds therefore fixes their meaning for the library.
int OptionMapping::cutMask() const {
  constexpr opt::Opt kinds[] = {opt::GUBCTS, opt::FLWCTS, opt::LFTCTS, opt::PLOCTS, opt::DISCTS, opt::KNPCTS,
                                opt::LATCTS, opt::GOMCTS, opt::COFCTS, opt::GCDCTS, opt::OBJCTS, opt::BASCTS};
  int mask = 1 << 14, bit = 1;
  // Adding equals setting bits only while each option is 0 or 1; a 2 would carry into the bit of
  // the next kind.
  for (const opt::Opt kind : kinds) mask += integer(kind) << bit++;
  return mask;
}

void OptionMapping::integerSolver() {
  set_.both(param::IntegerRelative, real(opt::RELINT));
  set_.both(param::IntegerTolerance, real(opt::ABSINT));
  const int cuts = integer(opt::CUTAPP);
  // CUTAPP of 0 or 1 gives depth 0 and itself as frequency; from 2 on, depth is 5 and frequency
  // 10.
  set_.both(param::CutDepth, cuts <= 1 ? 0 : 5);
  set_.both(param::CutFrequency, cuts <= 1 ? cuts : 10);
  set_.both(param::Heuristics, integer(opt::HEURIS));
  // A zero hurdle means none: the flag is switched off and no value is passed.
  const bool hasCutoff = integer(opt::HURDLE) != 0;
  set_.model(param::UseMipHurdle, int{hasCutoff});
  if (hasCutoff) set_.model(param::MipHurdle, real(opt::HURDLE));
  set_.both(param::MipAbsoluteGap, real(opt::IPTOLA));
  set_.both(param::MipRelativeGap, real(opt::IPTOLR));
  set_.environment(param::MipRelativeAfter, integer(opt::TIM2RL));
  if (ks_.solver.type == SOLVER_BRANCHING && integer(opt::XSOLVR) == 4)
    set_.model(param::OutsideRelativeGap, real(opt::IPTOLR));
  set_.model(param::MipRelativeAfter, integer(opt::TIM2RL));
  const int order = integer(opt::NODESL);
  // Values outside 1 to 6 fall back to 4.
  set_.both(param::NodeSelection, order >= 1 && order <= 6 ? order : 4);
  const int probing = integer(opt::PRBLVL);
  // Levels from 2 on set the bits from 1 to level + 3: 2 gives (1 << 6) - 2 = 62, and 3 gives 126.
  // Level 0 gives the same as 6, and level 1 switches probing off.
  set_.both(param::Probing, probing == 0 ? 1022 : probing == 1 ? 0 : (1 << (probing + 4)) - 2);
  set_.both(param::BranchDirection, integer(opt::BRANDR));
  set_.both(param::BranchPriority, integer(opt::BRANPR) == 0 ? 0 : 4);
  set_.both(param::StrongBranching, integer(opt::STRONG));
  const int modelClass = ks_.generated.modelClass;
  // A quadratic model overrides the REOPTB option.
  set_.both(param::MipWarmMethod, isQuadratic(modelClass) ? 3 : integer(opt::REOPTB));
  set_.both(param::MipColdMethod, integer(opt::REOPTX));
  set_.both(param::TopCutPasses, integer(opt::MAXCTP));
  set_.both(param::CutLimit, real(opt::RCTLIM));
  set_.both(param::TopCuts, cutMask());
  // BASCTS is the twelfth kind in cutMask, so the shift takes out exactly that bit; moving it in
  // the list means changing the 12 here.
  set_.both(param::TreeCuts, cutMask() - (integer(opt::BASCTS) << 12));
  set_.model(param::TreeCutPasses, integer(opt::MAXCTR));
  set_.model(param::HeuristicSeconds, integer(opt::HUMNTM));
  set_.both(param::BigM, real(opt::BIGMVL));
  set_.model(param::HeuristicCutoff, integer(opt::HEUCUT));
}

/// Small models without a wish get five starting points.
int OptionMapping::starts() const {
  if (linear()) return 1;
  const int wanted = integer(opt::MULTIS);
  // Choosing a solver through NSLPSV also counts as a wish, and then a MULTIS of 0 is passed on
  // unchanged.
  if (wanted != 0 || integer(opt::NSLPSV) != 0) return wanted;
  // Rows and columns are taken together: 5 rows and 7 columns get five starts, one column more
  // gets one.
  return ks_.generated.rows + ks_.generated.columns <= 12 ? 5 : 1;
}

void OptionMapping::nonlinearSolver() {
  set_.both(param::NonlinearFeasibility, real(opt::FNFTOL));
  set_.both(param::NonlinearOptimality, real(opt::NOPTOL));
  const int derivatives = integer(opt::DERCMP);
  // DERCMP is split into two parameters: up to 1 gives way 2 and kind 0, 2 gives 1 and 0, 3 gives
  // 0 and 3, and larger values give 0 and 1.
  set_.both(param::DerivativeWay, derivatives <= 1 ? 2 : derivatives == 2 ? 1 : 0);
  set_.both(param::Derivatives, derivatives <= 2 ? 0 : derivatives == 3 ? 3 : 1);
  set_.both(param::NonlinearSteepestEdge, integer(opt::NSTEEP));
  set_.both(param::NonlinearCrash, integer(opt::NCRASH));
  set_.both(param::NonlinearLinearSteps, integer(opt::NSLPDR));
  set_.both(param::SelectiveEvaluation, integer(opt::SELCON));
  set_.both(param::Starts, starts());
  set_.model(param::QuadraticRecognition, integer(opt::USEQPR));
  // The global solver forces linearization 1, whatever LNRISE says.
  set_.model(param::Linearization, integer(opt::GLOBAL) == 1 ? 1 : integer(opt::LNRISE));
  set_.model(param::LinearizationBigM, real(opt::LNBIGM));
  set_.model(param::LinearizationDelta, real(opt::LNDLTA));
  set_.both(param::NonlinearVersion, integer(opt::NLPVER));
  set_.both(param::LinearCrash, integer(opt::LCRASH));
  set_.both(param::SecondDerivatives, integer(opt::SECORD));
  set_.both(param::NonlinearSolver, integer(opt::NSLPSV) == 0 ? 9 : 8);
  const bool hasCutoff = integer(opt::HRDLMS) != 0;
  set_.model(param::UseStartsHurdle, int{hasCutoff});
  if (hasCutoff) set_.model(param::StartsHurdle, real(opt::HRDLMS));
}

void OptionMapping::globalSolver() {
  set_.both(param::DebugGlobal, integer(opt::GLOBAL));
  set_.both(param::MipGlobal, integer(opt::GLOBAL));
  set_.both(param::GlobalOptimality, real(opt::GLBOPT));
  set_.both(param::GlobalDelta, real(opt::GLBDLT));
  set_.both(param::GlobalBoundLimit, real(opt::GLBVBD));
  set_.both(param::GlobalBoundUse, integer(opt::GLBUBD));
  set_.both(param::GlobalBranching, integer(opt::GLBBRN));
  set_.both(param::GlobalBox, integer(opt::GLBBXS));
  // A single starting point asks for a local search only; with several, the search may take longer.
  constexpr int none = 0, hurried = 1, patient = 2;
  // Reads the option itself rather than starts(), because 0 and 1 have to stay apart here.
  const int starts = integer(opt::MULTIS);
  set_.model(param::GlobalLook, starts == 0 ? hurried : starts == 1 ? none : patient);
  // GLBREF is the index into this table and has to lie in 0 to 3; 2, for example, gives 6.
  constexpr int formulation[] = {0, 2, 6, 18};
  set_.both(param::GlobalReformulation, formulation[integer(opt::GLBREF)]);
}

// Covers the entries 0 to stageCount; a negative size means that the model gave none, while 0
// counts as given.
bool OptionMapping::modelGivesSampleSizes() const {
  const View<int> sizes = view(ks_, ks_.stochastic.sampleSizes);
  return std::any_of(sizes.data(), sizes.data() + ks_.stochastic.stageCount + 1,
                     [](int size) { return size >= 0; });
}

void OptionMapping::stochasticSolver() {
  // A negative count means no stochastic model, and then only the big M below is passed. Zero
  // stands for a model with chance sets but no later stages.
  if (const int stages = ks_.stochastic.stageCount; stages >= 0) {
    set_.stochastic(param::SampleSize, integer(opt::SPSMSZ));
    // Sample sizes given in the model override SPSCON.
    set_.stochastic(param::SampleContinuousOnly, modelGivesSampleSizes() ? 0 : integer(opt::SPSCON));
    set_.stochastic(param::SampleSeed, integer(opt::SPSEED));
    const int method = integer(opt::SPMTHD);
    set_.stochastic(param::StochasticMethod, method - 1);
    constexpr int globalSolver = 7;
    // The global solver comes first, then the linear one that SOLVEL names; other nonlinear models
    // get 0.
    set_.stochastic(param::StochasticSolver, ks_.solver.type == SOLVER_GLOBAL ? globalSolver
                                             : linear()                       ? integer(opt::SOLVEL)
                                                                              : 0);
    set_.stochastic(param::BendersKind, method == 2 || method == 4 ? 1 : 0);
    set_.stochastic(param::WaitAndSee, stages != 0 ? integer(opt::SPEXPV) : 0);
    if (stages == 0) set_.stochastic(param::ChanceMethod, -5);
    set_.stochastic(param::MostScenarios, integer(opt::SPMAXS));
  }
  set_.stochastic(param::StochasticBigM, real(opt::SPBIGM));
}

// One thread is passed in mode 0, for a linear program in mode 2, and for continuous linear models
// with LCORES of 2 or more; otherwise the engine's thread count applies.
int OptionMapping::threads() const {
  const int mode = integer(opt::MTMODE);
  const bool isConcurrent = !isDiscrete(ks_) && linear() && integer(opt::LCORES) >= 2;
  return isConcurrent || mode == 0 || (mode == 2 && ks_.generated.modelClass == CLASS_LP) ? 1
                                                                                          : threadCount(ks_);
}

// Both early returns leave the library's external solver setting as it was. They apply only when
// one is asked for; zero is passed on.
void OptionMapping::externalSolvers() {
  const int solver = integer(opt::XSOLVR);
  if (solver > 0 && ks_.executor.skipsInDryRun()) return;  // the model may have chosen the library
  if (solver > 0 && ks_.model.hidden != 0) return showMessage(ks_, msg::HiddenModel);
  set_.model(param::ExternalSolver, solver);
  // Goes through check, so a refusal here stays silent if an earlier parameter has already been
  // reported.
  if (solver > 0)
    set_.check(NBsetXSolverLibrary(ks_.objects->environment, solver, ks_.options.externalSolverLibrary));
}

}  // namespace

void passOptions(KSTTYPE& ks) {
  setSourceText(ks, "NBsetParameter");
  OptionMapping(ks).run();
}

// With debugging, the limits go to the debug parameters and most ordinary ones get -1; without it,
// solver and debugger share the same time limit.
void passSolveLimits(KSTTYPE& ks, bool debugging) {
  Parameters set(ks);
  const int wanted = integerOption(ks, opt::ITRLIM);
  // ITRLIM uses 0 for no limit, the library -1.
  const int iterations = wanted == 0 ? -1 : wanted;
  const int solver = debugging ? -1 : iterations;
  set.model(param::SimplexIterationLimit, solver);
  set.model(param::MipIterationLimit, static_cast<double>(solver));
  // Here no limit is written as the largest capacity instead of -1. The value comes from
  // iterations, not solver, so the limit holds for the barrier method in debugging too.
  set.model(param::BarrierIterationLimit, iterations == -1 ? LARGEST_CAPACITY : iterations);
  set.model(param::NonlinearIterationLimit, solver);
  set.stochastic(param::StochasticIterationLimit, solver);
  if (debugging) set.model(param::DebugIterationLimit, static_cast<double>(iterations));

  const int limit = integerOption(ks, opt::TIMLIM);
  // What the run has used so far is subtracted: 60 seconds after 12.7 leave 60 - 12 = 48. After 75
  // seconds the result is 1, as a negative number would be taken for no limit.
  const int seconds = limit <= 0 ? -1 : std::max(limit - static_cast<int>(runSeconds(ks)), 1);
  for (const param::Parameter id : {param::MipTimeLimit, param::TimeLimit, param::GlobalTimeLimit})
    set.both(id, debugging ? -1 : seconds);
  if (!debugging) set.both(param::DebugTimeLimit, seconds);
  set.stochastic(param::StochasticTimeLimit, static_cast<double>(debugging ? -1 : seconds));
  if (debugging) set.both(param::DebugTimeLimit, seconds);
}

}  // namespace karst
