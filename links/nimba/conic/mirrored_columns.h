#pragma once

#include <optional>

#include "links/nimba/model.h"

namespace karst::nimba {

// Symmetric matrices that are given as full squares come with rows that make the elements on both sides of
// the diagonal equal. Here one column stands for both, which saves a condition for each pair.
struct MirroredColumns {
  struct Pair {
    int row, kept, gone;
  };
  ModelData data;  // where columns and rows keep their places, but hold nothing if they are gone
  std::vector<Pair> pairs;

  // Nothing where there are no such rows.
  static std::optional<MirroredColumns> find(const ModelData& given);

  void completeValues(std::vector<double>& values) const;
  // Duals of the pairs' rows: those with which the columns that are gone have reduced costs of 0.
  void completeDuals(const ModelData& given, Solution& solution) const;
};

}  // namespace karst::nimba
