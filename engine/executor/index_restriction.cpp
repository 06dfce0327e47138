/*
 * Reads the condition at the head of a set loop symbolically, to find limits for the loop's
 * indices before a member is tried. restrictionOf checks that a condition follows GETNEXT, then
 * the reader walks its instructions with a small stack of parts. A comparison of an index with a
 * number records a range, AND unites what its two sides imply, and an instruction that can't be
 * followed stops the walk. Only ranges that the whole condition implies reach the result.
 */
#include "engine/executor/index_restriction.h"

#include <algorithm>
#include <cmath>

#include "engine/compiler/instruction_list.h"
#include "engine/executor/executor.h"
#include "engine/executor/set_loops.h"
#include "fast_paths/fast_paths.h"

namespace karst {
namespace {

/// Finds the comparisons of indices that a loop's condition implies. It gives up where evaluating the
/// condition may fail, ask or warn, since that has to happen for the excluded members, too.
class ConditionReader {
 public:
  ConditionReader(KSTTYPE& ks, const LoopHeader& loop)
      : ks_(ks),
        loop_(loop),
        values_(view(ks, ks.vars.variableValue)),
        status_(view(ks, ks.vars.variableStatus)) {}

  /// Starts behind BEGCND.
  IndexRestriction read(int position);

 private:
  // For kind Other the value means nothing; such a part only holds its place on the stack and
  // carries the ranges it implies.
  struct Part {
    enum Kind { Other, Number, Index } kind;
    double value;           ///< or the position of an index
    std::uint64_t implies;  ///< bit k: range k
  };
  // Both ends are included; a last of 0 lets no member pass.
  struct Range {
    int position, first, last;
  };
  static constexpr int MOST_PARTS = 16, MOST_RANGES = 16;

  // The parts taken stay readable from parts_[count_] on until the next push. After false the
  // count is negative, so the walk has to stop, as each caller makes it do.
  bool take(int parts) { return (count_ -= parts) >= 0; }
  bool push(const Part& part) {
    if (count_ == MOST_PARTS) return false;
    parts_[count_++] = part;
    return true;
  }
  bool index(int place);
  bool isKnown(int slot) const;
  bool variable(int slot);
  bool element(int place, int set);
  bool combine(Op op);
  Part compare(Op op, const Part& x, const Part& y);
  bool step(const Instruction& i);

