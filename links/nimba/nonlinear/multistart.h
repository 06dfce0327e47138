#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Start points behind the first one, spread over all that the bounds allow.
class Multistart {
 public:
  explicit Multistart(const ModelData& data) : data_(data) {}

  // The numbers begin at 0; whoever takes more points gets all that others have. Without a finite range there
  // are points near the finite bound, or around 0, from small values to large ones.
  std::vector<double> at(int number) const;

 private:
  const ModelData& data_;
};

}  // namespace karst::nimba
