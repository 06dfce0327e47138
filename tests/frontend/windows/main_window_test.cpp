/*
 * Drives the main window the way a user does, with keys, commands and answers to dialogs, and
 * checks which windows, texts and status bar labels result. Most tests type or set a model in the
 * window that is open at the start, solve it, and look at the window on top once the engine is
 * done. Since the engine works beside the windows, results may be read only after a wait. Dialogs
 * run their own event loops, so handlers and timers that answer them are set up before the
 * command. The tests of the clock, the progress scale and the status bar at the end need no
 * running program.
 */
#include <QElapsedTimer>
#include <QLabel>
#include <QLineEdit>
#include <QMdiSubWindow>
#include <QMenuBar>
#include <QMessageBox>
#include <QProgressBar>
#include <QPushButton>
#include <QSignalSpy>
#include <QStatusBar>
#include <QTextBrowser>
#include <QTime>
#include <algorithm>
#include <ctime>
#include <fstream>
#include <vector>

#include "frontend/windows/function_menu.h"
#include "frontend/windows/status_bar.h"
#include "frontend/windows/status_window.h"
#include "frontend/windows/typing.h"
#include "tests/frontend/windows/running_program.h"

namespace karst {
namespace {

class MainWindowTest : public RunningProgram {
 protected:
  void typeLines(const QString& lines) {
    for (const QString& line : lines.split('\n')) {
      QTest::keyClicks(&top()->editor(), line);
      QTest::keyClick(&top()->editor(), Qt::Key_Return);
    }
  }
  // Pending events come first because they bring the enabled state of the actions up to date; a
  // disabled action would ignore the trigger. A failed ASSERT leaves just this function, and the
  // test goes on. Tests that mustn't depend on the enabled state call carryOut instead.
  void choose(CommandId id) {
    QCoreApplication::processEvents();
    ASSERT_TRUE(main().action(id)->isEnabled()) << main().action(id)->text().toStdString();
    main().action(id)->trigger();
  }
  // The whole text of a label has to match, and hidden labels count too.
  bool shows(const QString& text) {
    const QList<QLabel*> labels = main().statusBar()->findChildren<QLabel*>();
    return std::ranges::any_of(labels, [&](const QLabel* label) { return label->text() == text; });
  }
};

TEST_F(MainWindowTest, AModelIsTypedSolvedChangedAndSolvedAgain) {
  TextWindow* const model = top();
  ASSERT_NE(model, nullptr);
  EXPECT_FALSE(main().canDo(CommandId::Solve)) << "there is nothing to solve yet";
  // The best plan is A = 60 and C = 30, which uses up A + 2*C = 120 and yields 1200 + 900 = 2100.
  // With A <= 40 further down it is C = 40 and 800 + 1200 = 2000.
  typeLines("MAX = 20*A + 30*C;\nA <= 60;\nC <= 50;\nA + 2*C <= 120;");
  QCoreApplication::processEvents();
  EXPECT_TRUE(shows("Ln 5, Col 1"));
  EXPECT_TRUE(shows("MOD"));
  choose(CommandId::Solve);
  waitForEngine();
  ASSERT_EQ(main().windows().size(), 2);
  EXPECT_EQ(top()->kind(), WindowKind::SolutionReport);
  EXPECT_TRUE(top()->text().contains("2100.000")) << top()->text().toStdString();

  main().activate(model);
  model->goToLine(2);
  QTest::keyClick(&model->editor(), Qt::Key_End, Qt::ShiftModifier);
  type("A <= 40;");
  choose(CommandId::Solve);
  waitForEngine();
  EXPECT_TRUE(top()->text().contains("2000.000")) << top()->text().toStdString();
  EXPECT_TRUE(main().canDo(CommandId::Previous));
  choose(CommandId::Previous);
  EXPECT_NE(top()->text().left(20), "");
}

TEST_F(MainWindowTest, KeysReachTheirCommandsWhileSomeoneTypes) {
  type("MAX = X; X < 1;");
  // Shortcuts of a window work only while it is the active one.
  QApplication::setActiveWindow(&main());
  using enum CommandId;
  constexpr CommandId editorsOwn[] = {Undo, Redo, Cut, Copy, Paste, SelectAll};
  QString chosen;
  for (const CommandEntry& entry : commandEntries()) {
    QAction* const action = main().action(entry.id);
    if (action == nullptr || std::ranges::find(editorsOwn, entry.id) != std::end(editorsOwn)) continue;
    // The command itself is cut off, so that a key just records a name instead of opening dialogs
    // or closing windows. This lasts for the program of this test.
    QObject::disconnect(action, &QAction::triggered, nullptr, nullptr);
    QObject::connect(action, &QAction::triggered, [&chosen, entry] { chosen = entry.name; });
    for (const QKeySequence& key : action->shortcuts()) {
      // A disabled action doesn't react to its keys, so it is enabled anew for each key. The
      // cleared name keeps the key before from counting for this one.
      action->setEnabled(true);
      chosen.clear();
      QTest::keySequence(&top()->editor(), key);
      EXPECT_EQ(chosen, entry.name) << key.toString().toStdString();
    }
  }
}

TEST_F(MainWindowTest, TypingGoesOnWhileALongSolveRunsAndIsStopped) {
  // 60 jobs on 12 machines make 720 yes-or-no variables, and the uneven times (137.14 for job 1,
  // from 100 + 37 + 1/7) make them hard to balance. The solve has to last until it is interrupted,
  // or the checks in between fail.
  top()->setText(
      "SETS: JOB/1..60/: T; MACHINE/1..12/: LOAD; LINK( JOB, MACHINE): Z; ENDSETS\n"
      "MIN = SPAN; @FOR( JOB( J): @SUM( MACHINE( M): Z( J, M)) = 1);\n"
      "@FOR( MACHINE( M): @SUM( JOB( J): T( J) * Z( J, M)) <= SPAN); @FOR( LINK: @BIN( Z));\n"
      "CALC: @FOR( JOB( J): T( J) = 100 + @MOD( J * J * 37, 101) + J / 7); ENDCALC\n");
  choose(CommandId::Solve);
  ASSERT_TRUE(QTest::qWaitFor([&] { return program.engine().isSolving(); }, 20000));
  const auto& status = *main().findChild<StatusWindow*>();
  ASSERT_TRUE(QTest::qWaitFor([&] { return status.isVisible(); }, 20000));
  // The letters go to a new window, so the model being solved isn't touched.
  choose(CommandId::New);
  QElapsedTimer time;
  std::vector<qint64> times;
  for (const char letter : std::string("Writing while the solver works")) {
    time.start();
    QTest::keyClick(&top()->editor(), letter);
    QCoreApplication::processEvents();
    times.push_back(time.elapsed());
  }
  // Other tests run at the same time: one letter may have to wait for them.
  std::ranges::nth_element(times, times.begin() + times.size() / 2);
  // Of the 30 times the one at position 15 is now where sorting would put it, so up to 14 slow
  // letters don't matter.
  EXPECT_LT(times[times.size() / 2], 100) << "milliseconds for a letter";
  EXPECT_EQ(top()->text(), "Writing while the solver works");
  ASSERT_TRUE(program.engine().isSolving());
  EXPECT_TRUE(shows("SOLVE"));

  // While someone is typing, a report doesn't come to the top. Ending that state lets the report
  // be the window on top below.
  Typing::instance().end();
  time.start();
  QStringList messages;
  QTimer reader;
  // The message about the interrupt opens a modal dialog, which would hold up everything if it
  // weren't closed from within its own loop. The timer therefore runs before the interrupt is
  // sent.
  QObject::connect(&reader, &QTimer::timeout, [&] {
    auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    if (dialog == nullptr) return;
    messages += dialog->findChild<QPlainTextEdit*>()->toPlainText();
    dialog->reject();
  });
  reader.start(10);
  program.engine().interrupt(1);
  ASSERT_TRUE(QTest::qWaitFor([&] { return !program.engine().isBusy(); }, 20000));
  EXPECT_LT(time.elapsed(), 3000) << "a second when nothing else runs";
  EXPECT_TRUE(messages.value(0).contains("A user interrupt occurred.")) << messages.join('|').toStdString();
  EXPECT_EQ(top()->kind(), WindowKind::SolutionReport);
  EXPECT_TRUE(top()->text().contains("SPAN")) << top()->text().toStdString();
  EXPECT_TRUE(QTest::qWaitFor([&] { return !status.isVisible(); })) << "it would cover the report";
}

TEST_F(MainWindowTest, CommandsAndFilesAtTheStartAreCarriedOut) {
  std::ofstream(ownFolder() + "AUTOKR.DAT") << "SET LINLEN 70\n";
  std::ofstream(ownFolder() + "later.ktf") << "SET LINLEN 72\n";
  std::ofstream(ownFolder() + "mix.kst") << "MAX = X;\r\nX <= 3;\r\n";
  std::ofstream(ownFolder() + "plan.kst") << "MIN = Y;\n";
  // The fixture's program started before these files existed. It is ended and built again in the
  // same place, so that the fixture's later cleanup finds a living object.
  std::destroy_at(&program);
  std::construct_at(&program);
  ASSERT_TRUE(program.start({"-Tlater.ktf", "plan.kst", "mix.kst", "-Lsession.log"}));
  waitForEngine();
  // Removed as soon as it has been read, or the programs of later tests in this folder would start
  // with it as well.
  std::remove((ownFolder() + "AUTOKR.DAT").c_str());
  int length = 0;
  ASSERT_TRUE(
      program.engine().ask([&](EngineCalls& engine) { length = engine.integerItem(StateItem::LINLEN); }));
  // AUTOKR.DAT sets 70 and the file named by -T sets 72, so the later one prevails.
  EXPECT_EQ(length, 72) << "the file of every start comes first";
  ASSERT_EQ(main().windows().size(), 2);
  // The file named last is on top, and its CR LF line ends have become plain line feeds.
  EXPECT_EQ(top()->text(), "MAX = X;\nX <= 3;\n");
  EXPECT_TRUE(QFile::exists("session.log"));
}

TEST_F(MainWindowTest, WindowsAreTiledClosedAndListed) {
  choose(CommandId::New);
  choose(CommandId::New);
  ASSERT_EQ(main().windows().size(), 3);
  main().tile(Qt::Vertical);
  // The frame around a document is its parent widget, so that is what has the place and size given
  // by tiling.
  const QRect first = main().windows()[0]->parentWidget()->geometry();
  for (const DocumentWindow* window : main().windows())
    EXPECT_EQ(window->parentWidget()->height(), first.height()) << "side by side";
  DocumentWindow* const kept = main().activeDocument();
  choose(CommandId::CloseAllExceptThis);
  EXPECT_EQ(main().windows(), QList{kept});
  choose(CommandId::CloseAll);
  EXPECT_TRUE(main().windows().isEmpty());
  // The state of the commands follows a change of windows through the event loop, not at once.
  QCoreApplication::processEvents();
  EXPECT_FALSE(main().action(CommandId::Save)->isEnabled());
}

TEST_F(MainWindowTest, WindowsComeForwardInTheOrderOfTheirUse) {
  QList<DocumentWindow*> opened{main().activeDocument()};
  for (int i = 0; i < 3; ++i) {
    choose(CommandId::New);
    opened += main().activeDocument();
  }
  // Sent to back one after the other, each comes to the top once.
  QList<DocumentWindow*> seen;
  // With windows 0 to 3 opened in turn, 3 is on top, then 2, 1 and 0. Putting each in front of the
  // list gives the order of opening, and after four steps 3 is on top again.
  for (int i = 0; i < 4; ++i) {
    seen.prepend(main().activeDocument());
    choose(CommandId::Previous);
  }
  EXPECT_EQ(seen, opened);
  EXPECT_EQ(main().activeDocument(), opened.last());

  // By keys the tabs are gone through as they stand.
  QApplication::setActiveWindow(&main());
  for (int i = 0; i < 4; ++i) {
    // The indices run 3, 2, 1, 0, and the fourth key wraps round to 3.
    EXPECT_EQ(main().activeDocument(), opened[(7 - i) % 4]);
    QTest::keyClick(&top()->editor(), Qt::Key_Tab, Qt::ControlModifier | Qt::ShiftModifier);
  }
  for (int i = 0; i < 4; ++i) {
    // Forward the indices run 3, 0, 1, 2, starting with the wrap from the last tab to the first.
    EXPECT_EQ(main().activeDocument(), opened[(i + 3) % 4]);
    QTest::keyClick(&top()->editor(), Qt::Key_Tab, Qt::ControlModifier);
  }

  // The order of use is now 1, 3, 2, 0. Closing the new window returns to 1; Previous puts 1
  // behind the others, which leaves 3, 2, 0, 1. Closing 3 must therefore bring up 2.
  main().activate(opened[1]);
  choose(CommandId::New);
  choose(CommandId::Close);
  QCoreApplication::processEvents();
  EXPECT_EQ(main().activeDocument(), opened[1]) << "the one used before";
  choose(CommandId::Previous);
  choose(CommandId::Close);
  QCoreApplication::processEvents();
  EXPECT_EQ(main().activeDocument(), opened[2]) << "not the one that was sent to back";
}

TEST_F(MainWindowTest, WhoCancelsTheExitKeepsAllWindows) {
  type("MAX = X;");
  choose(CommandId::New);
  type("MIN = Y;");
  QStringList asked;
  atNextDialog([&](QDialog& first) {
    asked += static_cast<QMessageBox&>(first).text();
    // The handler for the second question is set before the first is answered, because that click
    // leads straight to the second. Although the first model was given up with No, cancelling the
    // second must leave both windows open.
    atNextDialog([&](QDialog& second) {
      asked += static_cast<QMessageBox&>(second).text();
      second.reject();
    });
    static_cast<QMessageBox&>(first).button(QMessageBox::No)->click();
  });
  EXPECT_FALSE(main().close());
  EXPECT_EQ(asked.size(), 2);
  EXPECT_EQ(main().windows().size(), 2);
}

TEST_F(MainWindowTest, QuitTypedAsACommandEndsTheProgram) {
  choose(CommandId::CommandWindow);
  QSignalSpy closing(&main(), &MainWindow::closing);
  type("QUIT");
  QTest::keyClick(&top()->editor(), Qt::Key_Return);
  // The wait succeeds just for a signal that comes while it lasts, so the command must not be
  // carried out within the key press itself.
  EXPECT_TRUE(closing.wait(5000));
}

TEST_F(MainWindowTest, AReportLeavesTheKeysToWhoGoesOnWriting) {
  TextWindow* const model = top();
  type("MAX = X; X <= 1;");
  choose(CommandId::Solve);
  // This goes past the check in choose, as Solve may be disabled while the first run lasts. The
  // second request must not produce a second report: two windows are expected, the model and one
  // report.
  main().carryOut(CommandId::Solve);  // by a double click
  type(" Y = 2;");
  waitForEngine();
  EXPECT_EQ(top(), model);
  EXPECT_EQ(main().windows().size(), 2);
  type(" Z = 3;");
  EXPECT_EQ(model->text(), "MAX = X; X <= 1; Y = 2; Z = 3;");
}

TEST_F(MainWindowTest, ACommandBringsTheQuestionForwardThatWaitsAtTheSide) {
  type("CALC: @PAUSE('Here'); ENDCALC");
  main().carryOut(CommandId::Solve);
  // A key shortly before the question marks someone as typing, so the question opens without
  // taking the keys. The event goes directly to the editor.
  QKeyEvent key(QEvent::KeyPress, Qt::Key_X, {}, "x");  // before the question opens
  QApplication::sendEvent(&top()->editor(), &key);
  bool comesForward = false;
  QTimer whileItWaits;  // within the question's own loop
  QObject::connect(&whileItWaits, &QTimer::timeout, [&] {
    for (auto* dialog : main().findChildren<QDialog*>()) {
      if (!dialog->isVisible() || dialog->windowTitle() != "Karst Pause") continue;
      // The waits below handle events, so a timer still running would enter this function again
      // while it is at work.
      whileItWaits.stop();
      main().activateWindow();
      EXPECT_TRUE(QTest::qWaitForWindowActive(&main()));
      // Closing is the command here. It must lead back to the waiting question instead of ending
      // the program.
      main().close();
      comesForward = QTest::qWaitForWindowActive(dialog);
      dialog->accept();
    }
  });
  whileItWaits.start(20);
  waitForEngine();
  EXPECT_TRUE(comesForward);
}

TEST_F(MainWindowTest, TheStatusWindowLeavesQuestionsAlone) {
  type("CALC: @PAUSE('Here'); T = @TIME(); ENDCALC MAX = X; X < 1;");
  // Starts as true, so that the test also fails when the question never appears.
  bool isCovered = true;
  atNextDialog([&](QDialog& question) {
    // Long enough for the status window to show itself if the waiting counted as a long run.
    QTest::qWait(1500);
    isCovered = main().findChild<StatusWindow*>()->isVisible();
    question.accept();
  });
  choose(CommandId::Solve);
  waitForEngine();
  EXPECT_FALSE(isCovered);
  const QString report = top()->text();
  // The line of T becomes "T value" once its blanks are reduced to single ones, and the second
  // word is the time. With the pause of 1.5 seconds counted it would exceed 1.
  const double seconds = report.mid(report.indexOf("  T ")).simplified().section(' ', 1, 1).toDouble();
  EXPECT_LT(seconds, 1) << "the wait isn't the run's: " << report.toStdString();
  EXPECT_FALSE(main().findChild<StatusWindow*>()->isVisible());
}

TEST_F(MainWindowTest, NothingIsLeftInTheStatusBarAfterDebug) {
  // X can't be above 2 and below 1 at once, which gives Debug a contradiction to report on.
  type("MAX = X; X > 2; X < 1;");
  choose(CommandId::Debug);
  waitForEngine();
  EXPECT_EQ(top()->kind(), WindowKind::DebugReport);
  EXPECT_FALSE(main().statusBar()->findChild<QProgressBar*>()->isVisible());
}

// The manual is a top-level window of its own, known by the text browser in it. The result is null
// when no such window is visible.
QTextBrowser* openManual() {
  for (QWidget* window : QApplication::topLevelWidgets())
    if (auto* pages = window->findChild<QTextBrowser*>(); pages && window->isVisible()) return pages;
  return nullptr;
}

TEST_F(MainWindowTest, TheKeysFindWordsOnAllPagesOfTheManual) {
  main().showHelp(0);
  QTextBrowser* pages = openManual();
  ASSERT_NE(pages, nullptr);
  QWidget* window = pages->window();
  ASSERT_TRUE(QTest::qWaitForWindowActive(window));
  QTest::keyClick(window, Qt::Key_F, Qt::ControlModifier);
  // The search field isn't looked up by name: Ctrl+F must have put the focus there.
  auto* words = qobject_cast<QLineEdit*>(QApplication::focusWidget());
  ASSERT_NE(words, nullptr);
  QTest::keyClicks(words, "warehouse OPEN");
  // Return looks for the next place; the result is the page and the text marked on it. Capitals
  // make no difference, as "wheat" finds WHEAT. Where there is a single place, the search comes
  // back to it.
  const auto next = [&] {
    QTest::keyClick(words, Qt::Key_Return);
    return (pages->source().fileName() + ": " + pages->textCursor().selectedText()).toStdString();
  };
  EXPECT_EQ(next(), "variables.md: warehouse");
  EXPECT_EQ(next(), "variables.md: warehouse") << "the only place";
  words->clear();
  QTest::keyClicks(words, "wheat");
  EXPECT_EQ(next(), "data.md: WHEAT");
  const int first = pages->textCursor().position();
  next();
  EXPECT_GT(pages->textCursor().position(), first);
  words->clear();
  QTest::keyClicks(words, "unwritten");
  next();
  const auto answers = window->findChildren<QLabel*>();
  EXPECT_TRUE(QTest::qWaitFor([&] {
    return std::ranges::any_of(
        answers, [](const QLabel* label) { return label->isVisible() && label->text() == "Not found"; });
  }));
}

TEST_F(MainWindowTest, LongPagesOfTheManualOpenAtOnce) {
  // std::clock counts processor time, so waiting while other tests run adds little to it.
  const std::clock_t start = std::clock();
  main().showHelp(FIRST_FUNCTION_TOPIC);
  QTextBrowser* pages = openManual();
  ASSERT_NE(pages, nullptr);
  for (const char* page : {"options.md", "messages.md"}) {
    pages->setSource(pages->source().resolved(QUrl(page)));
    EXPECT_GT(pages->document()->blockCount(), 100) << page;
  }
  EXPECT_LT(double(std::clock() - start) / CLOCKS_PER_SEC, 4)
      << "seconds; a tenth of that when nothing else runs";
  // The step back leads from messages.md to options.md, whose text has to be there again.
  pages->backward();
  EXPECT_TRUE(pages->source().path().endsWith("options.md"));
  EXPECT_GT(pages->document()->blockCount(), 100) << "back to an empty page";
}

TEST_F(MainWindowTest, TheEngineHasNobodyToTellWhenTheWindowsGo) {
  // The first model leaves an error message and the second a question for the windows to show. The
  // restart comes without waiting for the engine, and the test passes if it neither hangs nor
  // crashes.
  for (const char* model : {"MAX = X; X <= ;", "CALC: @PAUSE('Here'); ENDCALC"}) {
    type(model);
    main().carryOut(CommandId::Solve);
    restart();
  }
}

TEST(StatusBar, ClockHasTwelveHoursAndEightCharacters) {
  // A one-digit hour gets a blank in front. Midnight counts as 0 but noon as 12.
  EXPECT_EQ(clockText(QTime(13, 5)), " 1:05 pm");
  EXPECT_EQ(clockText(QTime(0, 7)), " 0:07 am");
  EXPECT_EQ(clockText(QTime(12, 30)), "12:30 pm");
}

TEST(StatusBar, ProgressMovesInSteps) {
  ProgressScale scale(100000);
  // The bar gets half the total as its range, so 2500 of 100000 stands at 1250. The answers fit
  // steps of 2500: 4999 is still in the step begun at 2500, 99999 in that of 99000, and 100000
  // reaches the end. A total of 0 gives no step.
  EXPECT_EQ(scale.range(), 50000);
  EXPECT_FALSE(scale.moves(2499));
  EXPECT_TRUE(scale.moves(2500));
  EXPECT_EQ(scale.valueOf(2500), 1250);
  EXPECT_FALSE(scale.moves(4999));
  EXPECT_TRUE(scale.moves(99000));
  EXPECT_FALSE(scale.moves(99999));
  EXPECT_TRUE(scale.moves(100000));
  EXPECT_FALSE(ProgressScale(0).moves(0));
}

TEST(StatusBar, LockedMessagesStay) {
  StatusBar bar(nullptr);
  const auto* const message = bar.findChild<QLabel*>();
  bar.showHint("Open a file");
  EXPECT_EQ(message->text(), "Open a file");
  // A running progress locks the message: hints are dropped and a second progress is refused until
  // endProgress brings back the usual text.
  EXPECT_TRUE(bar.startProgress(10, " Solving ..."));
  EXPECT_FALSE(bar.startProgress(20, " Another ..."));
  bar.showHint("Open a file");
  EXPECT_EQ(message->text(), "Solving ...");
  bar.endProgress();
  EXPECT_EQ(message->text(), "For Help, press F1");
  bar.show();
  QApplication::processEvents();
  // The hint that follows is longer than the usual text; if the label asked for room to show it,
  // the minimum width would grow.
  const int width = bar.minimumSizeHint().width();
  bar.showHint("Open a file from far away");
  QApplication::processEvents();
  EXPECT_EQ(bar.minimumSizeHint().width(), width) << "the window keeps its width";
}

}  // namespace
}  // namespace karst
