/*
 * Runs the commands that act on a model and checks the reports they open, both from the menu and
 * typed in the command window. The fixture fills the first window with a small model, and its
 * helpers wait for the engine after each command, so the report is on top when they return. Later
 * tests show which model a command means: the text of the window used last, or what typed commands
 * and imports have since put in the engine.
 */
#include "frontend/windows/model_runs.h"

#include <fstream>

#include "tests/frontend/windows/running_program.h"

namespace karst {
namespace {

class RunCommands : public RunningProgram {
 protected:
  RunCommands() : model(top()) { model->setText("MAX = 2*X + 3*Y;\n[LABOR] X + Y <= 4;\nX + 3*Y <= 6;\n"); }

  void carryOut(CommandId id) {
    // The report of the command before is on top by now, and a report can't be solved.
    main().activate(model);
    main().carryOut(id);
    waitForEngine();
  }
  void typeCommand(const char* command) {
    main().carryOut(CommandId::CommandWindow);
    type(command);
    QTest::keyClick(&top()->editor(), Qt::Key_Return);
    waitForEngine();
  }

  TextWindow* model;
};

TEST_F(RunCommands, EachOpensItsReport) {
  // The objective counts as a row, hence 3 rows, with LABOR as the second. In the dual its limit
  // of 4 becomes the factor of LABOR in the objective.
  const struct {
    CommandId command;
    const char* title;
    const char* text;
  } cases[] = {
      {CommandId::Solve, "Solution Report - Karst1", "LABOR"},
      {CommandId::GenerateDisplay, "Generated Model Report - Karst1", "[LABOR] X + Y <= 4"},
      {CommandId::DualModel, "Generated Dual Model Report - Karst1", "MIN= 4 * LABOR"},
      {CommandId::ModelStatistics, "Karst Model Stats - Karst1", "Rows=       3"},
      {CommandId::Look, "Model Formulation Report - Karst1", "2]"},
  };
  for (const auto& each : cases) {
    // Look asks first, and its dialog would hold up carryOut without an answer.
    if (each.command == CommandId::Look) atNextDialog([](QDialog& dialog) { dialog.accept(); });
    carryOut(each.command);
    // Qt keeps the placeholder [*] for the mark of a changed window in the title.
    EXPECT_EQ(top()->windowTitle().remove("[*]").toStdString(), each.title);
    EXPECT_TRUE(top()->text().contains(each.text)) << top()->text().toStdString();
    EXPECT_FALSE(top()->isChanged());
  }
}

TEST_F(RunCommands, OnlyModelsWithTextRun) {
  EXPECT_TRUE(main().canDo(CommandId::Solve));
  carryOut(CommandId::Solve);
  EXPECT_FALSE(main().canDo(CommandId::Solve)) << "a report is on top";
  model->setText("");
  main().activate(model);
  EXPECT_FALSE(main().canDo(CommandId::Solve));
}

TEST_F(RunCommands, TheCommandWindowSharesTheModelOnTop) {
  typeCommand("LOOK ALL");
  EXPECT_TRUE(top()->text().contains("2][LABOR] X + Y <= 4;")) << top()->text().toStdString();
  // ALTER changes the model in the engine and leaves the window's text alone. LOOK therefore shows
  // WOOD, while the next command from the window sends its text again and brings LABOR back.
  typeCommand("ALTER 2 'LABOR'WOOD'");
  typeCommand("LOOK 2");
  EXPECT_TRUE(top()->text().contains("2][WOOD]")) << top()->text().toStdString();
  carryOut(CommandId::GenerateDisplay);
  EXPECT_TRUE(top()->text().contains("LABOR")) << "the window's text counts again";
}

TEST_F(RunCommands, AnImportedModelAwaitsCommands) {
  std::ofstream(path("rows.ntx").toStdString()) << "MIN 2 A + 3 B\nST\nNEED) A + B >= 7\nEND\n";
  main().activate(model);
  atNextDialog([](QDialog& dialog) { chooseFile(dialog, path("rows.ntx")); });
  main().carryOut(CommandId::ImportNimba);
  waitForEngine();
  // The imported model has taken the place of the window's model for typed commands, until the
  // window gets a new text and is activated again.
  typeCommand("LOOK ALL");
  EXPECT_TRUE(top()->text().contains("NEED) A + B >= 7")) << top()->text().toStdString();
  model->setText("MAX = C;\nC <= 5;\n");
  main().activate(model);
  typeCommand("LOOK ALL");
  EXPECT_TRUE(top()->text().contains("C <= 5;")) << top()->text().toStdString();
}

}  // namespace
}  // namespace karst
