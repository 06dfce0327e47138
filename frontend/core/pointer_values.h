#pragma once

#include <span>
#include <vector>

namespace karst {

/// The numbers that a program lends to the models of its script: the k-th argument of @POINTER stands for
/// those from its place on.
class PointerValues {
 public:
  /// `places`: where in `values` each argument begins, counted from 1. False, and nothing lent, when one
  /// lies outside.
  bool lend(std::span<double> values, std::span<const int> places);
  void takeBack() { *this = {}; }

  // False = the argument has fewer numbers or there is none such. Without anything lent all numbers are 0.
  bool read(int argument, std::span<double> numbers) const;
  bool write(int argument, std::span<const double> numbers) const;

 private:
  std::span<double> argumentAt(int argument) const;

  std::vector<std::span<double>> arguments_;
};

}  // namespace karst
