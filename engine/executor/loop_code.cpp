/*
 * Turns the stack code of a set loop into a list of register steps and runs them. The Translator
 * walks once through the instructions, keeping a stack of addresses instead of values, and gives
 * up with null at whatever it does not cover. run then goes from step to step until a Leave step,
 * an unusable value or an interrupt, and returns the Place, noted when the step was made, from
 * which the stack code can go on. Steps hold addresses of registers, constants and variable
 * values, so none of these may move between translation and the end of the run.
 */
#include "engine/executor/loop_code.h"

#include <cmath>
#include <utility>

#include "engine/executor/interpreter.h"
#include "engine/kernel/set_store.h"

namespace karst {

// Steps up to Fetch produce a value and share the end of run, which tests and stores it; those
// from Locate on choose the next step themselves.
enum class LoopCode::Do : unsigned char {
  Add,
  Subtract,
  Multiply,
  Equal,  // comparisons in the order of their operations
  NotEqual,
  LessEqual,
  GreaterEqual,
  Less,
  Greater,
  Largest,
  Smallest,
  Negate,
  Copy,
  Read,  // a variable that had no value when the code was made
  Function,
  Choose,
  Fetch,          // the value of an element
  Locate,         // the element to which the statement assigns
  AssignLocated,  // a value to it
  Assign,         // a value to a variable
  OpenLoop,
  NextMember,
  CloseLoop,
  Jump,
  // Jumps when its operand is 0.
  Unless,
  Leave
};

namespace {

// Sizes the operand array in run. It must stay below 32, as a Function step keeps the count in
// five bits.
constexpr std::size_t MOST_OPERANDS = 16;

}  // namespace

/// Translates the loop's stack code to register code: in place of the evaluation stack it keeps in which
/// register each entry's value will be. Only at jumps must an entry be in the register of its own stack
/// position.
class LoopCode::Translator {
 public:
  // Loops already open are entered first, so that loop numbers here equal those in SetLoops at run
  // time. values_ is moved back by one because slots count from 1. Inside an expression, the value
  // begun before the loop is the one outside entry and lives in register 0.
  Translator(KSTTYPE& ks, const Source& source, const SetLoops& loops)
      : ks_(ks), source_(source), values_(view(ks, ks.vars.variableValue).data() - 1) {
    for (const SetLoops::Loop& loop : loops.loops()) openLoop(loop.set);
    if (source.insideExpression) stack_.push_back({registerAt(0)});
    outside_ = stack_.size();
    code_->firstIndex_ = source.firstIndex;
  }

  std::unique_ptr<LoopCode> run() {
    std::vector<int> stepAt(source_.last - source_.first + 2);
    for (const Instruction& i : Instructions(source_.words, source_.first, source_.last)) {
      stepAt[i.position - source_.first] = static_cast<int>(code_->steps_.size());
      // With none of the loop's own entries on the stack, nothing is half computed here. Steps
      // made until the next such point share this place, so leaving from one of them repeats the
      // unfinished part from its start.
      if (stack_.size() == outside_) takeOver_ = {i.position, line_, static_cast<int>(loops_.size())};
      if (!translate(i) || stack_.size() < outside_) return nullptr;
    }
    // Targets may lie ahead, so they are replaced once all instructions have their steps. A target
    // outside the range gets a Leave step of its own; that step is made before steps_ is indexed
    // again, as adding to it can move its contents.
    for (const int jump : jumps_) {
      const int target = code_->steps_[jump].target;
      const bool leaves = target < source_.first || target > source_.last;
      const int step = leaves ? leaveTo(target) : stepAt[target - source_.first];
      code_->steps_[jump].target = step;
    }
    return std::move(code_);
  }

 private:
  // Tells where an entry's value will be found. The slot and the step let assign recognise what it
  // can assign to.
  struct Operand {
    const double* value;
    int variable = 0;  ///< its slot
    int step = -1;     ///< that makes it
  };
  struct Loop {
    int set, firstIndex, dimension;
  };

  bool translate(const Instruction& i);
  bool compute(const Instruction& i);
  bool assign();
  bool element(int place, int set);
  bool argument(int number);

