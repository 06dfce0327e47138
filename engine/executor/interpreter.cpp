#include "engine/executor/interpreter.h"

#include "engine/executor/row_analysis.h"
#include "engine/kernel/number_text.h"

namespace karst {

Interpreter::Interpreter(KSTTYPE& ks, Block<int> code, Mode mode, RowAnalysis* rows)
    : ks_(ks),
      code_(code),
      mode_(mode),
      rows_(rows),
      status_(view(ks, ks.vars.VARSTAT)),
      source_(view(ks, ks.vars.VARSRC)),
      built_(view(ks, ks.sets.IHSMDONE)),
      values_(view(ks, ks.vars.VARVAL)),
      slots_(ks.vars.capacity) {
  refresh();
}

/// Finds the tables again after an operation that may have moved them. Elements of attributes move with the
/// upper end of the slots, and what the stack says of them with them.
void Interpreter::refresh() {
  const View<int> words = view(ks_, code_);
  words_ = {words.data(), static_cast<std::size_t>(words.size())};
  status_ = view(ks_, ks_.vars.VARSTAT);
  source_ = view(ks_, ks_.vars.VARSRC);
  built_ = view(ks_, ks_.sets.IHSMDONE);
  values_ = view(ks_, ks_.vars.VARVAL);
  const int shift = ks_.vars.capacity - slots_;
  if (shift == 0) return;
  slots_ = ks_.vars.capacity;
  for (int k = 0; k < top_; ++k)
    if (stack_[k].kind == Kind::Variable && stack_[k].reference > ks_.vars.scalarCount)
      stack_[k].reference += shift;
}

void Interpreter::run(int first, int last) {
  position = first;
  last_ = std::min(last, static_cast<int>(words_.size()));
  while (position <= last_) {
    if (top_ >= mostEntries) overflow();
    const Instruction i = readInstruction(words_, position);
    at_ = i.position;
    position = i.next();
    step(i);
  }
}

double Interpreter::result() {
  if (top_ == 0) return 0;
  if (top().kind == Kind::Undetermined) raise(top());
  return stack_[0].value;
}

void Interpreter::end(int status, RunErrorArguments arguments) const {
  throw RunEnd{status, std::move(arguments)};
}

void Interpreter::overflow() const {
  end(STACK_OVERFLOW);
}

/// Somebody needs the value of an entry that stands for an error.
void Interpreter::raise(const Entry& e) {
  const DeferredError& error = errors_[e.reference - 1];
  modelLine = error.modelLine;
  end(error.status, error.arguments);
}

/// The top entry has no value; that counts only if somebody needs it.
void Interpreter::defer(int status, bool constant, RunErrorArguments arguments) {
  errors_.push_back({status, constant, modelLine, std::move(arguments)});
  top() = {0, static_cast<int>(errors_.size()), Kind::Undetermined, true};
}

void Interpreter::undefined(bool constant, double violation) {
  defer(UNDEFINED_ARITHMETIC, constant, {{at_, 0, at_, 0}, {violation}, {}, {}});
}

void Interpreter::step(const Instruction& i) {
  switch (i.op) {
    case Op::LINEMARK:
      modelLine = i.operands[0];
      break;
    case Op::PUSHN:
      push(i.number());
      break;
    case Op::PUSHV:
      variable(stack_[top_++], i.operands[0]);
      break;
    case Op::PUSHS:
      element(i.operands[0], i.operands[1]);
      break;
    case Op::PUSHX:
      push(loops.index(i.operands[0]));
      break;
    case Op::PUSHZ:
      if (top_ + i.operands[0] > mostEntries) overflow();
      for (int k = 0; k < i.operands[0]; ++k) push(0);
      break;
    case Op::PUSH_INF:
      push(ks_.run.infinity);
      break;
    case Op::PUSH_ATX:
      push(tuple[i.operands[0] - 1]);
      break;
    case Op::PUSH_STR:
      pushText(std::string(i.text()));
      break;
    case Op::DUPETOS:
      stack_[top_] = stack_[top_ - 1];
      ++top_;
      break;

    case Op::SETUP:
      openLoop(i.operands[0]);
      break;
    case Op::GETNEXT:
      if (!loops.next(ks_)) position = i.target();
      break;
    case Op::GOTO:
      jump(i.target());
      break;
    case Op::IFGOTO:
      jumpUnless(i.target());
      break;
    case Op::POPSET:
      loops.close();
      break;

    case Op::NEGATE:
      if (merge(1)) top().value = -top().value;
      break;
    case Op::ADD:
    case Op::SUB:
    case Op::MUL:
    case Op::CMPEQ:
    case Op::CMPNE:
    case Op::CMPLE:
    case Op::CMPGE:
    case Op::CMPLT:
    case Op::CMPGT:
    case Op::MAX:
    case Op::MIN:
      binary(i.op);
      break;
    case Op::IF:
      choose();
      break;
    case Op::SQR:
      stack_[top_] = stack_[top_ - 1];
      ++top_;
      binary(Op::MUL);
      break;

    case Op::BEGROW:
    case Op::ENDROW:
    case Op::ROWNAME:
    case Op::BEGFOR:
    case Op::ENDFOR:
    case Op::BEGCND:
    case Op::ENDCND:
    case Op::BEGSUBSCR:
    case Op::ENDSUBSCR:
      marker(i);
      break;
    case Op::STOPGEN:
    case Op::BEGINGEN:
    case Op::NOP:
    case Op::NOP_CLOSE:
    case Op::CONVEXROW:
    case Op::QCONVEXROW:
    case Op::CONCAVEROW:
      break;

    case Op::YMD2STM:
    case Op::STM2YR:
    case Op::STM2MON:
    case Op::STM2DAY:
    case Op::STM2HR:
    case Op::STM2MIN:
    case Op::STM2SEC:
    case Op::STM2DWK:
    case Op::STMNOW:
      dates(i.op);
      break;
    case Op::USER:
      userFunction(i.operands[0]);
      break;

    default:
      if (const NumericFunction* f = findByOperation(static_cast<int>(i.op)))
        function(*f, f->argCount < 0 ? i.operands[0] : f->argCount);
      else
        unsupported(i.op);
  }
}

void Interpreter::unsupported(Op op) const {
  WRLINE(ks_, ks_.io.standardOutputUnit,
         " Unsupported function code: " + integerField(static_cast<int>(op), 12));
  end(UNSUPPORTED);
}

}  // namespace karst
