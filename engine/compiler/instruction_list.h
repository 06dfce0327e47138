#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "engine/kernel/state/relation.h"

namespace karst {

// The instruction list is the bytecode of a compiled model: 32-bit words, numbered from 1, each operation
// followed by its operands. operations.def is the one table of the operations; all code that reads a list
// uses the reader below.

enum class Op : int {
#define OPERATION(identifier, code, ...) identifier = code,
#include "engine/compiler/operations.def"
#undef OPERATION
};

// What the words behind an operation mean. All forms take one word unless a line says otherwise.
enum class Operands : std::uint8_t {
  None,       // no word
  Count,      // the number of arguments given, or another small number that the operation defines
  Relation,   // kind of the finished statement: see Relation
  Line,       // line of the model text
  Token,      // token that opened the construct closed here
  Jump,       // distance from this word to the target
  Index,      // place of an index among those of the open set loops
  Variable,   // scalar variable
  Set,        // set
  SetOrNone,  // set, or 0 and below for none
  Row,        // named row
  Attribute,  // attribute
  Submodel,   // submodel
  Procedure,  // procedure
  Parameter,  // place of an argument of the running procedure
  Number,     // 2 words: a double, low half first
  Element,    // 2 words: place among the attributes of a set, set
  Text,       // length, then the characters, four a word
  Submodels,  // count, then so many submodels
  SortKeys,   // count, then so many pairs: object, kind (4 an attribute, else a set; negative: decreasing)
  Transfer,   // 0 input or 1 output, targets, arguments; for output so many pairs of objects follow
  Range,      // set, then two texts: the first and the last member of a range
};

// What the compiler has to know of an operation besides its words and stack entries.
enum class OperationKind : std::uint8_t {
  Other,
  Date,         // a function of dates, which the model's text alone determines
  Declaration,  // a statement about variables, rows and distributions; a relation may not follow
  Statement,    // a statement of its own, without ENDROW
  Command,      // of CALC sections, ends with ENDROW
  Chart,        // the same, and hands values to the host
};

struct Operation {
  std::string_view name;  // empty when the code is not in use
  Operands operands = Operands::None;
  std::int8_t words = 0;  // words behind the operation word, -1 when they must be read to know
  std::int8_t takes = 0;  // stack entries, or one of the constants below
  std::int8_t leaves = 0;
  bool anyThread = false;
  OperationKind kind = OperationKind::Other;

  static constexpr std::int8_t N = -1;     // as many as the count operand says
  static constexpr std::int8_t SUBS = -2;  // one for each subscript
  static constexpr std::int8_t ALL = -3;   // all that the statement pushed
};

#define OPERATION(identifier, code, ...) code,
constexpr int FIRST_OPERATION = std::min({
#include "engine/compiler/operations.def"
});
constexpr int LAST_OPERATION = std::max({
#include "engine/compiler/operations.def"
});
#undef OPERATION
extern const std::array<Operation, LAST_OPERATION - FIRST_OPERATION + 1>
    OPERATION_TABLE;  // by code - firstOperation

// The table entry of a code; one with an empty name when the code is not in use.
inline const Operation& operationOf(int code) {
  static constexpr Operation unused;
  return code < FIRST_OPERATION || code > LAST_OPERATION ? unused : OPERATION_TABLE[code - FIRST_OPERATION];
}
inline const Operation& operationOf(Op op) {
  return OPERATION_TABLE[static_cast<int>(op) - FIRST_OPERATION];
}

// A double kept in two words, low half first.
inline double wordsToDouble(const int* words) {
  return std::bit_cast<double>(std::uint64_t(std::uint32_t(words[1])) << 32 | std::uint32_t(words[0]));
}

// The two words of a double.
inline std::array<int, 2> doubleToWords(double value) {
  const auto bits = std::bit_cast<std::uint64_t>(value);
  return {static_cast<int>(bits), static_cast<int>(bits >> 32)};
}

// Words that a text of n characters takes behind its length word.
constexpr std::size_t textWords(std::size_t n) {
  return (n + 3) / 4;
}

struct Instruction {
  Op op;
  int position;                   // number of the operation word, from 1
  std::span<const int> operands;  // points into the list: dead once the list moves

  int next() const { return position + 1 + static_cast<int>(operands.size()); }
  int target() const { return position + 1 + operands[0]; }  // of a Jump
  double number() const { return wordsToDouble(operands.data()); }
  std::string_view text(int at = 0) const {  // the text whose length is operand word `at`
    return {reinterpret_cast<const char*>(operands.data() + at + 1), static_cast<std::size_t>(operands[at])};
  }
};

// Number of operand words of an operation whose length depends on them.
std::size_t countOperandWords(Operands operands, std::span<const int> following);

// The instruction at a position. A list that ends inside an instruction gives it as if it were cut there; an
// unknown code comes back as it is, without operands.
inline Instruction readInstruction(std::span<const int> words, int position) {
  const int code = words[position - 1];
  const Operation& operation = operationOf(code);
  const std::span<const int> following = words.subspan(position);
  const std::size_t length =
      operation.words >= 0 ? operation.words : countOperandWords(operation.operands, following);
  return {static_cast<Op>(code), position, following.first(std::min(length, following.size()))};
}

// for (Instruction i : Instructions(words, first, last)): steps over the words first to last.
class Instructions {
 public:
  Instructions(std::span<const int> words, int first, int last) : words_(words), first_(first), last_(last) {}

  struct End {};
  class Iterator {
   public:
    Iterator(std::span<const int> words, int position, int last) : words_(words), last_(last) {
      read(position);
    }
    const Instruction& operator*() const { return current_; }
    const Instruction* operator->() const { return &current_; }
    Iterator& operator++() {
      read(current_.next());
      return *this;
    }
    bool operator!=(End) const { return current_.position <= last_; }

   private:
    void read(int position) {
      if (position <= last_)
        current_ = readInstruction(words_, position);
      else
        current_.position = position;
    }
    std::span<const int> words_;
    int last_;
    Instruction current_{};
  };

  Iterator begin() const { return {words_, first_, last_}; }
  End end() const { return {}; }

 private:
  std::span<const int> words_;
  int first_, last_;
};

}  // namespace karst
