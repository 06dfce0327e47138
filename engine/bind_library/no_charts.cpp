#include "engine/kernel/host.h"

namespace karst {

/// A program that calls the engine as a library draws its charts itself.
ChartHost* chartHost() {
  return nullptr;
}

}  // namespace karst
