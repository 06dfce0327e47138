/*
 * Lists the objects of the generated model, tells which reports suit an object, and has the engine
 * produce one as text or as a grid. A constant table ties each kind of object to report names,
 * forms and engine modes. An entry picked from it by reportsOn() goes, together with the object's
 * name, to writeReport() or readGrid(). Both cut the name at its parenthesis before the engine
 * sees it.
 */
#include "frontend/core/model_outline.h"

#include "frontend/core/pool_block.h"

namespace karst {

namespace {

using enum ObjectReport::Form;
// reportsOn() keeps this order. The table forms have mode 0 because their engine calls take no
// mode.
constexpr ObjectReport REPORTS[] = {
    {ObjectKind::Sets, "Table", SetTable, 0},
    {ObjectKind::Sets, "List", List, 10},
    {ObjectKind::Sets, "List with Attributes", List, 11},
    {ObjectKind::Set, "Grid", Grid, 1},
    {ObjectKind::Set, "Grid with Attributes", Grid, 2},
    {ObjectKind::Set, "List Table", SetTable, 0},
    {ObjectKind::Set, "List", List, 1},
    {ObjectKind::Set, "List with Attributes", List, 2},
    {ObjectKind::Attribute, "Grid Primal", Grid, 3},
    {ObjectKind::Attribute, "Grid All", Grid, 4},
    {ObjectKind::Attribute, "List Table", AttributeTable, 0},
    {ObjectKind::Attribute, "List Primal", List, 3},
    {ObjectKind::Attribute, "List All", List, 4},
    {ObjectKind::Variable, "Grid Primal", Grid, 7},
    {ObjectKind::Variable, "Grid All", Grid, 8},
    {ObjectKind::Variable, "List Primal", List, 7},
    {ObjectKind::Variable, "List All", List, 8},
    {ObjectKind::Row, "Grid Slack", Grid, 5},
    {ObjectKind::Row, "Grid All", Grid, 6},
    {ObjectKind::Row, "List Slack", List, 5},
    {ObjectKind::Row, "List All", List, 6},
    {ObjectKind::Rows, "Grid Slack", Grid, 14},
    {ObjectKind::Rows, "Grid All", Grid, 15},
    {ObjectKind::Rows, "List Slack", List, 14},
    {ObjectKind::Rows, "List All", List, 15},
    {ObjectKind::Variables, "Grid Primal", Grid, 16},
    {ObjectKind::Variables, "Grid All", Grid, 17},
    {ObjectKind::Variables, "List Primal", List, 16},
    {ObjectKind::Variables, "List All", List, 17},
};

/// Of an entry like "ROUTE( PLANT, SHOP)".
QByteArray nameOf(const QString& object) {
  // Gives "ROUTE" for that entry; a name without a parenthesis stays whole.
  return object.section('(', 0, 0).trimmed().toUtf8();
}

}  // namespace

std::vector<OutlineObject> readOutline(EngineCalls& engine) {
  const int count = GETOBJVWCOUNT(engine.state);
  // Without objects, one default entry remains, which is the model itself at level 0.
  std::vector<OutlineObject> objects(std::max(count, 1));
  for (int number = 1; number <= count; ++number) {
    char name[256];
    int kind, level;
    GETOBJVWOBJ(engine.pool, engine.state, &number, &kind, &level, name, sizeof name);
    objects[number - 1] = {ObjectKind(kind), level, QString::fromUtf8(name)};
  }
  return objects;
}

std::vector<ObjectReport> reportsOn(ObjectKind kind, const QString& object) {
  // A row listed by a number instead of a name is offered no grids. The first character is looked
  // at for rows alone, and their text must not be empty.
  const bool isNumberedRow = kind == ObjectKind::Row && object.front().isDigit();
  std::vector<ObjectReport> result;
  for (const ObjectReport& report : REPORTS)
    if (report.kind == kind && !(isNumberedRow && report.form == ObjectReport::Grid))
      result.push_back(report);
  return result;
}

void writeReport(EngineCalls& engine, const ObjectReport& report, const QString& object) {
  const int width = engine.integerItem(StateItem::LINLEN);
  // The report is written at the line limit instead of the user's width. The old width is put back
  // at the end, so a return added in between would leave the wide setting behind.
  engine.setItem(StateItem::LINLEN, engine.integerItem(StateItem::LineLimit));
  const QByteArray name = nameOf(object);
  const int size = int(name.size()), first = 1;
  // This is the size of headLines, handed over along with it. 3 sets and 4 attributes give 60,
  // raised to 100; 6 sets and 5 attributes give 150.
  int count =
      std::max(5 * engine.integerItem(StateItem::Sets) * engine.integerItem(StateItem::Attributes), 100);
  std::vector<int> headLines(count);
  if (report.form == SetTable)
    SETTABLEREPORT(engine.pool, engine.state, name, size, &count, headLines.data());
  else if (report.form == AttributeTable)
    ATTRTABLEREPORT(engine.pool, engine.state, name, size, &count, headLines.data());
  else
    SETLISTREPORT(engine.pool, engine.state, &report.mode, &first, headLines.data(), &count, name, size);
  engine.setItem(StateItem::LINLEN, width);
}

// The type is written as karst::Grid because `using enum` above also brings in an enumerator
// called Grid.
std::optional<karst::Grid> readGrid(EngineCalls& engine, const ObjectReport& report, const QString& object) {
  const QByteArray name = nameOf(object);
  PoolBlock kinds(engine), references(engine), text(engine), numbers(engine), heads(engine),
      headStarts(engine);
  int columns = 0, characters = 0, values = 0;
  karst::Grid grid;
  if (!BUILDLISTTABLE(engine.pool, engine.state, &report.mode, name, int(name.size()), kinds.handle(),
                      references.handle(), text.handle(), numbers.handle(), heads.handle(),
                      headStarts.handle(), &grid.rows, &columns, &characters, &values))
    return {};
  const char* const headTexts = heads.elements<char>();
  const int* const starts = headStarts.elements<int>();
  // Starts count from 1, and each head ends with NUL.
  for (int column = 0; column < columns; ++column)
    grid.heads.push_back(QString::fromUtf8(headTexts + starts[column] - 1));
  const int* const kind = kinds.elements<int>();
  const int* const reference = references.elements<int>();
  const char* const texts = text.elements<char>();
  const double* const number = numbers.elements<double>();
  // Widened before multiplying, so that the product isn't formed as an int.
  const std::size_t size = std::size_t(grid.rows) * columns;
  grid.cells.reserve(size);
  // The kind tells which block a cell's reference points into, counted from 1 in both. Kind 0 with
  // reference 7 is the text from texts[6] on; another kind with reference 3 is number[2].
  for (std::size_t i = 0; i < size; ++i) {
    if (kind[i] == 0)
      grid.cells.emplace_back(QString::fromUtf8(texts + reference[i] - 1));
    else
      grid.cells.emplace_back(number[reference[i] - 1]);
  }
  return grid;
}

}  // namespace karst
