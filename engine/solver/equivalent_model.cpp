#include "engine/solver/equivalent_model.h"

#include <algorithm>
#include <new>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

namespace karst {
namespace {

void writeTitle(ModelLines& lines, std::string title, int width) {
  if (title.find_first_not_of(' ') == std::string::npos) return;
  constexpr std::string_view notInTitles = "(),;!";
  std::ranges::replace_if(
      title, [&](char c) { return notInTitles.find(c) != notInTitles.npos; }, ' ');
  // A word may be longer than a line.
  const std::size_t longest = width - 12;
  std::size_t word = 0;
  for (std::size_t i = 0; i < title.size(); ++i) {
    word = title[i] == ' ' ? 0 : word + 1;
    if (word > longest) title.erase(i--, 1);
  }
  lines.putWords("TITLE " + title + ";");
  lines.endLine();
}

void write(KSTTYPE& ks, bool reportPatched, ModelLines& lines) {
  EquivalentNames names;
  LoadedRows rows(ks, [&](int column) { return names.columns[column]; });
  KSBUPDT(2);
  names = readNames(ks, rows.columns(), rows.rows());
  KSBUPDT(3);
  if (ks.io.traceLevel >= 3) rows.traceCode();

  lines.put(" MODEL:");
  lines.endLine();
  writeTitle(lines, names.title, integerOption(ks, opt::LINLEN));
  rows.write(lines, -1, names.objective);
  KSBUPDT(6);
  for (int row = 0; row < rows.rows(); ++row) {
    rows.write(lines, row, names.rows[row]);
    WINDOZ();
  }
  KSBUPDT(11);
  writeDeclarations(ks, names.columns, lines);
  lines.put(" END");
  lines.endLine();
  KSBUPDT(15);

  if (!reportPatched || names.patchedColumns + names.patchedRows == 0) return;
  ks.message.number1 = names.patchedColumns;
  ks.message.number2 = names.patchedRows;
  ERRMSH(ks, msg::NamesPatched);
}

}  // namespace

EquivalentStatus writeEquivalentModel(KSTTYPE& ks, bool reportPatched, ModelLines& lines) {
  struct Progress {
    explicit Progress(KSTTYPE& ks) { KSBPOST(ks, 14, "Generating KARST equivalent ..."); }
    ~Progress() { KSBREMV(); }
  } const progress(ks);
  try {
    write(ks, reportPatched, lines);
    return EquivalentStatus::Done;
  } catch (const LoadedModelFault& fault) {
    ERRMSH(ks, fault.message);
    return fault.message == msg::ModelUnreadable   ? EquivalentStatus::ModelUnreadable
           : fault.message == msg::UnsupportedCode ? EquivalentStatus::UnsupportedCode
                                                   : EquivalentStatus::LibraryFailed;
  } catch (const std::bad_alloc&) {
    ERRMSH(ks, msg::OutOfSystemMemory);
    return EquivalentStatus::NoSystemMemory;
  }
}

}  // namespace karst