  // Steps keep the returned address, so adding registers must leave the earlier ones where they
  // are.
  double* registerAt(std::size_t place) {
    while (code_->registers_.size() <= place) code_->registers_.push_back(0);
    return &code_->registers_[place];
  }
  const double* constant(double value) { return &code_->constants_.emplace_back(value); }
  int emit(const Step& step) {
    code_->steps_.push_back(step);
    code_->places_.push_back(takeOver_);
    return static_cast<int>(code_->steps_.size()) - 1;
  }
  void emitJump(Do what, int target, const double* a = nullptr) {
    jumps_.push_back(emit({.what = what, .target = target, .a = a}));
  }
  int leaveTo(int position) {
    takeOver_ = {position, line_, takeOver_.loops};
    return emit({Do::Leave});
  }
  /// Replaces the last `count` operands by the result of a step.
  void emitResult(Step step, int count) {
    // The result takes the place of the lowest operand: with five entries and two operands, four
    // remain and register 3 is written. An operand may lie in that same register, as run stores
    // only after computing.
    stack_.resize(stack_.size() - count + 1);
    step.result = registerAt(stack_.size() - 1);
    stack_.back() = {step.result, 0, emit(step)};
  }
  /// Puts an entry into the register of its place.
  void copyToRegister(std::size_t place) {
    double* const own = registerAt(place);
    if (stack_[place].value == own) return;
    emit({.what = Do::Copy, .a = stack_[place].value, .result = own});
    stack_[place].value = own;
  }
  int listOperands(int count) {
    for (std::size_t k = stack_.size() - count; k < stack_.size(); ++k)
      code_->lists_.push_back(stack_[k].value);
    return static_cast<int>(code_->lists_.size()) - count;
  }
  void openLoop(int set) {
    // Indices of nested loops lie one after another: an outermost loop of dimension 2 takes 0 and
    // 1, and the next begins at 2.
    const int first = loops_.empty() ? 0 : loops_.back().firstIndex + loops_.back().dimension;
    loops_.push_back({set, first, dimensionOf(ks_, set)});
  }
  bool isBuilt(int set) const { return at(ks_, ks_.sets.membersFinal, set) >= 1; }

