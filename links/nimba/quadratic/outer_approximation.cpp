#include "links/nimba/quadratic/outer_approximation.h"

#include <ClpSimplex.hpp>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>

#include "fast_paths/fast_paths.h"
#include "links/nimba/forms/extension.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/integer/tree_search.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/parameters.h"
#include "links/nimba/quadratic/convex_form.h"
#include "links/nimba/rows/bounds_from_rows.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/runs/node_limit.h"
#include "links/nimba/search_library.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

using Term = ConvexForm::Term;

// The objective is scaled to this size, where the linear solver's tolerances leave nine digits of it.
constexpr double SIZE = 1000;
constexpr double ROUNDING = 1e-9, SETTLED = 1e-8;  // relative to the size
constexpr int MOST_PASSES = 60;
// The relaxation is left where its bound rises by less than this, relative to the size, in so many passes.
constexpr double LEAST_GAIN = 1e-4;
constexpr int PASSES_TO_GAIN = 4;
constexpr double STEEPEST = 1e10;  // slope of a tangent
constexpr double LEAST_ON = 1e-9;  // a binary below this is off
constexpr double WHOLE = 1e-6;     // distance from an integer that the linear solver leaves
// Relative to the size: an optimum that differs by more from what the tangents say is in doubt.
constexpr double DOUBTFUL = 1e-5;
// A tangent is dropped where another one is higher, or lower by less than this, relative to the size. Fewer
// tangents make each round shorter, but more rounds are needed, as for portfolios of at most 10 out of 100
// assets.
constexpr double CROWDED = 0.03;

// Bounds a term's epigraph variable from below: by `foot` plus the slopes times the columns, where they are
// on.
struct Tangent {
  size_t term;
  std::vector<double> point;  // at which it touches the function
  double foot;
  std::vector<double> slopes;

  double heightAt(const std::vector<double>& columns) const {
    return std::inner_product(columns.begin(), columns.end(), slopes.begin(), foot);
  }
};

class OuterApproximation {
 public:
  // The form's objective is `scale` times the given one.
  OuterApproximation(NBmodel& model, ConvexForm form, double scale, const ModelData& given,
                     const Solution& relaxed, RunWatch& watch, Incumbent& incumbent)
      : model_(model),
        given_(given),
        form_(std::move(form)),
        watch_(watch),
        incumbent_(incumbent),
        scale_(scale),
        limit_(model, watch, ROUNDING),
        firstEpigraph_(form_.data.columns - static_cast<int>(form_.terms.size())),
        relaxed_(form_.complete(relaxed.primal)),
        room_(roomOfTerms()),
        region_(form_.data) {
    if (!tightenBounds(region_, std::vector<bool>(region_.rows, true))) region_ = form_.data;
    if (!incumbent.isEmpty()) best_ = minimised(incumbent.objective());
    simplex_.passInMessageHandler(&log_);
    fillSimplex(model_, form_.data, simplex_);
    newest_.resize(form_.terms.size());
    for (size_t k = 0; k < form_.terms.size(); ++k) addTangent(k, columnsOf(k, relaxed_));
  }

  std::optional<TreeEnd> run() {
    TreeEnd result;
    // Where this finds no optimum, the search begins without a bound.
    const End end = relaxRoot();
    double bound = end == End::Infeasible || end == End::Lost ? -NB_INFINITY : simplex_.objectiveValue();
    while (!result.finished) {
      model_.progress.bound = asStated(bound);
      std::vector<std::vector<double>> found;
      const TreeResult tree =
          searchLibrary().searchTree(model_, withTangents(), limit(), watch_,
                                     [&](const std::vector<double>& values) { found.push_back(values); });
      result.nodes += tree.nodes;
      const bool isOver = watch_.shallStop() || watch_.secondsLeft() <= 0.01;
      if (!tree.finished && !isOver) return {};
      // Its tangents make the objective exact for integers that were evaluated before.
      const bool isNew = !tree.best.empty() && improve(tree.best);
      for (const std::vector<double>& values : found) improve(values);
      if (isNew) addMissingTangents(tree.best, tree.best);
      bound = std::max(bound, std::min(tree.bound, best_));
      if (isOver) break;
      result.finished = !isNew || bound >= limit();
      if (!isNew && !tree.best.empty() && (!settled_ || isDoubtful(tree.best))) return {};
      if (!isNew && !tree.closeEnough) bound = std::max(bound, limit());
    }
    const double proved = result.finished && !limit_.isLate() ? best_ : std::min(bound, best_);
    result.bound = result.finished && best_ >= NB_INFINITY ? NB_INFINITY : asStated(proved);
    return result;
  }

