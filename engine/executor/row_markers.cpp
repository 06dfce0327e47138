/*
 * Gives the instructions that frame rows, loops and conditions their effect, which depends on the
 * interpreter's mode. In an analysis of rows they are passed on to the RowAnalysis, in statements
 * they close a statement or pending output, and in an evaluation they only stop the walk.
 * analyzeRows sets up both objects for one pass over a range of words and turns a RunEnd or a lack
 * of memory into a status in the findings.
 */
#include <new>

#include "engine/executor/interpreter.h"
#include "engine/executor/row_analysis.h"

// The operations that frame rows, loops and conditions.

namespace karst {

void Interpreter::marker(const Instruction& i) {
  switch (mode_) {
    case Mode::Rows:
      return markRows(i);
    case Mode::Statements:
      if (i.op == Op::ENDROW) endStatement(static_cast<Relation>(i.operands[0]));
      if (i.op == Op::BEGROW && pendingOutput_) finishOutput();
      return;
    case Mode::Evaluation:
      if (i.op == Op::BEGROW && stopAtRow) position = at_;
      if (i.op == Op::ENDROW || (i.op == Op::BEGROW && stopAtRow)) frame_.last = 0;
  }
}

void Interpreter::markRows(const Instruction& i) {
  switch (i.op) {
    case Op::BEGROW:
      return rows_->beginRow(at_);
    case Op::ROWNAME:
      return rows_->nameRow(i.operands[0], position);
    case Op::BEGFOR:
      if (!rows_->beginFor()) end(TooManyFors, {{0, 0, at_}, {}, {}, {}});
      return;
    case Op::ENDFOR:
      return rows_->endFor();
    case Op::BEGCND:
    case Op::BEGSUBSCR:
      return rows_->beginKnown();
    case Op::ENDSUBSCR:
      return rows_->endKnown();
    case Op::ENDCND:
      rows_->endKnown();
      if (top().known) return;
      // A condition without a known value counts as false from here on: the row, or the rest of
      // the loop, is told to wait, and then a known 0 takes the entry's place.
      rows_->wait(at_, nameOfNextRow());
      top() = {0, -1, Kind::Number, true};
      return;
    default:
      endRow(static_cast<Relation>(i.operands[0]));
  }
}

/// The name of the row that a loop's condition leads to; 0 = none.
int Interpreter::nameOfNextRow() const {
  // Places count from 1, words_ from 0. With position 10, IFGOTO is looked for in words_[9],
  // BEGROW in words_[11] and ROWNAME in words_[12]; the name is words_[13], place 14, which the
  // test against frame_.last covers first.
  const auto wordIs = [&](int place, Op op) { return words_[place - 1] == static_cast<int>(op); };
  const bool named = position + 4 <= frame_.last && wordIs(position, Op::IFGOTO) &&
                     wordIs(position + 2, Op::BEGROW) && wordIs(position + 3, Op::ROWNAME);
  return named ? words_[position + 3] : 0;
}

/// An error in constants is reported; one that depends on variables may disappear with their values.
void Interpreter::dropEntries() {
  if (top_ > frame_.firstEntry && top().kind == Kind::Undetermined && errors_[top().reference - 1].constant)
    raise(top());
  dropTo(frame_.firstEntry);
  errors_.clear();
}

void Interpreter::endRow(Relation kind) {
  dropEntries();
  if (!rows_->endRow(kind, loops)) end(SecondObjective, {{0, 0, at_}, {}, {}, {}});
}

void Interpreter::endStatement(Relation kind) {
  dropEntries();
  if (kind == Relation::Declaration || kind == Relation::Function) return;
  if (assigned_ == 0) end(BadCalcStatement);
  fixVariable(ks_, assigned_, assignedValue_);
  assigned_ = 0;
}

void analyzeRows(KSTTYPE& ks, int first, int last, int pass, VariableMarks& marks, RowFindings& findings) {
  RowFindings failed;
  const auto fail = [&](RunStatus status) { failed.status = static_cast<int>(status); };
  {
    RowAnalysis rows(ks, pass, marks, findings);
    Interpreter run(ks, ks.code.words.block, Interpreter::Mode::Rows, &rows);
    rows.trace("      XECUTES: IP, IEND=", {first - 1, last});
    try {
      run.run(first, last);
    } catch (const RunEnd& end) {
      fail(end.status);
      failed.error = end.arguments;
    } catch (const std::bad_alloc&) {
      fail(RunStatus::GeneratorOutOfMemory);
    }
    findings.modelLine = failed.modelLine = run.modelLine;
  }
  // The findings are replaced only after the block has ended, because rows refers to them and
  // clears its variables in its destructor. After a failure just the status, the error and the
  // model line are left.
  if (failed.status != 0) findings = std::move(failed);
}

}  // namespace karst
