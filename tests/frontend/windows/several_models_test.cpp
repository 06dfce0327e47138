/*
 * Drives the running program through sessions with more than one model open, and checks that
 * files, solutions, errors and questions stay with the model they belong to. Two small models
 * differ in one number of their data, so an objective of 3 or 7 in a report tells which one was
 * run and which folder it read. The answer to a dialog is registered before the step that opens
 * it, because that step may not return until the dialog is closed. After it come a wait for the
 * engine and a look at the window on top, the files or the list of windows.
 */
#include <QClipboard>
#include <QListWidget>
#include <QTabBar>
#include <QTreeWidget>
#include <fstream>

#include "frontend/core/model_names.h"
#include "frontend/core/options_record.h"
#include "frontend/windows/command_window.h"
#include "frontend/windows/found_solutions_window.h"
#include "frontend/windows/model_runs.h"
#include "tests/frontend/windows/running_program.h"

namespace karst {
namespace {

/// Two folders, each with a model and the data that it reads.
class SeveralModels : public RunningProgram {
 protected:
  // The base class has already started the program here, so the models can be opened as soon as
  // they are written. With X >= 1 the minimum of C*X is C itself: 3 for north and 7 for south.
  SeveralModels() {
    for (const char* name : {"north", "south"}) {
      QDir().mkpath(path(name));
      const std::string folder = path(name).toStdString() + "/";
      // The stream is a temporary that closes at the end of the statement, so the file is complete
      // before a model reads it. The comparison needs a std::string, since two char pointers would
      // be compared by address.
      std::ofstream(folder + "costs.kdt") << (name == std::string("north") ? "3 ~" : "7 ~");
      std::ofstream(folder + "plan.kst")
          << "MODEL:\nDATA: C = @FILE('costs.kdt'); ENDDATA\nMIN = C*X;\nX >= 1;\n"
             "DATA: @TEXT('out.txt') = X; ENDDATA\nEND\n";
    }
    // South is opened last and is therefore on top when a test begins.
    north = open("north/plan.kst");
    south = open("south/plan.kst");
  }

  // Gives the window that is on top afterwards, which is an older one if the file was open
  // already.
  TextWindow* open(const char* file) {
    atNextDialog([file](QDialog& dialog) { chooseFile(dialog, path(file)); });
    main().carryOut(CommandId::Open);
    return top();
  }
  // Gives the text on top after the command, which may be a report and not the model. The second
  // wait covers work that is handed to the engine just as the first one ends. Without a text
  // window on top the result is empty, so that a check fails instead of reading through a null
  // pointer.
  QString carryOut(TextWindow* model, CommandId id) {
    main().activate(model);
    main().carryOut(id);
    waitForEngine();
    waitForEngine();
    return top() == nullptr ? QString() : top()->text();
  }

