/*
 * Checks the views of a model that aren't plain text: the outline at the side, the grids and the
 * picture of the matrix. All tests start from one model with data, a row in a loop and a single
 * variable, so that the outline has each kind of object. Work for the engine is queued with run
 * and carried out in turn; waitForEngine must follow before the windows or a test's end can rely
 * on it. Reports are read directly from the engine, with its output captured.
 */
#include <QClipboard>
#include <QTableView>

#include "frontend/core/engine_output.h"
#include "frontend/core/model_outline.h"
#include "frontend/views/matrix_view.h"
#include "frontend/windows/grid_window.h"
#include "frontend/windows/matrix_window.h"
#include "frontend/windows/outline_pane.h"
#include "tests/frontend/windows/running_program.h"

namespace karst {
namespace {

// The matrix has 7 columns, six of SEND (2 plants by 3 shops) and RENT. Its 7 rows are TOTAL, two
// of LIMIT, three for the shops and one for RENT.
constexpr char MODEL[] =
    "SETS: PLANT /N, S/: ROOM; SHOP /A..C/; ROUTE(PLANT, SHOP): COST, SEND; ENDSETS\n"
    "DATA: ROOM = 40 50; COST = 1 2 3 3 2 1; ENDDATA\n"
    "[TOTAL] MIN = @SUM(ROUTE: COST * SEND) + RENT;\n"
    "@FOR(PLANT(P): [LIMIT] @SUM(SHOP(S): SEND(P, S)) <= ROOM(P));\n"
    "@FOR(SHOP(S): @SUM(PLANT(P): SEND(P, S)) >= 20);\n"
    "RENT >= 5;\n";

struct ModelViews : RunningProgram {
  ModelViews() { top()->setText(MODEL); }
};

TEST_F(ModelViews, TheOutlineFollowsTheModelAndReportsOnEachObject) {
  // The engine is kept busy for a moment, so the outline is asked for while it can't answer and
  // has to be filled in later.
  program.engine().run([](EngineCalls&) { QTest::qSleep(50); });  // the outline waits for its turn
  main().carryOut(CommandId::Browser);
  const auto* pane = qobject_cast<OutlinePane*>(top()->outline());
  ASSERT_TRUE(pane->isVisible());
  ASSERT_EQ(pane->topLevelItemCount(), 1);
  constexpr int groups = 3;  // sets, rows, variables
  EXPECT_TRUE(QTest::qWaitFor([&] { return pane->topLevelItem(0)->childCount() == groups; }));
  EXPECT_EQ(main().windows().size(), 1) << "nothing was reported";

  // Before the solve data can be listed, and nothing else.
  program.engine().run([](EngineCalls& engine) {
    const auto shows = [&](ObjectKind kind, const char* object) {
      // While the capture lives, what the engine writes goes into it and not to a window.
      EngineOutput::Capture capture(engine.output);
      return readGrid(engine, reportsOn(kind, object)[0], object).has_value();
    };
    // COST has its values from the DATA section. SEND, RENT and LIMIT get theirs from a solve, so
    // no grid can be read for them yet.
    EXPECT_TRUE(shows(ObjectKind::Attribute, "COST"));
    EXPECT_FALSE(shows(ObjectKind::Attribute, "SEND"));
    EXPECT_FALSE(shows(ObjectKind::Variable, "RENT"));
    EXPECT_FALSE(shows(ObjectKind::Row, "LIMIT"));
  });
  QTimer answers;
  // Failed reads may bring up dialogs, and each would block the wait below. Once the model is
  // solved nothing should fail, so the timer is stopped.
  QObject::connect(&answers, &QTimer::timeout, [] {
    if (auto* message = qobject_cast<QDialog*>(QApplication::activeModalWidget())) message->accept();
  });
  answers.start(10);
  waitForEngine();
  answers.stop();

  main().carryOut(CommandId::Solve);
  waitForEngine();
  program.engine().run([](EngineCalls& engine) {
    int reported = 0;
    for (const OutlineObject& object : readOutline(engine)) {
      for (const ObjectReport& report : reportsOn(object.kind, object.name)) {
        ++reported;
        SCOPED_TRACE(object.name.toStdString() + ": " + report.name);
        EngineOutput::Capture capture(engine.output);
        if (report.form == ObjectReport::Grid) {
          const std::optional<Grid> grid = readGrid(engine, report, object.name);
          ASSERT_TRUE(grid) << capture.text();
          EXPECT_GT(grid->rows, 0);
          // The cells lie in one list, row by row, with one cell for each head.
          EXPECT_EQ(grid->cells.size(), grid->rows * grid->heads.size());
        } else {
          writeReport(engine, report, object.name);
          EXPECT_NE(capture.text(), "");
        }
      }
    }
    // Without this the test would also pass if the outline or the lists of reports were empty.
    EXPECT_GT(reported, 30);
  });
  waitForEngine();
}

TEST_F(ModelViews, GridsCopyTheirMarkedRowsAndShowLongNamesWhole) {
  Grid grid;
  grid.rows = 3000;
  grid.heads = {"Name", "Value"};
  for (int row = 1; row <= grid.rows; ++row) {
    // The longest name stands in the last of 3000 rows, far below those visible at first, so a
    // width taken from the visible rows alone would be too small.
    grid.cells.emplace_back(row < grid.rows ? "A" : "THE_LONGEST_NAME_COMES_LAST");
    grid.cells.emplace_back(row / 2.0);
  }
  main().addWindow(new GridWindow(grid, "SEND"));
  auto& table = *main().activeDocument()->findChild<QTableView*>();
  QCoreApplication::processEvents();
  // Copy needs marked rows, and a new grid has none.
  EXPECT_FALSE(main().canDo(CommandId::Copy));
  table.selectRow(0);
  // Rows 0 and 2 are marked with a gap between them. Their values are 1 / 2 = 0.5 and 3 / 2 = 1.5,
  // and the row between must not be copied.
  table.selectionModel()->select(table.model()->index(2, 0),
                                 QItemSelectionModel::Select | QItemSelectionModel::Rows);
  ASSERT_TRUE(main().canDo(CommandId::Copy));
  main().carryOut(CommandId::Copy);
  EXPECT_EQ(QApplication::clipboard()->text(), "A\t0.5\nA\t1.5\n");
  table.scrollToBottom();
  EXPECT_GT(table.columnWidth(0), table.fontMetrics().horizontalAdvance("THE_LONGEST_NAME_COMES_LAST"));
}

TEST_F(ModelViews, TheMatrixIsDrawnInTheOrderThatWasChosen) {
  main().carryOut(CommandId::PictureTriangular);
  waitForEngine();
  auto* window = qobject_cast<MatrixWindow*>(main().activeDocument());
  ASSERT_TRUE(window);
  EXPECT_TRUE(window->windowTitle().endsWith(" (Lower Triangular)")) << window->windowTitle().toStdString();
  const MatrixPicture& picture = window->view().picture();
  EXPECT_EQ(picture.columns.total, 7);
  EXPECT_EQ(picture.rows.total, 7);
  ASSERT_TRUE(picture.arrangement);
  std::vector<int> columns = picture.arrangement->columns, rows = picture.arrangement->rows;
  // Sorted, an order must give every index exactly once, which shows that nothing was lost or
  // doubled. The rows run just to 5, as the objective, counted in the total of 7, isn't arranged.
  std::ranges::sort(columns);
  std::ranges::sort(rows);
  EXPECT_EQ(columns, (std::vector{0, 1, 2, 3, 4, 5, 6}));
  EXPECT_EQ(rows, (std::vector{0, 1, 2, 3, 4, 5}));
}

}  // namespace
}  // namespace karst
