/*
 * Reads names and numbers from database tables and writes values back, reporting failures as text
 * instead of exceptions. connect() keeps the login in State, so that find() can open the
 * connection again later. read() and write() each look up the table through find() and do their
 * work inside succeeds(), which catches what goes wrong and blanks out the password.
 */
#include "links/odbc/odbc_link.h"

#include <algorithm>

#include "links/odbc/query_rows.h"
#include "links/odbc/row_updates.h"
#include "links/odbc/table.h"
#include "links/plain_numbers.h"

namespace karst {

struct OdbcLink::State {
  Connection connection;
  std::string source, user, password;

  void open() { connection.open(source, user, password); }

  /// Reconnects if the server has closed the connection, as it may during a long solve.
  Table find(const std::string& table, const std::vector<std::string>& columns) {
    // Whether the connection is lost is asked only after a failure, and there is just one new
    // attempt. Other errors, such as those about the table itself, go on to the caller.
    try {
      return findTable(connection, table, columns);
    } catch (const OdbcError&) {
      if (!connection.isLost()) throw;
    }
    open();
    return findTable(connection, table, columns);
  }
};

namespace {

/// Runs a call; whatever stops it goes into `error`, without the password.
template <class Call>
bool succeeds(const Call& call, const std::string& password, std::string& error) {
  try {
    const PlainNumbers plain;  // drivers send numbers as text
    call();
    return true;
  } catch (const std::bad_alloc&) {
    // Running out of memory isn't put into `error`; the caller gets the exception.
    throw;
  } catch (const std::exception& stopped) {
    error = stopped.what();
  }
  // An empty password would be found at each position, without end.
  if (password.empty()) return false;
  for (std::size_t at = 0; (at = error.find(password, at)) != std::string::npos;) {
    error.replace(at, password.size(), "***");
    // Goes past the stars, or a password of "*" would be found in them again and again.
    at += 3;
  }
  return false;
}

/// What a number of the table looks like in a SELECT. SQLite keeps anything in any column, and its driver
/// would take 1 for "1,5", and cut long numbers.
std::string numberIn(const Table& table, const std::string& column) {
  if (!table.isDynamicallyTyped) return column;
  // 17 significant digits bring back the same double: 0.1 is sent as 0.10000000000000001.
  return "CASE typeof(" + column + ") WHEN 'real' THEN printf('%!.17g', " + column + ") ELSE CAST(" + column +
         " AS TEXT) END";
}

OdbcError emptyCell(const std::string& what, const std::string& table, const std::string& column, int row) {
  return OdbcError("Table " + table + " has no " + what + " in column " + column + ", row " +
                   std::to_string(row) + ".");
}

// Each name takes exactly NAME_WIDTH characters: longer ones are cut, shorter ones filled with
// blanks. So name number n starts at n * NAME_WIDTH.
void addField(std::vector<char>& fields, std::string_view name) {
  name = name.substr(0, OdbcLink::NAME_WIDTH);
  fields.insert(fields.end(), name.begin(), name.end());
  fields.insert(fields.end(), OdbcLink::NAME_WIDTH - name.size(), ' ');
}

}  // namespace

OdbcLink::OdbcLink() : state_(std::make_unique<State>()) {}
OdbcLink::~OdbcLink() = default;

bool OdbcLink::ready() const {
  return state_->connection.ready();
}

bool OdbcLink::connect(const std::string& source, const std::string& user, const std::string& password,
                       std::string& error) {
  // Kept before connecting, because State::open() takes its arguments from here.
  state_->source = source;
  state_->user = user;
  state_->password = password;
  return succeeds([&] { state_->open(); }, password, error);
}

bool OdbcLink::read(const std::string& table, const std::vector<std::string>& nameColumns,
                    const std::vector<std::string>& numberColumns, std::vector<char>& names,
                    std::vector<double>& numbers, std::string& error) {
  const auto readRows = [&] {
    std::vector<std::string> columns = nameColumns;
    columns.insert(columns.end(), numberColumns.begin(), numberColumns.end());
    // Names come first in the list, so an index below `texts` is a name and the others are
    // numbers.
    const std::size_t texts = nameColumns.size();
    const Table found = state_->find(table, columns);
    std::vector<std::string> expressions = found.columns;
    for (std::size_t i = texts; i < columns.size(); ++i) expressions[i] = numberIn(found, expressions[i]);
    Statement statement(state_->connection);
    statement.run("SELECT " + list(expressions) + " FROM " + found.name + found.order());
    QueryRows rows(statement, texts);
    for (int row = 1; rows.next(); ++row) {
      for (std::size_t i = 0; i < texts; ++i) {
        std::string_view name = rows.text(i);
        // For a name of blanks only, find_first_not_of gives npos; the minimum then removes the
        // whole text, and it counts as empty.
        name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));
        if (name.empty()) throw emptyCell("name", table, columns[i], row);
        // Names and numbers are appended row by row, so after an error they still hold what came
        // before it.
        addField(names, name);
      }
      for (std::size_t i = texts; i < columns.size(); ++i) {
        const std::optional<double> number = rows.number(i);
        if (!number) throw emptyCell("number", table, columns[i], row);
        numbers.push_back(*number);
      }
    }
  };
  return succeeds(readRows, state_->password, error);
}

bool OdbcLink::write(const std::string& table, const std::vector<std::string>& columns,
                     std::span<const ColumnValue> values, bool fillRest, int& rows, std::string& error) {
  // Set first, so that a failure to find the table leaves a count of 0.
  rows = 0;
  return succeeds(
      [&] {
        const Table found = state_->find(table, columns);
        updateRows(state_->connection, found, values, fillRest, rows);
      },
      state_->password, error);
}

}  // namespace karst
