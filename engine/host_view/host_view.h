#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/host_view/object_kinds.h"
#include "engine/kernel/state.h"
#include "engine/reports/object_table.h"
#include "engine/solver/solver.h"

// What a host reads of the engine to show it: elements of a model by name, labels, the view of its objects,
// and single items of the state. Nothing here changes the model or its solution.

namespace karst {

std::string linesForHost(KSTTYPE& ks, int first, int last);  ///< of the model's text, each with CR LF

// --- elements of a row or an attribute, in their order

struct ShownElement {
  int place;  ///< generated row, or slot of a variable
  double value;
};
/// The generated rows of a name with their slack or surplus. `relevant`: leaves out those whose value is
/// smaller than the option CUTOFF.
std::vector<ShownElement> shownRows(KSTTYPE& ks, int rowName, bool relevant);
std::vector<ShownElement> shownVariables(KSTTYPE& ks, int attribute, bool relevant);

// --- labels, each ended by a NUL

std::string memberLabels(KSTTYPE& ks, int set);  ///< of all members; another NUL ends the list
/// The same for a set of arcs: where they begin, then where they end.
std::string arcLabels(KSTTYPE& ks, int set);
std::string secondIndexLabels(KSTTYPE& ks, int set);  ///< members behind the second index position

// --- the model's objects as a tree

struct OutlineEntry {
  ObjectKind kind;
  int level;  ///< below the entry before it, beside it, or back towards the model at 0
  std::string text;
};
/// The objects of the model that the last of these runs generated.
std::span<const OutlineEntry> objectView(const KSTTYPE& ks);
/// SOLVER for a host that shows them: a run that generates the model also renews the view.
bool solveAndOutline(KSTTYPE& ks, SolverOperation operation, std::span<const int> submodels, bool freshClock,
                     const std::string& file, int number);
/// A dry run that generates the model for its outline alone: its statements compute, but they solve, write,
/// draw and ask nothing.
bool lookAtModel(KSTTYPE& ks);

// --- results into a workbook

struct ExportedObject {
  std::string name;
  int kind;  ///< an ItemKind with the wanted Quantity added
};
/// Writes objects, or one figure of the last solve, into named ranges. 0, or the failure's number; `report`:
/// with its message. `indices`: what objects of kind ITEM_INDEX refer to.
int exportToWorkbook(KSTTYPE& ks, const std::string& workbook, std::span<const ExportedObject> objects,
                     std::optional<SolveFigure> figure, std::span<const std::string> ranges,
                     std::span<const int> indices, bool report);

// --- single items of the state, by number

std::optional<int> integerItem(KSTTYPE& ks, int number);  ///< nothing: there is none of this number
std::optional<double> realItem(KSTTYPE& ks, int number);
void setItem(KSTTYPE& ks, int number, int integer, double real);  ///< stores the one that the item takes

}  // namespace karst
