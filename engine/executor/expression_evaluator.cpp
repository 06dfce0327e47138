/*
 * Runs a stretch of instruction words in evaluation mode and reports the outcome as a record: a
 * RunEnd or exhausted memory becomes a status instead of leaving the function. A row is evaluated
 * the same way, from its first code word and with its frame as the indices.
 */
#include <climits>
#include <new>

#include "engine/executor/interpreter.h"

namespace karst {

Evaluation evaluateExpression(KSTTYPE& ks, Block<int> code, int first, int last, std::span<const int> indices,
                              std::span<const int> tuple, bool stopAtRow) {
  Interpreter run(ks, code, Interpreter::Mode::Evaluation);
  run.tuple = tuple;
  run.stopAtRow = stopAtRow;
  Evaluation result;
  try {
    if (!run.loops.start(indices)) throw RunEnd{RunStatus::ExpressionTooComplex, {}};
    run.run(first, last);
    result.value = run.result();
  } catch (const RunEnd& end) {
    result.status = static_cast<int>(end.status);
    if (end.status == RunStatus::UndefinedArithmetic) result.value = end.arguments.reals[0].value_or(0);
    setErrorArguments(ks, end.arguments);
  } catch (const std::bad_alloc&) {
    result.status = static_cast<int>(RunStatus::GeneratorOutOfMemory);
  }
  // Filled in after a failed run, too, so the caller still learns how far it got.
  result.decision = run.decision;
  result.stop = run.position;
  result.written = std::move(run.written);
  result.columns = run.columns;
  ks.message.executingLine = run.modelLine;
  return result;
}

Evaluation evaluateRow(KSTTYPE& ks, int row) {
  // The run cuts INT_MAX down to the number of words.
  return evaluateExpression(ks, ks.code.words.block, at(ks, ks.rows.firstCodeWord, row), INT_MAX,
                            rowFrame(ks, row));
}

}  // namespace karst
