/*
 * Turns the postfix code of a row into infix text. CodeReader goes through the instructions and
 * keeps a stack of expressions, each with its text and the precedence of its outermost operation;
 * an operation takes its operands from the top, encloses those that bind too loosely and leaves
 * the result there. A RowStart marker tells that the generator wrote the row, and from then on
 * parentheses follow its markers and are otherwise kept to the needed ones. What can't be
 * expressed throws UnknownCode, which codeAsText() turns into a result without text.
 */
#include "engine/solver/code_text.h"

#include <utility>
#include <vector>

#include "engine/kernel/number_text.h"
#include "engine/solver/model_lines.h"

namespace karst {
namespace {

/// The precedence of the outermost operation of an expression.
enum Binding { LOGICAL = 2, RELATION = 4, SUM = 6, PRODUCT = 8, POWER = 10, SIGN = 12, CLOSED = 14 };

struct Expression {
  std::string text;
  Binding binding;

  // Numbers, names, calls and signed terms are not compound.
  bool compound() const { return binding < SIGN; }
  // Items carry their own leading blank, so " X" becomes " ( X)".
  void enclose() {
    text = " (" + text + ")";
    binding = CLOSED;
  }
};

struct Operator {
  std::string_view text;
  Binding binding;
};
/// From PLUS to OR, by code.
constexpr Operator OPERATORS[] = {
    {" +", SUM},         {" -", SUM},         {" *", PRODUCT},     {" /", PRODUCT},     {" ^", POWER},
    {" #EQ#", RELATION}, {" #NE#", RELATION}, {" #LE#", RELATION}, {" #GE#", RELATION}, {" #LT#", RELATION},
    {" #GT#", RELATION}, {" #AND#", LOGICAL}, {" #OR#", LOGICAL}};

struct UnknownCode {
  int code;
};

class CodeReader {
 public:
  CodeReader(const CodedRow& row, const PushedName& nameOf) : row_(row), nameOf_(nameOf) {}

  std::string read() {
    for (std::size_t position = 0; position < row_.words.size();) {
      code_ = row_.words[position];
      if (!isScalarCode(code_)) throw UnknownCode{code_};
      const ScalarInstruction i = readScalarInstruction(row_.words, position);
      // An operation that needs operands but has none can't be read, as when the row ends too
      // early.
      if (i.operands.empty() && scalarOperationOf(i.code).operands != ScalarOperands::None)
        throw UnknownCode{code_};
      position = i.next();
      step(i);
    }
    while (stack_.size() > 1) joinTopTwo("");
    // A row without code reads as 0. The relation is added with a right side of 0 unless binary()
    // has already put it between the two sides.
    std::string text = stack_.empty() ? " 0" : std::move(stack_.back().text);
    if (!row_.relation.empty() && !related_) text.append(row_.relation) += " 0";
    return text;
  }

 private:
  // Counts from the top down. A row that takes more operands than it pushed ends as an unknown
  // code instead of reading outside the stack.
  Expression& top(std::size_t below = 0) {
    if (below >= stack_.size()) throw UnknownCode{code_};
    return stack_[stack_.size() - 1 - below];
  }
  // The joined text keeps the binding of the lower operand; callers set another where it matters.
  void joinTopTwo(std::string_view between) {
    top(1).text.append(between).append(top().text);
    stack_.pop_back();
  }
  void joinTop(std::size_t count, std::string_view between) {
    // A function without arguments still takes one item from the stack, here a blank.
    if (count == 0) return stack_.push_back({" ", CLOSED});
    std::string& text = top(count - 1).text;
    for (std::size_t below = count - 1; below-- > 0;) text.append(between).append(top(below).text);
    stack_.erase(stack_.end() - static_cast<std::ptrdiff_t>(count - 1), stack_.end());
  }

