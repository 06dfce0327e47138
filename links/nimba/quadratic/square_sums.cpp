#include "links/nimba/quadratic/square_sums.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "links/nimba/lapack.h"
#include "links/nimba/rows/groups.h"

namespace karst::nimba {
namespace {

constexpr size_t MOST_JOINED = 1200;  // columns that are connected by products
constexpr size_t MANY_JOINED = 100;   // from here on few sums shall have most of the curvature
constexpr double LITTLE = 1e-3;       // share of the curvature with which a long sum belongs to the rest
constexpr size_t FEW_TERMS = 10;      // of a sum that isn't long
constexpr double FLAT = 1e-11;        // relative to the largest curvature

// Terms whose columns are connected by products.
struct Part {
  std::vector<int> columns;
  std::vector<double> curvature;  // by rows; x'Cx/2
  double& at(size_t i, size_t j) { return curvature[i * columns.size() + j]; }
};

std::vector<Part> partsOf(std::span<const QuadraticTerm> terms, double sign, size_t columns) {
  Groups joined(static_cast<int>(columns));
  std::vector<bool> occurs(columns);
  for (const QuadraticTerm& term : terms) {
    occurs[term.column1] = occurs[term.column2] = true;
    joined.join(term.column1, term.column2);
  }
  std::vector<Part> parts;
  std::vector<int> partOf(columns, -1), place(columns);
  for (int j = 0; j < static_cast<int>(columns); ++j) {
    if (!occurs[j]) continue;
    int& part = partOf[joined.find(j)];
    if (part < 0) {
      part = static_cast<int>(parts.size());
      parts.emplace_back();
    }
    place[j] = static_cast<int>(parts[part].columns.size());
    parts[part].columns.push_back(j);
  }
  for (Part& part : parts)
    if (part.columns.size() <= MOST_JOINED) part.curvature.resize(part.columns.size() * part.columns.size());
  for (const QuadraticTerm& term : terms) {
    Part& part = parts[partOf[joined.find(term.column1)]];
    if (part.curvature.empty()) continue;
    const int i = place[term.column1], j = place[term.column2];
    part.at(i, j) += sign * term.coefficient;
    if (i != j) part.at(j, i) += sign * term.coefficient;
  }
  return parts;
}

// The columns with these coefficients, without those that only rounding has made.
std::vector<LinearTerm> sumOf(const std::vector<int>& columns, const std::vector<double>& coefficients) {
  constexpr double rounding = 1e-13;
  double largest = 0;
  for (const double coefficient : coefficients) largest = std::max(largest, std::abs(coefficient));
  std::vector<LinearTerm> sum;
  for (size_t i = 0; i < columns.size(); ++i)
    if (std::abs(coefficients[i]) > rounding * largest) sum.push_back({columns[i], coefficients[i]});
  return sum;
}

// Cholesky factorisation in place. False where the matrix isn't positive semidefinite.
bool factorise(Part& part, double flat) {
  const size_t n = part.columns.size();
  for (size_t k = 0; k < n; ++k) {
    const double pivot = part.at(k, k);
    if (pivot < -flat) return false;
    const double root = std::sqrt(std::max(pivot, 0.0));
    for (size_t i = k; i < n; ++i) {
      if (pivot <= flat) {
        if (i > k && std::abs(part.at(i, k)) > std::sqrt(flat * std::max(part.at(i, i), flat)) * 10)
          return false;
        part.at(i, k) = 0;
      } else {
        part.at(i, k) = i == k ? root : part.at(i, k) / root;
      }
    }
    for (size_t j = k + 1; j < n; ++j)
      for (size_t i = j; i < n; ++i) part.at(i, j) -= part.at(i, k) * part.at(j, k);
  }
  return true;
}

// Cholesky factorisation that takes the largest pivot next: where some factors make the columns hang
// together, as in portfolios, that many sums have nearly all of the curvature. False where it isn't positive
// semidefinite.
bool splitByPivots(Part& part, double flat, SquareSums& squares) {
  const size_t n = part.columns.size();
  double trace = 0;
  for (size_t i = 0; i < n; ++i) trace += part.at(i, i);
  std::vector<size_t> left(n);
  std::iota(left.begin(), left.end(), 0);
  std::vector<double> column(n);
  while (!left.empty()) {
    const auto next = std::ranges::max_element(left, {}, [&](size_t i) { return part.at(i, i); });
    const size_t pivot = *next;
    const double root = std::sqrt(std::max(part.at(pivot, pivot), 0.0));
    if (root * root <= flat) break;
    std::ranges::fill(column, 0.0);
    double curvature = 0;
    for (const size_t i : left) {
      column[i] = part.at(pivot, i) / root;
      curvature += column[i] * column[i];
    }
    std::vector<LinearTerm> sum = sumOf(part.columns, column);
    left.erase(next);
    for (const size_t i : left)
      for (const size_t j : left) part.at(i, j) -= column[i] * column[j];
    const bool isOwn = sum.size() <= FEW_TERMS || curvature > LITTLE * trace;
    (isOwn ? squares.sums : squares.rest).push_back(std::move(sum));
  }
  return std::ranges::all_of(left, [&](size_t i) {
    return std::ranges::all_of(left, [&](size_t j) { return std::abs(part.at(i, j)) <= 10 * flat; });
  });
}

// The inverse of a positive definite matrix; empty where it isn't one.
std::vector<double> inverseOf(const Part& part, double flat) {
  const int size = static_cast<int>(part.columns.size());
  const size_t n = part.columns.size();
  std::vector<double> inverse = part.curvature;
  for (size_t i = 0; i < n; ++i) inverse[i * n + i] += flat;
  int info = 0;
  dpotrf_("U", &size, inverse.data(), &size, &info);
  if (info == 0) dpotri_("U", &size, inverse.data(), &size, &info);
  if (info != 0) return {};
  for (size_t i = 0; i < n; ++i)
    for (size_t j = 0; j < i; ++j) inverse[j * n + i] = inverse[i * n + j];
  return inverse;
}

// Takes as much as possible out of the diagonal at these places, so that the rest stays positive
// semidefinite: in steps that first keep well inside that limit, and then approach it.
std::vector<double> takeDiagonal(Part& part, const std::vector<int>& places) {
  const size_t n = part.columns.size();
  std::vector<double> taken(n);
  double mean = 0;
  for (size_t i = 0; i < n; ++i) mean += part.at(i, i) / static_cast<double>(n);
  std::vector<double> inverse = inverseOf(part, 1e-9 * mean);
  if (inverse.empty()) return taken;
  std::vector<double> column(n);
  for (double inside = 0.3 * mean; inside > 1e-5 * mean; inside /= 2)
    for (int round = 0; round < 3; ++round)
      for (const int j : places) {
        const size_t place = j;
        const double corner = inverse[place * n + place];
        const double step = std::max(1 / corner - inside, -taken[j]);
        if (!(std::abs(step) > 1e-9 * mean)) continue;
        const double scale = step / (1 - step * corner);
        for (size_t i = 0; i < n; ++i) column[i] = inverse[std::min(i, place) * n + std::max(i, place)];
        for (size_t i = 0; i < n; ++i)
          for (size_t k = i; k < n; ++k) inverse[i * n + k] += scale * column[i] * column[k];
        taken[j] += step;
      }
  for (size_t i = 0; i < n; ++i) part.at(i, i) -= taken[i];
  return taken;
}

}  // namespace

std::optional<SquareSums> squareSums(std::span<const QuadraticTerm> terms, double sign,
                                     const std::vector<bool>& switched) {
  std::vector<Part> parts = partsOf(terms, sign, switched.size());
  double largest = 0;
  for (Part& part : parts) {
    if (part.curvature.empty()) return {};
    for (size_t i = 0; i < part.columns.size(); ++i) largest = std::max(largest, part.at(i, i));
  }
  const double flat = FLAT * largest;
  SquareSums squares;
  for (Part& part : parts) {
    const size_t n = part.columns.size();
    if (n == 1) {
      const double weight = part.at(0, 0) / 2;
      if (weight < -flat) return {};
      if (weight > 0) squares.columns.push_back({part.columns[0], weight});
      continue;
    }
    std::vector<int> places;
    for (size_t i = 0; i < n; ++i)
      if (switched[part.columns[i]]) places.push_back(static_cast<int>(i));
    const std::vector<double> taken = takeDiagonal(part, places);
    for (size_t i = 0; i < n; ++i)
      if (taken[i] > flat) squares.columns.push_back({part.columns[i], taken[i] / 2});
    if (n > MANY_JOINED) {
      if (!splitByPivots(part, flat, squares)) return {};
      continue;
    }
    if (!factorise(part, flat)) return {};
    for (size_t k = 0; k < n; ++k) {
      if (part.at(k, k) == 0) continue;
      std::vector<double> column(n);
      for (size_t i = k; i < n; ++i) column[i] = part.at(i, k);
      squares.sums.push_back(sumOf(part.columns, column));
    }
  }
  return squares;
}

}  // namespace karst::nimba
