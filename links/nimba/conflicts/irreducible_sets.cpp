// Irreducible sets, of which no member is superfluous: infeasible ones are rows and variable bounds that
// contradict each other; unbounded ones are columns that together have a ray along which the objective
// improves without limit.
#include <cmath>
#include <functional>
#include <numeric>
#include <utility>

#include "links/nimba/conflicts/conflict_search.h"
#include "links/nimba/conflicts/linear_rows.h"
#include "links/nimba/data_output.h"
#include "links/nimba/files/dual_model.h"
#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/code_writer.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/runs/guarded_call.h"
#include "numerics/scalar_codes.h"

namespace karst::nimba {
namespace {

// The same problem with any feasible point as its optimum.
ModelData withoutObjective(ModelData data) {
  // The new objective is written as code, so a model that has none gets its code first.
  if (data.code.words.empty()) data.code = makeCode(data);
  Instructions& code = data.code;
  // The two words go in front and load the constant about to be appended to `numbers`: with 3
  // numbers so far, they read PUSHNUM 3, and numbers[3] becomes 0. The words of the old objective
  // stay where they are, but no span refers to them as the objective any longer.
  code.words.insert(code.words.begin(), {ScalarCode::PUSHNUM, static_cast<int>(code.numbers.size())});
  code.numbers.push_back(0);
  code.objective = {0, 2};
  // Each row's words have moved back by the two inserted ones.
  for (CodeSpan& row : code.rows) row.start += 2;
  return data;
}

// The members of any model, solved anew for each test: of integer, quadratic, conic and nonlinear ones. The
// flaw is a status, infeasible or unbounded.
class SolvedMembers {
 public:
  // Makes the problem without the members that are dropped.
  using Remainder = std::function<ModelData(const std::vector<bool>& isDropped)>;

  // Works on a copy of the model, so tests leave the caller's data and parameters alone. Members
  // in `isAbsent` start out dropped and stay so.
  SolvedMembers(NBmodel& model, ConflictSearch& search, int flaw, Remainder remainder,
                std::vector<bool> isAbsent)
      : search_(search),
        flaw_(flaw),
        remainder_(std::move(remainder)),
        isAbsent_(std::move(isAbsent)),
        isDropped_(isAbsent_) {
    int error;
    copy_ = NBcopyModel(&model, &error);
    if (!copy_) throw std::bad_alloc();
  }
  ~SolvedMembers() { NBdeleteModel(&copy_); }
  SolvedMembers(const SolvedMembers&) = delete;

  // Unbounded counts as Gone when the flaw sought is infeasibility, since such a model has
  // feasible points; when unboundedness is sought, the first comparison has already caught it. An
  // infeasible remainder in a search for unboundedness is Unknown, as is a test cut short.
  Flaw test() {
    const int status = solve(remainder_(isDropped_));
    return status == flaw_                                                 ? Flaw::Present
           : status == NB_STATUS_FEASIBLE || status == NB_STATUS_UNBOUNDED ? Flaw::Gone
                                                                           : Flaw::Unknown;
  }
  // A solver status names no culprits, so these are simply the members that haven't been dropped.
  // LinearRows, in contrast, can narrow them down with a proof.
  std::vector<int> culprits() const {
    std::vector<int> left;
    for (size_t member = 0; member < isDropped_.size(); ++member)
      if (!isDropped_[member]) left.push_back(static_cast<int>(member));
    return left;
  }
  void drop(int member) { isDropped_[member] = true; }
  // A member that was absent from the start stays dropped, so callers may restore any number
  // without checking it.
  void restore(int member) { isDropped_[member] = isAbsent_[member]; }
  void restoreAll() { isDropped_ = isAbsent_; }
  // Holds for later tests until it is set again. With NB_INFINITY, the next test of a discrete
  // model sets an allowance itself.
  void limitTests(double work) { copy_->workAllowed = work; }
  void keepOnly(const std::vector<int>& members) {
    isDropped_.assign(isAbsent_.size(), true);
    for (const int member : members) restore(member);
  }

  // Gives feasible, infeasible, unbounded or unknown.
  int solve(ModelData data);

