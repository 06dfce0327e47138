#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace karst {

/// What goes into a column of one row.
using ColumnValue = std::variant<double, std::string_view>;

/// A connection to a data source. Calls return whether they did all that was asked; when not, `error` says
/// why, in the server's words where it has any, and never holds the password.
///
/// Tables ("PLANTS", "PLANNING.PLANTS") and columns are looked up before a statement is made, as written or
/// else without regard to case. Values travel row by row, all columns of a row together, in the order in
/// which the table was filled, where the database can tell it.
///
/// Its calls are virtual so that the engine can use a link that lives in a library loaded later
/// (karndb3.cpp).
class OdbcLink {
 public:
  static constexpr std::size_t NAME_WIDTH = 64;  ///< characters of a name field, blanks at its end

  OdbcLink();
  virtual ~OdbcLink();
  OdbcLink(const OdbcLink&) = delete;
  OdbcLink& operator=(const OdbcLink&) = delete;

  /// Whether ODBC itself is installed.
  virtual bool ready() const;

  /// Connects, in place of any connection before.
  virtual bool connect(const std::string& source, const std::string& user, const std::string& password,
                       std::string& error);

  /// Reads columns of texts, which become name fields, and columns of numbers: with one statement, so that
  /// they belong together even while others change the table. An empty text is an error, as is a cell without
  /// a number.
  virtual bool read(const std::string& table, const std::vector<std::string>& nameColumns,
                    const std::vector<std::string>& numberColumns, std::vector<char>& names,
                    std::vector<double>& numbers, std::string& error);

  /// Puts values into rows that the table has, from its first on: in one transaction. `rows` is the number of
  /// rows of the table; with fewer than the values need nothing is written, and the result is true: compare
  /// them. `fillRest` sets the columns to NULL in all further rows.
  virtual bool write(const std::string& table, const std::vector<std::string>& columns,
                     std::span<const ColumnValue> values, bool fillRest, int& rows, std::string& error);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace karst
