/*
 * Compiles the row-by-row notation straight into instructions, one statement to a call.
 * compileRowSyntax makes a fresh RowParser each time, so the place in the model is kept in the
 * state of the unit, which moves from objective to constraints to declarations. A row is BEGROW,
 * its terms in postfix order and ENDROW. Mistakes are thrown as msg::Message where they are found
 * and become the return value.
 */
#include <cmath>

#include "engine/compiler/compiler.h"
#include "engine/compiler/instruction_list.h"
#include "engine/compiler/token_reader.h"
#include "engine/kernel/kernel.h"

// Linear models written row by row and without multiplication signs:
//
//   TITLE Diet
//   MAX 20X + 30Y
//   ST
//   CAP) X + 2Y < 120
//   END
//   INT X
//
// Keywords are recognised at the beginning of a longer word, and with blanks in them.

namespace karst {
namespace {

/// CompileUnit::state: the part of the text that comes next.
enum Part : int { BeforeObjective = ROW_SYNTAX_START, Constraints = 2, Declarations = 3 };

class RowParser {
 public:
  RowParser(KSTTYPE& ks, CompileUnit& unit) : ks_(ks), unit_(unit), in_(ks) {}
  void statement();

 private:
  bool atText();
  bool take(std::string_view keyword);
  template <class... Keywords>
  bool takeAny(Keywords... keywords) {
    return (take(keywords) || ...);
  }
  bool takeNumber() { return atText() && in_.takeNumber(); }
  bool takeName();
  void skipWord();
  double takeSigns();

  void title();
  bool label();
  void objective(Relation sense);
  void constraint();
  void terms();
  void term(double coefficient);
  void declaration();
  void declareFirst(Op op, double count);

  void emit(int word) {
    if (!append(ks_, ks_.code.words, word)) throw msg::OutOfMemory;
  }
  void emit(Op op) {
    emit(static_cast<int>(op));
    if (!operationOf(op).anyThread) unit_.threadSafe = false;
  }
  void emit(Op op, int operand) {
    emit(op);
    emit(operand);
  }
  void emitNumber(double value) {
    emit(Op::PUSHN);
    for (const int word : doubleToWords(value)) emit(word);
  }
  void beginRow();
  void endRow(Relation kind) { emit(Op::ENDROW, static_cast<int>(kind)); }

