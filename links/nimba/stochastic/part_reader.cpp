/*
 * Finds what changes in a linear model from one node of a tree level to another, reading only what
 * depends on random parameters. The constructor picks out those rows, notes whether the cost is
 * random too, and keeps the rows of part 0 as the baseline. read then evaluates the same rows for
 * the part asked for and compares them with the baseline by position, so both have to be filled in
 * the same order. The outcomes, row buffers and result are members that the next read overwrites.
 */
#include "links/nimba/stochastic/part_reader.h"

#include <algorithm>
#include <limits>

namespace karst::nimba {

PartReader::PartReader(const ModelData& core, const ScenarioLayout& layout, int level,
                       const ScenarioLayout& own, const ModelData& first)
    : core_(core),
      layout_(layout),
      own_(own),
      level_(level),
      first_(first),
      randomRows_(layout.tree.levels()),
      reader_(core.code.numbers, core.columns),
      outcomes_(core.stochastic.parameterStage.size()) {
  // isRandom evaluates what it reads, so the outcomes of scenario 0 have to be in place first.
  layout.tree.takeOutcomes(0, outcomes_.data());
  reader_.setOutcomes(outcomes_);
  // Every core row is read here, so a nonlinear one throws NotLinear from the constructor even if
  // it has no random parameter.
  for (int row = 0; row < core.rows; ++row)
    if (isRandom(core.code.rows[row])) randomRows_[layout.rows.level(row)].push_back(row);
  costIsRandom_ = isRandom(core.code.objective);
  readRows(0);
  firstRows_ = rows_;
}

bool PartReader::isRandom(const CodeSpan& place) {
  reader_.metRandom = false;
  readTerms(place);
  return reader_.metRandom;
}

void PartReader::readTerms(const CodeSpan& place) {
  const std::span<const int> words(core_.code.words.data() + place.start, place.length);
  if (reader_.read(words) != RowKind::Linear) throw NotLinear();
}

void PartReader::readRows(int part) {
  reader_.setOutcomes(outcomes_);  // those of this copy
  rows_.constants.clear();
  rows_.terms.clear();
  rows_.ends.clear();
  // Scenarios of own_ count from 0 within the part; start shifts them into the whole tree. With 3
  // scenarios below each node, part 2 starts at 6.
  const int start = layout_.tree.firstScenario(level_, part);
  for (int level = 1; level < own_.tree.levels(); ++level) {
    if (randomRows_[level].empty()) continue;
    for (int node = 0; node < own_.tree.nodes(level); ++node) {
      const int scenario = own_.tree.firstScenario(level, node);
      layout_.tree.takeOutcomes(start + scenario, outcomes_.data());
      for (const int row : randomRows_[level]) {
        readTerms(core_.code.rows[row]);
        rows_.terms.insert(rows_.terms.end(), reader_.linear.begin(), reader_.linear.end());
        rows_.constants.push_back(reader_.constant);
        rows_.ends.push_back(rows_.terms.size());
      }
    }
  }
}

void PartReader::compareRow(size_t which, int row, int scenario) {
  // The constant changes sign as it moves to the right-hand side. Subtracting from 0 turns a
  // constant of 0 into 0, not -0.
  if (rows_.constants[which] != firstRows_.constants[which])
    difference_.rhs.emplace_back(row, 0 - rows_.constants[which]);
  const auto termsOf = [which](const RandomRows& rows) {
    // ends holds running totals: with {2, 5}, row 0 has terms 0 and 1, and row 1 has terms 2 to 4.
    const size_t begin = which == 0 ? 0 : rows.ends[which - 1];
    return std::span(rows.terms).subspan(begin, rows.ends[which] - begin);
  };
  // A coefficient of 0 is left out.
  const std::span<const LinearTerm> first = termsOf(firstRows_), other = termsOf(rows_);
  constexpr int none = std::numeric_limits<int>::max();
  // Merges two lists that have to be sorted by column; a column missing on one side counts as 0
  // there. For {1: 2, 4: 3} against {1: 2, 5: 7}, column 1 is equal, column 4 goes from 3 to 0 and
  // column 5 from 0 to 7.
  for (size_t i = 0, j = 0; i < first.size() || j < other.size();) {
    const int a = i < first.size() ? first[i].column : none, b = j < other.size() ? other[j].column : none;
    const double firstValue = a <= b ? first[i++].coefficient : 0,
                 value = b <= a ? other[j++].coefficient : 0;
    if (value != firstValue)
      difference_.coefficients.push_back({row, own_.columnAt(std::min(a, b), scenario), value, firstValue});
  }
}

// The expected cost, added up as for the whole equivalent.
void PartReader::compareCost(int part) {
  cost_.assign(first_.columns, 0);
  double constant = 0;
  const int start = layout_.tree.firstScenario(level_, part);
  for (int scenario = 0; scenario < own_.tree.scenarios(); ++scenario) {
    layout_.tree.takeOutcomes(start + scenario, outcomes_.data());
    readTerms(core_.code.objective);
    // The weights come from own_, so they are the same for every part; only the outcomes differ.
    const double probability = own_.tree.probability(scenario);
    constant += probability * reader_.constant;
    for (const LinearTerm& term : reader_.linear)
      cost_[own_.columnAt(term.column, scenario)] += probability * term.coefficient;
  }
  difference_.constant = constant - first_.constant;
  for (int j = 0; j < first_.columns; ++j)
    if (cost_[j] != first_.cost[j]) difference_.cost.emplace_back(j, cost_[j]);
}

LinearDifference PartReader::read(int part) {
  readRows(part);
  difference_.rhs.clear();
  difference_.cost.clear();
  difference_.coefficients.clear();
  // Counts rows in the order in which readRows stored them: by level, then node, then row.
  size_t which = 0;
  for (int level = 1; level < own_.tree.levels(); ++level)
    for (int node = 0; node < own_.tree.nodes(level); ++node)
      for (const int row : randomRows_[level])
        compareRow(which++, own_.rows.at(row, node), own_.tree.firstScenario(level, node));
  if (costIsRandom_) compareCost(part);
  return difference_;
}

}  // namespace karst::nimba
