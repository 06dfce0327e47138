#include "links/odbc/table.h"

#include <algorithm>

#include "links/odbc/query_rows.h"

namespace karst {

namespace {

using Words = std::vector<std::string>;

bool sameName(std::string_view a, std::string_view b) {
  const auto upper = [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; };
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [&](char x, char y) { return upper(x) == upper(y); });
}

/// The entry that is written like a name; else one that differs only in case.
template <class Entries, class Name, class Same>
auto findName(const Entries& entries, const Name& name, const Same& sameButCase) {
  const auto exact = std::find(entries.begin(), entries.end(), name);
  if (exact != entries.end()) return exact;
  return std::find_if(entries.begin(), entries.end(),
                      [&](const Name& entry) { return sameButCase(entry, name); });
}

std::string quoted(const Connection& connection, const std::string& name) {
  const std::string mark = connection.information(SQL_IDENTIFIER_QUOTE_CHAR);
  if (mark.empty() || mark == " ") return name;  // the catalogue has it, so it is no more than a name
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
  Statement statement(connection);
  statement.check(SQLTables(statement.handle(), nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0));
  std::vector<CatalogueEntry> entries;
  for (QueryRows rows(statement, QueryRows::Cells::Texts); rows.next();) {
    CatalogueEntry entry;
    for (const std::size_t part : {0, 1, 2}) {
      if (!rows.text(part).empty()) entry.path.emplace_back(rows.text(part));
    }
    entry.isView = rows.text(3) == "VIEW";
    entries.push_back(std::move(entry));
  }
  return entries;
}

Words columnNames(const Connection& connection, const std::string& table) {
  Statement statement(connection);
  statement.run("SELECT * FROM " + table + " WHERE 0 = 1");
  const QueryRows rows(statement, QueryRows::Cells::Texts);
  Words names;
  for (std::size_t i = 0; i < rows.columns(); ++i) names.push_back(rows.name(i));
  return names;
}

bool hasColumn(const Connection& connection, const std::string& table, const std::string& column) {
  try {
    Statement(connection).run("SELECT " + column + " FROM " + table + " WHERE 0 = 1");
    return true;
  } catch (const OdbcError&) {
    return false;
  }
}

/// The columns that the database names as the best key of a table.
std::vector<RowKey> declaredKey(const Connection& connection, const Words& path) {
  Statement statement(connection);
  const auto part = [&](std::size_t fromEnd) {
    return fromEnd < path.size()
               ? reinterpret_cast<SQLCHAR*>(const_cast<char*>(path[path.size() - 1 - fromEnd].c_str()))
               : nullptr;
  };
  statement.check(SQLSpecialColumns(statement.handle(), SQL_BEST_ROWID, part(2), SQL_NTS, part(1), SQL_NTS,
                                    part(0), SQL_NTS, SQL_SCOPE_SESSION, SQL_NO_NULLS));
  std::vector<RowKey> key;
  for (QueryRows rows(statement, QueryRows::Cells::Texts); rows.next();) {
    key.push_back({quoted(connection, std::string(rows.text(1))), "?"});
  }
  return key;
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
  const std::vector<CatalogueEntry> entries = allTables(connection);
  Words parts{name};  // a name may hold dots of its own
  const CatalogueEntry* entry = findEntry(entries, parts);
  if (entry == nullptr) entry = findEntry(entries, parts = splitAtDots(name));
  if (entry == nullptr) throw OdbcError("There is no table " + name + ".");

  Table table;
  for (auto part = entry->path.end() - parts.size(); part != entry->path.end(); ++part) {
    table.name += (table.name.empty() ? "" : ".") + quoted(connection, *part);
  }
  const Words names = columnNames(connection, table.name);
  for (const std::string& column : columns) {
    const auto found = findName(names, column, sameName);
    if (found == names.end()) throw OdbcError("Table " + name + " has no column " + column + ".");
    table.columns.push_back(quoted(connection, *found));
  }

  const std::string database = connection.information(SQL_DBMS_NAME);
  table.cutsNumbers = database == "SQLite";
  if (!entry->isView && database == "SQLite" && hasColumn(connection, table.name, "_rowid_")) {
    table.key = {{"_rowid_", "?"}};
  } else if (!entry->isView && database == "PostgreSQL" && hasColumn(connection, table.name, "ctid")) {
    table.key = {{"ctid", "CAST(? AS tid)"}};
    table.movesRows = true;
  } else {
    table.key = declaredKey(connection, entry->path);
  }
  return table;
}

}  // namespace karst
