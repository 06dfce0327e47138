// Irreducible infeasible sets: rows and variable bounds that contradict each other, none of them superfluous.
#include <utility>

#include "links/nimba/conflicts/conflict_search.h"
#include "links/nimba/conflicts/linear_rows.h"
#include "links/nimba/conflicts/solved_copy.h"
#include "links/nimba/data_output.h"
#include "links/nimba/rows/terms_by_row.h"
#include "links/nimba/runs/guarded_call.h"

namespace karst::nimba {

namespace {

// Any model, solved anew for each test: for integer, quadratic and nonlinear ones.
class SolvedModel {
 public:
  // Members are numbered with the rows first, then two bounds for each column. The objective is
  // left out, as only feasibility matters here.
  SolvedModel(NBmodel& model, ConflictSearch& search)
      : copy_(model, search),
        data_(withoutObjective(model.data)),
        dropped_(data_.rows + 2 * size_t(data_.columns)) {
    for (int j = 0; j < data_.columns; ++j) {
      // A binary column has its limits built into its type, so dropping a bound would have no
      // effect. As an integer column with explicit bounds within 0 and 1 it has two bounds that
      // can be tested like others.
      if (data_.columnType[j] != 'B') continue;
      data_.columnType[j] = 'I';
      data_.lower[j] = std::max(data_.lower[j], 0.0), data_.upper[j] = std::min(data_.upper[j], 1.0);
    }
    // Cleared once here, so that the copy made for each test doesn't carry them along.
    data_.names = {}, data_.property = {}, data_.blocks = {};
  }

  Flaw test() {
    // An unknown outcome stays apart from a feasible one. The deletion filter restores the members
    // in both cases, but only a feasible outcome proves a member sufficient.
    const SolvedCopy::Outcome outcome = copy_.solve(whatIsLeft());
    return outcome == SolvedCopy::Outcome::Infeasible ? Flaw::Present
           : outcome == SolvedCopy::Outcome::Unknown  ? Flaw::Unknown
                                                      : Flaw::Gone;
  }

  // Every row and every finite bound that isn't dropped.
  std::vector<int> culprits() {
    // A solve gives no proof that would narrow the set down, so this can only list what is left.
    // An infinite bound restricts nothing and isn't a member.
    MemberNumbers number{data_.rows};
    std::vector<int> left;
    for (int member = 0; member < int(dropped_.size()); ++member) {
      bool exists =
          number.isRow(member) || !isInfinite(number.isUpper(member) ? data_.upper[number.column(member)]
                                                                     : data_.lower[number.column(member)]);
      if (exists && !dropped_[member]) left.push_back(member);
    }
    return left;
  }

  void drop(int member) { dropped_[member] = true; }
  void restore(int member) { dropped_[member] = false; }

 private:
  ModelData whatIsLeft() const {
    ModelData part = data_;
    // Members keep the numbers of the full problem, hence `data_.rows` and not the smaller count
    // of `part`.
    MemberNumbers number{data_.rows};
    // Dropped rows are removed altogether, while dropped bounds become infinite, so the columns
    // keep their numbers.
    part.code.rows.clear();
    part.rowType.clear();
    for (int i = 0; i < data_.rows; ++i) {
      if (dropped_[i]) continue;
      part.code.rows.push_back(data_.code.rows[i]);
      part.rowType.push_back(data_.rowType[i]);
    }
    part.rows = int(part.rowType.size());
    for (int j = 0; j < data_.columns; ++j) {
      if (dropped_[number.lower(j)]) part.lower[j] = -NB_INFINITY;
      if (dropped_[number.upper(j)]) part.upper[j] = NB_INFINITY;
    }
    return part;
  }

