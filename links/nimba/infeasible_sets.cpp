// Irreducible infeasible sets: rows and variable bounds that contradict each other, none of them superfluous.
#include <chrono>
#include <cmath>
#include <memory>
#include <new>
#include <numeric>
#include <utility>

#include "links/nimba/conflict_search.h"
#include "links/nimba/model_files.h"
#include "links/nimba/nonlinear.h"
#include "links/nimba/parameters.h"

namespace karst::nimba {

namespace {

// From this level on the search also finds out which members are sufficient.
constexpr int kSufficientLevel = 4;

// Rows come first among the members, then a lower and an upper bound for each column.
struct MemberNumbers {
  // With 3 rows, column 1 has its lower bound at 3 + 2 = 5 and its upper one at 6. Back again, (6
  // - 3) / 2 = 1 gives the column and the odd remainder the upper side. column and isUpper make
  // sense only for members that aren't rows.
  int rows;
  int lower(int column) const { return rows + 2 * column; }
  int upper(int column) const { return rows + 2 * column + 1; }
  bool isRow(int member) const { return member < rows; }
  int column(int member) const { return (member - rows) / 2; }
  bool isUpper(int member) const { return (member - rows) % 2 == 1; }
};

// Some linear rows of the model with the bounds of their columns. There are no costs, so the dual method can
// go on from any basis.
class LinearRows {
 public:
  LinearRows(const ModelData& data, const std::vector<int>& rows, ConflictSearch& search)
      : data_(data),
        number_{data.rows},
        rows_(rows),
        localRow_(data.rows, -1),
        localColumn_(data.columns, -1),
        program_(search) {
    // build reads localRow_ to tell which matrix entries belong here, so it has to be filled
    // first. Rows that aren't in the list keep -1.
    for (size_t i = 0; i < rows.size(); ++i) localRow_[rows[i]] = int(i);
    build();
  }

  Flaw test() {
    using Outcome = ConflictSearch::Outcome;
    // Infeasible is believed at once only if findProof can confirm it from the multipliers.
    // Otherwise the primal method decides, starting from what the dual one left.
    Outcome outcome = program_.solve(ConflictSearch::Method::Dual);
    if (outcome == Outcome::Infeasible) {
      findProof();
      if (!proof_.empty()) return Flaw::Present;
      // With free columns the dual method may take a feasible model for an infeasible one.
      outcome = program_.solve(ConflictSearch::Method::Primal);
      if (outcome == Outcome::Infeasible) findProof();
      // Without a usable proof all members in force are named: more than needed, but still
      // contradictory if the outcome is Infeasible.
      if (proof_.empty()) proof_ = everyMember();
    }
    return outcome == Outcome::Optimal      ? Flaw::Gone
           : outcome == Outcome::Infeasible ? Flaw::Present
                                            : Flaw::Unknown;
  }

  // Valid after a test that returned Flaw::Present, until the next test. If the constructor got
  // its rows in ascending order, these are ascending too, and findInfeasibleSet relies on that to
  // split rows from bounds.
  const std::vector<int>& culprits() const { return proof_; }

  // Dropping opens a limit instead of deleting a row or column, so the numbering stays and restore
  // only has to read the limit from data_ again.
  void drop(int member) { setLimit(member, false); }
  void restore(int member) { setLimit(member, true); }
  void rewind() { program_.rewind(); }
  void keepOnly(const std::vector<int>& members) {
    // Everything is opened first, whatever earlier calls have left in force. Row members must be
    // among rows_; bounds of columns that don't occur here are ignored.
    for (int row : rows_) setLimit(row, false);
    for (int column : columns_) drop(number_.lower(column)), drop(number_.upper(column));
    for (int member : members) restore(member);
  }

