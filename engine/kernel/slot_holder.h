#pragma once

#include <functional>
#include <vector>

#include "engine/kernel/state.h"

namespace karst {

/// The elements of attributes change their slots when sets get or lose members. Code that keeps slots outside
/// of the model's blocks while that may happen derives from this class, which updates them; 0 = the element's
/// member is gone.
class SlotHolder {
 public:
  virtual void slots(const std::function<void(int&)>& use) = 0;

 protected:
  /// `mayMove`: false on threads, where no set changes.
  explicit SlotHolder(KSTTYPE& ks, bool mayMove = true);
  ~SlotHolder();
  SlotHolder(const SlotHolder&) = delete;
  SlotHolder& operator=(const SlotHolder&) = delete;

 private:
  EngineObjects* const objects_;
};

/// Slots in variables of a function's own.
class HeldSlots : SlotHolder {
 public:
  explicit HeldSlots(KSTTYPE& ks, std::vector<int*> slots = {}) : SlotHolder(ks), slots_(std::move(slots)) {}
  void add(int& slot) { slots_.push_back(&slot); }

 private:
  void slots(const std::function<void(int&)>& use) override {
    for (int* const slot : slots_) use(*slot);
  }
  std::vector<int*> slots_;
};

}  // namespace karst