 private:
  ConflictSearch& search_;
  const int flaw_;
  const Remainder remainder_;
  // Must be declared before `isDropped_`, which is initialized from it.
  const std::vector<bool> isAbsent_;
  std::vector<bool> isDropped_;
  NBmodel* copy_ = nullptr;
};

int SolvedMembers::solve(ModelData data) {
  if (search_.stopped()) return NB_STATUS_UNKNOWN;
  // Has to be read before the next line moves the data away.
  const bool fromCode = !data.code.words.empty();
  copy_->data = std::move(data);
  if (finishLoad(*copy_, fromCode) != NB_OK) return NB_STATUS_UNKNOWN;
  // The work so far is noted so that the first discrete test can set the allowance of later ones
  // by its own use: 3 used gives 2 + 10 * 3 = 32.
  const double start = search_.workUsed(), most = search_.secondsLeft();
  // What is left of the search's time limits this solve too. It is rounded up, so 0.3 seconds
  // become 1 and not 0; -1 is set when the time left doesn't fit an int.
  for (const Parameter limit : {Parameter::TimeLimit, Parameter::MipTimeLimit})
    copy_->parameters[static_cast<int>(limit)] = most < INT_MAX ? std::ceil(most) : -1;
  int status = NB_STATUS_UNKNOWN;
  const int code =
      isDiscrete(copy_->data) ? NBsolveMIP(copy_, &status) : NBoptimize(copy_, NB_METHOD_FREE, &status);
  // Lack of memory ends the whole search; after other errors, the status alone decides.
  if (code == NB_ERR_MEMORY) throw std::bad_alloc();
  // Most tests take little time but for their start: copies, presolve, a child process.
  constexpr double ofEach = 0.02, ofCoefficient = 1e-5;
  // A model with 100,000 coefficients counts 0.02 + 1 = 1.02 for a test.
  countWork(ofEach + ofCoefficient * static_cast<double>(copy_->data.matrix.value.size()));
  // Without some of its bounds, an integer model may keep the solver busy without end.
  if (isDiscrete(copy_->data) && copy_->workAllowed == NB_INFINITY)
    copy_->workAllowed = 2 + 10 * (search_.workUsed() - start);
  // Only feasibility matters here, so a local optimum serves as well as a global one: either shows
  // a feasible point.
  switch (status) {
    case NB_STATUS_OPTIMAL:
    case NB_STATUS_BASIC_OPTIMAL:
    case NB_STATUS_LOCAL_OPTIMAL:
    case NB_STATUS_FEASIBLE:
      return NB_STATUS_FEASIBLE;
    case NB_STATUS_INFEASIBLE:
    case NB_STATUS_LOCAL_INFEASIBLE:
      return NB_STATUS_INFEASIBLE;
    // A solve that ended at a limit lands here as unknown, so it is never taken as evidence for or
    // against the flaw.
    default:
      return status == NB_STATUS_UNBOUNDED ? NB_STATUS_UNBOUNDED : NB_STATUS_UNKNOWN;
  }
}

// ---- Infeasible sets

// The rows and bounds of any model.
SolvedMembers rowsAndBounds(NBmodel& model, ConflictSearch& search) {
  // With a constant objective, an unbounded one can't hide the answer, and any feasible point ends
  // the solve.
  ModelData data = withoutObjective(model.data);
  // With 3 rows and 2 columns there are 7 members: rows 0 to 2, then bounds 3 and 4 of column 0,
  // and 5 and 6 of column 1.
  const MemberNumbers number{data.rows};
  std::vector<bool> isAbsent(data.rows + 2 * static_cast<size_t>(data.columns));
  for (int j = 0; j < data.columns; ++j) {
    // A binary column becomes an integer one with explicit bounds 0 and 1. So each of these bounds
    // is a member that can be dropped and reported by itself.
    if (data.columnType[j] == 'B') {
      data.columnType[j] = 'I';
      data.lower[j] = std::max(data.lower[j], 0.0), data.upper[j] = std::min(data.upper[j], 1.0);
    }
    // An infinite bound restricts nothing and so is no member.
    isAbsent[number.lower(j)] = isInfinite(data.lower[j]);
    isAbsent[number.upper(j)] = isInfinite(data.upper[j]);
  }
  data.names = {}, data.property = {}, data.blocks = {};
  // The lambda owns the data and never changes it; each call cuts down a fresh copy. Cones and
  // integrality are no members and hold in every test.
  const auto remainder = [data = std::move(data), number](const std::vector<bool>& isDropped) {
    ModelData part = data;
    part.code.rows.clear();
    part.rowType.clear();
    for (int i = 0; i < data.rows; ++i) {
      if (isDropped[i]) continue;
      // Only the span is left out for a dropped row. The words remain in place, so the spans of
      // the other rows stay valid.
      part.code.rows.push_back(data.code.rows[i]);
      part.rowType.push_back(data.rowType[i]);
    }
    // The remaining rows are renumbered, which does no harm as only the status of the solve is
    // used.
    part.rows = static_cast<int>(part.rowType.size());
    for (int j = 0; j < data.columns; ++j) {
      if (isDropped[number.lower(j)]) part.lower[j] = -NB_INFINITY;
      if (isDropped[number.upper(j)]) part.upper[j] = NB_INFINITY;
    }
    return part;
  };
  // Built directly in the caller's variable, as the class can't be copied.
  return {model, search, NB_STATUS_INFEASIBLE, remainder, std::move(isAbsent)};
}

// Expects the sufficient members at the front of `core`. With 3 rows, core {4, 0, 3} and 2
// sufficient members, row 0 is listed with one sufficient row, and column 0 twice, as upper (1)
// and then lower (-1) bound, with one sufficient bound. Order is kept, so the sufficient ones lead
// each list.
IrreducibleSet describe(const std::vector<int>& core, int sufficient, const ModelData& data) {
  const MemberNumbers number{data.rows};
  IrreducibleSet set;
  for (size_t k = 0; k < core.size(); ++k) {
    const bool isSufficient = static_cast<int>(k) < sufficient;
    if (number.isRow(core[k])) {
      set.rows.push_back(core[k]);
      set.sufficientRows += isSufficient;
    } else {
      set.columns.push_back(number.column(core[k]));
      set.boundTypes.push_back(number.isUpper(core[k]) ? 1 : -1);
      set.sufficientColumns += isSufficient;
    }
  }
  return set;
}

std::vector<int> linearRows(const NBmodel& model) {
  std::vector<bool> linear = linearRows(model, model.data);
  // A row with a semidefinite matrix term isn't linear, even if the rest of it is.
  for (const SemidefiniteMatrix& matrix : model.data.matrices) linear[matrix.row] = false;
  std::vector<int> rows;
  for (int i = 0; i < model.data.rows; ++i)
    if (linear[i]) rows.push_back(i);
  return rows;
}

// Bounds of one column that leave it no value.
std::vector<int> impossibleBounds(const ModelData& data) {
  const MemberNumbers number{data.rows};
  for (int j = 0; j < data.columns; ++j) {
    // An infinite bound on the wrong side is a contradiction alone, so it is looked for before the
    // pair. This check comes ahead of LinearRows, which leaves out columns without entries in its
    // rows and would miss their bounds. Bounds 5 and 3 give both members.
    if (data.lower[j] >= NB_INFINITY) return {number.lower(j)};
    if (data.upper[j] <= -NB_INFINITY) return {number.upper(j)};
    if (data.lower[j] > data.upper[j]) return {number.lower(j), number.upper(j)};
  }
  return {};
}

// The same problem with a last row that gives a free column the value of the objective: it can only be
// satisfied where there is one.
NBmodel withObjectiveAsRow(const NBmodel& given) {
  NBmodel model(given);
  ModelData& data = model.data;
  CodeWriter writer(data.code);
  writer.copy(data.code.objective);
  // The new column takes the old column count as its number: with 4 columns it is number 4. The
  // row is the objective minus this column.
  writer.push({ScalarCode::PUSHVAR, data.columns++, ScalarCode::MINUS});
  data.code.rows.push_back(writer.cut());
  data.rowType.push_back('E');
  ++data.rows;
  // The objective itself has moved into the row, so a constant takes its place.
  writer.pushNumber(0);
  data.code.objective = writer.cut();
  data.columnType.push_back('C');
  data.lower.push_back(-NB_INFINITY);
  data.upper.push_back(NB_INFINITY);
  data.names = {}, data.property = {}, data.blocks = {}, data.start = {}, data.priorities = {};
  if (finishLoad(model, true) == NB_ERR_MEMORY) throw std::bad_alloc();
  return model;
}

int findInfeasibleSet(NBmodel& model, int level) {
  const ModelData& data = model.data;
  ConflictSearch search(model);
  const std::vector<int> rows = linearRows(model);
  // If everything is linear and continuous, the linear test settles the matter and the slower
  // SolvedMembers aren't needed.
  const bool plain = static_cast<int>(rows.size()) == data.rows && data.cones.empty() && !isDiscrete(data);
  LinearRows linear(data, rows, search);
  std::vector<int> core;
  if (std::vector<int> bounds = impossibleBounds(data); !bounds.empty()) {
    core = std::move(bounds);
  } else if (linear.test() == Flaw::Present) {
    core = linear.culprits();
    // The culprits are in ascending order with rows before bounds, so the search for `data.rows`
    // splits off the rows. With 10 rows, {2, 7, 14} gives rows 2 and 7. Tests on these few rows
    // are cheaper than on all.
    LinearRows part(data, {core.begin(), std::lower_bound(core.begin(), core.end(), data.rows)}, search);
    std::vector<int> proof = irreducibleProof(data, core, search);
    // The proof is checked by a test before it is accepted. If it is empty, nothing limits the
    // part, which then can't test as infeasible, and the filter takes over.
    part.keepOnly(proof);
    if (part.test() == Flaw::Present) {
      core = std::move(proof);
    } else {
      part.keepOnly(core);
      core = DeletionFilter(part, core, search).find(1);
    }
  }
  const bool wantsSufficient = level >= SUFFICIENT_LEVEL;
  int sufficient = 0;
  if (plain) {
    // Nothing was dropped from `linear`, so it still stands for the whole model.
    if (wantsSufficient && !core.empty()) sufficient = putSufficientFirst(linear, core, search);
  } else if ((core.empty() || isDiscrete(data) || wantsSufficient) && !search.stopped()) {
    // The linear rows may be feasible where integer columns, cones and nonlinear rows aren't. And fewer of
    // them may contradict each other where columns are integer, which is looked for briefly.
    constexpr double briefly = 1, eachBriefly = 0.2;  // seconds
    SolvedMembers whole = rowsAndBounds(model, search);
    const bool isKnown = !core.empty();
    // If the test gives no clear answer, the core stays empty and an empty set is reported.
    if (!isKnown && whole.test() == Flaw::Present) core = whole.culprits();
    if (!core.empty() && (!isKnown || isDiscrete(data))) {
      whole.keepOnly(core);
      if (isKnown) whole.limitTests(eachBriefly);
      // A known core is already a valid answer, so shrinking it further gets a limit: with 3 used
      // so far, 2 * 3 + 1 = 7.
      const double enough = isKnown ? 2 * search.workUsed() + briefly : NB_INFINITY;
      core = DeletionFilter(whole, core, search, enough).find(core.size());
      if (isKnown) whole.limitTests(NB_INFINITY);
      // The sufficient members are looked for in the whole problem, so what was dropped for the
      // filter has to come back.
      whole.restoreAll();
    }
    if (wantsSufficient && !core.empty()) sufficient = putSufficientFirst(whole, core, search);
  }
  model.infeasibleSet = describe(core, sufficient, data);
  constexpr int objective = -1;
  // A model whose rows and bounds show no contradiction may still have an objective without a
  // value at any feasible point, so the search is repeated with the objective as a row.
  if (!core.empty() || search.stopped() || !model.nonlinear || !functionOf(*model.nonlinear, objective))
    return search.reason();

  NBmodel valued = withObjectiveAsRow(model);
  const int code = findInfeasibleSet(valued, level);
  model.infeasibleSet = std::move(valued.infeasibleSet);
  // The added row has the old row count as its number: with 10 rows, row 10 is reported as -1. The
  // added column is free, so no bound of it can be in the set.
  std::ranges::replace(model.infeasibleSet.rows, data.rows, objective);
  return code;
}

// ---- Unbounded sets

// The rows of the dual: they contradict each other exactly if their columns, the members, have an unbounded
// ray. Its bounds always hold.
class DualRows : public LinearRows {
 public:
  DualRows(const ModelData& dual, const std::vector<int>& rows, ConflictSearch& search)
      : LinearRows(dual, rows, search), rows_(dual.rows) {}
  // Hides the base method, which isn't virtual: only code that handles the object as a DualRows
  // gets the rows alone. The members are sorted with rows first, so the bounds are cut off at the
  // end.
  std::vector<int> culprits() const {
    std::vector<int> members = LinearRows::culprits();
    members.erase(std::lower_bound(members.begin(), members.end(), rows_), members.end());
    return members;
  }

