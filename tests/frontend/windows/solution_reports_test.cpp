/*
 * Solves small models and checks what is made of their solutions: reports, charts and the window
 * that lists several solutions of one run. The tests put their text into the model window that is
 * there at the start, solve it, and then go through the dialog or hand a request straight to
 * SolutionReports. Charts are caught as data by a callback, so their values, labels and legends
 * can be compared without a picture.
 */
#include "frontend/windows/solution_reports.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QRadioButton>

#include "frontend/windows/found_solutions_window.h"
#include "tests/frontend/windows/running_program.h"

namespace karst {
namespace {

class SolutionReportsTest : public RunningProgram {
 protected:
  // The model is activated each time, because the report of an earlier run may be on top and the
  // command goes to the active window.
  void solve(const char* text) {
    model->setText(text);
    main().activate(model);
    main().carryOut(CommandId::Solve);
    waitForEngine();
  }
  void command(const char* line) {
    program.engine().typeCommand(line);
    waitForEngine();
    waitForEngine();
  }
  QStringList titles() {
    QStringList titles;
    for (DocumentWindow* window : main().windows()) titles += window->windowTitle().remove("[*]");
    return titles;
  }

  /// What a chart request of the dialog gives.
  charts::ChartData chartOf(const SolutionRequest& request, std::vector<int> solutions = {}) {
    charts::ChartData made;
    auto& reports = *main().findChild<SolutionReports*>();
    // The callback takes the place of drawing and copies the chart into made, which stays empty if
    // no chart comes. The engine has to be waited for before made is returned.
    reports.drawChartsWith([&](const charts::ChartData& chart, const QString&) {
      made = chart;
      return true;
    });
    reports.show(request, *model, std::move(solutions));
    waitForEngine();
    return made;
  }

  // Set once the base class has started the program, so this is the window that is on top at the
  // start. Reports that come on top later don't change it.
  TextWindow* model = top();
};

// There is room for two, and Z takes both places for a value of 1. The best four choices are
// therefore B and C with 9, A and C with 8, A and B with 7, and C alone with 5.
constexpr const char* KNAPSACK =
    "MODEL:\nSETS: P/A,B,C/: X, C; ENDSETS\nDATA: C = 3 4 5; ENDDATA\n"
    "[O] MAX = @SUM(P: C*X) + Z;\n[R] @SUM(P: X) + 2*Z <= 2;\n@FOR(P: @BIN(X)); @BIN(Z);\nEND\n";

TEST_F(SolutionReportsTest, TheKBestSolutionsCanBeComparedAndChosen) {
  command("SET KBESTS 4");
  main().activate(model);
  main().carryOut(CommandId::CloseAllExceptThis);
  solve(KNAPSACK);
  waitForEngine();
  auto& window = *main().findChild<FoundSolutionsWindow*>();
  ASSERT_TRUE(window.isVisible());
  EXPECT_EQ(main().activeDocument(), model) << "the command window with the summaries stays behind";
  auto& list = *window.findChild<QListWidget*>();
  ASSERT_EQ(list.count(), 4);
  auto& tradeoff = *window.findChild<QComboBox*>();
  EXPECT_EQ(tradeoff.currentText(), "Z");
  EXPECT_EQ(list.item(2)->text(), " 3                 7             0");
  // A name that the model doesn't have gives N/A in the column and leaves the objective as it is.
  tradeoff.setEditText("nothing");
  EXPECT_EQ(list.item(2)->text(), " 3                 7           N/A");

  const auto press = [&](const QString& text) {
    for (auto* button : window.findChildren<QPushButton*>())
      if (button->text() == text) button->click();
    waitForEngine();
    waitForEngine();
  };
  list.clearSelection();
  list.item(1)->setSelected(true);
  list.item(2)->setSelected(true);
  // Viewing two solutions may ask more than once, whereas atNextDialog answers a single dialog.
  // This one goes on accepting until the test ends.
  QTimer acceptsAll;  // the requests
  QObject::connect(&acceptsAll, &QTimer::timeout, [] {
    if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget())) dialog->accept();
  });
  acceptsAll.start(20);
  press("&View");
  EXPECT_TRUE(titles().contains("Solution Report - Karst1 - Solution 2")) << titles().join('|').toStdString();
  EXPECT_TRUE(titles().contains("Solution Report - Karst1 - Solution 3"));

  SolutionRequest request;
  request.output = SolutionRequest::Output::Chart;
  request.objects = "X";
  EXPECT_EQ(chartOf(request, {2}).title, "Solution 2");
  request.header = "Packing";
  EXPECT_EQ(chartOf(request, {3}).title, "Packing - Solution 3");