 private:
  double minimised(double objective) const { return scale_ * given_.sense * (objective - given_.constant); }
  double asStated(double value) const { return given_.sense * value / scale_ + given_.constant; }

  // Solutions with this value or a higher one are no better.
  double limit() {
    if (best_ >= NB_INFINITY) return NB_INFINITY;
    limit_.update();
    return std::min(scale_ * limit_.of(best_ / scale_), best_ - ROUNDING * SIZE);
  }

  // Whether integers that were evaluated before seem to allow a still better solution.
  bool isDoubtful(const std::vector<double>& values) const {
    const std::vector<double>& cost = form_.data.cost;
    return std::inner_product(cost.begin(), cost.end(), values.begin(), 0.0) < best_ - DOUBTFUL * SIZE;
  }

  // The size to which differences in each term are relative.
  std::vector<double> roomOfTerms() const {
    std::vector<double> terms(form_.data.rows + 1), room;
    for (const Term& term : form_.terms) ++terms[term.row + 1];
    for (const Term& term : form_.terms) {
      const double size = term.row < 0 ? SIZE : scaleOf(form_.data.rhs[term.row]);
      room.push_back(size / terms[term.row + 1]);
    }
    return room;
  }

  // How far the binary turns the term on, from 0 to 1.
  static double onOf(const Term& term, const std::vector<double>& values) {
    if (term.decision < 0) return 1;
    return term.offValue == 0 ? values[term.decision] : 1 - values[term.decision];
  }

  std::vector<double> columnsOf(size_t which, const std::vector<double>& values) const {
    std::vector<double> point;
    for (const int column : form_.terms[which].columns) point.push_back(values[column]);
    return point;
  }

  // Between the column's bounds, and away from them.
  double middleOf(int column) const {
    const double low = region_.lower[column], high = region_.upper[column];
    if (!isInfinite(low) && !isInfinite(high)) return (low + high) / 2;
    return std::clamp(relaxed_[column], low + 1, std::max(low + 1, high - 1));
  }

  // Functions of one integer column are bounded by the line through its two neighbouring values, which is
  // closer than any tangent. At an integer the side counts on which the relaxation's optimum lies.
  std::optional<Tangent> secantAt(size_t which, const std::vector<double>& point) {
    const Term& term = form_.terms[which];
    const int column = term.columns[0];
    if (term.columns.size() > 1 || form_.data.columnType[column] == 'C') return {};
    double low = std::floor(point[0] + WHOLE);
    if (std::abs(point[0] - low) <= WHOLE && relaxed_[column] < low) --low;
    const double least = std::ceil(form_.data.lower[column]);
    low = std::clamp(low, least, std::max(least, std::floor(form_.data.upper[column]) - 1));
    const double high = low + 1, foot = evaluator_.value(term.function, &low),
                 slope = evaluator_.value(term.function, &high) - foot;
    if (!(std::abs(slope) <= STEEPEST)) return {};
    return Tangent{which, {low}, foot - slope * low, {slope}};
  }

  // Where the function ends, or is steeper than linear solvers take, the tangent is taken at a point nearby,
  // else farther away. The relaxation's optimum may lie there, too.
  std::optional<Tangent> tangentAt(size_t which, const std::vector<double>& point) {
    const Term& term = form_.terms[which];
    if (std::optional<Tangent> secant = secantAt(which, point)) return secant;
    for (const bool toMiddle : {true, false})
      for (const double inwards : {0.0, 1e-9, 1e-4, 0.5, 0.9, 0.99}) {
        Tangent tangent{which, point, 0, {}};
        std::vector<double>& at = tangent.point;
        for (size_t i = 0; i < at.size(); ++i) {
          const int column = term.columns[i];
          at[i] += inwards * ((toMiddle ? middleOf(column) : relaxed_[column]) - at[i]);
        }
        if (!evaluator_.gradient(term.function, at.data(), tangent.foot, tangent.slopes) ||
            evaluator_.wasUpright() ||
            std::ranges::any_of(tangent.slopes, [](double slope) { return std::abs(slope) > STEEPEST; }))
          continue;
        tangent.foot -= std::inner_product(at.begin(), at.end(), tangent.slopes.begin(), 0.0);
        return tangent;
      }
    return {};
  }

  // The tangent's lower bound for the epigraph variable.
  double heightOf(const Tangent& tangent, const std::vector<double>& values) const {
    const Term& term = form_.terms[tangent.term];
    double height = term.offCost + (tangent.foot - term.offCost) * onOf(term, values);
    for (size_t i = 0; i < term.columns.size(); ++i) height += tangent.slopes[i] * values[term.columns[i]];
    return height;
  }

