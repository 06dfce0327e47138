/*
 * Runs up to four linear solvers at once, each on its own copy of the loaded model, and keeps the
 * first that ends without an error. That one raises stopConcurrent, which the callbacks of the
 * others read to stop early. The winner's copy then takes the place of the engine's model, so that
 * later steps read its solution, and the remaining models are deleted. The flag goes back to 0 at
 * the end.
 */
#include <algorithm>
#include <atomic>
#include <iterator>
#include <utility>
#include <vector>

#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/threads.h"
#include "engine/solver/library_parameters.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"

namespace karst {
namespace {

/// One of the concurrent linear solvers, each with its own copy of the model.
struct Core {
  int method = 0;  ///< -1: primal simplex that only follows the barrier method, in the same run
  NBmodel* model = nullptr;
  int code = NB_ERR_MEMORY;
  int status = NB_STATUS_UNKNOWN;
};

// Settings other than the barrier, the primal and the second primal fall back to the dual simplex.
int methodOf(int setting) {
  constexpr int second = 4;
  return setting == second              ? -1
         : setting == NB_METHOD_BARRIER ? int{NB_METHOD_BARRIER}
         : setting == NB_METHOD_PRIMAL  ? int{NB_METHOD_PRIMAL}
                                        : int{NB_METHOD_DUAL};
}

// Relaxed order is enough, as the flag guards no other data.
int stopCallback(NBmodel*, int, void* data) {
  return std::atomic_ref(static_cast<KSTTYPE*>(data)->solver.stopConcurrent).load(std::memory_order_relaxed);
}

std::string_view nameOf(const Core& core, bool continues) {
  if (core.method == NB_METHOD_DUAL) return "DUAL SIMPLEX";
  if (core.method == NB_METHOD_PRIMAL) return "PRIMAL SIMPLEX #1";
  // The barrier stands if the library can't tell which method finished.
  int finishing = NB_METHOD_BARRIER;
  const bool known = NBgetInfo(core.model, NB_INFO_FINISHING_METHOD, &finishing) == 0;
  return continues && known && finishing != NB_METHOD_BARRIER ? "PRIMAL SIMPLEX #2" : "BARRIER";
}

}  // namespace

ConcurrentResult runConcurrentSolvers(KSTTYPE& ks) {
  constexpr opt::Opt settings[] = {opt::LCORE1, opt::LCORE2, opt::LCORE3, opt::LCORE4};
  std::vector<Core> cores(std::min<std::size_t>(integerOption(ks, opt::LCORES), std::size(settings)));
  for (std::size_t k = 0; k < cores.size(); ++k) cores[k].method = methodOf(integerOption(ks, settings[k]));
  const auto has = [&](int method) { return std::ranges::count(cores, method, &Core::method) > 0; };
  const bool continues = has(-1);
  // The second primal needs a barrier run to follow. With this ruled out, a list that isn't empty
  // has at least one core that runs.
  if (continues && !has(NB_METHOD_BARRIER)) return {false, 0, {}};

  const std::atomic_ref stopConcurrent(ks.solver.stopConcurrent);
  Core* winner = nullptr;
  const int count = static_cast<int>(cores.size());
#pragma omp parallel for schedule(static, 1) num_threads(availableThreads(count))
  for (int k = 0; k < count; ++k) {
    Core& core = cores[k];
    if (core.method < 0) continue;
    core.model = NBcopyModel(ks.objects->solverModel, &core.code);
    if (core.model == nullptr) continue;
    if (k > 0) NBsetCallback(core.model, stopCallback, &ks);  // the first one shows the progress
    if (continues && core.method == NB_METHOD_BARRIER)
      NBsetModelIntParameter(core.model, param::PrimalAfterBarrier, 1);
    core.code = NBoptimize(core.model, core.method, &core.status);
#pragma omp critical(firstSolver)
    {
      if (core.code == 0 && winner == nullptr) winner = &core;
      // An interrupt stops the other cores too, while another error lets them go on and perhaps
      // win.
      if (core.code == 0 || core.code == NB_ERR_INTERRUPTED) stopConcurrent = 1;
    }
  }

  ConcurrentResult result;
  if (winner != nullptr)
    result.winner = nameOf(*winner, continues);
  else
    winner = &*std::ranges::find_if(cores, [](const Core& core) { return core.method >= 0; });
  // Without a winner, the code is that of the first core with a method of its own.
  result.code = winner->code;
  if (winner->model != nullptr) {
    // The winner now holds the former model, so the loop below deletes that one along with the
    // losing copies.
    std::swap(ks.objects->solverModel, winner->model);
    const int item =
        winner->method == NB_METHOD_BARRIER ? NB_INFO_BARRIER_ITERATIONS : NB_INFO_SIMPLEX_ITERATIONS;
    NBgetInfo(ks.objects->solverModel, item, &ks.solver.integers[SolverProgress::Iterations]);
  }
  for (Core& core : cores)
    if (core.model != nullptr) NBdeleteModel(&core.model);
  // Left at 1, the flag would stop the next solve at its first callback.
  stopConcurrent = 0;
  return result;
}

}  // namespace karst
