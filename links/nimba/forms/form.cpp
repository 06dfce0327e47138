#include "links/nimba/forms/form.h"

#include <utility>

#include "links/nimba/linear/linear.h"

namespace karst::nimba {

bool Form::load(bool fromCode) {
  const NBcallback callback = std::exchange(model.callback, nullptr);  // no news of this load
  std::vector<std::vector<double>> excluded = std::move(model.excluded);
  const bool isLoaded = finishLoad(model, fromCode) == NB_OK;
  model.callback = callback;
  model.excluded = std::move(excluded);
  return isLoaded && hasUsableCoefficients(model.data);
}

}  // namespace karst::nimba