  void step(const ScalarInstruction& i);
  void binary(const ScalarInstruction& i);
  void negate();
  void average(std::size_t count);
  void sumOfProducts(std::size_t products, std::size_t factors);
  void function(const ScalarInstruction& i);
  void marker(int kind);

  const CodedRow& row_;
  const PushedName& nameOf_;
  std::vector<Expression> stack_;
  int code_ = 0;            ///< operation in work
  bool engineRow_ = false;  ///< written by the generator: it marks the parentheses of the model
  bool related_ = false;    ///< the relation stands in the text
};

void CodeReader::binary(const ScalarInstruction& i) {
  // The table is indexed by distance from PLUS, so its order must be that of the codes from PLUS
  // to OR.
  const auto& [text, binding] = OPERATORS[static_cast<int>(i.code) - static_cast<int>(ScalarCode::PLUS)];
  Expression &left = top(1), &right = top();
  // The row is left side less right side, so its last minus is where the relation belongs: X, 5,
  // MINUS with " <=" gives " X <= 5".
  if (i.code == ScalarCode::MINUS && engineRow_ && !row_.relation.empty() && i.next() == row_.words.size()) {
    related_ = true;
    return joinTopTwo(row_.relation);
  }
  // Sums and products that the generator writes out begin so.
  if ((i.code == ScalarCode::PLUS && left.text == " 0") ||
      (i.code == ScalarCode::MULTIPLY && left.text == " 1")) {
    // The neutral start drops out: 0 + X stays as X, with the binding of X.
    left = std::move(right);
    stack_.pop_back();
    return;
  }
  const bool power = i.code == ScalarCode::POWER, divide = i.code == ScalarCode::DIVIDE;
  const bool associative = i.code == ScalarCode::PLUS || i.code == ScalarCode::MULTIPLY;
  // In rows without the generator's marker, compound operands are enclosed for every operator but
  // plus: X * Y - Z comes out as ( X * Y) - Z.
  const bool always = !engineRow_ && i.code != ScalarCode::PLUS;
  // The precedence of a sign is an option of the reader: the text must mean the same either way.
  if ((always && left.compound()) || left.binding < binding || (power && left.binding == SIGN))
    left.enclose();
  // On the right, equal precedence matters too: A - (B - C) must keep its parentheses, while A +
  // (B - C) can lose them. A signed divisor or exponent is enclosed as well.
  if ((always && right.compound()) || right.binding < binding || (right.binding == binding && !associative) ||
      (right.binding == SIGN && (power || divide)))
    right.enclose();
  joinTopTwo(text);
  top().binding = binding;
}

void CodeReader::negate() {
  Expression& e = top();
  // A product may follow the sign bare, since its value is the same either way. A power may not:
  // -(A ^ 2) could otherwise be read as (-A) ^ 2.
  if (!engineRow_ || (e.binding != PRODUCT && e.binding != CLOSED)) e.enclose();
  e.text.insert(0, " -");
  e.binding = SIGN;
}

// Three operands give ( A + B + C) / 3, which binds as a quotient.
void CodeReader::average(std::size_t count) {
  joinTop(count, " +");
  top().enclose();
  top().text += " / " + digitsOf(static_cast<std::int64_t>(count));
  top().binding = PRODUCT;
}

/// The first factors of all products come first, then the second ones.
void CodeReader::sumOfProducts(std::size_t products, std::size_t factors) {
  const std::size_t count = products * factors;
  // Checked before the iterator is formed, which would otherwise point before the start of the
  // stack.
  if (count == 0 || count > stack_.size()) throw UnknownCode{code_};
  const auto first = stack_.end() - static_cast<std::ptrdiff_t>(count);
  std::string sum;
  for (std::size_t p = 0; p < products; ++p) {
    if (p > 0) sum += " +";
    for (std::size_t f = 0; f < factors; ++f) {
      // With two products of two factors, the stack A, B, C, D gives A * C + B * D.
      Expression& factor = first[static_cast<std::ptrdiff_t>(f * products + p)];
      if (factors > 1 && factor.binding < PRODUCT) factor.enclose();
      if (f > 0) sum += " *";
      sum += factor.text;
    }
  }
  stack_.erase(first, stack_.end());
  stack_.push_back({std::move(sum), SUM});
}

void CodeReader::function(const ScalarInstruction& i) {
  const ScalarOperation& operation = scalarOperationOf(i.code);
  if (operation.text.empty()) throw UnknownCode{code_};
  const bool sum = i.code == ScalarCode::SUM;
  // A negative argument count in the table means that the instruction carries the number itself.
  // For SUM, the separator closes one parenthesis and opens the next.
  joinTop(operation.arguments >= 0 ? operation.arguments : i.operands[0], sum ? ") + (" : ", ");
  Expression& e = top();
  e.text = " " + std::string(operation.text) + e.text + ")";
  e.binding = CLOSED;
  // The result of SUM is a row of added terms, so only outer parentheses make it true that it is
  // closed.
  if (sum) e.enclose();
}

void CodeReader::marker(int kind) {
  if (kind == static_cast<int>(ScalarMarker::RowStart)) engineRow_ = true;
  // Parentheses of the model count only once RowStart has been seen.
  if (kind == static_cast<int>(ScalarMarker::Parentheses) && engineRow_) top().enclose();
}

void CodeReader::step(const ScalarInstruction& i) {
  // Looks ahead without moving; the bounds test covers a row that ends here.
  const auto isMarker = [&](std::size_t position, ScalarMarker kind) {
    return position + 1 < row_.words.size() && row_.words[position] == static_cast<int>(ScalarCode::MARKER) &&
           row_.words[position + 1] == static_cast<int>(kind);
  };
  switch (i.code) {
    case ScalarCode::PUSHNUM: {
      // A negative operand becomes a huge index and fails the same test as one past the end.
      const std::size_t place = static_cast<std::size_t>(i.operands[0]);
      if (place >= row_.numbers.size()) throw UnknownCode{code_};
      const double value = row_.numbers[place];
      // A negative number binds like a sign, so that -2 as a base is written ( -2) ^.
      stack_.push_back({" " + numberInModelText(value), value < 0 ? SIGN : CLOSED});
      break;
    }
    case ScalarCode::PUSHVAR:
    case ScalarCode::PUSHRNDV:
      stack_.push_back({" " + nameOf_(i.code, i.operands[0]), CLOSED});
      break;
    case ScalarCode::POWER:
      // The marker behind the power tells that the model called @POW; the next step reads it and
      // changes nothing.
      if (!engineRow_ || !isMarker(i.next(), ScalarMarker::PowerFunction)) return binary(i);
      joinTopTwo(", ");
      top().text = " @POW(" + top().text + ")";
      top().binding = CLOSED;
      break;
    case ScalarCode::NOT:
      if (top().binding != CLOSED) top().enclose();
      top().text.insert(0, " #NOT#");
      top().binding = SIGN;
      break;
    case ScalarCode::POSATE:
      break;
    case ScalarCode::NEGATE:
      return negate();
    case ScalarCode::AVG:
      return average(i.operands[0]);
    case ScalarCode::SUMPROD:
      return sumOfProducts(i.operands[0], i.operands[1]);
    case ScalarCode::MARKER:
      return marker(i.operands[0]);
    default:
      // Relies on the order of the codes. The rest go to function(), which refuses those without
      // text.
      if (i.code >= ScalarCode::PLUS && i.code <= ScalarCode::OR) return binary(i);
      function(i);
  }
}

}  // namespace

CodeText codeAsText(const CodedRow& row, const PushedName& nameOf) {
  try {
    return {CodeReader(row, nameOf).read(), 0};
  } catch (const UnknownCode& unknown) {
    return {{}, unknown.code};
  }
}

}  // namespace karst
