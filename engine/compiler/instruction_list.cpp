/*
 * Builds the operation table from operations.def at compile time and measures the operands whose
 * length depends on their own words. An entry with words -1 sends readInstruction to
 * countOperandWords, which reads the counts behind the operation word; the reader then cuts the
 * result at the end of the list.
 */
#include "engine/compiler/instruction_list.h"

namespace karst {
namespace {

constexpr std::int8_t wordsOf(Operands operands) {
  switch (operands) {
    case Operands::None:
      return 0;
    case Operands::Number:
    case Operands::Element:
      return 2;
    case Operands::Text:
    case Operands::Submodels:
    case Operands::SortKeys:
    case Operands::Transfer:
    case Operands::Range:
      return -1;
    default:
      return 1;
  }
}

constexpr auto buildTable() {
  constexpr std::int8_t N = Operation::N, SUBS = Operation::SUBS, ALL = Operation::ALL;
  constexpr bool Any = true, Caller = false;
  std::array<Operation, LAST_OPERATION - FIRST_OPERATION + 1> table{};
  using enum Operands;
  using enum OperationKind;
  const auto add = [&](int code, const Operation& operation) {
    // The table is built in constant evaluation, so reaching this throw stops the build.
    if (!table[code - FIRST_OPERATION].name.empty()) throw "two operations have the same code";
    table[code - FIRST_OPERATION] = operation;
  };
#define OPERATION(identifier, code, name, operands, takes, leaves, ...) \
  add(code, {name, operands, wordsOf(operands), takes, leaves, __VA_ARGS__});
#include "engine/compiler/operations.def"
#undef OPERATION
  return table;
}

// Output pairs of a data transfer. Line markers may stand between them and don't count.
std::size_t transferWords(std::span<const int> following) {
  constexpr std::size_t head = 3;
  if (following.size() < head || following[0] != 1) return head;
  std::size_t length = head;
  // Each step takes two words, but only pairs count: with following[2] at 2 and one marker the
  // length is 3 + 3 * 2 = 9.
  for (int counted = 0; counted < following[2] && length < following.size(); length += 2)
    if (following[length] != static_cast<int>(Op::LINEMARK)) ++counted;
  return length;
}

}  // namespace

constinit const std::array<Operation, LAST_OPERATION - FIRST_OPERATION + 1> OPERATION_TABLE = buildTable();

std::size_t countOperandWords(Operands operands, std::span<const int> following) {
  // A count that is negative or lies behind the end of the list reads as 0.
  const auto countAt = [&](std::size_t at) -> std::size_t {
    return at < following.size() && following[at] > 0 ? following[at] : 0;
  };
  switch (operands) {
    case Operands::Text:
      return 1 + textWords(countAt(0));
    case Operands::Submodels:
      return 1 + countAt(0);
    case Operands::SortKeys:
      return 1 + 2 * countAt(0);
    case Operands::Transfer:
      return transferWords(following);
    case Operands::Range: {
      // With texts of 5 and 3 characters the second length word is at 2 + 2 = 4, and all operands
      // take 4 + 1 + 1 = 6 words.
      const std::size_t second = 2 + textWords(countAt(1));
      return second + 1 + textWords(countAt(second));
    }
    default:
      return 0;
  }
}

}  // namespace karst
