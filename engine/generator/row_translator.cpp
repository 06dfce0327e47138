/*
 * Translates the instructions of one row into postfix code for the solver, unrolling set loops on
 * the way. RowTranslator::run steps through the words, and depth_ decides for each instruction
 * whether it is computed on the stack or emitted into the row. Computed results steer the
 * translation, as subscripts, conditions and loop control, or enter the code as numbers through
 * give. Errors are thrown as messages from any depth, and scalarizeRow turns them into its return
 * value. The slots, statuses and values of the variables must be settled before, as they choose
 * between a number and a variable in the code.
 */
#include <array>
#include <cmath>
#include <string>

#include "engine/compiler/instruction_list.h"
#include "engine/executor/date_functions.h"
#include "engine/executor/executor.h"
#include "engine/executor/set_loops.h"
#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"
#include "numerics/functions.h"
#include "numerics/scalar_codes.h"

namespace karst {
namespace {

constexpr int MOST_ENTRIES = 512;
constexpr int MOST_EXTREMES = 128;  // operands of one MAX or MIN in the code

enum class Kind : char { Number, Unknown, Text };  // Unknown: it depends on a decision variable

struct Entry {
  // For a text this is its length.
  double value;
  Kind kind;
  int text;  // place among the texts
};

/// Walks the instructions of one row. What stands in brackets (subscripts, conditions, loop control) is
/// computed; the rest becomes code for the solver.
class RowTranslator {
 public:
  RowTranslator(KSTTYPE& ks, std::span<const int> frame, ScalarRow& row, bool bySlot)
      : ks_(ks),
        words_(view(ks, ks.code.words).data(), static_cast<std::size_t>(ks.code.words.count)),
        status_(view(ks, ks.vars.variableStatus)),
        values_(view(ks, ks.vars.variableValue)),
        positions_(view(ks, ks.vars.positionOfSlot)),
        row_(row),
        bySlot_(bySlot) {
    if (!loops_.start(frame)) throw msg::ExpressionTooComplex;
  }

  void run(int start);

 private:
  bool computing() const { return depth_ > 0; }
  void emit(ScalarCode code) { row_.code.push_back(static_cast<int>(code)); }
  void emit(ScalarCode code, int operand) {
    emit(code);
    row_.code.push_back(operand);
  }
  void emitNumber(double value) {
    // The code holds only the number's place in row_.numbers, as its words are integers.
    emit(ScalarCode::PUSHNUM, static_cast<int>(row_.numbers.size()));
    row_.numbers.push_back(value);
  }
  void push(double value, Kind kind = Kind::Number, int text = -1) {
    if (top_ == MOST_ENTRIES) throw msg::ExpressionTooComplex;
    stack_[top_++] = {value, kind, text};
  }
  // For values that are known now: they go to the stack inside brackets and into the row's code
  // outside.
  void give(double value) { computing() ? push(value) : emitNumber(value); }
  double popNumber() {
    const Entry& e = stack_[--top_];
    if (e.kind == Kind::Text) throw msg::BadTextArithmetic;
    // A subscript, condition or calculation in brackets can't wait for the solver to find a value.
    if (e.kind == Kind::Unknown) throw msg::GenerationArithmeticError;
    return e.value;
  }

  void variable(int slot);
  void element(int place, int set);
  int member(int set);
  void open(int set);
  void close(int position);
  void countExtreme(int step);
  void emitExtremes(int count);
  void function(const Instruction& i);
  void compute(const NumericFunction& f, int count);
  void add();
  void dates(Op op);
  bool step(const Instruction& i);

  KSTTYPE& ks_;
  const std::span<const int> words_;
  const View<int> status_;
  const View<double> values_;
  const View<int> positions_;
  ScalarRow& row_;
  const bool bySlot_;

