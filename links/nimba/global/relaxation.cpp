/*
 * Solves linear relaxations of a box with Clp and turns the duals into bounds that hold for the
 * true rows. Rows are kept unscaled in `rows_`, `columns_` and `values_`, and the solver gets
 * scaled copies; its duals and points are scaled back before use. `solve` starts from the fixed
 * rows, adds envelopes for the box, loads the problem and then appends cuts in rounds. `probe`
 * goes on with the rows, scale and solver state that `solve` leaves, so it must come after it.
 */
#include "links/nimba/global/relaxation.h"

#include "fast_paths/fast_paths.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr double ROUNDING = 1e-14;  // of a sum, relative to its terms

// Larger numbers cause numerical trouble in the solver, and improve the relaxation little.
constexpr double LARGEST = 1e20;

// Clp takes limits of COIN_DBL_MAX as infinite, so dropping a huge limit only loosens the
// relaxation.
double limitOf(double bound) {
  return bound < -LARGEST ? -COIN_DBL_MAX : bound > LARGEST ? COIN_DBL_MAX : bound;
}

}  // namespace

Relaxation::Relaxation(const Relations& form, RunWatch& watch)
    : form_(form), watch_(watch), semidefiniteCuts_(form) {
  simplex_.setLogLevel(0);
  simplex_.setPerturbation(100);
  // Clp's own scaling is off, since `setScale` and `scaleRow` do that work and `dualsOf` and
  // `point` undo just theirs.
  simplex_.scaling(0);
  // Clp keeps a clone of the handler, so this local object may go when the constructor ends.
  SimplexStopper watcher(watch);
  simplex_.passInEventHandler(&watcher);
  costs_.assign(form.variables(), 0);
  // The objective must name a column at most once: a second term would overwrite the first, here
  // and in `safeBound`.
  for (const LinearTerm& term : form.objective) costs_[term.column] = term.coefficient;
  const auto tolerance = [](double value) { return std::isfinite(value) ? NEGLIGIBLE * scaleOf(value) : 0; };
  for (const BoundedRow& row : form.rows)
    if (!row.terms.empty()) addRow(row.terms, row.low - tolerance(row.low), row.high + tolerance(row.high));
  for (const Relation& relation : form.relations) {
    if (relation.kind != Relation::Sum) continue;
    std::vector<LinearTerm> terms = relation.terms;
    // The result moves to the left side: z = x + 2y + 3 becomes the equation x + 2y - z = -3.
    terms.push_back({relation.result, -1});
    addRow(terms, -relation.constant, -relation.constant);
  }
  // Up to here the rows hold in any box. `solve` cuts the arrays back to these sizes.
  fixedRows_ = rows_.size();
  fixedTerms_ = columns_.size();
}

// A row stores just its first term and ends where the next row begins, so rows can only be added
// or dropped at the end.
void Relaxation::addRow(const std::vector<LinearTerm>& terms, double low, double high) {
  rows_.push_back({static_cast<int>(columns_.size()), low, high});
  for (const LinearTerm& term : terms) {
    columns_.push_back(term.column);
    values_.push_back(term.coefficient);
  }
}

void Relaxation::addCut(const Cut& cut) {
  rows_.push_back({static_cast<int>(columns_.size()), cut.low, cut.high});
  columns_.insert(columns_.end(), cut.variables.begin(), cut.variables.begin() + cut.count);
  values_.insert(values_.end(), cut.coefficients.begin(), cut.coefficients.begin() + cut.count);
}

// Scales the box to sides of length 1, and rows to similar size, so that the solver's tolerances mean the
// same in boxes of any size.
void Relaxation::setScale(const Box& box) {
  const int variables = form_.variables();
  base_.resize(variables);
  width_.resize(variables);
  for (int j = 0; j < variables; ++j) {
    const bool hasLow = box[j].low >= -LARGEST, hasHigh = box[j].high <= LARGEST;
    // The base is the lower limit if there is a usable one, else the upper one, else 0. A column
    // in [2, 6] gets base 2 and width 4, so the solver sees [0, 1].
    base_[j] = hasLow && box[j].low <= LARGEST      ? box[j].low
               : hasHigh && box[j].high >= -LARGEST ? box[j].high
                                                    : 0;
    width_[j] = hasLow && hasHigh ? box[j].high - box[j].low : scaleOf(base_[j]);
    // A fixed column has no width, and `scaled` divides by it.
    if (width_[j] <= 0) width_[j] = 1;
  }
  costScale_ = 0;
  for (const LinearTerm& term : form_.objective)
    costScale_ = std::max(costScale_, std::abs(term.coefficient * width_[term.column]));
  if (costScale_ <= 0) costScale_ = 1;
}

