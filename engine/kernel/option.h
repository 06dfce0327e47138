#pragma once

#include <cmath>

#include "engine/kernel/state.h"

namespace karst {

/// The value of an option, named by its constant: integerOption(ks, opt::TERSEO). A run that needs another
/// value for its own duration writes it through the reference and puts the old one back with a Restore.
inline int& integerOption(KSTTYPE& ks, opt::Opt option) {
  return ks.options.integers[option - 1];
}
inline double& realOption(KSTTYPE& ks, opt::Opt option) {
  return ks.options.reals[option - 1];
}

/// 0 for what is smaller than the option CUTOFF.
inline double zeroBelowCutoff(KSTTYPE& ks, double number) {
  return std::abs(number) > realOption(ks, opt::CUTOFF) ? number : 0;
}

/// Puts a value back when the scope ends, whichever way it ends.
template <class T>
class Restore {
 public:
  explicit Restore(T& place) : place_(place), kept_(place) {}
  Restore(T& place, T meanwhile) : Restore(place) { place = meanwhile; }
  ~Restore() { place_ = kept_; }
  Restore(const Restore&) = delete;
  Restore& operator=(const Restore&) = delete;

 private:
  T& place_;
  T kept_;
};

}  // namespace karst
