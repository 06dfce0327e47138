#include "links/nimba/quadratic/tangent_search.h"

#include <ClpSimplex.hpp>
#include <algorithm>
#include <cmath>
#include <set>

#include "links/nimba/forms/extension.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/parameters.h"
#include "links/nimba/quadratic/square_form.h"
#include "links/nimba/rows/bounds_from_rows.h"
#include "links/nimba/search_library.h"

namespace karst::nimba {
namespace {

using Square = SquareForm::Square;

// The objective is scaled to this size, where the linear solver's tolerances leave nine digits of it.
constexpr double SIZE = 1000;
constexpr double ROUNDING = 1e-9, SETTLED = 1e-8;  // beside the size
constexpr int MOST_PASSES = 60;
constexpr double LEAST_ON = 1e-9;  // a decision below this is off
// Tangents that leave less than this beside the size between them are as good as one. Fewer make the rounds
// short and many: risk with at most 10 of 100 assets wants some.
constexpr double CROWDED = 0.03;
// Before the first round, that many at most between the bounds of a column.
constexpr int MOST_SPREAD = 3;

// What the objective's parts add up to there, whatever their signs.
double sizeOf(const ModelData& data, const Solution& point) {
  double linear = data.constant, size = 0;
  for (int j = 0; j < data.columns; ++j) {
    linear += data.cost[j] * point.primal[j];
    size += std::abs(data.cost[j] * point.primal[j]);
  }
  return size + std::abs(point.objective - linear);
}

// Adds a column for the area of each square. The problem is minimised then, without a constant.
void makeLinear(SquareForm& form, double scale) {
  ModelData& data = form.data;
  for (double& cost : data.cost) cost *= data.sense * scale;
  data.sense = 1;
  data.constant = 0;
  Extension extension(data);
  for (Square& square : form.squares) {
    square.weight *= scale;
    extension.addColumn('C', 0, NB_INFINITY, 1);
  }
  extension.finish();
}

class TangentSearch {
 public:
  TangentSearch(NBmodel& model, SquareForm form, const ModelData& given, const Solution& relaxed,
                double known, RunWatch& watch, const std::function<double(const std::vector<double>&)>& offer)
      : model_(model),
        given_(given),
        form_(std::move(form)),
        watch_(watch),
        offer_(offer),
        // An absolute gap counts in the model's own units.
        scale_(realParameter(model, Parameter::MipAbsoluteGap) > 0
                   ? 1
                   : SIZE / std::max(sizeOf(given, relaxed), 1e-6)),
        firstArea_(form_.data.columns) {
    if (!isInfinite(known)) best_ = minimised(known);
    makeLinear(form_, scale_);
    simplex_.passInMessageHandler(&log_);
    fillSimplex(model_, form_.data, simplex_);
    const std::vector<double> point = form_.complete(relaxed.primal);
    for (size_t k = 0; k < form_.squares.size(); ++k) addTangent(k, point[form_.squares[k].column]);
    spreadTangents();
  }

  std::optional<QuadraticSearchResult> run() {
    if (!relax()) return {};
    QuadraticSearchResult result;
    double bound = simplex_.objectiveValue();
    while (!result.finished) {
      model_.progress.bound = asStated(bound);
      std::vector<std::vector<double>> found;
      const TreeResult tree =
          searchLibrary().searchStandIn(model_, withTangents(), limit(), SearchWay::Presolved, watch_,
                                        [&](const std::vector<double>& values) { found.push_back(values); });
      result.nodes += tree.nodes;
      if (watch_.reason() == NB_OK && !tree.finished) return {};
      // Its tangents make the objective exact where decisions were tried before.
      const bool isNew = !tree.best.empty() && improve(tree.best);
      for (const std::vector<double>& values : found) improve(values);
      if (isNew) addMissingTangents(tree.best);
      bound = std::max(bound, std::min(tree.bound, best_));
      if (watch_.reason() != NB_OK) break;
      result.finished = !isNew || bound >= limit();
      if (!isNew && !tree.closeEnough) bound = std::max(bound, limit());
    }
    const double proved = result.finished && !isLate() ? best_ : std::min(bound, best_);
    result.bound = result.finished && best_ >= NB_INFINITY ? NB_INFINITY : asStated(proved);
    return result;
  }

