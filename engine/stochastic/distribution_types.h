#pragma once

#include <string_view>

#include "engine/compiler/instruction_list.h"

namespace karst {

/// A distribution that @SPDIST functions give to random variables.
struct DistributionType {
  Op operation;
  std::string_view function;  ///< that declares it, without its @
  std::string_view name;      ///< in reports
  int parameters;
  int libraryCode;
  int (*wrongParameter)(const double* p);  ///< the first one that it can't have, from 0; -1 = none
};

const DistributionType& distributionType(int type);
int distributionTypeOf(Op operation);  ///< -1 = none
inline bool isDistribution(Op operation) {
  return operationOf(operation).kind == OperationKind::Declaration && distributionTypeOf(operation) >= 0;
}

}  // namespace karst
