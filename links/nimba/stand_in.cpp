/*
 * Runs a model's solve under the host's callback, copying its progress to the host.
 */
#include "links/nimba/stand_in.h"

#include <omp.h>

#include "links/nimba/parameters.h"

namespace karst::nimba {

int StandIns::solve(NBmodel& model) {
  model.callback = [](NBmodel* solved, int location, void* data) {
    StandIns& self = *static_cast<StandIns*>(data);
    if (omp_get_thread_num() == 0) {
      self.host_.progress = solved->progress;
      // Nothing resets the flag, so a later solve by this object also stops at its first callback.
      if (callbackStops(self.host_, location)) self.stopped_ = true;
    }
    return self.stopped_ ? 1 : 0;
  };
  model.callbackData = this;
  const int method = intParameter(host_, Parameter::StochasticSolver);
  const int code = isDiscrete(model.data) ? NBsolveMIP(&model, nullptr) : NBoptimize(&model, method, nullptr);
  // The model may outlive this object, to which the callback's data points.
  model.callback = nullptr;
  return code;
}

}  // namespace karst::nimba