 private:
  void build() {
    std::vector<CoinBigIndex> start{0};
    std::vector<int> row;
    std::vector<double> value, lower, upper, rowLower, rowUpper;
    for (int j = 0; j < data_.columns; ++j) {
      for (int k = data_.matrix.start[j]; k < data_.matrix.start[j + 1]; ++k) {
        if (localRow_[data_.matrix.row[k]] < 0) continue;
        row.push_back(localRow_[data_.matrix.row[k]]);
        value.push_back(data_.matrix.value[k]);
      }
      // A column without entries in these rows is left out: its bounds can contradict only each
      // other, which crossedColumn finds.
      if (CoinBigIndex(row.size()) == start.back()) continue;
      start.push_back(CoinBigIndex(row.size()));
      localColumn_[j] = int(columns_.size());
      columns_.push_back(j);
      lower.push_back(limitOf(data_.lower[j]));
      upper.push_back(limitOf(data_.upper[j]));
    }
    for (int i : rows_) {
      // A row that is neither 'L' nor 'G' gets its right-hand side as both limits, which makes it
      // an equation.
      rowLower.push_back(data_.rowType[i] == 'L' ? -COIN_DBL_MAX : data_.rhs[i]);
      rowUpper.push_back(data_.rowType[i] == 'G' ? COIN_DBL_MAX : data_.rhs[i]);
    }
    program_.simplex.loadProblem(int(columns_.size()), int(rows_.size()), start.data(), row.data(),
                                 value.data(), lower.data(), upper.data(), nullptr, rowLower.data(),
                                 rowUpper.data());
  }

  // The solver leaves multipliers for the rows whose sum no point within the bounds can satisfy.
  void findProof() {
    // Cleared first, so that an empty proof_ afterwards means that neither sign of the multipliers
    // gave a contradiction.
    proof_.clear();
    // The solver hands over the array, and the caller has to free it.
    const std::unique_ptr<double[]> ray(program_.simplex.infeasibilityRay());
    if (ray) proof_ = proofFrom(ray.get(), 1);
    if (ray && proof_.empty()) proof_ = proofFrom(ray.get(), -1);
  }

  // Rows and bounds that the sum of the rows needs to be contradictory; empty if it isn't.
  std::vector<int> proofFrom(const double* ray, double sign) const {
    // Adds up the rows, each times its multiplier. Row limits keep the sum at or below `most`,
    // column bounds keep it at or above `least`, so least > most is a contradiction. For x + z <=
    // 4, x >= 3, z >= 2 and the multiplier 1, most = 4 and least = 3 + 2 = 5: the row and both
    // lower bounds are the proof.
    const ClpSimplex& simplex = program_.simplex;
    const size_t rows = rows_.size();
    double largest = 0, most = 0, least = 0, scale = 0;
    for (size_t i = 0; i < rows; ++i) largest = std::max(largest, std::fabs(ray[i]));
    std::vector<int> proof;
    std::vector<double> multipliers(rows);
    for (size_t i = 0; i < rows; ++i) {
      double y = sign * ray[i];
      // A skipped row keeps the multiplier 0 below, so the column sums belong to exactly the rows
      // that the proof names.
      if (std::fabs(y) <= 1e-9 * largest) continue;
      double limit = y > 0 ? simplex.rowUpper()[i] : simplex.rowLower()[i];
      // The limits are those now in force, so a dropped member is infinite here and can't support
      // a proof.
      if (isInfinite(limit)) return {};
      most += y * limit;
      scale += std::fabs(y * limit);
      multipliers[i] = y;
      proof.push_back(rows_[i]);
    }
    const CoinPackedMatrix& matrix = *simplex.matrix();
    for (size_t j = 0; j < columns_.size(); ++j) {
      double sum = 0, size = 0;
      for (CoinBigIndex k = matrix.getVectorFirst(int(j)); k < matrix.getVectorLast(int(j)); ++k) {
        double term = multipliers[matrix.getIndices()[k]] * matrix.getElements()[k];
        sum += term, size += std::fabs(term);
      }
      // What remains after terms have cancelled is rounding error. Taken seriously, it would draw
      // a needless bound into the proof or, if that bound is infinite, spoil the proof.
      if (std::fabs(sum) <= 1e-10 * size) continue;
      // The bound that makes the column's share smallest: the lower one for a positive sum, the
      // upper one for a negative sum.
      double limit = sum > 0 ? simplex.columnLower()[j] : simplex.columnUpper()[j];
      if (isInfinite(limit)) return {};
      least += sum * limit;
      scale += std::fabs(sum * limit);
      proof.push_back(sum > 0 ? number_.lower(columns_[j]) : number_.upper(columns_[j]));
    }
    // The margin grows with the size of the added terms, so rounding errors in large sums don't
    // pass for a contradiction.
    return least - most > 1e-9 * scale ? proof : std::vector<int>();
  }

