/*
 * Writes lines of model text to the output, raising the line length for a line that is longer, and
 * counts each as a step of progress.
 */
#include "engine/reports/model_text_output.h"

#include <algorithm>

#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

namespace karst {

void writeModelLine(KSTTYPE& ks, std::string_view line, ReportProgress& progress) {
  int& width = integerOption(ks, opt::LINLEN);
  const Restore room(width, std::max(width, static_cast<int>(line.size())));
  writeLine(ks, line);
  progress.step();
}

ModelLines writtenModelLines(KSTTYPE& ks, ReportProgress& progress) {
  // The callback holds references, so `ks` and `progress` must outlive the ModelLines.
  return ModelLines(integerOption(ks, opt::LINLEN),
                    [&](std::string_view line) { writeModelLine(ks, line, progress); });
}

}  // namespace karst
