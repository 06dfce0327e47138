#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "engine/compiler/instruction_list.h"

namespace karst {

// The vocabulary (tokens.def) and the grammar (grammar.inc) of the modelling language.

enum class Token : short {
  None = 0,
#define TOKEN(identifier, number, text, operation, arguments, where) identifier = number,
#include "engine/compiler/tokens.def"
#undef TOKEN
};

struct TokenInfo {
  std::string_view text;
  int operation = NO_OPERATION;  ///< code of the operation
  std::int8_t arguments = 0;     ///< -1 = any number
  bool inModel = true;           ///< allowed in the statements of a model

  static constexpr int NO_OPERATION = -1000;
};

constexpr int LAST_TOKEN = std::max({
#define TOKEN(identifier, number, ...) number,
#include "engine/compiler/tokens.def"
#undef TOKEN
});

const TokenInfo& infoOf(Token token);

/// False for functions that the grammar has but that aren't implemented.
bool isBuilt(Token token);

/// State that the grammar enters when it reads the token; 0 when the token can't come here.
int nextState(int state, Token token);

/// Walks along the texts of all tokens at once, character by character.
class TokenSpelling {
 public:
  bool step(char upperCased);  ///< false when no token goes on with this character
  Token token() const;         ///< the token spelled so far, or None

 private:
  int node_ = 0;
};

}  // namespace karst
