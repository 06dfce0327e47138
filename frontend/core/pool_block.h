#pragma once

#include "frontend/core/engine_calls.h"

namespace karst {

/// A block of the engine's pool, released at the end.
class PoolBlock {
 public:
  explicit PoolBlock(EngineCalls& engine) : engine_(engine) {}
  ~PoolBlock() { RLSBLK(engine_.state, &handle_); }
  PoolBlock(const PoolBlock&) = delete;
  PoolBlock& operator=(const PoolBlock&) = delete;

  int* handle() { return &handle_; }

  /// Null when there is none. Valid until the engine is called again.
  template <class Element>
  const Element* elements() const {
    return elementsOf<Element>(engine_, handle_);
  }
  template <class Element>
  static const Element* elementsOf(EngineCalls& engine, int handle) {
    void* address = nullptr;
    if (handle != 0) GETBLKADDR(engine.pool, engine.state, &handle, &address);
    return static_cast<const Element*>(address);
  }

 private:
  EngineCalls& engine_;
  int handle_ = 0;
};

}  // namespace karst