  std::vector<int> everyMember() const {
    // Reads the limits from the solver rather than from data_, so dropped members are missing.
    const ClpSimplex& simplex = program_.simplex;
    std::vector<int> members;
    for (size_t i = 0; i < rows_.size(); ++i)
      if (!isInfinite(simplex.rowLower()[i]) || !isInfinite(simplex.rowUpper()[i]))
        members.push_back(rows_[i]);
    for (size_t j = 0; j < columns_.size(); ++j) {
      if (!isInfinite(simplex.columnLower()[j])) members.push_back(number_.lower(columns_[j]));
      if (!isInfinite(simplex.columnUpper()[j])) members.push_back(number_.upper(columns_[j]));
    }
    return members;
  }

  static double limitOf(double bound) {
    // Clp has its own number for infinity; the sign is kept.
    return isInfinite(bound) ? std::copysign(COIN_DBL_MAX, bound) : bound;
  }

  void setLimit(int member, bool holds) {
    if (number_.isRow(member)) {
      char type = data_.rowType[member];
      program_.simplex.setRowBounds(localRow_[member],
                                    holds && type != 'L' ? data_.rhs[member] : -COIN_DBL_MAX,
                                    holds && type != 'G' ? data_.rhs[member] : COIN_DBL_MAX);
      return;
    }
    int column = number_.column(member), local = localColumn_[column];
    // The column isn't in this program, so its bounds have no effect here.
    if (local < 0) return;
    if (number_.isUpper(member))
      program_.simplex.setColumnUpper(local, holds ? limitOf(data_.upper[column]) : COIN_DBL_MAX);
    else
      program_.simplex.setColumnLower(local, holds ? limitOf(data_.lower[column]) : -COIN_DBL_MAX);
  }

  const ModelData& data_;
  MemberNumbers number_;
  std::vector<int> rows_, columns_, localRow_, localColumn_;
  WarmProgram program_;
  std::vector<int> proof_;
};

// Multipliers with which the members add up to a contradiction 0 <= -s. Members that have one at a vertex
// of all such multipliers form an irreducible set, so one linear program finds it. Empty when it can't be
// solved.
std::vector<int> irreducibleProof(const ModelData& data, const std::vector<int>& members,
                                  ConflictSearch& search) {
  // Each variable is the multiplier of one member written as "<=". For x + z <= 4, x >= 3 and z >=
  // 2 the equations are a - b = 0, a - c = 0 and 4a - 3b - 2c = -9, where 9 = 4 + 3 + 2 is the
  // size of the limits. So a = b = c = 9, and all three members are needed.
  const MemberNumbers number{data.rows};
  // The rows of the program: one for each column of the model that occurs, one for the right-hand sides.
  std::vector<int> localColumn(data.columns, -1), localRow(data.rows, -1);
  std::vector<std::vector<std::pair<int, double>>> entries;
  int count = 0;
  for (int member : members)
    if (number.isRow(member)) localRow[member] = count++;
  entries.resize(count);
  // The counter starts again and now numbers columns. At the end it is also the index of the
  // equation for the right-hand sides.
  count = 0;
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k) {
      int row = localRow[data.matrix.row[k]];
      if (row < 0) continue;
      // Only columns with an entry in a chosen row get an equation. Others would have nothing to
      // cancel a bound's term.
      if (localColumn[j] < 0) localColumn[j] = count++;
      entries[row].emplace_back(localColumn[j], data.matrix.value[k]);
    }

