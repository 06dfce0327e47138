#include "links/odbc/table.h"

#include <strings.h>

#include <algorithm>

#include "links/odbc/query_rows.h"

namespace karst {

namespace {

using Words = std::vector<std::string>;

bool sameName(const std::string& a, const std::string& b) {
  return strcasecmp(a.c_str(), b.c_str()) == 0;
}

std::string quoted(const Connection& connection, const std::string& name) {
  std::string mark = connection.information(SQL_IDENTIFIER_QUOTE_CHAR);
  if (mark.empty() || mark == " ") mark = '"';  // a driver that doesn't know
  std::string text = mark;
  for (const char c : name) text.append(c == mark[0] ? 2 : 1, c);
  return text + mark;
}

Words splitAtDots(const std::string& name) {
  Words parts(1);
  for (const char c : name) {
    if (c == '.') {
      parts.emplace_back();
    } else {
      parts.back() += c;
    }
  }
  return parts;
}

struct CatalogueEntry {
  Words path;  ///< catalogue, schema and table, as far as the database has them
  bool isView = false;
};

/// The entry whose path ends in these parts.
const CatalogueEntry* findEntry(const std::vector<CatalogueEntry>& entries, const Words& parts) {
  const auto endsIn = [&](const CatalogueEntry& entry, const auto& same) {
    return entry.path.size() >= parts.size() &&
           std::equal(parts.rbegin(), parts.rend(), entry.path.rbegin(), same);
  };
  for (const bool anyCase : {false, true}) {
    for (const CatalogueEntry& entry : entries) {
      if (endsIn(entry, [&](const auto& a, const auto& b) { return anyCase ? sameName(a, b) : a == b; }))
        return &entry;
    }
  }
  return nullptr;
}

std::vector<CatalogueEntry> allTables(const Connection& connection) {
  // While another program locks the file, the driver reports no tables instead of an error; a query reports
  // it.
  if (connection.information(SQL_DBMS_NAME) == "SQLite")
    Statement(connection).run("SELECT 1 FROM sqlite_master WHERE 0 = 1");
  Statement statement(connection);
  statement.check(SQLTables(statement.handle(), nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0));
  std::vector<CatalogueEntry> entries;
  for (QueryRows rows(statement); rows.next();) {
    CatalogueEntry entry;
    for (const std::size_t part : {0, 1, 2}) {
      if (!rows.text(part).empty()) entry.path.emplace_back(rows.text(part));
    }
    entry.isView = rows.text(3) == "VIEW";
    entries.push_back(std::move(entry));
  }
  return entries;
}

struct Column {
  std::string name;
  bool isWholeNumber = false;
};

std::vector<Column> allColumns(const Connection& connection, const std::string& table) {
  Statement statement(connection);
  statement.run("SELECT * FROM " + table + " WHERE 0 = 1");
  const QueryRows rows(statement);
  std::vector<Column> columns;
  for (std::size_t i = 0; i < rows.columns(); ++i) columns.push_back({rows.name(i), rows.isWholeNumber(i)});
  return columns;
}

/// The column that is written like a name; else one that differs only in case.
const Column* findColumn(const std::vector<Column>& columns, const std::string& name) {
  auto found = std::find_if(columns.begin(), columns.end(), [&](const Column& c) { return c.name == name; });
  if (found == columns.end()) {
    found =
        std::find_if(columns.begin(), columns.end(), [&](const Column& c) { return sameName(c.name, name); });
  }
  return found == columns.end() ? nullptr : &*found;
}

bool hasColumn(const Connection& connection, const std::string& table, const std::string& column) {
  try {
    Statement(connection).run("SELECT " + column + " FROM " + table + " WHERE 0 = 1");
    return true;
  } catch (const OdbcError&) {
    return false;
  }
}

Words primaryKey(const Connection& connection, const Words& path) {
  Statement statement(connection);
  const auto part = [&](std::size_t fromEnd) {
    return fromEnd < path.size()
               ? reinterpret_cast<SQLCHAR*>(const_cast<char*>(path[path.size() - 1 - fromEnd].c_str()))
               : nullptr;
  };
  statement.check(SQLPrimaryKeys(statement.handle(), part(2), SQL_NTS, part(1), SQL_NTS, part(0), SQL_NTS));
  Words columns;
  for (QueryRows rows(statement); rows.next();) columns.emplace_back(rows.text(3));
  return columns;
}

/// Whether rows of a PostgreSQL table lie in further tables, each of which counts places of its own.
bool isPartitioned(const Connection& connection, const std::string& table) {
  Statement statement(connection);
  statement.prepare("SELECT 1 FROM pg_inherits WHERE inhparent = CAST(? AS regclass)");
  statement.bind(std::string_view(table));
  statement.execute();
  return QueryRows(statement).next();
}

/// What puts the rows into the order in which the table was filled, as far as the database knows it.
void findKey(const Connection& connection, const CatalogueEntry& entry, const std::vector<Column>& columns,
             Table& table) {
  if (entry.isView) return;
  const std::string database = connection.information(SQL_DBMS_NAME);
  if (database == "SQLite" && hasColumn(connection, table.name, "_rowid_")) {
    table.key = {{"_rowid_", "?"}};
    return;
  }
  const Words key = primaryKey(connection, entry.path);
  if (database == "PostgreSQL") {
    // A row's ctid changes with each update, so an integer primary key is preferred to keep rows in order.
    const Column* only = key.size() == 1 ? findColumn(columns, key.front()) : nullptr;
    if (only != nullptr && only->isWholeNumber) {
      table.key = {{quoted(connection, only->name), "CAST(? AS bigint)"}};
    } else if (hasColumn(connection, table.name, "ctid") && !isPartitioned(connection, table.name)) {
      table.key = {{"ctid", "CAST(? AS tid)"}};
      table.movesRows = true;
    }
    return;
  }
  for (const std::string& column : key) table.key.push_back({quoted(connection, column), "?"});
}

}  // namespace

std::string list(const Words& items) {
  std::string text;
  for (const std::string& item : items) text += (text.empty() ? "" : ", ") + item;
  return text;
}

std::string Table::order() const {
  Words values;
  for (const RowKey& part : key) values.push_back(part.value);
  return values.empty() ? "" : " ORDER BY " + list(values);
}

Table findTable(const Connection& connection, const std::string& name, const Words& columns) {
  if (columns.empty()) throw OdbcError("No column of table " + name + " is named.");
  const std::vector<CatalogueEntry> entries = allTables(connection);
  Words parts{name};  // a name may hold dots of its own
  const CatalogueEntry* entry = findEntry(entries, parts);
  if (entry == nullptr) entry = findEntry(entries, parts = splitAtDots(name));
  if (entry == nullptr) throw OdbcError("There is no table " + name + ".");

  Table table;
  for (auto part = entry->path.end() - parts.size(); part != entry->path.end(); ++part) {
    table.name += (table.name.empty() ? "" : ".") + quoted(connection, *part);
  }
  const std::vector<Column> all = allColumns(connection, table.name);
  for (const std::string& column : columns) {
    const Column* found = findColumn(all, column);
    if (found == nullptr) throw OdbcError("Table " + name + " has no column " + column + ".");
    table.columns.push_back(quoted(connection, found->name));
  }
  findKey(connection, *entry, all, table);
  const std::string database = connection.information(SQL_DBMS_NAME);
  // Makes writers wait for each other from the start. In SQLite, of two transactions that have both read and
  // now want to write, one fails; in PostgreSQL an update changes the ctids that the other one has read.
  if (database == "SQLite")
    table.lockStatement = "UPDATE " + table.name + " SET " + table.columns.front() + " = NULL WHERE 0 = 1";
  else if (table.movesRows)
    table.lockStatement =
        "SELECT pg_advisory_xact_lock(CAST(tableoid AS bigint)) FROM " + table.name + " LIMIT 1";
  table.takesLists = database == "PostgreSQL";
  table.isDynamicallyTyped = database == "SQLite";
  table.countsChangesOnly = database == "MySQL" || database == "MariaDB";
  return table;
}

}  // namespace karst
