/*
 * Runs the ODBC link against real SQLite and PostgreSQL sources set up for this program. Sources
 * writes the configuration and starts the server; the fixture then opens two connections, one to
 * prepare and inspect tables with SQL of its own and one for the link under test, and builds the
 * table plants anew before each test. Its helpers turn the link's flat buffers into vectors and
 * leave any message in error. The tests at the end do without the fixture and make their own
 * connections.
 */
#include "links/odbc/odbc_link.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "links/odbc/connection.h"
#include "tests/own_folder.h"

using namespace karst;

/// The driver for PostgreSQL leaks a list, which nobody can tell from ours once the driver is unloaded.
extern "C" const char* __asan_default_options() {
  // The sanitizer calls this function by its name at startup; its other memory checks stay on.
  return "detect_leaks=0";
}

namespace {

using Numbers = std::vector<double>;
using Names = std::vector<std::string>;

/// Data sources of this program alone: an SQLite file, and a PostgreSQL server that starts with the first
/// connection.
class Sources {
 public:
  Sources() {
    std::ofstream(ownFolder() + "odbc.ini")
        << "[SQLite]\nDriver=SQLite3\nDatabase=" << ownFolder() << "plan.db\nSyncPragma=OFF\nTimeout=2000\n"
        << "[PostgreSQL]\nDriver=PostgreSQL Unicode\nDatabase=postgres\n"
        << "Username=planner\nServername=" << server_ << "\n";
    // The driver manager finds its data sources through this variable, so it must be set before
    // the first connection.
    setenv("ODBCINI", (ownFolder() + "odbc.ini").c_str(), 1);
  }
  ~Sources() {
    // pclose closes the script's input and then waits for it to end. A script that went on after
    // that would hold up the end of the program.
    if (running_ != nullptr) pclose(running_);
  }

  void start(const std::string& source) {
    if (source != "PostgreSQL" || running_ != nullptr) return;
    const std::string script = TESTS "/odbc/postgresql.sh";
    running_ = popen((script + " " + server_).c_str(), "w");
    // Waits up to 600 times 100 ms, one minute, for the file that signals a running server.
    // Running out of time is not reported here; the connection in SetUp fails then.
    for (int i = 0; i < 600 && !std::filesystem::exists(server_ + "/ready"); ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
  }

 private:
  // One path with three uses: the server name in odbc.ini, the argument of the script and the
  // folder of the ready file. Being a member, it is set before the constructor's body writes it
  // out.
  const std::string server_ = ownFolder() + "server";
  std::FILE* running_ = nullptr;
};

class Database : public testing::TestWithParam<const char*> {
 protected:
  static Sources& sources() {
    // Shared by the tests of the fixture, so the server starts once. ownFolder() is first called
    // while this object is built, so its folder is finished earlier and removed later: the server
    // stops before its files go.
    static Sources all;
    return all;
  }

  // Being a separate connection, it sees what the link has written only after a commit.
  Connection plain;
  OdbcLink link;
  std::string error;

  void SetUp() override {
    sources().start(GetParam());
    ASSERT_NO_THROW(plain.open(GetParam(), "", ""));
    ASSERT_TRUE(link.connect(GetParam(), "", "", error)) << error;
    run("DROP TABLE IF EXISTS plants");
    run("CREATE TABLE plants (name VARCHAR(80), \"unit cost\" DOUBLE PRECISION, load INTEGER)");
    // Row 2 has no load, and tests expect that row number in messages. The costs are compared
    // exactly, so 0.1 and 1e-300 must come back without losing a digit.
    run("INSERT INTO plants VALUES ('Ulm', 0.1, 1), ('New York', 12.5, NULL), ('Pau', 1e-300, 3)");
  }

  void run(const std::string& sql) { Statement(plain).run(sql); }

  // Values come row by row across the columns. A failed read gives an empty list, so tests that
  // expect one look at error as well.
  Numbers numbers(const std::string& table, const Names& columns) {
    Numbers values;
    std::vector<char> none;
    error.clear();
    return link.read(table, {}, columns, none, values, error) ? values : Numbers{};
  }

