/*
 * Turns the model loaded in the solver library into model text: title, objective, rows, cones,
 * column declarations and the closing END, in this order, put one after another into the caller's
 * ModelLines. writeEquivalentModel shows the progress box around this work and turns a fault into
 * a message and a status. If the caller gives no title, the one read with the names is used, and
 * patched names are reported at the end.
 */
#include "engine/solver/equivalent_model.h"

#include <algorithm>
#include <new>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"

namespace karst {
namespace {

/// A title stands on one line, whatever its length.
void writeTitle(ModelLines& lines, std::string title) {
  if (title.find_first_not_of(' ') == std::string::npos) return;
  // A title with both kinds of quotes couldn't be enclosed in either. Its double quotes become
  // apostrophes, so a"b'c turns into a'b'c and fits between double ones.
  if (title.find('\'') != title.npos)
    std::ranges::replace(title, '"', '\'');  // one of them is left to quote it
  lines.put(" TITLE " + titleInModelText(title) + ";");
}

void write(KSTTYPE& ks, ModelLines& lines, const std::optional<std::string>& title) {
  EquivalentNames names;
  // The names are still empty here, since reading them takes the dimensions from rows. The
  // function refers to the variable itself and finds them once readNames has filled it, which must
  // be before the first row is written.
  LoadedRows rows(ks, [&](int column) { return names.columns[column]; });
  moveProgressBox(2);
  names = readNames(ks, rows.columns(), rows.rows());
  moveProgressBox(3);
  if (ks.io.traceLevel >= 3) rows.traceCode();

  lines.put(" MODEL:");
  lines.endLine();
  std::string imported = names.title;
  // In a title these characters could be taken for the text's own punctuation, so A;B becomes A B.
  // A title given by the caller isn't changed here.
  constexpr std::string_view notInTitles = "(),;!";
  std::ranges::replace_if(
      imported, [&](char c) { return notInTitles.find(c) != notInTitles.npos; }, ' ');
  writeTitle(lines, title.value_or(imported));
  lines.endLine();
  // Row -1 stands for the objective. With a title given, an objective row of the generated model
  // is enough to have it written, even if the library reports none.
  if ((title && ks.rows.objectiveRow != 0) || rows.hasObjective()) rows.write(lines, -1, names.objective);
  moveProgressBox(6);
  for (int row = 0; row < rows.rows(); ++row) {
    rows.write(lines, row, names.rows[row]);
    // Lets the host have its turn after each row, as a large model takes a while.
    runHostEvents(ks);
  }
  for (std::size_t cone = 0; cone < names.cones.size(); ++cone)
    rows.writeCone(lines, static_cast<int>(cone), names.cones[cone]);
  moveProgressBox(11);
  ColumnDeclarations declarations(ks, names, lines);
  declarations.writeTypes();
  moveProgressBox(12);
  declarations.writeBounds();
  moveProgressBox(13);
  declarations.writeSemicontinuous();
  moveProgressBox(14);
  declarations.writeSets();
  declarations.writeDifferent();
  lines.put(" END");
  lines.endLine();
  moveProgressBox(15);

  // One test serves both counts, since their sum is 0 only when no name was patched.
  if (title || names.patchedColumns + names.patchedRows == 0) return;
  ks.message.number1 = names.patchedColumns;
  ks.message.number2 = names.patchedRows;
  showMessage(ks, msg::NamesPatched);
}

}  // namespace

EquivalentStatus writeEquivalentModel(KSTTYPE& ks, ModelLines& lines,
                                      const std::optional<std::string>& title) {
  // Stands outside the try block, so the box is closed on every way out, after a handler has shown
  // its message.
  struct Progress {
    explicit Progress(KSTTYPE& ks) { startProgressBox(ks, 14, "Generating KARST equivalent ..."); }
    ~Progress() { endProgressBox(); }
  } const progress(ks);
  try {
    write(ks, lines, title);
    return EquivalentStatus::Done;
  } catch (const LoadedModelFault& fault) {
    showMessage(ks, fault.message);
    // A fault other than these two counts as a failure of the library.
    return fault.message == msg::ModelUnreadable   ? EquivalentStatus::ModelUnreadable
           : fault.message == msg::UnsupportedCode ? EquivalentStatus::UnsupportedCode
                                                   : EquivalentStatus::LibraryFailed;
  } catch (const std::bad_alloc&) {
    showMessage(ks, msg::OutOfSystemMemory);
    return EquivalentStatus::NoSystemMemory;
  }
}

}  // namespace karst
