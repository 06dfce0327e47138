#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "links/nimba/nimba.h"
#include "links/nimba/stochastic_data.h"

namespace karst::nimba {

// Column-wise sparse matrix of the linear terms.
struct SparseMatrix {
  std::vector<int> start{0};  // columns + 1 entries
  std::vector<int> row;
  std::vector<double> value;
};

struct LinearTerm {
  int column;
  double coefficient;
};

// One quadratic term of a row (-1 = objective). The diagonal is stored doubled: 2 x^2 has the coefficient 4.
// column1 <= column2, and a row names each pair once.
struct QuadraticTerm {
  int row;
  int column1;
  int column2;
  double coefficient;
};

// Where a row's postfix code stands in the word list.
struct CodeSpan {
  int start = 0;
  int length = 0;
};

// The model as it came in postfix form; may be empty when all rows are linear.
struct Instructions {
  std::vector<int> words;
  std::vector<double> numbers;
  CodeSpan objective;
  std::vector<CodeSpan> rows;

  std::span<const int> at(const CodeSpan& place) const {
    return {words.data() + place.start, static_cast<size_t>(place.length)};
  }
};

struct SpecialSet {
  char type;  // 1 to 3 = special ordered set, 4 = cardinality
  int cardinality;
  std::vector<int> columns;
};

// The column is 0 or lies between these bounds, which stay apart from its ordinary ones.
struct SemiContinuous {
  int column;
  double lower;
  double upper;
};

struct AllDifferent {
  int lower;
  int upper;
  std::vector<int> columns;
};

// The elements of a symmetric matrix that has no negative eigenvalue, on or below its diagonal; what isn't
// named is 0. `row` is the empty row that stands for the matrix.
struct SemidefiniteMatrix {
  struct Element {
    int column;
    int i, j;  // i >= j
  };
  int row;
  int order;
  std::vector<Element> elements;
};

// Q: the first column is at least the length of the vector of the others. R: the first two, neither negative,
// have a product of at least half the square of that length.
struct Cone {
  char type;
  std::string name;
  std::vector<int> columns;
};

struct Names {
  std::string title, objective, rhs, range, bound;
  std::vector<std::string> rows, columns;  // empty: generic names
};

struct BlockStructure {
  int blocks = 0;  // 0 = none loaded
  int type = 0;
  std::vector<int> rows, columns;
};

// Everything that describes the problem. Row types are L, E, G, column types C, I, B; right-hand sides
// already contain the constants of their rows.
struct ModelData {
  int rows = 0;
  int columns = 0;
  int sense = 1;  // 1 minimise, -1 maximise
  double constant = 0;
  std::vector<double> cost, lower, upper, rhs;
  std::vector<char> columnType, rowType;
  SparseMatrix matrix;
  std::vector<QuadraticTerm> quadratic;  // by row, the objective first
  Instructions code;
  Names names;
  std::vector<int> property;  // per row, empty = none
  std::vector<SpecialSet> sets;
  std::vector<SemiContinuous> semiContinuous;
  std::vector<AllDifferent> allDifferent;
  std::vector<SemidefiniteMatrix> matrices;
  std::vector<Cone> cones;
  std::vector<int> priorities;  // per column, empty = none
  std::vector<double> start;    // per column, NaN = no start value; empty = none
  BlockStructure blocks;
  StochasticData stochastic;

  // Long ones, so model_data.cpp has them compiled once for all.
  ModelData();
  ModelData(const ModelData&);
  ModelData(ModelData&&) noexcept;
  ModelData& operator=(const ModelData&);
  ModelData& operator=(ModelData&&) noexcept;
  ~ModelData();
};

class ExternalLibrary;      // see external_solver.cpp
struct RowWiseBuild;        // see load.cpp
struct Nonlinear;           // rows that are neither linear nor quadratic, see nonlinear.h
struct StochasticSolution;  // see stochastic_solution.h
class KBestSolutions;       // see k_best.h

struct SolutionFigures {
  bool solved = false;   // a solver ran, whatever it found
  bool integer = false;  // it was the integer solver
  int status = NB_STATUS_UNKNOWN;
  double objective = 0;
  double objectiveError = 0;  // by how much rounding may have changed it, where the objective is nonlinear
  double bound = 0;
  double infeasibility = 0;
  double relativeInfeasibility = 0;  // the largest violation, relative to the size of its row or bound
  double integerInfeasibility = 0;
  int simplexIterations = 0;
  int barrierIterations = 0;
  int nonlinearIterations = 0;
  int nodes = 0;
  int method = 0;
  int bestStart = -1;
  int errorRow = -2;  // row of the last arithmetic error, -2 = none
  // The size of what replaced piecewise linear terms during the solve.
  int addedRows = 0, addedColumns = 0, addedIntegers = 0;
};

struct Solution : SolutionFigures {
  std::vector<double> primal{}, dual{}, slack{}, reducedCost{};
};

// What callbacks can ask for while a load or solve runs.
struct Progress {
  double objective = 0, infeasibility = 0, best = 0, bound = 0;
  int iterations = 0, status = NB_STATUS_UNKNOWN, steps = 0, active = 0;
  double loaded = 0;  // percent
};

struct FileError {
  int line = 0;
  std::string text;
};

// Members of an irreducible set: the sufficient ones come first.
struct IrreducibleSet {
  int sufficientRows = 0;
  int sufficientColumns = 0;
  std::vector<int> rows, columns, boundTypes;
};

// Set values by parameter id; what isn't set has the default of parameters.h.
using ParameterValues = std::map<int, double>;

// 1e30 and beyond is infinite, whichever infinity the caller uses.
inline bool isInfinite(double bound) {
  return !(bound < NB_INFINITY && bound > -NB_INFINITY);
}

// By how much a row is violated whose value is so far above its right-hand side; negative where it has slack.
inline double violationOf(char rowType, double above) {
  return rowType == 'L' ? above : rowType == 'G' ? -above : std::abs(above);
}

template <class T>
void sortUnique(std::vector<T>& values) {
  std::sort(values.begin(), values.end());
  values.erase(std::unique(values.begin(), values.end()), values.end());
}

}  // namespace karst::nimba

