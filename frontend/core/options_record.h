#pragma once

#include <array>
#include <cstdint>

#include "engine/kernel/option_table.h"
#include "frontend/core/engine_calls.h"

namespace karst {

/// An option has both numbers; its kind tells which of them counts.
struct OptionValue {
  int integer = 0;
  double real = 0;
};

/// A copy of the engine's options, named by their constants: record[opt::TERSEO].integer.
class OptionsRecord {
 public:
  OptionsRecord() = default;
  explicit OptionsRecord(EngineCalls& engine) { fill(engine); }

  void fill(EngineCalls& engine);
  void sendTo(EngineCalls& engine) const;  ///< the engine checks no limits
  void restoreDefaults();                  ///< of the copy

  OptionValue operator[](opt::Opt option) const { return {integers_[option - 1], reals_[option - 1]}; }
  void set(opt::Opt option, OptionValue value);
  OptionKind kindOf(opt::Opt option) const { return OptionKind(kinds_[option - 1]); }

  /// Brings a value within the option's limits.
  int withinLimits(opt::Opt option, std::int64_t value) const;
  bool isWithinLimits(opt::Opt option, OptionValue value) const;

 private:
  template <class Number>
  using Column = std::array<Number, OPTION_COUNT>;

  Column<int> kinds_{}, integers_{}, integerDefaults_{}, integerMinima_{}, integerMaxima_{};
  Column<double> reals_{}, realDefaults_{}, realMinima_{}, realMaxima_{};
};

}  // namespace karst
