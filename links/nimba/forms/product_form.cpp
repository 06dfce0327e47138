/*
 * Writes products of two columns as linear rows with new columns, which works where one factor is
 * binary or can be split into binary digits. canWrite() must come first, as write() relies on
 * finite limits. write() takes the quadratic terms out of the data and puts product columns in
 * their place, unless a term vanishes or turns linear. It then multiplies linear rows by binaries
 * to link those columns, and adds rows that hold them to their products. The limits used are those
 * of the region, not of the data.
 */
#include "links/nimba/forms/product_form.h"

#include <algorithm>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "links/nimba/forms/extension.h"
#include "links/nimba/rows/matrix.h"
#include "numerics/interval.h"

namespace karst::nimba {
namespace {

constexpr size_t MOST_PRODUCTS = 100'000;
constexpr double MOST_VALUES = 1024;  // of an integer column that is written in binary digits

class ProductWriter {
 public:
  ProductWriter(ModelData& data, const ModelData& region)
      : data_(data),
        region_(region),
        extension_(data),
        columns_(data.columns),
        rows_(termsByRow(data)),
        choices_(data.columns),
        partners_(data.columns),
        known_(data.columns),
        uses_(data.columns) {
    for (const QuadraticTerm& term : data.quadratic) {
      ++uses_[term.column1];
      ++uses_[term.column2];
    }
  }

  bool canWrite() const {
    return data_.quadratic.size() <= MOST_PRODUCTS &&
           std::all_of(data_.quadratic.begin(), data_.quadratic.end(), [&](const QuadraticTerm& term) {
             // A continuous column counts as having infinitely many values, so a product of two
             // such columns isn't written out. The rows in hold() need finite limits.
             return isLimited(term.column1) && isLimited(term.column2) &&
                    valuesOf(columnForDigits(term)) <= MOST_VALUES;
           });
  }

  void write() {
    // Noted before the terms are moved out below. Rows with products stay out of multiplyRows(),
    // where another factor would make products of three.
    std::vector<bool> isNonlinear(data_.rows);
    for (const QuadraticTerm& term : data_.quadratic)
      if (term.row >= 0) isNonlinear[term.row] = true;
    findChoices(isNonlinear);
    for (const QuadraticTerm& term : std::exchange(data_.quadratic, {})) replace(term);
    if (digits_.empty()) multiplyRows(isNonlinear);  // with digits there would be too many rows
    // Comes after multiplyRows(), which adds products and changes what the others need.
    for (const auto& [key, product] : products_) hold(product);
    extension_.finish();
  }

 private:
  struct Product {
    int first, second;  // the first one is binary
    int column;
    // Whether the objective or a row could gain by a value above or below the product.
    bool mayRise = false, mayFall = false;
    // An equation says that all products with this factor add up to it, so none is larger.
    bool isShareOfFirst = false, isShareOfSecond = false;
  };

  bool isZeroOne(int column) const {
    return column >= columns_ ||
           (data_.columnType[column] != 'C' && region_.lower[column] >= 0 && region_.upper[column] <= 1);
  }
  double valuesOf(int column) const {
    return data_.columnType[column] == 'C' ? NB_INFINITY : region_.upper[column] - region_.lower[column] + 1;
  }
  // The factor whose digits serve more products, or are fewer.
  int columnForDigits(const QuadraticTerm& term) const {
    // Too many values count first, then uses, then the number of values: a column with 100 values
    // in five products is preferred to one with 4 values in two.
    const auto cost = [&](int column) {
      return std::tuple(valuesOf(column) > MOST_VALUES, -uses_[column], valuesOf(column));
    };
    return cost(term.column1) <= cost(term.column2) ? term.column1 : term.column2;
  }
  bool isLimited(int column) const {
    return !isInfinite(region_.lower[column]) && !isInfinite(region_.upper[column]);
  }

  Interval reachOf(int column) const {
    if (column >= columns_) return {0, 1};
    return {region_.lower[column], region_.upper[column]};
  }

  // Set packing rows: at most one of several binaries is 1.
  void findChoices(const std::vector<bool>& isNonlinear) {
    isChoice_.resize(data_.rows);
    for (int i = 0; i < data_.rows; ++i) {
      const double side = data_.rhs[i];
      // The coefficients equal the side, as in 3x + 3y <= 3, so no two of these binaries can be 1
      // together.
      isChoice_[i] = !isNonlinear[i] && data_.rowType[i] != 'G' && side > 0 && !rows_[i].empty() &&
                     std::all_of(rows_[i].begin(), rows_[i].end(), [&](const LinearTerm& term) {
                       return term.coefficient == side && isZeroOne(term.column);
                     });
      if (isChoice_[i])
        for (const LinearTerm& term : rows_[i]) choices_[term.column].push_back(i);
    }
  }

