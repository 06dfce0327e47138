#pragma once

#include "engine/kernel/kernel.h"

namespace karst {

/// A variable that procedures may set for a while; in the end it is as it was. Its slot may move while
/// statements run.
class BorrowedVariable {
 public:
  BorrowedVariable(KSTTYPE& ks, int slot)
      : ks_(ks),
        slot_(slot),
        slots_(ks.vars.capacity),
        value_(value()),
        status_(at(ks, ks.vars.variableStatus, slot)),
        fixingStep_(at(ks, ks.vars.fixingStep, slot)) {}
  ~BorrowedVariable() {
    value() = value_;
    at(ks_, ks_.vars.variableStatus, slot()) = status_;
    at(ks_, ks_.vars.fixingStep, slot()) = fixingStep_;
  }
  BorrowedVariable(const BorrowedVariable&) = delete;
  BorrowedVariable& operator=(const BorrowedVariable&) = delete;

  double& value() const { return at(ks_, ks_.vars.variableValue, slot()); }

 private:
  int slot() const { return slot_ > ks_.vars.scalarCount ? slot_ + ks_.vars.capacity - slots_ : slot_; }

  KSTTYPE& ks_;
  const int slot_, slots_;
  const double value_;
  const int status_, fixingStep_;
};

}  // namespace karst