  KSTTYPE& ks_;
  CompileUnit& unit_;
  TokenReader in_;
  bool begun_ = false;
  int termCount_ = 0;
};

/// Goes to the next character that is no blank; false at the end of the text.
bool RowParser::atText() {
  bool found;
  if (const int fault = findCharacter(ks_, found); fault > 0)
    throw msg::Message(msg::BadIncludeName + fault - 1);
  ks_.message.errorColumn = ks_.reader.bufferPosition + (found ? 1 : 0);
  // Reading on can write a line mark, so no helper may look at the text between an operation and
  // its operand. Until begun_ is set nothing is written, which keeps marks from landing in front
  // of BEGROW.
  if (begun_ && ks_.reader.modelLine > ks_.compiler.lastLineMarked) {
    emit(Op::LINEMARK, ks_.reader.modelLine);
    ks_.compiler.lastLineMarked = ks_.reader.modelLine;
  }
  return found;
}

// Takes the whole keyword, which must be given in capitals, or goes back to its first character. A
// match ends with the last letter of the keyword, whatever follows, so longer forms have to be
// tried first: MAX before MAXIMIZE would leave IMIZE to be read as a name.
bool RowParser::take(std::string_view keyword) {
  if (!atText()) return false;
  TextReader& reader = ks_.reader;
  const int cursor = reader.bufferPosition, line = reader.modelLine;
  for (const char character : keyword) {
    if (upperCase(in_.take()) == character) continue;
    reader.bufferPosition = cursor;
    reader.modelLine = line;
    return false;
  }
  return true;
}

bool RowParser::takeName() {
  if (!atText() || !in_.takeName()) return false;
  if (in_.name.size() > sizeof(Name)) throw msg::NameTooLong;
  return true;
}

/// Passes the rest of a word: INTEGERS is INT.
void RowParser::skipWord() {
  const std::string_view text(ks_.reader.buffer, static_cast<std::size_t>(ks_.reader.bufferLength));
  int cursor = ks_.reader.bufferPosition;
  if (skipToBlank(ks_, ' ', text, cursor)) ks_.reader.bufferPosition = cursor;
}

/// 1, or -1 after an odd number of minus signs.
double RowParser::takeSigns() {
  double sign = 1;
  for (;;) {
    if (take("-"))
      sign = -sign;
    else if (!take("+"))
      return sign;
  }
}

void RowParser::beginRow() {
  emit(Op::BEGROW);
  emit(Op::LINEMARK, ks_.reader.modelLine);
  ks_.compiler.lastLineMarked = ks_.reader.modelLine;
  begun_ = true;
}

void RowParser::statement() {
  while (atText()) {
    if (take("END")) {
      unit_.state = Declarations;
    } else if (unit_.state == Declarations) {
      return declaration();
    } else if (unit_.state == BeforeObjective && take("TITLE")) {
      title();
    } else {
      // The row opens before its labels are read, because label writes ROWNAME into it.
      beginRow();
      while (label()) {
      }
      if (unit_.state == BeforeObjective) {
        // Moves on even if no MAX or MIN follows: the text may begin with a constraint, and an
        // objective is then no longer accepted.
        unit_.state = Constraints;
        if (takeAny("MAXIMIZE", "MAX")) return objective(Relation::Maximize);
        if (takeAny("MINIMIZE", "MIN")) return objective(Relation::Minimize);
      }
      return constraint();
    }
  }
}

/// The title is the rest of its line.
void RowParser::title() {
  constexpr std::size_t longest = 800;
  TextReader& reader = ks_.reader;
  const std::string_view rest(reader.buffer + reader.bufferPosition,
                              static_cast<std::size_t>(reader.bufferLength - reader.bufferPosition));
  const std::string_view text = rest.substr(0, std::min(rest.find('\0'), longest));
  reader.bufferPosition += static_cast<int>(text.size());
  if (!text.empty() && setTitle(ks_, text) != POOL_DONE) throw msg::OutOfMemory;
}

/// Takes a row's name or number with the ')' behind it. Numbers mean nothing.
bool RowParser::label() {
  if (!atText()) return false;
  const int cursor = ks_.reader.bufferPosition, line = ks_.reader.modelLine;
  const bool isName = takeName();
  int value;
  const bool isNumber = !isName && in_.takeNumber() && isWholeNumber(in_.number, value);
  // The ')' alone tells a label from a term. In MAX 20X none follows the first word, so the cursor
  // and line go back and the word is read again as a keyword. No row name is added before this
  // test.
  if ((!isName && !isNumber) || in_.take() != ')') {
    ks_.reader.bufferPosition = cursor;
    ks_.reader.modelLine = line;
    return false;
  }
  if (isNumber) return true;
  int index;
  if (findSymbol(ks_, in_.name, index) != Symbol::None) {
    setObjectText(ks_, in_.name);
    throw msg::NameInUse;
  }
  const int row = addRowName(ks_, in_.name);
  if (row == 0) throw msg::OutOfMemory;
  emit(Op::ROWNAME, row);
  return true;
}

void RowParser::objective(Relation sense) {
  const auto ends = [&] { return takeAny("S.T.", "SUBJECTTO", "ST"); };
  if (!ends()) {
    terms();
    if (takeAny("<", "=", ">")) throw msg::TooManyRelations;
    if (!ends()) throw msg::SyntaxError;
  }
  // Also reached when each term had the coefficient 0, as terms passes over those; the row still
  // gets a value.
  if (termCount_ == 0) emitNumber(0);
  endRow(sense);
}

// Brings the right side, one signed number, to the left, so that the row compares its expression
// with 0. X + 2Y < 120 becomes PUSHV X, PUSHN 2, PUSHV Y, MUL, ADD, PUSHN 120, SUB and ENDROW with
// LessEqual.
void RowParser::constraint() {
  terms();
  Relation kind;
  if (takeAny("<=", "<"))
    kind = Relation::LessEqual;
  else if (takeAny(">=", ">"))
    kind = Relation::GreaterEqual;
  else if (take("="))
    kind = Relation::Equal;
  else
    throw msg::SyntaxError;
  if (termCount_ == 0) emitNumber(0);
  const double sign = takeSigns();
  if (!takeNumber()) throw msg::SyntaxError;
  emitNumber(in_.number);
  if (sign < 0) emit(Op::NEGATE);
  emit(Op::SUB);
  endRow(kind);
}

void RowParser::terms() {
  do {
    // A sign is optional before the first term but needed between terms, since the loop goes on
    // only at + or -. A missing number counts as 1. With 0X the name is read but does not reach
    // term, so X is not added as a variable.
    const double sign = takeSigns();
    const double coefficient = takeNumber() ? sign * in_.number : sign;
    if (!takeName()) throw msg::SyntaxError;
    if (coefficient != 0) term(coefficient);
  } while (atText() && (in_.peek() == '+' || in_.peek() == '-'));
}

// Pushes the absolute value and leaves the sign to the operation that joins the term: -3X gives
// PUSHN 3, PUSHV X, MUL, then NEGATE as the first term or SUB as a later one. An unknown name
// becomes a variable here.
void RowParser::term(double coefficient) {
  int variable;
  const Symbol symbol = findSymbol(ks_, in_.name, variable);
  if (symbol != Symbol::None && symbol != Symbol::Variable) throw msg::SyntaxError;
  if (symbol == Symbol::None && (variable = addVariable(ks_, in_.name)) == 0) throw msg::OutOfMemory;
  const double size = std::abs(coefficient);
  if (size != 1) emitNumber(size);
  emit(Op::PUSHV, variable);
  if (size != 1) emit(Op::MUL);
  if (++termCount_ > 1)
    emit(coefficient > 0 ? Op::ADD : Op::SUB);
  else if (coefficient < 0)
    emit(Op::NEGATE);
}

/// INT X, GIN X, FREE X, SUB X 10, SLB X -5, and INT 3 for the first three variables.
void RowParser::declaration() {
  constexpr struct {
    std::string_view keyword;
    Op op;
  } kinds[] = {
      {"INT", Op::BIN}, {"GIN", Op::GIN}, {"FREE", Op::FREE}, {"SUB", Op::SUBND}, {"SLB", Op::SLBND}};
  for (const auto& [keyword, op] : kinds) {
    if (!take(keyword)) continue;
    skipWord();
    const bool isBound = op == Op::SUBND || op == Op::SLBND;
    // Bounds need a name, so a number is tried for the other three only. FREE with a number is
    // read and writes no row.
    if (!isBound && takeNumber()) return op == Op::FREE ? void() : declareFirst(op, in_.number);
    int variable;
    if (!takeName() || findSymbol(ks_, in_.name, variable) != Symbol::Variable) throw msg::SyntaxError;
    beginRow();
    emit(Op::PUSHV, variable);
    if (isBound) {
      const double sign = takeSigns();
      if (!takeNumber()) throw msg::SyntaxError;
      emitNumber(sign * in_.number);
    }
    emit(op);
    return endRow(Relation::Declaration);
  }
  throw msg::SyntaxError;
}

void RowParser::declareFirst(Op op, double count) {
  int last;
  // Variables are numbered from 1, so INT 3 writes three rows, for 1, 2 and 3. A count of 0, 2.5
  // or more than scalarCount is refused before the first row is written.
  if (!isWholeNumber(count, last) || last < 1 || last > ks_.vars.scalarCount) throw msg::SyntaxError;
  for (int variable = 1; variable <= last; ++variable) {
    beginRow();
    emit(Op::PUSHV, variable);
    emit(op);
    endRow(Relation::Declaration);
  }
}

}  // namespace

// Gives 0 for a compiled statement and also when the text ends without one; a mistake comes back
// as its message number less 10.
int compileRowSyntax(KSTTYPE& ks, CompileUnit& unit) {
  unit.execute = false;
  unit.threadSafe = true;
  try {
    RowParser(ks, unit).statement();
  } catch (const msg::Message mistake) {
    return mistake - 10;
  }
  return 0;
}

}  // namespace karst
