/*
 * Runs a host with several models in one engine and checks that no model notices the others. The
 * main test draws random loads and work, does each step in the shared engine and in an engine that
 * has only this model, and compares printed text, messages and the view of the model. The other
 * tests cover dropping, the model that commands work in, and what gives way when memory runs
 * short. All engines read from and report to the one typingHost, so they must work in turn.
 */
#include <functional>
#include <random>
#include <regex>

#include "tests/host/host_test.h"

// One engine that goes from model to model must tell the same of each as an engine that has only this one.

namespace {

// The calls take addresses, so these need storage; YES is -1, the value with which TSTOPT answers
// that a solution is there.
constexpr int NONE = 0, ONE = 1, YES = -1, NO = 0;

// An engine with its own record and pool behind the plain host calls. The members at the end have
// their initial values before the constructor's body runs, so INIT finds the record and INTMEM the
// pool.
struct Engine {
  Engine() {
    INIT(state);
    KARNHEAPSZ(state, &POOL_BYTES);
    INTMEM(pool.data(), state);
    // Ranges, and several solutions of models with binary variables.
    type({"SET DUALCO 2", "SET KBESTS 3"});
  }
  ~Engine() { DELETENIMBA(state); }
  Engine(const Engine&) = delete;
  Engine& operator=(const Engine&) = delete;

  void type(std::deque<std::string> lines) {
    typingHost.lines = std::move(lines);
    COMMND(pool.data(), state, &NONE);
  }
  void load(const std::string& text) {
    const int length = static_cast<int>(text.size());
    LOADMODEL(pool.data(), state, text.c_str(), length, &length);
  }
  int solver(int operation) {
    return SOLVER(pool.data(), state, &operation, &NONE, nullptr, &ONE, &ONE, file.c_str(),
                  static_cast<int>(file.size()), &YES);
  }
  int use(int number) { return USEMODEL(pool.data(), state, &number); }
  int drop(int number) { return DROPMODEL(pool.data(), state, &number); }
  bool hasSolution() {
    int current = 0;
    TSTOPT(pool.data(), state, &current);
    return current == YES;
  }

  /// What the engine writes and tells meanwhile, but for the time that it takes.
  std::string told(const std::function<void()>& action) {
    // The path is the same for all engines: each ends its diversion and reads the file before
    // another begins.
    const std::string path = ownFolder() + "several_models.txt";
    int status = -1;
    typingHost.messages.clear();
    DVRTOUT(state, path.c_str(), static_cast<int>(path.size()), &status);
    action();
    RVRTOUT(state);
    std::ifstream written(path);
    std::string text(std::istreambuf_iterator<char>(written), {});
    for (const int message : typingHost.messages) text += "message " + std::to_string(message) + "\n";
    // A dot doesn't match a line end, so the rest of the report stays.
    return std::regex_replace(text, std::regex("Elapsed runtime seconds:.*"), "");
  }

