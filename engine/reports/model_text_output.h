#pragma once

#include "engine/reports/report_progress.h"
#include "engine/solver/model_lines.h"

namespace karst {

/// Writes a line of model text whole: a single word may be wider than lines are.
void writeModelLine(KSTTYPE& ks, std::string_view line, ReportProgress& progress);

/// Model text that is written as it comes.
ModelLines writtenModelLines(KSTTYPE& ks, ReportProgress& progress);

}  // namespace karst
