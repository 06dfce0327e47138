/*
 * Turns the host's state pointer into an engine; a null or engineless one gets a spare kept per
 * thread, on which INIT runs each time.
 */
#include <memory>

#include "engine/engine.h"
#include "engine/entry_points/arguments.h"

namespace karst {

namespace {

struct End {
  void operator()(KSTTYPE* ks) const {
    endEngine(*ks);
    delete ks;
  }
};

}  // namespace

KSTTYPE& of(KarstState* state) {
  auto* const ks = reinterpret_cast<KSTTYPE*>(state);
  if (ks != nullptr && holdsEngine(*ks)) return *ks;
  thread_local const std::unique_ptr<KSTTYPE, End> missing(new KSTTYPE);
  INIT(*missing);
  return *missing;
}

}  // namespace karst
