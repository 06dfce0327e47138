#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>
#include <string_view>

#include "engine/executor/executor.h"
#include "engine/executor/interpreter.h"
#include "engine/kernel/block.h"

namespace karst {

/// Keeps account of the rows that an expression gives in one pass.
///
/// Conditions and subscripts may use variables that earlier passes have fixed; the row is reported once, in
/// the pass after the last of these. What needs a variable that isn't fixed yet waits for another pass.
class RowAnalysis {
 public:
  RowAnalysis(KSTTYPE& ks, int pass, VariableMarks& marks, RowFindings& findings);
  ~RowAnalysis() { clearVariables(); }
  RowAnalysis(const RowAnalysis&) = delete;
  RowAnalysis& operator=(const RowAnalysis&) = delete;

  // the framing of loops, rows and what must be known
  bool beginFor();  ///< false: too many inside each other
  void endFor();
  void beginRow(int position);
  void nameRow(int name, int next);
  void beginKnown() { ++mustBeKnown_; }
  void endKnown() { --mustBeKnown_; }

  /// A condition or subscript can't be known in this pass: the row waits, or the rest of the loop before it.
  void wait(int position, int nextRowName = 0);
  /// What a true condition leads to is left out when something before it has to wait.
  bool waits() const { return inRow_ ? waits_ : fors_[depth_].waits; }

  /// The row is new in this pass.
  bool isDue() const { return !waits_ && level_ == pass_ - 1; }
  /// The same for a declaration that needs the values of its arguments.
  bool isDueWithValues() const { return !waits_ && std::max(level_, valueLevel_) == pass_ - 1; }
  void waitForBound();

  /// Notes a variable that the walk has met.
  void meet(int slot, int status, int source) {
    if (mustBeKnown_ > 0 || !inRow_) {
      int& level = inRow_ ? level_ : fors_[depth_].level;
      if (source != LARGEST_CAPACITY) level = std::max(level, source);
    } else if (status <= VARIABLE_FIXED && marks_[slot] == 0) {
      if (status == VARIABLE_FIXED) valueLevel_ = std::max(valueLevel_, source);
      marks_[slot] = 1;
      findings_.variables.push_back(slot);
    }
  }

  /// Ends a row; one that is new in this pass is reported. False: it is a second objective.
  bool endRow(Relation kind, const SetLoops& loops);

  RowFindings& findings() { return findings_; }

  /// A line of the trace, with numbers behind the text.
  void trace(std::string_view text, std::initializer_list<int> numbers) const;

 private:
  static constexpr int MOST_FORS = 32;

  void clearVariables();
  void reportFrame(const SetLoops& loops);

  KSTTYPE& ks_;
  const int pass_;
  RowFindings& findings_;
  char* marks_;

  struct For {
    int level;
    bool waits;
  };
  std::array<For, MOST_FORS + 1> fors_{};
  int depth_ = 0;
  int mustBeKnown_ = 0;
  bool inRow_ = false;
  bool waits_ = false;
  int level_ = 0;
  int valueLevel_ = 0;  ///< latest pass that fixed any of the row's variables
  int start_ = 0;
  int name_ = 0;
  std::size_t firstVariable_ = 0;
};

}  // namespace karst
