#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Fixes the columns that change nothing as long as it lives: they have no cost, and no row but their own
// limits. Else nonlinear searches may branch on them for ever. Continuous linear models stay as they are: a
// solve may go on from the basis of an earlier one.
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
