/*
 * Runs models with chart statements through the whole program and checks the chart windows that
 * come of them. The fixture opens a model under a file name, wraps a test's statements in a small
 * model, solves it and waits for the engine. What was drawn is read back as text, from the window
 * titles, the chart titles and the tooltips of the marks. Further tests answer the print dialog,
 * the picture menu and the message boxes, whose handlers have to be in place before the command
 * that opens them.
 */
#include <QClipboard>
#include <QMenu>
#include <QMessageBox>
#include <QPrintDialog>
#include <QPrinter>
#include <QRegularExpression>
#include <QToolTip>

#include "frontend/views/chart_view.h"
#include "frontend/windows/chart_window.h"
#include "frontend/windows/file_commands.h"
#include "frontend/windows/solution_reports.h"
#include "tests/frontend/windows/running_program.h"

namespace karst {
namespace {

class ChartWindows : public RunningProgram {
 protected:
  ChartWindows() {
    // The model is opened from an empty file so that it has a name: "sales" comes back in the
    // titles of the chart windows, and the path in place of a chart title that was left out.
    QFile file(path("sales.kst"));
    EXPECT_TRUE(file.open(QFile::WriteOnly));
    file.close();
    main().findChild<FileCommands*>()->open(file.fileName());
    model = top();
  }

  void solve(const char* statements) {
    // At the minimum MADE = 2 * SOLD, that is 6 and 8, so a pie of either attribute has the shares
    // 3/7 and 4/7. The 2.5 in TO makes the second arc end at no node; it matters just to the
    // network chart.
    model->setText(QString("MODEL:\nSETS: P/NORTH,SOUTH/: MADE, SOLD, FROM, TO; ENDSETS\n"
                           "DATA: SOLD = 3 4; FROM = 1 2; TO = 2 2.5; ENDDATA\n"
                           "MIN = @SUM(P: MADE);\n@FOR(P: MADE >= 2 * SOLD);\nCALC:\n%1\nENDCALC\nEND\n")
                       .arg(statements));
    // After an earlier solve a chart or report may be on top, and a chart window can't carry out
    // Solve.
    main().activate(model);
    main().carryOut(CommandId::Solve);
    waitForEngine();
  }

  /// What the open charts show, each as it looks on top, in the order in which they were drawn.
  std::string shown() {
    QStringList texts;
    for (auto* window : main().findChildren<ChartWindow*>()) {
      main().activate(window);
      // Grabbing paints the window, so the picture is laid out for the present size before its
      // marks are read.
      window->grab();
      const ChartView& view = window->view();
      QStringList values;
      for (const charts::Mark& mark : view.picture().marks) values += tooltipOf(view.chart(), mark);
      texts += window->windowTitle() + " | " + view.chart().title + " | " + values.join("; ");
    }
    return texts.join('\n').toStdString();
  }

  /// The messages that come up within a moment, each answered.
  QStringList messages(const std::function<void()>& action) {
    // A message box runs its own event loop inside the action, so a timer has to answer it from
    // there. Every tick that finds a box records and accepts it, and a message told twice
    // therefore stands twice in the list. The wait after the action catches messages that come
    // late.
    QStringList told;
    QTimer answers;
    QObject::connect(&answers, &QTimer::timeout, [&] {
      auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
      if (!box) return;
      told += box->text();
      box->accept();
    });
    answers.start(5);
    action();
    QTest::qWait(100);
    return told;
  }