  Names names(const std::string& table, const Names& columns) {
    std::vector<char> fields;
    Numbers none;
    error.clear();
    Names texts;
    if (!link.read(table, columns, {}, fields, none, error)) return texts;
    for (std::size_t i = 0; i < fields.size(); i += OdbcLink::NAME_WIDTH) {
      const std::string field(&fields[i], OdbcLink::NAME_WIDTH);
      // Fields have a fixed width and are padded with blanks. For a blank field find_last_not_of
      // returns npos, npos + 1 is 0, and the text is empty.
      texts.push_back(field.substr(0, field.find_last_not_of(' ') + 1));
    }
    return texts;
  }

  /// How many rows the table has; -1 after an error.
  int write(const Names& columns, const std::vector<ColumnValue>& values, bool fillRest = false) {
    int rows = 0;
    error.clear();
    // The table was created as plants, so the capitals also check that case does not matter.
    return link.write("PLANTS", columns, values, fillRest, rows, error) ? rows : -1;
  }
};

INSTANTIATE_TEST_SUITE_P(On, Database, testing::Values("SQLite", "PostgreSQL"),
                         [](const auto& info) { return std::string(info.param); });

TEST_P(Database, ReadsRowsAsTheTableWasFilled) {
  EXPECT_EQ(names("PLANTS", {"Name"}), (Names{"Ulm", "New York", "Pau"})) << error;
  // The load 1 of row 1 passes as a name; the NULL in row 2 makes the whole read fail.
  EXPECT_EQ(names("plants", {"load", "name"}), Names{});
  EXPECT_EQ(error, "Table plants has no name in column load, row 2.");
  EXPECT_EQ(numbers("plants", {"Unit Cost"}), (Numbers{0.1, 12.5, 1e-300})) << error;
  EXPECT_EQ(numbers("plants", {"LOAD"}), Numbers{});
  EXPECT_EQ(error, "Table plants has no number in column LOAD, row 2.");
  EXPECT_EQ(numbers("plants", {"name"}), Numbers{});
  EXPECT_EQ(error, "Table plants has no number in column name, row 1.");
}

TEST_P(Database, NamesFromOutsideNeverChangeAStatement) {
  // Inside a quoted SQL name a doubled quote stands for one quote, so this table is called a"b.c,
  // and the dot is part of the name.
  run("DROP TABLE IF EXISTS \"a\"\"b.c\"");
  run("CREATE TABLE \"a\"\"b.c\" (\"x\"\"; DROP TABLE plants\" INTEGER)");
  run("INSERT INTO \"a\"\"b.c\" VALUES (7)");
  EXPECT_EQ(numbers("a\"b.c", {"x\"; DROP TABLE plants"}), Numbers{7}) << error;
  EXPECT_EQ(numbers("plants; DROP TABLE plants", {"load"}), Numbers{});
  EXPECT_EQ(error, "There is no table plants; DROP TABLE plants.");
  EXPECT_EQ(numbers("plants", {"no_such"}), Numbers{});
  EXPECT_EQ(error, "Table plants has no column no_such.");
  EXPECT_EQ(write({"name"}, {"'); DROP TABLE plants; --"}), 3) << error;
  EXPECT_EQ(names("plants", {"name"}).front(), "'); DROP TABLE plants; --");
}

TEST_P(Database, WritesAllOrNothing) {
  // Four values for two columns fill two rows. The third row keeps its contents, and the result is
  // still 3, the rows of the table.
  EXPECT_EQ(write({"name", "unit cost"}, {"Zürich", 1.0 / 3, "B", 0.1 + 0.2}), 3) << error;
  EXPECT_EQ(names("plants", {"name"}), (Names{"Zürich", "B", "Pau"}));
  const std::string marks = R"({"a\b", 'c',NULL})";
  EXPECT_EQ(write({"name"}, {marks, "NULL"}), 3) << error;
  EXPECT_EQ(names("plants", {"name"}), (Names{marks, "NULL", "Pau"}));
  EXPECT_EQ(numbers("plants", {"unit cost"}), (Numbers{1.0 / 3, 0.1 + 0.2, 1e-300}));

  EXPECT_EQ(write({"unit cost"}, {1.0, 2.0, 3.0, 4.0}), 3) << "one value too many: nothing is written";
  run("CREATE UNIQUE INDEX one_name ON plants (name)");
  // The second "C" breaks the unique index after the first row was accepted, so the costs checked
  // below show whether that row was taken back too.
  EXPECT_EQ(write({"unit cost", "name"}, {5.0, "C", 6.0, "C"}), -1);
  EXPECT_NE(error, "");
  EXPECT_EQ(numbers("plants", {"unit cost"}), (Numbers{1.0 / 3, 0.1 + 0.2, 1e-300}));

  // With fillRest, row 1 gets 4 and the rows without a value get NULL, which is why exactly two
  // rows are fetched below.
  EXPECT_EQ(write({"load"}, {4.0}, true), 3) << error;
  Statement rest(plain);
  rest.run("SELECT name FROM plants WHERE load IS NULL");
  EXPECT_EQ(SQLFetch(rest.handle()), SQL_SUCCESS);
  EXPECT_EQ(SQLFetch(rest.handle()), SQL_SUCCESS);
  EXPECT_EQ(SQLFetch(rest.handle()), SQL_NO_DATA);
}

TEST_P(Database, BooleansAndTextsTakeARoundedOne) {
  if (GetParam() == std::string("SQLite")) GTEST_SKIP() << "it has no booleans";
  run("ALTER TABLE plants ADD COLUMN open BOOLEAN");
  const double one = 0.9999999999999997;  // of a linear model
  // The values make three rows. As a boolean the rounded one must be true; as text it becomes 1,
  // while 100000.0 must not turn into 1e+05 and 0.30000000000000004 shortens to 0.3.
  EXPECT_EQ(write({"open", "name"}, {one, one, 0.0, 100000.0, one, 0.1 + 0.2}), 3) << error;
  EXPECT_EQ(names("plants", {"name"}), (Names{"1", "100000", "0.3"}));
  Statement open(plain);
  open.run("SELECT name FROM plants WHERE open");
  EXPECT_EQ(SQLFetch(open.handle()), SQL_SUCCESS);
  EXPECT_EQ(SQLFetch(open.handle()), SQL_SUCCESS);
  EXPECT_EQ(SQLFetch(open.handle()), SQL_NO_DATA);
}

// PostgreSQL stores an updated row as a new version, so a plain SELECT may return rows in another
// order afterwards. Names and values are matched by position, so a changed order would put values
// into the wrong rows.
TEST_P(Database, RowsStayInOrderHoweverOftenTheyAreWritten) {
  constexpr double rounding = 1e-12;  // of a solver, for a column of whole numbers
  for (int i = 0; i < 20; ++i) {
    ASSERT_EQ(write({"load"}, {1.0 * i, 2.0 * i - rounding}), 3) << error;
    ASSERT_EQ(names("plants", {"name"}), (Names{"Ulm", "New York", "Pau"})) << i;
  }
}

TEST_P(Database, TakesTheValuesOfAllWhoWriteAtOnce) {
  std::vector<std::thread> writers;
  for (const char* column : {"load", "unit cost"})
    writers.emplace_back([column] {
      // Each thread has its own link and its own error, which hides the one of the fixture. Both
      // threads write the same three rows, so one may have to wait for the other and must not fail
      // for it.
      OdbcLink own;
      std::string error;
      int rows = 0;
      ASSERT_TRUE(own.connect(GetParam(), "", "", error)) << error;
      for (int i = 0; i < 10; ++i)
        EXPECT_TRUE(
            own.write("plants", {column}, std::vector<ColumnValue>{1.0, 2.0, 3.0}, false, rows, error))
            << error;
    });
  for (std::thread& writer : writers) writer.join();
  EXPECT_EQ(numbers("plants", {"load", "unit cost"}), (Numbers{1, 1, 2, 2, 3, 3})) << error;
}

TEST_P(Database, ReadsViewsAndDoesNotWriteThem) {
  run("DROP VIEW IF EXISTS cheap");
  run("CREATE VIEW cheap AS SELECT name, \"unit cost\" AS cost FROM plants WHERE \"unit cost\" < 1");
  EXPECT_EQ(numbers("cheap", {"cost"}), (Numbers{0.1, 1e-300})) << error;
  int rows = 0;
  EXPECT_FALSE(link.write("cheap", {"cost"}, std::vector<ColumnValue>{1.0}, false, rows, error));
  // PostgreSQL refuses to drop a table that a view depends on, so a view left behind would stop
  // the next SetUp.
  run("DROP VIEW cheap");
}

TEST_P(Database, ComesBackWhenTheServerHasEndedTheConnection) {
  if (GetParam() == std::string("SQLite")) GTEST_SKIP() << "there is no server";
  // Ends the other sessions, the link's among them, but not the one that runs the statement. The
  // next write must connect again without the caller noticing.
  run("SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE pid <> pg_backend_pid()");
  EXPECT_EQ(write({"load"}, {4.0}), 3) << error;
  EXPECT_EQ(names("plants", {"name"}).size(), 3) << error;
}

TEST_P(Database, RowsOfPartitionsAreReadAndNotMixedUp) {
  if (GetParam() == std::string("SQLite")) GTEST_SKIP() << "it has none";
  // CASCADE also removes more_lots, which inherits from lots and would otherwise block the drop.
  run("DROP TABLE IF EXISTS lots CASCADE");
  run("CREATE TABLE lots (size INTEGER)");
  run("CREATE TABLE more_lots () INHERITS (lots)");
  run("INSERT INTO lots VALUES (1), (2)");
  run("INSERT INTO more_lots VALUES (3)");
  EXPECT_EQ(numbers("lots", {"size"}), (Numbers{1, 2, 3})) << error;
  int rows = 0;
  EXPECT_FALSE(link.write("lots", {"size"}, std::vector<ColumnValue>{1.0}, false, rows, error));
  EXPECT_NE(error.find("no key"), std::string::npos) << error;
}

/// SQLite keeps anything in a column of numbers.
TEST(OdbcLink, TextsAreNoNumbersWhateverTheirColumn) {
  // Sets ODBCINI, so it must come before the connections: when this test runs alone, the fixture
  // has not done it.
  Sources sources;
  Connection plain;
  plain.open("SQLite", "", "");
  OdbcLink link;
  std::string error;
  ASSERT_TRUE(link.connect("SQLite", "", "", error)) << error;
  // SQLite turns a text such as '7' into a number when it goes into an INTEGER column, but keeps
  // these five as texts. The valid 7 in row 1 makes the message prove that it counts rows.
  for (const char* text : {"1,5", "2024-01-05", "inf", "", "x"}) {
    Statement(plain).run("DROP TABLE IF EXISTS figures");
    Statement(plain).run("CREATE TABLE figures (size INTEGER)");
    Statement(plain).run(std::string("INSERT INTO figures VALUES (7), ('") + text + "')");
    std::vector<char> none;
    Numbers values;
    EXPECT_FALSE(link.read("figures", {}, {"size"}, none, values, error)) << text;
    EXPECT_EQ(error, "Table figures has no number in column size, row 2.");
  }
}

TEST(OdbcLink, LockedFileIsCalledLocked) {
  Sources sources;
  Connection other;
  other.open("SQLite", "", "");
  OdbcLink link;
  std::string error;
  ASSERT_TRUE(link.connect("SQLite", "", "", error)) << error;
  Statement(other).run("CREATE TABLE IF NOT EXISTS figures (size INTEGER)");
  // Shuts out other connections until the ROLLBACK. The link connected earlier, so it is the read
  // that meets the lock.
  Statement(other).run("BEGIN EXCLUSIVE");
  std::vector<char> none;
  Numbers values;
  EXPECT_FALSE(link.read("figures", {}, {"size"}, none, values, error));
  EXPECT_NE(error.find("locked"), std::string::npos) << error;
  Statement(other).run("ROLLBACK");
}

TEST(OdbcLink, NoErrorTellsThePassword) {
  OdbcLink link;
  std::string error;
  EXPECT_TRUE(link.ready());
  // The password consists of words from the driver manager's own message, "Data source name not
  // found". Once it is masked, "*** name not found" remains, which shows that the replacement took
  // place.
  EXPECT_FALSE(link.connect("no such source", "planner", "Data source", error));
  EXPECT_NE(error.find("*** name not found"), std::string::npos) << error;
}

}  // namespace
