/*
 * Finds the index positions that a loop's condition ties to one member, by following the
 * condition's instructions on a small stack of what is known about each value. tiedIndices() steps
 * over the loop header and hands the words behind BEGCND to a ConditionReader. There, step() uses
 * index(), combine() and equate() to note equations and to let each value carry a bit mask of
 * those it implies. read() stops at ENDCND or at the first instruction it can't follow, and turns
 * the implied equations into the result.
 */
#include "engine/executor/tied_indices.h"

#include <cmath>

#include "engine/compiler/instruction_list.h"

namespace karst {
namespace {

/// Walks a condition and keeps account of the equations that hold wherever it is true.
class ConditionReader {
 public:
  ConditionReader(KSTTYPE& ks, std::span<const int> around, int dimension)
      : ks_(ks), around_(around), dimension_(dimension) {}

  /// Starts behind BEGCND.
  TiedIndices read(std::span<const int> words, int position);

 private:
  struct Part {
    enum Kind { Other, Number, Index } kind;
    double value;           ///< or the position of an index
    std::uint64_t implies;  ///< bit k: equation k
  };
  struct Equation {
    int position, member;
  };
  static constexpr int MOST_PARTS = 16, MOST_EQUATIONS = 16;

  // The parts taken stay in the array above count_, where combine() still reads them. After a
  // failure count_ is negative, so the reading has to end.
  bool take(int parts) { return (count_ -= parts) >= 0; }
  bool push(const Part& part) {
    if (count_ == MOST_PARTS) return false;
    parts_[count_++] = part;
    return true;
  }
  bool index(int place);
  bool combine(Op op);
  Part equate(const Part& x, const Part& y);
  bool step(const Instruction& i);

  KSTTYPE& ks_;
  const std::span<const int> around_;
  const int dimension_;
  std::array<Part, MOST_PARTS> parts_;
  int count_ = 0;
  std::array<Equation, MOST_EQUATIONS> equations_;
  int equationCount_ = 0;
};

bool ConditionReader::index(int place) {
  // Places count from 1 and run through the outer loops first: with 2 indices around, place 2 is
  // the known number around_[1] and place 3 is position 0 of this loop.
  const int own = place - 1 - static_cast<int>(around_.size());
  if (own >= dimension_) return false;
  return push(own < 0 ? Part{Part::Number, double(around_[place - 1]), 0}
                      : Part{Part::Index, double(own), 0});
}

ConditionReader::Part ConditionReader::equate(const Part& x, const Part& y) {
  if (x.kind == Part::Number && y.kind == Part::Index) return equate(y, x);
  const bool ties = x.kind == Part::Index && y.kind == Part::Number && y.value >= 1 &&
                    y.value <= LARGEST_CAPACITY && y.value == std::trunc(y.value);
  // Anything else, or an equation too many for the array, becomes a value that implies nothing: a
  // tie is lost, but none is claimed wrongly.
  if (!ties || equationCount_ == MOST_EQUATIONS) return {Part::Other, 0, 0};
  equations_[equationCount_] = {static_cast<int>(x.value), static_cast<int>(y.value)};
  return {Part::Other, 0, std::uint64_t{1} << equationCount_++};
}

bool ConditionReader::combine(Op op) {
  if (!take(2)) return false;
  const Part x = parts_[count_], y = parts_[count_ + 1];
  if (op == Op::CMPEQ) return push(equate(x, y));
  // An AND is true only if both sides are, so it implies the equations of both.
  if (op == Op::AND) return push({Part::Other, 0, x.implies | y.implies});
  if (x.kind != Part::Number || y.kind != Part::Number) return push({Part::Other, 0, 0});
  // Sums of known numbers stay known: with 5 for an outer index J, J - 1 becomes 4, which an index
  // can then be tied to.
  return push({Part::Number, op == Op::ADD ? x.value + y.value : x.value - y.value, 0});
}

/// One instruction; false when the reader can't follow it.
bool ConditionReader::step(const Instruction& i) {
  switch (i.op) {
    case Op::PUSHX:
      return index(i.operands[0]);
    case Op::PUSHN:
      return push({Part::Number, i.number(), 0});
    case Op::PUSHS:
      return take(dimensionOf(ks_, i.operands[1])) && push({Part::Other, 0, 0});
    case Op::CMPEQ:
    case Op::AND:
    case Op::ADD:
    case Op::SUB:
      return combine(i.op);
    case Op::SETUP:
      return false;
    default: {
      // Whatever other operations leave counts as unknown and implies nothing, even if their
      // operands did.
      const Operation& operation = operationOf(i.op);
      if (operation.operands == Operands::Jump || operation.takes < 0 || operation.leaves < 0) return false;
      if (!take(operation.takes)) return false;
      for (int k = 0; k < operation.leaves; ++k)
        if (!push({Part::Other, 0, 0})) return false;
      return true;
    }
  }
}

TiedIndices ConditionReader::read(std::span<const int> words, int position) {
  std::uint64_t implied = 0;  // by the whole condition
  for (;;) {
    const Instruction i = readInstruction(words, position);
    position = i.next();
    if (i.op == Op::ENDCND) {
      if (count_ == 1) implied |= parts_[0].implies;
      break;
    }
    if (i.op == Op::DUPETOS) {  // the names' own equations come first: where they fail a jump ends the test
      if (count_ != 1) break;
      // This stays implied even if a later instruction can't be followed. The copy and the jump
      // behind it are skipped as a pair, so count_ remains 1.
      implied = parts_[0].implies;
      position = readInstruction(words, position).next();
    } else if (!step(i)) {
      break;
    }
  }
  TiedIndices tied;
  for (int k = 0; k < equationCount_; ++k) {
    if ((implied >> k & 1) == 0) continue;
    tied.positions |= std::uint64_t{1} << equations_[k].position;
    // If two equations tie the same position, the later member stays; should they differ, no
    // member meets the condition anyway. Members whose bit is clear are left unset.
    tied.members[equations_[k].position] = equations_[k].member;
  }
  return tied;
}

}  // namespace

TiedIndices tiedIndices(KSTTYPE& ks, std::span<const int> words, int position, std::span<const int> around,
                        int dimension) {
  Instruction i = readInstruction(words, position);
  if (i.op != Op::GETNEXT) return {};
  i = readInstruction(words, i.next());
  if (i.op == Op::LINEMARK) i = readInstruction(words, i.next());
  if (i.op != Op::BEGCND) return {};
  return ConditionReader(ks, around, dimension).read(words, i.next());
}

}  // namespace karst