  TextWindow* model;
};

TEST_F(ChartWindows, AModelOpensItsCharts) {
  solve(
      "@CHARTBAR('Sales', 'Region', 'Pieces', 'Sold', SOLD);\n"
      "@SOLVE();\n"
      "@CHART('MADE', 'PIE', 'Made');\n"
      "@CHARTLINE(SOLD);\n"
      "@CHARTPIE('NONE', 'Sold', SOLD);");
  // The charts come in the order of their statements. The one without a title shows the model's
  // path, while the title 'NONE' comes out empty.
  EXPECT_EQ(shown(),
            "Karst Chart - sales | Sales | Sold NORTH = 3; Sold SOUTH = 4\n"
            "Karst Chart - sales | Made | NORTH = 42.85714%; SOUTH = 57.14286%\n"
            "Karst Chart - sales | " +
                path("sales.kst").toStdString() +
                " | SOLD NORTH = 3; SOLD SOUTH = 4\n"
                "Karst Chart - sales |  | NORTH = 42.857143%; SOUTH = 57.142857%");
}

TEST_F(ChartWindows, TheExampleDrawsAllOfItsCharts) {
  main().findChild<FileCommands*>()->open(QFINDTESTDATA("../../examples/charts.kst"));
  // The expected number is counted in the example itself, so the example may grow. Its chart
  // statements must stay indented by exactly two spaces and must not be run repeatedly by a loop.
  const int statements =
      int(top()->text().count(QRegularExpression("^  @CHART", QRegularExpression::MultilineOption)));
  main().carryOut(CommandId::Solve);
  waitForEngine();
  const auto windows = main().findChildren<ChartWindow*>();
  EXPECT_EQ(windows.size(), statements);
  for (ChartWindow* window : windows) {
    main().activate(window);
    window->grab();
    const charts::Chart& chart = window->view().chart();
    EXPECT_FALSE(chart.error) << chart.title.toStdString();
    if (chart.type == charts::ChartType::Surface) continue;  // has no marks
    // The marks may be missing right after the first paint, so events go on being handled until
    // they are there.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !window->view().picture().marks.empty(); }))
        << chart.title.toStdString();
  }
}

TEST_F(ChartWindows, WhatCannotBeDrawnIsToldOnce) {
  const QStringList badArc = messages([&] {
    solve("@CHARTNETNODE('Net', 'X', 'Y', 'Arcs', SOLD, SOLD, FROM, TO);");
    // Another size and another paint would bring the message up again if it were told at each
    // drawing.
    main().activeDocument()->resize(300, 200);
    main().activeDocument()->grab();
  });
  EXPECT_EQ(badArc, QStringList{"An inadmissable data value was found for chart type."});

  SolutionRequest request;
  request.output = SolutionRequest::Output::Chart;
  request.chart = charts::ChartType::Curve;
  request.objects = "SOLD MADE";
  request.lower = 1;
  const QStringList bounds = messages([&] {
    main().findChild<SolutionReports*>()->show(request, *model);
    waitForEngine();
  });
  EXPECT_EQ(bounds, QStringList{"Bounds are not supported for this chart type."});
}

TEST_F(ChartWindows, AChartIsCopiedPrintedSavedClosedAndDrawnAgain) {
  solve("@CHARTBAR('Sales/Week', 'Region', 'Pieces', 'Sold', SOLD);");
  // The pointer turns null when the window is deleted, which is how the end of the test sees that
  // Close has taken effect.
  const QPointer window = main().findChild<ChartWindow*>();
  ASSERT_NE(window, nullptr);
  main().activate(window);
  for (const CommandId command : {CommandId::Save, CommandId::SaveAs, CommandId::Paste, CommandId::Solve})
    EXPECT_FALSE(main().canDo(command));

  main().carryOut(CommandId::Copy);
  EXPECT_EQ(QApplication::clipboard()->image().size(), window->view().size());

  atNextDialog([](QDialog& dialog) {
    auto* print = qobject_cast<QPrintDialog*>(&dialog);
    ASSERT_NE(print, nullptr);
    EXPECT_EQ(print->printer()->docName(), "Sales-Week");
    // An output file takes the place of a printer, so the test needs none.
    print->printer()->setOutputFileName(path("printed.pdf"));
    dialog.done(QDialog::Accepted);
  });
  main().carryOut(CommandId::Print);
  EXPECT_GT(QFileInfo(path("printed.pdf")).size(), 2000);

  const auto save = [&](const char* name) {
    QFile::remove(path(name));  // of an earlier run: nobody asks whether to replace it
    // The menu holds up the event that opens it, so the timer must be started first. The
    // references to the name stay valid just because sendEvent doesn't return before the menu and
    // the file dialog are done.
    QTimer::singleShot(50, [&] {
      auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
      ASSERT_NE(menu, nullptr);
      atNextDialog([&](QDialog& dialog) { chooseFile(dialog, path(name)); });
      QAction* item = menu->actions().value(1);
      EXPECT_EQ(item->text(), "Save Picture As...");
      menu->close();
      item->trigger();
    });
    QContextMenuEvent click(QContextMenuEvent::Mouse, {20, 20}, window->mapToGlobal(QPoint(20, 20)));
    QApplication::sendEvent(window, &click);
  };
  save("sales.png");
  EXPECT_EQ(QImage(path("sales.png")).size(), 2 * window->view().size());
  for (const char* name : {"sales.svg", "sales.pdf"}) {
    save(name);
    EXPECT_GT(QFileInfo(path(name)).size(), 2000) << name;
  }

  main().carryOut(CommandId::Close);
  // An old window that still existed would be found by shown() and add a line to its result.
  EXPECT_TRUE(QTest::qWaitFor([&] { return window.isNull(); }));
  solve("@CHARTBAR('Again', 'Region', 'Pieces', 'Sold', SOLD);");
  EXPECT_EQ(shown(), "Karst Chart - sales | Again | Sold NORTH = 3; Sold SOUTH = 4");
}

}  // namespace
}  // namespace karst