  std::vector<CoinBigIndex> start{0};
  std::vector<int> row, owner;
  std::vector<double> value;
  double size = 0;
  // Adds one variable. The sign -1 turns ">=" into "<=": x >= 3 enters as -x <= -3.
  auto addMultiplier = [&](int member, double sign, const std::vector<std::pair<int, double>>& terms,
                           double rhs) {
    for (auto [column, coefficient] : terms) {
      row.push_back(column);
      value.push_back(sign * coefficient);
    }
    row.push_back(count);
    value.push_back(sign * rhs);
    size += std::fabs(rhs);
    start.push_back(CoinBigIndex(row.size()));
    owner.push_back(member);
  };
  for (int member : members) {
    if (number.isRow(member)) {
      // An equation enters twice, once for each direction, because multipliers can't be negative.
      // Both entries have the same owner and stand side by side.
      if (data.rowType[member] != 'G') addMultiplier(member, 1, entries[localRow[member]], data.rhs[member]);
      if (data.rowType[member] != 'L') addMultiplier(member, -1, entries[localRow[member]], data.rhs[member]);
    } else if (int j = number.column(member); localColumn[j] >= 0) {
      bool upper = number.isUpper(member);
      addMultiplier(member, upper ? 1 : -1, {{localColumn[j], 1}}, upper ? data.upper[j] : data.lower[j]);
    }
  }
  // Multipliers are at least 0 and cost 1 each, so the sum can't fall for ever, and the dual
  // method can begin at the basis of slacks.
  std::vector<double> rhs(count + 1), cost(owner.size(), 1);
  // Any contradiction will do; one of the size of the limits keeps the multipliers well above the tolerances.
  rhs[count] = -std::max(size, 1.0);
  ClpSimplex simplex;
  // The missing column bounds mean 0 and infinity. Equal lower and upper row limits make each row
  // an equation.
  simplex.loadProblem(int(owner.size()), count + 1, start.data(), row.data(), value.data(), nullptr, nullptr,
                      cost.data(), rhs.data(), rhs.data());
  std::vector<int> proof;
  if (search.solve(simplex, ConflictSearch::Method::Dual) != ConflictSearch::Outcome::Optimal) return proof;
  const double* multipliers = simplex.primalColumnSolution();
  // The last equation asks for a negative sum, which needs some positive multiplier, so after an
  // optimal end there is at least one and `largest` isn't 0.
  const double largest = *std::max_element(multipliers, multipliers + owner.size());
  // Comparing with the last owner is enough to list an equation once, as its two entries are
  // neighbours. The order of `members` is kept.
  for (size_t k = 0; k < owner.size(); ++k)
    if (multipliers[k] > 1e-9 * largest && (proof.empty() || proof.back() != owner[k]))
      proof.push_back(owner[k]);
  return proof;
}

// Any model, solved anew for each test: for integer, quadratic and nonlinear ones.
class SolvedModel {
 public:
  SolvedModel(NBmodel& model, ConflictSearch& search)
      : search_(search), data_(model.data), dropped_(data_.rows + 2 * size_t(data_.columns)) {
    int error;
    // Tests run on a copy, so the caller's model keeps its data and solution. data_ remains the
    // full model from which each test cuts its part.
    copy_ = NBcopyModel(&model, &error);
    if (!copy_) throw std::bad_alloc();
    if (data_.code.words.empty()) data_.code = makeCode(data_);
    // Feasibility doesn't hang on the objective: its code becomes that of 0.
    Instructions& code = data_.code;
    // Two words that push a number go in front of all the others, and the objective points at
    // them. The index is numbers.size() before the 0 is appended. Each row's code moves back by
    // two words, so its start must follow.
    code.words.insert(code.words.begin(), {kPushNumber, int(code.numbers.size())});
    code.numbers.push_back(0);
    code.objective = {0, 2};
    for (CodeSpan& row : code.rows) row.start += 2;
    for (int j = 0; j < data_.columns; ++j) {
      // A binary column carries its limits in its type, where dropping a bound couldn't remove
      // them. As an integer column with explicit limits, at widest 0 and 1, it loses them like any
      // other.
      if (data_.columnType[j] != 'B') continue;
      data_.columnType[j] = 'I';
      data_.lower[j] = std::max(data_.lower[j], 0.0), data_.upper[j] = std::min(data_.upper[j], 1.0);
    }
    data_.names = {}, data_.property = {}, data_.blocks = {};
  }
  ~SolvedModel() { NBdeleteModel(&copy_); }
  // A second owner of copy_ would delete it again.
  SolvedModel(const SolvedModel&) = delete;

