/*
 * Copies the engine's option table into columns, lets a caller change and check values there, and
 * hands the numbers back in one call; nothing reaches the engine before sendTo.
 */
#include "frontend/core/options_record.h"

#include <algorithm>
#include <limits>

namespace karst {
namespace {

/// In the engine's table a maximum of -1 means none.
template <class Number>
Number upperLimit(Number maximum) {
  return maximum == -1 ? std::numeric_limits<Number>::max() : maximum;
}

}  // namespace

void OptionsRecord::fill(EngineCalls& engine) {
  int count = OPTION_COUNT;
  RETTOLS(engine.state, &count, kinds_.data(), reals_.data(), realDefaults_.data(), realMinima_.data(),
          realMaxima_.data(), integers_.data(), integerDefaults_.data(), integerMinima_.data(),
          integerMaxima_.data());
}

void OptionsRecord::sendTo(EngineCalls& engine) const {
  const int count = OPTION_COUNT;
  RECTOLS(engine.state, &count, reals_.data(), integers_.data());
}

void OptionsRecord::restoreDefaults() {
  integers_ = integerDefaults_;
  reals_ = realDefaults_;
}

// For a kind that is neither Integer nor Real both columns are written; otherwise the column that
// doesn't count keeps its old number.
void OptionsRecord::set(opt::Opt option, OptionValue value) {
  if (kindOf(option) != OptionKind::Real) integers_[option - 1] = value.integer;
  if (kindOf(option) != OptionKind::Integer) reals_[option - 1] = value.real;
}

// The value comes in 64 bits so that a number beyond int is clamped, not wrapped: 3000000000 with
// a maximum of -1 gives 2147483647.
int OptionsRecord::withinLimits(opt::Opt option, std::int64_t value) const {
  const std::int64_t least = integerMinima_[option - 1], most = upperLimit(integerMaxima_[option - 1]);
  return int(std::clamp(value, least, most));
}

bool OptionsRecord::isWithinLimits(opt::Opt option, OptionValue value) const {
  switch (kindOf(option)) {
    case OptionKind::Integer:
      return withinLimits(option, value.integer) == value.integer;
    case OptionKind::Real:
      // NaN fails both comparisons and so counts as outside.
      return value.real >= realMinima_[option - 1] && value.real <= upperLimit(realMaxima_[option - 1]);
    default:
      return true;  // the limits of an option that may be absent say nothing
  }
}

}  // namespace karst
