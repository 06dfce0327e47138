/*
 * Applies declarations to variables and rows while the rows of the model are analysed. declare
 * picks the handler, which takes the row's stack entries, checks them, and then tightens bounds
 * through setBounds or appends to lists through keep. The lists belonging to one kind of
 * declaration run in parallel, so an entry must go into each of them. Wrong arguments end the run,
 * while bounds and warnings whose values aren't known yet are left for later.
 */
#include <cmath>

#include "engine/compiler/compiler.h"
#include "engine/datalinks/data_input.h"
#include "engine/executor/interpreter.h"
#include "engine/executor/row_analysis.h"
#include "engine/kernel/host.h"
#include "engine/kernel/option.h"

// Declarations about variables and rows. Each is a row of its own, which acts in the pass in which it is due.

namespace karst {
namespace {

/// The label of an SOS or CARD set: capitals, with a comma for each gap.
std::string setLabel(const std::string& text) {
  // Leading blanks give no comma and several blanks give just one: two blanks between my and set
  // still yield MY,SET.
  std::string label;
  for (const char c : text) {
    if (c != ' ')
      label += upperCase(c);
    else if (!label.empty() && label.back() != ',')
      label += ',';
  }
  return label;
}

}  // namespace

void Interpreter::declare(Op op) {
  if (mode_ != Mode::Rows) end(BadCalcStatement);
  // These look at values that may become known only in a later pass, so they aren't dropped by
  // isDue; declareBounds asks isDueWithValues itself and warn requests another run.
  const bool looksAtValues = op == Op::WARN || op == Op::BND || op == Op::SEMIC;
  if (!looksAtValues && !rows_->isDue()) return;
  switch (op) {
    case Op::GIN:
    case Op::BIN:
    case Op::FREE:
      return declareType(op);
    case Op::BND:
    case Op::SEMIC:
      return declareBounds(op);
    case Op::SUBND:
    case Op::SLBND:
      return declareBound(op);
    case Op::SOS1:
    case Op::SOS2:
    case Op::SOS3:
    case Op::CARD:
      return declareSetMember(op);
    case Op::ALLDIFF:
      return declareDifferent();
    case Op::PRIORITY:
      return declarePriority();
    case Op::BLOCKROW:
      return declareBlock();
    default:
      return warn();
  }
}

/// The arguments of a declaration are all that the row has pushed.
std::span<Entry> Interpreter::declared(std::size_t count) {
  if (static_cast<std::size_t>(top_) != count) end(BadDomainDeclaration, {{0, 0, at_}, {}, {}, {}});
  for (int k = 0; k < top_; ++k)
    if (stack_[k].kind == Kind::Undetermined) raise(stack_[k]);
  return {stack_.data(), count};
}

int Interpreter::declaredVariable(const Entry& e) const {
  if (e.kind != Kind::Variable) end(BadDomainDeclaration, {{0, 0, at_}, {}, {}, {}});
  return e.reference;
}

void Interpreter::setBounds(int slot, std::optional<double> lower, std::optional<double> upper) {
  const int status = tightenBounds(ks_, slot, lower, upper);
  if (status != 0) end(status == 1 ? BoundTooLarge : ConflictingBounds, {{slot, 0, at_}, {}, {}, {}});
}

void Interpreter::declareType(Op op) {
  const int slot = declaredVariable(declared(1)[0]);
  // GIN and BIN both mark the variable as integer; BIN adds the range 0 to 1, and FREE leaves the
  // mark alone.
  if (op != Op::FREE) at(ks_, ks_.vars.isInteger, slot) = 1;
  if (op == Op::BIN) setBounds(slot, 0, 1);
  if (op == Op::FREE) setBounds(slot, ks_.run.minusInfinity, ks_.run.infinity);
}

void Interpreter::declareBounds(Op op) {
  const std::span<Entry> e = declared(3);
  if (!isNumber(e[0]) || !isNumber(e[2])) end(BadTextArithmetic);
  const int slot = declaredVariable(e[1]);
  // Both limits must be known; otherwise the row is noted as waiting and no bound is set yet.
  if (!e[0].known || !e[2].known) return rows_->waitForBound();
  if (!rows_->isDueWithValues()) return;
  const double lower = e[0].value, upper = e[2].value;
  if (lower > upper) end(ConflictingBounds, {{slot, 0, at_}, {}, {}, {}});
  if (op == Op::BND) return setBounds(slot, lower, upper);
  // A semicontinuous range isn't set as bounds, apart from a negative lower limit. For 2 and 10
  // the bounds stay as they are and the three lists get the slot, 2 and 10.
  if (lower < 0) setBounds(slot, lower, {});
  Declarations& d = ks_.generated.declared;
  keep(d.semicontinuous, slot);
  keep(d.semicontinuousLower, lower);
  keep(d.semicontinuousUpper, upper);
}

/// One side, as the row syntax gives it.
void Interpreter::declareBound(Op op) {
  const std::span<Entry> e = declared(2);
  const int slot = declaredVariable(e[0]);
  if (!isNumber(e[1]) || !e[1].known) end(BadDomainDeclaration, {{0, 0, at_}, {}, {}, {}});
  if (op == Op::SUBND)
    setBounds(slot, {}, e[1].value);
  else
    setBounds(slot, e[1].value, {});
}

/// Appends to a list of declarations.
template <class T>
void Interpreter::keep(GrowingBlock<T>& list, T value) {
  const bool done = append(ks_, list, value);
  // Appending may grow the list, so refresh runs after it, and before a failure ends the run.
  refresh();
  if (!done) end(RunStatus::GeneratorOutOfMemory);
}

/// Finds the set that a label names, or makes room for a new one, which becomes the last: its number, and
/// whether it is new.
std::pair<int, bool> Interpreter::labelledSet(NameTable& labels, const std::string& label) {
  if (const int known = labels.names.count > 0 ? findName(ks_, labels, label) : 0; known > 0)
    return {known, false};
  // A label not yet in this table must be free everywhere else, or a set would share its name with
  // another symbol.
  int other = 0;
  if (findSymbol(ks_, label, other) != Symbol::None) end(DeclaredNameInUse, {{}, {}, label, {}});
  const bool added = addName(ks_, labels, label);
  refresh();
  if (!added) end(GeneratorOutOfMemory);
  // The number of a new set is also its index in the lists that callers extend right after, by one
  // entry each.
  return {labels.names.count, true};
}

void Interpreter::declareSetMember(Op op) {
  constexpr std::size_t longestLabel = sizeof(Name);
  // SOS1 gives 1, and each place further on in Op gives one less, so the order of the enumerators
  // matters.
  const int type = static_cast<int>(Op::SOS1) - static_cast<int>(op) + 1;
  const std::span<Entry> e = declared(2);
  if (e[0].kind != Kind::Text) end(SetLabelExpected);
  // Only CARD has this second form, in which a known number gives the limit and no member is
  // added.
  const bool limit = op == Op::CARD && isNumber(e[1]) && e[1].known;
  if (!limit && (e[1].kind != Kind::Variable || e[1].known))
    end(BadDomainDeclaration, {{0, 0, at_}, {}, {}, {}});
  const std::string label = setLabel(takeText(e[0]));
  if (label.size() > longestLabel) end(SetLabelTooLong);

  Declarations& d = ks_.generated.declared;
  NameTable& labels = ks_.compiler.variableSets;
  if (d.setTypes.count == 0) karst::release(ks_, labels);  // those of an earlier generation
  const auto [set, isNew] = labelledSet(labels, label);
  if (isNew) {
    keep(d.setTypes, type);
    keep(d.setLimits, -1);
  }
  if (at(ks_, d.setTypes, set) != type) end(SetLabelOfOtherType);
  if (!limit) {
    keep(d.setMembers, e[1].reference);
    keep(d.setOfMember, set);
    return;
  }
  // The reference is taken after the calls of keep, which may move the list.
  int& given = at(ks_, d.setLimits, set);
  // A limit may be given once: the list starts at -1, so after a limit of 3 a second one finds 3
  // there and ends the run.
  if (!fitsInteger(e[1].value) || e[1].value < 0 || given != -1)
    end(BadDomainDeclaration, {{0, 0, at_}, {}, {}, {}});
  given = static_cast<int>(e[1].value);
}

/// @ALLDIFF('label', X) for each member; @ALLDIFF('label', 0, 9) gives the range of their values.
void Interpreter::declareDifferent() {
  const bool givesRange = top_ == 3;
  const std::span<Entry> e = declared(givesRange ? 3 : 2);
  if (e[0].kind != Kind::Text) end(SetLabelExpected);
  const auto isLimit = [](const Entry& limit) {
    return isNumber(limit) && limit.known && fitsInteger(limit.value);
  };
  if (givesRange && (!isLimit(e[1]) || !isLimit(e[2]) || e[1].value > e[2].value))
    end(BadDomainDeclaration, {{0, 0, at_}, {}, {}, {}});
  const int slot = givesRange ? 0 : declaredVariable(e[1]);
  std::string label = takeText(e[0]);
  std::transform(label.begin(), label.end(), label.begin(), upperCase);
  Declarations& d = ks_.generated.declared;
  const auto [set, isNew] = labelledSet(d.differentSets, label);
  if (isNew) {
    // The limits start crossed, which marks a set whose range hasn't been given; the check of
    // lowest below relies on it to refuse a second range.
    keep(d.differentLowest, LARGEST_CAPACITY);
    keep(d.differentHighest, -LARGEST_CAPACITY);
  }
  if (givesRange) {
    int &lowest = at(ks_, d.differentLowest, set), &highest = at(ks_, d.differentHighest, set);
    if (lowest != LARGEST_CAPACITY) end(BadDomainDeclaration, {{0, 0, at_}, {}, {}, {}});
    lowest = static_cast<int>(e[1].value);
    highest = static_cast<int>(e[2].value);
    return;
  }
  at(ks_, ks_.vars.isInteger, slot) = 1;
  if (e[1].known) {  // it must be a column of the solver's model, held where it is
    at(ks_, ks_.vars.variableStatus, slot) = VARIABLE_FREE;
    setBounds(slot, e[1].value, e[1].value);
  }
  keep(d.differentMembers, slot);
  keep(d.differentFixed, int{e[1].known});
  keep(d.setOfDifferent, set);
}

void Interpreter::declarePriority() {
  const std::span<Entry> e = declared(2);
  const int slot = declaredVariable(e[0]);
  if (!isConstant(e[1])) end(BadDomainDeclaration, {{0, 0, at_}, {}, {}, {}});
  // Cut to LARGEST_CAPACITY first so that the cast to int fits. A priority of -4 sets
  // negativePriority and is kept as 0.
  const double priority = std::min<double>(e[1].value, LARGEST_CAPACITY);
  if (priority < 0) ks_.generated.negativePriority = -1;
  keep(ks_.vars.prioritySlots, slot);
  keep(ks_.vars.priorities, static_cast<int>(std::max(priority, 0.0)));
}

/// Notes what a declaration gives to a row, which is its last argument. The row's subscripts stand before it,
/// the value is the first argument.
void Interpreter::noteRow(std::vector<int>& words, std::span<const Entry> e, int value, RunStatus wrong) {
  if (e.size() < 2 || e.back().kind != Kind::Row) end(wrong);
  const std::span<const Entry> subscripts = e.subspan(1, e.size() - 2);
  // The subscripts are checked before words is touched, so a refused row leaves no partial group.
  for (const Entry& subscript : subscripts)
    if (!isConstant(subscript) || !fitsInteger(subscript.value)) end(wrong);
  // A group is the row, the value, the number of subscripts, the subscripts and the model line.
  // Subscripts 3 and 5 with value 2 give row, 2, 2, 3, 5, line.
  words.insert(words.end(), {e.back().reference, value, static_cast<int>(subscripts.size())});
  for (const Entry& subscript : subscripts) words.push_back(static_cast<int>(subscript.value));
  words.push_back(modelLine);
}

/// @BLOCKROW(block, row)
void Interpreter::declareBlock() {
  if (top_ < 2) end(BadBlockRow);
  const std::span<Entry> e = declared(top_);
  const Entry& block = e.front();
  if (!isConstant(block) || !fitsInteger(block.value) || block.value < 0) end(BadBlockRow);
  noteRow(rows_->findings().blockRows, e, static_cast<int>(block.value), BadBlockRow);
}

/// @WARN(text, condition): undecided conditions are asked about once more when the variables are fixed.
void Interpreter::warn() {
  if (top_ != 2 || stack_[0].kind != Kind::Text) end(BadWarnCall, {{0, 0, at_}, {}, {}, {}});
  const Entry& condition = top();
  if (!isNumber(condition) || !condition.known) {
    rows_->findings().runAgain = true;
    return;
  }
  if (condition.value == 0) return;
  std::string text = textOf(stack_[0]).substr(0, integerOption(ks_, opt::LINLEN) - 1);
  if (text.empty())
    text =
        "KARST has encountered an @WARN function in the model. Please press the OK button to continue, or "
        "press "
        "Cancel to halt the solver.";
  // Where a dry run skips this, WARNFN isn't called; a nonzero answer from it ends the run as
  // interrupted.
  if (!ks_.executor.skipsInDryRun() && WARNFN(ks_, text)) end(Interrupted);
}

}  // namespace karst
