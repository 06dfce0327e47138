#pragma once

#include "engine/compiler/instruction_list.h"
#include "engine/kernel/state.h"
#include "numerics/functions.h"

namespace karst {

/// Whether an operation is a function of dates; their codes follow each other.
constexpr bool isDateFunction(Op op) {
  return op >= Op::YMD2STM && op <= Op::STMNOW;
}

/// The value of @YMD2STM, of a part of a standard time (@STM2YR to @STM2DWK), or of @STMNOW.
NumericResult dateFunction(KSTTYPE& ks, Op op, const double* arguments);

}  // namespace karst