  // Borrowed from the main window. A test that closes one of them must not use its pointer
  // afterwards.
  TextWindow *north, *south;
};

// The file STATUS.CON is put there first, so that its absence afterwards shows that the run has
// removed it. South's out.txt must be missing until south itself is solved.
TEST_F(SeveralModels, EachReadsAndWritesInItsOwnFolder) {
  std::ofstream(path("north/STATUS.CON").toStdString()) << "running";
  EXPECT_TRUE(carryOut(north, CommandId::Solve).contains("3.000000"));
  EXPECT_TRUE(QFile::exists(path("north/out.txt")));
  EXPECT_FALSE(QFile::exists(path("north/STATUS.CON")));
  EXPECT_FALSE(QFile::exists(path("south/out.txt")));
  EXPECT_TRUE(carryOut(south, CommandId::Solve).contains("7.000000"));
  EXPECT_TRUE(QFile::exists(path("south/out.txt")));
}

// The name has a dot of its own: .mps has to be added behind "plan 1.2" and must not replace ".2".
TEST_F(SeveralModels, AFileOfAModelHasTheExtensionOfItsType) {
  atNextDialog([](QDialog& dialog) { chooseFile(dialog, path("plan 1.2")); });
  carryOut(north, CommandId::ExportMps);
  EXPECT_TRUE(QFile::exists(path("plan 1.2.mps")));
}

TEST_F(SeveralModels, EachHasItsOwnSolution) {
  // The command opens either a message or the request for a report, and both are accepted. The
  // text is taken before accepting, while the dialog is still the active one. A dialog has to open
  // before this returns, because the waiting answer holds a reference to told.
  const auto solution = [this](TextWindow* model) {
    QString told;
    atNextDialog([&told](QDialog& dialog) {
      told = QString::fromStdString(openDialog());
      dialog.accept();
    });
    const QString report = carryOut(model, CommandId::Solution);
    return told.contains("A solution is not available") ? told : report;
  };
  carryOut(north, CommandId::Solve);
  // The engine has just solved north, and that result must not be passed off as south's.
  EXPECT_TRUE(solution(south).contains("not available"));
  carryOut(south, CommandId::Solve);
  EXPECT_TRUE(solution(north).contains("3.000000"));
  EXPECT_TRUE(solution(south).contains("7.000000"));

  // So has one that is typed.
  main().carryOut(CommandId::CommandWindow);
  // The first SOLU comes before the pasted model and so reports on south, with 7. GO then solves
  // the pasted one, where 5*Y with Y <= 1 gives 5.
  QApplication::clipboard()->setText("SOLU\nMODEL:\nMAX = 5*Y;\nY <= 1;\nEND\nGO\n");
  main().carryOut(CommandId::Paste);
  waitForEngine();
  waitForEngine();
  EXPECT_TRUE(top()->text().contains("7.000000"));
  EXPECT_TRUE(top()->text().contains("5.000000"));
  EXPECT_TRUE(solution(south).contains("7.000000"));
  // Cuts the window's text at the prompts. The last two pieces are the last command with its
  // output and the empty prompt behind it, so older reports in the window can't satisfy a check.
  const auto typed = [this](const char* command) {
    QApplication::clipboard()->setText(command);
    main().carryOut(CommandId::CommandWindow);
    main().carryOut(CommandId::Paste);
    waitForEngine();
    waitForEngine();
    return top()->text().section(": ", -2);
  };
  EXPECT_TRUE(typed("SOLU\n").contains("5.000000")) << "it is still the one of the commands";
  EXPECT_TRUE(solution(north).contains("3.000000"));
  main().activate(north);
  // With north on top first, the commands take over its model. ALTER turns X >= 1 into X >= 9, and
  // 3*9 gives 27, while the window of north keeps its own text and its solution of 3.
  EXPECT_TRUE(typed("ALTER ALL '>= 1'>= 9'\nGO\n").contains("27.0000"));
  EXPECT_TRUE(solution(north).contains("3.000000"));
}

// Both visits happen between the change and the question for the solution. The solution with 5
// belongs to the old text and must not be offered for the new one, even if the engine has been
// given the new text meanwhile.
TEST_F(SeveralModels, AChangedModelHasNoSolutionWhoeverHasReadIt) {
  for (const CommandId visit : {CommandId::CommandWindow, CommandId::Look}) {
    north->setText("MAX = X; X <= 5;");
    carryOut(north, CommandId::Solve);
    north->setText("MAX = X; X <= 7;");
    // An answer is registered just for the visit that opens a dialog. Left over from the other
    // one, it would take the message that is expected further down.
    if (visit == CommandId::Look) atNextDialog([](QDialog& dialog) { dialog.accept(); });
    carryOut(north, visit);
    QString told;
    atNextDialog([&told](QDialog& dialog) {
      told = QString::fromStdString(openDialog());
      dialog.accept();
    });
    carryOut(north, CommandId::Solution);
    EXPECT_TRUE(told.contains("A solution is not available")) << int(visit) << told.toStdString();
  }
}

TEST_F(SeveralModels, TheOutlineLeavesEverythingAsItWas) {
  carryOut(north, CommandId::Solve);
  // The run has written this file. It is removed so that it would show up again if the outline
  // carried out the DATA section's output.
  QFile::remove(path("north/out.txt"));
  main().carryOut(CommandId::New);
  TextWindow* const model = top();
  // Each statement in CALC would leave a trace if it were carried out: a dialog, a file, a report.
  // The second loop wouldn't end at all, since the first one stops counting K at 3 and @SOLVE
  // doesn't raise it. The outline must still find the row LIMIT behind them.
  model->setText(
      "MODEL:\nCALC:\n@SOLVE();\n@WHILE(K #LT# 3: K = K + 1);\n@WHILE(K #LT# 9: @SOLVE());\n"
      "@PAUSE('Stop?');\n@TEXT('out.txt') = K;\n@WRITE('written');\nENDCALC\n"
      "MAX = X;\n[LIMIT] X <= K;\nEND\n");
  const auto windows = main().windows().size();
  carryOut(model, CommandId::Browser);
  EXPECT_EQ(main().windows().size(), windows);
  // The new model has no folder yet, so its output would land in the program's current folder,
  // which the fixture has set to the test's own.
  EXPECT_FALSE(QFile::exists(path("out.txt")));
  const auto* names = qobject_cast<QTreeWidget*>(model->outline());
  EXPECT_EQ(names->findItems("LIMIT", Qt::MatchExactly | Qt::MatchRecursive).size(), 1);

  // Typed and not set with setText, so that Undo can take it back below.
  main().activate(north);
  QTest::keyClick(&north->editor(), Qt::Key_End);
  type("[NEW] X >= 0;");
  carryOut(north, CommandId::Browser);
  QStringList rows;
  // The callback fills rows when the engine gets to it, hence the wait before they are read.
  main().findChild<ModelRuns*>()->reportOnObjects(
      *north, [&rows](EngineCalls& engine) { rows = namesOfRows(engine); }, {});
  waitForEngine();
  EXPECT_TRUE(rows.contains("NEW")) << "it tells of the text as it is now";
  EXPECT_FALSE(QFile::exists(path("north/out.txt")));
  // Undo brings back the text that was solved, and with it the solution of 3 counts again.
  main().activate(north);
  main().carryOut(CommandId::Undo);
  atNextDialog([](QDialog& dialog) { dialog.accept(); });
  EXPECT_TRUE(carryOut(north, CommandId::Solution).contains("3.000000"));
}

TEST_F(SeveralModels, ReportsAndChartsWaitBehindWhoWrites) {
  north->setText(
      "SETS: S/1..2/: V; ENDSETS DATA: V = 3 4; ENDDATA MIN = X; X >= 1;\n"
      "CALC: @SOLVE(); @CHARTPIE('Costs', 'V', V); ENDCALC");
  main().activate(north);
  // The helper carryOut would wait for the run to end. Here south has to come on top while the
  // reports of north are still to come.
  main().carryOut(CommandId::Solve);
  main().activate(south);
  type("! plans ");
  waitForEngine();
  type("change");
  EXPECT_EQ(top(), south);
  EXPECT_TRUE(south->text().contains("! plans change"));
  // The two models, the report and the chart: both new windows are there, but behind the one being
  // typed in.
  EXPECT_EQ(main().windows().size(), 4);
}

TEST_F(SeveralModels, PastedCommandsAreAllCarriedOut) {
  main().carryOut(CommandId::CommandWindow);
  TextWindow* const commands = top();
  // Each model differs in its bound, so its answer can't be mistaken for an earlier one: 3*5 is
  // 15, 3*7 is 21 and below 3*9 is 27.
  const auto paste = [&](const char* rest, auto how) {
    QApplication::clipboard()->setText(QString("MODEL:\nMAX = 3*X;\n") + rest + "\nEND\nGO\n");
    how();
    waitForEngine();
    waitForEngine();
  };
  paste("X <= 5;", [this] { main().carryOut(CommandId::Paste); });
  EXPECT_TRUE(commands->text().contains("15.00000")) << commands->text().toStdString();
  paste("X <= 7;", [&] { QTest::keyClick(&commands->editor(), Qt::Key_V, Qt::ControlModifier); });
  EXPECT_TRUE(commands->text().contains("21.00000")) << commands->text().toStdString();
  EXPECT_FALSE(commands->text().contains('?')) << "nobody has to be asked for lines that are there";

  // The one behind a pasted model is typed.
  QApplication::clipboard()->setText("MODEL:\nMAX = 3*X;\nX <= 9;\nEND\n");
  main().carryOut(CommandId::Paste);
  waitForEngine();
  type("GO");
  QTest::keyClick(&commands->editor(), Qt::Key_Return);
  waitForEngine();
  EXPECT_TRUE(commands->text().contains("27.00000")) << commands->text().toStdString();
}

TEST_F(SeveralModels, TheTabOfTheCommandWindowTellsThatAReportHasCome) {
  main().carryOut(CommandId::CommandWindow);
  waitForEngine();
  // The index is taken while the command window is the newest, and it holds because later windows
  // get tabs behind it. A tab without a colour of its own gives an invalid one.
  const auto isMarked = [this, index = int(main().windows().size()) - 1] {
    return main().findChild<QTabBar*>()->tabTextColor(index).isValid();
  };
  carryOut(north, CommandId::Solve);
  EXPECT_FALSE(isMarked()) << "the report has a window of its own";
  // From here on the report goes to the command window, so north stays on top and the mark on the
  // tab is what tells of it.
  program.engine().run([](EngineCalls& engine) { engine.setItem(StateItem::OROUTE, 1); });
  waitForEngine();
  carryOut(north, CommandId::Solve);
  EXPECT_EQ(top(), north);
  EXPECT_TRUE(isMarked());
  // Looking at the window is enough to take the mark away.
  main().carryOut(CommandId::CommandWindow);
  EXPECT_FALSE(isMarked());
}

TEST_F(SeveralModels, CommandsWorkOnTheModelThatWasOnTopWhenTheyWereTyped) {
  south->setText("MAX = 2*A + B;\nA + B <= 1;\n@BIN(A); @BIN(B);\n");
  main().activate(north);
  main().carryOut(CommandId::CommandWindow);
  QApplication::clipboard()->setText("SET KBESTS 2\nGO\nSOLU\nSOLU\n");
  // South is activated before the engine has had time to finish. GO and the two SOLU must still
  // make three reports on north, which is what the count of "Reduced Cost" shows.
  main().carryOut(CommandId::Paste);
  main().activate(south);
  main().carryOut(CommandId::CommandWindow);
  waitForEngine();
  EXPECT_EQ(top()->text().count("Reduced Cost"), 3) << top()->text().toStdString();

  // Now south was on top before the command window. Its best two solutions, 2 with A and 1 with B,
  // fill the list.
  program.engine().typeCommand("GO");
  waitForEngine();
  waitForEngine();
  const auto* solutions = main().findChild<FoundSolutionsWindow*>();
  ASSERT_TRUE(solutions->isVisible());
  EXPECT_EQ(solutions->findChild<QListWidget*>()->count(), 2);
}

TEST_F(SeveralModels, AFileOfCommandsWorksOnTheModelOnTop) {
  std::ofstream(path("go.ktf").toStdString()) << "GO\n";
  // Leaves north as the last model of the engine, so that the file of commands has to change over
  // to south.
  carryOut(north, CommandId::Solve);
  atNextDialog([](QDialog& dialog) { chooseFile(dialog, path("go.ktf")); });
  EXPECT_TRUE(carryOut(south, CommandId::TakeCommands).contains("7.000000"));
  EXPECT_TRUE(QFile::exists(path("south/out.txt")));
  atNextDialog([](QDialog& dialog) { chooseFile(dialog, path("go.ktf")); });
  EXPECT_TRUE(carryOut(north, CommandId::TakeCommands).contains("3.000000")) << "the answer is on top again";
}

TEST_F(SeveralModels, AModelKeepsItsSolutionWhenAnotherFails) {
  carryOut(north, CommandId::Solve);
  // This can't be read as a model, and the message about it is accepted. Whether Solution can be
  // chosen must depend on north's own run and not on the latest one.
  south->setText("MIN = ;");
  atNextDialog([](QDialog& dialog) { dialog.accept(); });
  carryOut(south, CommandId::Solve);
  main().activate(north);
  EXPECT_TRUE(main().canDo(CommandId::Solution));
}

TEST_F(SeveralModels, ACommandThatWaitsForALineIsNoWork) {
  // Each of these leaves the engine waiting for another line. Solving a model then asks first, and
  // "&Leave It" gives the command up.
  for (const char* command : {"MODEL:", "MAX 2 X", "DIVERT", "SET LINLEN", "DBUID", "CAT"}) {
    main().carryOut(CommandId::CommandWindow);
    waitForEngine();
    program.engine().typeCommand(command);
    ASSERT_TRUE(QTest::qWaitFor([&] { return program.engine().waitsForLine(); })) << command;
    atNextDialog([](QDialog& dialog) { press(dialog, "&Leave It"); });
    EXPECT_TRUE(carryOut(north, CommandId::Solve).contains("3.000000")) << command;
    const QString line = main().findChild<CommandWindow*>()->lastLine();
    EXPECT_EQ(line.trimmed(), ":") << command << ": the next one is typed behind another prompt";
  }
  // No answer is registered here: the program has to close without asking about a command that
  // merely waits.
  program.engine().typeCommand("MODEL:");
  ASSERT_TRUE(QTest::qWaitFor([&] { return program.engine().waitsForLine(); }));
  EXPECT_TRUE(main().close()) << openDialog();
}

TEST_F(SeveralModels, AnErrorIsShownInTheModelThatRuns) {
  north->setText("MIN = X;\nX >= 1;\nX >= ;\n");
  main().activate(north);
  QString title;
  atNextDialog([&title](QDialog& dialog) {
    title = dialog.windowTitle();
    dialog.accept();
  });
  // South comes on top before the error does. The message must still name north, and the caret
  // goes to the faulty third line there, while south's stays on its first line.
  main().carryOut(CommandId::Solve);
  main().activate(south);
  waitForEngine();
  EXPECT_EQ(title, "KARST Error Message - plan (north)");
  EXPECT_EQ(north->caret()->line, 3);
  EXPECT_EQ(south->caret()->line, 1);
}

TEST_F(SeveralModels, WhoLeavesARunStopsIt) {
  for (TextWindow* const model : {north, south}) {
    model->setText("CALC:\n@WHILE(1 #EQ# 1: K = K + 1);\nENDCALC\nMIN = X;\n");
    main().activate(model);
    main().carryOut(CommandId::Solve);
    // Closing before the run has begun might not lead to the question that is answered below.
    ASSERT_TRUE(QTest::qWaitFor([this] { return program.engine().isSolving(); }));
    // North is left by closing its own window, south by closing the whole program.
    const auto leave = [&] { return model == north ? north->parentWidget()->close() : main().close(); };
    atNextDialog([](QDialog& dialog) { dialog.reject(); });
    EXPECT_FALSE(leave());
    EXPECT_TRUE(program.engine().isSolving());
    atNextDialog([](QDialog& dialog) { press(dialog, "&Stop"); });
    EXPECT_TRUE(leave());
    // The next round starts another run, so this one has to be over first.
    if (model == north) waitForEngine();
  }
  EXPECT_EQ(main().windows(), QList<DocumentWindow*>{south}) << "nobody waits for a report";
}

TEST_F(SeveralModels, WhatIsSolvedDuringARunComesAfterIt) {
  main().carryOut(CommandId::New);
  TextWindow* const typed = top();
  typed->setText("MAX = Z; Z < 4;");
  north->setText("CALC:\n@WHILE(1 #EQ# 1: K = K + 1);\nENDCALC\nMIN = X;\n");
  main().activate(north);
  main().carryOut(CommandId::Solve);
  ASSERT_TRUE(QTest::qWaitFor([this] { return program.engine().isSolving(); }));
  for (TextWindow* const model : {south, typed}) {
    main().activate(model);
    atNextDialog([](QDialog& dialog) { press(dialog, "&Solve This Model Afterwards"); });
    main().carryOut(CommandId::Solve);
  }
  // Registered after both questions have been answered, because a waiting answer takes whichever
  // dialog opens next.
  atNextDialog([](QDialog& dialog) { dialog.accept(); });  // the run has been interrupted
  program.engine().interrupt(1);
  EXPECT_TRUE(QTest::qWaitFor([this] { return top()->text().contains("4.000000"); }, 20000)) << openDialog();
  const QList<DocumentWindow*> windows = main().windows();
  // The reports stand in the order of the runs: the newest is 4 from Z < 4, and the one before it
  // is 7 from south.
  auto* const before = qobject_cast<TextWindow*>(windows[windows.size() - 2]);
  EXPECT_TRUE(before->text().contains("7.000000")) << before->text().toStdString();
}

/// The window of the solutions and a command that wants a line are there first.
TEST_F(SeveralModels, AModelThatWaitsForTheEngineGetsItsTurn) {
  program.engine().ask([](EngineCalls& engine) {
    OptionsRecord options(engine);
    options.set(opt::KBESTS, {2, 0});
    options.sendTo(engine);
  });
  for (const bool commandWaits : {false, true}) {
    north->setText("CALC:\n@PAUSE('Here');\nENDCALC\nMAX = 2*A + B;\nA + B <= 1;\n@BIN(A); @BIN(B);\n");
    // Each dialog opens on top of the last, and its answer is registered just before the step that
    // brings it up. The pause is marked as open before, so the inner answers pass it over. It is
    // accepted at the end, which lets north's run go on with south already queued.
    atNextDialog([&](QDialog& pause) {
      if (commandWaits) program.engine().typeCommand("MODEL:");
      main().activate(south);
      atNextDialog([](QDialog& question) { press(question, "&Solve This Model Afterwards"); });
      main().carryOut(CommandId::Solve);
      if (commandWaits) atNextDialog([](QDialog& question) { press(question, "&Leave It"); });
      pause.accept();
    });
    main().activate(north);
    main().carryOut(CommandId::Solve);
    EXPECT_TRUE(QTest::qWaitFor([this] { return top()->text().contains("7.000000"); })) << openDialog();
    waitForEngine();
    auto* const solutions = main().findChild<FoundSolutionsWindow*>();
    EXPECT_EQ(solutions->findChild<QListWidget*>()->count(), 2);
    solutions->hide();
  }
}

TEST_F(SeveralModels, SolutionsWaitUntilOneOfTheLastModelIsChosen) {
  program.engine().ask([](EngineCalls& engine) {
    OptionsRecord options(engine);
    options.set(opt::KBESTS, {2, 0});
    options.sendTo(engine);
  });
  for (TextWindow* const model : {north, south}) {
    model->setText("MAX = 2*A + B;\nA + B <= 1;\n@BIN(A); @BIN(B);\n");
    carryOut(model, CommandId::Solve);
    waitForEngine();
  }
  auto* const solutions = main().findChild<FoundSolutionsWindow*>();
  EXPECT_TRUE(solutions->windowTitle().contains("north"));
  // Both runs found two solutions, but north's are shown first. Hiding the window makes room for
  // south's.
  solutions->hide();
  EXPECT_TRUE(QTest::qWaitFor([&] { return solutions->isVisible(); }));
  EXPECT_TRUE(solutions->windowTitle().contains("south"));
}

TEST_F(SeveralModels, OptionsAreSavedWhereTheNextStartFindsThem) {
  carryOut(north, CommandId::Solve);
  program.engine().typeCommand("SET LINLEN 90");
  program.engine().typeCommand("FREEZE");
  waitForEngine();
  EXPECT_FALSE(QFile::exists(path("north/KARST.CNF")));
  // The options go to the folder where the program was started, though the last model ran in
  // north. Removing the file proves that it was there and keeps these options from a later start.
  EXPECT_TRUE(QFile::remove(path("KARST.CNF")));
}

TEST_F(SeveralModels, TabsNameTheModels) {
  north->setChanged(true);
  QCoreApplication::processEvents();
  const auto* const tabs = main().findChild<QTabBar*>();
  QStringList names;
  for (int i = 0; i < tabs->count(); ++i) names += tabs->tabText(i);
  // Both files are called plan, so the folder tells them apart, and the star marks the unsaved
  // one.
  EXPECT_EQ(names, (QStringList{"plan (north)*", "plan (south)"}));
}

TEST_F(SeveralModels, UnsavedDataAreOfferedToBeSavedOnce) {
  TextWindow* const data = open("north/costs.kdt");
  type("1");
  EXPECT_TRUE(carryOut(south, CommandId::Solve).contains("7.000000")) << "it reads a file of its own";
  atNextDialog([](QDialog& dialog) { press(dialog, "&No"); });
  // The file still holds 3 while the window says 13. The blank before the 3 keeps 13.000000 from
  // passing.
  EXPECT_TRUE(carryOut(north, CommandId::Solve).contains(" 3.000000"));
  EXPECT_TRUE(carryOut(north, CommandId::Solve).contains(" 3.000000")) << "it has been told";
  main().activate(data);
  // The caret is behind the first 1, so the text becomes 113. A new change is asked about again,
  // and once saved it is what the model reads.
  type("1");
  atNextDialog([](QDialog& dialog) { press(dialog, "Save"); });
  EXPECT_TRUE(carryOut(north, CommandId::Solve).contains("113.0000"));
  EXPECT_FALSE(data->isChanged());
}

TEST_F(SeveralModels, AFileHasOneWindow) {
  const int count = int(main().windows().size());
  main().activate(south);
  type("! mine ");
  atNextDialog([](QDialog& dialog) {
    // Has to be registered before the file is chosen, since choosing it opens this question.
    atNextDialog([](QDialog& question) { press(question, "&Yes"); });  // the file exists
    chooseFile(dialog, path("north/plan.kst"));
  });
  main().carryOut(CommandId::SaveAs);
  QTest::qWait(20);
  // South has taken over north's file, so the older window of that file is closed and north's
  // pointer is no longer valid.
  EXPECT_EQ(main().windows().size(), count - 1);
  EXPECT_TRUE(south->path().endsWith("north/plan.kst"));

  // Files that are gone have nothing in common.
  main().newWindow(WindowKind::TextModel);
  QFile::remove(path("north/plan.kst"));
  atNextDialog([](QDialog& dialog) { chooseFile(dialog, path("new.kst")); });
  main().carryOut(CommandId::SaveAs);
  QTest::qWait(20);
  EXPECT_EQ(main().windows().size(), count);
}

TEST_F(SeveralModels, WhoOpensAFileSeesWhatIsInIt) {
  TextWindow* const data = open("north/costs.kdt");
  QTest::qWait(20);
  std::ofstream(path("north/costs.kdt").toStdString()) << "4 ~";
  EXPECT_EQ(open("north/costs.kdt"), data);
  EXPECT_EQ(data->text(), "4 ~");
  main().activate(north);
  QTest::qWait(20);
  // Written while another window is on top, so that coming back to the data is what reads the file
  // again.
  std::ofstream(path("north/costs.kdt").toStdString()) << "6 ~";
  main().activate(data);
  EXPECT_EQ(data->text(), "6 ~");
  type("5");
  // The typed 5 isn't saved. Opening the same file asks first, and "&Yes" gives up the change for
  // what is on the disk.
  atNextDialog([](QDialog& dialog) {
    atNextDialog([](QDialog& question) { press(question, "&Yes"); });
    chooseFile(dialog, path("north/costs.kdt"));
  });
  main().carryOut(CommandId::Open);
  EXPECT_EQ(data->text(), "6 ~");
}

}  // namespace
}  // namespace karst