// Unbounded columns get artificial bounds, since the solver fails at infinite values. The proofs stay right:
// `safeBound` uses the real bounds.
Interval Relaxation::scaled(int variable, const Interval& values) const {
  // In scaled units: the artificial limits lie 1e10 widths from the base.
  constexpr double artificialBound = 1e10;
  return {std::max((values.low - base_[variable]) / width_[variable], -artificialBound),
          std::min((values.high - base_[variable]) / width_[variable], artificialBound)};
}

// Scales the coefficients and limits of a row.
void Relaxation::scaleRow(size_t row, double* coefficients, double& low, double& high) {
  const size_t first = rows_[row].first,
               end = row + 1 < rows_.size() ? rows_[row + 1].first : columns_.size();
  // Puts x = base + width * y into the row and divides it by its largest coefficient. For 2x <= 10
  // with x in [1, 5], the coefficient is 2 * 4 = 8 and the shift 2, which gives y <= (10 - 2) / 8
  // = 1. The divisor is stored because `dualsOf` needs it.
  double shift = 0, largest = 0;
  for (size_t k = first; k < end; ++k) {
    coefficients[k - first] = values_[k] * width_[columns_[k]];
    shift += values_[k] * base_[columns_[k]];
    largest = std::max(largest, std::abs(coefficients[k - first]));
  }
  const double size = largest > 0 ? largest : 1;
  for (size_t k = first; k < end; ++k) coefficients[k - first] /= size;
  rows_[row].scale = size;
  low = limitOf((rows_[row].low - shift) / size);
  high = limitOf((rows_[row].high - shift) / size);
}

void Relaxation::load(const Box& box) {
  const int variables = form_.variables();
  setScale(box);
  std::vector<double> lower(variables), upper(variables), costs(variables);
  for (int j = 0; j < variables; ++j) {
    const Interval values = scaled(j, box[j]);
    lower[j] = values.low;
    upper[j] = values.high;
    costs[j] = costs_[j] * width_[j] / costScale_;
  }
  // Turns the rows into the column order that `loadProblem` takes. Terms are counted by column,
  // then summed to offsets: terms in columns 0, 2, 0 of three give the starts 0, 2, 2, 3. `next`
  // is the place for the next term of a column.
  std::vector<CoinBigIndex> start(variables + 1);
  for (const int column : columns_) ++start[column + 1];
  for (int j = 0; j < variables; ++j) start[j + 1] += start[j];
  std::vector<CoinBigIndex> next(start.begin(), start.end() - 1);
  std::vector<int> index(columns_.size());
  std::vector<double> value(columns_.size()), low(rows_.size()), high(rows_.size()), row;
  for (size_t i = 0; i < rows_.size(); ++i) {
    const size_t first = rows_[i].first, end = i + 1 < rows_.size() ? rows_[i + 1].first : columns_.size();
    row.resize(std::max(row.size(), end - first));  // a row may name a column twice
    scaleRow(i, row.data(), low[i], high[i]);
    for (size_t k = first; k < end; ++k) {
      const CoinBigIndex place = next[columns_[k]]++;
      index[place] = static_cast<int>(i);
      value[place] = row[k - first];
    }
  }
  simplex_.loadProblem(variables, static_cast<int>(rows_.size()), start.data(), index.data(), value.data(),
                       lower.data(), upper.data(), costs.data(), low.data(), high.data());
}

// Gives the solver the rows from `firstRow` on.
void Relaxation::append(size_t firstRow) {
  // There must be at least one new row. It is scaled with the base and width of the last `load`,
  // as the rows already in the solver are, and its offsets count from the first new term.
  std::vector<CoinBigIndex> start;
  std::vector<double> low(rows_.size() - firstRow), high(low.size());
  const int begin = rows_[firstRow].first;
  std::vector<double> coefficients(columns_.size() - begin);
  for (size_t i = firstRow; i < rows_.size(); ++i) {
    start.push_back(rows_[i].first - begin);
    scaleRow(i, coefficients.data() + start.back(), low[i - firstRow], high[i - firstRow]);
  }
  start.push_back(static_cast<CoinBigIndex>(columns_.size()) - begin);
  simplex_.addRows(static_cast<int>(low.size()), low.data(), high.data(), start.data(),
                   columns_.data() + begin, coefficients.data());
}

// The duals, or the dual ray that proves infeasibility, for the rows before scaling.
std::vector<double> Relaxation::dualsOf(const double* solverDuals, double costScale) const {
  // The solver's row is divided by its scale and its costs by `costScale`, so a dual of 0.5 with
  // cost scale 6 and row scale 3 is 0.5 * 6 / 3 = 1 for the original row.
  std::vector<double> duals(rows_.size());
  for (size_t i = 0; i < duals.size(); ++i) duals[i] = solverDuals[i] * costScale / rows_[i].scale;
  return duals;
}

