#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/compiler/compiler.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/reports/columns.h"
#include "engine/reports/object_lists.h"
#include "engine/reports/report_progress.h"
#include "engine/reports/reports.h"
#include "links/nimba/nimba.h"

// Lists that a host asks for by the names of its outline: as a table to keep, or as a report.

namespace karst {
namespace {

struct ListMode {
  int number;  ///< by which hosts ask for it
  Symbol kind;
  bool all;      ///< objects of that kind, not one by its name
  bool details;  ///< of a set: the values of its attributes
};
constexpr ListMode MODES[] = {
    {1, Symbol::Set, false, false},       {2, Symbol::Set, false, true},
    {3, Symbol::Attribute, false, false}, {4, Symbol::Attribute, false, true},
    {5, Symbol::Row, false, false},       {6, Symbol::Row, false, true},
    {7, Symbol::Variable, false, false},  {8, Symbol::Variable, false, true},
    {10, Symbol::Set, true, false},       {11, Symbol::Set, true, true},
    {14, Symbol::Row, true, false},       {15, Symbol::Row, true, true},
    {16, Symbol::Variable, true, false},  {17, Symbol::Variable, true, true},
};
const ListMode* findMode(int number) {
  const auto found = std::ranges::find(MODES, number, &ListMode::number);
  return found == std::end(MODES) ? nullptr : found;
}

int objectNamed(KSTTYPE& ks, std::string_view name, Symbol kind) {
  int object = 0;
  if (kind == Symbol::Set) return setNamed(ks, name);
  return findSymbol(ks, name, object) == kind ? object : 0;
}

std::vector<int> allSlots(KSTTYPE& ks) {
  removeFreeSlots(ks);
  std::vector<int> slots(ks.vars.totalCount);
  std::iota(slots.begin(), slots.end(), 1);
  return slots;
}

/// Name after name.
std::vector<int> rowsOfAllNames(KSTTYPE& ks) {
  std::vector<int> rows;
  if (ks.rows.count == 0) return rows;
  const View<int> names = view(ks, ks.rows.nameEntry);
  for (int row = 1; row <= ks.rows.count; ++row)
    if (names[row] > 0) rows.push_back(row);
  std::ranges::stable_sort(rows, {}, [&](int row) { return names[row]; });
  return rows;
}

/// The generated row that a text counts, when the model gives it no name; else 0.
int unnamedRow(KSTTYPE& ks, std::string_view text) {
  const ParsedNumber number = parseLeadingNumber(text);
  if (!number.isItem() || number.value < 1 || number.value > ks.rows.count ||
      number.value != std::floor(number.value))
    return 0;
  const auto row = static_cast<int>(number.value);
  return at(ks, ks.rows.nameEntry, row) == 0 ? row : 0;
}

/// The objects that a report lists, each on its own; a row without name comes as its negative.
std::vector<int> objectsOf(KSTTYPE& ks, const ListMode& mode, std::string_view name) {
  std::vector<int> objects;
  if (mode.all) {
    const NameTable& names = mode.kind == Symbol::Set ? ks.sets.setNames : ks.rows.names;
    objects.resize(names.names.count);
    std::iota(objects.begin(), objects.end(), 1);
  } else if (const int object = objectNamed(ks, name, mode.kind)) {
    objects.push_back(object);
  } else if (const int row = mode.kind == Symbol::Row ? unnamedRow(ks, name) : 0) {
    objects.push_back(-row);
  }
  return objects;
}

/// One object by its number, or (0) all of its kind.
ObjectList listOf(KSTTYPE& ks, const ListMode& mode, int object) {
  switch (mode.kind) {
    case Symbol::Set:
      return listMembers(ks, object, mode.details);
    case Symbol::Row:
      return listRows(ks, object == 0 ? rowsOfAllNames(ks) : rowsOfName(ks, object), mode.details);
    case Symbol::Attribute:
      return listVariables(ks, elementsOfAttribute(ks, object), mode.details);
    default:
      return listVariables(ks, object == 0 ? allSlots(ks) : std::vector{object}, mode.details);
  }
}

/// Before the first solve there are starting points, which mustn't be taken for an answer.
bool needsSolution(KSTTYPE& ks, const ListMode& mode, int object) {
  if (mode.kind == Symbol::Set || ks.model.solutionStatus != NB_STATUS_UNKNOWN) return false;
  const std::vector<int> slots = mode.kind == Symbol::Attribute            ? elementsOfAttribute(ks, object)
                                 : mode.kind == Symbol::Row || object == 0 ? allSlots(ks)
                                                                           : std::vector{object};
  return std::ranges::any_of(slots, [&](int slot) { return isValueMissing(ks, slot); });
}

/// Names above the columns of index positions: the set's own, or those of the sets that it comes from.
void nameEachColumn(KSTTYPE& ks, int set, ObjectList& list) {
  const int dimension = dimensionOf(ks, set);
  if (isPrimitive(ks, set)) return;
  std::vector<ColumnHead> heads(list.heads.begin() + 1, list.heads.end());
  for (int i = dimension; i-- > 0;) {
    const int own = at(ks, ks.sets.positionSets, at(ks, ks.sets.firstIndexSet, set) + i);
    heads.insert(heads.begin(), {std::string(nameAt(ks, ks.sets.setNames, own))});
  }
  list.heads = std::move(heads);
}

/// Lays cells out row by row. A number without limit becomes a text.
ListTable asListTable(KSTTYPE& ks, const ObjectList& list) {
  ListTable result{list.table.rows, static_cast<int>(list.table.columns.size())};
  const auto addText = [](std::string& texts, std::string_view text) {
    const auto place = static_cast<int>(texts.size()) + 1;
    texts.append(text) += '\0';
    return place;
  };
  for (const ColumnHead& head : list.heads) result.headStarts.push_back(addText(result.heads, head.text));
  const std::size_t cells = std::size_t(result.rows) * result.columns;
  result.cellKinds.reserve(cells);
  result.cellReferences.reserve(cells);
  for (int row = 0; row < result.rows; ++row) {
    for (const TableColumn& column : list.table.columns) {
      const double number = column.isText ? 0 : column.numbers[row];
      const bool isText = column.isText || std::abs(number) >= ks.run.infinity;
      result.cellKinds.push_back(isText ? ListTable::Text : ListTable::Number);
      if (!isText) result.numbers.push_back(number);
      result.cellReferences.push_back(!isText         ? static_cast<int>(result.numbers.size())
                                      : column.isText ? addText(result.text, column.texts[row])
                                      : number > 0    ? addText(result.text, "+INFINITY")
                                                      : addText(result.text, "-INFINITY"));
    }
  }
  return result;
}

/// Reports that follow each other; notes the lines in which their heads stand.
class ListReport {
 public:
  ListReport(KSTTYPE& ks, ReportProgress& progress, std::vector<int>& headLines)
      : ks_(ks), progress_(progress), headLines_(headLines) {}
  void write(const ObjectList& list) {
    const int before = lines_;
    const int heads =
        writeObjectLines(ks_, list.table, list.heads, [&](const std::string& text) { line(text); });
    for (int i = 1; i <= heads; ++i) headLines_.push_back(before + i);
  }
  void line(std::string_view text) {
    writeLine(ks_, text);
    ++lines_;
    progress_.step();
  }
  void head(std::string_view text) {
    line(text);
    headLines_.push_back(lines_);
  }

