#include <algorithm>

#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// Passes parameters to the solver library; only the first refusal is reported.
class Parameters {
 public:
  explicit Parameters(KSTTYPE& ks) : ks_(ks) {}

  void environment(int id, int value) { check(NBsetEnvIntParameter(ks_.objects->environment, id, value)); }
  void environment(int id, double value) { check(NBsetEnvDouParameter(ks_.objects->environment, id, value)); }
  void model(int id, int value) { check(NBsetModelIntParameter(ks_.objects->solverModel, id, value)); }
  void model(int id, double value) { check(NBsetModelDouParameter(ks_.objects->solverModel, id, value)); }
  void stochastic(int id, int value) {
    check(NBsetModelStocIntParameter(ks_.objects->solverModel, id, value));
  }
  void stochastic(int id, double value) {
    check(NBsetModelStocDouParameter(ks_.objects->solverModel, id, value));
  }
  template <class T>
  void both(int id, T value) {
    environment(id, value);
    model(id, value);
  }
  void check(int code) {
    if (code == 0 || reported_) return;
    reported_ = true;
    ks_.message.number1 = code;
    ERRMSH(ks_, 191);
  }

 private:
  KSTTYPE& ks_;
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
    outsideSolvers();
  }

 private:
  int integer(opt::Opt o) const { return integerOption(ks_, o); }
  double real(opt::Opt o) const { return realOption(ks_, o); }

  void general();
  void integerSolver();
  void nonlinearSolver();
  void globalSolver();
  void stochasticSolver();
  void outsideSolvers();
  int cutMask() const;
  int starts() const;
  int threads() const;
  bool modelGivesSampleSizes() const;
  bool linear() const { return ks_.generated.nonlinearVariables == 0; }

  KSTTYPE& ks_;
  Parameters set_;
};

void OptionMapping::general() {
  const int mode = integer(opt::MTMODE);
  set_.both(1053, 0);
  set_.both(5409, NUMTHREADS(ks_) != 1 && mode != 2 ? 1 : 0);
  set_.both(2550, 1);
  set_.model(1034, 0);
  set_.both(1048, threads());
  set_.both(1049, mode);
  set_.both(1254, real(opt::FLFTOL));
  set_.both(1257, real(opt::LOPTOL));
  SETSOLVELIMITS(ks_, false);
  set_.both(1041, integer(opt::REDUCE) == 0 ? 0 : 126);
  set_.both(1029, integer(opt::SCALEM));
  const int primal = integer(opt::PRIMPR), dual = integer(opt::DUALPR);
  set_.both(1031, primal == 1 ? 1 : primal == 2 ? 0 : -1);
  set_.both(1037, dual >= 1 && dual <= 4 ? dual - 1 : -1);
  set_.model(1027, integer(opt::DECOMP) == 1 ? 2 : 1);
  set_.both(1552, integer(opt::DBGCLD));
  set_.both(1553, integer(opt::DBGWRM));
  set_.both(1256, 1 - integer(opt::BCROSS));
  set_.both(1251, integer(opt::BCROSS));
  set_.both(1032, integer(opt::REFRAQ) == 0 ? 200 : integer(opt::REFRAQ));
  const int blocks = integer(opt::BNPBLK);
  set_.both(8016, blocks == -1 ? 4 : blocks == 1 ? 5 : integer(opt::BNPHEU));
  const bool reproducible = integer(opt::REPROD) > 0;
  set_.both(5397, reproducible ? 2 : 0);
  set_.both(2545, reproducible ? 400 : -1);
}

int OptionMapping::cutMask() const {
  constexpr opt::Opt kinds[] = {opt::GUBCTS, opt::FLWCTS, opt::LFTCTS, opt::PLOCTS, opt::DISCTS, opt::KNPCTS,
                                opt::LATCTS, opt::GOMCTS, opt::COFCTS, opt::GCDCTS, opt::OBJCTS, opt::BASCTS};
  int mask = 1 << 14, bit = 1;
  for (const opt::Opt kind : kinds) mask += integer(kind) << bit++;
  return mask;
}

