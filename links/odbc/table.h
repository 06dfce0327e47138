// A table as statements name it.
#pragma once

#include <string>
#include <vector>

#include "links/odbc/connection.h"

namespace karst {

/// A part of the rows' key, which identifies a row and gives their order.
struct RowKey {
  std::string value;        ///< in a statement
  std::string placeholder;  ///< what the value is compared with
};

struct Table {
  std::string name;
  std::vector<std::string> columns;  ///< those asked for
  std::vector<RowKey> key;           ///< none where rows can't be told apart
  bool movesRows = false;            ///< whether the key of a row changes whenever the row does
  std::string lockStatement;         ///< statement that locks the table for other writers
  bool takesLists = false;           ///< whether one UPDATE can take the values of many rows as lists
  bool isDynamicallyTyped = false;   ///< whether a column of numbers may hold texts as well
  bool countsChangesOnly = false;  ///< whether an UPDATE doesn't count rows that have the new values already

  /// " ORDER BY" the key.
  std::string order() const;
};

/// Looks a table and its columns up in the catalogue; throws OdbcError when something isn't there.
Table findTable(const Connection& connection, const std::string& name,
                const std::vector<std::string>& columns);

/// Items with ", " between them.
std::string list(const std::vector<std::string>& items);

}  // namespace karst
