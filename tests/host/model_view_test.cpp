/*
 * Exercises the calls through which a host inspects a model after a solve: names, values, sets,
 * chart labels, matrix, tables, workbook export, items and scripts. The fixture solves one small
 * transport model before each test, and many tests then replace it by calling load and run again.
 * Calls follow one pattern: inputs go by address, results come back in the caller's buffers or as
 * integer handles that block() turns into addresses. The helpers place marker characters behind
 * their buffers, so a call that writes one byte too many fails the test. Expected numbers depend
 * on the model loaded last, so the order of load, run and read matters.
 */
#include <dlfcn.h>

#include <cstring>
#include <numeric>

#include "tests/host/host_test.h"

// A host reads a solved model piece by piece, as a window does that shows it.

namespace {

using Strings = std::vector<std::string>;
using Numbers = std::vector<double>;

// Holds the solved model and the readers that tests share. The readers contain expectations of
// their own, so even a test that only compares their results also checks status codes, terminators
// and buffer ends.
class ModelView : public HostTest {
 protected:
  // The base part must come first, as it initialises the state and hands over the pool that load
  // and run use.
  void SetUp() override {
    HostTest::SetUp();
    load(
        "TITLE SHIP;\r\n"
        "SETS:\r\n PLANTS /P1, P2/: CAP;\r\n CITIES /C1, C2, C3/: NEED;\r\n"
        " ROUTES( PLANTS, CITIES): COST, SHIP;\r\nENDSETS\r\n"
        "DATA:\r\n CAP = 10 20;\r\n NEED = 5 10 10;\r\n COST = 1 4 9 4 5 6;\r\nENDDATA\r\n"
        "[TOTAL] MIN = @SUM( ROUTES: COST * SHIP) + EXTRA;\r\n"
        "@FOR( CITIES( J): [MEET] @SUM( PLANTS( I): SHIP( I, J)) >= NEED( J));\r\n"
        "@FOR( PLANTS( I): [LIMIT] @SUM( CITIES( J): SHIP( I, J)) <= CAP( I));\r\n"
        "EXTRA + SHIP( 1, 3) >= 1;\r\n");
    // The optimum is 5*1 + 5*4 + 5*5 + 10*6 = 110 for the shipments plus 1 for EXTRA, thus 111.
    // The assertion is fatal, so a wrong solve stops the test before its body reads meaningless
    // values.
    const std::string log = run(SOLVE);
    ASSERT_NE(log.find("111.0000"), std::string::npos) << log;
  }

  // Mode 0 reads an item. The preset -99 stays visible when the call leaves the integer alone, as
  // it does for an item that holds a real number.
  int item(int number) {
    const int get = 0;
    int value = -99;
    double real = -99;
    LINKTOKARN(pool.data(), state, &get, &number, &real, &value);
    return value;
  }

  // Reads names 1 to count through any call of this signature. The engine pads all 64 characters
  // with blanks and reports the true length apart, so the string is built from that length; the
  // 65th byte is the terminator set here.
  template <class Name>
  Strings names(Name name, int count) {
    Strings result;
    for (int i = 1; i <= count; ++i) {
      char text[65] = "";
      int length = -1;
      name(pool.data(), state, &i, text, 64, &length);
      result.emplace_back(text, static_cast<std::size_t>(length));
      EXPECT_EQ(std::strlen(text), 64U);  // filled up with blanks
    }
    // The number just past the end must give length 0 and leave the buffer alone. This also proves
    // that count is the whole number of objects and not merely a part of them.
    int unknown = count + 1, length = -1;
    char untouched[65] = "X";
    name(pool.data(), state, &unknown, untouched, 64, &length);
    EXPECT_EQ(length, 0);
    EXPECT_STREQ(untouched, "X");
    return result;
  }

  // Splits a list in which a null character ends each text. Characters behind the last null are
  // dropped, and two nulls in a row give an empty text: "C1\0\0" becomes "C1" and "".
  static Strings cut(const std::string& list) {
    Strings texts;
    for (std::size_t start = 0, end; (end = list.find('\0', start)) != std::string::npos; start = end + 1)
      texts.push_back(list.substr(start, end - start));
    return texts;
  }