  /// Where the code of the last integer variable ends.
  std::size_t integerEnd_ = 0;
  // Of the next instruction. Words are counted from 1.
  int position_ = 0;
  // Number of brackets open around the current instruction; 0 means that code is emitted.
  int depth_ = 0;
  int top_ = 0;
  SetLoops loops_{Data::Known};
  /// Items collected in each loop for MAX (counted up) or MIN (counted down).
  std::array<int, SetLoops::MOST_LOOPS + 1> extremes_;
  std::array<Entry, MOST_ENTRIES> stack_;
  std::vector<std::string> texts_;
};

void RowTranslator::variable(int slot) {
  const bool known = status_[slot] >= VARIABLE_FIXED;
  // An undetermined variable is no error yet: popNumber raises one only if the value is needed, so
  // it may stand in the branch of an IF that isn't chosen.
  if (computing()) return push(known ? values_[slot] : 0, known ? Kind::Number : Kind::Unknown);
  // Every path below emits two words for the variable, so its code will end 2 words from here.
  if (!known && at(ks_, ks_.vars.isInteger, slot) != 0) integerEnd_ = row_.code.size() + 2;
  // By slot, fixed variables stay variables, and only those with a higher status become numbers.
  if (bySlot_ && status_[slot] <= VARIABLE_FIXED) return emit(ScalarCode::PUSHVAR, slot);
  if (known) return emitNumber(values_[slot]);
  // Columns count from 0 after the fixed variables: with 3 fixed ones, position 5 is column 1.
  const int column = positions_[slot] - ks_.vars.fixedCount - 1;
  const Stochastic& stochastic = ks_.stochastic;
  if (stochastic.stageCount < 0) return emit(ScalarCode::PUSHVAR, column);

  // Random variables take the last columns: of 10 with 3 random ones, column 8 becomes random
  // variable 1.
  const int firstRandom = ks_.vars.explicitCount - stochastic.randomCount;
  if (column >= firstRandom) {
    emit(ScalarCode::PUSHRNDV, column - firstRandom);
    row_.random = true;
  } else {
    emit(ScalarCode::PUSHVAR, column);
  }
  int stage = at(ks_, ks_.vars.variableStage, slot);
  // A negative entry stands for a stage too: -1 for stage 0, -3 for stage 2.
  if (stage < 0) stage = -stage - 1;
  // The row belongs to the latest stage among its variables; LARGEST_CAPACITY doesn't count as
  // one.
  if (stage != LARGEST_CAPACITY) row_.stage = std::max(row_.stage, stage);
}

/// The member that the subscripts on top name, which it pops; 0 when there is none.
int RowTranslator::member(int set) {
  const int dimension = dimensionOf(ks_, set);
  std::array<double, SetLoops::MOST_INDICES> subscripts;
  // Takes all subscripts off at once, so that the loop can read them from left to right.
  top_ -= dimension;
  for (int i = 0; i < dimension; ++i) {
    const Entry& e = stack_[top_ + i];
    if (e.kind == Kind::Unknown) throw msg::GenerationArithmeticError;
    subscripts[i] = e.value;
    if (e.kind != Kind::Text) continue;
    // A text names a member of the set at this index position, so it is looked up there and
    // replaced by its number.
    subscripts[i] = memberNamed(ks_, texts_[e.text], indexSet(ks_, set, i));
  }
  return loops_.member(ks_, set, {subscripts.data(), static_cast<std::size_t>(dimension)});
}

void RowTranslator::element(int place, int set) {
  const int found = member(set);
  // An element that the set doesn't have counts as 0 instead of stopping the translation.
  if (found < 1) return give(0);
  variable(elementSlot(ks_, set, place, found));
}

void RowTranslator::open(int set) {
  if (!loops_.open(ks_, set, words_, position_)) throw msg::ExpressionTooComplex;
  extremes_[loops_.depth()] = 0;
}

void RowTranslator::close(int position) {
  // Must be read before the loop closes, since that changes the depth which serves as the index.
  const int extremes = extremes_[loops_.depth()];
  loops_.close();
  // A single item is its own extreme and needs no function.
  if (std::abs(extremes) >= 2) emitExtremes(extremes);
  // A function over several index positions may be compiled as loops inside each other: what an inner one
  // leaves is one item of the next.
  const auto wordAt = [&](int place) { return static_cast<Op>(words_[place - 1]); };
  // A GOTO right after the loop leads back into an outer loop. This loop's result then counts as
  // one item there, with the sign telling MAX from MIN.
  if (wordAt(position + 1) == Op::GOTO) {
    if (extremes != 0) countExtreme(extremes > 0 ? 1 : -1);
    return;
  }
  if (extremes != 0) return;
  constexpr int levelWords = 3;  // GOTO with its distance, POPSET
  while (position > levelWords && wordAt(position - levelWords) == Op::POPSET) position -= levelWords;
  // No item was collected, so the words before the loop's closing GOTO must tell whether it was to
  // find an extreme. NOP_CLOSE may have the number of MAX as its operand, which is why the word
  // before is checked too.
  const bool empty = position > 4 && wordAt(position - 2) == Op::GOTO &&
                     (wordAt(position - 3) == Op::MAX || wordAt(position - 3) == Op::MIN) &&
                     wordAt(position - 4) != Op::NOP_CLOSE;
  if (empty) throw msg::VacuousExtreme;
}

/// Replaces the last items of a loop by the largest (count above 0) or smallest of them.
void RowTranslator::emitExtremes(int count) {
  const bool largest = count > 0;
  count = std::abs(count);
  if (!computing()) return emit(largest ? ScalarCode::MAX : ScalarCode::MIN, count);
  double value = popNumber();
  for (int i = 1; i < count; ++i) {
    const double other = popNumber();
    value = largest ? std::max(value, other) : std::min(value, other);
  }
  push(value);
}

void RowTranslator::countExtreme(int step) {
  if (loops_.depth() == 0) return;
  int& count = extremes_[loops_.depth()];
  count += step;
  // A long list is reduced in portions. The first 128 items become one, which counts as the first
  // of the next portion: 200 items give a MAX of 128 and then one of 73.
  if (std::abs(count) < MOST_EXTREMES) return;
  emitExtremes(count);
  count = step;
}

void RowTranslator::add() {
  if (!computing()) return emit(ScalarCode::PLUS);
  const Entry right = stack_[top_ - 1];
  Entry& left = stack_[top_ - 2];
  // Two texts are joined and two numbers added, but a mixture has no meaning.
  if ((left.kind == Kind::Text) != (right.kind == Kind::Text)) throw msg::BadTextArithmetic;
  if (left.kind != Kind::Text) {
    // The right operand lies on top and comes off first.
    const double b = popNumber(), a = popNumber();
    return push(a + b);
  }
  texts_.push_back(texts_[left.text] + texts_[right.text]);
  left.text = static_cast<int>(texts_.size()) - 1;
  left.value = static_cast<double>(texts_.back().size());
  --top_;
}

void RowTranslator::compute(const NumericFunction& f, int count) {
  std::array<double, MOST_ENTRIES> arguments;
  for (int i = count - 1; i >= 0; --i) arguments[i] = popNumber();
  const NumericResult result = f.value(arguments.data(), count);
  if (!result.ok()) throw msg::GenerationArithmeticError;
  push(result.value);
}

void RowTranslator::function(const Instruction& i) {
  const NumericFunction* f = findByOperation(static_cast<int>(i.op));
  if (f == nullptr) throw msg::FunctionNotInRows;
  const bool counted = f->argCount < 0;
  // A negative argCount means that the instruction tells the number of arguments.
  if (computing()) return compute(*f, counted ? i.operands[0] : f->argCount);
  // Rows share the codes of @PPS and @PHG, which are interpolated between whole numbers. Where only those
  // count, the solver is better off with the slope.
  const bool interpolated = i.op == Op::PPOISCDF || i.op == Op::PHYPGCDF;
  // Both are equal when an integer variable was the last thing emitted. The argument is then whole
  // by itself and needs no INT.
  if (interpolated && integerEnd_ != row_.code.size()) emit(ScalarCode::INT);
  emit(static_cast<ScalarCode>(f->scalarCode));
  if (counted) row_.code.push_back(i.operands[0]);
  if (i.op == Op::POWFN) emit(ScalarCode::MARKER, static_cast<int>(ScalarMarker::PowerFunction));
}

/// Dates are known before the solve, also outside brackets.
void RowTranslator::dates(Op op) {
  std::array<double, 6> arguments;
  for (int k = operationOf(op).takes - 1; k >= 0; --k) {
    // Unknown values are refused here, before popNumber could report them as an arithmetic error.
    if (stack_[top_ - 1].kind != Kind::Number)
      throw op == Op::YMD2STM ? msg::FunctionNotInRows : msg::NumberExpected;
    arguments[k] = popNumber();
  }
  const NumericResult result = dateFunction(ks_, op, arguments.data());
  if (!result.ok()) throw msg::GenerationArithmeticError;
  give(result.value);
}

/// One instruction; false at the row's end.
bool RowTranslator::step(const Instruction& i) {
  // Set before the switch, so that jumps can overwrite it and SETUP and PUSH_INF can look at what
  // follows.
  position_ = i.next();
  switch (i.op) {
    case Op::ENDROW:
      return false;
    case Op::STOPGEN:
    case Op::BEGSUBSCR:
    case Op::BEGCND:
      ++depth_;
      break;
    case Op::BEGINGEN:
    case Op::ENDSUBSCR:
    case Op::ENDCND:
      --depth_;
      break;
    case Op::LINEMARK:
      row_.modelLine = i.operands[0];
      break;
    case Op::NOP_CLOSE:
      if (!computing() && i.operands[0] == static_cast<int>(Op::MAX))
        emit(ScalarCode::MARKER, static_cast<int>(ScalarMarker::Parentheses));
      break;
    case Op::NOP:
    case Op::SUBND:
    case Op::SLBND:
    case Op::WARN:
    case Op::BIN:
    case Op::FREE:
    case Op::IMPORT:
    case Op::BND:
    case Op::ROWNAME:
    case Op::GIN:
    case Op::BEGFOR:
    case Op::ENDFOR:
    case Op::BEGROW:
      break;
    case Op::CONVEXROW:
    case Op::QCONVEXROW:
      row_.convexity = 1;
      break;
    case Op::CONCAVEROW:
      row_.convexity = 2;
      break;

    case Op::PUSHN:
      give(i.number());
      break;
    case Op::PUSHZ:
      if (i.operands[0] != 1) throw msg::FunctionNotInRows;
      give(0);
      break;
    case Op::PUSHX:
      give(loops_.index(i.operands[0]));
      break;
    case Op::PUSHV:
      variable(i.operands[0]);
      break;
    case Op::PUSHS:
      element(i.operands[0], i.operands[1]);
      break;
    case Op::PUSH_STR:
      texts_.emplace_back(i.text());
      push(static_cast<double>(i.text().size()), Kind::Text, static_cast<int>(texts_.size()) - 1);
      break;
    case Op::PUSH_INF:
      // Nothing is pushed for an infinity, so a NEGATE that follows has no operand and is skipped.
      if (static_cast<Op>(words_[position_ - 1]) == Op::NEGATE) ++position_;
      break;
    case Op::PUSHSETN:
      // Stored before the throw, so that the caller can tell which set it was.
      row_.faultySet = i.operands[0];
      throw msg::SetReferenceInRow;
    case Op::DUPETOS: {
      const Entry copy = stack_[top_ - 1];
      push(copy.value, copy.kind, copy.text);
      break;
    }

    case Op::SETUP:
      open(i.operands[0]);
      break;
    case Op::GETNEXT:
      // When the members are used up, the jump leaves the loop; otherwise its body runs again and
      // emits code for the next member.
      if (!loops_.next(ks_)) position_ = i.target();
      break;
    case Op::GOTO:
      position_ = i.target();
      break;
    case Op::IFGOTO:
      if (popNumber() == 0) position_ = i.target();
      break;
    case Op::POPSET:
      close(i.position);
      break;
    case Op::MAX:
      countExtreme(1);
      break;
    case Op::MIN:
      countExtreme(-1);
      break;

    case Op::ADD:
      add();
      break;
    case Op::IF:
      if (!computing()) {
        emit(ScalarCode::IF);
      } else {
        // The last branch lies on top, the condition below both. Copies are needed because the
        // push writes over these places.
        const Entry otherwise = stack_[--top_], then = stack_[--top_];
        const Entry& chosen = popNumber() != 0 ? then : otherwise;
        push(chosen.value, chosen.kind, chosen.text);
      }
      break;
    case Op::USER: {
      const int count = i.operands[0];
      if (!computing()) {
        emit(ScalarCode::USER, count);
        break;
      }
      std::vector<double> arguments(count);
      for (int k = count - 1; k >= 0; --k) arguments[k] = popNumber();
      push(callUserFunction(ks_, arguments));
      break;
    }
    case Op::IN:
    case Op::INDEX: {
      const int set = i.operands[0];
      int found = 0;
      if (set >= 1) {
        found = member(set);
      } else {  // a name alone: the first primitive set that has it
        const Entry name = stack_[--top_];
        if (name.kind != Kind::Text) throw msg::BadTextArithmetic;
        found = memberNamed(ks_, texts_[name.text]);
      }
      // IN gives 1 or 0, INDEX the member's number, with 0 when nothing was found.
      give(i.op == Op::IN ? found > 0 : found);
      break;
    }
    case Op::SIZE:
      // The members can be counted only once the set has been built.
      if (buildSet(ks_, i.operands[0]) != 0) throw msg::OutOfSystemMemory;
      give(memberCount(ks_, i.operands[0]));
      break;
    default:
      isDateFunction(i.op) ? dates(i.op) : function(i);
  }
  return true;
}

void RowTranslator::run(int start) {
  emit(ScalarCode::MARKER, static_cast<int>(ScalarMarker::RowStart));
  position_ = start;
  while (step(readInstruction(words_, position_))) {
  }
  for (; top_ > 0; --top_)  // a text that a choice may give, where only a number will do
    if (stack_[top_ - 1].kind == Kind::Text) throw msg::BadTextArithmetic;
}

}  // namespace

// Returns 0 or the number of the message. After a failure `row` may hold the code that was emitted
// until then, so its content counts only with 0.
int scalarizeRow(KSTTYPE& ks, int start, std::span<const int> frame, ScalarRow& row, bool bySlot) {
  try {
    RowTranslator(ks, frame, row, bySlot).run(start);
    return 0;
  } catch (const msg::Message message) {
    return message;
  } catch (const std::bad_alloc&) {
    return msg::OutOfSystemMemory;
  }
}

}  // namespace karst
