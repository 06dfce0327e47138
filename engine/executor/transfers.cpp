/*
 * Moves data between the model and text files, host memory, workbooks, databases and R. For input,
 * readData() takes the link's arguments and then the targets from the stack, and calls the reader
 * for that link. For output, writeData() either gathers the listed objects and sends them at once,
 * or leaves a pendingOutput_ that finishOutput() sends later with the pieces collected in written.
 * Both ways of output pass through sendData(), which does nothing in a skipped dry run.
 */
#include <cmath>

#include "engine/datalinks/datalinks.h"
#include "engine/executor/interpreter.h"

// Data links in statements: X, Y = @TEXT('FILE') and @TEXT('FILE') = X, Y.

namespace karst {

/// The arguments of a link function, from its last one on the stack.
Interpreter::LinkArguments Interpreter::linkArguments(Op op, int count) {
  LinkArguments result;
  for (Entry& e : arguments(count)) {
    if (e.kind == Kind::Undetermined) raise(e);
    need(e);
    // @READLN takes a number only behind a text, so one in first place ends in BadReadCall. An
    // omitted argument becomes an empty text, which keeps its place and counts as that first text.
    const bool isNumeric =
        op == Op::POINTER ? isNumber(e) : op == Op::READLN && isNumber(e) && !result.texts.empty();
    if (isNumeric)
      result.numbers.push_back(e.value);
    else if (op == Op::POINTER)
      end(NumberExpected);
    else if (e.kind == Kind::Text)
      result.texts.push_back(takeText(e));
    else if (e.kind == Kind::Missing)
      result.texts.emplace_back();
    else
      end(op == Op::READLN || op == Op::READRM ? BadReadCall : TextExpected);
  }
  return result;
}

/// What @READLN and @READRM read of a file.
TextPart Interpreter::partOf(Op op, const LinkArguments& given) const {
  if (given.texts.size() + given.numbers.size() > 2) end(BadReadCall);
  if (op == Op::READRM) return {TextPart::Record, 0, given.texts.size() > 1 ? given.texts[1] : ""};
  if (op != Op::READLN) return {};
  // Without a number the count is 1. 2.9 gives 2, and 0.5 gives 0, which selects the default part.
  // The clamp turns -7 into -1 and keeps the cast to int in range.
  const double lines = given.numbers.empty() ? 1 : std::trunc(given.numbers[0]);
  if (lines == 0) return {};
  return {TextPart::Lines, static_cast<int>(std::clamp<double>(lines, -1, LARGEST_CAPACITY))};
}

void Interpreter::readData(Op op, int targetCount, int argumentCount) {
  const LinkArguments given = linkArguments(op, argumentCount);
  std::vector<DataTarget> targets;
  for (const Entry& e : arguments(targetCount)) {
    const DataTarget::Kind kind = e.kind == Kind::Variable    ? DataTarget::Variable
                                  : e.kind == Kind::Attribute ? DataTarget::Attribute
                                  : e.kind == Kind::Set       ? DataTarget::Set
                                                              : DataTarget::Skipped;
    // An omitted target stays in the list as Skipped, so that the targets behind it keep their
    // places; other entries that can't take data end the run.
    if (kind == DataTarget::Skipped && e.kind != Kind::Missing)
      end(op != Op::R ? Unsupported : targetCount == 1 ? RCallFailed : BadRSyntax);
    targets.push_back({kind, e.reference});
  }
  HeldSlots held(ks_);
  for (DataTarget& target : targets)
    if (target.kind == DataTarget::Variable) held.add(target.number);
  const Restore line(ks_.message.executingLine, modelLine);
  switch (op) {
    case Op::TEXT:
    case Op::READLN:
    case Op::READRM:
      // A call without arguments passes nullopt, which stays distinct from an empty file name.
      readTextFile(ks_, given.texts.empty() ? std::nullopt : std::optional(given.texts[0]), partOf(op, given),
                   targets, StoreMode::Run);
      break;
    case Op::POINTER:
      readHostMemory(ks_, given.numbers, targets, StoreMode::Run);
      break;
    case Op::OLE:
      readWorkbook(ks_, given.texts, targets, StoreMode::Run);
      break;
    case Op::ODBC:
      readDatabase(ks_, given.texts, targets, StoreMode::Run);
      break;
    case Op::R:  // the values may come from R commands that the dry run has skipped
      if (ks_.executor.skipsInDryRun(ExecutorState::RESULT)) break;
      readR(ks_, given.texts, targets, StoreMode::Run);
      break;
    default:
      unsupported(op);
  }
  refresh();
}

void Interpreter::sendData(Op op, const LinkArguments& given, const OutputValues& values) {
  if (ks_.executor.skipsInDryRun()) return;
  try {
    send(op, given, values);
  } catch (const RunEnd&) {
    // The exception then goes on to the caller, so refresh() only follows a completed transfer.
    tellOfLoss(ks_);
    throw;
  }
  refresh();
}

void Interpreter::send(Op op, const LinkArguments& given, const OutputValues& values) {
  switch (op) {
    case Op::TEXT: {
      // Only the exact text A or a sets the flag; a longer word such as APPEND counts like no
      // mode.
      const std::string mode = given.texts.size() > 1 ? given.texts[1] : "";
      writeTextFile(ks_, given.texts.empty() ? "" : given.texts[0], mode == "A" || mode == "a", values);
      break;
    }
    case Op::POINTER:
      writeHostMemory(ks_, given.numbers, values);
      break;
    case Op::OLE:
      writeWorkbook(ks_, given.texts, values, false);
      break;
    case Op::ODBC:
      writeDatabase(ks_, given.texts, values);
      break;
    case Op::R:
      writeR(ks_, given.texts, values);
      break;
    default:
      unsupported(op);
  }
}

/// Objects follow the operation as pairs. Without any, the @WRITE functions up to the end of the statement
/// give what is sent.
void Interpreter::writeData(const Instruction& i) {
  LinkArguments given = linkArguments(i.op, i.operands[1]);
  const std::span<const int> pairs = i.operands.subspan(3);
  if (pairs.empty()) {
    pendingOutput_ = PendingOutput{i.op, std::move(given)};
    // Pieces left from an earlier output must not get into this one.
    written.clear();
    return;
  }
  const std::vector<int> indices(loops.indices().begin() + frame_.firstIndex, loops.indices().end());
  OutputValues values{.indices = indices};
  for (std::size_t k = 0; k + 1 < pairs.size(); k += 2) {
    // Each pair is an object and its kind, but a negative first number stands for a figure. Texts
    // and tables are numbered from 1, so 3 with ITEM_TEXT takes texts[2].
    if (pairs[k] < 0)
      values.figure = static_cast<SolveFigure>(pairs[k]);
    else if (pairs[k + 1] == ITEM_TEXT)
      values.items.push_back({ITEM_TEXT, 0, outputsOf(ks_).texts[pairs[k] - 1]});
    else if (pairs[k + 1] == ITEM_TABLE)
      values.table = outputsOf(ks_).tables[pairs[k] - 1];
    else
      values.items.push_back({pairs[k + 1], pairs[k]});
  }
  for (const TableItem& item : values.items) {
    const bool isAttribute = item.kind >= ITEM_ATTRIBUTE && item.kind < ITEM_ROW;
    // Sets have to be built before their data is sent. A plain attribute outside all loops asks
    // for its elements; an attribute in any other case needs the set that owns it, and a set item
    // needs the set itself.
    if (isAttribute && item.kind == ITEM_ATTRIBUTE && indices.empty())
      needElements(item.object);
    else if (isAttribute || item.kind == ITEM_SET)
      build(isAttribute ? at(ks_, ks_.sets.attributeOwner, item.object) : item.object);
  }
  if (values.table) build(values.table->set);
  sendData(i.op, given, values);
}

void Interpreter::finishOutput() {
  // Call this only while output is pending. It is taken out and reset before sending, so nothing
  // stays pending if sendData() throws.
  const PendingOutput output = std::move(*pendingOutput_);
  pendingOutput_.reset();
  sendData(output.link, output.arguments, {.pieces = std::move(written), .columns = columns});
  written.clear();
}

}  // namespace karst