void OptionMapping::integerSolver() {
  set_.both(5306, real(opt::RELINT));
  set_.both(5305, real(opt::ABSINT));
  const int cuts = integer(opt::CUTAPP);
  set_.both(5317, cuts <= 1 ? 0 : 5);
  set_.both(5318, cuts <= 1 ? cuts : 10);
  set_.both(5319, integer(opt::HEURIS));
  const bool hurdle = integer(opt::HURDLE) != 0;
  set_.model(5323, int{hurdle});
  if (hurdle) set_.model(5322, real(opt::HURDLE));
  set_.both(5347, real(opt::IPTOLA));
  set_.both(5308, real(opt::IPTOLR));
  set_.environment(5301, integer(opt::TIM2RL));
  if (ks_.solver.type == SOLVER_BRANCHING && integer(opt::XSOLVR) == 4) set_.model(5307, real(opt::IPTOLR));
  set_.model(5301, integer(opt::TIM2RL));
  const int order = integer(opt::NODESL);
  set_.both(5304, order >= 1 && order <= 6 ? order : 4);
  const int probing = integer(opt::PRBLVL);
  set_.both(5303, probing == 0 ? 1022 : probing == 1 ? 0 : (1 << (probing + 4)) - 2);
  set_.both(5326, integer(opt::BRANDR));
  set_.both(5335, integer(opt::BRANPR) == 0 ? 0 : 4);
  set_.both(5324, integer(opt::STRONG));
  const int modelClass = ks_.generated.modelClass;
  set_.both(5328, modelClass >= 4 && modelClass <= 6 ? 3 : integer(opt::REOPTB));
  set_.both(5327, integer(opt::REOPTX));
  set_.both(5309, integer(opt::MAXCTP));
  set_.both(5311, real(opt::RCTLIM));
  set_.both(5314, cutMask());
  set_.both(5315, cutMask() - (integer(opt::BASCTS) << 12));
  set_.model(5310, integer(opt::MAXCTR));
  set_.model(5334, integer(opt::HUMNTM));
  set_.both(5355, real(opt::BIGMVL));
  set_.model(5369, integer(opt::HEUCUT));
}

/// Small models without a wish get five starting points.
int OptionMapping::starts() const {
  if (linear()) return 1;
  const int wanted = integer(opt::MULTIS);
  if (wanted != 0 || integer(opt::NSLPSV) != 0) return wanted;
  return ks_.generated.rows + ks_.generated.columns <= 12 ? 5 : 1;
}

void OptionMapping::nonlinearSolver() {
  set_.both(2506, real(opt::FNFTOL));
  set_.both(2507, real(opt::NOPTOL));
  const int derivatives = integer(opt::DERCMP);
  set_.both(2520, derivatives <= 1 ? 2 : derivatives == 2 ? 1 : 0);
  set_.both(2505, derivatives <= 2 ? 0 : derivatives == 3 ? 3 : 1);
  set_.both(2509, integer(opt::NSTEEP));
  set_.both(2508, integer(opt::NCRASH));
  set_.both(2510, integer(opt::NSLPDR));
  set_.both(2511, integer(opt::SELCON));
  set_.both(2521, starts());
  set_.model(2519, integer(opt::USEQPR));
  set_.model(2514, integer(opt::GLOBAL) == 1 || ks_.stochastic.stageCount > 0 ? 1 : integer(opt::LNRISE));
  set_.model(5338, real(opt::LNBIGM));
  set_.model(5339, real(opt::LNDLTA));
  set_.both(2523, integer(opt::NLPVER));
  set_.both(2524, integer(opt::LCRASH));
  set_.both(2526, integer(opt::SECORD));
  set_.both(2501, integer(opt::NSLPSV) == 0 ? 9 : 8);
  const bool hurdle = integer(opt::HRDLMS) != 0;
  set_.model(2554, int{hurdle});
  if (hurdle) set_.model(2553, real(opt::HRDLMS));
}

