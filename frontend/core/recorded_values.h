#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace karst {

/// The values that the engine hands over while it writes a report, in their order: a name with two numbers
/// each. They come by the hundred thousand, so all names share one text, and nothing is kept of a report that
/// doesn't need them.
class RecordedValues {
 public:
  void start() { *this = {}, isWanted_ = true; }  ///< keeps what comes from now on
  void end() { *this = {}; }
  /// False when there is no memory left. From then on the store is empty and takes nothing until it is
  /// started again: values that follow a gap would look whole.
  bool add(std::string_view name, double primal, double dual);

  bool isIncomplete() const { return isIncomplete_; }
  int count() const { return int(primals_.size()); }
  std::string_view name(int index) const { return names_.c_str() + nameStarts_[index]; }
  const std::vector<double>& primals() const { return primals_; }
  const std::vector<double>& duals() const { return duals_; }

 private:
  std::vector<double> primals_, duals_;
  std::string names_;  // each ended by NUL
  std::vector<std::size_t> nameStarts_;
  bool isWanted_ = false, isIncomplete_ = false;
};

}  // namespace karst
