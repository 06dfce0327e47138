/*
 * Enters and leaves procedures and turns whole objects among the arguments of statements into
 * values. A call leaves its arguments where the caller stacked them and lays a new frame over
 * them; the frame left behind and the position to return to wait in calls_. While the procedure
 * runs, its arguments are read from that frame, and the return drops them and brings the old frame
 * back. The frame also records how many loop indices were open, which hides the caller's loops
 * from the procedure.
 */
#include "engine/compiler/compiler.h"
#include "engine/executor/interpreter.h"
#include "engine/reports/reports.h"

// Calls of procedures, and references to whole objects among the arguments of statements.

namespace karst {

void Interpreter::call(int procedure) {
  // Tested before anything is changed, so runaway recursion ends with a message.
  if (calls_.size() == MOST_CALLS) end(RecursionTooDeep, {{MOST_CALLS}, {}, {}, {}});
  const int arguments = at(ks_, ks_.compiler.procedureArgs, procedure);
  for (int k = top_ - arguments; k < top_; ++k) {
    const Entry& e = stack_[k];
    if (!isNumber(e) && e.kind != Kind::Text && e.kind != Kind::Attribute && e.kind != Kind::RowName)
      end(BadProcedureUse);
  }
  calls_.push_back({frame_, position});
  // The code of a procedure ends one word before the next one starts: starts at 1 and 40 give
  // words 1 to 39. The arguments become the stretch between the frame's first argument and its
  // first entry.
  enter({ks_.compiler.procedureWords.block, at(ks_, ks_.compiler.procedureStart, procedure + 1) - 1,
         top_ - arguments, top_, static_cast<int>(loops.indices().size())});
  position = at(ks_, ks_.compiler.procedureStart, procedure);
}

/// An argument that is a variable has the value that this one has now.
void Interpreter::pushArgument(int number) {
  // Arguments are numbered from 1.
  const Entry& e = stack_[frame_.firstArgument + number - 1];
  if (e.kind == Kind::Variable)
    variable(stack_[top_++], e.reference);
  else
    pushCopy(e);
}

void Interpreter::returnFromCall() {
  if (calls_.empty()) return;
  // The frame is still that of the procedure here, so the arguments must be dropped before the
  // caller's frame is entered.
  dropTo(frame_.firstArgument);
  enter(calls_.back().frame);
  position = calls_.back().returnTo;
  calls_.pop_back();
}

/// A whole object among the arguments of @SET or @APISET means its element or member at the indices of the
/// loops around it.
void Interpreter::resolve(Entry& e) {
  if (e.kind != Kind::Attribute && e.kind != Kind::Set && e.kind != Kind::RowName) return;
  const int object = e.reference;
  const int set = e.kind == Kind::Attribute ? at(ks_, ks_.sets.attributeOwner, object) : object;
  const int dimension =
      e.kind == Kind::RowName ? at(ks_, ks_.compiler.rowIndexCount, object) : dimensionOf(ks_, set);
  // Only loops opened since the procedure was called count.
  const std::span<const int> indices = loops.indices().subspan(frame_.firstIndex);
  const int place = e.kind == Kind::Attribute ? object - at(ks_, ks_.sets.firstAttribute, set) + 1 : 0;
  if (std::ssize(indices) < dimension)
    end(e.kind == Kind::Attribute ? AttributeSubscriptOutOfRange : BadSetArgument,
        {{set, place}, {}, {}, {}});
  // The innermost indices are taken: with 2, 3 and 5 open, a set of two positions gets (3, 5).
  const std::span<const int> tuple = indices.last(dimension);

  if (e.kind == Kind::RowName) {
    const int row = findRowInstance(ks_, object, tuple);
    refresh();
    if (row < 1) end(BadSetArgument);
    e = {reportedRow(ks_, row, false).value, -1, Kind::Number, true};
    return;
  }
  const int member = findTuple(ks_, set, tuple);
  // The indices may come from loops over other sets, so the tuple need not be a member.
  if (member < 1) end(BadSetArgument);
  // An element is read like any variable, and the user may be asked for its value. A set becomes
  // the text of its member.
  if (e.kind == Kind::Attribute)
    variable(e, elementSlot(ks_, set, place, member)), need(e);
  else
    e = newText(memberText(set, tuple));
}

/// S = first..last in a statement.
void Interpreter::defineRange(int set, std::string_view first, std::string_view last) {
  // A range can only fill a set that is still empty.
  if (memberCount(ks_, set) > 0) end(SetDefinedBefore);
  const int mistake = addMemberRange(ks_, set, std::string(first), std::string(last));
  refresh();
  if (mistake == msg::OutOfMemory) end(GeneratorOutOfMemory);
  if (mistake != 0) end(BadNewMember, {{0, set}, {}, {}, {}});
  --top_;
}

int runProcedure(KSTTYPE& ks, int procedure) {
  return runStatements(ks, ks.compiler.procedureWords.block, at(ks, ks.compiler.procedureStart, procedure),
                       at(ks, ks.compiler.procedureStart, procedure + 1) - 1);
}

}  // namespace karst
