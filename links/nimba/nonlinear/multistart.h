#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Start points behind the first one, spread over all that the bounds allow.
class Multistart {
 public:
  explicit Multistart(const ModelData& data) : data_(data) {}

  // Numbers begin at 0; a larger number of starts includes all points of a smaller one. Unbounded columns get
  // values near their finite bound, or around 0, from small to large.
  std::vector<double> at(int number) const;

 private:
  const ModelData& data_;
};

}  // namespace karst::nimba
