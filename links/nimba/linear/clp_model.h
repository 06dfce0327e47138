#pragma once

#include <CoinMessageHandler.hpp>

#include "links/nimba/model.h"

class ClpSimplex;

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

// The linear part of a problem for the simplex solver, which always minimises: costs change their sign for
// maximising.
void fillSimplex(NBmodel& model, const ModelData& data, ClpSimplex& simplex);

// The state of each column, then of each row.
std::vector<unsigned char> basisOf(const ClpSimplex& simplex);
// Starts from a kept basis if it fits the problem.
void useBasis(const std::vector<unsigned char>& basis, ClpSimplex& simplex);

// Goes on from the basis by the dual method, and begins anew by the primal one where that leaves a doubt.
// True when there is an optimum, in the model's own units too.
bool resolve(ClpSimplex& simplex);

}  // namespace karst::nimba
