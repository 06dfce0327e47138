/*
 * Makes nearly every entry point run in every state of the engine and checks that it returns and
 * writes no further than the room it was given. everyCall() builds the list of calls for one room
 * size, and callAll() goes through it for several sizes, running each call twice. The first test
 * does so at each stage of the engine's life, the second runs each call from inside a callback of
 * a solve, and the third does so around runs the engine leads itself. Most results are ignored;
 * what counts is that the engine still works, or still declines, afterwards.
 */
#include <algorithm>
#include <cstring>
#include <functional>

#include "tests/host/host_test.h"

// A host may call anything at any time: before the engine has begun, without memory, without a model, after
// the end and twice.

namespace {

/// Room of so many characters, with something behind it that must stay.
struct Room {
  // The whole array is marked, and the destructor checks that the marks from size on are
  // untouched: with a size of 3, only text[0] to text[2] may change. The size must not exceed
  // 1000.
  explicit Room(int size) : size(size) { std::memset(text, '#', sizeof text); }
  ~Room() {
    for (const char* c = text + size; c != std::end(text); ++c) EXPECT_EQ(*c, '#');
  }
  char text[1000];
  int size;
};

struct Call {
  const char* name;
  std::function<void(KarstPool*, KarstState*)> run;
};

// Named objects rather than literals, since the calls take the addresses of their numbers.
constexpr int NO = 0, ONE = 1, YES = -1, FOUR = 4;

// The results live in static variables because the returned functions run after this one has
// ended. All lists share them, so one list has to be used up before the next is made.
std::vector<Call> everyCall(int room) {
  // What comes back is for nobody; blocks are given back.
  static int count, kind, level, status, n, handles[6];
  static double real, reals[8][200];
  static int integers[8][200];
  // Releases all six handles, so those a call does not write must be zero by then.
  const auto giveBack = [](KarstState* state) {
    for (int& handle : handles) RLSBLK(state, &handle);
  };
  // The odd value makes sure that a call which leaves a handle unwritten is noticed, as giveBack()
  // would then release a block that was never handed out.
  const auto unset = [] { std::ranges::fill(handles, 4711); };  // they are written, not read
  static bool areNamesMissing;
  // Assigned on its own line because a static initialiser would run only at the first call; with
  // room 0 the calls get null instead of names.
  areNamesMissing = room == 0;
  static const auto given = [](const char* name) { return areNamesMissing ? nullptr : name; };
  using Pool = KarstPool*;
  using State = KarstState*;
  // Wraps the calls that take an index and return a name, so that each gets a fresh room whose end
  // is checked when it returns.
  const auto named = [room](auto call) {
    return [call, room](Pool pool, State state) {
      Room name(room);
      call(pool, state, &ONE, name.text, room, &n);
    };
  };
  const auto outline = [room](auto write) {
    return [write, room](Pool pool, State state) {
      // Set before each run, as the call gets its address and may change it.
      count = 2;
      write(pool, state, given("X"), 1, &count, integers[0]);
    };
  };
  const std::string file = ownFolder() + "call.txt";
  // The order matters: callAll() runs the list from top to bottom, so SOLVER comes before the
  // calls that ask for results, and those that release them come near the end.
  return {
      {"COMMND", [](Pool p, State s) { COMMND(p, s, &ONE); }},
      {"CREATENIMBA", [](Pool, State s) { CREATENIMBA(s); }},
      {"SETBLK",
       [=](Pool p, State s) {
         // Set again each time, because SETBLK may round the count up and return it in the same
         // variable.
         n = 10;
         SETBLK(&ONE, &n, p, s, &handles[0], &status);
         giveBack(s);
       }},
      {"GETBLKADDR",
       [](Pool p, State s) {
         void* place;
         GETBLKADDR(p, s, &NO, &place);
       }},
      {"TAKE", [](Pool p, State s) { TAKE(p, s, given("none"), 1); }},
      {"DOMEMTAKE",
       [](Pool, State s) {
         // Undone once more than it was done, so that the second undo finds nothing to take back.
         DOMEMTAKE(s, &status);
         UNDOMEMTAKE(s);
         UNDOMEMTAKE(s);
       }},
      {"GETMODELSIZE", [](Pool p, State s) { GETMODELSIZE(p, s, &n); }},
      {"GETMODEL",
       [=](Pool p, State s) {
         Room text(room);
         GETMODEL(p, s, text.text, room);
       }},
      {"GTLINE",
       [=](Pool p, State s) {
         Room text(room);
         n = 0;
         GTLINE(p, s, &ONE, &n, text.text, room);
       }},
      {"LOADMPFILE", [](Pool p, State s) { LOADMPFILE(p, s, given("none"), 1, &ONE, &NO, &status); }},
      {"COMPILE", [](Pool p, State s) { COMPILE(p, s, &NO); }},
      {"LOOK2", [](Pool p, State s) { LOOK2(p, s, &ONE, &ONE, &NO, given(" "), 1, &NO, &NO, &NO, &NO); }},
      {"NEEDTOGENERATE", [](Pool p, State s) { NEEDTOGENERATE(p, s); }},
      {"USEMODEL",
       [](Pool p, State s) {
         // Goes to model 1 and back to 0, so that the model dropped next is not the one in use.
         USEMODEL(p, s, &ONE);
         USEMODEL(p, s, &NO);
         DROPMODEL(p, s, &ONE);
       }},
      {"MODELINUSE", [](Pool, State s) { MODELINUSE(s); }},
      {"COMMANDMODEL",
       [](Pool, State s) {
         const int any = -1;
         COMMANDMODEL(s, &any);
       }},
      {"GETTITLE",
       [=](Pool p, State s) {
         Room text(room);
         GETTITLE(p, s, text.text, room);
       }},
      {"SOLVER", [](Pool p, State s) { SOLVER(p, s, &NO, &NO, nullptr, &ONE, &NO, given(" "), 1, &YES); }},
      {"RESULTSUMMARY", [](Pool p, State s) { RESULTSUMMARY(p, s); }},
      {"DODEBUG", [](Pool p, State s) { DODEBUG(p, s, &NO, &NO, &NO); }},
      {"LOADNAMES", [](Pool p, State s) { LOADNAMES(p, s, &NO, &status); }},
      {"SOLSTATUS", [](Pool, State s) { SOLSTATUS(s, &status); }},
      {"TSTOPT", [](Pool p, State s) { TSTOPT(p, s, &status); }},
      {"OUTSOL",
       [](Pool p, State s) { OUTSOL(p, s, &YES, given(" "), 1, &NO, given(" "), 1, &NO, &YES, &NO); }},
      {"DORANGE", [](Pool p, State s) { DORANGE(p, s); }},
      {"RESTOREMULTISOL", [](Pool p, State s) { RESTOREMULTISOL(p, s, &ONE, &status); }},
      {"ENDRUN", [](Pool p, State s) { ENDRUN(p, s); }},
      {"GETMULTIMIPOBJVALS", [](Pool p, State s) { GETMULTIMIPOBJVALS(p, s, reals[0]); }},
      {"GETMULTIMIPTRADEOFFS", [](Pool p, State s) { GETMULTIMIPTRADEOFFS(p, s, given("X"), 1, reals[0]); }},
      {"GETSETNAME", named(GETSETNAME)},
      {"GTATTR", named(GTATTR)},
      {"GTSCLR", named(GTSCLR)},
      {"GTROWN", named(GTROWN)},
      {"GETSCALARCLASS", [](Pool p, State s) { GETSCALARCLASS(p, s, given("X"), 1); }},
      {"GETROWLENGTH", [](Pool p, State s) { GETROWLENGTH(p, s, given("LIMIT"), 1, &n); }},
      {"GETATTRLENGTH", [](Pool p, State s) { GETATTRLENGTH(p, s, given("SHIP"), 1, &n); }},
      {"GETROWNAMES",
       [=](Pool p, State s) {
         Room text(n = room);
         // The call takes the address of a pointer to the text, so the array needs a pointer
         // variable of its own.
         char* const place = text.text;
         GETROWNAMES(p, s, &ONE, &place, &n, &NO, &count, &status);
       }},
      {"GETROWVALUES", [](Pool p, State s) { GETROWVALUES(p, s, &ONE, &NO, &count, reals[0], &status); }},
      {"GETATTRNAMES",
       [=](Pool p, State s) {
         Room text(n = room);
         char* const place = text.text;
         GETATTRNAMES(p, s, &ONE, &place, &n, &NO, &count, &status);
       }},
      {"GETATTRVALUES", [](Pool p, State s) { GETATTRVALUES(p, s, &ONE, &NO, &count, reals[0], &status); }},
      {"GETVARPRIMAL", [](Pool, State s) { GETVARPRIMAL(s, given("SHIP"), 1, reals[0]); }},
      {"GETSETINDEX", [](Pool p, State s) { GETSETINDEX(p, s, given("TOWN"), 1); }},
      {"GETSETLENGTH", [](Pool p, State s) { GETSETLENGTH(p, s, &ONE); }},
      {"GETSETMEMBERNAME",
       [=](Pool p, State s) {
         Room text(n = room);
         GETSETMEMBERNAME(p, s, &ONE, &ONE, &n, text.text, room);
       }},
      {"GETATTRINDEX", [](Pool p, State s) { GETATTRINDEX(p, s, given("SHIP"), 1); }},
      {"GETATTRSET", [](Pool p, State s) { GETATTRSET(p, s, given("SHIP"), 1); }},
      {"GETNODELABELS",
       [=](Pool p, State s) {
         Room text(room);
         const int attributes[] = {1, 1, 1, 1};
         GETNODELABELS(p, s, &NO, attributes, &text.size, text.text, room, &count);
       }},
      {"GETINDEXSET",
       [=](Pool p, State s) {
         Room text(room);
         GETINDEXSET(p, s, given("SHIP"), 1, &text.size, text.text, room, &n, &count);
       }},
      {"GETHISTOGRAM",
       [](Pool, State s) {
         const double values[] = {1, 2, 3, 4}, low = 1, high = 4;
         n = 2;
         GETHISTOGRAM(s, &FOUR, values, nullptr, &low, &high, &n, integers[0], reals[0], reals[1], reals[2],
                      reals[3], reals[4]);
       }},
      {"GETOBJVWCOUNT", [](Pool, State s) { GETOBJVWCOUNT(s); }},
      {"GETOBJVWOBJ",
       [=](Pool p, State s) {
         Room text(room);
         GETOBJVWOBJ(p, s, &ONE, &kind, &level, text.text, room);
       }},
      {"GETOUTLOBJCOUNT", [](Pool, State s) { GETOUTLOBJCOUNT(s); }},
      {"GETOUTLOBJ",
       [=](Pool p, State s) {
         Room text(room);
         GETOUTLOBJ(p, s, &ONE, &kind, &level, &n, text.text, room);
       }},
      {"DELETEOUTLINE", [](Pool p, State s) { DELETEOUTLINE(p, s); }},
      {"GETNOPT",
       [=](Pool p, State s) {
         unset();
         GETNOPT(p, s, &ONE, &handles[0], &handles[1], &count, &n, &status);
         // Only the first two handles belong to this call; the others still hold the odd value and
         // must be zeroed before everything is given back.
         std::fill(handles + 2, std::end(handles), 0);
         giveBack(s);
       }},
      {"GETPERM",
       [=](Pool p, State s) {
         unset();
         GETPERM(p, s, &ONE, &ONE, &n, &handles[0], &handles[1], &handles[2], &handles[3], &status);
         // Here four handles are written, so the last two are zeroed.
         std::fill(handles + 4, std::end(handles), 0);
         giveBack(s);
       }},
      {"BUILDLISTTABLE",
       [=](Pool p, State s) {
         // This call fills all six handles, so none has to be zeroed before they are given back.
         unset();
         BUILDLISTTABLE(p, s, &ONE, given("TOWN"), 1, &handles[0], &handles[1], &handles[2], &handles[3],
                        &handles[4], &handles[5], &n, &n, &n, &n);
         giveBack(s);
       }},
      {"SETLISTREPORT",
       [](Pool p, State s) { SETLISTREPORT(p, s, &ONE, &ONE, integers[0], &(count = 1), given("TOWN"), 1); }},
      {"ATTRTABLEREPORT", outline(ATTRTABLEREPORT)},
      {"SETTABLEREPORT", outline(SETTABLEREPORT)},
      {"EXPORTX",
       [](Pool p, State s) {
         EXPORTX(p, s, given("none.xlsx"), 1, &ONE, given("SHIP"), 1, &ONE, given("SHIP"), 1, &FOUR, &FOUR,
                 &ONE, &NO, nullptr, &status);
       }},
      {"LINKTOKARN",
       [](Pool p, State s) {
         // Only reads, and goes past the items that exist by name in other tests, so unknown
         // numbers have to be borne too.
         for (int item = 0; item < 100; ++item) LINKTOKARN(p, s, &NO, &item, &real, &n);
       }},
      {"ERRMSH", [](Pool p, State s) { ERRMSH(p, s, &ONE); }},
      {"DODIVE",
       [=](Pool, State s) {
         const int length = static_cast<int>(file.size());
         DODIVE(s, &length, given(file.c_str()), given("w"), &status);
         DORVRT(s);
         // The second return has no diversion left to end.
         DORVRT(s);
       }},
      {"DBUSER",
       [=](Pool, State s) {
         Room user(room), word(room);
         DBUSER(s, &NO, user.text, room, word.text, room);
       }},
      {"RETTOLS",
       [](Pool, State s) {
         RETTOLS(s, &n, integers[0], reals[0], reals[1], reals[2], reals[3], integers[1], integers[2],
                 integers[3], integers[4]);
         // Hands back the values just read, so that the options stay as they are for the calls
         // that follow.
         RECTOLS(s, &n, reals[0], integers[1]);
       }},
      {"GETCONFIG", [](Pool, State s) { GETCONFIG(s, given(""), 0, given(""), 0, &NO, &n, &status); }},
      {"GETCFGLOC",
       [=](Pool, State s) {
         Room text(room);
         GETCFGLOC(s, text.text, room);
       }},
      {"CLOCKGETRUNTIME", [](Pool, State s) { CLOCKGETRUNTIME(s); }},
      {"STM2DMY", [](Pool, State s) { STM2DMY(s, &(real = 1), &n, &n, &n, &n, &n, &real, &n); }},
      {"RLSGENERATED", [](Pool p, State s) { RLSGENERATED(p, s); }},
      {"RLSCOMPANDGEN", [](Pool p, State s) { RLSCOMPANDGEN(p, s); }},
      {"FREELIBRARY", [](Pool, State s) { FREELIBRARY(s); }},
  };
}

class EveryCall : public HostTest {
 protected:
  // Room 0 also stands for missing names, and 1 and 3 force names to be cut. The second run of
  // each call meets whatever the first one left behind, and the trace names stage, call and room
  // if a check fails.
  void callAll(const char* when) {
    for (const int room : {0, 1, 3, 64})
      for (const Call& call : everyCall(room)) {
        SCOPED_TRACE(std::string(when) + ", " + call.name + ", " + std::to_string(room));
        call.run(pool.data(), state);
        call.run(pool.data(), state);
      }
  }
  void loadModel() {
    // Has the names the calls ask for, TOWN, SHIP, LIMIT and X, so that they find something once
    // it is loaded.
    load(
        "TITLE SHIPS;\r\nSETS: TOWN/ A, B/: SHIP; ENDSETS\r\nMAX = @SUM( TOWN: SHIP) + X;\r\n"
        "[LIMIT] X <= 3;\r\n@FOR( TOWN: SHIP <= 1);\r\n");
  }
};

TEST_F(EveryCall, IsBorneAtAnyTime) {
  callAll("without a model");
  loadModel();
  callAll("with a model");
  // The first end reports 1, the second finds nothing left to end and reports 0.
  EXPECT_EQ(DELETENIMBA(state), 1);
  EXPECT_EQ(DELETENIMBA(state), 0);
  callAll("after the end");
  loadModel();
  int size = -1;
  GETMODELSIZE(pool.data(), state, &size);
  // After the end a text is no longer taken in, so the size does not grow beyond 1.
  EXPECT_EQ(size, 1);

  // Fills the state with rubbish, as memory is before a host has started the engine; no call may
  // rely on what it finds there.
  std::memset(static_cast<void*>(state), 'x', static_cast<std::size_t>(SIZEOFKSTTYPE()));
  callAll("before the start");
  // Starts the engine again in the order size, pool, state, but does not ask for its working
  // memory, so that loading a model must end in the message checked below.
  KARNHEAPSZ(state, &POOL_BYTES);
  INTMEM(pool.data(), state);
  INIT(state);
  callAll("without memory");
  loadModel();
  EXPECT_EQ(typingHost.messages.back(), 0);  // out of memory
}

TEST_F(EveryCall, IsBorneWheneverACallbackComes) {
  std::vector<Call> calls = everyCall(3);
  calls.push_back({"LOADMODEL", [&](KarstPool*, KarstState*) { load("MAX = Z; Z <= 3;\r\n"); }});
  // Added here only, as these would end or restart the engine in the middle of callAll(); from
  // inside a callback they must be borne too.
  calls.push_back({"DELETENIMBA", [](KarstPool*, KarstState* s) { DELETENIMBA(s); }});
  calls.push_back({"INTMEM", [](KarstPool* p, KarstState* s) { INTMEM(p, s); }});
  calls.push_back({"INIT", [](KarstPool*, KarstState* s) { INIT(s); }});
  calls.push_back({"KARST", [](KarstPool*, KarstState* s) { KARST(s, &ONE); }});
  for (const Call& call : calls) {
    SCOPED_TRACE(call.name);
    // The steps grow, 0, 1, 2, 4, 7, 11, 17, so that early callbacks are tried closely and late
    // ones are still reached in few rounds.
    for (int before = 0;; before += 1 + before / 2) {
      // Loaded anew in each round, since the call made during the last one may have removed or
      // replaced the model.
      load(
          "SETS: S/1..3/: V; ENDSETS\r\nCALC: @FOR(S(I): V(I) = @SIN(I)); ENDCALC\r\n"
          "MIN = (X - 2)^2 + @EXP(Y) + @EXP(-Y); @FREE(Y);\r\n");
      typingHost.duringRun = [&] { call.run(pool.data(), state); };
      typingHost.callsBeforeAction = before;
      SOLVER(pool.data(), state, &NO, &NO, nullptr, &ONE, &NO, " ", 1, &YES);
      // An action still waiting after the solve was never reached, because there were fewer
      // callbacks than that; later ones need not be tried.
      if (typingHost.duringRun != nullptr) break;
    }
    // Removed before the next call takes its turn, as it refers to the current one and would
    // otherwise run at the wrong time.
    typingHost.duringRun = nullptr;
  }
  loadModel();
  // After all these interruptions an ordinary model must still be solved.
  EXPECT_NE(run(NO).find("Global optimal"), std::string::npos);
}

TEST_F(EveryCall, AnEngineThatHasRunByItselfCanBeAskedAndBeginAnew) {
  // KARST reads these lines itself up to QUIT, so the model is typed, solved and left without any
  // other call of the host.
  typingHost.lines = {"MODEL:", "MAX = X; X <= 3;", "END", "GO", "QUIT"};
  EXPECT_EQ(KARST(state, &ONE), 1);
  callAll("after the run");
  typingHost.lines = {"QUIT"};
  typingHost.duringRun = [&] {
    // While a run is going on, neither ending the engine nor starting a second run is allowed, and
    // both return 0; the outer run still ends with 1.
    EXPECT_EQ(DELETENIMBA(state), 0);
    EXPECT_EQ(KARST(state, &ONE), 0);
    INIT(state);
  };
  EXPECT_EQ(KARST(state, &ONE), 1);
  EXPECT_EQ(KARST(nullptr, &ONE), 0);
}

}  // namespace
