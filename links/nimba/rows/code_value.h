#pragma once

#include <span>
#include <vector>

#include "links/nimba/rows/evaluation.h"

namespace karst::nimba {

// The value of postfix code at one point, without any model made from it.
class CodeValue {
 public:
  // outcomes: of the random parameters.
  CodeValue(NBmodel& model, std::span<const double> columns, std::span<const double> outcomes)
      : code_(model.data.code), user_(userFunction(model)), columns_(columns), outcomes_(outcomes) {}

  // NaN where it has no value.
  double of(const CodeSpan& place);

 private:
  const Instructions& code_;
  const FunctionEvaluator::UserFunction user_;
  const std::span<const double> columns_, outcomes_;
  std::vector<double> stack_;
};

}  // namespace karst::nimba
