/*
 * Checks how worksheet cells are found and written, how references in formula text are shifted and
 * listed, and which stored formula results are dropped after a change. The sheet tests parse bare
 * row markup, call the sheet and compare what is visited or what markup is left, without a
 * workbook file. Areas in braces give the sheet name, first row, first column, number of rows and
 * number of columns.
 */
#include "links/spreadsheet/sheet.h"

#include <gtest/gtest.h>

#include <sstream>

#include "links/spreadsheet/formula_dependencies.h"
#include "links/spreadsheet/formula_text.h"

using namespace karst;

namespace {

Sheet sheet(const std::string& rows) {
  auto document = std::make_unique<pugi::xml_document>();
  document->load_string(("<worksheet><sheetData>" + rows + "</sheetData></worksheet>").c_str());
  return Sheet(std::move(document));
}

// Prints raw, without indentation, so the expected strings also fix the order of rows, cells and
// attributes.
std::string rows(const Sheet& sheet) {
  std::ostringstream text;
  for (const auto& row : sheet.document().child("worksheet").child("sheetData"))
    row.print(text, "", pugi::format_raw);
  return text.str();
}

TEST(Sheet, FindsCellsThatDoNotSayWhereTheyStand) {
  // A row or cell without an address follows the one before it: the rows count as 1, 4 and 5, and
  // the cell after C4 is D4. The area covers columns 2 to 4, so A1 and A5 are left out.
  const Sheet cells = sheet("<row><c/><c/></row><row r='4'><c r='C4'/><c/></row><row><c/></row>");
  std::string places;
  cells.eachCell({{}, 1, 2, 5, 3}, [&](int row, int column, const pugi::xml_node&) {
    places += std::to_string(row) + "," + std::to_string(column) + " ";
  });
  EXPECT_EQ(places, "1,2 4,3 4,4 ");
}

TEST(Sheet, NewCellsStandInOrderAndLookLikeTheirRow) {
  Sheet cells = sheet("<row r='2' spans='2:2' s='7' customFormat='1'><c r='B2' s='3'><v>1</v></c></row>");
  // The six values fill A1:C2 row by row. Row 1 has to be inserted before the existing row 2.
  // There the new cells take style 7 from the row, while B2 keeps its own style 3.
  cells.write({{}, 1, 1, 2, 3}, std::vector<SheetValue>{1.0, 2.0, 3.0, 4.0, 5.0, 6.0});
  EXPECT_EQ(rows(cells),
            R"(<row r="1"><c r="A1"><v>1</v></c><c r="B1"><v>2</v></c><c r="C1"><v>3</v></c></row>)"
            R"(<row r="2" s="7" customFormat="1"><c r="A2" s="7"><v>4</v></c><c r="B2" s="3"><v>5</v></c>)"
            R"(<c r="C2" s="7"><v>6</v></c></row>)");
}

TEST(Sheet, AFormulaSharedByOtherCellsStaysWithThem) {
  Sheet cells = sheet(
      "<row r='1'><c r='B1'><f t='shared' ref='B1:B3' si='0'>A1*$A$1</f><v>1</v></c></row>"
      "<row r='2'><c r='B2'><f t='shared' si='0'/><v>2</v></c></row>"
      "<row r='3'><c r='B3'><f t='shared' si='0'/><v>3</v></c></row>");
  // B1 holds the only text of the shared formula. When it is overwritten, B3 must get a text of
  // its own, moved down two rows: A1 becomes A3, and $A$1 stays.
  cells.write({{}, 1, 2, 2, 1}, std::vector<SheetValue>{8.0, 9.0});
  EXPECT_TRUE(cells.formulaReplaced());
  EXPECT_EQ(rows(cells), R"(<row r="1"><c r="B1"><v>8</v></c></row><row r="2"><c r="B2"><v>9</v></c></row>)"
                         R"(<row r="3"><c r="B3"><f>A3*$A$1</f><v>3</v></c></row>)");
}

TEST(Sheet, AnArrayFormulaIsReplacedWholeOrNotAtAll) {
  Sheet cells = sheet(
      "<row r='1'><c r='A1'><f t='array' ref='A1:B1'>C1:D1*2</f><v>1</v></c><c r='B1'><v>2</v></c></row>");
  // B1 lies inside the array A1:B1, so writing it alone throws. Once both cells are overwritten
  // the array is gone, and B1 can be written by itself.
  EXPECT_THROW(cells.write({{}, 1, 2, 1, 1}, std::vector<SheetValue>{8.0}), SheetResult);
  cells.write({{}, 1, 1, 1, 2}, std::vector<SheetValue>{8.0, 9.0});
  cells.write({{}, 1, 2, 1, 1}, std::vector<SheetValue>{7.0});
  EXPECT_EQ(rows(cells), R"(<row r="1"><c r="A1"><v>8</v></c><c r="B1"><v>7</v></c></row>)");
}

TEST(FormulaText, ReferencesMoveAlong) {
  const struct {
    const char *before, *after;
  } cases[] = {
      {"A1+$A1+A$1+$A$1", "B3+$A3+B$1+$A$1"},
      {"SUM(A1:XFC5)*1.5E3", "SUM(B3:XFD7)*1.5E3"},
      {"SUM(A:B,$C:$D,1:2)", "SUM(B:C,$C:$D,3:4)"},
      {"LOG10(Z9)+TAX+Rate1000000000", "LOG10(AA11)+TAX+Rate1000000000"},
      {"Q1!A1&'A1 plan''s'!A1&\"A1 \"\"B2\"\"\"", "Q1!B3&'A1 plan''s'!B3&\"A1 \"\"B2\"\"\""},
      {"Table1[[#This Row],[A1]]+XFD1", "Table1[[#This Row],[A1]]+#REF!"},
  };
  // Moves two rows down and one column right. XFC5 just reaches the last column as XFD7, while
  // XFD1 would leave the sheet and turns into #REF!.
  for (const auto& c : cases) EXPECT_EQ(movedFormula(c.before, 2, 1), c.after);
}

TEST(FormulaText, NamesWhatAFormulaReads) {
  using Operands = std::vector<std::string>;
  const struct {
    const char* formula;
    std::optional<Operands> operands;
  } cases[] = {
      {"A1+SUM($B$2:C4)*1.5E-3&\"D5\"", Operands{"A1", "$B$2:C4"}},
      {"IF(TRUE,COST,'A ''B'''!C:C+Plan!1:2)", Operands{"COST", "'A ''B'''!C:C", "Plan!1:2"}},
      {"[1]Other!A1+'[2]Far away'!B2", Operands{}},
      {"SUM(Table1[Cost])", std::nullopt},
      {"SUM(OFFSET(A1,1,1))", std::nullopt},
      {"SUM(A1:INDEX(B:B,3))", std::nullopt},
  };
  // No value at all means that the cells read can't be told from the text, as with OFFSET; an
  // empty list means that nothing in this workbook is read.
  for (const auto& c : cases) EXPECT_EQ(formulaOperands(c.formula), c.operands) << c.formula;
}

TEST(FormulaDependencies, FollowChainsAcrossSheets) {
  const Sheet cells =
      sheet("<row><c><f/><v>1</v></c><c><f/><v>2</v></c><c><f/><v>3</v></c><c><f/><v>4</v></c></row>");
  std::vector<pugi::xml_node> nodes;
  cells.eachCell({{}, 1, 1, 1, 4}, [&](int, int, const pugi::xml_node& cell) { nodes.push_back(cell); });
  // The formulas are added with the last of the chain first, so the result can't rest on the order
  // of adding.
  FormulaDependencies formulas;
  formulas.add({"Last", 9, 9, 1, 1}, nodes[0], {{{"Middle", 1, 1, 5, 5}}});
  formulas.add({"Middle", 3, 3, 1, 1}, nodes[1], {{{"First", 7, 1, 1, 3}}});
  formulas.add({"Middle", 4, 4, 1, 1}, nodes[2], {{{"First", 8, 1, 1, 3}}});
  formulas.add({"Far", 1, 1, 1, 1}, nodes[3], std::nullopt);
  // The changed cell is read by Middle row 3, which lies in the area that Last reads. Middle row 4
  // reads row 8 of First and keeps its 3. Far has unknown operands, so its value is dropped after
  // any change.
  EXPECT_EQ(formulas.dropStoredValues({"First", 7, 2, 1, 1}),
            (std::set<std::string>{"Far", "Last", "Middle"}));
  std::string values;
  for (const pugi::xml_node& node : nodes) values += node.child("v") ? node.child("v").child_value() : "-";
  EXPECT_EQ(values, "--3-");
}

}  // namespace
