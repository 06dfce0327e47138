#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// As long as it exists, fixes the columns without cost that occur in no rows but their own bounds: nonlinear
// searches might branch on them without end. Continuous linear models stay as they are, since a basis of an
// earlier solve may serve as warm start.
class IdleColumns {
 public:
  explicit IdleColumns(NBmodel& model);
  ~IdleColumns();
  IdleColumns(const IdleColumns&) = delete;

 private:
  ModelData& data_;
  std::vector<double> lower_, upper_;  // as they were before
};

}  // namespace karst::nimba