 private:
  double minimised(double objective) const { return scale_ * given_.sense * (objective - given_.constant); }
  double asStated(double value) const { return given_.sense * value / scale_ + given_.constant; }

  // Whether the best solution only has to be within the relative gap.
  bool isLate() const { return watch_.secondsUsed() > intParameter(model_, Parameter::MipRelativeAfter); }

  // Solutions from this value on are no better.
  double limit() const {
    if (best_ >= NB_INFINITY) return NB_INFINITY;
    double gap = std::max(realParameter(model_, Parameter::MipAbsoluteGap), ROUNDING * SIZE);
    if (isLate())
      gap = std::max(gap,
                     realParameter(model_, Parameter::MipRelativeGap) * scale_ * std::abs(asStated(best_)));
    return best_ - gap;
  }

  // How much of the square's column the decision lets through.
  double onOf(const Square& square, const std::vector<double>& values) const {
    if (square.decision < 0) return 1;
    return square.offValue == 0 ? values[square.decision] : 1 - values[square.decision];
  }

  // The area of x^2 is at least 2px - p^2 for each p, and times the decision where there is one.
  std::vector<LinearTerm> tangentAt(size_t which, double point, double& limit) const {
    const Square& square = form_.squares[which];
    const double foot = square.weight * point * point;
    std::vector<LinearTerm> terms{{firstArea_ + static_cast<int>(which), -1},
                                  {square.column, 2 * square.weight * point}};
    if (square.decision >= 0) terms.push_back({square.decision, square.offValue == 0 ? -foot : foot});
    limit = square.decision < 0 || square.offValue == 1 ? foot : 0;
    return terms;
  }

  void addTangent(size_t which, double point) {
    double limit;
    std::vector<int> columns;
    std::vector<double> coefficients;
    for (const LinearTerm& term : tangentAt(which, point, limit)) {
      columns.push_back(term.column);
      coefficients.push_back(term.coefficient);
    }
    simplex_.addRow(static_cast<int>(columns.size()), columns.data(), coefficients.data(), -COIN_DBL_MAX,
                    limit);
    tangents_.emplace_back(which, point);
  }

  // Columns that the continuous optimum turns off shouldn't seem free of cost when they are on.
  void spreadTangents() {
    ModelData region = form_.data;
    if (!narrowBounds(region, std::vector<bool>(region.rows, true))) return;
    for (size_t k = 0; k < form_.squares.size(); ++k) {
      const Square& square = form_.squares[k];
      const double low = region.lower[square.column], high = region.upper[square.column];
      if (isInfinite(low) || isInfinite(high) || square.decision < 0) continue;
      const double step =
          std::max((high - low) / (MOST_SPREAD + 1), std::sqrt(CROWDED * room() / square.weight));
      for (double at = low + step; at < high; at += step) addTangent(k, at);
    }
  }

  // Solves the continuous problem as its bounds stand, with the tangents that it asks for. False when there
  // is no solution.
  bool relax() {
    const size_t before = tangents_.size();
    for (int pass = 0; pass < MOST_PASSES; ++pass) {
      simplex_.dual();
      if (simplex_.status() != 0) return false;
      const double* values = simplex_.getColSolution();
      if (watch_.shallStop() || !addMissingTangents({values, values + form_.data.columns})) break;
    }
    thinOut(before);
    return true;
  }

  // False when all areas are large enough.
  bool addMissingTangents(const std::vector<double>& values) {
    const size_t before = tangents_.size();
    for (size_t k = 0; k < form_.squares.size(); ++k) {
      const Square& square = form_.squares[k];
      const double on = onOf(square, values), value = values[square.column];
      if (on < LEAST_ON) continue;
      const double missing = square.weight * value * value / on - values[firstArea_ + k];
      if (missing > SETTLED * room()) addTangent(k, value / on);
    }
    return tangents_.size() > before;
  }

