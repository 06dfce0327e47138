#pragma once

#include "links/nimba/rows/evaluation.h"

namespace karst::nimba {

// The value of postfix code at one point, without any model made from it.
class CodeValue {
 public:
  // outcomes: of the random parameters.
  CodeValue(NBmodel& model, std::span<const double> columns, std::span<const double> outcomes)
      : words_(model.data.code.words), reader_(model.data.code.numbers, model.data.columns) {
    reader_.setPoint(columns, userFunction(model));
    reader_.setOutcomes(outcomes);
  }

  // NaN where it has no value.
  double of(const CodeSpan& place) {
    const bool hasValue = reader_.read(words_.subspan(place.start, place.length)) == RowKind::Linear;
    return hasValue ? reader_.constant : std::nan("");
  }

 private:
  const std::span<const int> words_;
  TermReader reader_;
};

}  // namespace karst::nimba
