// The solver library's C interface. A row's code holds the words of rows/row_code.h and
// numerics/functions.def. Parameters: parameters.def. Rows are of type L, E or G, columns C, B (binary) or I
// (integer). Scalars go by value, arrays by address. Rows and columns count from 0, the objective is row -1.
// Texts end in a zero byte. A null array or output means "not wanted". Functions return 0 when done, else one
// of the codes below; the constructors return the new handle and report their code through `error`.
#ifndef KARST_LINKS_NIMBA_NIMBA_H
#define KARST_LINKS_NIMBA_NIMBA_H

#ifdef __cplusplus
extern "C" {
#endif

#if defined(__GNUC__)
#define NB_API __attribute__((visibility("default")))
#else
#define NB_API
#endif

typedef struct NBenv NBenv;
typedef struct NBmodel NBmodel;
typedef struct NBsample NBsample;

// Bounds of this size and beyond are infinite; ranges without limit come back as it.
#define NB_INFINITY 1e30

// Results of functions; results.def says what they mean.
enum {
#define RESULT(name, code, text) name = code,
#include "links/nimba/results.def"
#undef RESULT
};

// State of a model's solution.
enum {
  NB_STATUS_OPTIMAL = 1,
  NB_STATUS_BASIC_OPTIMAL = 2,
  NB_STATUS_INFEASIBLE = 3,
  NB_STATUS_UNBOUNDED = 4,
  NB_STATUS_FEASIBLE = 5,
  NB_STATUS_INFEASIBLE_OR_UNBOUNDED = 6,
  NB_STATUS_NEAR_OPTIMAL = 7,
  NB_STATUS_LOCAL_OPTIMAL = 8,
  NB_STATUS_LOCAL_INFEASIBLE = 9,
  NB_STATUS_CUTOFF = 10,
  NB_STATUS_NUMERIC_ERROR = 11,
  NB_STATUS_UNKNOWN = 12,
  NB_STATUS_UNLOADED = 13,
  NB_STATUS_LOADED = 14
};

// Methods of NBoptimize.
enum { NB_METHOD_FREE = 0, NB_METHOD_PRIMAL = 1, NB_METHOD_DUAL = 2, NB_METHOD_BARRIER = 3 };

// Items of NBgetInfo, NBgetCallbackInfo and NBgetQuickbackInfo: d = double output, else int.
enum {
  NB_INFO_ROWS = 11010,
  NB_INFO_COLUMNS = 11011,
  NB_INFO_NONZEROS = 11012,
  NB_INFO_GENERAL_INTEGERS = 11013,
  NB_INFO_BINARIES = 11014,
  NB_INFO_QUADRATIC_TERMS = 11016,
  NB_INFO_CONES = 11033,
  NB_INFO_CODE_WORDS = 11057,
  NB_INFO_NUMBERS = 11058,
  NB_INFO_LOADED = 11061,
  NB_INFO_OBJECTIVE = 11201,      // d
  NB_INFO_INFEASIBILITY = 11203,  // d
  NB_INFO_STATUS = 11205,
  NB_INFO_BARRIER_ITERATIONS = 11209,
  NB_INFO_SIMPLEX_ITERATIONS = 11210,
  NB_INFO_FINISHING_METHOD = 11224,
  NB_INFO_ADDED_ROWS = 11230,  // these for what replaced terms such as @ABS during the last solve
  NB_INFO_ADDED_COLUMNS = 11231,
  NB_INFO_ADDED_INTEGERS = 11232,
  NB_INFO_BEST_START = 11238,
  NB_INFO_MIP_STATUS = 11300,
  NB_INFO_MIP_OBJECTIVE = 11301,          // d
  NB_INFO_MIP_BOUND = 11302,              // d
  NB_INFO_MIP_ROW_INFEASIBILITY = 11353,  // d
  NB_INFO_MIP_INT_INFEASIBILITY = 11354,  // d
  NB_INFO_GLOBAL_OBJECTIVE = 11600,       // d
  NB_INFO_GLOBAL_BOUND = 11604,           // d
  NB_INFO_GLOBAL_STATUS = 11605,
  NB_INFO_NOW_OBJECTIVE = 11700,      // d, these during a solve
  NB_INFO_NOW_INFEASIBILITY = 11701,  // d
  NB_INFO_NOW_BEST = 11702,           // d
  NB_INFO_NOW_ITERATIONS = 11703,
  NB_INFO_NOW_BOUND = 11704,  // d
  NB_INFO_NOW_STATUS = 11705,
  NB_INFO_NOW_STEPS = 11707,
  NB_INFO_NOW_ACTIVE = 11708,
  NB_INFO_LOAD_PROGRESS = 11800,  // d, these during a load
  NB_INFO_LOAD_NONZEROS = 11801,
  NB_INFO_LOAD_NONLINEAR = 11802,
  NB_INFO_LOAD_NONLINEAR_COLUMNS = 11804,
  NB_INFO_DEBUG_ACTIVE = 11857,
  NB_INFO_DEBUG_STEPS = 11858,
  NB_INFO_MODEL_CLASS = 12956,
  NB_INFO_CHANCE_SETS = 13299
};

// Items of NBgetStocInfo: d = double output, else int. Those from NB_STOC_COLUMNS on are the sizes of the
// deterministic equivalent, after a solve.
enum {
  NB_STOC_EXPECTED = 13201,             // d, the expected objective
  NB_STOC_PERFECT_INFORMATION = 13202,  // d, what knowing everything beforehand would be worth
  NB_STOC_INFEASIBILITY = 13203,        // d
  NB_STOC_STATUS = 13218,
  NB_STOC_SCENARIOS = 13221,              // d, known as soon as the model is loaded
  NB_STOC_INFEASIBLE_SCENARIO = 13286,    // from 0 on, -1 = every scenario has a solution of its own
  NB_STOC_MODELLING_UNCERTAINTY = 13287,  // d, how much worse a plan for the mean outcome is
  NB_STOC_WAIT_AND_SEE = 13288,           // d, expected objective when everything is known beforehand
  NB_STOC_MEAN_PLAN = 13289,              // d, expected objective of the plan for the mean outcome
  NB_STOC_COLUMNS = 13236,
  NB_STOC_NONLINEAR_COLUMNS = 13234,
  NB_STOC_GENERAL_INTEGERS = 13260,
  NB_STOC_BINARIES = 13261,
  NB_STOC_ROWS = 13292,
  NB_STOC_OBJECTIVES = 13256,  // 1
  NB_STOC_NONLINEAR_ROWS = 13293,
  NB_STOC_NONLINEAR_OBJECTIVES = 13252,
  NB_STOC_NONZEROS = 13259,  // of the rows
  NB_STOC_OBJECTIVE_NONZEROS = 13329,
  NB_STOC_ROW_NONLINEARS = 13263,  // nonlinear nonzeros
  NB_STOC_OBJECTIVE_NONLINEARS = 13264,
  NB_STOC_QUADRATIC_TERMS = 13265
};

// Items of NBgetStocCCPInfo: NB_INFO_INFEASIBILITY, by how much the set's rows violate their limits, and
// this.
enum { NB_CHANCE_BROKEN = 13311 };

// Locations at which the progress callback is called.
enum {
  NB_AT_SOLVE = 1,
  NB_AT_LOAD_START = 7,
  NB_AT_LOAD = 8,
  NB_AT_LOAD_END = 9,
  NB_AT_BETTER_START = 13,
  NB_AT_EQUIVALENT_START = 17,  // a stochastic model's deterministic equivalent is written
  NB_AT_EQUIVALENT = 18,
  NB_AT_EQUIVALENT_END = 19,
  NB_AT_WAIT_AND_SEE_START = 22,
  NB_AT_WAIT_AND_SEE_END = 23,
  NB_AT_MEAN_PLAN_START = 24,
  NB_AT_MEAN_PLAN_END = 25
};

// Properties of a row.
enum { NB_PROPERTY_NONE = -100, NB_PROPERTY_CONVEX = 3, NB_PROPERTY_CONCAVE = 4 };

enum { NB_CORRELATION_PEARSON = 0, NB_CORRELATION_KENDALL = 1, NB_CORRELATION_SPEARMAN = 2 };

// A result other than 0 stops the running load or solve.
typedef int (*NBcallback)(NBmodel* model, int location, void* data);
// Called for each integer solution as soon as it is known in the model's own columns (at the end of the
// search when presolve is on); a result below 0 stops the search.
typedef int (*NBmipCallback)(NBmodel* model, void* data, double objective, double* values);
// Computes the user function of n arguments; a result other than 0 is an error.
typedef int (*NBusercalc)(NBmodel* model, int n, double* values, void* data, double* result);
typedef int (*NBmodelLog)(NBmodel* model, char* text, void* data);
typedef int (*NBenvLog)(NBenv* env, char* text, void* data);

// ---- Environment, model, version, texts

// Only `error` is used; the rest is accepted for callers that pass a licence.
NB_API NBenv* NBcreateEnvProdCode(int* error, const char* licence, const int* options, void* reserved);
NB_API NBenv* NBcreateEnv(int* error, const char* licence);
// Deletes the environment with its models, and clears the handle.
NB_API int NBdeleteEnv(NBenv** env);
NB_API NBmodel* NBcreateModel(NBenv* env, int* error);
NB_API int NBdeleteModel(NBmodel** model);
// The copy carries data, parameters, start points and callbacks over.
NB_API NBmodel* NBcopyModel(NBmodel* model, int* error);
NB_API int NBgetDualModel(NBmodel* model, NBmodel* dual);
// The deterministic equivalent as a model of its own. NBgetDeteqModelPtr gives the one that NBsolveSP has
// solved, which stays the stochastic model's; there is none after a decomposition. type: 1 or 2, both alike.
NB_API NBmodel* NBgetDeteqModel(NBmodel* model, int type, int* error);
NB_API NBmodel* NBgetDeteqModelPtr(NBmodel* model, int type, int* error);
NB_API NBmodel* NBgetScenarioModel(NBmodel* model, int scenario, int* error);
// version: at most 100 characters, build: at most 256, zero byte included.
NB_API int NBgetVersionInfo(char* version, char* build);
// text: at most 512 characters, zero byte included.
NB_API int NBgetErrorMessage(NBenv* env, int code, char* text);
NB_API int NBsetXSolverLibrary(NBenv* env, int solver, const char* path);

// ---- Parameters

NB_API int NBsetEnvIntParameter(NBenv* env, int id, int value);
NB_API int NBsetEnvDouParameter(NBenv* env, int id, double value);
NB_API int NBsetModelIntParameter(NBmodel* model, int id, int value);
NB_API int NBsetModelDouParameter(NBmodel* model, int id, double value);
NB_API int NBsetModelStocIntParameter(NBmodel* model, int id, int value);
NB_API int NBsetModelStocDouParameter(NBmodel* model, int id, double value);
NB_API int NBgetModelIntParameter(NBmodel* model, int id, int* value);
NB_API int NBreadModelParameter(NBmodel* model, const char* file);
NB_API int NBwriteModelParameter(NBmodel* model, const char* file);

// ---- Callbacks and logs

NB_API int NBsetCallback(NBmodel* model, NBcallback function, void* data);
NB_API int NBsetMIPCallback(NBmodel* model, NBmipCallback function, void* data);
NB_API int NBsetGOPCallback(NBmodel* model, NBmipCallback function, void* data);
NB_API int NBsetUsercalc(NBmodel* model, NBusercalc function, void* data);
NB_API int NBsetModelLogfunc(NBmodel* model, NBmodelLog function, void* data);
NB_API int NBsetEnvLogfunc(NBenv* env, NBenvLog function, void* data);
NB_API int NBgetCallbackInfo(NBmodel* model, int location, int item, void* output);
NB_API int NBgetQuickbackInfo(NBmodel* model, int location, int item, void* output);
NB_API int NBgetMIPCallbackInfo(NBmodel* model, int item, void* output);
NB_API int NBgetNodePrimalSolution(NBmodel* model, int location, int node, double* values);

// ---- Loading

// Loads a model given as postfix code. Starts count in words from 0; a constraint is the code of lhs - rhs.
NB_API int NBloadNLPCode(NBmodel* model, int rows, int objectives, int columns, int numberCount,
                         const int* sense, const char* rowTypes, const char* columnTypes, const int* code,
                         int codeLength, const int* columnList, const double* numbers,
                         const double* startPoint, const int* objectiveStart, const int* objectiveLength,
                         const int* rowStarts, const int* rowLengths, const double* lower,
                         const double* upper);
// Row-wise build of a linear model: open, then numbers and rows, then NBbuildLRWModel.
NB_API int NBloadLPInstRowWise(NBmodel* model, int rows, int objectives, int columns, const char* columnTypes,
                               const int* columnList, const double* startPoint, const double* lower,
                               const double* upper);
NB_API int NBaddLRWNumbers(NBmodel* model, int count, const double* numbers, const int* reserved);
// nonzeros: the number of coefficients found in the row.
NB_API int NBaddLRWobjective(NBmodel* model, int sense, int length, const int* code, int* nonzeros);
NB_API int NBaddLRWconstraint(NBmodel* model, char type, int length, const int* code, int* nonzeros);
NB_API int NBbuildLRWModel(NBmodel* model);
NB_API int NBloadNameData(NBmodel* model, const char* title, const char* objective, const char* rhs,
                          const char* range, const char* bound, const char* const* rows,
                          const char* const* columns, const char* const* cones);
NB_API int NBsetConstraintProperty(NBmodel* model, int row, int property);
NB_API int NBloadSETSData(NBmodel* model, int sets, const char* types, const int* cardinalities,
                          const int* starts, const int* columns);
NB_API int NBloadALLDIFFData(NBmodel* model, int sets, const int* counts, const int* lower, const int* upper,
                             const int* starts, const int* columns);
NB_API int NBloadSemiContData(NBmodel* model, int count, const int* columns, const double* lower,
                              const double* upper);
NB_API int NBloadVarStartPoint(NBmodel* model, const double* values);
NB_API int NBloadMIPVarStartPoint(NBmodel* model, const double* values);
NB_API int NBloadVarStartPointPartial(NBmodel* model, int count, const int* columns, const double* values);
NB_API int NBloadMIPVarStartPointPartial(NBmodel* model, int count, const int* columns, const int* values);
NB_API int NBloadVarPriorities(NBmodel* model, const int* priorities);
// rowBlocks, columnBlocks: the block of each row and column, 0 = linking.
NB_API int NBloadBlockStructure(NBmodel* model, int blocks, const int* rowBlocks, const int* columnBlocks,
                                int type);
NB_API int NBmodifyUpperBounds(NBmodel* model, int count, const int* columns, const double* upper);
// 0 when a local optimum is known to be the global one, else NB_ERR_NOT_CONVEX.
NB_API int NBcheckConvexity(NBmodel* model);

// ---- Stochastic models
//
// Load the model with its random parameters in the rows (code 1092 and the parameter's index), then the
// number of stages, and then what is below. Stage 0 is decided before anything is known, a later stage when
// the outcomes of its random parameters are. With one stage alone, everything is decided before.

// sense 'G': the rows hold together with at least this probability, 'L': with at most. weight: 0 = a hard
// limit, else what the objective pays for violating it by 1.
NB_API int NBaddChanceConstraint(NBmodel* model, int sense, int count, const int* rows, double probability,
                                 double weight);
NB_API int NBsetNumStages(NBmodel* model, int stages);
// A stage for each column, or row; -1: NBloadStocParData finds it.
NB_API int NBloadVariableStages(NBmodel* model, const int* stages);
NB_API int NBloadConstraintStages(NBmodel* model, const int* stages);
// stages: of each random parameter, and -1 behind the last. values: what parameters without distribution are.
NB_API int NBloadStocParData(NBmodel* model, const int* stages, const double* values);
// Parameters that take their values together; each outcome lists the same ones. rows and columns are null,
// modify is 0.
NB_API int NBaddDiscreteBlocks(NBmodel* model, int stage, int outcomes, const double* probabilities,
                               const int* starts, const int* rows, const int* columns, const int* parameters,
                               const double* values, int modify);
// Of each stage, at least 1.
NB_API int NBloadSampleSizes(NBmodel* model, const int* sizes);
// distribution: a code of NBsampCreate; row and column are -1, modify is 0.
NB_API int NBaddParamDistIndep(NBmodel* model, int row, int column, int parameter, int distribution,
                               int count, const double* values, int modify);
// An impossible matrix is refused, whatever the code. kind: see NB_CORRELATION_PEARSON.
NB_API int NBloadCorrelationMatrix(NBmodel* model, int parameters, int kind, int pairs, const int* first,
                                   const int* second, const double* values);

// ---- Reading model data back

// The name lengths count each name's zero byte.
NB_API int NBgetDimensions(NBmodel* model, int* columns, int* rows, int* unused, int* nonzeros,
                           int* quadraticTerms, int* coneMembers, int* rowNonlinears,
                           int* objectiveNonlinears, int* columnNameLength, int* rowNameLength,
                           int* coneNameLength);
// columnStarts has columns + 1 entries.
NB_API int NBgetLPData(NBmodel* model, int* sense, double* constant, double* costs, double* rhs,
                       char* rowTypes, int* columnStarts, int* columnLengths, double* coefficients,
                       int* rowIndices, double* lower, double* upper);
NB_API int NBgetLPConstraintDatai(NBmodel* model, int row, char* type, double* rhs, int* nonzeros,
                                  int* columns, double* coefficients);
// nonlinear: a zero byte for a row whose terms are all linear or quadratic.
NB_API int NBgetConstraintDatai(NBmodel* model, int row, char* type, char* nonlinear, double* rhs);
// Quadratic terms; a diagonal coefficient is stored doubled (2 x^2 gives 4).
NB_API int NBgetQCData(NBmodel* model, int* rows, int* columns1, int* columns2, double* coefficients);
NB_API int NBgetQCDatai(NBmodel* model, int row, int* terms, int* columns1, int* columns2,
                        double* coefficients);
// columnStarts has columns + 1 entries; coefficients are slopes at the solution, else at the start point.
NB_API int NBgetNLPData(NBmodel* model, int* columnStarts, int* columnLengths, double* coefficients,
                        int* rowIndices, int* objectiveCount, int* objectiveColumns,
                        double* objectiveCoefficients, char* rowFlags);
NB_API int NBgetNLPObjectiveData(NBmodel* model, int* count, int* columns, double* coefficients);
// code and numbers must hold what items 11057 and 11058 say.
NB_API int NBgetInstruct(NBmodel* model, int* objectives, int* rows, int* columns, int* code, double* numbers,
                         int* columnList, int* objectiveStart, int* objectiveLength, int* rowStarts,
                         int* rowLengths, int* codeLength, int* numberCount);
NB_API int NBgetConeDatai(NBmodel* model, int cone, char* type, int* members, int* columns);
NB_API int NBgetConeNamei(NBmodel* model, int cone, char* name);
NB_API int NBgetVarType(NBmodel* model, char* types);
// Names: at most 256 characters, zero byte included.
NB_API int NBgetVariableNamej(NBmodel* model, int column, char* name);
NB_API int NBgetConstraintNamei(NBmodel* model, int row, char* name);
// Writes the names, each with its zero byte, into rowText and columnText and points at them. The single texts
// hold at most 256 characters, zero byte included.
NB_API int NBgetNameData(NBmodel* model, char* title, char* objective, char* rhs, char* range, char* bound,
                         char** rows, char* rowText, char** columns, char* columnText);
NB_API int NBgetSETSData(NBmodel* model, int* sets, int* members, char* types, int* cardinalities,
                         int* counts, int* starts, int* columns);
NB_API int NBgetALLDIFFData(NBmodel* model, int* sets, int* counts, int* lower, int* upper, int* starts,
                            int* columns);
NB_API int NBgetSemiContData(NBmodel* model, int* count, int* columns, double* lower, double* upper);
NB_API int NBgetConstraintProperty(NBmodel* model, int row, int* property);
NB_API int NBgetBlockStructure(NBmodel* model, int* blocks, int* rowBlocks, int* columnBlocks, int* type);
NB_API int NBgetVariableStages(NBmodel* model, int* stages);
NB_API int NBgetConstraintStages(NBmodel* model, int* stages);
NB_API int NBgetStocParData(NBmodel* model, int* stages, double* values);
NB_API int NBgetCorrelationMatrix(NBmodel* model, int sample, int kind, int* pairs, int* first, int* second,
                                  double* values);
NB_API int NBgetChanceConstraint(NBmodel* model, int set, int* sense, int* rowCount, int* rows,
                                 double* probability, double* weight);
// Orders rows and columns so that the matrix comes close to a lower triangle; positions are the inverses.
NB_API int NBfindLtf(NBmodel* model, int* columnOrder, int* rowOrder, int* columnPositions,
                     int* rowPositions);
NB_API int NBdisplayBlockStructure(NBmodel* model, int* blocks, int* columnOrder, int* rowOrder,
                                   int* columnPositions, int* rowPositions);
// edges: left and right edge of each bin; low = high = 0 and bins = 0 let the function choose.
NB_API int NBgetHistogram(NBmodel* model, int n, const double* values, const double* weights, double low,
                          double high, int* bins, int* counts, double* probabilities, double* densities,
                          double* midpoints, double* leftEdges, double* rightEdges);

// ---- Solving and solutions

NB_API int NBoptimize(NBmodel* model, int method, int* status);
NB_API int NBoptimizeQP(NBmodel* model, int* status);
NB_API int NBsolveMIP(NBmodel* model, int* status);
NB_API int NBsolveMipBnp(NBmodel* model, int blocks, const char* file, int* status);
NB_API int NBsolveGOP(NBmodel* model, int* status);
NB_API int NBsolveSP(NBmodel* model, int* status);
// The best solution whose binary values differ from all those found before.
NB_API int NBgetNextBestMIPSol(NBmodel* model, int* status);
NB_API int NBsolveExternally(NBmodel* model, int solver, const char* file, int* status, void* reserved);

NB_API int NBgetSolutionStatus(NBmodel* model, int* status);
NB_API int NBgetMIPSolutionStatus(NBmodel* model, int* status);
NB_API int NBgetObjective(NBmodel* model, double* objective);
NB_API int NBgetPrimalSolution(NBmodel* model, double* values);
// Signs, for minimising and maximising alike: dual = change of the objective for one more unit of right-hand
// side, reduced cost = cost less the duals' worth of the column, slack = right-hand side less activity.
NB_API int NBgetDualSolution(NBmodel* model, double* duals);
NB_API int NBgetSlacks(NBmodel* model, double* slacks);
NB_API int NBgetReducedCosts(NBmodel* model, double* reducedCosts);
NB_API int NBgetMIPSolution(NBmodel* model, double* objective, double* values);
NB_API int NBgetMIPSlacks(NBmodel* model, double* slacks);
// The same at an optimum that is known, without a solve.
NB_API int NBgetDualsAt(NBmodel* model, const double* values, double* duals, double* reducedCosts);
// Of the continuous model whose integer columns are fixed at the solution.
NB_API int NBgetDualMIPsolution(NBmodel* model, double* values, double* duals, double* reducedCosts,
                                int* columnStates, int* rowStates);
// The last fourteen outputs are never filled.
NB_API int NBgetCurrentMIPSolutionInfo(NBmodel* model, int* status, double* objective, double* bound,
                                       double* rowInfeasibility, double* integerInfeasibility,
                                       int* simplexIterations, int* barrierIterations,
                                       int* nonlinearIterations, int* nodes, int* activeNodes, int* bestStart,
                                       void*, void*, void*, void*, void*, void*, void*, void*, void*, void*,
                                       void*, void*, void*, void*);
NB_API int NBgetSolutionInfo(NBmodel* model, int* method, int* status, double* objective, double* bound,
                             double* rowInfeasibility, double* integerInfeasibility, int* simplexIterations,
                             int* barrierIterations, int* nonlinearIterations, int* nodes, int* errorRow,
                             int* bestStart);
NB_API int NBgetInfo(NBmodel* model, int item, void* output);
NB_API int NBgetStocInfo(NBmodel* model, int item, int argument, void* output);
NB_API int NBgetStocCCPInfo(NBmodel* model, int item, int scenario, int set, void* output);
// The row at which an evaluation failed, -1 for the objective.
NB_API int NBgetErrorRowIndex(NBmodel* model, int* row);
// Allowable decrease and increase, both from 0 on; NB_INFINITY and more means without limit.
NB_API int NBgetObjectiveRanges(NBmodel* model, double* decrease, double* increase);
NB_API int NBgetConstraintRanges(NBmodel* model, double* decrease, double* increase);
// Of the linear problem that touches the nonlinear one at its solution; bounds have no ranges.
NB_API int NBgetNLPRanges(NBmodel* model, int* status, double* rowDecrease, double* rowIncrease,
                          double* costDecrease, double* costIncrease, double* boundDecrease,
                          double* boundIncrease);

NB_API int NBfindIIS(NBmodel* model, int level);
// Sufficient members first, then the rest, each part in index order. boundTypes: -1 = lower, 1 = upper.
NB_API int NBgetIIS(NBmodel* model, int* sufficientRows, int* rows, int* rowList, int* sufficientBounds,
                    int* bounds, int* columnList, int* boundTypes);
NB_API int NBfindIUS(NBmodel* model, int level);
NB_API int NBgetIUS(NBmodel* model, int* sufficientColumns, int* columns, int* columnList);

NB_API int NBgetScenarioPrimalSolution(NBmodel* model, int scenario, double* values, double* objective);
// Of `count` rows from `first` on, as NBgetSlacks; where one has no value, NBgetErrorRowIndex names it.
NB_API int NBgetScenarioSlacks(NBmodel* model, int scenario, int first, int count, double* slacks);
NB_API int NBgetScenarioDualSolution(NBmodel* model, int scenario, double* duals);
NB_API int NBgetScenarioReducedCost(NBmodel* model, int scenario, double* reducedCosts);
NB_API int NBgetStocParOutcomes(NBmodel* model, int scenario, double* values, double* probability);

// ---- Files

// format: 1 = fixed columns, 0 = free.
NB_API int NBreadMPSFile(NBmodel* model, const char* file, int format);
NB_API int NBreadLPFile(NBmodel* model, const char* file);
NB_API int NBreadMPIFile(NBmodel* model, const char* file);
// text: at most 256 characters, zero byte included.
NB_API int NBgetFileError(NBmodel* model, int* line, char* text);
NB_API int NBwriteMPSFile(NBmodel* model, const char* file, int format);
NB_API int NBwriteMPIFile(NBmodel* model, const char* file);
// A linear model, in the row-by-row syntax of ntx files.
NB_API int NBwriteNIMBAFile(NBmodel* model, const char* file);
NB_API int NBwriteSMPSFile(NBmodel* model, const char* core, const char* time, const char* stoc, int format);
NB_API int NBwriteSMPIFile(NBmodel* model, const char* core, const char* time, const char* stoc);
NB_API int NBwriteScenarioSolutionFile(NBmodel* model, int scenario, const char* file);

// ---- Samplers and functions

NB_API NBsample* NBsampCreate(NBenv* env, int distribution, int* error);
NB_API int NBsampSetDistrParam(NBsample* sample, int index, double value);
// kind: 1 density, 2 cumulative, 3 inverse.
NB_API int NBsampEvalDistr(NBsample* sample, int kind, double x, double* result);
NB_API int NBsampDelete(NBsample** sample);
// A numeric function of one or two arguments, by its code in generated rows.
NB_API int NBcomputeFunction(int code, const double* arguments, double* result);

// ---- Dates (Gregorian, days of 86,400 seconds)

NB_API int NBdateSetBaseDate(int year, int month, int day);
NB_API int NBdateDiffSecs(int year1, int month1, int day1, int hour1, int minute1, double second1, int year2,
                          int month2, int day2, int hour2, int minute2, double second2, double* seconds);
NB_API int NBdateYmdhms(double seconds, int baseYear, int baseMonth, int baseDay, int baseHour,
                        int baseMinute, double baseSecond, int* year, int* month, int* day, int* hour,
                        int* minute, double* second, int* weekday);
NB_API int NBdateToday(int* year, int* month, int* day, int* hour, int* minute, double* second, int* weekday);
NB_API int NBdateIsLeapYear(int year);
// A date is the number year * 10000 + month * 100 + day, a time the number hour * 10000 + minute * 100 +
// second.
NB_API double NBdateScalarHour(int date, double time);
NB_API double NBdateScalarSec(int date, double time);
NB_API int NBdateScalarSecInverse(double seconds, int* date, double* time);
NB_API int NBdateScalarHourInverse(double hours, int* date, double* time);
NB_API int NBdateDayOfWeek(int date);
NB_API int NBdateIsValidDate(int date);
NB_API int NBdateYear(int date);
NB_API int NBdateMonth(int date);
NB_API int NBdateDay(int date);
NB_API int NBdateIsValidTime(double time);
NB_API int NBdateHour(double time);
NB_API int NBdateMinute(double time);
NB_API double NBdateSecond(double time);
NB_API int NBdateMakeDate(int year, int month, int day);
NB_API double NBdateMakeTime(int hour, int minute, double second);
NB_API int NBdateNow(int* date, double* time);

// ---- Matrices, row by row; `error` gets the function's result too

NB_API int NBgetEigg(int n, char vectors, const double* matrix, double* real, double* imaginary,
                     double* rightReal, double* rightImaginary, double* leftReal, double* leftImaginary,
                     int* error);
NB_API int NBgetEigs(int n, char vectors, const double* matrix, double* values, double* vectorsOut,
                     int* error);
NB_API int NBgetMatrixCholFactor(int n, char triangle, const double* matrix, double* factor, int* error);
NB_API int NBgetMatrixInverse(int n, const double* matrix, double* inverse, int* error);
NB_API int NBgetMatrixQRFactor(int m, int n, const double* matrix, double* q, double* r, int* error);
NB_API int NBgetMatrixDeterminant(int n, const double* matrix, double* value, int* error);
// statistics: R squared, F, p-value, error variance. No intercept is fitted when intercept is null.
NB_API int NBregress(int n, int p, const double* y, const double* x, double* coefficients, double* intercept,
                     double* residuals, double* statistics);

#ifdef __cplusplus
}
#endif

#endif