  /// Names of a row's or an attribute's elements, through a buffer that they fill exactly.
  template <class Read>
  Strings elements(Read read, int number, int relevant, int tooSmall) {
    // The first call offers no room, so it fails with tooSmall unless there is nothing to write,
    // and leaves the needed size in size. The second call gets exactly that many bytes and must
    // succeed with the same count.
    int size = 0, count = -1, status = -1;
    char* none = nullptr;
    read(pool.data(), state, &number, &none, &size, &relevant, &count, &status);
    EXPECT_EQ(status, size == 0 ? 0 : tooSmall);
    std::string buffer(static_cast<std::size_t>(size) + 1, '#');
    char* start = buffer.data();
    const int expected = count;
    read(pool.data(), state, &number, &start, &size, &relevant, &count, &status);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(count, expected);
    EXPECT_EQ(buffer.back(), '#');
    buffer.pop_back();
    return cut(buffer);
  }

  // The call is not told how large the buffer is, so room must be at least the number of values it
  // can write. The result is then cut to the count reported.
  template <class Read>
  Numbers values(Read read, int number, int relevant, int room) {
    Numbers result(static_cast<std::size_t>(room));
    int count = -1, status = -1;
    read(pool.data(), state, &number, &relevant, &count, result.data(), &status);
    EXPECT_EQ(status, 0);
    result.resize(static_cast<std::size_t>(count));
    return result;
  }

  // On entry size is the room including the terminator, on return the length of the text without
  // it. A room of 3 thus holds "P2", and a room of 2 only "P".
  std::string member(int set, int number, int room) {
    std::string text(static_cast<std::size_t>(room) + 1, '#');
    int size = room;
    GETSETMEMBERNAME(pool.data(), state, &set, &number, &size, text.data(), room);
    EXPECT_EQ(text.back(), '#');
    EXPECT_EQ(text[static_cast<std::size_t>(size)], '\0');
    return text.substr(0, static_cast<std::size_t>(size));
  }

  // Turns a handle into the address of its block. Nothing checks T against the contents, so the
  // caller must know the element type and the length.
  template <class T>
  const T* block(int handle) {
    void* address = nullptr;
    GETBLKADDR(pool.data(), state, &handle, &address);
    return static_cast<const T*>(address);
  }