  Flaw test() {
    if (search_.stopped()) return Flaw::Unknown;
    // Cut anew from data_ each time, so nothing that an earlier solve did to the copy's data
    // remains.
    copy_->data = whatIsLeft();
    // A part that can't be loaded tells nothing about feasibility, so it mustn't count as
    // infeasible.
    if (finishLoad(*copy_, true) != NB_OK) return Flaw::Unknown;
    const auto start = std::chrono::steady_clock::now();
    int status = NB_STATUS_UNKNOWN;
    hasIntegrality(data_) ? NBsolveMIP(copy_, &status) : NBoptimize(copy_, NB_METHOD_FREE, &status);
    if (!limited_) {
      // Without some of its bounds an integer model may keep the solver busy for ever.
      std::chrono::duration<double> used = std::chrono::steady_clock::now() - start;
      // The first test sets the limit for all later ones: after 1.25 seconds it is 2 + int(12.5) =
      // 14.
      NBsetModelIntParameter(copy_, int(Parameter::MipTimeLimit), 2 + int(10 * used.count()));
      limited_ = true;
    }
    if (status == NB_STATUS_INFEASIBLE || status == NB_STATUS_LOCAL_INFEASIBLE) return Flaw::Present;
    // Other results, such as one stopped at the time limit, leave the question open and return
    // Flaw::Unknown.
    bool feasible = status == NB_STATUS_OPTIMAL || status == NB_STATUS_BASIC_OPTIMAL ||
                    status == NB_STATUS_FEASIBLE || status == NB_STATUS_LOCAL_OPTIMAL ||
                    status == NB_STATUS_UNBOUNDED;
    return feasible ? Flaw::Gone : Flaw::Unknown;
  }

  // Every row and every finite bound that isn't dropped.
  std::vector<int> culprits() {
    // There are no multipliers to narrow the choice as in LinearRows, so CoreFinder starts from
    // all that is left. The order is again rows first, then bounds by column.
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
  // Each test solves from scratch, so there is no basis to go back to.
  void rewind() {}

  static bool hasIntegrality(const ModelData& data) {
    // Sets and semicontinuous limits need the integer solver even if all columns are continuous.
    return !data.sets.empty() || !data.semiContinuous.empty() || !data.allDifferent.empty() ||
           std::any_of(data.columnType.begin(), data.columnType.end(), [](char type) { return type != 'C'; });
  }

 private:
  static constexpr int kPushNumber = 1062;

  ModelData whatIsLeft() const {
    // The instruction words stay whole; only the list of row spans shrinks. Dropping row 1 of 3
    // leaves the spans of rows 0 and 2 and rows = 2. Columns are never removed, only their bounds
    // opened, so the column numbers inside the code stay right.
    ModelData part = data_;
    MemberNumbers number{data_.rows};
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

  ConflictSearch& search_;
  ModelData data_;
  NBmodel* copy_ = nullptr;
  std::vector<bool> dropped_;
  bool limited_ = false;
};

// The first `sufficient` entries of `core` are the sufficient ones. As rows and bounds keep their
// order, these also lead each list: row 2, a bound, row 5 with sufficient = 2 gives the rows 2 and
// 5, of which one is sufficient, and one sufficient bound.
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
      set.boundTypes.push_back(number.isUpper(core[k]) ? 1 : -1);
      set.sufficientColumns += isSufficient;
    }
  }
  return set;
}

std::vector<int> linearRows(const NBmodel& model) {
  // One quadratic or nonlinear term takes a row out. Terms with a negative row number belong to no
  // row. The result is ascending, as LinearRows::culprits needs it to be.
  std::vector<bool> linear(model.data.rows, true);
  for (const QuadraticTerm& term : model.data.quadratic)
    if (term.row >= 0) linear[term.row] = false;
  if (model.nonlinear)
    for (const RowFunction& function : model.nonlinear->functions)
      if (function.row >= 0) linear[function.row] = false;
  std::vector<int> rows;
  for (int i = 0; i < model.data.rows; ++i)
    if (linear[i]) rows.push_back(i);
  return rows;
}

// The first column whose bounds exclude each other, -1 for none.
int crossedColumn(const ModelData& data) {
  for (int j = 0; j < data.columns; ++j)
    if (data.lower[j] > data.upper[j]) return j;
  return -1;
}

