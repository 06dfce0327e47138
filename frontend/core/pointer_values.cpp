/*
 * Keeps one view per argument into the caller's array, so models read and write the caller's own
 * numbers; that array must outlive the loan.
 */
#include "frontend/core/pointer_values.h"

#include <algorithm>

namespace karst {

bool PointerValues::lend(std::span<double> values, std::span<const int> places) {
  takeBack();
  for (const int place : places) {
    if (place < 1 || static_cast<std::size_t>(place) > values.size()) {
      takeBack();
      return false;
    }
    // Each view runs to the end of the array, so arguments may overlap: place 3 of 5 numbers
    // leaves three.
    arguments_.push_back(values.subspan(static_cast<std::size_t>(place) - 1));
  }
  return true;
}

std::span<double> PointerValues::argumentAt(int argument) const {
  if (argument < 1 || static_cast<std::size_t>(argument) > arguments_.size()) return {};
  return arguments_[static_cast<std::size_t>(argument) - 1];
}

bool PointerValues::read(int argument, std::span<double> numbers) const {
  if (arguments_.empty()) {
    std::ranges::fill(numbers, 0);
    return true;
  }
  const std::span<double> lent = argumentAt(argument);
  // An unknown argument has an empty view and fails here as well, before any number is copied.
  if (lent.size() < numbers.size()) return false;
  std::ranges::copy(lent.first(numbers.size()), numbers.begin());
  return true;
}

bool PointerValues::write(int argument, std::span<const double> numbers) const {
  if (arguments_.empty()) return true;
  const std::span<double> lent = argumentAt(argument);
  if (lent.size() < numbers.size()) return false;
  std::ranges::copy(numbers, lent.begin());
  return true;
}

}  // namespace karst