  KSTTYPE& ks_;
  const Source& source_;
  const double* const values_;
  std::unique_ptr<LoopCode> code_ = std::make_unique<LoopCode>();
  std::vector<Operand> stack_;
  std::size_t outside_;  ///< entries that belong to what stands around the loop
  std::vector<Loop> loops_;
  std::vector<int> jumps_;  ///< steps whose targets are positions still
  Place takeOver_{};
  int line_ = 0;
  bool assigned_ = false;
};

bool LoopCode::Translator::translate(const Instruction& i) {
  switch (i.op) {
    case Op::LINEMARK:
      line_ = i.operands[0];
      return true;
    case Op::BEGFOR:
    case Op::ENDFOR:
    case Op::BEGCND:
    case Op::ENDCND:
    case Op::BEGROW:
    case Op::BEGSUBSCR:
    case Op::ENDSUBSCR:
    case Op::STOPGEN:
    case Op::BEGINGEN:
    case Op::NOP:
    case Op::NOP_CLOSE:
      return true;
    case Op::ENDROW:
      // A row that assigned nothing ends the translation. The exchange clears the flag for the
      // next row.
      return std::exchange(assigned_, false);

    case Op::PUSHN:
      stack_.push_back({constant(i.number())});
      return true;
    case Op::PUSHV: {
      // A variable that has a value now is read straight from its slot, without a step or a test.
      // An open one above the first entry gets a Read step, which tests it in each pass.
      const double* const value = values_ + i.operands[0];
      stack_.push_back({value, i.operands[0]});
      // The first one may be there to receive a value.
      if (stack_.size() > 1 && isOpenValue(ks_, *value)) emitResult({.what = Do::Read, .a = value}, 1);
      return true;
    }
    case Op::PUSHX:
      stack_.push_back({&code_->indices_[source_.firstIndex + i.operands[0] - 1]});
      return true;
    case Op::PUSHZ:
      for (int k = 0; k < i.operands[0]; ++k) stack_.push_back({constant(0)});
      return true;
    case Op::PUSH_INF:
      stack_.push_back({constant(ks_.run.infinity)});
      return true;
    case Op::PUSHS:
      return element(i.operands[0], i.operands[1]);
    case Op::PUSHDUMMYVAR:
      return argument(i.operands[0]);
    case Op::DUPETOS:
      copyToRegister(stack_.size() - 1);
      stack_.push_back({stack_.back().value});
      return true;

    case Op::SETUP:
      if (!isBuilt(i.operands[0])) return false;
      // The loop's head is reached both from above and by the jump back, and both ways must find
      // an entry at the same address. A zero pushed before the loop is a constant, but the sum a
      // pass makes of it lies in a register.
      for (std::size_t k = outside_; k < stack_.size(); ++k) copyToRegister(k);
      code_->innerLoops_.push_back({i.operands[0], i.next()});
      emit({.what = Do::OpenLoop, .target = static_cast<int>(code_->innerLoops_.size()) - 1});
      openLoop(i.operands[0]);
      return true;
    case Op::GETNEXT:
      emitJump(Do::NextMember, i.target());
      return true;
    case Op::POPSET:
      emit({Do::CloseLoop});
      loops_.pop_back();
      return true;
    case Op::GOTO:
      emitJump(Do::Jump, i.target());
      return true;
    case Op::IFGOTO:
      emitJump(Do::Unless, i.target(), stack_.back().value);
      stack_.pop_back();
      return true;
    case Op::SUB:
      // An equation is compiled as left side minus right side. When this SUB ends it and just the
      // two sides are on the stack, the subtraction becomes an assignment.
      if (stack_.size() == 2 && outside_ == 0 &&
          Interpreter::endsEquation(source_.words, i.next(), source_.last))
        return assign();
      [[fallthrough]];
    default:
      return compute(i);
  }
}

bool LoopCode::Translator::compute(const Instruction& i) {
  const auto binary = [&](Do what) {
    const double* const a = stack_[stack_.size() - 2].value;
    emitResult({.what = what, .a = a, .b = stack_.back().value}, 2);
    return true;
  };
  switch (i.op) {
    case Op::ADD:
      return binary(Do::Add);
    case Op::SUB:
      return binary(Do::Subtract);
    case Op::MUL:
      return binary(Do::Multiply);
    case Op::SQR:
      emitResult({.what = Do::Multiply, .a = stack_.back().value, .b = stack_.back().value}, 1);
      return true;
    case Op::CMPEQ:
    case Op::CMPNE:
    case Op::CMPLE:
    case Op::CMPGE:
    case Op::CMPLT:
    case Op::CMPGT:
      // Holds only while Op lists its comparisons in the order of Do and without gaps.
      return binary(static_cast<Do>(static_cast<int>(Do::Equal) + static_cast<int>(i.op) -
                                    static_cast<int>(Op::CMPEQ)));
    case Op::MAX:
      return binary(Do::Largest);
    case Op::MIN:
      return binary(Do::Smallest);
    case Op::NEGATE:
      emitResult({.what = Do::Negate, .a = stack_.back().value}, 1);
      return true;
    case Op::IF:
      emitResult({.what = Do::Choose, .target = listOperands(3)}, 3);
      return true;
    default:
      break;
  }
  const NumericFunction* const f = findByOperation(static_cast<int>(i.op));
  if (f == nullptr || f->declared != nullptr) return false;
  // A negative argCount means that the instruction brings the count.
  const int count = f->argCount < 0 ? i.operands[0] : f->argCount;
  if (count > static_cast<int>(MOST_OPERANDS)) return false;
  // Without operands the value is taken once, now, as a constant. Otherwise list offset and count
  // share one number: offset 7 with 3 operands gives 7 * 32 + 3 = 227, from which run gets 227 &
  // 31 = 3 and 227 >> 5 = 7.
  if (count == 0)
    stack_.push_back({constant(f->value(nullptr, 0).value)});
  else
    emitResult({.what = Do::Function, .target = listOperands(count) << 5 | count, .function = f}, count);
  return true;
}

bool LoopCode::Translator::assign() {
  const Operand target = stack_[0];
  const double* const value = stack_[1].value;
  if (target.variable > 0) {
    emit({.what = Do::Assign, .target = target.variable, .a = value});
  } else {
    if (target.step < 0 || code_->steps_[target.step].what != Do::Fetch) return false;
    // The target need not have a value yet, and Fetch would leave on an open one, so its step is
    // changed to find just the slot.
    code_->steps_[target.step].what = Do::Locate;
    emit({.what = Do::AssignLocated, .a = value});
  }
  stack_.clear();
  return assigned_ = true;
}

bool LoopCode::Translator::element(int place, int set) {
  if (!isBuilt(set)) return false;
  const int dimension = dimensionOf(ks_, set);
  const int operands = listOperands(dimension);
  // The subscripts must be the loop's own indices, compared by address, and the set must be the
  // loop's; then the loop already knows the member. In a loop over S(I), X(I) qualifies, while
  // X(I+1) has a register as subscript and needs a lookup.
  const auto runsOver = [&](const Loop& loop) {
    for (int k = 0; k < dimension; ++k)
      if (code_->lists_[operands + k] != &code_->indices_[loop.firstIndex + k]) return false;
    return loop.set == set;
  };
  int loop = static_cast<int>(loops_.size()) - 1;
  while (loop >= 0 && !runsOver(loops_[loop])) --loop;
  // Slots then follow from arithmetic, with the attributes of a member next to each other. With
  // the set's first slot 100, place 2 and 3 attributes, member 4 is at 101 + 3 * 3 = 110. Width 0
  // sends slotOf to elementSlot instead.
  const bool sideBySide = at(ks_, ks_.sets.addedCount, set) == 0;
  code_->elements_.push_back({set, place, loop, operands, at(ks_, ks_.sets.firstElementSlot, set) + place - 1,
                              sideBySide ? attributeCount(ks_, set) : 0});
  emitResult({.what = Do::Fetch, .target = static_cast<int>(code_->elements_.size()) - 1}, dimension);
  return true;
}

bool LoopCode::Translator::argument(int number) {
  const Entry& e = source_.arguments[number - 1];
  if (e.kind == Kind::Variable)
    stack_.push_back({values_ + e.reference, e.reference});
  else if (e.kind == Kind::Number)
    stack_.push_back({constant(e.value)});
  else
    return false;
  return true;
}

std::unique_ptr<LoopCode> LoopCode::translate(KSTTYPE& ks, const Source& source, const SetLoops& loops) {
  if (ks.stochastic.stageCount >= 0) return nullptr;  // an assignment then says more of a variable
  return Translator(ks, source, loops).run();
}

/// The variable slot of an element, 0 = there is none.
int LoopCode::slotOf(KSTTYPE& ks, const SetLoops& loops, const Element& e) const {
  int member;
  if (e.loop >= 0) {
    member = loops.loops()[e.loop].member;
  } else {
    std::array<double, MAX_DIMENSION> subscripts;
    const std::size_t dimension = dimensionOf(ks, e.set);
    for (std::size_t k = 0; k < dimension; ++k) subscripts[k] = *lists_[e.operands + k];
    member = memberAt(ks, e.set, {subscripts.data(), dimension});
    // No such member: Fetch and Locate leave on 0.
    if (member < 1) return 0;
  }
  return e.width > 0 ? e.firstSlot + (member - 1) * e.width : elementSlot(ks, e.set, e.place, member);
}

LoopCode::Place LoopCode::run(KSTTYPE& ks, std::span<const int> words, SetLoops& loops, double& total) {
  double* const values = view(ks, ks.vars.variableValue).data() - 1;
  int* const status = view(ks, ks.vars.variableStatus).data() - 1;
  int* const source = view(ks, ks.vars.fixingStep).data() - 1;
  const auto assign = [&](int slot, double value) {
    values[slot] = value;
    status[slot] = VARIABLE_GIVEN;
    source[slot] = 0;
  };
  std::ranges::copy(loops.indices(), indices_.begin());
  // Register 0 carries total in and out for a loop inside an expression. For another loop it is a
  // working register, and total comes back with whatever it held.
  if (!registers_.empty()) registers_[0] = total;

  constexpr int passesBetweenPolls = 100000;
  int passes = 0, located = 0;
  // Jumps and member steps are counted together, and each 100000th polls the host. This comes
  // before the step acts, so on leaving, the jump or the move to the next member is still to be
  // made.
  const auto mayGoOn = [&] {
    if (++passes < passesBetweenPolls) return true;
    passes = 0;
    return pollHost(ks) == 0;
  };
  const Step* s = steps_.data();
  // Loops opened after the place are closed again, as the repeated part opens them itself.
  const auto leave = [&] {
    if (!registers_.empty()) total = registers_[0];
    const Place place = places_[s - steps_.data()];
    while (loops.depth() > place.loops) loops.close();
    return place;
  };
  for (;;) {
    double value = 0;
    switch (s->what) {
      case Do::Add:
        value = *s->a + *s->b;
        break;
      case Do::Subtract:
        value = *s->a - *s->b;
        break;
      case Do::Multiply:
        value = *s->a * *s->b;
        break;
      case Do::Equal:
        value = *s->a == *s->b;
        break;
      case Do::NotEqual:
        value = *s->a != *s->b;
        break;
      case Do::LessEqual:
        value = *s->a <= *s->b;
        break;
      case Do::GreaterEqual:
        value = *s->a >= *s->b;
        break;
      case Do::Less:
        value = *s->a < *s->b;
        break;
      case Do::Greater:
        value = *s->a > *s->b;
        break;
      case Do::Largest:
        value = std::max(*s->a, *s->b);
        break;
      case Do::Smallest:
        value = std::min(*s->a, *s->b);
        break;
      case Do::Negate:
        value = -*s->a;
        break;
      case Do::Copy:
        value = *s->a;
        break;
      case Do::Read:
        value = *s->a;
        if (isOpenValue(ks, value)) return leave();
        break;
      case Do::Choose: {
        const double* const* const operands = &lists_[s->target];
        value = *operands[0] != 0 ? *operands[1] : *operands[2];
        break;
      }
      case Do::Function: {
        std::array<double, MOST_OPERANDS> operands;
        const int count = s->target & 31;
        for (int k = 0; k < count; ++k) operands[k] = *lists_[(s->target >> 5) + k];
        const NumericResult result = s->function->value(operands.data(), count);
        if (!result.ok()) return leave();
        value = result.value;
        break;
      }
      case Do::Fetch: {
        const int slot = slotOf(ks, loops, elements_[s->target]);
        if (slot == 0) return leave();
        value = values[slot];
        if (isOpenValue(ks, value)) return leave();
        break;
      }
      case Do::Locate:
        located = slotOf(ks, loops, elements_[s->target]);
        if (located == 0) return leave();
        ++s;
        continue;
      case Do::AssignLocated:
        assign(located, *s->a);
        ++s;
        continue;
      case Do::Assign:
        assign(s->target, *s->a);
        ++s;
        continue;

      case Do::Unless:
        s = *s->a != 0 ? s + 1 : &steps_[s->target];
        continue;
      case Do::Jump:
        if (!mayGoOn()) return leave();
        s = &steps_[s->target];
        continue;

      case Do::OpenLoop: {
        const InnerLoop& inner = innerLoops_[s->target];
        if (!loops.open(ks, inner.set, words, inner.getNext, firstIndex_)) return leave();
        ++s;
        continue;
      }
      case Do::NextMember: {
        if (!mayGoOn()) return leave();
        if (!loops.next(ks)) {
          s = &steps_[s->target];
          continue;
        }
        // Outer loops have kept their indices, so the innermost loop's, at the end, are enough: of
        // 5 with dimension 2, places 3 and 4.
        const std::span<const int> all = loops.indices();
        for (std::size_t k = all.size() - loops.loops().back().dimension; k < all.size(); ++k)
          indices_[k] = all[k];
        ++s;
        continue;
      }
      case Do::CloseLoop:
        loops.close();
        ++s;
        continue;
      case Do::Leave:
        return leave();
    }
    // An infinite or NaN value is not stored, so register 0 still holds the total that belongs to
    // the place.
    if (!std::isfinite(value)) return leave();
    *s->result = value;
    ++s;
  }
}

}  // namespace karst
