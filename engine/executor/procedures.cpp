#include "engine/compiler/compiler.h"
#include "engine/executor/interpreter.h"
#include "engine/reports/reports.h"

// Calls of procedures, and references to whole objects among the arguments of statements.

namespace karst {

void Interpreter::call(int procedure) {
  constexpr int mostCalls = 32;
  if (calls_.size() == mostCalls) end(TOO_MANY_CALLS, {{mostCalls}, {}, {}, {}});
  const int arguments = at(ks_, ks_.compiler.procedureArgs, procedure);
  for (int k = top_ - arguments; k < top_; ++k) {
    const Entry& e = stack_[k];
    if (!isNumber(e) && e.kind != Kind::Text && e.kind != Kind::Attribute && e.kind != Kind::RowName)
      end(BAD_PROCEDURE_REFERENCE);
  }
  calls_.push_back({frame_, position});
  frame_ = {ks_.compiler.procedureWords.block,
            at(ks_, ks_.compiler.procedureStart, procedure + 1) - 1,
            top_ - arguments,
            top_,
            static_cast<int>(texts_.size()),
            static_cast<int>(loops.indices().size())};
  refresh();
  position = at(ks_, ks_.compiler.procedureStart, procedure);
}

void Interpreter::returnFromCall() {
  if (calls_.empty()) return;
  texts_.resize(frame_.firstText);
  top_ = frame_.firstArgument;
  frame_ = calls_.back().frame;
  position = calls_.back().returnTo;
  calls_.pop_back();
  refresh();
}

/// A whole object among a statement's arguments means its element or member at the indices of the loops
/// around it.
void Interpreter::resolve(Entry& e) {
  if (e.kind != Kind::Attribute && e.kind != Kind::Set && e.kind != Kind::RowName) return;
  const int object = e.reference;
  const int set = e.kind == Kind::Attribute ? at(ks_, ks_.sets.IDOWNR, object) : object;
  const int dimension =
      e.kind == Kind::RowName ? at(ks_, ks_.compiler.rowIndexCount, object) : SETDIM(ks_, set);
  const std::span<const int> indices = loops.indices().subspan(frame_.firstIndex);
  const int place = e.kind == Kind::Attribute ? object - at(ks_, ks_.sets.LASTUB, set) + 1 : 0;
  if (std::ssize(indices) < dimension)
    end(e.kind == Kind::Attribute ? SUBSCRIPT_OUT_OF_RANGE : UNSUPPORTED, {{set, place}, {}, {}, {}});
  const std::span<const int> tuple = indices.last(dimension);

  if (e.kind == Kind::RowName) {
    const int row = CYCFIND(ks_, object, tuple);
    refresh();
    if (row < 1) end(UNSUPPORTED);
    e = {GETROWVALS(ks_, row, false).value, -1, Kind::Number, true};
    return;
  }
  const int member = SET_HASH_FIND(ks_, set, tuple);
  if (member < 1) end(UNSUPPORTED);
  if (e.kind == Kind::Attribute)
    e = {values_[elementSlot(ks_, set, place, member)], -1, Kind::Number, true};
  else
    e = newText(memberText(set, tuple));
}

/// S = first..last in a statement.
void Interpreter::defineRange(int set, std::string_view first, std::string_view last) {
  if (memberCount(ks_, set) > 0) end(SET_DEFINED_BEFORE);
  const int status = RESOLVENAME(ks_, set, std::string(first), std::string(last));
  refresh();
  if (status == 1) end(BAD_NEW_MEMBER, {{0, set}, {}, {}, {}});
  if (status != 0) end(NO_MEMORY);
  --top_;
}

int CALLPROC(KSTTYPE& ks, int procedure) {
  return runStatements(ks, ks.compiler.procedureWords.block, at(ks, ks.compiler.procedureStart, procedure),
                       at(ks, ks.compiler.procedureStart, procedure + 1) - 1);
}

}  // namespace karst
