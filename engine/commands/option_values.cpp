/*
 * Checks and stores option values, singly by name or all at once in columns. Options are numbered
 * from 1 and their values stand at number - 1, an integer and a real for each. changeOption and
 * RECTOLS pass values through acceptsValue first, while restoreDefault takes them from the table
 * unchecked. Each path that stores ends by clearing the external solver's module name if XSOLVR is
 * 0.
 */
#include <algorithm>

#include "engine/commands/commands.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

namespace karst {

namespace {

// NaN fails both comparisons and is therefore refused.
bool within(double value, double minimum, double maximum) {
  return value >= minimum && value <= maximum;
}

void forgetUnusedModule(KSTTYPE& ks) {
  if (integerOption(ks, opt::XSOLVR) == 0) ks.options.externalSolverLibrary[0] = '\0';
}

}  // namespace

// A maximum of -1 in the table means that the option has no limit of its own: a real may then
// reach the run's infinity, an integer LARGEST_CAPACITY. Just one of the two values is tested, the
// real for the kind Real and the integer for others.
bool acceptsValue(const KSTTYPE& ks, int number, int integer, double real) {
  const Option& o = option(number);
  if (o.kind == OptionKind::Real)
    return within(real, o.realMinimum, o.realMaximum == -1 ? ks.run.infinity : o.realMaximum);
  return within(integer, o.integerMinimum, o.integerMaximum == -1 ? LARGEST_CAPACITY : o.integerMaximum);
}

OptionResult changeOption(KSTTYPE& ks, std::string_view name, int integer, double real) {
  // Names have six characters here, so DEFAULT arrives without its T.
  if (name == "DEFAUL") {
    restoreDefaults(ks);
    return OptionResult::Set;
  }
  const int number = findOption(name);
  // Set before the tests so that the messages below can refer to it; it is 0 for an unknown name.
  ks.message.number1 = number;
  if (number == 0) {
    setObjectText(ks, name);
    showMessage(ks, msg::UnknownOption);
    return OptionResult::Unknown;
  }
  if (!acceptsValue(ks, number, integer, real)) {
    showMessage(ks, msg::BadOptionValue);
    writeBlank(ks);
    return OptionResult::Refused;
  }
  const OptionKind kind = option(number).kind;
  // The two hurdles fill both places, the integer with their flag and the real with the bound.
  if (kind != OptionKind::Real) ks.options.integers[number - 1] = integer;
  if (kind == OptionKind::Real || number == opt::HURDLE || number == opt::HRDLMS)
    ks.options.reals[number - 1] = real;
  forgetUnusedModule(ks);
  if (number == opt::STAWIN) SHOWSTATUSWINDOW(integer != 0);
  if (number == opt::STABAR) DISPLAYSTATUSBAR(integer != 0);
  return OptionResult::Set;
}

void restoreDefault(KSTTYPE& ks, int number) {
  // A number outside the table is ignored, as it would index past the arrays.
  if (number < 1 || number > OPTION_COUNT) return;
  ks.options.integers[number - 1] = option(number).integerDefault;
  ks.options.reals[number - 1] = option(number).realDefault;
  forgetUnusedModule(ks);
}

void restoreDefaults(KSTTYPE& ks) {
  for (int number = 1; number <= OPTION_COUNT; ++number) restoreDefault(ks, number);
}

// Each column must have room for OPTION_COUNT entries; entry i belongs to option i + 1. The return
// value tells how many were filled.
int RETTOLS(const KSTTYPE& ks, const OptionColumns& columns) {
  std::ranges::copy(ks.options.reals, columns.reals);
  std::ranges::copy(ks.options.integers, columns.integers);
  for (int i = 0; i < OPTION_COUNT; ++i) {
    const Option& o = OPTION_TABLE[i];
    columns.kinds[i] = static_cast<int>(o.kind);
    columns.realDefaults[i] = o.realDefault;
    columns.realMinima[i] = o.realMinimum;
    columns.realMaxima[i] = o.realMaximum;
    columns.integerDefaults[i] = o.integerDefault;
    columns.integerMinima[i] = o.integerMinimum;
    columns.integerMaxima[i] = o.integerMaximum;
  }
  return OPTION_COUNT;
}

void RECTOLS(KSTTYPE& ks, std::span<const double> reals, std::span<const int> integers) {
  // The shorter span sets the count, and options beyond it keep their values.
  const std::size_t count = std::min({reals.size(), integers.size(), std::size_t{OPTION_COUNT}});
  for (std::size_t i = 0; i < count; ++i) {
    if (!acceptsValue(ks, static_cast<int>(i) + 1, integers[i], reals[i])) continue;  // it keeps its own
    ks.options.reals[i] = reals[i];
    ks.options.integers[i] = integers[i];
  }
  forgetUnusedModule(ks);
}

}  // namespace karst