  // Each square's share of the size.
  double room() const { return SIZE / static_cast<double>(form_.squares.size()); }

  // Of the tangents from this one on, keeps those that bear the optimum, and others where there are few.
  void thinOut(size_t from) {
    const int firstRow = simplex_.numberRows() - static_cast<int>(tangents_.size());
    std::vector<std::vector<double>> kept(form_.squares.size());
    for (size_t i = 0; i < from; ++i) kept[tangents_[i].first].push_back(tangents_[i].second);
    const auto bears = [&](size_t i) {
      return std::abs(simplex_.getRowPrice()[firstRow + static_cast<int>(i)]) > ROUNDING;
    };
    for (size_t i = from; i < tangents_.size(); ++i)
      if (bears(i)) kept[tangents_[i].first].push_back(tangents_[i].second);
    std::vector<int> idle;
    size_t next = from;
    for (size_t i = from; i < tangents_.size(); ++i) {
      const auto [which, point] = tangents_[i];
      const double weight = form_.squares[which].weight;
      const bool isCrowded = std::any_of(kept[which].begin(), kept[which].end(), [&](double other) {
        return weight * (other - point) * (other - point) < CROWDED * room();
      });
      if (!bears(i) && isCrowded) {
        idle.push_back(firstRow + static_cast<int>(i));
        continue;
      }
      if (!bears(i)) kept[which].push_back(point);
      tangents_[next++] = tangents_[i];
    }
    tangents_.resize(next);
    simplex_.deleteRows(static_cast<int>(idle.size()), idle.data());
  }

  ModelData withTangents() const {
    ModelData problem = form_.data;
    Extension extension(problem);
    for (const auto& [which, point] : tangents_) {
      double limit;
      std::vector<LinearTerm> terms = tangentAt(which, point, limit);
      extension.addRow('L', limit, std::move(terms));
    }
    extension.finish();
    return problem;
  }

  // Takes the best solution with these decisions, and its tangents. False when that has been done before.
  bool improve(const std::vector<double>& values) {
    const ModelData& data = form_.data;
    std::vector<double> decisions(firstArea_);
    for (int j = 0; j < firstArea_; ++j)
      if (data.columnType[j] != 'C') decisions[j] = std::round(values[j]);
    if (!tried_.insert(decisions).second) return false;
    for (int j = 0; j < firstArea_; ++j)
      if (data.columnType[j] != 'C') simplex_.setColumnBounds(j, decisions[j], decisions[j]);
    if (relax()) {
      const double* best = simplex_.getColSolution();
      best_ = std::min(best_, minimised(offer_({best, best + given_.columns})));
    }
    for (int j = 0; j < firstArea_; ++j)
      if (data.columnType[j] != 'C') simplex_.setColumnBounds(j, data.lower[j], data.upper[j]);
    return true;
  }

  NBmodel& model_;
  const ModelData& given_;
  SquareForm form_;
  RunWatch& watch_;
  const std::function<double(const std::vector<double>&)>& offer_;
  const double scale_;
  const int firstArea_;  // column of the first square's area
  double best_ = NB_INFINITY;
  CoinLog log_{model_, 0};
  ClpSimplex simplex_;
  std::vector<std::pair<size_t, double>> tangents_;  // square and point of each; the simplex has them last
  std::set<std::vector<double>> tried_;              // decisions
};

}  // namespace

std::optional<QuadraticSearchResult> searchByTangents(
    NBmodel& model, const ModelData& data, const Solution& relaxed, double known, RunWatch& watch,
    const std::function<double(const std::vector<double>&)>& offer) {
  if (model.nonlinear || relaxed.primal.size() != static_cast<size_t>(data.columns)) return {};
  std::optional<SquareForm> form = squareForm(data);
  if (!form) return {};
  return TangentSearch(model, std::move(*form), data, relaxed, known, watch, offer).run();
}

}  // namespace karst::nimba
