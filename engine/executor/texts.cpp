#include <algorithm>
#include <cmath>

#include "engine/executor/interpreter.h"
#include "engine/kernel/host.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"

namespace karst {
namespace {

/// Compares texts without regard to case; '%' stands for any character, '*' for all that may follow. 0 when
/// they match, -1 when the first one sorts before the second, else 1.
int compareTexts(std::string_view first, std::string_view second) {
  for (std::size_t i = 0; i < first.size(); ++i) {
    if (i == second.size()) return 1;
    if (first[i] == '*' || second[i] == '*') return 0;
    if (first[i] == '%' || second[i] == '%') continue;
    const unsigned char a = upperCase(first[i]), b = upperCase(second[i]);
    if (a != b) return a < b ? -1 : 1;
  }
  return first.size() == second.size() ? 0 : -1;
}

}  // namespace

Entry Interpreter::newText(std::string text) {
  const std::size_t most = mode_ == Mode::Evaluation ? 256 : 128;
  if (texts_.size() == most) end(TooManyTexts, {{at_}, {}, {}, {}});
  texts_.push_back(std::move(text));
  return {double(texts_.back()->size()), static_cast<int>(texts_.size()) - 1, Kind::Text, true};
}

/// The text of an entry that is used up. Every text belongs to one entry.
std::string Interpreter::takeText(const Entry& e) {
  std::string text = std::move(*texts_[e.reference]);
  texts_[e.reference].reset();
  while (!texts_.empty() && !texts_.back()) texts_.pop_back();
  return text;
}

/// Leaves so many entries on the stack, and no text that belonged to one of the others.
void Interpreter::dropTo(int count) {
  for (; top_ > count; --top_) {
    const bool hasText =
        top().kind == Kind::Text && static_cast<std::size_t>(top().reference) < texts_.size();
    if (hasText && texts_[top().reference]) takeText(top());  // else a statement has taken it
  }
  if (top_ == 0) texts_.clear();
}

/// Pushes a copy of an entry; a text is copied with it.
void Interpreter::pushCopy(const Entry& e) {
  if (e.kind == Kind::Text)
    pushText(std::string(textOf(e)));
  else
    stack_[top_++] = e;
}

/// Text + text joins them, number * text repeats it; expressions compare texts too. False for anything else.
bool Interpreter::combineTexts(Op op) {
  const Entry x = stack_[top_ - 2], y = stack_[top_ - 1];
  if (y.kind != Kind::Text) return false;
  std::string text;
  if (mode_ == Mode::Evaluation && x.kind == Kind::Text && op >= Op::CMPEQ && op <= Op::CMPGT) {
    const int order = compareTexts(textOf(x), textOf(y));
    takeText(y);
    takeText(x);
    top_ -= 2;
    push(order);
    push(0);
    binary(op);
    return true;
  }
  if (op == Op::ADD && x.kind == Kind::Text) {
    text = takeText(y);
    text.insert(0, takeText(x));
  } else if (op == Op::MUL && isNumber(x)) {
    const double times = std::max(std::trunc(x.value), 0.0);
    if (times * y.value > LARGEST_CAPACITY) end(GeneratorOutOfMemory);
    const std::string once = takeText(y);
    text.reserve(static_cast<std::size_t>(times * y.value));
    for (int k = 0; k < times; ++k) text += once;
  } else {
    return false;
  }
  top_ -= 2;
  pushText(std::move(text));
  return true;
}

/// The names of a member's components.
std::string Interpreter::memberText(int set, std::span<const int> tuple) {
  std::string text;
  for (std::size_t i = 0; i < tuple.size(); ++i) {
    const int primitive = indexSet(ks_, set, static_cast<int>(i));
    if (i > 0) text += "   ";
    text +=
        nameAt(ks_, ks_.sets.primitiveMembers, at(ks_, ks_.sets.firstMemberName, primitive) + tuple[i] - 1);
  }
  return text;
}

void Interpreter::nameMember(int set) {
  build(set);
  const int dimension = dimensionOf(ks_, set);
  std::array<double, SetLoops::MOST_INDICES> values;
  if (!subscripts(set, dimension, values.data())) return;
  const int member = memberAt(ks_, set, {values.data(), static_cast<std::size_t>(dimension)});
  if (member < 1) return defer(SetSubscriptOutOfRange, true, {{set}, {}, {}, {}});
  std::array<int, SetLoops::MOST_INDICES> tuple;
  tupleOfMember(ks_, set, member, tuple);
  top() = newText(memberText(set, {tuple.data(), static_cast<std::size_t>(dimension)}));
}

/// @FORMAT takes the value and its template in either order.
void Interpreter::format() {
  need(stack_[top_ - 2]);
  need(top());
  const Entry first = stack_[top_ - 2], second = stack_[top_ - 1];
  top_ -= 1;
  for (const Entry& e : {first, second}) {
    if (e.kind != Kind::Undetermined) continue;
    top() = e;
    return;
  }
  const bool textFirst = first.kind == Kind::Text, textSecond = second.kind == Kind::Text;
  // The template behind its blanks and '%', up to what isNumberFormat can accept at all.
  const auto templateOf = [&](const Entry& e) {
    std::string text = textOf(e).substr(0, 32);
    text.erase(0, text.find_first_not_of(' '));
    if (text.starts_with('%')) text.erase(0, 1);
    return '%' + text.substr(0, 30);
  };
  std::string text;
  if (textFirst && textSecond) {
    const bool swapped = !isNumberFormat(templateOf(second), false);
    text = formatText(templateOf(swapped ? first : second), textOf(swapped ? second : first));
    if (swapped && !isNumberFormat(templateOf(first), false)) return defer(BadFormatCall, true, {});
  } else if (textFirst != textSecond && isNumber(textFirst ? second : first)) {
    const std::string form = templateOf(textFirst ? first : second);
    if (!isNumberFormat(form, true)) return defer(BadFormatCall, true, {});
    text = formatNumber(form, (textFirst ? second : first).value);
  } else {
    return defer(BadFormatCall, true, {});
  }
  if (textSecond) takeText(second);
  if (textFirst) takeText(first);
  --top_;
  pushText(std::move(text));
}

void Interpreter::textLength() {
  Entry& e = top();
  if (e.kind == Kind::Undetermined) return;
  need(e);
  if (e.kind != Kind::Text && !isNumber(e)) end(BadTextArithmetic);
  const std::size_t length = countLetters(e.kind == Kind::Text ? takeText(e) : numberText(e.value));
  e = {double(length), -1, Kind::Number, true};
}

void Interpreter::lineBreaks() {
  constexpr double most = 256;
  const Entry e = top();
  if (e.kind != Kind::Number) end(NumberExpected);
  --top_;
  pushText(std::string(static_cast<std::size_t>(std::clamp(std::trunc(e.value), 0.0, most)), '\n'));
}

/// @NAME: of a variable or a row.
void Interpreter::nameObject() {
  constexpr int function = 4;  // of those that message 222 names
  const Entry e = top();
  if (e.kind == Kind::Undetermined) return;
  if (e.kind != Kind::Variable && e.kind != Kind::Row)
    return defer(ReferenceExpectedBy, true, {{function}, {}, {}, {}});
  --top_;
  pushText(e.kind == Kind::Variable ? nameOfVariable(ks_, e.reference) : nameOfRow(ks_, e.reference));
}

/// The text that message parts and @WRITE show of an entry.
std::string Interpreter::shown(const Entry& e) {
  if (e.kind == Kind::Undetermined) raise(e);
  if (e.kind == Kind::Missing) return {};
  if (e.kind == Kind::Text) return textOf(e);
  if (!isNumber(e)) end(BadTextArithmetic);
  return numberText(e.value);
}

/// @WRITE, with all that the statement has pushed. An expression returns it to its caller.
void Interpreter::write(int count) {
  const bool shows = mode_ == Mode::Statements && !pendingOutput_;
  if (shows && ks_.executor.skipsInDryRun()) return dropTo(frame_.firstEntry);
  if (!shows) columns = top_ > 0 ? count : 0;
  for (int k = frame_.firstEntry; k < top_; ++k) {
    Entry& e = stack_[k];
    need(e);
    if (shows)
      writePiece(ks_, ks_.io.outputUnit, shown(e));
    else if (e.kind == Kind::Undetermined)
      raise(e);
    else if (e.kind == Kind::Text)
      written.emplace_back(textOf(e));
    else
      written.emplace_back(e.value);
  }
  dropTo(frame_.firstEntry);
  if (shows && integerOption(ks_, opt::OROUTE) >= 1) showOutput();
}

}  // namespace karst
