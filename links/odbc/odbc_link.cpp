#include "links/odbc/odbc_link.h"

#include <algorithm>

#include "links/odbc/query_rows.h"
#include "links/odbc/row_updates.h"
#include "links/odbc/table.h"
#include "links/plain_numbers.h"

namespace karst {

struct OdbcLink::State {
  Connection connection;
  std::string password;
};

namespace {

/// Runs a call; whatever stops it goes into `error`, without the password.
template <class Call>
bool succeeds(const Call& call, const std::string& password, std::string& error) {
  try {
    const PlainNumbers plain;  // drivers send numbers as text
    call();
    return true;
  } catch (const std::exception& stopped) {
    error = stopped.what();
  }
  if (password.empty()) return false;
  for (std::size_t at = 0; (at = error.find(password, at)) != std::string::npos;) {
    error.replace(at, password.size(), "***");
    at += 3;
  }
  return false;
}

/// Reads the columns of a table; `take` gets the rows one after the other.
template <class Take>
void readTable(const Connection& connection, const std::string& name, const std::vector<std::string>& columns,
               QueryRows::Cells cells, const Take& take) {
  const Table table = findTable(connection, name, columns);
  std::vector<std::string> expressions = table.columns;
  if (cells == QueryRows::Cells::Numbers && table.cutsNumbers) {
    for (std::string& column : expressions) {
      column = "CASE typeof(" + column + ") WHEN 'real' THEN printf('%!.17g', " + column + ") ELSE " +
               column + " END";
    }
  }
  Statement statement(connection);
  statement.run("SELECT " + list(expressions) + " FROM " + table.name + table.order());
  for (QueryRows rows(statement, cells); rows.next();) take(rows);
}

OdbcError emptyCell(const std::string& what, const std::string& table, const std::string& column, int row) {
  return OdbcError("Table " + table + " has no " + what + " in column " + column + ", row " +
                   std::to_string(row) + ".");
}

}  // namespace

OdbcLink::OdbcLink() : state_(std::make_unique<State>()) {}
OdbcLink::~OdbcLink() = default;

bool OdbcLink::ready() const {
  return state_->connection.ready();
}

bool OdbcLink::connect(const std::string& source, const std::string& user, const std::string& password,
                       std::string& error) {
  state_->password = password;
  return succeeds([&] { state_->connection.open(source, user, password); }, password, error);
}

bool OdbcLink::readNumbers(const std::string& table, const std::vector<std::string>& columns,
                           std::span<double> values, int& delivered, int& needed, std::string& error) {
  delivered = needed = 0;
  const auto take = [&](const QueryRows& row) {
    for (std::size_t i = 0; i < columns.size(); ++i, ++needed) {
      const std::optional<double> number = row.number(i);
      if (!number)
        throw emptyCell("number", table, columns[i], needed / static_cast<int>(columns.size()) + 1);
      if (delivered < static_cast<int>(values.size())) values[delivered++] = *number;
    }
  };
  return succeeds([&] { readTable(state_->connection, table, columns, QueryRows::Cells::Numbers, take); },
                  state_->password, error);
}

bool OdbcLink::readNames(const std::string& table, const std::vector<std::string>& columns,
                         std::span<char> names, int& delivered, int& needed, std::string& error) {
  delivered = needed = 0;
  const int room = static_cast<int>(names.size() / NAME_WIDTH);
  const auto take = [&](const QueryRows& row) {
    for (std::size_t i = 0; i < columns.size(); ++i, ++needed) {
      std::string_view name = row.text(i);
      name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
      if (name.empty())
        throw emptyCell("name", table, columns[i], needed / static_cast<int>(columns.size()) + 1);
      if (delivered == room) continue;
      const auto field = names.begin() + delivered++ * NAME_WIDTH;
      std::fill_n(field, NAME_WIDTH, ' ');
      std::copy_n(name.begin(), std::min(name.size(), NAME_WIDTH), field);
    }
  };
  return succeeds([&] { readTable(state_->connection, table, columns, QueryRows::Cells::Texts, take); },
                  state_->password, error);
}

bool OdbcLink::write(const std::string& table, const std::vector<std::string>& columns,
                     std::span<const ColumnValue> values, bool fillRest, int& rows, std::string& error) {
  rows = 0;
  return succeeds(
      [&] {
        updateRows(state_->connection, findTable(state_->connection, table, columns), values, fillRest, rows);
      },
      state_->password, error);
}

}  // namespace karst
