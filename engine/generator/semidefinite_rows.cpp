/*
 * Turns attributes listed as positive semidefinite into rows at the end of the scalar model. The
 * set of each is checked for its shape, then written as one row that lists a triangle of the
 * matrix, and for a full square followed by equalities between mirrored elements. The rows go
 * straight into the model's arrays, so they must be added after scalarizeModel, which clears the
 * model when it starts. Apart from that, matrixElements collects the variable slots of one
 * attribute.
 */
#include <array>

#include "engine/generator/generator.h"
#include "engine/generator/special_data.h"
#include "engine/kernel/kernel.h"
#include "numerics/scalar_codes.h"

namespace karst {
namespace {

enum class Shape { None, Square, Lower, Upper };

/// How the members of a set of pairs cover a square matrix.
Shape shapeOfSet(KSTTYPE& ks, int set) {
  if (dimensionOf(ks, set) != 2) return Shape::None;
  const int positions = at(ks, ks.sets.firstIndexSet, set);
  if (memberCount(ks, at(ks, ks.sets.positionSets, positions)) !=
      memberCount(ks, at(ks, ks.sets.positionSets, positions + 1)))
    return Shape::None;
  // A negative mark is taken as the full square without a look at the members.
  if (at(ks, ks.sets.denseMark, set) < 0) return Shape::Square;
  bool below = false, above = false;
  for (int member = 1; member <= memberCount(ks, set); ++member) {
    std::array<int, 2> pair;
    tupleOfMember(ks, set, member, pair);
    below = below || pair[0] > pair[1];
    above = above || pair[0] < pair[1];
  }
  // Unless the set is marked as full, pairs on both sides of the diagonal are refused. (1,1),
  // (2,1), (2,2) give Lower, and so do diagonal pairs alone.
  return below && above ? Shape::None : above ? Shape::Upper : Shape::Lower;
}

/// One matrix: a row that says it is positive semidefinite, and for a full square one more row for each pair
/// of elements that mirror each other.
class SemidefiniteMatrix {
 public:
  SemidefiniteMatrix(KSTTYPE& ks, ScalarModel& model, int attribute)
      : ks_(ks),
        model_(model),
        set_(at(ks, ks.sets.attributeOwner, attribute)),
        place_(attribute - at(ks, ks.sets.firstAttribute, set_) + 1),
        shape_(shapeOfSet(ks, set_)) {}

  /// False when the matrix can't be declared so.
  bool addRows() {
    if (shape_ == Shape::None) return false;
    const int order = memberCount(ks_, at(ks_, ks_.sets.positionSets, at(ks_, ks_.sets.firstIndexSet, set_)));
    std::vector<int> elements;
    for (int member = 1; member <= memberCount(ks_, set_); ++member) {
      const int column = columnOf(member);
      // Tested for all members, also those above the diagonal of a square that add no element
      // here, so addMirrorRows can use columnOf without a test.
      if (column < 0) return false;
      const auto [i, j] = pairOf(member);
      // Elements are stored with the larger index first, counting from 0: in an Upper set the pair
      // (1, 3) gives the indices 2, 0.
      if (i >= j)
        elements.insert(elements.end(), {column, i - 1, j - 1});
      else if (shape_ == Shape::Upper)
        elements.insert(elements.end(), {column, j - 1, i - 1});
    }
    std::vector<int> code{static_cast<int>(ScalarCode::EP_POSD), order,
                          static_cast<int>(elements.size() / 3)};
    code.insert(code.end(), elements.begin(), elements.end());
    addRow('G', code);
    return shape_ != Shape::Square || addMirrorRows();
  }

 private:
  std::array<int, 2> pairOf(int member) {
    std::array<int, 2> pair;
    tupleOfMember(ks_, set_, member, pair);
    return pair;
  }
  /// -1 when the element has its value already.
  int columnOf(int member) {
    const int slot = elementSlot(ks_, set_, place_, member);
    const int column = at(ks_, ks_.vars.positionOfSlot, slot) - ks_.vars.fixedCount - 1;
    // Fixed variables stand in front and come out negative by the subtraction alone: position 2
    // with 3 fixed ones gives -2. Callers must therefore test for less than 0, not for -1.
    return column < ks_.vars.explicitCount ? column : -1;
  }
  void addRow(char type, std::span<const int> code) {
    model_.rowStart.push_back(static_cast<int>(model_.code.size()));
    model_.rowLength.push_back(static_cast<int>(code.size()));
    model_.rowType.push_back(type);
    model_.code.insert(model_.code.end(), code.begin(), code.end());
  }
  bool addMirrorRows() {
    for (int member = 1; member <= memberCount(ks_, set_); ++member) {
      const auto [i, j] = pairOf(member);
      // One equality for each pair below the diagonal: a matrix of order 3 gets 3.
      if (i <= j) continue;
      const int mirror = findTuple(ks_, set_, std::array{j, i});
      if (mirror == 0) return false;
      const int push = static_cast<int>(ScalarCode::PUSHVAR);
      addRow('E',
             std::array{push, columnOf(member), push, columnOf(mirror), static_cast<int>(ScalarCode::MINUS)});
    }
    return true;
  }

  KSTTYPE& ks_;
  ScalarModel& model_;
  // Has to be declared before shape_, with set_ ahead of place_, since both others are initialised
  // from set_.
  const int set_, place_;
  const Shape shape_;
};

}  // namespace

std::vector<int> matrixElements(KSTTYPE& ks, int attribute) {
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  const int place = attribute - at(ks, ks.sets.firstAttribute, set) + 1;
  std::vector<int> slots;
  for (int member = 1; member <= memberCount(ks, set); ++member)
    slots.push_back(elementSlot(ks, set, place, member));
  return slots;
}

int addSemidefiniteRows(KSTTYPE& ks, ScalarModel& model) {
  const GrowingBlock<int>& attributes = ks.compiler.posdAttributes;
  const std::size_t rowsBefore = model.rowType.size();
  for (int k = 1; k <= attributes.count; ++k)
    if (!SemidefiniteMatrix(ks, model, at(ks, attributes, k)).addRows()) return msg::BadPosd;
  // Includes the mirror rows; ScalarDump needs the number to find where these rows begin. After a
  // failure it isn't updated.
  ks.generated.semidefiniteRows = static_cast<int>(model.rowType.size() - rowsBefore);
  return 0;
}

}  // namespace karst
