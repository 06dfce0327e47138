#pragma once

namespace karst {

/// How the run of an instruction list ends: its status, for reportRunError.
enum class RunStatus : int {
  Done = 0,
#define RUN_ERROR(status, message) message = status,
#define RUN_ERROR_AS(status, name, message) name = status,
#include "engine/kernel/run_errors.def"
#undef RUN_ERROR
#undef RUN_ERROR_AS
};

}  // namespace karst