  static constexpr int POOL_BYTES = 8 << 20;
  std::vector<char> record = std::vector<char>(static_cast<std::size_t>(SIZEOFKSTTYPE()));
  KarstState* const state = reinterpret_cast<KarstState*>(record.data());
  std::vector<KarstPool> pool = std::vector<KarstPool>(POOL_BYTES / sizeof(KarstPool));
  const std::string file = ownFolder() + "several_models.mps";
};

const std::string MIX = "TITLE MIX;\r\nMAX = 2*X + 3*Y;\r\n[LABOUR] X + Y <= 4;\r\nX + 3*Y <= 6;\r\n";

/// Each kind keeps something else of its own between the calls.
const std::string TEXTS[] = {
    MIX,
    "SETS: TOWN/1..4/: NEED, BUY, COST; ROAD(TOWN, TOWN)|&1 #LT# &2: SHIP; ENDSETS\r\n"
    "DATA: NEED = 3 5 2 4; COST = 4 1 3 2; ENDDATA\r\n"
    "MIN = @SUM(TOWN: COST*BUY) + @SUM(ROAD: SHIP);\r\n"
    "@FOR(TOWN(I): [SUPPLY] BUY(I) + @SUM(ROAD(J, I): SHIP(J, I)) - @SUM(ROAD(I, J): SHIP(I, J)) >= NEED(I));"
    "\r\n@FOR(TOWN: BUY <= 6);\r\n",
    "MAX = 5*A + 4*B + 3*C;\r\n2*A + 3*B + C <= 5;\r\n4*A + B + 2*C <= 6;\r\n"
    "@BIN(A); @BIN(B); @BIN(C);\r\n",
    "MAX = X;\r\nX <= 1;\r\n[TOO_MUCH] X >= 2;\r\n",
    "MAX = X;\r\nX + Y <= ;\r\n",
    "SUBMODEL PART: MAX = 3*Z; Z <= K; ENDSUBMODEL\r\n"
    "CALC: K = 2; @SOLVE(PART); K = Z + 1; @SOLVE(PART); ENDCALC\r\n",
};

// Operation 0 stands here twice, so a plain solve comes up in 2 of 17 draws.
const std::function<void(Engine&)> WORK[] = {
    [](Engine& e) { e.solver(0); },
    [](Engine& e) { e.solver(0); },
    [](Engine& e) { e.solver(1); },
    [](Engine& e) { e.solver(3); },
    [](Engine& e) { e.solver(5); },
    [](Engine& e) { e.solver(12); },
    [](Engine& e) { e.solver(26); },
    [](Engine& e) { OUTSOL(e.pool.data(), e.state, &YES, "", 0, &NONE, "", 0, &NONE, &YES, &NONE); },
    [](Engine& e) { RESULTSUMMARY(e.pool.data(), e.state); },
    [](Engine& e) { DORANGE(e.pool.data(), e.state); },
    [](Engine& e) { DODEBUG(e.pool.data(), e.state, &NO, &NONE, &NONE); },
    [](Engine& e) { RLSGENERATED(e.pool.data(), e.state); },
    [](Engine& e) { RLSCOMPANDGEN(e.pool.data(), e.state); },
    [](Engine& e) {
      e.type({"LOOK ALL", "SOLU"});
    },
    [](Engine& e) {
      e.type({"EXT", "X >= 0.5;", "END"});
    },
    [](Engine& e) {
      e.type({"HIDE", "secret", "secret", "GEN"});
    },
    [](Engine& e) {
      const int second = 2;
      int status = 0;
      RESTOREMULTISOL(e.pool.data(), e.state, &second, &status);
      // The status joins the messages, so that told() compares it too.
      typingHost.messages.push_back(status);
      if (status == 0) ENDRUN(e.pool.data(), e.state);
    },
};

/// What hosts read of the model without a report.
std::string view(Engine& e) {
  std::string all = std::to_string(NEEDTOGENERATE(e.pool.data(), e.state)) + std::to_string(e.hasSolution());
  char text[256] = "";
  GETTITLE(e.pool.data(), e.state, text, sizeof text);
  all += text;
  for (int i = 1; i <= GETOBJVWCOUNT(e.state); ++i) {
    int kind, level;
    GETOBJVWOBJ(e.pool.data(), e.state, &i, &kind, &level, text, sizeof text);
    all.append("\n").append(static_cast<std::size_t>(level), ' ').append(text);
  }
  return all;
}

// The engine together keeps models 0 to 2, while each of the others stays in the one model it
// starts with. The generator has a fixed seed and choose() takes a remainder, so each run walks
// through the same 250 steps.
TEST(SeveralModels, EachIsAsIfItWereAlone) {
  constexpr int models = 3, steps = 250;
  Engine together, alone[models];
  std::mt19937 random(1);
  const auto choose = [&](std::size_t count) { return random() % count; };
  std::string history;
  for (int step = 0; step < steps; ++step) {
    const int model = static_cast<int>(choose(models));
    const bool loads = choose(4) == 0;
    const std::size_t number = choose(loads ? std::size(TEXTS) : std::size(WORK));
    // Replaced in each step: a failure names its step, model and work, as in "17: model 2 text 4".
    history = std::to_string(step) + ": model " + std::to_string(model) + (loads ? " text " : " work ") +
              std::to_string(number);
    const auto work = [&](Engine& e) {
      return e.told([&] { loads ? e.load(TEXTS[number]) : WORK[number](e); }) + view(e);
    };
    ASSERT_EQ(together.use(model), 0);
    // Either side may run first, because told() clears the messages before it acts.
    ASSERT_EQ(work(together), work(alone[model])) << history;
  }
}

TEST(SeveralModels, AreForgottenWhenTheyAreDropped) {
  Engine engine;
  engine.load(MIX);
  engine.solver(0);
  // A number that isn't in use yet gets an empty model, and numbers may leave gaps.
  EXPECT_EQ(engine.use(7), 0);
  EXPECT_FALSE(engine.hasSolution());
  EXPECT_EQ(engine.drop(0), 0);
  EXPECT_EQ(engine.drop(0), 2);
  EXPECT_EQ(engine.use(-1), 2);
  engine.load(MIX);
  EXPECT_EQ(engine.use(0), 0);
  int size = 0;
  GETMODELSIZE(engine.pool.data(), engine.state, &size);
  EXPECT_EQ(size, 1);
  EXPECT_EQ(engine.use(7), 0);
  EXPECT_EQ(engine.drop(7), 0);  // the one in work
  GETMODELSIZE(engine.pool.data(), engine.state, &size);
  EXPECT_EQ(size, 1);
}

TEST(SeveralModels, CommandsLeaveThoseOfTheHost) {
  Engine engine;
  COMMANDMODEL(engine.state, &NONE);
  engine.use(1);
  engine.load(MIX);
  engine.solver(0);
  engine.type({"RMPS nothing.mps"});
  EXPECT_EQ(MODELINUSE(engine.state), 1) << "nothing came of it";
  // Each of these changes the text and so moves to model 0, the one given to COMMANDMODEL; model 1
  // keeps its solution.
  for (const std::deque<std::string>& commands :
       {std::deque<std::string>{"MODEL:", "MAX = X;", "X <= 1;", "END"}, {"ALT ALL 'Y'Z'"}, {"DEL ALL"}}) {
    engine.type(commands);
    EXPECT_EQ(MODELINUSE(engine.state), 0) << commands.front();
    engine.use(1);
    EXPECT_TRUE(engine.hasSolution()) << commands.front();
  }
  // EXT starts from the text in use, here that of model 1, and the result has the new line
  // besides.
  engine.type({"EXT", "X <= 1;", "END", "LOOK ALL"});
  int size = 0;
  GETMODELSIZE(engine.pool.data(), engine.state, &size);
  EXPECT_GT(size, static_cast<int>(MIX.size())) << "its own has the text and the new line";
}

TEST(SeveralModels, MakeRoomForTheOneInWork) {
  Engine engine;
  const auto solve = [&] { return engine.told([&] { engine.solver(0); }); };
  engine.load(MIX);
  const std::string report = solve();
  engine.use(1);
  engine.load(MIX);
  solve();
  engine.use(2);

  const int get = 0, freeWords = 10, bytes = 1;
  int room = 0, handle = 0, status = -1;
  double none = 0;
  LINKTOKARN(engine.pool.data(), engine.state, &get, &freeWords, &none, &room);
  // With words of four bytes this is 100 bytes more than the free room: 1000 words make 4100
  // bytes. Some model has to give up memory.
  int wanted = room * 4 + 100;
  SETBLK(&bytes, &wanted, engine.pool.data(), engine.state, &handle, &status);
  EXPECT_EQ(status, 0);
  engine.use(1);
  // Model 1 has kept its solution; model 0, out of use for longer, has lost it.
  EXPECT_TRUE(engine.hasSolution());
  engine.use(0);
  EXPECT_FALSE(engine.hasSolution());
  SOLSTATUS(engine.state, &status);
  EXPECT_EQ(status, 3);
  RLSBLK(engine.state, &handle);
  // The text outlives the solution, and a new solve prints the same report once the block is
  // released.
  EXPECT_EQ(solve(), report);
}

}  // namespace
