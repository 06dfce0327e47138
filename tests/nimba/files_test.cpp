/*
 * Reads small models from MPS, LP and MPI text, writes some of them back and compares what the
 * library then holds. A test puts its text into a file of its own, reads it into the fixture's one
 * model handle and looks at the data behind that handle, directly or through described(). Several
 * tests read into the same handle repeatedly, so a read also has to replace what the one before
 * left. Refused files are checked by the line number and line text that NBgetFileError reports.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <sstream>

#include "links/nimba/model.h"
#include "tests/own_folder.h"

namespace {

using karst::nimba::ModelData;

// A model handle and a file of its own in the folder for temporary files.
class ModelFiles : public testing::Test {
 protected:
  void SetUp() override {
    int error = 0;
    env_ = NBcreateEnv(&error, nullptr);
    model_ = NBcreateModel(env_, &error);
    ASSERT_TRUE(model_);
    const auto* test = testing::UnitTest::GetInstance()->current_test_info();
    // The test's name keeps the files of different tests apart.
    path_ = ownFolder() + "nimba_" + test->name();
  }
  void TearDown() override {
    std::remove(path_.c_str());
    NBdeleteEnv(&env_);
  }

  const char* file(const std::string& text) {
    // The temporary stream is closed at the end of this statement, so the text is on disk before
    // the path is handed on. Binary mode keeps line ends as they are.
    std::ofstream(path_, std::ios::binary) << text;
    return path_.c_str();
  }
  std::string written() {
    std::stringstream text;
    text << std::ifstream(path_).rdbuf();
    return text.str();
  }
  int errorLine(std::string* text = nullptr) {
    // Starts at -1 because 0 is a real answer, the one for an empty file.
    int line = -1;
    char buffer[256];
    EXPECT_EQ(0, NBgetFileError(model_, &line, buffer));
    if (text) *text = buffer;
    return line;
  }
  const ModelData& data() { return model_->data; }

  NBenv* env_ = nullptr;
  NBmodel* model_ = nullptr;
  std::string path_;
};

// Everything that the text formats have to keep.
std::string described(const ModelData& d) {
  std::ostringstream out;
  // Bounds from 1e30 on count as infinite, so it does not matter which huge value a reader stores
  // for them.
  auto bound = [](double v) { return v >= 1e30 ? INFINITY : v <= -1e30 ? -INFINITY : v; };
  out << d.sense << ' ' << d.constant << '\n';
  for (int j = 0; j < d.columns; ++j) {
    out << d.names.columns[j] << ' ' << d.columnType[j] << ' ' << d.cost[j] << ' ' << bound(d.lower[j]) << ' '
        << bound(d.upper[j]) << " |";
    // Entries are stored by column: those of column j lie from start[j] up to, but not including,
    // start[j + 1].
    for (int k = d.matrix.start[j]; k < d.matrix.start[j + 1]; ++k)
      out << ' ' << d.matrix.row[k] << ':' << d.matrix.value[k];
    out << '\n';
  }
  for (int i = 0; i < d.rows; ++i) out << d.names.rows[i] << ' ' << d.rowType[i] << ' ' << d.rhs[i] << '\n';
  for (const auto& q : d.quadratic)
    out << 'q' << q.row << ' ' << q.column1 << ' ' << q.column2 << ' ' << q.coefficient << '\n';
  for (const auto& s : d.semiContinuous)
    out << 's' << s.column << ' ' << bound(s.lower) << ' ' << bound(s.upper) << '\n';
  for (const auto& s : d.sets) {
    out << "set" << int(s.type) << ' ' << s.cardinality;
    for (int j : s.columns) out << ' ' << j;
    out << '\n';
  }
  return out.str();
}

// Gathers the less obvious rules of the format: a second N row, whose entries are dropped, ranges
// on an L and an E row, integer markers, a negative upper bound without a lower one, and a set
// listed against the order of its weights.
const char* const MPS = R"(* a comment
NAME          SMALL ONE
OBJSENSE
    MAX
ROWS
 N  PROFIT
 L  CAP
 E  BAL
 G  LOW
 N  SPARE
COLUMNS
    X         PROFIT           2.5   CAP              1.0
    X         BAL              1.0   SPARE            9.0
    M1        'MARKER'                 'INTORG'
    K         PROFIT            3.   CAP             -2.0
    B         LOW              1.0
    M2        'MARKER'                 'INTEND'
    Y         BAL             -1.0   LOW              4.0
    Z         CAP              1.0
RHS
    RHS       PROFIT           -10   CAP             20.0
    RHS       BAL              3.0
RANGES
    RNG       CAP              5.0   BAL             -1.0
BOUNDS
 UP BND       X               -4.0
 LO BND       K                2.0
 UP BND       Y                8.0
 SC BND       Z               50.0
SOS
 S2 SET1
    Y                2
    X                1
QUADOBJ
    X         X                4.0
    X         Y                3.0
QCMATRIX  LOW
    X         Y                1.5
    Y         X                1.5
    Y         Y                2.0
ENDATA
)";

// A right-hand side of -10 on the objective becomes the constant +10. CAP with range 5 spans 15 to
// 20 and BAL with range -1 spans 2 to 3; each becomes a G row in place and an L row after all
// others. X loses its lower bound of 0 to the upper bound -4, and B, an integer without bounds,
// becomes binary. A square is stored with twice its factor: 2 Y*Y in LOW gives 4, while the two
// halves 1.5 of X*Y add up to 3.
const char* const DESCRIBED = R"(-1 10
X C 2.5 -inf -4 | 0:1 1:1 3:1 4:1
K I 3 2 inf | 0:-2 3:-2
B B 0 0 1 | 2:1
Y C 0 0 8 | 1:-1 2:4 4:-1
Z C 0 0 inf | 0:1 3:1
CAP G 15
BAL G 2
LOW G 0
CAP_UP L 20
BAL_UP L 3
q-1 0 0 4
q-1 0 3 3
q2 0 3 3
q2 3 3 4
s4 0 50
set2 0 0 3
)";

TEST_F(ModelFiles, MpsKeepsEverythingInBothForms) {
  ASSERT_EQ(0, NBreadMPSFile(model_, file(MPS), 1));
  EXPECT_EQ("SMALL ONE", data().names.title);
  EXPECT_EQ("PROFIT", data().names.objective);
  EXPECT_EQ(DESCRIBED, described(data()));
  // The second round writes what the first one read, so a loss in form 0 would show in form 1 as
  // well.
  for (int format : {0, 1}) {
    ASSERT_EQ(0, NBwriteMPSFile(model_, path_.c_str(), format));
    ASSERT_EQ(0, NBreadMPSFile(model_, path_.c_str(), format)) << written();
    EXPECT_EQ(DESCRIBED, described(data())) << written();
    EXPECT_EQ("SMALL ONE", data().names.title);
  }
}

TEST_F(ModelFiles, FixedMpsTakesNamesWithBlanks) {
  const char* text = R"(NAME
ROWS
 N  THE COST  $ a comment
 G  ROW ONE
COLUMNS
    COL A     THE COST         1.0
              ROW ONE          2.0
RHS
              ROW ONE          6.0
ENDATA
)";
  ASSERT_EQ(0, NBreadMPSFile(model_, file(text), 1));
  EXPECT_EQ("1 0\nCOL A C 1 0 inf | 0:2\nROW ONE G 6\n", described(data()));
  // In form 0 blanks separate fields, so the same names fall apart. The file is then read again in
  // form 1, so that the write does not depend on what the refused read left.
  EXPECT_EQ(NB_ERR_FILE_FORMAT, NBreadMPSFile(model_, path_.c_str(), 0));
  ASSERT_EQ(0, NBreadMPSFile(model_, path_.c_str(), 1));
  ASSERT_EQ(0, NBwriteMPSFile(model_, path_.c_str(), 0));
  ASSERT_EQ(0, NBreadMPSFile(model_, path_.c_str(), 0));
  // Form 0 can't hold the blank, so the writer puts an underscore in its place.
  EXPECT_EQ("COL_A", data().names.columns[0]);
}

TEST_F(ModelFiles, LpReadsAlgebra) {
  const char* text = R"(\ a comment
Maximize
 profit: 2 x + 3y - x + [ 4 x ^ 2 + 2 x * y ] / 2 + 7
Subject To
 c1: x + y <= 4
 -3 <= x - 2 y <= 10
 c4: 5 >= x
 q: z + [ x^2 ] >= 1
Bounds
 -inf <= x <= 8
 2 <= v <= 9
 z free
 y >= 1
 w = 3
Generals
 y
Binary
 b
Semi-Continuous
 v
SOS
 s: S2:: x:2 y:1
End
)";
  ASSERT_EQ(0, NBreadLPFile(model_, file(text)));
  // Terms of one column are added up: 2 x - x gives cost 1. The bracket is halved, so 4 x^2 counts
  // as 2 x^2 and is stored as 4, and 2 x*y is stored as 1. The unnamed row is the second, hence
  // R2, and its upper half follows it at once. The bounds of v move to its semi-continuous entry,
  // and the set is ordered by weight, y before x.
  EXPECT_EQ(R"(-1 7
x C 1 -inf 8 | 0:1 1:1 2:1 3:1
y I 3 1 inf | 0:1 1:-2 2:-2
z C 0 -inf inf | 4:1
v C 0 0 inf |
w C 0 3 3 |
b B 0 0 1 |
c1 L 4
R2 G -3
R2_UP L 10
c4 L 5
q G 1
q-1 0 0 4
q-1 0 1 1
q4 0 0 2
s3 2 9
set2 0 1 0
)",
            described(data()));
}

TEST_F(ModelFiles, BoundsOfBinaryColumnsHoldToo) {
  // The bounds in force are those given, cut to 0 and 1, whichever section comes first: -3 to 5
  // becomes 0 to 1. A later Generals section does not turn the column back into a plain integer.
  const struct {
    const char* sections;
    double lower, upper;
  } cases[] = {
      {"Binaries\n x\n", 0, 1},
      {"Bounds\n x = 0\nBinaries\n x\n", 0, 0},
      {"Bounds\n x >= 1\nBinaries\n x\n", 1, 1},
      {"Bounds\n x free\nBinaries\n x\n", 0, 1},
      {"Bounds\n -3 <= x <= 5\nBinaries\n x\n", 0, 1},
      {"Binaries\n x\nBounds\n x <= 0\n", 0, 0},
      {"Binaries\n x\nGenerals\n x\nBounds\n x <= 5\n", 0, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.sections);
    ASSERT_EQ(0,
              NBreadLPFile(model_, file(std::string("Maximize\n x\nSubject To\n") + c.sections + "End\n")));
    EXPECT_EQ('B', data().columnType[0]);
    EXPECT_EQ(c.lower, data().lower[0]);
    EXPECT_EQ(c.upper, data().upper[0]);
  }
}

// The coefficient of X*Y in a file's objective, or in its row R.
TEST_F(ModelFiles, QuadraticSectionsListATriangleOrAll) {
  const std::string above = " X Y 3\n", below = " Y X 3\n";
  // QUADOBJ lists one triangle, either one, and entries for the same pair add up: 3 + 3 = 6.
  // QMATRIX and QSECTION list the whole matrix with a factor of one half, so both entries together
  // give 3, as does a lone one. QCMATRIX has no such factor and gives 6.
  const struct {
    const char* section;
    std::string entries;
    double coefficient;
  } cases[] = {
      {"QUADOBJ", above, 3},
      {"QUADOBJ", below, 3},
      {"QUADOBJ", above + below, 6},
      {"QMATRIX", above, 3},
      {"QMATRIX", above + below, 3},
      {"QSECTION C", above + below, 3},
      {"QCMATRIX R", above + below, 6},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.section + ("\n" + c.entries));
    const std::string text = "NAME\nROWS\n N C\n L R\nCOLUMNS\n X C 1\n Y C 1\nRHS\n R 9\n";
    ASSERT_EQ(0, NBreadMPSFile(model_, file(text + c.section + "\n" + c.entries + "ENDATA\n"), 0));
    // Entries for X*Y and Y*X have to end up as one.
    ASSERT_EQ(1u, data().quadratic.size());
    EXPECT_EQ(c.coefficient, data().quadratic[0].coefficient);
  }
}

TEST_F(ModelFiles, MistakesNameTheirLine) {
  struct Case {
    const char* what;
    int (*read)(NBmodel*, const char*);
    std::string text;
    int line;
  };
  // Captures nothing, so it converts to the plain function pointer in Case.
  auto mps = [](NBmodel* m, const char* f) { return NBreadMPSFile(m, f, 1); };
  const std::string whole = MPS, rows = "NAME\nROWS\n N  C\n L  R\nCOLUMNS\n", lp = "Min\n x\nSubject To\n";
  const std::string mpi = "KARST MPI 1\nCOLUMNS\nC 0 1 X\nNUMBERS\n1\nOBJECTIVE\n1063 0\nROWS\nL R\n";
  const Case cases[] = {
      {"cut off", mps, whole.substr(0, whole.find("BOUNDS")), 24},
      {"unknown row", mps, rows + "    X  S  1\nENDATA\n", 6},
      {"no number", mps, rows + "    X  R  one\nENDATA\n", 6},
      {"row twice in a column", mps, rows + "    X  R  1\n    X  R  1\nENDATA\n", 7},
      {"column in two places", mps, rows + "    X  R  1\n    Y  R  1\n    X  C  1\nENDATA\n", 8},
      {"unknown kind of cone", mps, rows + "    X  R  1\nCSECTION K 0 EXP\n    X\nENDATA\n", 7},
      {"cone of too few", mps, rows + "    X  R  1\nCSECTION K 0 RQUAD\n    X\nENDATA\n", 7},
      {"unknown section", mps, "NAME\nROWZ\nENDATA\n", 2},
      {"empty file", mps, "", 0},
      {"LP without end", NBreadLPFile, lp + " x >= 1\n", 4},
      {"LP without relation", NBreadLPFile, lp + " c: x 1\nEnd\n", 4},
      {"LP bracket left open", NBreadLPFile, lp + " c: [ x ^ 2 >= 1\nEnd\n", 4},
      {"MPI column outside", NBreadMPIFile, mpi + "1063 0\nSETS\n1 0 2000000000\nEND\n", 12},
      {"MPI huge word", NBreadMPIFile, mpi + "1063 99999999999\nEND\n", 10},
      {"MPI cut off", NBreadMPIFile, mpi, 9},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    EXPECT_EQ(NB_ERR_FILE_FORMAT, c.read(model_, file(c.text)));
    std::string text;
    EXPECT_EQ(c.line, errorLine(&text));
    std::istringstream lines(c.text);
    std::string expected;
    for (int k = 0; k < c.line; ++k) std::getline(lines, expected);
    EXPECT_EQ(expected, text);
  }
  // The path leads below a regular file, so it can't be opened.
  EXPECT_EQ(NB_ERR_OPEN_FILE, NBreadMPSFile(model_, (path_ + "/none").c_str(), 0));
}

TEST_F(ModelFiles, ConesAreKept) {
  const char* const mps =
      "NAME\nROWS\n N C\nCOLUMNS\n T C 1\n P C 1\n Q C 1\n A C 0\nRHS\nBOUNDS\n FR BND T\n FR BND A\n"
      "CSECTION ROUND 0 QUAD\n T\n A\nCSECTION TURNED 0 RQUAD\n P\n Q\n A\nENDATA\n";
  ASSERT_EQ(0, NBreadMPSFile(model_, file(mps), 0));
  // Run after the first read and after each round trip. A failed ASSERT leaves only this lambda,
  // not the test.
  const auto expectCones = [&] {
    int count = 0;
    ASSERT_EQ(0, NBgetInfo(model_, NB_INFO_CONES, &count));
    ASSERT_EQ(2, count);
    const struct {
      const char* name;
      char type;
      std::vector<int> columns;
    } wanted[] = {{"ROUND", 'Q', {0, 3}}, {"TURNED", 'R', {1, 2, 3}}};
    for (int cone = 0; cone < 2; ++cone) {
      char name[256], type;
      int members;
      ASSERT_EQ(0, NBgetConeNamei(model_, cone, name));
      // The first call asks for the number of members alone, so that the vector has its size
      // before the second one fills it.
      ASSERT_EQ(0, NBgetConeDatai(model_, cone, &type, &members, nullptr));
      std::vector<int> columns(members);
      ASSERT_EQ(0, NBgetConeDatai(model_, cone, nullptr, nullptr, columns.data()));
      EXPECT_STREQ(wanted[cone].name, name);
      EXPECT_EQ(wanted[cone].type, type);
      EXPECT_EQ(wanted[cone].columns, columns);
    }
    EXPECT_EQ(0, data().lower[0]);  // a quadratic row in place of the cone needs it
  };
  expectCones();
  ASSERT_EQ(0, NBwriteMPSFile(model_, path_.c_str(), 0));
  ASSERT_EQ(0, NBreadMPSFile(model_, path_.c_str(), 0)) << written();
  expectCones();
  ASSERT_EQ(0, NBwriteMPIFile(model_, path_.c_str()));
  ASSERT_EQ(0, NBreadMPIFile(model_, path_.c_str())) << written();
  expectCones();
  EXPECT_EQ(NB_ERR_NO_LP_WRITER, NBwriteNIMBAFile(model_, path_.c_str()));
}

TEST_F(ModelFiles, LongNamesAndManyEqualOnes) {
  std::string name(10000, 'N');
  ASSERT_EQ(0, NBreadMPSFile(model_,
                             file("NAME\nROWS\n N  C\n L  " + name + "\nCOLUMNS\n    X  " + name + "  1\n" +
                                  "RHS\nENDATA\n"),
                             0));
  EXPECT_EQ(name, data().names.rows[0]);
  // The name now stands as a line of its own where a section is expected. The reported text is cut
  // to 255 characters, which with the closing zero fill the 256 of the buffer in errorLine.
  EXPECT_EQ(NB_ERR_FILE_FORMAT, NBreadMPSFile(model_, file(name + "\n"), 1));
  std::string text;
  EXPECT_EQ(1, errorLine(&text));
  EXPECT_EQ(std::string(255, 'N'), text);
}

TEST_F(ModelFiles, MpiKeepsCodeNamesAndSets) {
  // Linear data become code, and the code is analysed back into the same data.
  ASSERT_EQ(0, NBreadMPSFile(model_, file(MPS), 1));
  ASSERT_EQ(0, NBwriteMPIFile(model_, path_.c_str()));
  std::string first = written();
  ASSERT_EQ(0, NBreadMPIFile(model_, path_.c_str()));
  EXPECT_EQ(DESCRIBED, described(data()));
  EXPECT_EQ("SMALL ONE", data().names.title);
  ASSERT_EQ(0, NBwriteMPIFile(model_, path_.c_str()));
  // Stricter than described(): the text written from the model that was read back has to match the
  // first one in every character.
  EXPECT_EQ(first, written());
}

}  // namespace