struct NBenv {
  karst::nimba::ParameterValues parameters;
  double workAllowed = NB_INFINITY;  // for one solve, as RunWatch counts it
  std::mutex modelsGuard;            // several threads may copy models at once
  std::vector<std::unique_ptr<NBmodel>> models;
  std::map<int, std::shared_ptr<const karst::nimba::ExternalLibrary>> externalSolvers;  // by their numbers
  NBenvLog log = nullptr;
  void* logData = nullptr;
};

struct NBmodel {
  NBenv* env = nullptr;
  karst::nimba::ModelData data;
  std::shared_ptr<const karst::nimba::Nonlinear> nonlinear;  // null when all rows are linear or quadratic
  std::shared_ptr<karst::nimba::RowWiseBuild> rowWiseBuild;  // while rows are being added
  mutable int convexity = -1;  // whether all quadratic terms are convex; -1: not known yet
  karst::nimba::ParameterValues parameters;
  double workAllowed = NB_INFINITY;  // for one solve, as RunWatch counts it
  karst::nimba::Solution solution{{.status = NB_STATUS_UNLOADED}};
  karst::nimba::Progress progress;
  std::vector<unsigned char> basis;  // of the last linear solve: the state of each column, then of each row
  std::vector<std::vector<double>> excluded;            // the integer solutions that were given out
  std::shared_ptr<karst::nimba::KBestSolutions> order;  // the tree from which the next ones come, if any
  karst::nimba::SparseMatrix rowWise;  // the matrix by rows, made when a caller asks for a row
  karst::nimba::FileError fileError;
  karst::nimba::IrreducibleSet infeasibleSet, unboundedSet;
  std::shared_ptr<karst::nimba::StochasticSolution> scenarios;  // null unless NBsolveSP has run

  NBcallback callback = nullptr;
  void* callbackData = nullptr;
  NBmipCallback mipCallback = nullptr;
  void* mipCallbackData = nullptr;
  // In a reformulated problem: gives a point the values of the model that the host knows.
  std::function<void(std::vector<double>& values)> toHost;
  NBmipCallback globalCallback = nullptr;
  void* globalCallbackData = nullptr;
  NBusercalc usercalc = nullptr;
  void* usercalcData = nullptr;
  NBmodelLog log = nullptr;
  void* logData = nullptr;
};

namespace karst::nimba {

inline bool isNonlinear(const NBmodel& model) {
  return model.nonlinear || !model.data.quadratic.empty();
}

// Call after a reader or builder has put a new problem into model.data: drops what belongs to the old one
// (solution, sets found) and checks sizes and indices. For a model in postfix form fill code, types and
// bounds only and set `fromCode`: the rows are analysed into matrix, quadratic terms and nonlinear rows.
int finishLoad(NBmodel& model, bool fromCode);

// What solvers take for granted: sizes that fit, and lists that are sorted as their comments say. For
// assertions.
bool isWellFormed(const NBmodel& model);

// Makes the environment the owner; the handle is for the caller, who may delete it.
NBmodel* adopt(NBenv& env, std::unique_ptr<NBmodel> model);

// Column and row names, generic ones (C0000001, R0000001) where none were loaded.
std::string columnName(const ModelData& data, int column);
std::string rowName(const ModelData& data, int row);

// The kind of problem, as item NB_INFO_MODEL_CLASS tells it.
int modelClass(const NBmodel& model);

// Whether the problem has integer columns, sets or semicontinuous columns.
bool isDiscrete(const ModelData& data);

// Whether the problem has second-order cones: as such, or as quadratic rows that describe some.
bool hasCones(const NBmodel& model);

// Whether it has those, or semidefinite matrices.
bool isConic(const NBmodel& model);

// Whether a local optimum of the continuous problem is the global one, as far as that can be proved.
bool isConvex(const NBmodel& model);

// Whether objective and rows are convex in their quadratic terms, so that a local optimum is the global one.
bool quadraticIsConvex(const ModelData& data);

// Columns with nonlinear or quadratic terms, rising.
std::vector<int> nonlinearColumns(const NBmodel& model);

// Hands a text with its own line ends to the model's log function, or else to the environment's.
void writeLog(NBmodel& model, const std::string& text);

// Calls the progress callback; true when it asks to stop.
bool callbackStops(NBmodel& model, int location);

}  // namespace karst::nimba
