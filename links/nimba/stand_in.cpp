#include "links/nimba/stand_in.h"

#include "links/nimba/parameters.h"

namespace karst::nimba {

int solveStandIn(NBmodel& host, NBmodel& model) {
  const auto relay = [](NBmodel* solved, int location, void* data) {
    NBmodel& asked = *static_cast<NBmodel*>(data);
    asked.progress = solved->progress;
    return callbackStops(asked, location) ? 1 : 0;
  };
  model.callback = relay;
  model.callbackData = &host;
  const int method = intParameter(host, Parameter::StochasticSolver);
  const int code = isDiscrete(model.data) ? NBsolveMIP(&model, nullptr) : NBoptimize(&model, method, nullptr);
  model.callback = nullptr;
  return code;
}

}  // namespace karst::nimba
