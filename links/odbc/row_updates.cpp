#include "links/odbc/row_updates.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "links/odbc/query_rows.h"

namespace karst {

namespace {

/// The values of a row's key.
using RowId = std::vector<std::string>;

std::vector<RowId> rowsInOrder(const Connection& connection, const Table& table) {
  std::vector<std::string> key;
  for (const RowKey& part : table.key) key.push_back(part.value);
  Statement statement(connection);
  statement.run("SELECT " + list(key) + " FROM " + table.name + table.order());
  std::vector<RowId> ids;
  for (QueryRows rows(statement, QueryRows::Cells::Texts); rows.next();) {
    RowId& id = ids.emplace_back();
    for (std::size_t i = 0; i < key.size(); ++i) id.emplace_back(rows.text(i));
  }
  return ids;
}

/// An UPDATE of one row, which is told its row anew for each run.
class RowUpdate {
 public:
  RowUpdate(const Connection& connection, const Table& table, const std::vector<std::string>& newValues)
      : statement_(connection), table_(table) {
    std::vector<std::string> changes;
    for (std::size_t i = 0; i < newValues.size(); ++i)
      changes.push_back(table.columns[i] + " = " + newValues[i]);
    std::string sql = "UPDATE " + table.name + " SET " + list(changes);
    const char* word = " WHERE ";
    for (const RowKey& part : table.key)
      sql += std::exchange(word, " AND ") + part.value + " = " + part.placeholder;
    if (table.movesRows) sql += " RETURNING " + table.key.front().value;
    statement_.prepare(sql);
  }

  void run(RowId& id, std::span<const ColumnValue> values = {}) {
    for (const ColumnValue& value : values) {
      std::visit([&](const auto& v) { statement_.bind(v); }, value);
    }
    for (const std::string& part : id) statement_.bind(std::string_view(part));
    const SQLLEN rows = statement_.execute();
    if (rows != 1 && !(rows == 0 && table_.countsChangesOnly)) {
      throw OdbcError("Somebody else has changed the table meanwhile.");
    }
    if (!table_.movesRows) return;
    QueryRows moved(statement_, QueryRows::Cells::Texts);
    if (moved.next()) id.front() = moved.text(0);
  }

 private:
  Statement statement_;
  const Table& table_;
};

/// Where a row lies by its ctid: "(page,place)".
std::pair<long, long> place(const RowId& id) {
  long page = 0, place = 0;
  std::sscanf(id.front().c_str(), "(%ld,%ld)", &page, &place);
  return {page, place};
}

/// PostgreSQL writes a changed row to another place. The rows must lie in their old order again, or the next
/// reader gets them in a new one: those that lie wrong are written once more, behind the others. False when
/// free places among the rows keep taking them in.
bool restoreOrder(const Connection& connection, const Table& table, std::vector<RowId>& ids) {
  constexpr int ATTEMPTS = 3;
  const auto isBefore = [](const RowId& a, const RowId& b) { return place(a) < place(b); };
  RowUpdate touch(connection, table, {table.columns.front()});
  for (int attempt = 0;; ++attempt) {
    const auto wrong = std::is_sorted_until(ids.begin(), ids.end(), isBefore);
    if (wrong == ids.end()) return true;
    if (attempt == ATTEMPTS) return false;
    std::for_each(wrong, ids.end(), [&](RowId& id) { touch.run(id); });
  }
}

/// False when nothing was written because the rows would have lost their order.
bool update(const Connection& connection, const Table& table, std::span<const ColumnValue> values,
            bool fillRest, int& rows) {
  Transaction transaction(connection);
  std::vector<RowId> ids = rowsInOrder(connection, table);
  rows = static_cast<int>(ids.size());
  const std::size_t columns = table.columns.size();
  const std::size_t given = values.size() / columns;
  if (given > ids.size()) return true;

  RowUpdate change(connection, table, std::vector<std::string>(columns, "?"));
  for (std::size_t i = 0; i < given; ++i) change.run(ids[i], values.subspan(i * columns, columns));
  if (fillRest && given < ids.size()) {
    RowUpdate clear(connection, table, std::vector<std::string>(columns, "NULL"));
    for (std::size_t i = given; i < ids.size(); ++i) clear.run(ids[i]);
  }
  if (table.movesRows && !restoreOrder(connection, table, ids)) return false;
  transaction.commit();
  return true;
}

}  // namespace

void updateRows(const Connection& connection, const Table& table, std::span<const ColumnValue> values,
                bool fillRest, int& rows) {
  if (table.key.empty()) throw OdbcError("Table " + table.name + " has no key that tells its rows apart.");
  if (values.size() % table.columns.size() != 0)
    throw OdbcError("The last row for table " + table.name + " isn't full.");
  if (update(connection, table, values, fillRest, rows)) return;
  Statement(connection).run("VACUUM FULL " + table.name);  // leaves no free places
  if (!update(connection, table, values, fillRest, rows)) {
    throw OdbcError("The rows of table " + table.name +
                    " don't stay in order without a primary key of whole numbers.");
  }
}

}  // namespace karst