  KSTTYPE& ks_;
  const LoopHeader& loop_;
  const View<double> values_;
  const View<int> status_;
  std::array<Part, MOST_PARTS> parts_;
  int count_ = 0;
  std::array<Range, MOST_RANGES> ranges_;
  int rangeCount_ = 0;
};

bool ConditionReader::index(int place) {
  // Places count from 1, first through the members of the surrounding loops, then through the
  // loop's own positions. With two members around, place 2 is the number around[1] and place 3 is
  // the own position 0.
  const int own = place - 1 - static_cast<int>(loop_.around.size());
  if (own >= dimensionOf(ks_, loop_.set)) return false;
  return push(own < 0 ? Part{Part::Number, double(loop_.around[place - 1]), 0}
                      : Part{Part::Index, double(own), 0});
}

/// Whether a variable can be read without a question, a warning or an undetermined row.
bool ConditionReader::isKnown(int slot) const {
  // While data can change, having a value is enough; otherwise the status must be at least
  // VARIABLE_FIXED, too.
  return !isOpenValue(ks_, values_[slot]) && (loop_.data == Data::Changes || status_[slot] >= VARIABLE_FIXED);
}

bool ConditionReader::variable(int slot) {
  if (!isKnown(slot)) return false;
  // Only a given value that can't change may limit a range. Any other known variable becomes
  // Other: the walk goes on, but a comparison with it implies nothing.
  const bool stays =
      enabled(FastPath::LimitsFromData) && loop_.data != Data::Changes && status_[slot] == VARIABLE_GIVEN;
  return push({stays ? Part::Number : Part::Other, values_[slot], 0});
}

/// Every member of the loop's set must have an element with these subscripts, and all elements a value.
bool ConditionReader::element(int place, int set) {
  const int dimension = dimensionOf(ks_, set);
  if (!take(dimension)) return false;
  // Two cases guarantee that the element exists. Either the set is the loop's own and is
  // subscripted by the loop's indices in their order, or it is primitive or has a negative
  // denseMark and each subscript lies in the matching primitive set.
  bool isOwn = set == loop_.set, isInside = isPrimitive(ks_, set) || at(ks_, ks_.sets.denseMark, set) < 0;
  for (int k = 0; k < dimension; ++k) {
    const Part& subscript = parts_[count_ + k];
    const int primitive = indexSet(ks_, set, k);
    const bool isIndex = subscript.kind == Part::Index;
    isOwn = isOwn && isIndex && subscript.value == k;
    isInside = isInside && (isIndex ? indexSet(ks_, loop_.set, static_cast<int>(subscript.value)) == primitive
                                    : subscript.kind == Part::Number &&
                                          memberAt(ks_, primitive, {&subscript.value, 1}) > 0);
  }
  if (!isOwn && !isInside) return false;
  const int attribute = at(ks_, ks_.sets.firstAttribute, set) + place - 1;
  // The scan over all members is costly, so it is left out when an earlier walk has found the
  // values, or when this attribute was the last one checked and the data stays. `known` refers to
  // the caller's variable and so outlasts this reader.
  if (loop_.data == Data::Changes || (loop_.data == Data::Stays && loop_.known != attribute))
    for (int member = 1; member <= memberCount(ks_, set); ++member)
      if (!isKnown(elementSlot(ks_, set, place, member))) return false;
  loop_.known = attribute;
  return push({Part::Other, 0, 0});
}

ConditionReader::Part ConditionReader::compare(Op op, const Part& x, const Part& y) {
  // Puts the index on the left, so that 3 <= i is handled as i >= 3.
  if (x.kind == Part::Number && y.kind == Part::Index) {
    const Op turned = op == Op::CMPLE   ? Op::CMPGE
                      : op == Op::CMPGE ? Op::CMPLE
                      : op == Op::CMPLT ? Op::CMPGT
                      : op == Op::CMPGT ? Op::CMPLT
                                        : op;
    return compare(turned, y, x);
  }
  // When the table of ranges is full the comparison merely implies nothing, which makes the
  // restriction wider but not wrong.
  if (x.kind != Part::Index || y.kind != Part::Number || rangeCount_ == MOST_RANGES)
    return {Part::Other, 0, 0};
  // The nearest whole numbers strictly below and above the value. For 2.5 they are 2 and 3, so i
  // >= 2.5 starts at 3, i <= 2.5 ends at 2, and i = 2.5 gives the empty range 3..2. For 3 they are
  // 2 and 4, so i < 3 ends at 2.
  const double below = std::ceil(y.value) - 1, above = std::floor(y.value) + 1;
  double first = 1, last = LARGEST_CAPACITY;
  if (op == Op::CMPEQ || op == Op::CMPGE) first = below + 1;
  if (op == Op::CMPGT) first = above;
  if (op == Op::CMPEQ || op == Op::CMPLE) last = above - 1;
  if (op == Op::CMPLT) last = below;
  // Limits the number before the conversion, since a double too large for an int must not be cast.
  // Zero and negative numbers become 0, which is harmless as a first member and excludes everybody
  // as a last one.
  const auto member = [](double number) {
    return number > 0 ? static_cast<int>(std::min(number, double(LARGEST_CAPACITY))) : 0;
  };
  ranges_[rangeCount_] = {static_cast<int>(x.value), member(first), member(last)};
  return {Part::Other, 0, std::uint64_t{1} << rangeCount_++};
}

bool ConditionReader::combine(Op op) {
  if (!take(2)) return false;
  const Part x = parts_[count_], y = parts_[count_ + 1];
  // Both sides must hold, so the ranges of both do.
  if (op == Op::AND) return push({Part::Other, 0, x.implies | y.implies});
  if (op != Op::ADD && op != Op::SUB) return push(compare(op, x, y));
  // A sum with an index isn't followed: i + 1 <= 5 sets no limit.
  if (x.kind != Part::Number || y.kind != Part::Number) return push({Part::Other, 0, 0});
  return push({Part::Number, op == Op::ADD ? x.value + y.value : x.value - y.value, 0});
}

/// One instruction; false when the reader can't follow it.
bool ConditionReader::step(const Instruction& i) {
  switch (i.op) {
    case Op::PUSHX:
      return index(i.operands[0]);
    case Op::PUSHN:
      return push({Part::Number, i.number(), 0});
    case Op::PUSHV:
      return variable(i.operands[0]);
    case Op::PUSHS:
      return element(i.operands[0], i.operands[1]);
    case Op::CMPEQ:
    case Op::CMPLE:
    case Op::CMPGE:
    case Op::CMPLT:
    case Op::CMPGT:
    case Op::AND:
    case Op::ADD:
    case Op::SUB:
      return combine(i.op);
    case Op::CMPNE:
    case Op::MUL:
    case Op::OR:
      // What the operands implied is dropped here, because a range under OR or NOT needn't hold
      // for the whole condition.
      return take(2) && push({Part::Other, 0, 0});
    case Op::NOT:
    case Op::NEGATE:
      return take(1) && push({Part::Other, 0, 0});
    case Op::LINEMARK:
    case Op::BEGSUBSCR:
    case Op::ENDSUBSCR:
    case Op::NOP_CLOSE:
      return true;
    default:
      return false;
  }
}

IndexRestriction ConditionReader::read(int position) {
  std::uint64_t implied = 0;  // by the whole condition
  for (;;) {
    const Instruction i = readInstruction(loop_.words, position);
    position = i.next();
    if (i.op == Op::ENDCND) {
      // Only the loop's own condition leads back to its head: that of an @IFC or @WHILE in the body doesn't.
      const Instruction whenFalse = readInstruction(loop_.words, position);
      const bool isOwn = whenFalse.op == Op::IFGOTO && whenFalse.target() == loop_.position;
      if (isOwn && count_ == 1) implied |= parts_[0].implies;
      break;
    }
    if (i.op == Op::DUPETOS) {  // the names' own equations come first: where they fail a jump ends the test
      if (count_ != 1) break;
      // This much holds even if the walk stops later. DUPETOS and the jump behind it are skipped
      // together, which leaves the one part on the stack for the AND that follows.
      implied = parts_[0].implies;
      position = readInstruction(loop_.words, position).next();
    } else if (!step(i)) {
      break;
    }
  }
  IndexRestriction restriction;
  for (int k = 0; k < rangeCount_; ++k) {
    // Ranges recorded under an OR or a NOT are still in the table but have no bit here.
    if ((implied >> k & 1) == 0) continue;
    const Range& range = ranges_[k];
    // Members of a primitive set are their own indices, so the ranges intersect: i >= 3 and i <= 7
    // leave 3..7. For other sets only a range of a single member is of use, noted by its position.
    if (isPrimitive(ks_, loop_.set)) {
      restriction.first = std::max(restriction.first, range.first);
      restriction.last = std::min(restriction.last, range.last);
    } else if (range.first == range.last && range.first > 0) {
      restriction.positions |= std::uint64_t{1} << range.position;
      restriction.members[range.position] = range.first;
    }
  }
  return restriction;
}

}  // namespace

// The empty result is the default restriction, which excludes no member.
IndexRestriction restrictionOf(KSTTYPE& ks, const LoopHeader& loop) {
  Instruction i = readInstruction(loop.words, loop.position);
  if (i.op != Op::GETNEXT) return {};
  i = readInstruction(loop.words, i.next());
  if (i.op == Op::LINEMARK) i = readInstruction(loop.words, i.next());
  if (i.op != Op::BEGCND) return {};
  return ConditionReader(ks, loop).read(i.next());
}

}  // namespace karst
