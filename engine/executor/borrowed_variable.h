#pragma once

#include "engine/kernel/kernel.h"
#include "engine/kernel/slot_holder.h"

namespace karst {

/// A variable that procedures may set for a while; in the end it is as it was.
class BorrowedVariable {
 public:
  BorrowedVariable(KSTTYPE& ks, int slot)
      : ks_(ks),
        slot_(slot),
        held_(ks, {&slot_}),
        value_(value()),
        status_(at(ks, ks.vars.variableStatus, slot)),
        fixingStep_(at(ks, ks.vars.fixingStep, slot)) {}
  ~BorrowedVariable() {
    if (slot_ == 0) return;  // the procedure has taken its member out
    value() = value_;
    at(ks_, ks_.vars.variableStatus, slot_) = status_;
    at(ks_, ks_.vars.fixingStep, slot_) = fixingStep_;
  }
  BorrowedVariable(const BorrowedVariable&) = delete;
  BorrowedVariable& operator=(const BorrowedVariable&) = delete;

  double& value() { return slot_ == 0 ? value_ : at(ks_, ks_.vars.variableValue, slot_); }

 private:
  KSTTYPE& ks_;
  int slot_;
  const HeldSlots held_;
  double value_;
  const int status_, fixingStep_;
};

}  // namespace karst