  static constexpr int SOLVE = 0, ALL = 0, RELEVANT = -1;
};

TEST_F(ModelView, NamesOfAllObjects) {
  EXPECT_EQ(names(GETSETNAME, item(77)), (Strings{"PLANTS", "CITIES", "ROUTES"}));
  EXPECT_EQ(names(GTATTR, item(32)), (Strings{"CAP", "NEED", "COST", "SHIP"}));
  EXPECT_EQ(names(GTSCLR, item(31)), Strings{"EXTRA"});
  // The last constraint has no name and is missing here; names() confirms that nothing follows
  // LIMIT.
  EXPECT_EQ(names(GTROWN, item(33)), (Strings{"TOTAL", "MEET", "LIMIT"}));
  EXPECT_LT(GETSCALARCLASS(pool.data(), state, "EXTRA", 5), 4);
  EXPECT_EQ(GETSCALARCLASS(pool.data(), state, "PLANTS", 6), -1);
}

TEST_F(ModelView, RowsAndAttributesWithTheirElements) {
  int number = 0;
  ASSERT_EQ(GETATTRLENGTH(pool.data(), state, "SHIP", 4, &number), 6);
  EXPECT_EQ(values(GETATTRVALUES, number, ALL, 6), (Numbers{5, 5, 0, 0, 5, 10}));
  // The relevant elements here are those that are not zero: of 5, 5, 0, 0, 5, 10 the third and
  // fourth drop out. Names and values must leave out the same elements so that they can be paired
  // by position.
  EXPECT_EQ(values(GETATTRVALUES, number, RELEVANT, 6), (Numbers{5, 5, 5, 10}));
  EXPECT_EQ(elements(GETATTRNAMES, number, RELEVANT, 1),
            (Strings{"SHIP( P1, C1)", "SHIP( P1, C2)", "SHIP( P2, C2)", "SHIP( P2, C3)"}));

  ASSERT_EQ(GETROWLENGTH(pool.data(), state, "LIMIT", 5, &number), 2);
  // P1 ships 5 + 5 of its 10 and has 0 left; P2 ships 5 + 10 of its 20 and has 5 left.
  EXPECT_EQ(values(GETROWVALUES, number, ALL, 2), (Numbers{0, 5}));
  EXPECT_EQ(elements(GETROWNAMES, number, ALL, 2), (Strings{"LIMIT( P1)", "LIMIT( P2)"}));
  EXPECT_EQ(elements(GETROWNAMES, number, RELEVANT, 2), Strings{"LIMIT( P2)"});

  // SHIP is an attribute and not a row, so the lookup sets number to 0. Reading with that number
  // gives status 1, and no place for values is needed.
  EXPECT_EQ(GETROWLENGTH(pool.data(), state, "SHIP", 4, &number), 0);
  EXPECT_EQ(number, 0);
  int count = -1, status = -1;
  GETROWVALUES(pool.data(), state, &number, &ALL, &count, nullptr, &status);
  EXPECT_EQ(status, 1);
}

TEST_F(ModelView, SetsWithTheirMembers) {
  const int plants = GETSETINDEX(pool.data(), state, "PLANTS", 6),
            routes = GETSETINDEX(pool.data(), state, "ROUTES", 6), none = 0;
  EXPECT_EQ(GETSETINDEX(pool.data(), state, "SHIP", 4), 0);
  EXPECT_EQ(GETSETLENGTH(pool.data(), state, &routes), 6);
  EXPECT_EQ(GETSETLENGTH(pool.data(), state, &none), 0);
  EXPECT_EQ(GETATTRSET(pool.data(), state, "SHIP", 4), routes);
  EXPECT_EQ(member(plants, 2, 3), "P2");
  EXPECT_EQ(member(plants, 2, 2), "P");
  EXPECT_EQ(member(routes, 6, 11), "( P2, C3)");
  // The room of 6 could still take "( P2," with its terminator, but a member is shortened before
  // the comma when the next name does not fit.
  EXPECT_EQ(member(routes, 6, 6), "( P2");  // no comma without what it announces
  EXPECT_EQ(member(routes, 6, 4), "( P");
  EXPECT_EQ(member(routes, 6, 3), "");
}

TEST_F(ModelView, LabelsForCharts) {
  const int ship = GETATTRINDEX(pool.data(), state, "SHIP", 4),
            need = GETATTRINDEX(pool.data(), state, "NEED", 4), arcs = 6, nodes = 7;
  // The first call has room for one byte; it must write nothing and return the size needed, which
  // the second call then offers in full. The count leaves out the empty text that closes the list.
  const auto labels = [&](int chart, std::vector<int> attributes, int& count) {
    int room = 1;
    char small[2] = "#";
    room = GETNODELABELS(pool.data(), state, &chart, attributes.data(), &room, small, 1, &count);
    EXPECT_EQ(small[0], '#');
    EXPECT_EQ(count, 0);
    std::string buffer(static_cast<std::size_t>(room), '#');
    GETNODELABELS(pool.data(), state, &chart, attributes.data(), &room, buffer.data(), room, &count);
    return cut(buffer);
  };
  int count = -1;
  EXPECT_EQ(labels(nodes, {need, need}, count), (Strings{"C1", "C2", "C3", ""}));
  EXPECT_EQ(count, 3);
  // All starting points come first, then all end points, both in the order of the elements of
  // SHIP. Six arcs therefore give 12 labels.
  EXPECT_EQ(labels(arcs, {ship, ship, ship, ship}, count),
            (Strings{"P1", "P1", "P1", "P2", "P2", "P2", "C1", "C2", "C3", "C1", "C2", "C3", ""}));
  EXPECT_EQ(count, 12);
  EXPECT_EQ(labels(arcs, {need, need, need, need}, count), Strings{});  // no arcs
  EXPECT_EQ(labels(nodes, {need, ship}, count), Strings{});             // of two sets

  int dimension = -1, room = 9;
  char buffer[10] = "#########";
  // Only the second index set of SHIP is listed. Three names of two characters with their nulls
  // fill the 9 bytes exactly, and no empty text closes this list. NEED has one dimension and
  // yields 0.
  EXPECT_EQ(GETINDEXSET(pool.data(), state, "SHIP", 4, &room, buffer, 9, &dimension, &count), 9);
  EXPECT_EQ(dimension, 2);
  EXPECT_EQ(count, 3);
  EXPECT_EQ(cut({buffer, 9}), (Strings{"C1", "C2", "C3"}));
  EXPECT_EQ(GETINDEXSET(pool.data(), state, "NEED", 4, &room, buffer, 9, &dimension, &count), 0);
  EXPECT_EQ(dimension, 1);
}

TEST_F(ModelView, Histogram) {
  const double data[] = {0, 1, 1, 4}, free = 0;
  const int n = 4;
  int bins = 0;
  // With bins at 0 and no arrays the call only chooses the number of bins; the second call fills
  // arrays of that size. The five arrays of reals share one buffer, so their contents mean nothing
  // here and only the counts are checked.
  const auto count = [&](int* counts, double* reals) {
    return GETHISTOGRAM(state, &n, data, nullptr, &free, &free, &bins, counts, reals, reals, reals, reals,
                        reals);
  };
  ASSERT_EQ(count(nullptr, nullptr), 0);
  ASSERT_GT(bins, 0);
  std::vector<int> counts(static_cast<std::size_t>(bins));
  Numbers ignored(counts.size());
  EXPECT_EQ(count(counts.data(), ignored.data()), 0);
  EXPECT_EQ(std::accumulate(counts.begin(), counts.end(), 0), n);
}

TEST_F(ModelView, ObjectsAsATree) {
  std::string tree;
  const int entries = GETOBJVWCOUNT(state);
  // Goes one step past the last entry to see kind and level -1 with an empty text. The unnamed row
  // appears as 7 because TOTAL is row 1, MEET takes rows 2 to 4 and LIMIT rows 5 and 6.
  for (int i = 1; i <= entries + 1; ++i) {
    int kind = 0, level = 0;
    char text[256] = "";
    GETOBJVWOBJ(pool.data(), state, &i, &kind, &level, text, sizeof text);
    tree += std::to_string(kind) + " " + std::to_string(level) + " " + text + "\n";
  }
  EXPECT_EQ(tree,
            "0 0 MODEL SHIP:\n1 1 SETS:\n6 2 PLANTS\n7 3 CAP\n6 2 CITIES\n7 3 NEED\n"
            "6 2 ROUTES( PLANTS, CITIES)\n7 3 COST\n7 3 SHIP\n17 1 ROWS:\n12 2 TOTAL\n12 2 MEET\n12 2 LIMIT\n"
            "13 2 <UNNAMED ROWS>\n12 3 7\n16 1 SCALARS:\n10 2 EXTRA\n-1 -1 \n");
}

TEST_F(ModelView, Matrix) {
  // Coefficients, RowIndices and Starts are consecutive items, 52 to 54, and their values are
  // handles rather than data.
  enum { Columns = 67, Rows = 68, ObjectiveRow = 27, Reversed = 65, Coefficients = 52, RowIndices, Starts };
  load("[R] X + 2*Y <= 4;\r\nMAX = 3*X + Y^2;\r\nY <= 1;\r\n");
  run(SOLVE);
  EXPECT_EQ(item(Columns), 2);
  EXPECT_EQ(item(Rows), 3);
  // The objective is row 1 although the text states it second, and it counts among the three rows.
  EXPECT_EQ(item(ObjectiveRow), 1);
  EXPECT_EQ(item(Reversed), 1);
  const int* const starts = block<int>(item(Starts));
  const int* const rows = block<int>(item(RowIndices));
  const double* const coefficients = block<double>(item(Coefficients));
  // Columns are stored one after another with positions and rows counted from 1. X owns entries 1
  // and 2, Y entries 3 to 5, and the last start, 6, lies one past the end. Maximising is turned
  // into minimising, so 3*X is stored as -3. Y^2 is not linear: its row appears as -1 with the
  // coefficient 0.
  EXPECT_EQ(std::vector(starts, starts + 3), (std::vector{1, 3, 6}));
  EXPECT_EQ(std::vector(rows, rows + 5), (std::vector{1, 2, -1, 2, 3}));
  EXPECT_EQ(std::vector(coefficients, coefficients + 5), (Numbers{-3, 1, 0, 2, 1}));
}

TEST_F(ModelView, OrdersAndNamesOfThePicture) {
  load("[PROFIT] MAX = 3*X + 5*Y;\r\n[LABOR] X + Y <= 4;\r\n[WOOD] X + 3*Y <= 6;\r\n");
  run(SOLVE);
  int text = 0, ends = 0, count = 0, longest = 0, status = -1;
  const auto names = [&](int kind) {
    GETNOPT(pool.data(), state, &kind, &text, &ends, &count, &longest, &status);
    EXPECT_EQ(status, 0);
    const int* const places = block<int>(ends);
    // The names stand together without separators, and places holds where each one ends: 6, 11 and
    // 15 for PROFIT, LABOR and WOOD. The last end is therefore the length of the whole text, which
    // requires count to be at least 1.
    std::string shown(block<char>(text), static_cast<std::size_t>(places[count - 1]));
    for (int i = 0; i < count; ++i) shown += " " + std::to_string(places[i]);
    return shown + "/" + std::to_string(longest);
  };
  EXPECT_EQ(names(0), "PROFITLABORWOOD 6 11 15/6");
  EXPECT_EQ(names(1), "XY 1 2/1");

  const int triangular = 1, blocks = 0;
  int found = -1, orders[4] = {};
  GETPERM(pool.data(), state, &triangular, &blocks, &found, &orders[0], &orders[1], &orders[2], &orders[3],
          &status);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(found, 0);
  for (const int axis : {0, 1}) {
    // The third and fourth blocks are the inverses of the first and second, all counted from 0, so
    // looking up the position of i in the order must give i again.
    const int *const order = block<int>(orders[axis]), *const positions = block<int>(orders[axis + 2]);
    for (int i : {0, 1}) EXPECT_EQ(order[positions[i]], i);
  }
  // Released last, since the blocks are read through these handles up to here.
  for (int* const handle : {&text, &ends, &orders[0], &orders[1], &orders[2], &orders[3]}) {
    EXPECT_GT(*handle, 0);
    RLSBLK(state, handle);
  }
}

TEST_F(ModelView, Tables) {
  load("MIN = X + 0*Z;\r\nX - Z >= 0;\r\n@FREE( Z);\r\nZ <= 0;\r\nZ >= 0;\r\n");
  run(SOLVE);
  const int details = 8;
  int kinds = 0, references = 0, text = 0, numbers = 0, heads = 0, headStarts = 0, rows = 0, columns = 0,
      characters = 0, values = 0;
  const auto build = [&](const char* name) {
    return BUILDLISTTABLE(pool.data(), state, &details, name, 1, &kinds, &references, &text, &numbers, &heads,
                          &headStarts, &rows, &columns, &characters, &values);
  };
  ASSERT_EQ(build("Z"), -1);
  EXPECT_EQ(rows, 1);
  // Fatal, because list() below reads seven integers from each block whatever its real length.
  ASSERT_EQ(columns, 7);
  const auto list = [&](int handle) { return std::vector(block<int>(handle), block<int>(handle) + 7); };
  EXPECT_EQ(list(kinds), (std::vector{0, 1, 1, 0, 0, 0, 0}));
  // For kind 0 the reference is a character position from 1 in the text block, for kind 1 an index
  // into the numbers. "Z" and its null take 2 characters, so "-INFINITY" starts at 3; its 9
  // characters and null put "+INFINITY" at 13.
  EXPECT_EQ(list(references), (std::vector{1, 1, 2, 3, 13, 23, 25}));
  EXPECT_EQ(list(headStarts), (std::vector{1, 10, 17, 22, 28, 34, 39}));
  EXPECT_EQ(cut({block<char>(text), static_cast<std::size_t>(characters)}),
            (Strings{"Z", "-INFINITY", "+INFINITY", "C", "L"}));
  EXPECT_EQ(values, 2);
  EXPECT_EQ(build("NOTHING"), 0);
  EXPECT_EQ(kinds, 0);

  int heading = 0, room = 1;
  const int list16 = 16, start = 1;
  const std::string report =
      written([&] { SETLISTREPORT(pool.data(), state, &list16, &start, &heading, &room, "SCALARS:", 1); });
  EXPECT_NE(report.find("VARIABLE"), std::string::npos) << report;
  EXPECT_EQ(room, 1);
  EXPECT_EQ(heading, 1);
}

TEST_F(ModelView, ResultsIntoAWorkbook) {
  namespace fs = std::filesystem;
  const std::string workbook = ownFolder() + "results.xlsx";
  // Works on a copy, as the exports change the workbook and the original serves as input again.
  fs::copy_file(TESTS "/spreadsheet/calc.xlsx", workbook, fs::copy_options::overwrite_existing);
  const auto write = [&](int count, const std::string& name, const std::string& range) {
    const int one = 1, kind = 4, no = 0, nameEnd = static_cast<int>(name.size()),
              rangeEnd = static_cast<int>(range.size());
    int status = -1;
    written([&] {
      EXPORTX(pool.data(), state, workbook.c_str(), 1, &count, name.c_str(), 1, &one, range.c_str(), 1,
              &nameEnd, &rangeEnd, &kind, &no, nullptr, &status);
    });
    return status;
  };
  enum { Done = 0, UnknownObject = 2, WrongCount = 11, TooSmall = 17, NoRange = 18, Iterations = -2 };
  EXPECT_EQ(write(1, "SHIP", "SHIP"), Done);
  EXPECT_EQ(write(1, "SHIP", "LOAD"), TooSmall);
  EXPECT_EQ(write(1, "SHIP", "NOWHERE"), NoRange);
  EXPECT_EQ(write(1, "NOTHING", "SHIP"), UnknownObject);
  // A negative count selects a figure of the solve instead of named objects, so the name stays
  // empty. One number fits into LOAD, which was too small for the six of SHIP.
  EXPECT_EQ(write(Iterations, "", "LOAD"), Done);
  EXPECT_EQ(write(-5, "", "LOAD"), WrongCount);

  // Reads the exported range back through a new model. This has to follow the exports, since
  // loading replaces the model whose SHIP they write.
  load("SETS: S /1..6/: V; ENDSETS\r\nDATA: V = @OLE( '" + workbook +
       "', 'SHIP'); ENDDATA\r\nX = V( 6);\r\n");
  run(SOLVE);
  int number = 0;
  GETATTRLENGTH(pool.data(), state, "V", 1, &number);
  EXPECT_EQ(values(GETATTRVALUES, number, ALL, 6), (Numbers{5, 5, 0, 0, 5, 10}));
}

TEST_F(ModelView, ItemsOfTheState) {
  enum { Width = 16, Cutoff = 64, TextLength = 30, Unknown = 9 };
  const auto set = [&](int number, int value, double real) {
    const int mode = 1;
    LINKTOKARN(pool.data(), state, &mode, &number, &real, &value);
  };
  set(Width, 0, 0);
  // Widths are kept within 64 and 800: 0 is raised to the lower limit and 5000 is reduced to the
  // upper one.
  EXPECT_EQ(item(Width), 64);
  set(Width, 5000, 0);
  EXPECT_EQ(item(Width), 800);
  set(Cutoff, 0, 0.5);
  double real = 0;
  int integer = -99;
  const int get = 0, cutoff = Cutoff;
  LINKTOKARN(pool.data(), state, &get, &cutoff, &real, &integer);
  EXPECT_EQ(real, 0.5);
  // A real item leaves the integer argument as it was, while an unknown item sets it to -1.
  EXPECT_EQ(integer, -99);
  EXPECT_EQ(item(Unknown), -1);
  load("AB\r\nC");
  // Line ends do not count: "AB" and "C" make 3.
  EXPECT_EQ(item(TextLength), 3);
}

TEST_F(ModelView, ModelTextAsItCame) {
  const auto text = [&] {
    int size = 0;
    GETMODELSIZE(pool.data(), state, &size);
    // The reported size includes the terminator, so it is at least 1 even for an empty model, and
    // the two bytes cut off are the terminator and the marker.
    std::string buffer(static_cast<std::size_t>(size) + 1, '#');
    GETMODEL(pool.data(), state, buffer.data(), size);
    EXPECT_EQ(buffer.substr(buffer.size() - 2), std::string("\0#", 2));
    return buffer.substr(0, buffer.size() - 2);
  };
  load("A\r\n\tB\r\n");
  // The tab has become one blank, and the break at the end of the text leads to one more, empty
  // line.
  EXPECT_EQ(text(), "A\r\n B\r\n\r\n");
  std::string lines(8, '#');
  int position = 0;
  for (const int line : {0, 1, 2, 4}) GTLINE(pool.data(), state, &line, &position, lines.data(), 8);
  EXPECT_EQ(lines.substr(0, static_cast<std::size_t>(position)), "A\r\n B\r\n");
  load("");
  EXPECT_EQ(text(), "");
}

TEST_F(ModelView, ScriptGoesOnAfterACommandFile) {
  const std::string file = ownFolder() + "commands.ktf";
  // The temporary stream is closed at the end of this statement, so the file is complete before a
  // command reads it.
  std::ofstream(file) << "TERS\n";
  int status = -1;
  const int word = 0;
  DOMEMTAKE(state, &status);
  EXPECT_EQ(status, 0);
  typingHost.lines = {"TAKE " + file, "WIDTH 100", "QUIT"};
  written([&] { COMMND(pool.data(), state, &word); });
  // The command from the file has taken effect, and so has WIDTH, which was typed after TAKE;
  // reading thus returned to the typed lines when the file ended.
  EXPECT_EQ(item(1), 1);
  EXPECT_EQ(item(16), 100);
  EXPECT_EQ(item(15), -32000);
  UNDOMEMTAKE(state);
  UNDOMEMTAKE(state);
  EXPECT_EQ(item(15), 0);

  TAKE(pool.data(), state, "no such file", 12);
  EXPECT_EQ(typingHost.messages, std::vector{7});
  // Ten files that are taken but not yet read use up the levels, so the next DOMEMTAKE is refused
  // with status 1 and message 6.
  for (int i = 1; i <= 10; ++i) TAKE(pool.data(), state, file.c_str(), 0);
  DOMEMTAKE(state, &status);
  EXPECT_EQ(status, 1);
  EXPECT_EQ(typingHost.messages.back(), 6);
}

// Statements that a set or a condition needs have run, and the next solve does what was left out.
TEST_F(ModelView, OutlineOfAModelLeavesEverythingAsItWas) {
  const std::string file = ownFolder() + "left_out.txt";
  const std::string writes = "@TEXT('" + file + "') = N;\r\n";
  load(
      "SETS: DAY; ENDSETS\r\nDATA: ASKED = ?; ENDDATA\r\n"
      "SUBMODEL PART: MAX = 3*Z; Z <= K; ENDSUBMODEL\r\n"
      "CALC: N = 2; DAY = 1..N; K = ASKED; @PAUSE('Stop?'); @WRITE('written');\r\n" +
      writes + "ENDCALC\r\nMAX = X;\r\n@FOR(DAY(I): [LIMIT] X <= I*K);\r\n");
  const int none = 0, only = 2, generate = 5, solve = 0, yes = -1;
  int number = 0;
  const auto run = [&](int operation, int outline) {
    return written(
        [&] { SOLVER(pool.data(), state, &operation, &none, nullptr, &outline, &none, " ", 1, &yes); });
  };
  // The typed answer is for ASKED. It must still be waiting after the outline, because the solve
  // that follows consumes it.
  typingHost.lines = {"5"};
  EXPECT_EQ(run(generate, only).find("written"), std::string::npos);
  EXPECT_EQ(typingHost.lines.size(), 1U);
  EXPECT_FALSE(std::filesystem::exists(file));
  // DAY = 1..N needs N = 2, so that statement has run and LIMIT has two rows, though K is still
  // unanswered.
  EXPECT_EQ(GETROWLENGTH(pool.data(), state, "LIMIT", 5, &number), 2);
  EXPECT_GT(GETOBJVWCOUNT(state), 5);

  const std::string report = run(solve, none);
  EXPECT_NE(report.find("written"), std::string::npos);
  // With 5 as the answer K is 5, and the tighter row, I = 1, limits X to 5.
  EXPECT_NE(report.find("5.000000"), std::string::npos) << report;
  EXPECT_TRUE(std::filesystem::exists(file));

  // A library that the model chooses as its solver is loaded by a solve alone.
  const auto isLoaded = [] { return dlopen(LATTICE_SOLVER, RTLD_NOW | RTLD_NOLOAD) != nullptr; };
  load("CALC: @SET('XSOLVR', 1, '" LATTICE_SOLVER "'); ENDCALC\r\nMAX = X; X <= 3; @GIN(X);\r\n");
  run(generate, only);
  // The probe uses RTLD_NOLOAD, which finds a library only if it is already in the process and so
  // does not load it itself.
  EXPECT_FALSE(isLoaded());
  run(solve, none);
  EXPECT_TRUE(isLoaded());

  // What waits for a solve ends there.
  load(
      "SUBMODEL PART: MAX = 3*Z; Z <= K; ENDSUBMODEL\r\n"
      "CALC: K = 1; @WHILE(Z #LT# 4: @SOLVE(PART); K = K + 1); ENDCALC\r\n");
  // Z grows only through @SOLVE(PART), which an outline does not carry out, so the condition Z
  // #LT# 4 would hold forever if the loop were simply run. In a solve Z would follow K through 1,
  // 2, 3 and 4 and then stop.
  run(generate, only);
  EXPECT_GT(GETOBJVWCOUNT(state), 2);
  int status = 0;
  SOLSTATUS(state, &status);
  EXPECT_EQ(status, 3);
}

}  // namespace
