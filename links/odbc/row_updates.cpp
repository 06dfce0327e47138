#include "links/odbc/row_updates.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <initializer_list>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "links/odbc/query_rows.h"

namespace karst {

namespace {

constexpr const char* ROW_NOT_CHANGED =
    "A row doesn't take its new values: somebody else has changed it meanwhile, or a trigger keeps it.";

/// The values of a row's key.
using RowId = std::vector<std::string>;

std::vector<RowId> rowsInOrder(const Connection& connection, const Table& table) {
  std::vector<std::string> key;
  for (const RowKey& part : table.key) key.push_back(part.value);
  Statement statement(connection);
  statement.run("SELECT " + list(key) + " FROM " + table.name + table.order());
  std::vector<RowId> ids;
  for (QueryRows rows(statement); rows.next();) {
    RowId& id = ids.emplace_back();
    for (std::size_t i = 0; i < key.size(); ++i) id.emplace_back(rows.text(i));
  }
  return ids;
}

/// A prepared UPDATE of one row, whose key is bound anew for each run.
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
      throw OdbcError(ROW_NOT_CHANGED);
    }
    if (!table_.movesRows) return;
    QueryRows moved(statement_);
    if (moved.next()) id.front() = moved.text(0);
  }

 private:
  Statement statement_;
  const Table& table_;
};

enum class Digits {
  All,
  Whole,     ///< integer and boolean columns take a solver's 2.9999999999999996 only as 3
  Readable,  ///< people read it in a text
};

Digits digitsFor(std::string_view type) {
  const auto isOneOf = [&](std::initializer_list<std::string_view> names) {
    return std::ranges::find(names, type) != names.end();
  };
  if (isOneOf({"pg_catalog.int2", "pg_catalog.int4", "pg_catalog.int8", "pg_catalog.bool"}))
    return Digits::Whole;
  return isOneOf({"pg_catalog.text", "pg_catalog.\"varchar\"", "pg_catalog.varchar", "pg_catalog.bpchar"})
             ? Digits::Readable
             : Digits::All;
}

std::string numberText(double number, Digits digits) {
  constexpr double tolerance = 1e-6;
  constexpr int readable = 15;
  char text[400], *const end = text + sizeof text;
  if (digits == Digits::Readable)
    return {text, std::to_chars(text, end, number, std::chars_format::general, readable).ptr};
  if (digits == Digits::All) return {text, std::to_chars(text, end, number, std::chars_format::general).ptr};
  const double whole = std::round(number);
  const bool isWhole = std::abs(number - whole) <= tolerance * std::max(1.0, std::abs(whole));
  return {text, std::to_chars(text, end, isWhole ? whole : number, std::chars_format::fixed).ptr};
}

/// As PostgreSQL reads it in a list.
std::string listItem(const ColumnValue& value, Digits digits) {
  if (const double* const number = std::get_if<double>(&value)) return numberText(*number, digits);
  std::string text = "\"";
  for (const char c : std::get<std::string_view>(value)) {
    if (c == '"' || c == '\\') text += '\\';
    text += c;
  }
  return text + '"';
}

/// "{1,2,3}"
template <class Item>
std::string listOf(std::size_t count, const Item& item, Digits digits = Digits::All) {
  std::string text = "{";
  for (std::size_t i = 0; i < count; ++i) text += (i > 0 ? "," : "") + listItem(item(i), digits);
  return text + "}";
}

/// The column's type by its full name, which has no length that could cut a value.
std::string typeOf(const Connection& connection, const Table& table, const std::string& column) {
  Statement statement(connection);
  statement.run(
      "SELECT quote_ident(nspname) || '.' || quote_ident(typname) FROM pg_type, pg_namespace "
      "WHERE pg_namespace.oid = typnamespace AND pg_type.oid = (SELECT pg_typeof(item) FROM (SELECT " +
      column + " FROM " + table.name + " WHERE 0 = 1 UNION ALL SELECT NULL) AS one (item))");
  QueryRows rows(statement);
  if (!rows.next()) throw OdbcError("The type of column " + column + " can't be found.");
  return std::string(rows.text(0));
}