 private:
  const int rows_;
};

int findUnboundedSet(NBmodel& model, int level) {
  ConflictSearch search(model);
  std::vector<int> core;
  int sufficient = 0;
  const auto putFirst = [&](auto& whole) {
    if (level >= SUFFICIENT_LEVEL) sufficient = putSufficientFirst(whole, core, search);
  };
  ModelData written;
  const bool isLinear = !isNonlinear(model) && !isConic(model);
  // Nonlinear and conic models have no linear dual to use here, so they are sent to the branch
  // that solves the model by way of this code.
  const int code = isLinear ? writeOutDecisions(model, written) : int{NB_ERR_SET_BOUND};
  if (code == NB_OK) {
    written.names = {};  // it has rows and columns of its own
    const ModelData dual = dualOf(written);
    std::vector<int> rows(dual.rows);
    std::iota(rows.begin(), rows.end(), 0);
    DualRows whole(dual, rows, search);
    if (whole.test() != Flaw::Present) return search.reason();
    core = whole.culprits();
    // Tests on the culprits alone are smaller; `whole` keeps all its rows for the step after.
    DualRows part(dual, core, search);
    core = DeletionFilter(part, core, search).find(1);
    putFirst(whole);
  } else if (code == NB_ERR_SET_BOUND) {
    // A column that is dropped gets finite bounds within which the model is feasible.
    double boxSize = 1;
    // Reads `boxSize` at each call, so the size settled on below also applies to the tests.
    const auto boxed = [&](ModelData data, const std::vector<bool>& isDropped) {
      for (int j = 0; j < data.columns; ++j) {
        if (!isDropped[j]) continue;
        // With size 100, an upper bound of 5 gives -100, and one of -300 gives -400, so the box
        // never turns empty.
        if (isInfinite(data.lower[j])) data.lower[j] = std::min(-boxSize, data.upper[j] - boxSize);
        if (isInfinite(data.upper[j])) data.upper[j] = std::max(boxSize, data.lower[j] + boxSize);
      }
      return data;
    };
    SolvedMembers columns(
        model, search, NB_STATUS_UNBOUNDED,
        [&](const std::vector<bool>& isDropped) { return boxed(model.data, isDropped); },
        std::vector<bool>(model.data.columns));
    const ModelData anywhere = withoutObjective(model.data);
    // All columns are boxed, and the first size with a feasible point is kept. In too small a box,
    // dropping columns could make the model infeasible, which would tell nothing about the ray. If
    // none will do, the size stays 1e7.
    for (const double size : {1.0, 1e2, 1e4, 1e7}) {
      boxSize = size;
      const std::vector<bool> all(model.data.columns, true);
      if (columns.solve(boxed(anywhere, all)) == NB_STATUS_FEASIBLE) break;
    }
    if (columns.test() != Flaw::Present) return search.reason();
    core = columns.culprits();
    core = DeletionFilter(columns, core, search).find(core.size());
    columns.restoreAll();
    putFirst(columns);
  } else {
    return code;
  }
  model.unboundedSet.sufficientColumns = sufficient;
  model.unboundedSet.columns = std::move(core);
  return search.reason();
}

// Empties the set and has `find` fill it anew.
int findSet(NBmodel* model, IrreducibleSet NBmodel::*set, int (*find)(NBmodel&, int), int level) {
  if (!model) return NB_ERR_ARGUMENT;
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  // Emptied before the search, so no old set survives one that fails.
  model->*set = {};
  return guardedCall([&] { return find(*model, level); });
}

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBfindIIS(NBmodel* model, int level) {
  return findSet(model, &NBmodel::infeasibleSet, findInfeasibleSet, level);
}

int NBfindIUS(NBmodel* model, int level) {
  return findSet(model, &NBmodel::unboundedSet, findUnboundedSet, level);
}

// The first `sufficientRows` entries of `rowList` are the sufficient ones, and likewise for the
// bounds. `columnList` and `boundTypes` run in parallel, with 1 for an upper and -1 for a lower
// bound. Row -1 is the objective.
int NBgetIIS(NBmodel* model, int* sufficientRows, int* rows, int* rowList, int* sufficientBounds, int* bounds,
             int* columnList, int* boundTypes) {
  if (!model) return NB_ERR_ARGUMENT;
  const IrreducibleSet& set = model->infeasibleSet;
  give(sufficientRows, set.sufficientRows);
  give(rows, static_cast<int>(set.rows.size()));
  give(sufficientBounds, set.sufficientColumns);
  give(bounds, static_cast<int>(set.columns.size()));
  give(rowList, set.rows);
  give(columnList, set.columns);
  give(boundTypes, set.boundTypes);
  return NB_OK;
}

int NBgetIUS(NBmodel* model, int* sufficientColumns, int* columns, int* columnList) {
  if (!model) return NB_ERR_ARGUMENT;
  const IrreducibleSet& set = model->unboundedSet;
  give(sufficientColumns, set.sufficientColumns);
  give(columns, static_cast<int>(set.columns.size()));
  give(columnList, set.columns);
  return NB_OK;
}

}  // extern "C"
