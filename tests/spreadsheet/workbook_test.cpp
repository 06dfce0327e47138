/*
 * Runs the spreadsheet link against real workbook files: looking up ranges, reading numbers and
 * names, writing, and what happens to the file on disk. The parameterised tests work on a fresh
 * copy of each sample workbook, which is opened before the test and removed after it. Many checks
 * read back through the link, others compare the file's bytes or let openpyxl judge the result.
 * Tests that make further files remove them at their end, because one test counts what lies in the
 * folder.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <zip.h>

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

#include "links/spreadsheet/spreadsheet_link.h"
#include "tests/own_folder.h"

using namespace karst;

namespace {

namespace fs = std::filesystem;
using Numbers = std::vector<double>;
using Names = std::vector<std::string>;

const fs::path WORKBOOKS = fs::path(TESTS) / "spreadsheet";

// Returns whatever was found even when the result isn't the expected one; the range in the message
// tells which case of a loop went wrong.
Numbers numbers(SpreadsheetLink& link, const std::string& range, SheetResult expected = SheetResult::Done) {
  SheetNumbers found;
  EXPECT_EQ(link.readNumbers(range, found), expected) << range;
  return found.values;
}

Names names(SpreadsheetLink& link, const std::string& range, SheetResult expected = SheetResult::Done) {
  // The buffer starts out full of dashes, so a field that the link doesn't pad with blanks shows
  // up as a wrong text.
  std::string fields(100 * SpreadsheetLink::NAME_WIDTH, '-');
  int delivered = 0;
  EXPECT_EQ(link.readNames(range, fields, delivered), expected) << range;
  Names texts;
  for (int i = 0; i < delivered; ++i) {
    const std::string field = fields.substr(i * SpreadsheetLink::NAME_WIDTH, SpreadsheetLink::NAME_WIDTH);
    // For a field of blanks only, nothing is found, and npos + 1 wraps to 0, which gives the empty
    // text.
    texts.push_back(field.substr(0, field.find_last_not_of(' ') + 1));
  }
  return texts;
}

std::string bytes(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

/// What differs between two workbooks as openpyxl reads them; a blank line when nothing does.
std::string changes(const fs::path& before, const fs::path& after) {
  // Error output is folded into the text, so a script that fails can't pass for two workbooks
  // without differences.
  const std::string command = "/usr/bin/python3 " + (WORKBOOKS / "changes.py").string() + " " +
                              before.string() + " " + after.string() + " 2>&1";
  FILE* output = popen(command.c_str(), "r");
  std::string text;
  for (int c = 0; (c = std::fgetc(output)) != EOF;) text += static_cast<char>(c);
  pclose(output);
  return text;
}

/// The same cells, written by different programs.
class Workbook : public testing::TestWithParam<const char*> {
 protected:
  const fs::path original = WORKBOOKS / GetParam();
  const fs::path copy = ownFolder() + GetParam();
  SpreadsheetLink link;

  // A failed assertion here keeps the test body from running, so the tests can count on an open
  // workbook.
  void SetUp() override {
    fs::copy_file(original, copy, fs::copy_options::overwrite_existing);
    ASSERT_TRUE(link.openWorkbook(copy));
  }
  void TearDown() override { fs::remove(copy); }

  SheetResult write(const std::string& range, const std::vector<SheetValue>& values) {
    int cells = 0;
    return link.write(range, values, cells);
  }
};

// The suffix is cut from the file name because test names may not contain a dot.
INSTANTIATE_TEST_SUITE_P(WrittenBy, Workbook, testing::Values("calc.xlsx", "openpyxl.xlsx"),
                         [](const auto& info) { return fs::path(info.param).stem().string(); });

TEST_P(Workbook, WritesSeveralRangesTogetherOrNone) {
  const std::vector<SheetValue> two{1.0, 2.0};
  // B3 is a single cell and can't take two values. SHIP comes first and would have room, yet it
  // must stay as it was, so the ranges have to be checked before the first one is written.
  EXPECT_EQ(link.write(std::vector<RangeValues>{{"SHIP", two}, {"B3", two}}), SheetResult::TooSmall);
  EXPECT_EQ(numbers(link, "SHIP"), (Numbers{1, 2, 3, 4, 5, 6}));
  // Fewer values than cells are allowed: only the first of the six cells of SHIP changes.
  EXPECT_EQ(link.write(std::vector<RangeValues>{{"SHIP", {9.0}}, {"B3", {8.0}}}), SheetResult::Done);
  EXPECT_EQ(numbers(link, "SHIP"), (Numbers{9, 2, 3, 4, 5, 6}));
  EXPECT_EQ(numbers(link, "B3"), Numbers{8});
}

// Cells without a number are skipped, not delivered as 0, and an area without numbers is still a
// success. Dates come as day numbers with the time as a fraction, so .75 is 18:00. Names of ranges
// and sheets are found in either case of letters.
TEST_P(Workbook, ReadsNumbers) {
  const struct {
    const char* range;
    Numbers values;
  } cases[] = {
      {"COST", {12.5, 7, 0.1, 1e-7}},
      {"cost", {12.5, 7, 0.1, 1e-7}},
      {"LOAD", {3, 4}},                      // between them a blank cell and a text
      {"OPENED", {45351, 45658, 46387.75}},  // dates
      {"SHIP", {1, 2, 3, 4, 5, 6}},          // row by row
      {"B3", {7}},                           // on the sheet that is shown first
      {"Plants!$B$3:$D$5", {7, 45658, 0.1, 46387.75, 1e-7, 4}},
      {"B:B", {12.5, 7, 0.1, 1e-7}},
      {"'planner''s VIEW'!2:2", {4, 5, 6}},
      {"Plants!H1:J9", {}},
  };
  for (const auto& c : cases) EXPECT_EQ(numbers(link, c.range), c.values) << c.range;
}

// XFE1 and A1048577 lie one column and one row beyond the largest sheet. TOTAL does exist, but it
// belongs to the sheet 'Planner''s view' and isn't found without that prefix.
TEST_P(Workbook, RefusesRangesThatLieNowhere) {
  for (const char* range :
       {"LOST", "NOWHERE", "", "Nosheet!A1", "A0", "XFE1", "A1048577", "A1:", "A1:B", "TOTAL"}) {
    numbers(link, range, SheetResult::RangeNotFound);
  }
  numbers(link, "APART", SheetResult::Discontinuous);
  names(link, "A1:A2,B1", SheetResult::Discontinuous);
}

TEST_P(Workbook, ReadsNames) {
  EXPECT_EQ(names(link, "CITY"), (Names{"New York", "Ulm", "Pau", "Rom"}));
  // The range has eight cells but gives four names: the blank cell between others counts as an
  // empty name, while the blank ones at the end are left out. Numbers come as text.
  EXPECT_EQ(names(link, "D2:D9"), (Names{"3", "", "n/a", "4"}));
}

TEST_P(Workbook, AsksForRoom) {
  int delivered = 0;
  std::string field(SpreadsheetLink::NAME_WIDTH, ' ');
  // There is room for one name only. The count still tells how many there are, so a caller can
  // come back with a buffer of four fields.
  EXPECT_EQ(link.readNames("CITY", field, delivered), SheetResult::TooSmall);
  EXPECT_EQ(delivered, 4);
}

TEST_P(Workbook, ChangesWhatIsWrittenAndNothingElse) {
  EXPECT_EQ(write("COST", {1.0 / 3, 2e30, -4.0}), SheetResult::Done);
  // Four values go into an area of three by three, so they fill B2:D2 and then B3. The text has
  // outer blanks, markup characters and a letter outside ASCII, which must all survive the way
  // through XML.
  EXPECT_EQ(write("'Planner''s view'!B2:D4", {7.0, " a<b & \u00fc ", "c", 8.0}), SheetResult::Done);
  EXPECT_EQ(numbers(link, "COST"), (Numbers{1.0 / 3, 2e30, -4, 1e-7}));
  const std::string sheets = "xl/worksheets/sheet1.xml xl/worksheets/sheet2.xml";
  const bool byCalc = GetParam() == std::string("calc.xlsx");
  // The last line names the parts of the archive that differ. For calc.xlsx the workbook part is
  // expected among them, for the other file only the two sheets.
  EXPECT_EQ(changes(original, copy),
            "B2: 12.5 -> 0.3333333333333333\nB3: 7 -> 2e+30\nB4: 0.1 -> -4\n"
            "B2: 5 -> 7\nC2: 6 ->  a<b & \u00fc \nD2: None -> c\nB3: None -> 8\n" +
                (byCalc ? "xl/workbook.xml " + sheets : sheets) + "\n");
}

TEST_P(Workbook, WritesNothingThatDoesNotFit) {
  int cells = 0;
  // Five values for four cells count as done, but nothing is written. The caller learns from the
  // cell count of 4 that they didn't fit, and the comparison of bytes below confirms that the file
  // wasn't touched.
  EXPECT_EQ(link.write("CITY", std::vector<SheetValue>(5, 1.0), cells), SheetResult::Done);
  EXPECT_EQ(cells, 4);
  // A byte that isn't UTF-8 and an infinite number can't be stored. The good value 1.0 in front of
  // them must not get into the file either.
  EXPECT_EQ(write("COST", {1.0, "\xff"}), SheetResult::Failed);
  EXPECT_EQ(write("COST", {1.0, 1 / 0.0}), SheetResult::Failed);
  EXPECT_EQ(numbers(link, "COST").front(), 12.5);
  EXPECT_EQ(bytes(copy), bytes(original));
}

TEST_P(Workbook, AFailedSaveIsAFailureAndLeavesTheOldFile) {
  // Exceeding the file size limit raises this signal, which would end the process. When it is
  // ignored, the write call returns an error that the link can report.
  const auto old = std::signal(SIGXFSZ, SIG_IGN);
  rlimit limit{};
  getrlimit(RLIMIT_FSIZE, &limit);
  // Only the soft limit is lowered; the hard one stays, or the old limit couldn't be restored.
  const rlimit small{4000, limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  const SheetResult result = write("COST", {1.0});
  // Limit and signal are put back before the first check, so that the test's own output isn't held
  // to 4000 bytes.
  setrlimit(RLIMIT_FSIZE, &limit);
  std::signal(SIGXFSZ, old);
  EXPECT_EQ(result, SheetResult::NoRoom);
  EXPECT_EQ(bytes(copy), bytes(original));
  // The copy must be the only file in the folder: a failed save may not leave a half-written file
  // beside it.
  EXPECT_EQ(std::distance(fs::directory_iterator(copy.parent_path()), {}), 1);
}

TEST_P(Workbook, SharesItsFileWithOthers) {
  const fs::path alias = ownFolder() + "alias.xlsx";
  fs::create_symlink(copy, alias);
  fs::permissions(copy, fs::perms::owner_read | fs::perms::owner_write);
  // Keeps the file open for reading during the writes, as another program would.
  std::ifstream holder(copy);
  ASSERT_TRUE(link.openWorkbook(alias));
  EXPECT_EQ(link.activeWorkbook(), alias);
  EXPECT_EQ(write("B2", {1.0}), SheetResult::Done);
  // Saving through the alias must change the file it points to, not put a new file in place of the
  // alias, and must keep the permissions.
  EXPECT_TRUE(fs::is_symlink(alias));
  EXPECT_EQ(fs::status(copy).permissions(), fs::perms::owner_read | fs::perms::owner_write);

  SpreadsheetLink other;  // a planner who saves meanwhile
  ASSERT_TRUE(other.openWorkbook(copy));
  int cells = 0;
  EXPECT_EQ(other.write("B3", std::vector<SheetValue>{2.0}, cells), SheetResult::Done);
  // The first link wrote B2 before the other one saved B3. It has to build on the file as it is
  // now; from its older state it would undo the 2.0 in B3.
  EXPECT_EQ(write("B4", {3.0}), SheetResult::Done);
  EXPECT_EQ(numbers(link, "B2:B4"), (Numbers{1, 2, 3}));
  fs::remove(alias);
}

// Four links write to the same file at once, each to a column of its own. Each write rewrites the
// workbook, so two that overlap without waiting for each other would lose a value, and its column
// would come back with fewer than five numbers.
TEST_P(Workbook, TakesTheValuesOfAllWhoWriteAtOnce) {
  std::vector<std::thread> writers;
  const std::string columns = "UVWX";
  for (const char column : columns)
    writers.emplace_back([this, column] {
      SpreadsheetLink own;
      ASSERT_TRUE(own.openWorkbook(copy));
      int cells = 0;
      for (int row = 1; row <= 5; ++row)
        EXPECT_EQ(own.write(column + std::to_string(row), std::vector<SheetValue>{1.0 * row}, cells),
                  SheetResult::Done);
    });
  for (std::thread& writer : writers) writer.join();
  for (const char column : columns)
    EXPECT_EQ(numbers(link, std::string{column, '1', ':', column, '5'}), (Numbers{1, 2, 3, 4, 5})) << column;
}

TEST_P(Workbook, TellsWhereARangeLies) {
  SheetRange place;
  EXPECT_EQ(link.locate("SHIP", place), SheetResult::Done);
  // SHIP is A1:C2, so its middle column is B1:B2 with the values 2 and 5. The apostrophe in the
  // sheet name has to be doubled again for the name to be readable by the link.
  place.firstColumn += 1;
  place.columns = 1;
  EXPECT_EQ(SpreadsheetLink::rangeName(place), "'Planner''s view'!B1:B2");
  EXPECT_EQ(numbers(link, SpreadsheetLink::rangeName(place)), (Numbers{2, 5}));
  // The last column is XFD, number 16384; a place beyond it has no name.
  place.firstColumn = 16'385;
  EXPECT_EQ(SpreadsheetLink::rangeName(place), "");
}

TEST(SpreadsheetLink, RefusesFilesThatAreNoWorkbooks) {
  SpreadsheetLink link;
  // A missing file, a folder, a device and a plain text. After these failures the link has no
  // workbook, which the count below reports.
  for (const char* name : {"/no/such.xlsx", "/", "/dev/null", TESTS "/CMakeLists.txt"})
    EXPECT_FALSE(link.openWorkbook(name));
  int cells = 0;
  EXPECT_EQ(link.countCells("A1", cells), SheetResult::NoWorkbook);
}

TEST(SpreadsheetLink, GivesStoredValuesOfFormulas) {
  SpreadsheetLink link;
  ASSERT_TRUE(link.openWorkbook(WORKBOOKS / "calc.xlsx"));
  EXPECT_EQ(numbers(link, "TWICE"), (Numbers{25, 14, 0.2, 2e-7}));
  EXPECT_EQ(numbers(link, "'Planner''s view'!TOTAL"), (Numbers{21}));
  // The formulas have no stored results here. Reading numbers skips such cells, but reading names
  // fails, since an empty name would pass for a blank cell.
  ASSERT_TRUE(link.openWorkbook(WORKBOOKS / "openpyxl.xlsx"));  // which doesn't compute them
  EXPECT_EQ(numbers(link, "TWICE"), Numbers{});
  names(link, "TWICE", SheetResult::Failed);
}

TEST(SpreadsheetLink, ForgetsValuesThatAWriteMadeUntrue) {
  const fs::path copy = ownFolder() + "stale.xlsx";
  fs::copy_file(WORKBOOKS / "calc.xlsx", copy);
  SpreadsheetLink link;
  ASSERT_TRUE(link.openWorkbook(copy));
  int cells = 0;
  EXPECT_EQ(link.write("COST", std::vector<SheetValue>{1.0}, cells), SheetResult::Done);
  // Only the first cell of COST changed, so only the 25 computed from it disappears. TOTAL reads
  // other cells and stays.
  EXPECT_EQ(numbers(link, "TWICE"), (Numbers{14, 0.2, 2e-7}));
  EXPECT_EQ(numbers(link, "'Planner''s view'!TOTAL"), (Numbers{21}));
  // SHIP already begins with 1, so the value doesn't change, yet TOTAL is dropped: a write to a
  // cell that a formula reads is enough.
  EXPECT_EQ(link.write("SHIP", std::vector<SheetValue>{1.0}, cells), SheetResult::Done);
  EXPECT_EQ(numbers(link, "'Planner''s view'!TOTAL"), Numbers{});
  fs::remove(copy);
}

/// Prefixes, places left out, addresses from the top, ISO dates, and a list of formulas: all of that is in
/// use.
TEST(SpreadsheetLink, ReadsAndWritesUnusualMarkup) {
  const std::string relation = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
  const std::string main = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
  const std::string relations =
      "<Relationships xmlns='http://schemas.openxmlformats.org/package/2006/relationships'>";
  const auto pointer = [&](const std::string& id, const std::string& type, const std::string& target) {
    return "<Relationship Id='" + id + "' Type='" + relation + "/" + type + "' Target='" + target + "'/>";
  };
  const std::string type = "application/vnd.openxmlformats-officedocument.spreadsheetml.";
  // The archive takes these texts without copying them, so they have to stay alive until it is
  // closed.
  const std::pair<const char*, std::string> parts[] = {
      {"[Content_Types].xml",
       "<Types xmlns='http://schemas.openxmlformats.org/package/2006/content-types'>"
       "<Default Extension='rels' ContentType='application/vnd.openxmlformats-package.relationships+xml'/>"
       "<Override PartName='/book.xml' ContentType='" +
           type +
           "sheet.main+xml'/>"
           "<Override PartName='/sheets/one.xml' ContentType='" +
           type +
           "worksheet+xml'/>"
           "<Override PartName='/chain.xml' ContentType='" +
           type + "calcChain+xml'/></Types>"},
      {"_rels/.rels", relations + pointer("r1", "officeDocument", "/book.xml") + "</Relationships>"},
      {"_rels/book.xml.rels", relations + pointer("a", "worksheet", "sheets/one.xml") +
                                  pointer("b", "calcChain", "/chain.xml") + "</Relationships>"},
      {"book.xml", "<x:workbook xmlns:x='" + main + "' xmlns:r='" + relation +
                       "'><x:sheets><x:sheet name='One' sheetId='1' r:id='a'/></x:sheets></x:workbook>"},
      {"chain.xml", "<calcChain xmlns='" + main + "'><c r='B1' i='1'/></calcChain>"},
      {"sheets/one.xml",
       "<x:worksheet xmlns:x='" + main +
           "'><x:sheetData><x:row><x:c><x:v>1</x:v></x:c><x:c><x:f>A1+1</x:f><x:v>2</x:v></x:c>"
           "<x:c t='d'><x:v>2024-02-29T12:00:00</x:v></x:c></x:row></x:sheetData></x:worksheet>"},
  };
  const std::string path = ownFolder() + "unusual.xlsx";
  zip_t* archive = zip_open(path.c_str(), ZIP_CREATE, nullptr);
  for (const auto& [name, text] : parts) {
    zip_file_add(archive, name, zip_source_buffer(archive, text.data(), text.size(), 0), 0);
  }
  ASSERT_EQ(zip_close(archive), 0);

  SpreadsheetLink link;
  ASSERT_TRUE(link.openWorkbook(path));
  // The cells have no addresses and count as A1, B1 and C1. The ISO date is 29 February 2024 at
  // noon, which is day 45351 and a half.
  EXPECT_EQ(numbers(link, "1:1"), (Numbers{1, 2, 45351.5}));
  int cells = 0;
  // B1 loses its formula, and B2 needs a row that isn't in the sheet yet.
  EXPECT_EQ(link.write("B1:B2", std::vector<SheetValue>{5.0, "six"}, cells), SheetResult::Done);
  EXPECT_EQ(numbers(link, "1:1"), (Numbers{1, 5, 45351.5}));
  // The file is compared with itself, so the blank line only shows that openpyxl can open it.
  EXPECT_EQ(changes(path, path), "\n") << "openpyxl reads it";
  archive = zip_open(path.c_str(), ZIP_RDONLY, nullptr);
  // The calculation chain listed only B1, which is no formula any more. The part must go, which
  // leaves five of the six entries.
  EXPECT_EQ(zip_name_locate(archive, "chain.xml", 0), -1);
  EXPECT_EQ(zip_get_num_entries(archive, 0), 5);
  zip_discard(archive);
  fs::remove(path);
}

TEST(SpreadsheetLink, RefusesAPartThatFillsTheMemory) {
  const fs::path path = ownFolder() + "filled.xlsx";
  fs::copy_file(WORKBOOKS / "calc.xlsx", path);
  // About 73 million bytes of empty rows, six bytes each, make some twelve million elements. The
  // text shrinks well in the archive but takes far more memory once it is parsed.
  std::string rows = "<worksheet><sheetData>";
  while (rows.size() < 70 << 20) rows += "<row/><row/><row/><row/><row/><row/><row/><row/><row/><row/>";
  zip_t* const archive = zip_open(path.c_str(), 0, nullptr);
  for (zip_int64_t i = 0; i < zip_get_num_entries(archive, 0); ++i)
    if (std::string(zip_get_name(archive, i, 0)).starts_with("xl/worksheets/sheet"))
      zip_file_replace(archive, i, zip_source_buffer(archive, rows.data(), rows.size(), 0), 0);
  ASSERT_EQ(zip_close(archive), 0);
  SpreadsheetLink link;
  // The link may refuse the workbook on opening or fail on reading; either will do, as long as it
  // doesn't deliver an empty result as a success.
  if (link.openWorkbook(path)) numbers(link, "A1:A9", SheetResult::Failed);
  fs::remove(path);
}

}  // namespace
