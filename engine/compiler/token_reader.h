#pragma once

#include <string>
#include <string_view>

#include "engine/compiler/token_table.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/state.h"

namespace karst {

/// Reads the tokens of the model text, one after the other, from the line buffer.
class TokenReader {
 public:
  explicit TokenReader(KSTTYPE& ks) : ks_(ks) {}

  enum class Result { Read, NoMatch, EndOfText, IncludeFailed };

  /// The next token that the grammar state allows. When none fits, nothing is consumed.
  Result read(int state, bool numbersOff);

  Token token = Token::None;
  double number = 0;      ///< value of a Number, Integer
  NumberEnd numberEnd{};  ///< what follows a Number
  std::string name;       ///< of a Name, upper-cased
  std::string text;       ///< of a Text or a Quoted
  int column = 0;         ///< place in the line buffer where the token began
  int includeFault = 0;   ///< why an include failed: 1 to 4

  char peek();                   ///< the next character that is no blank; nothing is consumed
  char take();                   ///< the same, consumed
  bool takeName();               ///< a name into `name`
  bool takeNumber();             ///< a number into `number`
  bool follows(Token expected);  ///< whether the token's characters come next
  bool atBlank();                ///< whether the next character is a blank
  /// Whether one of the tokens stands behind the next '=', with only names and commas before it.
  bool rightSideStartsWith(std::initializer_list<Token> tokens);

 private:
  Result readNext(int state, bool numbersOff);
  std::string_view buffer() const;
  bool matches(Token candidate, int& cursor);
  bool matchText(bool quotedOnly, int& cursor);
  Token matchSpelling(int state, int& cursor);

  KSTTYPE& ks_;
};

}  // namespace karst