 private:
  KSTTYPE& ks_;
  ReportProgress& progress_;
  std::vector<int>& headLines_;
  int lines_ = 0;
};

/// All variables stand in columns that don't depend on the options, the width of the page included.
void writeVariableLines(KSTTYPE& ks, const ObjectList& list, ListReport& report) {
  constexpr std::size_t numberWidth = 16, shortestName = 8;
  const std::vector<TableColumn>& columns = list.table.columns;
  std::size_t nameWidth = shortestName;
  for (const std::string& name : columns[0].texts) nameWidth = std::max(nameWidth, name.size());
  const auto number = [&](double value) {
    if (std::abs(value) >= ks.run.infinity)
      return rightJustified(value > 0 ? "+INFINITY" : "-INFINITY", numberWidth);
    std::string text = generalField(value, numberWidth, 8);
    std::erase(text, ' ');
    return rightJustified(text, numberWidth);
  };
  for (int row = -1; row < list.table.rows; ++row) {
    std::string text = row < 0 ? list.heads[0].text : columns[0].texts[row];
    text.insert(0, 1, ' ').resize(nameWidth + 2, ' ');
    for (std::size_t c = 1; c < columns.size(); ++c) {
      const std::string& head = list.heads[c].text;
      if (columns[c].isText) {
        text += row < 0 ? head : columns[c].texts[row] + std::string(head.size() - 1, ' ');
      } else {
        text += row < 0 ? rightJustified(head, numberWidth) : number(columns[c].numbers[row]);
      }
      text += ' ';
    }
    row < 0 ? report.head(text) : report.line(text);
  }
}

}  // namespace

bool BUILDLISTTABLE(KSTTYPE& ks, int mode, std::string_view name, ListTable& table) {
  const ListMode* const list = findMode(mode);
  if (list == nullptr || (list->all && list->kind == Symbol::Set)) return true;
  const int object = list->all ? 0 : objectNamed(ks, name, list->kind);
  if (object == 0 && !list->all) {
    setObjectText(ks, name);
    showMessage(ks, list->kind == Symbol::Set ? msg::NotASet : msg::UnknownObject);
    return false;
  }
  if (needsSolution(ks, *list, object)) return showMessage(ks, msg::NoSolution), false;
  ObjectList objects = listOf(ks, *list, object);
  if (list->kind == Symbol::Set) nameEachColumn(ks, object, objects);
  table = asListTable(ks, objects);
  return true;
}

bool SETLISTREPORT(KSTTYPE& ks, int mode, std::string_view name, std::vector<int>& headLines) {
  headLines.clear();
  const ListMode* const list = findMode(std::max(mode, 1));
  if (list == nullptr) return writeBlank(ks), true;
  const std::vector<int> objects = objectsOf(ks, *list, name);
  const bool oneList = list->all && list->kind == Symbol::Variable;
  if (list->details && list->kind != Symbol::Set && !oneList && integerOption(ks, opt::DUALCO) < 1)
    return showMessage(ks, msg::DualsDisabled), false;
  const bool hasObjects = oneList || !objects.empty();
  if (hasObjects && needsSolution(ks, *list, oneList ? 0 : objects.front()))
    return showMessage(ks, msg::NoSolution), false;
  return writeStoppable(ks, [&](ReportProgress& progress) {
    ListReport report(ks, progress, headLines);
    if (oneList) {
      const Restore exact(realOption(ks, opt::CUTOFF), 0.0);
      const Restore uncut(integerOption(ks, opt::LINLEN), option(opt::LINLEN).integerMaximum);
      return writeVariableLines(ks, listOf(ks, *list, 0), report);
    }
    for (const int object : objects) {
      report.write(object < 0 ? listRows(ks, std::vector{-object}, list->details)
                              : listOf(ks, *list, object));
      if (list->kind == Symbol::Set || list->kind == Symbol::Row) report.line("");
    }
  });
}

}  // namespace karst
