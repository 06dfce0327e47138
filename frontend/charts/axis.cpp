#include "frontend/charts/axis.h"

#include <algorithm>

namespace karst::charts {

Range Range::padded(double share) const {
  if (low > high) return {0, 1};
  if (low == high) {
    const double room = low == 0 ? 1 : std::abs(low) / 2;
    return {low - room, high + room};
  }
  return {low - size() * share, high + size() * share};
}

double roundStep(double atLeast) {
  const double power = std::pow(10, std::floor(std::log10(atLeast)));
  const double leading = atLeast / power;
  return power * (leading <= 1 ? 1 : leading <= 2 ? 2 : leading <= 5 ? 5 : 10);
}

namespace {

/// Steps can't get smaller than what doubles of the range's size tell apart.
double stepOf(const Range& range, double pixels, double spacing) {
  const double largest = std::max(std::abs(range.low), std::abs(range.high));
  const auto inSteps = [&](double steps) { return std::max(range.size() / steps, largest * 1e-14); };
  const double steps = std::max(1.0, std::floor(pixels / spacing));
  // Short lines have closer ticks, so that the range needn't be much wider than the values.
  constexpr double few = 4, shortNumbers = 1e5;
  const double closer = std::min(few, std::floor(2 * pixels / spacing));
  return roundStep(inSteps(closer > steps && largest / inSteps(closer) < shortNumbers ? closer : steps));
}

}  // namespace

Range roundRange(const Range& values, double pixels, double spacing) {
  const Range range = values.padded(0);
  const double step = stepOf(range, pixels, spacing);
  return {std::floor(range.low / step) * step, std::ceil(range.high / step) * step};
}

std::vector<Tick> numberTicks(const Range& range, double pixels, double spacing) {
  const double step = stepOf(range, pixels, spacing);
  const double slack = 1e-9;  // of a step: rounding mustn't cost the ticks at the ends
  const double first = std::ceil(range.low / step - slack), last = std::floor(range.high / step + slack);
  // Neighbours must read differently, however close they are.
  const double largest = std::max(std::abs(range.low), std::abs(range.high));
  const int digits = std::clamp(static_cast<int>(std::ceil(std::log10(largest / step))) + 1, 7, 15);
  std::vector<Tick> ticks;
  for (double k = first; k <= last; ++k)
    ticks.push_back({k * step, numberText(k == 0 ? 0 : k * step, digits)});
  return ticks;
}

QString numberText(double value, int digits) {
  const QString text = QString::number(value, 'g', digits);
  const bool isShort = std::abs(value) < 1e10 && std::abs(value) >= 1e-6;
  if (!text.contains('e') || !isShort) return text;
  const int decimals = digits - 1 - static_cast<int>(std::floor(std::log10(std::abs(value))));
  QString plain = QString::number(value, 'f', std::max(decimals, 0));
  if (plain.contains('.')) {
    while (plain.endsWith('0')) plain.chop(1);
    if (plain.endsWith('.')) plain.chop(1);
  }
  return plain;
}

}  // namespace karst::charts