std::vector<double> Relaxation::point() const {
  const double* solution = simplex_.primalColumnSolution();
  std::vector<double> point(form_.variables());
  for (size_t j = 0; j < point.size(); ++j) point[j] = base_[j] + width_[j] * solution[j];
  return point;
}

// A safe dual bound (Neumaier and Shcherbina): valid for any duals, tight for optimal ones.
double Relaxation::safeBound(const Box& box, const std::vector<LinearTerm>& costs,
                             const std::vector<double>& duals, double factor,
                             std::vector<double>& slopes) const {
  slopes.assign(form_.variables(), 0);
  // Without costs, as in a proof of infeasibility, there is no cost size to compare rounding
  // errors with.
  double largest = costs.empty() ? UNLIMITED : 0;
  for (const LinearTerm& term : costs) {
    slopes[term.column] = term.coefficient;
    largest = std::max(largest, std::abs(term.coefficient));
  }
  std::vector<double> sizes(form_.variables());
  for (int j = 0; j < form_.variables(); ++j) sizes[j] = std::abs(slopes[j]);
  // Splits the costs into duals times rows plus remaining slopes, and bounds the first part by row
  // limits and the second by the box. For x + y with the row x + y >= 2 and both in [0, 5], the
  // dual 1 gives 2; the dual 0.5 gives 0.5 * 2 plus slopes of 0.5 at 0, so 1: weaker, but still
  // valid.
  double bound = 0, size = 0;
  for (size_t i = 0; i < rows_.size(); ++i) {
    const double dual = factor * duals[i];
    // A positive dual needs the row's lower limit and a negative one the upper, as these make the
    // product smallest.
    const double side = dual > 0 ? rows_[i].low : rows_[i].high;
    // Leaving out a row is the same as giving it the dual 0, which keeps the bound valid.
    if (dual == 0 || !std::isfinite(dual) || !std::isfinite(side)) continue;
    bound += dual * side;
    size += std::abs(dual * side);
    const size_t end = i + 1 < rows_.size() ? rows_[i + 1].first : columns_.size();
    for (size_t k = rows_[i].first; k < end; ++k) {
      const double part = dual * values_[k];
      slopes[columns_[k]] -= part;
      sizes[columns_[k]] += std::abs(part);
    }
  }
  for (int j = 0; j < form_.variables(); ++j) {
    const double end = slopes[j] > 0 ? box[j].low : box[j].high;
    // A slope towards an infinite end leaves no finite bound. What remains after near
    // cancellation, up to 1e-10 of the terms and of the largest cost, is taken as zero.
    if (!std::isfinite(end)) {
      // Relative to huge duals, all costs would look like rounding errors.
      if (std::abs(slopes[j]) <= 1e4 * ROUNDING * std::min(sizes[j], largest)) {
        slopes[j] = 0;
        continue;
      }
      return -UNLIMITED;
    }
    if (slopes[j] != 0) bound += slopes[j] * end;
    size += (std::abs(slopes[j]) + sizes[j]) * std::abs(end);
  }
  // `size` adds up the magnitudes of the terms, so the margin grows with the rounding error that
  // they can cause.
  return bound - ROUNDING * size;
}

// Whether the solver's dual ray really proves that the box has no solution.
bool Relaxation::provesInfeasibility(const Box& box) {
  // Clp hands over ownership of the ray, hence the smart pointer.
  const std::unique_ptr<double[]> ray(simplex_.infeasibilityRay());
  if (!ray) return false;
  const std::vector<double> duals = dualsOf(ray.get(), 1);
  // With no costs the bound is one on zero, so a positive value is a contradiction. Both signs are
  // tried, which makes the proof independent of the ray's sign convention.
  for (const double factor : {1.0, -1.0})
    if (safeBound(box, {}, duals, factor, slopes_) > 0) return true;
  return false;
}

