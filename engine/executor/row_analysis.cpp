/*
 * Finds out, in one pass over the model's code, which rows are due and which variables they
 * contain. Loops and rows are announced by begin and end calls; in between, variables are met and
 * waits recorded for the current row or, outside a row, for the current loop. The variables of the
 * open row gather at the end of one common list, from firstVariable_ on, and endRow() either keeps
 * them or takes them back.
 */
#include "engine/executor/row_analysis.h"

#include "engine/kernel/number_text.h"

namespace karst {

// The marks outlive this object and are only enlarged, which works because each row resets its
// own. They must not be resized while it lives, as it holds a bare pointer to them.
RowAnalysis::RowAnalysis(KSTTYPE& ks, int pass, VariableMarks& marks, RowFindings& findings)
    : ks_(ks), pass_(pass), findings_(findings) {
  const std::size_t slots = static_cast<std::size_t>(ks.vars.capacity) + 1;
  if (marks.marked.size() < slots) marks.marked.resize(slots, 0);
  marks_ = marks.marked.data();
}

// The inner loop starts with a copy of the outer one's state, so it inherits its level and any
// wait. After false nothing has been opened, and endFor() must not follow.
bool RowAnalysis::beginFor() {
  if (depth_ == MOST_FORS) return false;
  fors_[depth_ + 1] = fors_[depth_];
  ++depth_;
  inRow_ = false;
  return true;
}

void RowAnalysis::endFor() {
  --depth_;
  waits_ = false;
}

// Variables met since the last row ended don't belong to this one and are dropped.
void RowAnalysis::beginRow(int position) {
  clearVariables();
  start_ = position;
  name_ = valueLevel_ = 0;
  level_ = fors_[depth_].level;
  inRow_ = true;
  waits_ = false;
}

// Moves the reported start of the row's code behind its name.
void RowAnalysis::nameRow(int name, int next) {
  name_ = name;
  start_ = next;
}

// Each call overwrites the error's details, so the last place that had to wait is the one kept.
void RowAnalysis::wait(int position, int nextRowName) {
  (inRow_ ? waits_ : fors_[depth_].waits) = true;
  findings_.unfinished = true;
  findings_.error.integers[1] = inRow_ ? name_ : nextRowName;
  findings_.error.integers[2] = position;
}

/// A declared bound depends on a variable that a later pass may fix.
void RowAnalysis::waitForBound() {
  // Stands where wait() puts the name of a row.
  constexpr int boundMeant = -1;
  findings_.unfinished = true;
  findings_.error.integers[1] = boundMeant;
}

void RowAnalysis::trace(std::string_view text, std::initializer_list<int> numbers) const {
  constexpr int level = 3;
  if (ks_.io.traceLevel < level) return;
  std::string line(text);
  for (const int number : numbers) line += integerField(number, 12);
#pragma omp critical(rowAnalysisTrace)
  // One thread at a time may write; the line was put together beforehand.
  karst::trace(ks_, level, line);
}

bool RowAnalysis::endRow(Relation kind, const SetLoops& loops) {
  // Asked before the flags are reset, while they still describe this row.
  const bool due = isDue(), waits = waits_;
  waits_ = inRow_ = false;
  const bool isRow = kind != Relation::Declaration && kind != Relation::Function;
  if (isRow) {
    trace("      END OF CON IN XECUTES, NUROW=", {due});
    trace("      NAILRW, IPASS, NOTDFL=", {level_, pass_, waits});
  }
  // A row that isn't due is no error: its variables are taken back and the result is true.
  if (!isRow || !due) {
    clearVariables();
    return true;
  }
  reportFrame(loops);
  findings_.codeStart.push_back(start_);
  trace("      HAVE A NEW ROW, NUMDEF FOR THIS EXPRESSION=", {findings_.count()});
  findings_.rowName.push_back(name_);
  findings_.kind.push_back(static_cast<int>(kind));
  if (kind == Relation::Minimize || kind == Relation::Maximize) {
    // There can be one objective; a second one is the only reason for false.
    if (findings_.objective != 0) return false;
    findings_.objective = findings_.count();
  }
  // The variables stay listed, but their marks go, so that the next row can list them again. Rows
  // with 3 and 2 variables give the ends 3 and 5.
  for (std::size_t i = firstVariable_; i < findings_.variables.size(); ++i)
    marks_[findings_.variables[i]] = 0;
  firstVariable_ = findings_.variables.size();
  findings_.variablesEnd.push_back(static_cast<int>(firstVariable_));
  return true;
}

/// Forgets the variables of a row that isn't reported.
void RowAnalysis::clearVariables() {
  // The marks are found through the list, so they are reset before it is shortened.
  for (std::size_t i = firstVariable_; i < findings_.variables.size(); ++i)
    marks_[findings_.variables[i]] = 0;
  findings_.variables.resize(firstVariable_);
}

void RowAnalysis::reportFrame(const SetLoops& loops) {
  std::vector<int>& frame = findings_.frame;
  // A named row gets the sets of its loops in front of the indices, an unnamed one the indices
  // alone. In a loop over pairs at (2, 5) that isn't numbered, a named row adds two sets, then 2
  // and 5.
  if (name_ > 0) {
    for (const SetLoops::Loop& loop : loops.loops()) {
      if (loop.numbered) {
        frame.push_back(loop.set);
        continue;
      }
      const int* const sets =
          view(ks_, ks_.sets.positionSets).data() + at(ks_, ks_.sets.firstIndexSet, loop.set) - 1;
      frame.insert(frame.end(), sets, sets + loop.dimension);
    }
  }
  frame.insert(frame.end(), loops.indices().begin(), loops.indices().end());
  findings_.frameEnd.push_back(static_cast<int>(frame.size()));
}

}  // namespace karst
