#include <algorithm>

#include "engine/datalinks/connections.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"

// PLANTS, SUPPLY = @ODBC('PLANNING', 'PLANTS', 'NAME', 'AMOUNT'): each row is a member of the set that the
// objects have in common.

namespace karst {
namespace {

/// The set of all objects; 0 for variables.
int commonSet(KSTTYPE& ks, std::span<const TableItem> items) {
  const auto setOf = [&](const TableItem& item) {
    return item.kind == ITEM_VARIABLE ? 0
           : item.kind == ITEM_SET    ? item.object
                                      : at(ks, ks.sets.attributeOwner, item.object);
  };
  for (const TableItem& item : items)
    if (setOf(item) != setOf(items[0])) throw RunEnd{RunStatus::DifferentSets};
  return setOf(items[0]);
}

class TableReader {
 public:
  TableReader(KSTTYPE& ks, const std::string& source, const std::string& table)
      : link_(openDatabase(ks, source)), table_(table) {}

  std::vector<double> numbers(const std::vector<std::string>& columns, std::size_t expected) {
    std::vector<double> values(std::max<std::size_t>(expected, 32));
    read(columns, values, 1, &OdbcLink::readNumbers);
    return values;
  }
  std::vector<Name> names(const std::vector<std::string>& columns) {
    std::vector<char> fields(100 * OdbcLink::NAME_WIDTH);
    read(columns, fields, OdbcLink::NAME_WIDTH, &OdbcLink::readNames);
    return validNames(fields);
  }

 private:
  template <class Value>
  void read(const std::vector<std::string>& columns, std::vector<Value>& values, std::size_t width,
            bool (OdbcLink::*call)(const std::string&, const std::vector<std::string>&, std::span<Value>,
                                   int&, int&, std::string&)) {
    int delivered = 0, needed = 0;
    std::string error;
    for (;;) {
      if (!(link_.*call)(table_, columns, values, delivered, needed, error))
        throw RunEnd{RunStatus::DatabaseServerError, {{}, {}, error, {}}};
      values.resize(needed * width);
      if (delivered >= needed) return;
    }
  }

  OdbcLink& link_;
  const std::string& table_;
};

}  // namespace

bool readDatabase(KSTTYPE& ks, std::span<const std::string> arguments, std::span<const DataTarget> targets,
                  StoreMode mode) {
  const std::vector<TableItem> items = itemsOf(targets);
  const std::vector<std::string> given = databaseArguments(ks, arguments, items);
  const int set = commonSet(ks, items);
  std::vector<TargetData> data;
  std::vector<std::string> nameColumns, numberColumns;
  auto column = given.begin() + 2;
  for (const DataTarget& target : targets) {
    const bool isSet = target.kind == DataTarget::Set;
    const int own = isSet ? dimensionOf(ks, target.number) : 1;
    if (isSet && !nameColumns.empty()) throw RunEnd{RunStatus::DifferentSets};
    std::vector<std::string>& columns = isSet ? nameColumns : numberColumns;
    columns.insert(columns.end(), column, column + own);
    column += own;
    data.push_back({target});
  }

  TableReader reader(ks, given[0], given[1]);
  if (!nameColumns.empty()) {
    const auto place =
        std::ranges::find(data, DataTarget::Set, [](const TargetData& d) { return d.target.kind; });
    place->names = reader.names(nameColumns);
  }
  if (!numberColumns.empty()) {
    if (nameColumns.empty() && set != 0) needSet(ks, set);
    const std::size_t width = numberColumns.size(), members = set == 0 ? 1 : memberCount(ks, set);
    const std::vector<double> rows = reader.numbers(numberColumns, width * members);
    if (nameColumns.empty() && members == 0 && !rows.empty()) throw RunEnd{RunStatus::AttributeOfEmptySet};
    dealNumbers(rows, data);
  }
  return storeData(ks, data, mode);
}

}  // namespace karst
