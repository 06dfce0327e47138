#pragma once

#include <ClpEventHandler.hpp>
#include <CoinMessageHandler.hpp>

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Sends the solvers' messages to the model's log function and nowhere else.
class CoinLog : public CoinMessageHandler {
 public:
  CoinLog(NBmodel& model, int level) : model_(&model) {
    setLogLevel(model.log || model.env->log ? level : 0);
  }

  int print() override {
    writeLog(*model_, std::string(messageBuffer()) + "\n");
    return 0;
  }
  CoinMessageHandler* clone() const override { return new CoinLog(*this); }

 private:
  NBmodel* model_;
};

// What an iteration of the simplex method counts as deterministic time.
double secondsOfStep(int rows, int columns);

// Counts simplex iterations as deterministic time. The solvers' other event handlers derive from it.
class IterationCounter : public ClpEventHandler {
 public:
  int event(Event what) override;
  ClpEventHandler* clone() const override { return new IterationCounter(*this); }

 protected:
  static constexpr int GO_ON = -1, STOP = 5;
};

// Ends a linear program when its run ends.
class SimplexStopper : public IterationCounter {
 public:
  explicit SimplexStopper(RunWatch& watch) : watch_(&watch) {}
  int event(Event what) override;
  ClpEventHandler* clone() const override { return new SimplexStopper(*this); }

 private:
  RunWatch* watch_;
};

// The solver's own infinity stands for ours.
inline double solverBound(double bound) {
  return isInfinite(bound) ? std::copysign(COIN_DBL_MAX, bound) : bound;
}

// The linear part of a problem for the simplex solver, which always minimises: costs change their sign for
// maximising.
void fillSimplex(NBmodel& model, const ModelData& data, ClpSimplex& simplex);

// The state of each column, then of each row.
std::vector<unsigned char> basisOf(const ClpSimplex& simplex);
// Warm start from a kept basis, if it fits the problem.
void useBasis(const std::vector<unsigned char>& basis, ClpSimplex& simplex);

// Warm start from the present basis by the dual method; starts anew with the primal one where that leaves a
// doubt. True when there is an optimum, in the model's own units too.
bool resolve(ClpSimplex& simplex);

}  // namespace karst::nimba
