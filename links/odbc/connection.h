// ODBC's handles as objects that free themselves. What fails throws OdbcError with the server's words.
#pragma once

#include <sql.h>
#include <sqlext.h>

#include <array>
#include <stdexcept>
#include <string>
#include <string_view>

namespace karst {

struct OdbcError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

class Connection {
 public:
  Connection();
  ~Connection();
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  bool ready() const { return handle_ != nullptr; }
  void open(const std::string& source, const std::string& user, const std::string& password);
  bool isLost() const;  ///< whether the driver has found that the server is gone
  std::string information(SQLUSMALLINT item) const;
  SQLHDBC handle() const { return handle_; }

 private:
  void close();

  SQLHENV environment_ = nullptr;
  SQLHDBC handle_ = nullptr;
  bool open_ = false;
};

/// Rolled back unless commit() was called.
class Transaction {
 public:
  explicit Transaction(const Connection& connection);
  ~Transaction();
  Transaction(const Transaction&) = delete;
  Transaction& operator=(const Transaction&) = delete;
  void commit();

 private:
  SQLHDBC connection_;
};

class Statement {
 public:
  explicit Statement(const Connection& connection);
  ~Statement();
  Statement(const Statement&) = delete;
  Statement& operator=(const Statement&) = delete;

  SQLHSTMT handle() const { return handle_; }
  void check(SQLRETURN result) const;

  void run(const std::string& sql);
  void prepare(const std::string& sql);

  /// The value for the next '?' of the prepared statement. It must last until execute() has run.
  void bind(const double& number);
  void bind(std::string_view text);

  /// Runs the prepared statement with the bound values and returns how many rows it changed.
  SQLLEN execute();

 private:
  void bind(SQLSMALLINT kind, SQLSMALLINT type, const void* value, SQLLEN size);

  SQLHSTMT handle_ = nullptr;
  std::array<SQLLEN, 1000> sizes_;  ///< of the bound values
  std::size_t bound_ = 0;
};

}  // namespace karst
