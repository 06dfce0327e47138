/*
 * Resolves the objects that a host names into table items and writes their values, or one figure
 * of the last solve, into ranges of a workbook. Trouble travels as a thrown RunEnd, from the
 * lookup of names as from the later steps, and is caught in one place, which turns it into a
 * message and a status number for the host.
 */
#include "engine/compiler/compiler.h"
#include "engine/datalinks/datalinks.h"
#include "engine/executor/executor.h"
#include "engine/host_view/host_view.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/message_table.h"

namespace karst {

namespace {

/// A host names objects and says by the kind which quantity of them it wants.
TableItem itemOf(KSTTYPE& ks, const ExportedObject& object, int indices) {
  if (object.kind == ITEM_INDEX) {
    // Here the name is itself a number: a place in the host's `indices`, counted from 1, so "0" is
    // refused, and so is "4" when there are three.
    int place = 0, cursor = 0;
    if (!scanInteger(object.name, cursor, place) || place < 1 || place > indices)
      throw RunEnd{RunStatus::Unsupported};
    return {ITEM_INDEX, place};
  }
  if (object.kind < 0 || object.kind > ITEM_SET) throw RunEnd{RunStatus::Unsupported};
  constexpr int quantities = 4;
  int number = 0;
  switch (findSymbol(ks, object.name, number)) {
    case Symbol::Variable:
      // The name decides the class and the kind only the quantity: kind 1 gives ITEM_VARIABLE + 1
      // here but ITEM_ROW + 1 for a row.
      return {ITEM_VARIABLE + object.kind % quantities, number};
    case Symbol::Attribute:
      return {ITEM_ATTRIBUTE + object.kind % quantities, number};
    case Symbol::Row:
      return {ITEM_ROW + object.kind % quantities, number};
    case Symbol::Set:
      return {ITEM_SET, number};
    default:
      throw RunEnd{RunStatus::UnknownObject, {{}, {}, object.name, object.name}};
  }
}

/// The number that hosts see.
int exportStatus(RunStatus status) {
  switch (status) {
    case RunStatus::CannotOpenInclude:
    case RunStatus::CannotOpenFile:
      return 1;
    case RunStatus::UnknownObject:
      return 2;
    case RunStatus::WorkbookNotReady:
      return 6;
    case RunStatus::DualsDisabled:
      return 8;
    case RunStatus::RangeOfSubstitutedRow:
      return 9;
    case RunStatus::WrongRangeCount:
    case RunStatus::BadOleArguments:
      return 11;
    case RunStatus::RangeValuesDisabled:
      return 15;
    case RunStatus::WorkbookLinkFailed:
      return 16;
    case RunStatus::WorkbookRangeTooSmall:
      return 17;
    case RunStatus::RangeNameNotFound:
      return 18;
    case RunStatus::WorkbookRangeDiscontinuous:
      return 19;
    case RunStatus::OutOfSystemMemory:
      return 20;
    default:
      // Unsupported, which itemOf throws for a bad kind or place, also ends up here.
      return 10;
  }
}

}  // namespace

int exportToWorkbook(KSTTYPE& ks, const std::string& workbook, std::span<const ExportedObject> objects,
                     std::optional<SolveFigure> figure, std::span<const std::string> ranges,
                     std::span<const int> indices, bool report) {
  int status = 0;
  try {
    if (figure && *figure < SolveFigure::Bound) throw RunEnd{RunStatus::BadOleArguments};
    std::vector<std::string> arguments{workbook};
    arguments.insert(arguments.end(), ranges.begin(), ranges.end());
    OutputValues values{.figure = figure, .indices = indices};
    // All names are resolved before writeWorkbook is called, so an unknown one ends the export
    // with nothing written.
    for (const ExportedObject& object : objects)
      values.items.push_back(itemOf(ks, object, static_cast<int>(indices.size())));
    if (!figure) arguments = workbookArguments(ks, arguments, values.items, false);
    writeWorkbook(ks, arguments, values, false);
  } catch (const RunEnd& end) {
    setErrorArguments(ks, end.arguments);
    // The message is chosen by the engine's own status, not by the number that the host gets.
    if (report) showMessage(ks, runErrorMessage(static_cast<int>(end.status)));
    status = exportStatus(end.status);
  }
  // Reached after success and after a caught RunEnd alike.
  closeConnections(ks);
  return status;
}

}  // namespace karst