// Goes from cheap to expensive: crossed bounds, then a linear program of the linear rows, then
// repeated solving of the whole model. A contradiction among the linear rows alone already makes
// the whole model infeasible, whatever else it contains.
int findInfeasibleSet(NBmodel& model, int level) {
  const ModelData& data = model.data;
  ConflictSearch search(model);
  const std::vector<int> rows = linearRows(model);
  const bool plain = int(rows.size()) == data.rows && !SolvedModel::hasIntegrality(data);
  LinearRows linear(data, rows, search);
  std::vector<int> core;
  // Must come first, since LinearRows leaves out columns without entries and so could miss their
  // crossed bounds. Such a pair, say 5 and 3, is irreducible as it stands.
  if (int crossed = crossedColumn(data); crossed >= 0) {
    core = {MemberNumbers{data.rows}.lower(crossed), MemberNumbers{data.rows}.upper(crossed)};
  } else if (linear.test() == Flaw::Present) {
    core = linear.culprits();
    // Row numbers are below data.rows and sorted to the front, so the search splits them from the
    // bounds. The new program has only the rows of the proof, which makes further tests cheaper.
    LinearRows part(data, {core.begin(), std::lower_bound(core.begin(), core.end(), data.rows)}, search);
    std::vector<int> proof = irreducibleProof(data, core, search);
    part.keepOnly(proof);
    // The multipliers come from a program with tolerances, so the smaller set must prove
    // infeasible itself. An empty proof fails here too, because keepOnly has then opened every
    // limit.
    if (part.test() == Flaw::Present) {
      core = std::move(proof);
    } else {
      // Brings back the limits that keepOnly(proof) opened; without them CoreFinder would start
      // from a part that may be feasible.
      part.keepOnly(core);
      core = CoreFinder(part, core, search).find(1);
    }
  } else if (!plain && !search.stopped()) {
    SolvedModel solved(model, search);
    // If the whole model isn't shown to be infeasible, the core stays empty.
    if (solved.test() == Flaw::Present) {
      core = solved.culprits();
      core = CoreFinder(solved, core, search).find(std::max<size_t>(core.size(), 1));
    }
  }

  int sufficient = 0;
  if (level >= kSufficientLevel && !core.empty()) {
    if (plain) {
      // `linear` still has all its limits, as only `part` was changed above, and for a plain model
      // it covers every row.
      sufficient = putSufficientFirst(linear, core, search);
    } else {
      // Starts with nothing dropped, unlike the object that CoreFinder worked on.
      SolvedModel whole(model, search);
      sufficient = putSufficientFirst(whole, core, search);
    }
  }
  // Stored even when the search was stopped; the return value tells the caller why it ended.
  model.infeasibleSet = describe(core, sufficient, data);
  return search.reason();
}

// A null pointer means that the caller doesn't want this list. Otherwise there must be room for
// all values, since no length is checked.
template <class T>
void give(T* to, const std::vector<T>& values) {
  if (to) std::copy(values.begin(), values.end(), to);
}

}  // namespace

}  // namespace karst::nimba

extern "C" {

int NBfindIIS(NBmodel* model, int level) {
  using namespace karst::nimba;
  if (!model) return NB_ERR_ARGUMENT;
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  // Emptied before the search, so that a failure doesn't leave the set of an earlier call.
  model->infeasibleSet = {};
  try {
    return findInfeasibleSet(*model, level);
  } catch (const std::bad_alloc&) {
    // An exception mustn't leave a C function, so lack of memory becomes an error code.
    return NB_ERR_MEMORY;
  }
}

int NBgetIIS(NBmodel* model, int* sufficientRows, int* rows, int* rowList, int* sufficientBounds, int* bounds,
             int* columnList, int* boundTypes) {
  using namespace karst::nimba;
  if (!model) return NB_ERR_ARGUMENT;
  // Only reads what NBfindIIS has stored. A caller can first ask for the counts with null lists,
  // then call again with arrays of that size. Entries of columnList and boundTypes belong
  // together, and a column stands there twice if both its bounds take part.
  const IrreducibleSet& set = model->infeasibleSet;
  if (sufficientRows) *sufficientRows = set.sufficientRows;
  if (rows) *rows = int(set.rows.size());
  if (sufficientBounds) *sufficientBounds = set.sufficientColumns;
  if (bounds) *bounds = int(set.columns.size());
  give(rowList, set.rows);
  give(columnList, set.columns);
  give(boundTypes, set.boundTypes);
  return 0;
}
}
