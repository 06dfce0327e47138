#pragma once

#include <optional>

#include "links/nimba/model.h"

namespace karst::nimba {

// Full square matrices come with rows that make the elements on both sides of the diagonal the same. Here one
// column stands for both, so that the matrix doesn't hang on a condition for each pair.
struct MirroredColumns {
  struct Pair {
    int row, kept, gone;
  };
  ModelData data;  // where columns and rows keep their places, but hold nothing if they are gone
  std::vector<Pair> pairs;

  // Nothing where there are none.
  static std::optional<MirroredColumns> find(const ModelData& given);

  void completeValues(std::vector<double>& values) const;
  // Duals of the pairs' rows: those that leave nothing for the columns that are gone.
  void completePrices(const ModelData& given, Solution& solution) const;
};

}  // namespace karst::nimba