  // As a row, which is at most `limit`.
  std::vector<LinearTerm> rowOf(const Tangent& tangent, double& limit) const {
    const Term& term = form_.terms[tangent.term];
    std::vector<LinearTerm> terms{{firstEpigraph_ + static_cast<int>(tangent.term), -1}};
    // The linear solver fails numerically with coefficients that hardly count.
    const auto add = [&](int column, double coefficient) {
      const double reach = std::max(std::abs(form_.data.lower[column]), std::abs(form_.data.upper[column]));
      if (std::abs(coefficient) * std::min(reach, 1e6) > ROUNDING * room_[tangent.term])
        terms.push_back({column, coefficient});
    };
    for (size_t i = 0; i < term.columns.size(); ++i) add(term.columns[i], tangent.slopes[i]);
    const double rise = tangent.foot - term.offCost;
    if (term.decision >= 0) add(term.decision, term.offValue == 0 ? rise : -rise);
    limit = term.decision < 0 || term.offValue == 1 ? -tangent.foot : -term.offCost;
    return terms;
  }

  void addTangent(Tangent tangent) {
    double limit;
    std::vector<int> columns;
    std::vector<double> coefficients;
    for (const LinearTerm& term : rowOf(tangent, limit)) {
      columns.push_back(term.column);
      coefficients.push_back(term.coefficient);
    }
    simplex_.addRow(static_cast<int>(columns.size()), columns.data(), coefficients.data(), -COIN_DBL_MAX,
                    limit);
    newest_[tangent.term] = tangent.point;
    tangents_.push_back(std::move(tangent));
  }

  void addTangent(size_t which, const std::vector<double>& point) {
    if (std::optional<Tangent> tangent = tangentAt(which, point)) addTangent(std::move(*tangent));
  }

  enum class End { Settled, Unsettled, Infeasible, Lost };

  // Goes on to the relaxation's next optimum. The solver may call steep tangents infeasible: solving without
  // costs shows whether they are.
  End solveContinuous() {
    if (resolve(simplex_)) return End::Settled;
    const std::vector<double> cost(simplex_.objective(), simplex_.objective() + form_.data.columns);
    std::fill_n(simplex_.objective(), cost.size(), 0.0);
    simplex_.allSlackBasis(true);
    simplex_.primal();
    const bool isFeasible = simplex_.status() == 0;
    std::copy(cost.begin(), cost.end(), simplex_.objective());
    if (!isFeasible) return simplex_.status() == 1 ? End::Infeasible : End::Lost;
    simplex_.primal();
    return simplex_.status() == 0 ? End::Settled : End::Lost;
  }

  std::vector<double> optimum() const {
    return {simplex_.getColSolution(), simplex_.getColSolution() + form_.data.columns};
  }

  // In-out separation (Ben-Ameur and Neto): linear optima jump from one end to the other where many columns
  // have products, so tangents touch the functions between them and a point that follows slowly.
  End relaxRoot() {
    std::vector<double> inner = relaxed_;
    double before = -NB_INFINITY;
    End end = End::Unsettled;
    for (int pass = 0; pass < MOST_PASSES && end == End::Unsettled; ++pass) {
      if (const End solved = solveContinuous(); solved != End::Settled) return solved;
      if (watch_.shallStop()) break;
      if (pass % PASSES_TO_GAIN == 0) {
        if (simplex_.objectiveValue() < before + LEAST_GAIN * SIZE) break;
        before = simplex_.objectiveValue();
      }
      const std::vector<double> values = optimum();
      for (int j = 0; j < firstEpigraph_; ++j) inner[j] = (inner[j] + values[j]) / 2;
      if (!addMissingTangents(values, inner) && !addMissingTangents(values, values)) end = End::Settled;
    }
    if (enabled(FastPath::CutPurging)) purgeCuts(0);
    return end;
  }

  // Solves the relaxation between the present bounds, and adds the tangents that it violates, until its
  // optimum has the value that is known to be right.
  End relax(double known) {
    const size_t before = tangents_.size();
    End end = End::Unsettled;
    for (int pass = 0; pass < MOST_PASSES && end == End::Unsettled; ++pass) {
      if (const End solved = solveContinuous(); solved != End::Settled) return solved;
      if (watch_.shallStop()) break;
      if (simplex_.objectiveValue() >= known - SETTLED * SIZE || !addMissingTangents(optimum(), optimum()))
        end = End::Settled;
    }
    if (enabled(FastPath::CutPurging)) purgeCuts(before);
    return end;
  }

