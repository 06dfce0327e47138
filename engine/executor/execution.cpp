/*
 * Runs compiled words in an interpreter and turns whatever ends the run into a status. An
 * operation ends it by throwing RunEnd; its arguments go into the message record, so the caller
 * needs only the status to report the error.
 */
#include <new>

#include "engine/executor/interpreter.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

namespace karst {

void setErrorArguments(KSTTYPE& ks, const RunErrorArguments& arguments) {
  MessageArguments& m = ks.message;
  int* const integers[] = {&m.number1, &m.number2, &m.number3, &m.number4};
  double* const reals[] = {&m.real1, &m.real2, &m.real3, &m.real4, &m.real5};
  // Only the arguments that are given are written; the other fields keep their earlier values.
  for (std::size_t k = 0; k < arguments.integers.size(); ++k)
    if (arguments.integers[k]) *integers[k] = *arguments.integers[k];
  for (std::size_t k = 0; k < arguments.reals.size(); ++k)
    if (arguments.reals[k]) *reals[k] = *arguments.reals[k];
  if (!arguments.objectText.empty()) setObjectText(ks, arguments.objectText);
  if (!arguments.sourceText.empty()) setSourceText(ks, arguments.sourceText);
}

int runStatements(KSTTYPE& ks, Block<int> code, int first, int last) {
  // Counts runs nested inside each other; Restore puts the old number back on leaving.
  const Restore running(ks.executor.running, ks.executor.running + 1);
  Interpreter run(ks, code, Interpreter::Mode::Statements);
  RunStatus status = RunStatus::Done;
  try {
    run.run(first, last);
  } catch (const RunEnd& end) {
    status = end.status;
    setErrorArguments(ks, end.arguments);
  } catch (const std::bad_alloc&) {
    status = RunStatus::GeneratorOutOfMemory;
  }
  // Noted after failures too: run lives outside the try block, so its line is still there.
  ks.message.executingLine = run.modelLine;
  if (isStopFromOutside(static_cast<int>(status))) tellOfLoss(ks);  // of what the statements behind it write
  return static_cast<int>(status);
}

int runModelStatements(KSTTYPE& ks, int first, int last) {
  return runStatements(ks, ks.code.words.block, first, last);
}

}  // namespace karst
