#pragma once

#include <array>
#include <deque>
#include <memory>
#include <span>
#include <vector>

#include "engine/executor/set_loops.h"
#include "numerics/functions.h"

namespace karst {

struct Entry;

/// Register code of a loop that only computes with numbers; much faster than the interpreter. It reports no
/// errors: a step that meets one leaves the loop in front of its statement, which the interpreter then runs
/// again and reports.
///
/// The steps point into the model's tables. They are good until one of these moves or a set changes.
class LoopCode {
 public:
  struct Source {
    std::span<const int> words;
    int first, last;                   ///< from the loop's head to the jump back
    int firstIndex;                    ///< indices open before the running procedure was called
    std::span<const Entry> arguments;  ///< of that procedure
    bool insideExpression;             ///< @SUM and its like: the loop changes the entry on top of the stack
  };
  /// None when the loop does more than compute.
  static std::unique_ptr<LoopCode> translate(KSTTYPE& ks, const Source& source, const SetLoops& loops);

  /// Where the interpreter goes on.
  struct Place {
    int position;
    int modelLine;
    int loops;  ///< that are open there
  };
  /// Runs from the head on. `total` is the entry that a loop inside an expression changes.
  Place run(KSTTYPE& ks, std::span<const int> words, SetLoops& loops, double& total);

 private:
  enum class Do : unsigned char;
  class Translator;

  struct Step {
    Do what;
    int target = 0;  ///< step to jump to, or the variable, element or inner loop meant
    const double* a = nullptr;
    const double* b = nullptr;
    double* result = nullptr;
    const NumericFunction* function = nullptr;
  };
  /// An element of an attribute. Most subscripts are those of a loop over the set, others are looked up.
  struct Element {
    int set, place;
    int loop;              ///< -1 = none
    int operands;          ///< place in lists_
    int firstSlot, width;  ///< of the members' stretches of slots; width 0: they don't lie side by side
  };

  struct InnerLoop {
    int set;
    int getNext;  ///< position of the operation
  };

  int slotOf(KSTTYPE& ks, const SetLoops& loops, const Element& e) const;

  std::vector<Step> steps_;
  std::vector<Place> places_;  ///< for each step, where the interpreter takes over
  std::vector<Element> elements_;
  std::vector<InnerLoop> innerLoops_;
  std::vector<const double*> lists_;  ///< operands of steps that have many
  std::deque<double> constants_, registers_;
  int firstIndex_ = 0;  ///< of those that the code can name
  std::array<double, SetLoops::MOST_INDICES> indices_{};
};

}  // namespace karst
