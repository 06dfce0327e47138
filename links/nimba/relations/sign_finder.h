#pragma once

#include "links/nimba/relations/linear_form.h"

namespace karst::nimba {

// Finds out on which side of 0 the rows of a problem keep a value.
class SignFinder {
 public:
  explicit SignFinder(const Relations& relations);

  // 1: the value is never below 0; -1: it is never above. 0 where rows leave both, or it isn't known.
  int signOf(const LinearForm& value);

 private:
  const Relation* relationOf(int variable) const {
    return place_[variable] < 0 ? nullptr : &relations_.relations[place_[variable]];
  }
  LinearForm formOf(int variable) const;
  std::optional<LinearForm> simpler(const LinearForm& value);
  void add(const LinearForm& value);
  bool isNeverBelow(const LinearForm& value, int rows);

  const Relations& relations_;
  std::vector<int> place_;  // by variable: its relation, or -1
  Box box_;
  std::vector<LinearForm> known_;          // what rows keep from falling below 0
  std::vector<std::vector<int>> knownOf_;  // by variable: those in which it occurs
  int tries_ = 0;
};

}  // namespace karst::nimba
