#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/reports/object_lists.h"
#include "engine/reports/reports.h"
#include "engine/reports/value_table.h"

// Tables that a host asks for by the names of its outline.

namespace karst {
namespace {

constexpr int MOST_DIMENSIONS = 16;

/// One table under its name. False after a message.
bool writeNamedTable(KSTTYPE& ks, std::string_view name, int set, int place, int& lines,
                     std::vector<int>& headLines) {
  const TableLayout layout = usualLayout(ks, set, place);
  if (layout.order.size() > MOST_DIMENSIONS) {
    ks.message.number1 = MOST_DIMENSIONS;
    return showMessage(ks, msg::TableDimensionTooLarge), false;
  }
  if (place == 0) {
    writeBlank(ks);
    ++lines;
  }
  writeLine(ks, " " + std::string(name) + ":");
  headLines.push_back(++lines);
  int written = 0;
  const TableStatus status = showTable(ks, layout, written);
  lines += written;
  if (status == TableStatus::Written) return true;
  showMessage(ks, status == TableStatus::TooWide ? msg::ReportTooWide : msg::TableDimensionTooLarge);
  return false;
}

}  // namespace

void ATTRTABLEREPORT(KSTTYPE& ks, std::string_view name, std::vector<int>& headLines) {
  headLines.clear();
  int attribute = 0, lines = 0;
  if (findSymbol(ks, name, attribute) != Symbol::Attribute) return showMessage(ks, msg::InternalFault);
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  const std::string own(nameAt(ks, ks.sets.attributeNames, attribute));
  writeNamedTable(ks, own, set, attribute - at(ks, ks.sets.firstAttribute, set) + 1, lines, headLines);
}

void SETTABLEREPORT(KSTTYPE& ks, std::string_view name, std::vector<int>& headLines) {
  headLines.clear();
  int lines = 0;
  if (!name.starts_with("SETS:")) {
    const int set = setNamed(ks, name);
    if (set == 0) return showMessage(ks, msg::InternalFault);
    writeNamedTable(ks, name, set, 0, lines, headLines);
    return;
  }
  for (int set = 1; set <= ks.sets.setNames.names.count; ++set) {
    const std::string own(nameAt(ks, ks.sets.setNames, set));
    if (!writeNamedTable(ks, own, set, 0, lines, headLines)) return;
  }
}

}  // namespace karst
