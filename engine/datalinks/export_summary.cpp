/*
 * Prints the closing report of an export as indented lines between two blank ones: the destination
 * first, then the parts under their number, then the other counts.
 */
#include "engine/datalinks/export_summary.h"

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"

namespace karst {

void writeExportSummary(KSTTYPE& ks, const ExportSummary& summary) {
  if (integerOption(ks, opt::TERSEO) != 0) return;
  // A caption is padded to 23 characters but never cut, so a longer one moves its text to the
  // right.
  const auto line = [&](std::string caption, const std::string& text) {
    caption.resize(std::max<std::size_t>(caption.size(), 23), ' ');
    writeLine(ks, "  " + caption + text);
  };
  const auto count = [&](const std::string& caption, std::size_t number) {
    line(caption, "   " + integerField(static_cast<std::int64_t>(number), 7));
  };
  writeBlank(ks);
  writeLine(ks, "  Export Summary Report");
  writeLine(ks, "  ---------------------");
  for (const auto& [caption, text] : summary.destination) line(caption, text);
  count(summary.partsCaption, summary.parts.size());
  for (const std::string& part : summary.parts) writeLine(ks, "     " + part);
  for (const auto& [caption, number] : summary.counts) count(caption, number);
  writeBlank(ks);
}

}  // namespace karst
