#pragma once

namespace karst::param {

/// The number of every parameter of the solver library, by its name: param::Threads is 1048.
enum Parameter : int {
#define PARAMETER(name, id, kind, standard) name = id,
#include "links/nimba/parameters.def"
#undef PARAMETER
};

}  // namespace karst::param