  // Whether each epigraph variable has reached its function's value, where the term is on.
  bool isExact(const std::vector<double>& values) {
    for (size_t k = 0; k < form_.terms.size(); ++k) {
      if (onOf(form_.terms[k], values) < 0.5) continue;
      const double value = evaluator_.value(form_.terms[k].function, columnsOf(k, values).data());
      if (!(value - values[firstEpigraph_ + k] <= DOUBTFUL * room_[k])) return false;
    }
    return true;
  }

  // Adds the tangents at a point that the values violate. False when there are none.
  bool addMissingTangents(const std::vector<double>& values, const std::vector<double>& at) {
    const size_t before = tangents_.size();
    for (size_t k = 0; k < form_.terms.size(); ++k) {
      const Term& term = form_.terms[k];
      const double on = onOf(term, at);
      if (on < LEAST_ON) continue;
      std::vector<double> point = columnsOf(k, at);
      for (size_t i = 0; i < point.size(); ++i)
        point[i] =
            std::clamp(point[i] / on, form_.data.lower[term.columns[i]], form_.data.upper[term.columns[i]]);
      std::optional<Tangent> tangent = tangentAt(k, std::move(point));
      // The linear solver leaves small violations: no other tangent removes them.
      if (tangent && tangent->point != newest_[k] &&
          heightOf(*tangent, values) - values[firstEpigraph_ + k] > SETTLED * room_[k])
        addTangent(std::move(*tangent));
    }
    return tangents_.size() > before;
  }

  // Purges the tangents from this one on: keeps those that bind at the optimum, and others that no similar
  // one replaces.
  void purgeCuts(size_t from) {
    const int firstRow = simplex_.numberRows() - static_cast<int>(tangents_.size());
    std::vector<std::vector<const Tangent*>> kept(form_.terms.size());
    for (size_t i = 0; i < from; ++i) kept[tangents_[i].term].push_back(&tangents_[i]);
    const auto bears = [&](size_t i) {
      return std::abs(simplex_.getRowPrice()[firstRow + static_cast<int>(i)]) > ROUNDING;
    };
    for (size_t i = from; i < tangents_.size(); ++i)
      if (bears(i)) kept[tangents_[i].term].push_back(&tangents_[i]);
    std::vector<int> idle;
    std::vector<bool> isIdle(tangents_.size());
    for (size_t i = from; i < tangents_.size(); ++i) {
      if (bears(i)) continue;
      const Tangent& tangent = tangents_[i];
      std::vector<const Tangent*>& others = kept[tangent.term];
      const double height = tangent.heightAt(tangent.point);
      isIdle[i] = std::any_of(others.begin(), others.end(), [&](const Tangent* other) {
        return height - other->heightAt(tangent.point) < CROWDED * room_[tangent.term];
      });
      if (isIdle[i])
        idle.push_back(firstRow + static_cast<int>(i));
      else
        others.push_back(&tangent);
      if (isIdle[i]) newest_[tangent.term].clear();
    }
    size_t next = from;
    for (size_t i = from; i < tangents_.size(); ++i)
      if (!isIdle[i]) std::swap(tangents_[next++], tangents_[i]);
    tangents_.resize(next);
    simplex_.deleteRows(static_cast<int>(idle.size()), idle.data());
  }

  ModelData withTangents() const {
    ModelData problem = form_.data;
    Extension extension(problem);
    for (const Tangent& tangent : tangents_) {
      double limit;
      std::vector<LinearTerm> terms = rowOf(tangent, limit);
      extension.addRow('L', limit, std::move(terms));
    }
    extension.finish();
    return problem;
  }

  // Solves the continuous problem for these integers by the solver for such problems: tangents at its optimum
  // make the linear one nearly exact. Gives the optimum's value, infinite where there is none.
  double addTangentsAtOptimum(const std::vector<double>& decisions) {
    ModelData fixed = fixIntegers(given_, decisions);
    if (!tightenBounds(fixed, linearRows(model_, given_))) return NB_INFINITY;
    const auto isOff = [&](int column) { return fixed.lower[column] == 0 && fixed.upper[column] == 0; };
    std::erase_if(fixed.quadratic,
                  [&](const QuadraticTerm& term) { return isOff(term.column1) || isOff(term.column2); });
    const Progress before = model_.progress;
    Solution exact;
    const int code = solveLocally(model_, fixed, 1, watch_, exact, Effort::Quick);
    model_.progress = before;
    if (code != NB_OK || (exact.status != NB_STATUS_OPTIMAL && exact.status != NB_STATUS_LOCAL_OPTIMAL))
      return NB_INFINITY;
    incumbent_.offer(exact.primal);
    std::vector<double> point = form_.complete(exact.primal);
    point.resize(form_.data.columns, -NB_INFINITY);
    addMissingTangents(point, point);
    return minimised(exact.objective);
  }

