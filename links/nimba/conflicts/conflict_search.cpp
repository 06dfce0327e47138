/*
 * Solves the linear programs of one conflict search under a common budget of time and iterations.
 * The constructor reads the limits and resets the model's progress; each solve is capped by what
 * is left and deducts what it used. Once the budget is spent, further solves return Unknown
 * without starting.
 */
#include "links/nimba/conflicts/conflict_search.h"

#include <climits>

#include "links/nimba/linear/clp_model.h"
#include "links/nimba/parameters.h"

namespace karst::nimba {

ConflictSearch::ConflictSearch(NBmodel& model)
    : model_(model), watch_(model, intParameter(model, Parameter::DebugTimeLimit)) {
  double limit = realParameter(model, Parameter::DebugIterationLimit);
  // INT_MAX stands for no limit and is never counted down; a negative or huge parameter ends up
  // there.
  iterationsLeft_ = limit >= 0 && limit < INT_MAX ? int(limit) : INT_MAX;
  model.progress = {};
}

ConflictSearch::Outcome ConflictSearch::solve(ClpSimplex& simplex, Method method, int mostIterations) {
  if (stopped()) return Outcome::Unknown;
  CoinLog log(model_, intParameter(model_, Parameter::DebugLogLevel));
  SimplexStopper handler(watch_);
  simplex.passInMessageHandler(&log);
  simplex.passInEventHandler(&handler);
  simplex.setMaximumIterations(std::min(iterationsLeft_, mostIterations));
  method == Method::Primal ? simplex.primal() : simplex.dual();
  if (iterationsLeft_ < INT_MAX) iterationsLeft_ -= std::min(iterationsLeft_, simplex.numberIterations());
  model_.progress.iterations += simplex.numberIterations();
  // The watch is asked first, since a simplex that was interrupted has proved nothing.
  if (watch_.reason() != NB_OK || simplex.status() > 1) return Outcome::Unknown;
  return simplex.status() == 0 ? Outcome::Optimal : Outcome::Infeasible;
}

void ConflictSearch::countStep(size_t membersLeft) {
  ++model_.progress.steps;
  model_.progress.active = int(membersLeft);
}

}  // namespace karst::nimba
