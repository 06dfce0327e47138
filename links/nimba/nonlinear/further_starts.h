#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Start points behind the first one, spread over all that the bounds allow.
class FurtherStarts {
 public:
  FurtherStarts(const ModelData& data, int count) : data_(data), count_(count) {}

  // The numbers begin at 0. Without a finite range there are points near the finite bound, or around 0, from
  // small values to large ones.
  std::vector<double> at(int number) const;

 private:
  const ModelData& data_;
  int count_;
};

}  // namespace karst::nimba