Relaxation::Result Relaxation::solve(const Box& box, double cutoff, int rounds) {
  // Drops the cuts of the last box and the cutoff row of `probe`. Envelopes depend on the box and
  // are built anew.
  rows_.resize(fixedRows_);
  columns_.resize(fixedTerms_);
  values_.resize(fixedTerms_);
  cuts_.clear();
  for (const Relation& relation : form_.relations) addEnvelope(form_, relation, box, cuts_);
  for (const Cut& cut : cuts_) addCut(cut);
  load(box);
  countWork(1e-4 + 1e-7 * static_cast<double>(columns_.size()));

  Result result;
  for (int round = 0;; ++round) {
    simplex_.dual();
    iterations_ += simplex_.numberIterations();
    // Status 1 is Clp's verdict of infeasibility, within its tolerances. If the ray doesn't prove
    // it, the box stays possible and the next test ends the loop with the bound and point of the
    // last round, if there was one.
    if (simplex_.status() == 1) {
      result.possible = !provesInfeasibility(box);
      if (!result.possible) return result;
    }
    if (simplex_.status() != 0) break;
    const double before = result.bound;
    const std::vector<double> duals = dualsOf(simplex_.dualRowSolution(), costScale_);
    const double bound = safeBound(box, form_.objective, duals, 1, slopes_) + form_.constant;
    result.point = point();
    // The bound of an earlier round stays valid, so a worse one can't replace it.
    result.bound = std::max(result.bound, bound);
    if (bound > cutoff) {
      result.possible = false;
      return result;
    }
    if (round >= rounds || watch_.shallStop() || !enabled(FastPath::TangentCuts)) break;
    // Goes on only while a round gains enough. With a bound of 100 before and a cutoff of 110, the
    // least gain is 1e-3 * max(0.1, 10) = 0.01.
    if (round > 0 && std::isfinite(before) &&
        result.bound - before < 1e-3 * std::max(1e-3 * std::abs(before), std::min(cutoff - before, 1e30)))
      break;
    const size_t first = rows_.size();
    cuts_.clear();
    for (const Relation& relation : form_.relations) addTangent(form_, relation, box, result.point, cuts_);
    for (const Cut& cut : cuts_) addCut(cut);
    moments_.clear();
    if (enabled(FastPath::SemidefiniteCuts)) semidefiniteCuts_.add(box, result.point, moments_);
    for (const BoundedRow& row : moments_) addRow(row.terms, row.low, row.high);
    // Without new rows the next round would solve the same problem again.
    if (rows_.size() == first) break;
    append(first);
  }
  return result;
}

bool Relaxation::probe(Box& box, double cutoff, const std::vector<int>& variables) {
  // Only solutions better than the cutoff count.
  const size_t rows = rows_.size();
  // This row stays until the next `solve`. The cuts were made for the box of the last `solve`, so
  // `box` must not reach beyond that one.
  if (std::isfinite(cutoff) && !form_.objective.empty()) {
    addRow(form_.objective, -UNLIMITED, cutoff - form_.constant);
    append(rows);
  }
  bool possible = true;
  std::vector<double> costs(form_.variables());
  for (const int variable : variables) {
    for (const double sign : {1.0, -1.0}) {
      Interval& values = box[variable];
      if (!possible || watch_.shallStop() || values.high - values.low <= REACHED * scaleOf(values.low))
        continue;
      // The sign 1 minimises the variable, and -1 minimises its negative, which maximises it. The
      // model's own costs come back with the next `load`.
      costs[variable] = sign;
      std::copy(costs.begin(), costs.end(), simplex_.objective());
      // New costs leave the last solution feasible, so the primal method can go on from it.
      simplex_.primal();
      iterations_ += simplex_.numberIterations();
      if (simplex_.status() == 1) {
        possible = !provesInfeasibility(box);
      } else if (simplex_.status() == 0) {
        // The solver's cost is 1 per scaled unit, which is one width of the real variable, so the
        // width takes the place of the cost scale.
        const double limit = safeBound(box, {{variable, sign}},
                                       dualsOf(simplex_.dualRowSolution(), width_[variable]), 1, slopes_);
        if (std::isfinite(limit)) {
          // The limit is for sign * variable: a limit of -7 with sign -1 means at most 7.
          double bound = sign * limit;
          // Integral columns round inwards: a lower bound of 2.3 becomes 3 and an upper one of 6.7
          // becomes 6. The slack keeps a bound that is just past an integer through rounding from
          // losing that integer.
          if (form_.isIntegral[variable])
            bound = sign > 0 ? std::ceil(bound - REACHED) : std::floor(bound + REACHED);
          if (sign > 0 ? bound > values.low : bound < values.high) {
            (sign > 0 ? values.low : values.high) = bound;
            if (values.low > values.high) {
              // Ends that cross by a negligible amount are put down to rounding and swapped; a
              // wider crossing means that nothing is left.
              possible = values.low - values.high <= NEGLIGIBLE * scaleOf(values.low);
              std::swap(values.low, values.high);
            }
            // Later probes profit from the narrower range. It is expressed in the old scale, since
            // the loaded rows still use that.
            const Interval seen = scaled(variable, values);
            simplex_.setColumnBounds(variable, seen.low, seen.high);
          }
        }
      }
      costs[variable] = 0;
    }
  }
  return possible;
}

}  // namespace karst::nimba