  list.clearSelection();
  // The fourth solution, C alone, so its report must show 5.
  list.setCurrentRow(3);
  press("&Select");
  EXPECT_FALSE(window.isVisible());
  EXPECT_TRUE(top()->text().contains("5.000000")) << top()->text().toStdString();

  model->showOutline(true);  // the engine tells about it first
  waitForEngine();
  solve(KNAPSACK);
  waitForEngine();
  // The list is filled anew by the second run, and one solution is selected in it again.
  EXPECT_TRUE(QTest::qWaitFor([&] { return window.isVisible() && list.selectedItems().size() == 1; }));
  command("SET KBESTS 1");
  solve("MAX = X; X < 3;");
  waitForEngine();
  EXPECT_FALSE(window.isVisible()) << "its solutions are gone";
}

TEST_F(SolutionReportsTest, ARequestNamesWhatIsReported) {
  solve(KNAPSACK);
  main().activate(model);
  atNextDialog([](QDialog& dialog) {
    ASSERT_EQ(dialog.windowTitle(), "Solution Report or Chart");
    // The blanks and small letters are deliberate: the request is kept as "X O". It has to be set
    // before the loop, which would otherwise fill the empty line of the combo box too.
    dialog.findChild<QComboBox*>()->setEditText("  x   o");
    for (auto* line : dialog.findChildren<QLineEdit*>())
      if (line->text().isEmpty()) line->setText("WHAT TO PACK");
    dialog.accept();
  });
  main().carryOut(CommandId::Solution);
  waitForEngine();
  waitForEngine();
  EXPECT_EQ(model->runChoices.solution.objects, "X O");
}

TEST_F(SolutionReportsTest, ANameThatTheModelDoesNotHaveIsTold) {
  solve(KNAPSACK);
  const qsizetype before = main().windows().size();
  SolutionRequest request;
  // Just QUANTITY is unknown. The message names it alone, and X(A) and R still give one report and
  // one chart, hence two more windows.
  request.objects = "X(A) QUANTITY R";
  for (const auto output : {SolutionRequest::Output::Text, SolutionRequest::Output::Chart}) {
    request.output = output;
    std::string told;
    atNextDialog([&told](QDialog& dialog) {
      told = openDialog();
      dialog.accept();
    });
    main().findChild<SolutionReports*>()->show(request, *model);
    waitForEngine();
    EXPECT_TRUE(told.ends_with("not recognized:\n    QUANTITY")) << told;
  }
  EXPECT_EQ(main().windows().size(), before + 2) << "the others are shown";
}

TEST_F(SolutionReportsTest, ChartsKnowTheirValuesLabelsAndLegends) {
  solve(KNAPSACK);
  SolutionRequest request;
  request.output = SolutionRequest::Output::Chart;
  request.objects = "X C";
  charts::ChartData chart = chartOf(request);
  // B and C are packed, so X is 0, 1, 1, followed by the data 3, 4, 5. The objects are counted
  // from 1, and label 3 is the first one of C.
  EXPECT_EQ(chart.values, std::vector<double>({0, 1, 1, 3, 4, 5}));
  EXPECT_EQ(chart.objectOf, std::vector<int>({1, 1, 1, 2, 2, 2}));
  EXPECT_EQ(chart.labels.value(3), "C( A)");
  EXPECT_EQ(chart.legends, QStringList({" X C"}));

  request.chart = charts::ChartType::Scatter;
  chart = chartOf(request);
  EXPECT_EQ(chart.legends, QStringList({"(X,C)"}));
  EXPECT_EQ(chart.xTitle, "X");
  EXPECT_EQ(chart.yTitle, "C");

  request.chart = charts::ChartType::Histogram;
  request.objects = "X : C";
  request.axisLabels = SolutionRequest::Labels::Set;
  // The set P is found in small letters too, and the unknown name adds no labels.
  request.axisLabelText = "p nosuchset";
  chart = chartOf(request);
  EXPECT_EQ(chart.legends, QStringList({"Histogram of  X (N=6)", " C"}));
  EXPECT_EQ(chart.labels, QStringList({"A", "B", "C"}));
  EXPECT_EQ(chart.seriesStart, std::vector<int>({0, 1, 2}));

  // A plain number may stand where a name is expected and becomes a chart of one value.
  request.objects = "12.5";
  EXPECT_EQ(chartOf(request).values, std::vector<double>({12.5}));
}

}  // namespace
}  // namespace karst
