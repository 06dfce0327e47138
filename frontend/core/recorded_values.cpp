/*
 * Appends one name and its two numbers to parallel stores, or drops all of them when memory runs
 * out.
 */
#include "frontend/core/recorded_values.h"

#include <new>

namespace karst {

bool RecordedValues::add(std::string_view name, double primal, double dual) {
  if (!isWanted_) return !isIncomplete_;
  try {
    nameStarts_.push_back(names_.size());
    names_.append(name).push_back('\0');
    primals_.push_back(primal);
    duals_.push_back(dual);
    return true;
  } catch (const std::bad_alloc&) {
    end();
    // Set after end(), which would clear it.
    isIncomplete_ = true;
    return false;
  }
}

}  // namespace karst