  bool excludeEachOther(int a, int b) const {
    // The lists are in ascending order, as findChoices() goes through the rows in order, so one
    // pass over both is enough. Callers deal with equal columns first, because a column would
    // exclude itself here.
    auto i = choices_[a].begin(), j = choices_[b].begin();
    while (i != choices_[a].end() && j != choices_[b].end()) {
      if (*i == *j) return true;
      ++(*i < *j ? i : j);
    }
    return false;
  }

  static size_t keyOf(int a, int b) {
    return (static_cast<size_t>(std::min(a, b)) << 32) | static_cast<size_t>(std::max(a, b));
  }

  Product& productOf(int a, int b) {
    if (!isZeroOne(a)) std::swap(a, b);
    const auto [place, isNew] = products_.try_emplace(keyOf(a, b));
    Product& product = place->second;
    if (isNew) {
      const auto [low, high] = reachOf(b);
      // The limits include 0, since the binary may be 0: with a factor between 3 and 8 the product
      // is between 0 and 8.
      product = {a, b, extension_.addColumn('C', std::min(low, 0.0), std::max(high, 0.0))};
      partners_[a].push_back(b);
      partners_[b].push_back(a);
    }
    return product;
  }

  void addTo(int row, LinearTerm term) {
    if (row < 0) {
      data_.cost[term.column] += term.coefficient;
      return;
    }
    const auto known = std::find_if(rows_[row].begin(), rows_[row].end(),
                                    [&](const LinearTerm& one) { return one.column == term.column; });
    if (known == rows_[row].end()) {
      rows_[row].push_back(term);
      extension_.addTerm(row, term);
      return;
    }
    known->coefficient += term.coefficient;
    const std::vector<int>& row_ = data_.matrix.row;
    for (int k = data_.matrix.start[term.column]; k < data_.matrix.start[term.column + 1]; ++k)
      if (row_[k] == row) {
        data_.matrix.value[k] += term.coefficient;
        break;
      }
  }

  // Binary expansion of an integer column: its lower bound plus digits times 1, 2, 4 ...
  const std::vector<int>& digitsOf(int column) {
    const auto [place, isNew] = digits_.try_emplace(column);
    std::vector<int>& digits = place->second;
    if (!isNew) return digits;
    // For limits 2 and 7 there are 6 values and three digits: x - a - 2b - 4c = 2. The digits
    // alone could reach 9, so the column's upper limit is still needed.
    std::vector<LinearTerm> sum{{column, 1}};
    for (double value = 1; value < valuesOf(column); value *= 2) {
      digits.push_back(extension_.addBinary());
      sum.push_back({digits.back(), -value});
    }
    extension_.addRow('E', region_.lower[column], std::move(sum));
    choices_.resize(data_.columns);
    partners_.resize(data_.columns);
    known_.resize(data_.columns);
    return digits;
  }

  void replaceByDigits(const QuadraticTerm& term) {
    const int column = columnForDigits(term), other = term.column1 + term.column2 - column;
    // With digits for x from 2 to 7, 4xy becomes 8y + 4ya + 8yb + 16yc. A square is stored with
    // twice its factor, so it is halved once here; its products with digits then have two
    // different columns.
    double coefficient = column == other ? term.coefficient / 2 : term.coefficient;
    if (const double least = region_.lower[column]; least != 0) addTo(term.row, {other, coefficient * least});
    for (const int digit : digitsOf(column)) {
      replace({term.row, other, digit, coefficient});
      coefficient *= 2;
    }
  }

  void replace(const QuadraticTerm& term) {
    if (!isZeroOne(term.column1) && !isZeroOne(term.column2)) return replaceByDigits(term);
    // The square of a binary is the binary itself.
    if (term.column1 == term.column2) return addTo(term.row, {term.column1, term.coefficient / 2});
    if (excludeEachOther(term.column1, term.column2)) return;
    Product& product = productOf(term.column1, term.column2);
    // Positive where a larger product makes the objective worse or a row tighter. A solver would
    // then gain by a value below the product, so that side must be held: 2p in a row of type L
    // sets mayFall. An equation needs both sides.
    const double harm = term.row < 0                     ? data_.sense * term.coefficient
                        : data_.rowType[term.row] == 'G' ? -term.coefficient
                                                         : term.coefficient;
    const bool isEquation = term.row >= 0 && data_.rowType[term.row] == 'E';
    product.mayRise |= harm < 0 || isEquation;
    product.mayFall |= harm > 0 || isEquation;
    addTo(term.row, {product.column, term.coefficient});
  }