/// Changes many rows with one statement, which gets keys and values as lists: a statement for each row takes
/// ten times as long. The lists come from subqueries, so that the server doesn't know their length and looks
/// each row up by its key, in this order, instead of reading the whole table.
class ListUpdate {
 public:
  ListUpdate(const Connection& connection, const Table& table, const std::vector<std::string>& newValues)
      : statement_(connection) {
    const RowKey& key = table.key.front();
    std::vector<std::string> changes, lists{"unnest((SELECT CAST(? AS text[]))) AS karst_key"};
    for (std::size_t j = 0; j < newValues.size(); ++j) {
      std::string value = newValues[j];
      if (value == "?") {
        const std::string name = "karst_" + std::to_string(j);
        lists.push_back("unnest((SELECT CAST(? AS text[]))) AS " + name);
        const std::string type = typeOf(connection, table, table.columns[j]);
        value = "CAST(" + name + " AS " + type + ")";
        digits_.push_back(digitsFor(type));
      }
      changes.push_back(table.columns[j] + " = " + value);
    }
    statement_.prepare("UPDATE " + table.name + " SET " + list(changes) + " FROM (SELECT " + list(lists) +
                       ") AS karst_rows WHERE " + key.value + " = CAST(karst_key AS " +
                       (table.movesRows ? "tid" : "bigint") + ") RETURNING karst_key, " + key.value);
  }

  void run(std::span<RowId> ids, std::span<const ColumnValue> values) {
    std::vector<std::string> lists{
        listOf(ids.size(), [&](std::size_t i) { return ColumnValue(std::string_view(ids[i].front())); })};
    const std::size_t columns = values.size() / ids.size();
    for (std::size_t j = 0; j < columns; ++j)
      lists.push_back(listOf(
          ids.size(), [&](std::size_t i) { return values[i * columns + j]; }, digits_[j]));
    for (const std::string& text : lists) statement_.bind(std::string_view(text));
    statement_.execute();
    std::unordered_map<std::string, std::string> moved;
    for (QueryRows rows(statement_); rows.next();) moved.emplace(rows.text(0), rows.text(1));
    if (moved.size() != ids.size()) throw OdbcError(ROW_NOT_CHANGED);
    for (RowId& id : ids) id.front() = moved.at(id.front());
  }

 private:
  Statement statement_;
  std::vector<Digits> digits_;  ///< of the columns that get values
};

/// Gives each of these rows its new values: one of its own for each '?'.
void changeRows(const Connection& connection, const Table& table, const std::vector<std::string>& newValues,
                std::span<RowId> ids, std::span<const ColumnValue> values = {}) {
  constexpr std::size_t ROWS_AT_ONCE = 20'000;
  const std::size_t columns = ids.empty() ? 0 : values.size() / ids.size();
  if (table.takesLists && !ids.empty()) {
    ListUpdate change(connection, table, newValues);
    for (std::size_t first = 0; first < ids.size(); first += ROWS_AT_ONCE) {
      const std::size_t count = std::min(ROWS_AT_ONCE, ids.size() - first);
      change.run(ids.subspan(first, count), values.subspan(first * columns, count * columns));
    }
    return;
  }
  RowUpdate change(connection, table, newValues);
  for (std::size_t i = 0; i < ids.size(); ++i) change.run(ids[i], values.subspan(i * columns, columns));
}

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
  for (int attempt = 0;; ++attempt) {
    const auto wrong = std::is_sorted_until(ids.begin(), ids.end(), isBefore);
    if (wrong == ids.end()) return true;
    if (attempt == ATTEMPTS) return false;
    changeRows(connection, table, {table.columns.front()}, {wrong, ids.end()});
  }
}

/// False when nothing was written because the rows would have lost their order.
bool update(const Connection& connection, const Table& table, std::span<const ColumnValue> values,
            bool fillRest, int& rows) {
  Transaction transaction(connection);
  if (!table.lockStatement.empty()) Statement(connection).run(table.lockStatement);
  std::vector<RowId> ids = rowsInOrder(connection, table);
  rows = static_cast<int>(ids.size());
  const std::size_t columns = table.columns.size();
  const std::size_t given = values.size() / columns;
  if (given > ids.size()) return true;

  const std::span<RowId> all(ids);
  changeRows(connection, table, std::vector<std::string>(columns, "?"), all.first(given), values);
  if (fillRest) changeRows(connection, table, std::vector<std::string>(columns, "NULL"), all.subspan(given));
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
