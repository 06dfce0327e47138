#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "links/odbc/connection.h"

namespace karst {

/// The rows that a statement gives, fetched many at a time. Its first columns are texts, the others numbers.
class QueryRows {
 public:
  explicit QueryRows(Statement& statement, std::size_t texts = ALL);
  ~QueryRows();
  QueryRows(const QueryRows&) = delete;
  QueryRows& operator=(const QueryRows&) = delete;

  bool next();

  bool isNull(std::size_t column) const { return columns_[column].sizes[row_] == SQL_NULL_DATA; }

  /// Of a text: at most TEXT_SIZE characters; empty for NULL.
  std::string_view text(std::size_t column) const;

  /// Of a number: nothing for NULL and whatever else is no finite number.
  std::optional<double> number(std::size_t column) const;

  std::size_t columns() const { return columns_.size(); }
  const std::string& name(std::size_t column) const { return columns_[column].name; }
  bool isWholeNumber(std::size_t column) const;

  static constexpr SQLLEN TEXT_SIZE = 255;

 private:
  static constexpr SQLULEN ROWS = 500;
  static constexpr std::size_t ALL = -1;

  struct Column {
    std::string name;
    SQLSMALLINT type = 0;
    bool binary = false;  ///< numbers that come as such, with all their digits
    std::vector<double> numbers;
    std::vector<char> texts;
    std::vector<SQLLEN> sizes;
  };

  Statement& statement_;
  std::vector<Column> columns_;
  SQLULEN fetched_ = 0;
  SQLULEN row_ = 0;
};

}  // namespace karst
