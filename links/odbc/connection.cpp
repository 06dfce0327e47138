/*
 * Wraps ODBC's environment, connection, transaction and statement handles, and turns failed calls
 * into OdbcError with the driver's messages. A Connection comes first, since the other two work on
 * its handle and must end before it. A statement is prepared, gets its values one by one through
 * bind(), and execute() then lets the driver read them from where they are.
 */
#include "links/odbc/connection.h"

#include <cstdint>

namespace karst {

namespace {

SQLCHAR* chars(std::string_view text) {
  return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text.data()));
}
SQLSMALLINT length(std::string_view text) {
  return static_cast<SQLSMALLINT>(text.size());
}

/// All that a handle has to say about its last call.
std::string diagnosis(SQLSMALLINT kind, SQLHANDLE handle) {
  std::string texts;
  SQLCHAR state[6], text[SQL_MAX_MESSAGE_LENGTH];
  SQLINTEGER native = 0;
  SQLSMALLINT size = 0;
  // Records count from 1; the loop ends at the first number for which there is none.
  for (SQLSMALLINT i = 1;
       SQL_SUCCEEDED(SQLGetDiagRec(kind, handle, i, state, &native, text, sizeof text, &size)); ++i) {
    if (!texts.empty()) texts += ' ';
    texts += reinterpret_cast<const char*>(text);
  }
  return texts.empty() ? "The ODBC driver gives no reason." : texts;
}

void check(SQLRETURN result, SQLSMALLINT kind, SQLHANDLE handle) {
  // SQL_NO_DATA isn't a failure: ODBC 3 gives it for an UPDATE or DELETE that finds no row.
  if (!SQL_SUCCEEDED(result) && result != SQL_NO_DATA) throw OdbcError(diagnosis(kind, handle));
}

// ODBC takes integer attributes through a pointer argument.
SQLPOINTER asPointer(std::uintptr_t value) {
  return reinterpret_cast<SQLPOINTER>(value);
}

}  // namespace

Connection::Connection() {
  if (!SQL_SUCCEEDED(SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment_))) return;
  // The version has to be set before a connection can be allocated from the environment.
  SQLSetEnvAttr(environment_, SQL_ATTR_ODBC_VERSION, asPointer(SQL_OV_ODBC3), 0);
  if (!SQL_SUCCEEDED(SQLAllocHandle(SQL_HANDLE_DBC, environment_, &handle_))) handle_ = nullptr;
}

// The order is fixed: disconnect, then free the connection, then the environment it came from.
Connection::~Connection() {
  close();
  if (handle_ != nullptr) SQLFreeHandle(SQL_HANDLE_DBC, handle_);
  if (environment_ != nullptr) SQLFreeHandle(SQL_HANDLE_ENV, environment_);
}

void Connection::close() {
  if (open_) SQLDisconnect(handle_);
  open_ = false;
}

void Connection::open(const std::string& source, const std::string& user, const std::string& password) {
  close();
  // If this throws, open_ stays false and close() won't disconnect.
  check(SQLConnect(handle_, chars(source), length(source), chars(user), length(user), chars(password),
                   length(password)),
        SQL_HANDLE_DBC, handle_);
  open_ = true;
}

bool Connection::isLost() const {
  SQLUINTEGER dead = SQL_CD_FALSE;
  return SQL_SUCCEEDED(
             SQLGetConnectAttr(handle_, SQL_ATTR_CONNECTION_DEAD, &dead, SQL_IS_UINTEGER, nullptr)) &&
         dead == SQL_CD_TRUE;
}

// For items that ODBC gives as text; what exceeds 255 characters is cut.
std::string Connection::information(SQLUSMALLINT item) const {
  char text[256] = "";
  SQLSMALLINT size = 0;
  check(SQLGetInfo(handle_, item, text, sizeof text, &size), SQL_HANDLE_DBC, handle_);
  return text;
}

Transaction::Transaction(const Connection& connection) : connection_(connection.handle()) {
  check(SQLSetConnectAttr(connection_, SQL_ATTR_AUTOCOMMIT, asPointer(SQL_AUTOCOMMIT_OFF), SQL_IS_UINTEGER),
        SQL_HANDLE_DBC, connection_);
}

Transaction::~Transaction() {
  // After a commit there is nothing left to roll back. It must come before autocommit is switched
  // on, because that would commit open work.
  SQLEndTran(SQL_HANDLE_DBC, connection_, SQL_ROLLBACK);
  SQLSetConnectAttr(connection_, SQL_ATTR_AUTOCOMMIT, asPointer(SQL_AUTOCOMMIT_ON), SQL_IS_UINTEGER);
}

void Transaction::commit() {
  check(SQLEndTran(SQL_HANDLE_DBC, connection_, SQL_COMMIT), SQL_HANDLE_DBC, connection_);
}

Statement::Statement(const Connection& connection) {
  // There is no statement yet to ask, so the connection gives the reason.
  karst::check(SQLAllocHandle(SQL_HANDLE_STMT, connection.handle(), &handle_), SQL_HANDLE_DBC,
               connection.handle());
}

Statement::~Statement() {
  SQLFreeHandle(SQL_HANDLE_STMT, handle_);
}

void Statement::check(SQLRETURN result) const {
  karst::check(result, SQL_HANDLE_STMT, handle_);
}

void Statement::run(const std::string& sql) {
  check(SQLExecDirect(handle_, chars(sql), static_cast<SQLINTEGER>(sql.size())));
}

void Statement::prepare(const std::string& sql) {
  check(SQLPrepare(handle_, chars(sql), static_cast<SQLINTEGER>(sql.size())));
  bound_ = 0;
}

void Statement::bind(SQLSMALLINT kind, SQLSMALLINT type, const void* value, SQLLEN size) {
  // The driver reads the size when the statement runs, so it's kept in the object and not on the
  // stack. at() throws when there are more values than places.
  SQLLEN& kept = sizes_.at(bound_++);
  kept = size;
  // A width of 0 isn't valid for text, so an empty string is bound with 1.
  const SQLULEN width = type == SQL_VARCHAR && size > 0 ? size : 1;
  check(SQLBindParameter(handle_, static_cast<SQLUSMALLINT>(bound_), SQL_PARAM_INPUT, kind, type, width, 0,
                         const_cast<void*>(value), size, &kept));
}

void Statement::bind(const double& number) {
  bind(SQL_C_DOUBLE, SQL_DOUBLE, &number, sizeof number);
}
void Statement::bind(std::string_view text) {
  bind(SQL_C_CHAR, SQL_VARCHAR, text.data(), static_cast<SQLLEN>(text.size()));
}

SQLLEN Statement::execute() {
  // Reset before running, so the next bind() starts at the first '?' again even if this fails.
  bound_ = 0;
  check(SQLExecute(handle_));
  SQLLEN rows = 0;
  check(SQLRowCount(handle_, &rows));
  return rows;
}

}  // namespace karst
