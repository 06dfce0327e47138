#pragma once

#include "engine/compiler/instruction_list.h"
#include "engine/kernel/state.h"
#include "numerics/functions.h"

namespace karst {

inline bool isDateFunction(Op op) {
  return operationOf(op).kind == OperationKind::Date;
}

/// The value of @YMD2STM, of a part of a standard time (@STM2YR to @STM2DWK), or of @STMNOW.
NumericResult dateFunction(KSTTYPE& ks, Op op, const double* arguments);

}  // namespace karst