  SolvedCopy copy_;
  ModelData data_;
  std::vector<bool> dropped_;
};

// Expects the sufficient members at the front of `core`, as putSufficientFirst leaves them. They
// then come first among the rows and among the bounds too, which is what makes the two counts
// meaningful.
IrreducibleSet describe(const std::vector<int>& core, int sufficient, const ModelData& data) {
  MemberNumbers number{data.rows};
  IrreducibleSet set;
  for (size_t k = 0; k < core.size(); ++k) {
    bool isSufficient = int(k) < sufficient;
    if (number.isRow(core[k])) {
      set.rows.push_back(core[k]);
      set.sufficientRows += isSufficient;
    } else {
      set.columns.push_back(number.column(core[k]));
      // 1 is an upper bound, -1 a lower one. A column with both bounds in the set is listed twice.
      set.boundTypes.push_back(number.isUpper(core[k]) ? 1 : -1);
      set.sufficientColumns += isSufficient;
    }
  }
  return set;
}

std::vector<int> linearRows(const NBmodel& model) {
  std::vector<bool> linear = linearRows(model, model.data);
  // A matrix term makes its row nonlinear even if the other terms are linear.
  for (const SemidefiniteMatrix& matrix : model.data.matrices) linear[matrix.row] = false;
  std::vector<int> rows;
  for (int i = 0; i < model.data.rows; ++i)
    if (linear[i]) rows.push_back(i);
  return rows;
}

// Bounds of one column that leave it no value.
std::vector<int> impossibleBounds(const ModelData& data) {
  // A lower bound of plus infinity or an upper bound of minus infinity is a contradiction alone,
  // so these are tested before the pair; otherwise the pair wouldn't be irreducible. Bounds such
  // as 5 and 3 need both members. The first column found is enough.
  const MemberNumbers number{data.rows};
  for (int j = 0; j < data.columns; ++j) {
    if (data.lower[j] >= NB_INFINITY) return {number.lower(j)};
    if (data.upper[j] <= -NB_INFINITY) return {number.upper(j)};
    if (data.lower[j] > data.upper[j]) return {number.lower(j), number.upper(j)};
  }
  return {};
}

int findInfeasibleSet(NBmodel& model, int level) {
  const ModelData& data = model.data;
  ConflictSearch search(model);
  const std::vector<int> rows = linearRows(model);
  // True when the linear rows and the bounds are the whole problem, so that linear programs alone
  // can settle it.
  const bool plain = int(rows.size()) == data.rows && data.cones.empty() && !isDiscrete(data);
  LinearRows linear(data, rows, search);
  std::vector<int> core;
  // From the cheapest test to the dearest: bounds alone, then the linear rows, and only after that
  // solves of the whole model.
  if (std::vector<int> bounds = impossibleBounds(data); !bounds.empty()) {
    core = std::move(bounds);
  } else if (linear.test() == Flaw::Present) {
    core = linear.culprits();
    // The core is ascending and rows have the lowest numbers, so the search for `data.rows` finds
    // where the bounds begin: with 10 rows, the core 2, 7, 11 has the rows 2 and 7. The smaller
    // problem makes the tests below cheaper.
    LinearRows part(data, {core.begin(), std::lower_bound(core.begin(), core.end(), data.rows)}, search);
    // A shortcut that may fail numerically, so its result is kept only if a test confirms that it
    // is infeasible. Otherwise the filter starts again from the whole core.
    std::vector<int> proof = irreducibleProof(data, core, search);
    part.keepOnly(proof);
    if (part.test() == Flaw::Present) {
      core = std::move(proof);
    } else {
      part.keepOnly(core);
      // One member at a time, as the core is already small compared with the model.
      core = DeletionFilter(part, core, search).find(1);
    }
  }
  // The linear rows may be feasible where integer columns, cones and nonlinear rows aren't.
  if (core.empty() && !plain && !search.stopped()) {
    SolvedModel solved(model, search);
    if (solved.test() == Flaw::Present) {
      core = solved.culprits();
      // Begins with all members as one block, which the filter halves again and again. Solves are
      // expensive here, and halves that can be dropped together save many of them.
      core = DeletionFilter(solved, core, search).find(std::max<size_t>(core.size(), 1));
    }
  }

  int sufficient = 0;
  if (level >= SUFFICIENT_LEVEL && !core.empty()) {
    // `linear` still holds all its members, because only `part` was reduced. For other models a
    // member is sufficient only if the whole model becomes feasible without it, and the linear
    // rows can't tell that; a new SolvedModel is needed since the filter has dropped members from
    // the earlier one.
    if (plain) {
      sufficient = putSufficientFirst(linear, core, search);
    } else {
      SolvedModel whole(model, search);
      sufficient = putSufficientFirst(whole, core, search);
    }
  }
  // Stored even when a limit ended the search: the set then still shows the infeasibility if one
  // was found, but may have superfluous members. The code returned tells the caller about the
  // limit.
  model.infeasibleSet = describe(core, sufficient, data);
  return search.reason();
}

}  // namespace

}  // namespace karst::nimba

extern "C" {

int NBfindIIS(NBmodel* model, int level) {
  using namespace karst::nimba;
  if (!model) return NB_ERR_ARGUMENT;
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  // Cleared first, so that a failed search doesn't leave the set of an earlier one.
  model->infeasibleSet = {};
  return guardedCall([&]() -> int { return findInfeasibleSet(*model, level); });
}

int NBgetIIS(NBmodel* model, int* sufficientRows, int* rows, int* rowList, int* sufficientBounds, int* bounds,
             int* columnList, int* boundTypes) {
  using namespace karst::nimba;
  if (!model) return NB_ERR_ARGUMENT;
  // Only reads what NBfindIIS stored; before such a call, or if no conflict was found, the counts
  // are 0. The first `sufficientRows` entries of the row list are the sufficient ones, and
  // likewise for the bounds, where `columnList` and `boundTypes` run in parallel.
  const IrreducibleSet& set = model->infeasibleSet;
  give(sufficientRows, set.sufficientRows);
  give(rows, int(set.rows.size()));
  give(sufficientBounds, set.sufficientColumns);
  give(bounds, int(set.columns.size()));
  give(rowList, set.rows);
  give(columnList, set.columns);
  give(boundTypes, set.boundTypes);
  return 0;
}
}