  // Reformulation-linearisation: linear rows are multiplied by binaries, which links the products. Few
  // missing products are added for it, and may complete other rows.
  void multiplyRows(const std::vector<bool>& isNonlinear) {
    // As many products may be added as there are now, so their number at most doubles and the loop
    // ends.
    size_t room = products_.size();
    std::vector<std::vector<int>> done(isNonlinear.size());
    for (bool grows = true; grows;) {
      const size_t before = products_.size();
      for (size_t i = 0; i < isNonlinear.size(); ++i) {
        if (isNonlinear[i] || rows_[i].size() < 2) continue;
        for (const int factor : factorsFor(static_cast<int>(i), room))
          if (std::find(done[i].begin(), done[i].end(), factor) == done[i].end()) {
            done[i].push_back(factor);
            multiplyRow(static_cast<int>(i), factor);
          }
      }
      grows = products_.size() > before;
    }
  }

  // The binaries for which at least half of the products with the row's columns exist.
  std::vector<int> factorsFor(int row, size_t& room) {
    std::vector<int> factors;
    for (const LinearTerm& term : rows_[row]) {
      if (!isLimited(term.column)) return {};
      for (const int partner : partners_[term.column])
        if (isZeroOne(partner) && ++known_[partner] == 1) factors.push_back(partner);
    }
    std::erase_if(factors, [&](int factor) {
      const size_t there = std::exchange(known_[factor], 0);
      const size_t needed = std::count_if(rows_[row].begin(), rows_[row].end(), [&](const LinearTerm& term) {
        return term.column != factor && !excludeEachOther(term.column, factor);
      });
      // A row with five other columns and three known products passes, as 6 >= 5, and takes two
      // from the room.
      if (2 * there < needed || needed - there > room) return true;
      room -= needed - there;
      return false;
    });
    return factors;
  }

  void multiplyRow(int row, int factor) {
    // Multiplied by a binary f, x + y + f <= 4 becomes xf + yf - 3f <= 0, as f * f = f. The
    // direction stays, since f isn't negative.
    double own = -data_.rhs[row];  // of the factor itself
    const bool isShared = isChoice_[row] && data_.rowType[row] == 'E';
    std::vector<LinearTerm> terms;
    for (const LinearTerm& term : rows_[row]) {
      if (term.column == factor) {
        own += term.coefficient;
      } else if (!excludeEachOther(term.column, factor)) {
        Product& product = productOf(term.column, factor);
        // The new row can pull the product either way, so both sides have to be held.
        product.mayRise = product.mayFall = true;
        if (isShared) (product.first == factor ? product.isShareOfFirst : product.isShareOfSecond) = true;
        terms.push_back({product.column, term.coefficient});
      }
    }
    if (own != 0) terms.push_back({factor, own});
    if (!terms.empty()) extension_.addRow(data_.rowType[row], 0, std::move(terms));
  }

  void hold(const Product& product) {
    // The equations suffice here. Where both factors are 1, the other binaries of the row are 0
    // and so are their products, which leaves 1 for this one.
    if (product.isShareOfFirst && product.isShareOfSecond) return;
    const int first = product.first, second = product.second, column = product.column;
    const auto [low, high] = reachOf(second);
    // For a second factor s from 2 to 7 and a binary b, the rows say p <= 7b and p <= s - 2 + 2b.
    // With b = 0 the first gives 0, with b = 1 the second gives s.
    if (product.mayRise) {
      extension_.addRow('L', 0, {{column, 1}, {first, -high}});
      extension_.addRow('L', -low, {{column, 1}, {second, -1}, {first, -low}});
    }
    // Likewise p >= 2b and p >= s - 7 + 7b. Where low is 0, the first row would only repeat the
    // product column's own lower limit.
    if (product.mayFall) {
      if (low != 0) extension_.addRow('G', 0, {{column, 1}, {first, -low}});
      extension_.addRow('G', -high, {{column, 1}, {second, -1}, {first, -high}});
    }
  }

  ModelData& data_;
  const ModelData& region_;
  Extension extension_;
  const int columns_;  // of the problem itself
  std::vector<std::vector<LinearTerm>> rows_;
  std::vector<bool> isChoice_;                        // by row
  std::vector<std::vector<int>> choices_;             // by column: such rows
  std::vector<std::vector<int>> partners_;            // by column: the other factors
  std::vector<int> known_;                            // by column, for factorsFor
  std::vector<int> uses_;                             // by column: the products with it
  std::unordered_map<size_t, Product> products_;      // by both factors
  std::unordered_map<int, std::vector<int>> digits_;  // by integer column
};

}  // namespace

bool writeOutProducts(ModelData& data, const ModelData& region) {
  ProductWriter writer(data, region);
  if (!writer.canWrite()) return false;
  writer.write();
  return true;
}

}  // namespace karst::nimba
