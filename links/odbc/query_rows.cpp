/*
 * Takes over a statement that already has a result and binds one buffer for each of its columns,
 * so that a single fetch fills up to 500 rows. Callers loop on next(), which steps through the
 * block and fetches another when it is used up; the getters read the current row and mean nothing
 * before the first next() returns true. The driver writes straight into this object's members, so
 * they must stay where they are until the destructor unbinds them.
 */
#include "links/odbc/query_rows.h"

#include <cmath>

#include "numerics/number_parser.h"

namespace karst {

namespace {

bool isWhole(SQLSMALLINT type) {
  return type == SQL_INTEGER || type == SQL_SMALLINT || type == SQL_TINYINT || type == SQL_BIGINT;
}

bool isBinaryNumber(SQLSMALLINT type) {
  return isWhole(type) || type == SQL_DOUBLE || type == SQL_FLOAT || type == SQL_REAL || type == SQL_BIT;
}

}  // namespace

QueryRows::QueryRows(Statement& statement, std::size_t texts) : statement_(statement) {
  const SQLHSTMT handle = statement.handle();
  const auto set = [&](SQLINTEGER attribute, const void* value) {
    statement.check(SQLSetStmtAttr(handle, attribute, const_cast<void*>(value), 0));
  };
  set(SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<void*>(ROWS));
  set(SQL_ATTR_ROWS_FETCHED_PTR, &fetched_);

  SQLSMALLINT count = 0;
  statement.check(SQLNumResultCols(handle, &count));
  columns_.resize(count);
  for (SQLSMALLINT i = 0; i < count; ++i) {
    Column& column = columns_[i];
    char name[256] = "";
    SQLSMALLINT length = 0, digits = 0, nullable = 0;
    SQLULEN size = 0;
    statement.check(SQLDescribeCol(handle, i + 1, reinterpret_cast<SQLCHAR*>(name), sizeof name, &length,
                                   &column.type, &size, &digits, &nullable));
    column.name = name;
    // Other numeric types, such as decimals, arrive as text and are parsed in number(). With
    // `texts` left at ALL, no index reaches it and every column is text.
    column.binary = static_cast<std::size_t>(i) >= texts && isBinaryNumber(column.type);
    column.sizes.resize(ROWS);
    void* buffer = nullptr;
    if (column.binary) {
      column.numbers.resize(ROWS);
      buffer = column.numbers.data();
    } else {
      column.texts.resize(ROWS * (TEXT_SIZE + 1));
      buffer = column.texts.data();
    }
    statement.check(SQLBindCol(handle, i + 1, column.binary ? SQL_C_DOUBLE : SQL_C_CHAR, buffer,
                               column.binary ? sizeof(double) : TEXT_SIZE + 1, column.sizes.data()));
  }
}

QueryRows::~QueryRows() {
  SQLFreeStmt(statement_.handle(), SQL_CLOSE);
  SQLFreeStmt(statement_.handle(), SQL_UNBIND);
}

bool QueryRows::next() {
  // At first both are 0, so 1 < 0 fails and the first call fetches.
  if (++row_ < fetched_) return true;
  row_ = 0;
  fetched_ = 0;
  const SQLRETURN result = SQLFetch(statement_.handle());
  statement_.check(result);
  return result != SQL_NO_DATA && fetched_ > 0;
}

bool QueryRows::isWholeNumber(std::size_t column) const {
  return isWhole(columns_[column].type);
}

std::string_view QueryRows::text(std::size_t column) const {
  if (isNull(column)) return {};
  // Rows lie 256 bytes apart: row 2 starts at byte 512. The view lasts until next() fetches again.
  return columns_[column].texts.data() + row_ * (TEXT_SIZE + 1);
}

std::optional<double> QueryRows::number(std::size_t column) const {
  if (isNull(column)) return std::nullopt;
  double number = 0;
  if (columns_[column].binary) {
    number = columns_[column].numbers[row_];
  } else {
    std::string_view digits = text(column);
    digits = digits.substr(0, digits.find_last_not_of(" \t") + 1);  // the column may have a fixed width
    const ParsedNumber parsed = parseLeadingNumber(digits);
    // "12 kg" parses only 2 of 5 characters, so it counts as no number; so does a blank cell.
    if (parsed.length == 0 || parsed.length != digits.size()) return std::nullopt;
    number = parsed.value;
  }
  if (!std::isfinite(number)) return std::nullopt;
  return number;
}

}  // namespace karst
