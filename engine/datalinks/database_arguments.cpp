/*
 * Completes the arguments of an @ODBC statement for reading and writing alike. The result has a
 * fixed layout on which the callers rely: the data source, the table, then one column for each
 * name that columnNames gives, in the order of the objects. What the statement leaves out comes
 * from the model title, the sets and the objects.
 */
#include "engine/datalinks/connections.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"

// Which table and columns the objects of an @ODBC statement mean.

namespace karst {
namespace {

/// The table is called like the first set among the objects, or that of the first attribute.
std::string defaultTable(KSTTYPE& ks, std::span<const TableItem> items) {
  for (const TableItem& item : items) {
    // Attributes take up a range of kinds, from ITEM_ATTRIBUTE up to but without ITEM_ROW.
    const bool isAttribute = item.kind >= ITEM_ATTRIBUTE && item.kind < ITEM_ROW;
    if (item.kind != ITEM_SET && !isAttribute) continue;
    const int set = isAttribute ? at(ks, ks.sets.attributeOwner, item.object) : item.object;
    return std::string(nameAt(ks, ks.sets.setNames, set));
  }
  // Variables and rows belong to no set that could name the table.
  throw RunEnd{RunStatus::BadOdbcArguments};
}

}  // namespace

std::vector<std::string> databaseArguments(KSTTYPE& ks, std::span<const std::string> given,
                                           std::span<const TableItem> items) {
  std::vector<std::string> columns;
  for (const TableItem& item : items)
    for (std::string& name : columnNames(ks, item)) columns.push_back(std::move(name));
  // Columns are given for all or for none: three columns allow five arguments, or at most two. An
  // empty argument leaves a single column to its default.
  if (given.size() > 2 && given.size() != columns.size() + 2) throw RunEnd{RunStatus::BadOdbcArguments};

  std::vector<std::string> result = {given.empty() ? std::string(modelTitle(ks)) : given[0]};
  if (given.empty() && result[0].empty()) throw RunEnd{RunStatus::BadOdbcArguments};
  result.push_back(given.size() > 1 && !given[1].empty() ? given[1] : defaultTable(ks, items));
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const bool isGiven = i + 2 < given.size() && !given[i + 2].empty();
    if (!isGiven && columns[i].empty()) throw RunEnd{RunStatus::DefaultColumnTargets};
    result.push_back(isGiven ? given[i + 2] : columns[i]);
  }
  traceArguments(ks, 4, " LEAVING ODBCARG3, NTXTLIT = ", result);
  return result;
}

}  // namespace karst