  // Solves the continuous problem for these integers, and takes its solution and tangents. False when that
  // has been done before.
  bool improve(const std::vector<double>& values) {
    const ModelData& data = form_.data;
    std::vector<double> decisions(firstEpigraph_);
    for (int j = 0; j < firstEpigraph_; ++j)
      if (data.columnType[j] != 'C') decisions[j] = std::round(values[j]);
    if (!tried_.insert(decisions).second) return false;
    const double known = addTangentsAtOptimum(decisions);
    for (int j = 0; j < firstEpigraph_; ++j)
      if (data.columnType[j] != 'C') simplex_.setColumnBounds(j, decisions[j], decisions[j]);
    const End end = relax(known);
    settled_ &= end == End::Settled || end == End::Infeasible;
    if (end == End::Settled || end == End::Unsettled) {
      // The linear solver may violate bounds a little, where some functions have no value.
      std::vector<double> best = optimum();
      for (int j = 0; j < firstEpigraph_; ++j) best[j] = std::clamp(best[j], data.lower[j], data.upper[j]);
      settled_ &= known < NB_INFINITY || isExact(best);
      incumbent_.offer(best);
      if (!incumbent_.isEmpty()) best_ = minimised(incumbent_.objective());
    }
    for (int j = 0; j < firstEpigraph_; ++j)
      if (data.columnType[j] != 'C') simplex_.setColumnBounds(j, data.lower[j], data.upper[j]);
    return true;
  }

  NBmodel& model_;
  const ModelData& given_;
  ConvexForm form_;
  RunWatch& watch_;
  Incumbent& incumbent_;
  const double scale_;
  NodeLimit limit_;
  const int firstEpigraph_;            // column
  const std::vector<double> relaxed_;  // the relaxation's optimum
  const std::vector<double> room_;     // by term
  ModelData region_;                   // the form, with bounds that follow from its rows
  double best_ = NB_INFINITY;
  CoinLog log_{model_, 0};
  ClpSimplex simplex_;
  FunctionEvaluator evaluator_{{}};
  std::vector<Tangent> tangents_;            // the simplex has them last
  std::vector<std::vector<double>> newest_;  // the last tangent's point, by term
  std::set<std::vector<double>> tried_;      // integer assignments
  bool settled_ = true;                      // the best of all that were tried is exact
};

// How large the terms of each row are at a point.
std::vector<double> sizesOfRows(const ModelData& data, const std::vector<double>& point) {
  std::vector<double> sizes;
  for (const double limit : data.rhs) sizes.push_back(std::abs(limit));
  for (const QuadraticTerm& term : data.quadratic)
    if (term.row >= 0)
      sizes[term.row] += std::abs(term.coefficient * point[term.column1] * point[term.column2]);
  return sizes;
}

// Rows of quadratic terms as large as these have rounding errors that the linear solver takes for
// infeasibility: they are scaled down.
ModelData withScaledRows(ModelData data, const std::vector<double>& point) {
  constexpr double huge = 1e9;
  const std::vector<double> sizes = sizesOfRows(data, point);
  std::vector<double> scale(data.rows, 1);
  for (const QuadraticTerm& term : data.quadratic)
    if (term.row >= 0 && sizes[term.row] > huge) scale[term.row] = SIZE / sizes[term.row];
  for (QuadraticTerm& term : data.quadratic)
    if (term.row >= 0) term.coefficient *= scale[term.row];
  for (size_t k = 0; k < data.matrix.row.size(); ++k) data.matrix.value[k] *= scale[data.matrix.row[k]];
  for (int i = 0; i < data.rows; ++i) data.rhs[i] *= scale[i];
  return data;
}

}  // namespace

std::optional<TreeEnd> solveByOuterApproximation(NBmodel& model, const ModelData& data,
                                                 const Solution& relaxed, RunWatch& watch,
                                                 Incumbent& incumbent) {
  if (!enabled(FastPath::OuterApproximation) || relaxed.primal.size() != static_cast<size_t>(data.columns))
    return {};
  // An absolute gap counts in the model's own units.
  const bool hasGap = realParameter(model, Parameter::MipAbsoluteGap) > 0;
  const double scale = hasGap ? 1 : SIZE / std::max(sizeOf(data, relaxed), 1e-6);
  std::optional<ConvexForm> form = convexForm(model, withScaledRows(data, relaxed.primal), scale);
  if (!form) return {};
  return OuterApproximation(model, std::move(*form), scale, data, relaxed, watch, incumbent).run();
}

}  // namespace karst::nimba
