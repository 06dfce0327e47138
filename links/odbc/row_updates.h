#pragma once

#include <span>

#include "links/odbc/odbc_link.h"
#include "links/odbc/table.h"

namespace karst {

/// OdbcLink::write for a table that was found.
void updateRows(const Connection& connection, const Table& table, std::span<const ColumnValue> values,
                bool fillRest, int& rows);

}  // namespace karst
