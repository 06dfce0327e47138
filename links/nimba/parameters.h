#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

enum class Parameter : int {
#define PARAMETER(name, id, kind, standard) name = id,
#include "links/nimba/parameters.def"
#undef PARAMETER
};

double standardValue(Parameter id);
// The model's own value, else that of its environment, else the default.
double realParameter(const NBmodel& model, Parameter id);
inline int intParameter(const NBmodel& model, Parameter id) {
  return static_cast<int>(realParameter(model, id));
}

}  // namespace karst::nimba
