#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace karst {

// The code of generated rows: what the row scalarizer writes and the solver library evaluates.
// scalar_codes.def is the one table.

namespace scalar_codes {  // so that the names are only known as ScalarCode::PLUS, and still compare with
                          // words
enum ScalarCode : int {
#define SCALAR_CODE(identifier, code, listed, text, arguments, operands) identifier = code,
#include "numerics/scalar_codes.def"
#undef SCALAR_CODE
};
}  // namespace scalar_codes
using scalar_codes::ScalarCode;

enum class ScalarOperands : std::uint8_t {
  None,          // no word
  Count,         // number of arguments
  Number,        // place in the list of constants, from 0 behind the number base
  Column,        // column, from 0
  RandomColumn,  // random variable, from 0: they are the last columns
  Marker,        // a ScalarMarker; 0 is followed by two more words
  Products,      // number of products, factors of each
  Semidefinite,  // dimension, number of variables, then for each: column, row and column of the matrix
};

// What the word behind MARKER says. Markers have no value; they keep what model text needs.
enum class ScalarMarker : int {
  RowStart = -101,
  Parentheses = -200,    // the value on top was written in parentheses
  PowerFunction = -201,  // the POWER before it was written as a function
  OpenGroup = 0,
  CloseGroup = 1,
  Separator = 2,
};

struct ScalarOperation {
  std::string_view listed;     // in dumps
  std::string_view text;       // in model text, with its opening parenthesis; empty when it is no function
  std::int8_t arguments = -2;  // -1: as many as the inline count says, -2: the engine never writes this code
  ScalarOperands operands = ScalarOperands::None;
};

constexpr int FIRST_SCALAR_CODE = 1000;
constexpr int LAST_SCALAR_CODE = std::max({
#define SCALAR_CODE(identifier, code, ...) code,
#include "numerics/scalar_codes.def"
#undef SCALAR_CODE
});
extern const std::array<ScalarOperation, LAST_SCALAR_CODE - FIRST_SCALAR_CODE + 1>
    SCALAR_TABLE;  // by code - FIRST_SCALAR_CODE

constexpr bool isScalarCode(int word) {
  return word >= FIRST_SCALAR_CODE && word <= LAST_SCALAR_CODE;
}
inline const ScalarOperation& scalarOperationOf(ScalarCode code) {
  return SCALAR_TABLE[static_cast<int>(code) - FIRST_SCALAR_CODE];
}

// Number of words behind a code, read from the words that follow it.
std::size_t countScalarOperands(int code, std::span<const int> following);

struct ScalarInstruction {
  ScalarCode code;
  std::size_t position;           // place of the code, from 0
  std::span<const int> operands;  // points into the list

  std::size_t next() const { return position + 1 + operands.size(); }
};

// The instruction at a place. Code that ends inside an instruction gives it as if it were cut there; an
// unknown code comes back as it is, without operands.
inline ScalarInstruction readScalarInstruction(std::span<const int> words, std::size_t position) {
  const std::span<const int> following = words.subspan(position + 1);
  const std::size_t length = std::min(countScalarOperands(words[position], following), following.size());
  return {static_cast<ScalarCode>(words[position]), position, following.first(length)};
}

}  // namespace karst
