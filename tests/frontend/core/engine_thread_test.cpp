/*
 * Runs the real engine on its thread and watches it from the windows' side. Commands go in through
 * type(), command files or run(); what comes back is read from QuietWindows, the status, a capture
 * or the log. Since the engine works at the same time as the test, each test waits with finish()
 * or comesTrue() before it looks at results. While work is running, ask() refuses instead of
 * waiting.
 */
#include "frontend/core/engine_thread.h"

#include <fstream>
#include <future>

#include "frontend/core/engine_output.h"
#include "frontend/core/log_file.h"
#include "tests/frontend/core/quiet_windows.h"
#include "tests/own_folder.h"

namespace karst {
namespace {

constexpr int SOLVE = 0;

// Must run inside a function given to the engine, as it uses the engine's pool and state directly.
// LOADMODEL has to come first, because SOLVER works on the model held in that state. Numbers are
// passed by address, hence the named constants.
void solve(EngineCalls& engine, const std::string& text) {
  const int length = static_cast<int>(text.size()), none = 0, yes = 1;
  LOADMODEL(engine.pool, engine.state, text.c_str(), length, &length);
  SOLVER(engine.pool, engine.state, &SOLVE, &none, &none, &none, &none, "", 0, &yes);
}

// A file that can't be opened gives an empty text.
std::string contentsOf(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

TEST_F(RunningEngine, CommandsAreAnsweredInTheCommandWindow) {
  // The first prompt is there only once the engine has become idle after its start.
  finish();
  EXPECT_EQ(windows.commandWindow(), ": ");
  type(": set terseo 1");  // as a line of the window begins with the prompt
  EXPECT_TRUE(windows.commandWindow().contains("TERSEO")) << windows.commandWindow().toStdString();
  type("QUIT");
  // QuietWindows merely counts the call, so the engine still has to answer the next command.
  EXPECT_EQ(windows.ends, 1) << "the windows decide whether the program ends";
  type("MEM");
  EXPECT_FALSE(engine.isBusy());
}

TEST_F(RunningEngine, WorkRunsBetweenCommandsAndItsReportIsCaught) {
  std::string report;
  bool isDone = false;
  // The first function works with the engine; the second runs when that work is over and the
  // engine is free, so it may call ask() itself.
  engine.run(
      [&](EngineCalls& calls) {
        const EngineOutput::Capture capture(calls.output);
        solve(calls, "MAX = 2*X + 3*Y;\r\nX + Y <= 4;\r\nX + 3*Y <= 6;\r\n");
        report = capture.text();
      },
      [&] {
        isDone = true;
        EXPECT_FALSE(engine.isBusy());
        EXPECT_TRUE(engine.ask([](EngineCalls&) {}));
      });
  EXPECT_TRUE(engine.isBusy());
  // A refused ask() returns false and doesn't run its function.
  EXPECT_FALSE(engine.ask([](EngineCalls&) { FAIL() << "nobody may call a busy engine"; }));
  ASSERT_TRUE(comesTrue([&] { return isDone; }));
  // Both constraints bind at X = 3, Y = 1, so the optimum is 2*3 + 3*1 = 9.
  EXPECT_NE(report.find("Objective value:                              9.000000"), std::string::npos)
      << report;
  EXPECT_FALSE(windows.commandWindow().contains("Objective"));
}

TEST_F(RunningEngine, TheStatusShowsTheSizesOfTheModelAsItsReportDoes) {
  engine.run(
      [](EngineCalls& calls) { solve(calls, "MIN = @EXP( X) + Z;\r\n@EXP( Y) + X < 9;\r\nX + Z > 3;\r\n"); });
  finish();
  using F = StatusFigures;
  const F figures = *status.news();
  // The objective counts as a row. Each of the three rows has two variables, which makes 6
  // nonzeros; the nonlinear ones are X in the first row and Y in the second.
  EXPECT_EQ(figures.counters[F::Nonzeros], 6);
  EXPECT_EQ(figures.counters[F::NonlinearNonzeros], 2);
  EXPECT_EQ(figures.counters[F::Constraints], 3);
  EXPECT_EQ(figures.counters[F::NonlinearConstraints], 2);
  EXPECT_EQ(figures.counters[F::NonlinearVariables], 2);
  EXPECT_EQ(figureText(figures.bound), ". . .") << "nothing has proved one";
}

// The model spreads 60 jobs over 12 machines, 60 * 12 = 720 binary values, and minimises the
// largest load. The solver gets 1.5 seconds to find some solution before it is interrupted.
TEST_F(RunningEngine, AnInterruptedSolveKeepsItsBestSolution) {
  // Hundreds of equal machines: the proof would take ages.
  const std::string model =
      "SETS: JOB/1..60/: T; MACHINE/1..12/: LOAD; LINK( JOB, MACHINE): Z; ENDSETS\r\n"
      "MIN = SPAN; @FOR( JOB( J): @SUM( MACHINE( M): Z( J, M)) = 1);\r\n"
      "@FOR( MACHINE( M): @SUM( JOB( J): T( J) * Z( J, M)) <= SPAN);\r\n"
      "@FOR( LINK: @BIN( Z));\r\n"
      "CALC: @FOR( JOB( J): T( J) = 100 + @MOD( J * J * 37, 101) + J / 7); ENDCALC\r\n";
  std::string report;
  bool isDone = false;
  engine.run(
      [&](EngineCalls& calls) {
        const EngineOutput::Capture capture(calls.output);
        solve(calls, model);
        report = capture.text();
      },
      [&] { isDone = true; });
  ASSERT_TRUE(comesTrue([&] { return engine.isSolving(); }));
  QElapsedTimer sinceStart;
  sinceStart.start();
  // isDone ends the wait early if the solver finishes by itself; the next line then fails the
  // test, since there would be nothing to interrupt.
  ASSERT_TRUE(comesTrue([&] { return sinceStart.elapsed() > 1500 || isDone; }));
  ASSERT_FALSE(isDone) << "too easy: " << report;
  QElapsedTimer sinceInterrupt;
  sinceInterrupt.start();
  engine.interrupt(1);
  ASSERT_TRUE(comesTrue([&] { return isDone; }));
  EXPECT_LT(sinceInterrupt.elapsed(), 3000) << "a second when nothing else runs";
  EXPECT_NE(report.find("SPAN"), std::string::npos) << report;
  EXPECT_FALSE(engine.isSolving());
  // The interrupt must end the solver but not the report written after it.
  EXPECT_EQ(report.find("truncated"), std::string::npos) << "only the solver was to stop";
}

TEST_F(RunningEngine, MessagesOpenADialogUnlessTheUserWantsThemInTheWindow) {
  type("ALTER NOWHERE");
  ASSERT_EQ(windows.asked().size(), 1) << windows.asked().join('|').toStdString();
  const QString message = windows.asked().front();
  // QuietWindows puts the error code before the message, so only a piece from further in is looked
  // for in the window.
  EXPECT_FALSE(windows.commandWindow().contains(message.mid(5, 20)));
  type("SET ERRDLG 0");
  type("ALTER NOWHERE");
  EXPECT_EQ(windows.asked().size(), 1);
  EXPECT_TRUE(windows.commandWindow().contains("[Error Code:")) << windows.commandWindow().toStdString();
}

TEST_F(RunningEngine, TheLogGetsWhatTheWindowShowsAndWhatIsTyped) {
  finish();
  const std::string path = ownFolder() + "session.log";
  ASSERT_TRUE(engine.log().open(QString::fromStdString(path), LogFile::Start::Empty, false));
  const QString before = windows.commandWindow();
  type("HELP MEM");
  engine.log().close();
  EXPECT_TRUE(contentsOf(path).starts_with("HELP MEM\n")) << contentsOf(path);
  // type() itself writes the command line to the window; the engine adds just the next prompt.
  EXPECT_EQ(windows.commandWindow().mid(before.size()), "HELP MEM\n: ");
  EXPECT_FALSE(engine.log().open("/no/such/folder/x.log", LogFile::Start::Empty, true));
}

TEST_F(RunningEngine, CommandFilesAreReadFromTheLastOneOn) {
  const std::string first = ownFolder() + "first.ktf", second = ownFolder() + "second.ktf";
  std::ofstream(first) << "SET LINLEN 90\n";
  std::ofstream(second) << "SET LINLEN 70\n";
  // Keeps the engine busy until both files are waiting; otherwise the first could be read before
  // the second is asked for.
  std::promise<void> bothAreAsked;
  engine.run([&](EngineCalls&) { bothAreAsked.get_future().wait(); });
  engine.takeCommands(QString::fromStdString(first));
  engine.takeCommands(QString::fromStdString(second));
  bothAreAsked.set_value();
  finish();
  // The file asked for last is read first: it sets 70, then the other one sets 90, which stays.
  ASSERT_TRUE(engine.ask([](EngineCalls& calls) { EXPECT_EQ(calls.integerItem(StateItem::LINLEN), 90); }));
  engine.takeCommands("/no/such/file.ktf");
  finish();
  EXPECT_EQ(windows.asked().size(), 1) << windows.asked().join('|').toStdString();
  // Opening the stream empties the file first, so these bytes replace the old command. Such a file
  // is answered with a message.
  std::ofstream(first) << "\xD0\xCF\x11\xE0 a model with fonts";
  engine.takeCommands(QString::fromStdString(first));
  finish();
  ASSERT_EQ(windows.asked().size(), 2) << windows.asked().join('|').toStdString();
  EXPECT_TRUE(windows.asked().back().contains("windowed program")) << windows.asked().back().toStdString();
}

}  // namespace
}  // namespace karst