void OptionMapping::globalSolver() {
  set_.both(1562, integer(opt::GLOBAL));
  set_.both(5417, integer(opt::GLOBAL));
  set_.both(6400, real(opt::GLBOPT));
  set_.both(6404, real(opt::GLBDLT));
  set_.both(6405, real(opt::GLBVBD));
  set_.both(6417, integer(opt::GLBUBD));
  set_.both(6408, integer(opt::GLBBRN));
  set_.both(6412, integer(opt::GLBBXS));
  constexpr int formulation[] = {0, 2, 6, 18};
  set_.both(6414, formulation[integer(opt::GLBREF)]);
}

bool OptionMapping::modelGivesSampleSizes() const {
  const View<int> sizes = view(ks_, ks_.stochastic.sampleSizes);
  return std::any_of(sizes.data(), sizes.data() + ks_.stochastic.stageCount + 1,
                     [](int size) { return size >= 0; });
}

void OptionMapping::stochasticSolver() {
  if (const int stages = ks_.stochastic.stageCount; stages >= 0) {
    set_.stochastic(6601, integer(opt::SPSMSZ));
    set_.stochastic(6611, modelGivesSampleSizes() ? 0 : integer(opt::SPSCON));
    set_.stochastic(6602, integer(opt::SPSEED));
    const int method = integer(opt::SPMTHD);
    set_.stochastic(6603, method - 1);
    set_.stochastic(6632, method == 2 || method == 4 ? 1 : 0);
    set_.stochastic(6609, stages != 0 ? integer(opt::SPEXPV) : 0);
    if (stages == 0) set_.stochastic(6634, -5);
    set_.stochastic(6613, integer(opt::SPMAXS));
  }
  set_.stochastic(6641, real(opt::SPBIGM));
}

int OptionMapping::threads() const {
  const int mode = integer(opt::MTMODE);
  const bool races = !isDiscrete(ks_) && linear() && integer(opt::LCORES) >= 2;
  return races || mode == 0 || (mode == 2 && ks_.generated.modelClass == 1) ? 1 : NUMTHREADS(ks_);
}

void OptionMapping::outsideSolvers() {
  if (integer(opt::NLPVER) == 4)  // without that library the usual solver does it
    NBsetXSolverLibrary(ks_.objects->environment, 10, (PROGRAMDIR() + "conopt4.dll").c_str());
  const int solver = integer(opt::XSOLVR);
  set_.model(1044, solver);
  if (solver > 0) set_.check(NBsetXSolverLibrary(ks_.objects->environment, solver, ks_.options.XSOLVRMOD));
}

}  // namespace

void SETSOLVERPARAMS(KSTTYPE& ks) {
  setSourceText(ks, "NBsetParameter");
  OptionMapping(ks).run();
}

void SETSOLVELIMITS(KSTTYPE& ks, bool debugging) {
  Parameters set(ks);
  const int wanted = integerOption(ks, opt::ITRLIM);
  const int iterations = wanted == 0 ? -1 : wanted;
  const int solver = debugging ? -1 : iterations;
  set.model(1030, solver);
  set.model(5342, static_cast<double>(solver));
  set.model(3166, iterations == -1 ? LARGEST_CAPACITY : iterations);
  set.model(2513, solver);
  set.stochastic(6606, solver);
  if (debugging) set.model(1558, static_cast<double>(iterations));

  const int limit = integerOption(ks, opt::TIMLIM);
  const int seconds = limit <= 0 ? -1 : std::max(limit - static_cast<int>(CLOCKGETRUNTIME(ks)), 1);
  for (const int id : {5300, 1252, 6406}) set.both(id, debugging ? -1 : seconds);
  if (!debugging) set.both(1559, seconds);
  set.stochastic(6616, static_cast<double>(debugging ? -1 : seconds));
  if (debugging) set.both(1559, seconds);
}

}  // namespace karst
