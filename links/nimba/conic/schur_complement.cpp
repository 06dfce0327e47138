/*
 * Solves for Newton steps in the symmetric system [Q A'; A -W] of column values and row duals. The
 * constructor eliminates what it can of the semidefinite cones, numbers the remaining unknowns and
 * fixes the places of the entries; `factorize` then renews only those that depend on the cones'
 * scaling, so it has to follow each rescaling and precede `solve`. There the factors serve as
 * preconditioner, and `complete` derives the eliminated parts and the residual from the unknowns.
 * Work vectors are members, so two solves on one object must not overlap.
 */
#include "links/nimba/conic/schur_complement.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <utility>

#include "links/nimba/conic/products.h"

namespace karst::nimba {
namespace {

constexpr double REGULARIZATION = 1e-9;  // keeps the factors from a pivot of 0
constexpr int MOST_CORRECTIONS = 6;
constexpr double LITTLE_GAIN = 0.5;  // another correction follows if the squared residual falls to this share
constexpr size_t FEW_SQUARES = 200;  // they cost little as equations of their own
constexpr double SAME_WEIGHT = 1e-9;
constexpr int MOST_WEIGHT_STEPS = 60;
constexpr double NOISE = 1e-14;  // of a correction, that rounding leaves of equations it doesn't change
constexpr double EXACT = 1e-13;  // relative error below which nothing can be won

}  // namespace

SchurComplement::SchurComplement(const ConeProgram& program, const std::vector<PlacedCone>& cones)
    : program_(program),
      placeOfColumn_(program.columns),
      placeOfRow_(program.rows),
      isTaken_(program.columns),
      square_(program.columns),
      nothing_{std::vector<double>(program.columns), std::vector<double>(program.rows),
               std::vector<double>(program.rows)},
      corrections_(MOST_CORRECTIONS) {
  // A square can be eliminated along with its column, but a product ties two columns together, so
  // both have to remain unknowns.
  for (const QuadraticTerm& term : program_.quadratic)
    if (term.column1 == term.column2)
      square_[term.column1] += term.coefficient;
    else
      isTaken_[term.column1] = isTaken_[term.column2] = true;
  Rows inRows(program.rows);
  for (int j = 0; j < program_.columns; ++j)
    for (int k = program_.matrix.start[j]; k < program_.matrix.start[j + 1]; ++k)
      inRows[program_.matrix.row[k]].push_back({j, program_.matrix.value[k]});
  // `eliminate` marks columns and rows with -1, so it has to be done with all cones before the
  // unknowns are numbered.
  for (const PlacedCone& placed : cones) {
    if (const auto* sparse = dynamic_cast<const SparseCone*>(placed.cone.get()))
      others_.push_back({placed.first, sparse, sparse->scalingPlaces().size()});
    else
      eliminate(placed, inRows);
  }

  std::vector<bool> isPositive;
  // Columns are numbered first, then rows; what is marked -1 gets no number. Columns expect
  // positive pivots, rows negative ones.
  for (std::vector<int>* const places : {&placeOfColumn_, &placeOfRow_})
    for (int& place : *places) {
      if (place < 0) continue;
      place = unknowns_++;
      isPositive.push_back(places == &placeOfColumn_);
    }
  std::vector<int> rows, columns;
  std::vector<double> values;
  const auto add = [&](int row, int column, double value = 0) {
    rows.push_back(std::max(row, column));
    columns.push_back(std::min(row, column));
    values.push_back(value);
  };
  // Squares and scalings add entries of their own on the diagonal, so the regularization stays
  // when `factorize` overwrites the scaling.
  for (int i = 0; i < unknowns_; ++i) add(i, i, isPositive[i] ? REGULARIZATION : -REGULARIZATION);
  // Testing column1 is enough: columns of a product are taken from the start, so neither gets
  // eliminated, and a square has just one column.
  for (const QuadraticTerm& term : program_.quadratic)
    if (placeOfColumn_[term.column1] >= 0)
      add(placeOfColumn_[term.column2], placeOfColumn_[term.column1], term.coefficient);
  for (int i = 0; i < program_.rows; ++i)
    for (const auto& [column, coefficient] : inRows[i])
      if (placeOfRow_[i] >= 0 && placeOfColumn_[column] >= 0)
        add(placeOfRow_[i], placeOfColumn_[column], coefficient);

  // The zeros added from here on are overwritten by `factorize`, which goes through the other
  // cones and then the matrices in the same order. Both loops must change together.
  firstScalingEntry_ = values.size();
  for (const auto& [first, cone, entries] : others_) {
    const int size = cone->size(), auxiliary = unknowns_;
    // Auxiliary unknowns belong to no column or row of the program. Their residual stays 0, since
    // `complete` applies W directly.
    if (cone->hasAuxiliaryRows()) {
      unknowns_ += 2;
      isPositive.insert(isPositive.end(), {false, true});
    }
    const auto placeOf = [&](int i) { return i < size ? placeOfRow_[first + i] : auxiliary + i - size; };
    for (const auto& [i, j] : cone->scalingPlaces()) add(placeOf(i), placeOf(j));
  }
  for (Matrix& matrix : matrices_) {
    findConditions(matrix, inRows);
    for (size_t r = 0; r < matrix.places.size(); ++r)
      for (size_t s = 0; s <= r; ++s) add(matrix.places[r], matrix.places[s]);
  }
  factors_ = std::make_unique<SymmetricFactors>(rows, columns, std::move(isPositive));
  factors_->values = std::move(values);
}

// Whether the column is in just one of the matrix' rows, so that it can be eliminated with it.
bool SchurComplement::isOwn(int column, int first, int size) const {
  const SparseMatrix& all = program_.matrix;
  return !isTaken_[column] &&
         std::count_if(all.row.begin() + all.start[column], all.row.begin() + all.start[column + 1],
                       [&](int row) { return row >= first && row < first + size; }) == 1;
}

// The weight in the objective that most of the elements' squares have; 0 where too few have any, elements are
// no columns of their own, or so many conditions depend on them that nothing is gained.
double SchurComplement::sharedWeight(int first, int size, const Rows& rows) const {
  const SparseMatrix& all = program_.matrix;
  std::vector<double> weights;
  std::set<int> conditions;
  for (int i = first; i < first + size; ++i) {
    if (rows[i].empty()) continue;
    const auto& [column, coefficient] = rows[i][0];
    if (rows[i].size() > 1 || !isOwn(column, first, size)) return 0;
    // The element is coefficient times column, so a square of 8 with the coefficient 2 weighs 8 /
    // 4 = 2 for the element.
    if (square_[column] > 0) weights.push_back(square_[column] / (coefficient * coefficient));
    for (int k = all.start[column]; k < all.start[column + 1]; ++k)
      if (all.row[k] < first || all.row[k] >= first + size) conditions.insert(all.row[k]);
  }
  if (weights.size() < FEW_SQUARES || 2 * conditions.size() > weights.size()) return 0;
  // The median, so that a few odd weights don't shift the result: 1, 1, 1, 5 has the median 1 but
  // the mean 2. The odd ones are left to `correctWeights`.
  const auto middle = weights.begin() + weights.size() / 2;
  std::nth_element(weights.begin(), middle, weights.end());
  return *middle;
}

// Chooses what stands for a semidefinite cone in the system: either the columns in its rows, from
// which all its duals follow, or its conditions, which are the duals of rows that can't be
// eliminated and of rows elsewhere that share an eliminated column.
void SchurComplement::eliminate(const PlacedCone& placed, const Rows& rows) {
  const SparseMatrix& all = program_.matrix;
  const int first = placed.first, size = placed.cone->size();
  const double weight = sharedWeight(first, size, rows);
  SemidefiniteCone& cone = static_cast<SemidefiniteCone&>(*placed.cone);
  cone.weighSquares(weight);
  Matrix matrix{first, &cone, false, weight, std::vector<int>(size, -1), std::vector<double>(size), {}, {}};
  const auto isInside = [&](int row) { return row >= first && row < first + size; };
  std::set<int> conditions, columns;
  bool canBeLedByDuals = true;
  for (int i = first; i < first + size; ++i) {
    for (const LinearTerm& term : rows[i]) {
      columns.insert(term.column);
      // A column that an earlier cone eliminated is no unknown any more, so this cone's duals
      // can't be derived from it.
      canBeLedByDuals &= placeOfColumn_[term.column] >= 0;
    }
    // An empty row ends the test at its size, before its first term is read. Without a shared
    // weight, a column with a square can't be eliminated either.
    if (rows[i].size() != 1 || !isOwn(rows[i][0].column, first, size) ||
        (weight == 0 && square_[rows[i][0].column] > 0)) {
      conditions.insert(i);
      continue;
    }
    const auto& [column, coefficient] = rows[i][0];
    matrix.column[i - first] = column;
    matrix.coefficient[i - first] = coefficient;
    // What the shared weight assumes beyond the column's real square: weight 2, coefficient 1 and
    // a square of 0.5 leave 1.5. A column without a square is listed with the full weight.
    if (const double less = weight * coefficient * coefficient - square_[column];
        std::abs(less) > SAME_WEIGHT * weight * coefficient * coefficient)
      unequalWeights_.push_back({column, less});
    for (int k = all.start[column]; k < all.start[column + 1]; ++k)
      if (!isInside(all.row[k])) conditions.insert(all.row[k]);
  }

  // The smaller set of unknowns wins: 10 columns against 50 conditions make a block of order 10
  // instead of 50.
  if (weight == 0 && canBeLedByDuals && columns.size() < conditions.size()) {
    matrix.isLedByDuals = true;
    cone.leadByDuals();
    std::fill_n(placeOfRow_.begin() + first, size, -1);
    // These columns remain unknowns; taking them keeps later cones from eliminating them.
    for (const int column : columns) isTaken_[column] = true;
  } else {
    for (int i = 0; i < size; ++i) {
      if (matrix.column[i] < 0) continue;
      isTaken_[matrix.column[i]] = true;
      // The column goes together with its row: the row's equation gives the value, the column's
      // equation gives the dual.
      placeOfColumn_[matrix.column[i]] = placeOfRow_[first + i] = -1;
    }
  }
  matrices_.push_back(std::move(matrix));
}

// Lists, for each unknown, the cone's elements it acts on and their factors. Needs the final
// numbering. The map merges what belongs to one unknown and sorts by place, and `places` and
// `conditions` stay parallel.
void SchurComplement::findConditions(Matrix& matrix, const Rows& rows) const {
  const SparseMatrix& all = program_.matrix;
  std::map<int, MatrixCondition> byPlace;
  for (int i = 0; i < matrix.cone->size(); ++i) {
    const int row = matrix.first + i, column = matrix.column[i];
    if (matrix.isLedByDuals)
      for (const LinearTerm& term : rows[row])
        byPlace[placeOfColumn_[term.column]].emplace_back(i, term.coefficient);
    else if (column < 0)
      byPlace[placeOfRow_[row]].emplace_back(i, -1);
    else
      for (int k = all.start[column]; k < all.start[column + 1]; ++k)
        if (all.row[k] != row)
          byPlace[placeOfRow_[all.row[k]]].emplace_back(i, all.value[k] / matrix.coefficient[i]);
  }
  for (auto& [place, condition] : byPlace) {
    matrix.places.push_back(place);
    matrix.conditions.push_back(std::move(condition));
  }
}

bool SchurComplement::factorize() {
  double* next = factors_->values.data() + firstScalingEntry_;
  // Has the cone write its entries at `next`, gives them their sign and moves on by the count
  // reserved for them. A wrong count would shift the entries of all cones after it.
  const auto put = [&](size_t count, double sign, auto getScaling) {
    getScaling(next);
    for (double* const end = next + count; next < end; ++next) *next *= sign;
  };
  for (const Other& other : others_)
    put(other.entries, -1, [&](double* entries) { other.cone->getScaling(entries); });
  // A cone led by its duals adds to the block of the columns, which is positive; conditions stand
  // among the rows, where the sign is negative.
  for (const Matrix& matrix : matrices_)
    put(matrix.places.size() * (matrix.places.size() + 1) / 2, matrix.isLedByDuals ? 1 : -1,
        [&](double* entries) { matrix.cone->getScaling(matrix.conditions, entries); });
  return factors_->factorize();
}

// The residual is linear in a correction that was completed with the empty task, so adding it in
// the same proportion keeps it true without another product.
void SchurComplement::Step::add(double factor, const Step& other) {
  addTo(values, factor, other.values);
  addTo(duals, factor, other.duals);
  addTo(residual, factor, other.residual);
}

// The outputs are swapped in only at the end; after a failure they are as they were.
bool SchurComplement::solve(const StepTask& task, double allowedError, std::vector<double>& values,
                            std::vector<double>& duals) {
  Step sum;
  if (!solveWithEqualWeights(task, allowedError, sum)) return false;
  if (!unequalWeights_.empty() && !correctWeights(allowedError, sum)) return false;
  values.swap(sum.values);
  duals.swap(sum.duals);
  return true;
}

// Conjugate gradients for squares with different weights, preconditioned by the solution for equal ones. The
// residual follows without another product with the matrix.
bool SchurComplement::correctWeights(double allowedError, Step& sum) {
  StepTask left = nothing_;
  // The solution for equal weights misses the real equations by just this much, in just these
  // columns.
  for (const auto& [column, less] : unequalWeights_) left.top[column] = less * sum.values[column];
  allowedError = std::max(allowedError, EXACT * largest(left.top));
  // The copy only gives the direction its sizes, as the first share is 0.
  Step step, direction = sum;
  std::vector<double> taken(program_.columns);  // by the direction, if weights were even
  double size = 1;
  for (int round = 0;; ++round) {
    if (!solveWithEqualWeights(left, allowedError, step)) return false;
    double error = 0;
    for (const auto& [column, less] : unequalWeights_)
      error = std::max(error, std::abs(less * step.values[column]));
    // Residual times preconditioned residual, as usual in conjugate gradients; `step` is the
    // solution for what is left.
    const double before = std::exchange(size, product(left.top, step.values));
    // Adding `step` would leave less * step.values as the new residual, so `error` tells what
    // remains after the final addition below. The negated comparison also stops on NaN.
    if (error <= allowedError || !(size > 0) || round == MOST_WEIGHT_STEPS) break;

    const double share = round == 0 ? 0 : size / before;
    // The new step becomes the direction, and the old direction, now in `step`, is added with its
    // share.
    std::swap(step, direction);
    direction.add(share, step);
    double curvature = 0;
    for (const auto& [column, less] : unequalWeights_) {
      const double value = direction.values[column];
      // The equal-weight system maps `step` to left.top, so its product with the direction follows
      // from the same recurrence. Subtracting less * value gives the product with the real matrix.
      taken[column] = left.top[column] + share * taken[column];
      curvature += value * (taken[column] - less * value);
    }
    // Rounding has used up the precision here; the sum reached so far is kept as the result.
    if (!(curvature > 0)) return true;
    const double length = size / curvature;
    sum.add(length, direction);
    for (const auto& [column, less] : unequalWeights_)
      left.top[column] -= length * (taken[column] - less * direction.values[column]);
  }
  sum.add(1, step);
  return true;
}

// The generalised conjugate residual method, preconditioned by the regularized factors: each correction is
// combined with those before it so that the residual gets as small as possible.
bool SchurComplement::solveWithEqualWeights(const StepTask& task, double allowedError, Step& step) {
  // Rounding sets a floor: if the largest number of the task is 1e6, an error below 1e-7 isn't
  // asked for.
  allowedError = std::max(allowedError,
                          EXACT * std::max({largest(task.top), largest(task.bottom), largest(task.target)}));
  // With all unknowns 0, `complete` still fills in the eliminated parts, so the residual is the
  // right-hand side that is left for the unknowns.
  change_.assign(unknowns_, 0);
  complete(change_, task, step_);
  double square = product(step_.residual, step_.residual);
  for (int round = 0; round < MOST_CORRECTIONS && largest(step_.residual) > allowedError; ++round) {
    change_ = step_.residual;
    if (!factors_->solve(change_)) return false;
    Step& correction = corrections_[round];
    // With the empty task, the correction's residual is the pure effect of the change; for exact
    // factors it is the negative of the step's residual.
    complete(change_, nothing_, correction);
    const double noise = NOISE * largest(change_);
    for (int i = 0; i < round; ++i) {
      const std::vector<double>& known = corrections_[i].residual;
      // Removes from the effect what earlier corrections already covered. Values and duals change
      // along, so they still belong to the residual.
      correction.add(-product(correction.residual, known) / product(known, known), corrections_[i]);
    }
    const double own = product(correction.residual, correction.residual);
    // The factor that makes the sum of squares of the new residual smallest; it is 1 where the
    // correction cancels the residual exactly.
    const double factor = -product(step_.residual, correction.residual) / own;
    // A first correction that is unusable counts as failure, as nothing has been gained yet; later
    // ones just end the loop. `own` is a square, hence the squared noise.
    if (round == 0 && !std::isfinite(factor)) return false;
    if (!std::isfinite(factor) || own < noise * noise) break;
    step_.add(factor, correction);
    const double left = product(step_.residual, step_.residual);
    // The correction is already added at this point; only further ones are given up. With squares
    // of 8 before and 5 after, the loop ends, with 3 it goes on.
    if (left > LITTLE_GAIN * square) break;
    square = left;
  }
  // Swapping leaves the caller's old vectors in step_, whose memory the next call reuses.
  std::swap(step, step_);
  return true;
}

void SchurComplement::complete(const std::vector<double>& unknowns, const StepTask& task, Step& step) {
  step.values.assign(program_.columns, 0);
  step.duals.assign(program_.rows, 0);
  for (int j = 0; j < program_.columns; ++j)
    if (placeOfColumn_[j] >= 0) step.values[j] = unknowns[placeOfColumn_[j]];
  for (int i = 0; i < program_.rows; ++i)
    if (placeOfRow_[i] >= 0) step.duals[i] = unknowns[placeOfRow_[i]];
  // Becomes W times the duals, row by row, which `computeResidual` needs. The rows of matrices are
  // filled in by `completeMatrix`, so the order of these steps matters.
  turned_ = step.duals;
  for (const Other& other : others_) other.cone->applyScaling(&turned_[other.first]);
  for (const Matrix& matrix : matrices_) completeMatrix(matrix, unknowns, task, step);
  computeResidual(task, step);
}

void SchurComplement::completeMatrix(const Matrix& matrix, const std::vector<double>& unknowns,
                                     const StepTask& task, Step& step) {
  const int size = matrix.cone->size();
  double* const duals = &step.duals[matrix.first];
  double* const turned = &turned_[matrix.first];
  const double* const bottom = &task.bottom[matrix.first];
  const double* const target = &task.target[matrix.first];
  const auto addConditions = [&](double sign, double* sums) {
    for (size_t r = 0; r < matrix.places.size(); ++r)
      if (const double unknown = sign * unknowns[matrix.places[r]]; unknown != 0)
        for (const auto& [i, weight] : matrix.conditions[r]) sums[i] += weight * unknown;
  };
  // Turning is linear, so zeros stay zeros and the work can be skipped.
  const auto isAnyNot0 = [&] { return std::any_of(duals, duals + size, [](double x) { return x != 0; }); };

  if (matrix.isLedByDuals) {
    for (int i = 0; i < size; ++i) duals[i] = -bottom[i];
    // Adds matrix times values, so the duals are turned from A x - bottom. The target is
    // subtracted after the turn and thus has to be given in the measure of the duals for such a
    // cone.
    addConditions(1, duals);
    if (isAnyNot0()) matrix.cone->turn(duals);
    for (int i = 0; i < size; ++i) duals[i] -= target[i];
    return;
  }
  const auto isOwn = [&](int i) { return matrix.column[i] >= 0; };
  // An own column's equation, solved for its dual: top / coefficient, less the weighted square and
  // the conditions. Other rows start at 0 and receive their unknown dual from the condition with
  // factor -1 and sign -1.
  for (int i = 0; i < size; ++i)
    duals[i] = isOwn(i) ? task.top[matrix.column[i]] / matrix.coefficient[i] -
                              matrix.weight * (bottom[i] + target[i])
                        : 0;
  addConditions(-1, duals);
  std::copy_n(duals, size, turned);
  if (isAnyNot0()) matrix.cone->turn(turned);
  // The square depends on the slack, which contains `turned`, so this part of it can be taken off
  // only after the turn. It needs a cone that has the same weight, as set in `eliminate`.
  if (matrix.weight > 0)
    for (int i = 0; i < size; ++i) duals[i] -= matrix.weight * turned[i];
  // The row's equation, coefficient * value = bottom + target + W * dual, solved for the value.
  for (int i = 0; i < size; ++i)
    if (isOwn(i)) step.values[matrix.column[i]] = (bottom[i] + target[i] + turned[i]) / matrix.coefficient[i];
}

void SchurComplement::computeResidual(const StepTask& task, Step& step) {
  above_ = task.top;
  addProduct(program_.quadratic, step.values, -1, above_);
  addTransposed(program_.matrix, step.duals, -1, above_);
  // Reuses turned_, which already holds W times the duals, and destroys it; `complete` has to
  // compute it anew each time.
  std::vector<double>& below = turned_;
  addTo(below, 1, task.bottom);
  addTo(below, 1, task.target);
  addProduct(program_.matrix, step.values, -1, below);
  step.residual.assign(unknowns_, 0);
  // Only equations of unknowns are read. Those of eliminated columns and rows hold by
  // construction, up to the unequal weights that `correctWeights` handles.
  for (int j = 0; j < program_.columns; ++j)
    if (placeOfColumn_[j] >= 0) step.residual[placeOfColumn_[j]] = above_[j];
  for (int i = 0; i < program_.rows; ++i)
    if (placeOfRow_[i] >= 0) step.residual[placeOfRow_[i]] = below[i];
}

}  // namespace karst::nimba
