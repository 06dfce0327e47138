/*
 * Collects the rows and columns that replace bends. Columns go straight into the model, while rows
 * wait in `rows` as code whose numbers are appended to the model's list. `limits_` grows with each
 * new column, so that sideOf can judge lines that contain it.
 */
#include "links/nimba/forms/bend_rows.h"

namespace karst::nimba {

BendRows::BendRows(ModelData& data, const ModelData& region) : data_(data) {
  for (int j = 0; j < data.columns; ++j) limits_.push_back({region.lower[j], region.upper[j]});
}

// For x from 0 to 4, x - 4 reaches from -4 to 0: false if zero is not over, undecided if it is.
std::optional<bool> BendRows::sideOf(const LinearExpression& line, bool zeroIsOver) const {
  Interval reach{line.constant, line.constant};
  for (const LinearTerm& term : line.terms) reach = reach + term.coefficient * limits_[term.column];
  const auto [low, high] = reach;
  if (zeroIsOver ? low >= 0 : low > 0) return true;
  if (zeroIsOver ? high < 0 : high <= 0) return false;
  return {};
}

std::vector<int> BendRows::wordsOf(const LinearExpression& line) {
  std::vector<double>& numbers = data_.code.numbers;
  const auto add = [&](double number) {
    numbers.push_back(number);
    return static_cast<int>(numbers.size()) - 1;
  };
  std::vector<int> words{ScalarCode::PUSHNUM, add(line.constant)};
  for (const LinearTerm& term : line.terms)
    words.insert(words.end(), {ScalarCode::PUSHNUM, add(term.coefficient), ScalarCode::PUSHVAR, term.column,
                               ScalarCode::MULTIPLY, ScalarCode::PLUS});
  return words;
}

int BendRows::addColumn(double lower) {
  data_.columnType.push_back('C');
  data_.lower.push_back(lower);
  data_.upper.push_back(NB_INFINITY);
  limits_.push_back({lower, NB_INFINITY});
  if (!data_.start.empty()) data_.start.push_back(std::nan(""));
  if (!data_.priorities.empty()) data_.priorities.push_back(0);
  return data_.columns++;
}

void BendRows::hold(const LinearExpression& line, char type) {
  if (!line.terms.empty()) rows.push_back({wordsOf(line), type, source});
}

// The new column is only held from below: for x - 3 it is at least 0 and at least x - 3, but may
// be larger.
LinearExpression BendRows::positivePart(const LinearExpression& line) {
  const LinearExpression part{{{addColumn(0), 1}}};
  hold(sum(line, -1, part), 'L');
  return part;
}

}  // namespace karst::nimba
