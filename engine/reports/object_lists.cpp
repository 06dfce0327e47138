#include "engine/reports/object_lists.h"

#include <algorithm>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"
#include "engine/solver/loaded_matrix.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

constexpr char LINEAR = 'L', NONLINEAR = 'N',
               FIXED = 'F';  // classes; fixed ones aren't in the solver's model

/// Starts a list with empty columns under these heads; those in `texts` hold texts.
ObjectList startList(std::initializer_list<std::string_view> heads, std::size_t columns, std::size_t rows,
                     std::initializer_list<std::size_t> texts) {
  ObjectList list;
  list.table.rows = static_cast<int>(rows);
  list.table.columns.resize(columns);
  for (std::size_t c = 0; c < columns; ++c) {
    list.heads.push_back({std::string(heads.begin()[c])});
    TableColumn& column = list.table.columns[c];
    column.isText = std::ranges::find(texts, c) != texts.end();
    column.isText ? column.texts.reserve(rows) : column.numbers.reserve(rows);
  }
  return list;
}

char classOfVariable(KSTTYPE& ks, int slot) {
  if (at(ks, ks.vars.variableStatus, slot) >= VARIABLE_FIXED) return FIXED;
  const LoadedMatrix* const matrix = ks.objects->matrix.get();
  if (matrix == nullptr || ks.vars.positionOfSlot.handle == 0) return LINEAR;
  const int column = at(ks, ks.vars.positionOfSlot, slot) - ks.vars.fixedCount - 1;
  // Random variables are behind the columns of the solver library.
  const bool loaded = column >= 0 && column < std::min(ks.vars.explicitCount, matrix->columns);
  return loaded && !matrix->nonlinearRowsOf(column).empty() ? NONLINEAR : LINEAR;
}

char classOfRow(KSTTYPE& ks, int row) {
  const LoadedMatrix* const matrix = ks.objects->matrix.get();
  const int position = at(ks, ks.rows.positionOfRow, row) - ks.vars.fixedCount;
  if (matrix == nullptr || position < 1) return FIXED;
  const int place =
      row == ks.rows.objectiveRow ? 0 : position - (ks.rows.objectiveRow != 0) + ks.generated.dummyRow;
  return matrix->isNonlinear[place] != 0 ? NONLINEAR : LINEAR;
}

std::string_view typeOfRow(Relation relation) {
  switch (relation) {
    case Relation::Minimize:
      return "MIN";
    case Relation::Maximize:
      return "MAX";
    case Relation::LessEqual:
      return "<";
    case Relation::GreaterEqual:
      return ">";
    case Relation::Equal:
      return "=";
    default:
      return "";
  }
}

}  // namespace

ObjectList listMembers(KSTTYPE& ks, int set, bool values) {
  const int first = at(ks, ks.sets.firstAttribute, set), end = at(ks, ks.sets.firstAttribute, set + 1);
  std::vector<TableItem> items = {{ITEM_SET, set}};
  for (int attribute = first; values && attribute < end; ++attribute) {
    // Nothing but starting points, before the first solve, would look like an answer.
    const std::vector<int> slots = elementsOfAttribute(ks, attribute);
    const auto isMissing = [&](int slot) { return isValueMissing(ks, slot); };
    const bool isUnsolved = ks.model.solutionStatus == NB_STATUS_UNKNOWN && !slots.empty();
    if (!isUnsolved || !std::ranges::all_of(slots, isMissing)) items.push_back({ITEM_ATTRIBUTE, attribute});
  }
  ObjectList list;
  for (const TableItem& item : items)
    list.heads.push_back({nameOfItem(ks, item), item.kind == ITEM_SET ? dimensionOf(ks, set) : 1});
  list.table = tableOf(ks, items);
  return list;
}

ObjectList listVariables(KSTTYPE& ks, std::span<const int> slots, bool details) {
  ObjectList list = startList({"VARIABLE", "PRIMAL", "DUAL", "LOWER", "UPPER", "TYPE", "CLASS"},
                              details ? 7 : 2, slots.size(), {0, 5, 6});
  std::vector<TableColumn>& columns = list.table.columns;
  for (const int slot : slots) {
    const ReportValue value = reportedVariable(ks, slot, true);
    columns[0].texts.push_back(nameOfVariable(ks, slot));
    columns[1].numbers.push_back(value.value);
    if (!details) continue;
    const double lower = at(ks, ks.vars.lowerBound, slot), upper = at(ks, ks.vars.upperBound, slot);
    const bool free = lower == 0 && upper <= ks.run.minusInfinity;
    columns[2].numbers.push_back(value.dual);
    columns[3].numbers.push_back(free ? ks.run.minusInfinity : zeroBelowCutoff(ks, lower));
    columns[4].numbers.push_back(free ? ks.run.infinity : zeroBelowCutoff(ks, upper));
    columns[5].texts.push_back(at(ks, ks.vars.isInteger, slot) == 1 ? "I" : "C");
    columns[6].texts.emplace_back(1, classOfVariable(ks, slot));
  }
  return list;
}

ObjectList listRows(KSTTYPE& ks, std::span<const int> rows, bool details) {
  ObjectList list =
      startList({"ROW", "SLACK", "DUAL", "TYPE", "CLASS"}, details ? 5 : 2, rows.size(), {0, 3, 4});
  std::vector<TableColumn>& columns = list.table.columns;
  for (const int row : rows) {
    const ReportValue value = reportedRow(ks, row, true);
    columns[0].texts.push_back(nameOfRow(ks, row));
    columns[1].numbers.push_back(value.value);
    if (!details) continue;
    columns[2].numbers.push_back(value.dual);
    columns[3].texts.emplace_back(typeOfRow(Relation{at(ks, ks.rows.rowRelation, row)}));
    columns[4].texts.emplace_back(1, classOfRow(ks, row));
  }
  return list;
}

int setNamed(KSTTYPE& ks, std::string_view text) {
  std::string name;
  for (const char c : text.substr(0, sizeof(Name))) {
    const char upper = upperCase(c);
    if (upper != '_' && !(upper >= 'A' && upper <= 'Z') && !(upper >= '0' && upper <= '9')) break;
    name += upper;
  }
  int set = 0;
  return findSymbol(ks, name, set) == Symbol::Set ? set : 0;
}

}  // namespace karst
