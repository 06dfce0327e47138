/*
 * Counts report lines for the progress box and lets the user stop a long report. step() throws a
 * type private to these functions, and writeStoppable catches it, so the writing code in between
 * needs no stop flag.
 */
#include "engine/reports/report_progress.h"

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"

namespace karst {
namespace {

struct Stopped {};

}  // namespace

void ReportProgress::step() {
  constexpr int linesBetweenQuestions = 100;
  moveProgressBox(++done_);
  if (done_ % linesBetweenQuestions != 0) return;
  const int interrupt = userInterrupts(ks_);
  if (interrupt < 1) return;
  if (ks_.solver.depth > 0) ks_.executor.interrupt = interrupt;  // the model's statements end, too
  throw Stopped{};
}

bool writeStoppable(KSTTYPE& ks, const std::function<void(ReportProgress&)>& write) {
  ReportProgress progress(ks);
  bool whole = true;
  try {
    write(progress);
  } catch (Stopped) {
    whole = false;
    writeBlank(ks);
    writeLine(ks, "<...truncated...>");
    writeBlank(ks);
    showMessage(ks, msg::Interrupted);
  }
  endProgressBox();
  showOutput();
  return whole;
}

}  // namespace karst
