/*
 * Finds the stages of columns and rows and lays out their copies over a scenario tree.
 * contentsOfRows reads from the row code what occurs in each row; inferStages uses this to replace
 * the stages of -1, and copiesOfRows to compute levels. The levels index arrays in Copies, so
 * inferStages has to run before the copies are laid out. Row levels come from the contents and not
 * from the stages of the rows.
 */
#include "links/nimba/stochastic/stage_layout.h"

#include <algorithm>
#include <new>

#include "links/nimba/rows/groups.h"
#include "links/nimba/rows/row_code.h"

namespace karst::nimba {

RowContents contentsOfRows(const ModelData& data) {
  RowContents contents;
  contents.columns.resize(data.rows);
  contents.parameters.resize(data.rows);
  RowStep step;
  for (int row = 0; row < data.rows; ++row) {
    const std::span<const int> words = data.code.at(data.code.rows[row]);
    for (int position = 0; position < static_cast<int>(words.size()) && readStep(words, position, step);) {
      if (step.code == ScalarCode::PUSHVAR) contents.columns[row].push_back(step.operands[0]);
      // This step carries its columns within its own operands, one per element, so they would be
      // missed by looking for PUSHVAR alone.
      if (step.code == ScalarCode::EP_POSD)
        for (size_t k = FIRST_ELEMENT; k < step.operands.size(); k += ELEMENT_WORDS)
          contents.columns[row].push_back(step.operands[k]);
      if (step.code == ScalarCode::PUSHRNDV) contents.parameters[row].push_back(step.operands[0]);
    }
    sortUnique(contents.columns[row]);
    sortUnique(contents.parameters[row]);
  }
  return contents;
}

void inferStages(ModelData& data) {
  StochasticData& stochastic = data.stochastic;
  std::vector<int>&columns = stochastic.columnStage, &rows = stochastic.rowStage;
  columns.resize(data.columns, -1);
  rows.resize(data.rows, -1);
  // With all stages declared there is nothing to infer, and the row code need not be read.
  if (!std::ranges::count(columns, -1) && !std::ranges::count(rows, -1)) return;

  const RowContents contents = contentsOfRows(data);
  // Members without a stage that meet in a row share a group and so get the same stage, also
  // through a chain of rows.
  Groups groups(data.columns + data.rows);  // of columns, then rows, without a stage
  for (int i = 0; i < data.rows; ++i)
    for (const int column : contents.columns[i])
      if (rows[i] < 0 && columns[column] < 0) groups.join(column, data.columns + i);
  std::vector<int> latest(data.columns + data.rows, -1);
  const auto connect = [&](int member, int stage) {
    int& found = latest[groups.find(member)];
    found = std::max(found, stage);
  };
  // A row without a stage that holds x of stage 1 and y of none is in one group with y; x gives
  // the group stage 1, and both get it. A stage of -1 changes nothing in the maximum.
  for (int i = 0; i < data.rows; ++i) {
    for (const int column : contents.columns[i])
      rows[i] < 0 ? connect(data.columns + i, columns[column]) : connect(column, rows[i]);
    for (const int parameter : contents.parameters[i])
      if (parameter < static_cast<int>(stochastic.parameterStage.size()))
        connect(data.columns + i, stochastic.parameterStage[parameter]);
  }
  const auto fill = [&](std::vector<int>& stages, int first) {
    for (size_t k = 0; k < stages.size(); ++k) {
      const int found = latest[groups.find(first + static_cast<int>(k))];
      // Declared stages stay as they are, even where a later one is connected.
      if (stages[k] < 0) stages[k] = found < 0 ? stochastic.stages - 1 : found;
    }
  };
  fill(columns, 0);
  fill(rows, data.columns);
}

// width_ first serves as a counter that hands out ranks and ends as the number of members per
// level. Levels 0, 1, 1 on a tree of 1 and 3 nodes give widths 1, 2, ranks 0, 0, 1 and starts 0,
// 1, 7, so member 2 at node 1 stands at 1 + 1 * 2 + 1 = 4.
Copies::Copies(std::vector<int> levels, const ScenarioTree& tree)
    : level_(std::move(levels)), rank_(level_.size()), start_(1), width_(tree.levels()) {
  for (size_t i = 0; i < level_.size(); ++i) rank_[i] = width_[level_[i]]++;
  for (int level = 0; level < tree.levels(); ++level) {
    // Computed in 64 bits, so that too large a layout is noticed and reported like a lack of
    // memory instead of overflowing an int.
    const long long next = start_.back() + static_cast<long long>(width_[level]) * tree.nodes(level);
    if (next > 2147483640) throw std::bad_alloc();
    start_.push_back(static_cast<int>(next));
  }
}

Copies copiesOfColumns(const ModelData& data, const ScenarioTree& tree) {
  return {data.stochastic.columnStage, tree};
}

Copies copiesOfRows(const ModelData& data, const RowContents& contents, const ScenarioTree& tree) {
  const StochasticData& stochastic = data.stochastic;
  // A row with neither columns nor parameters stays at level 0.
  std::vector<int> levels(data.rows);
  for (int i = 0; i < data.rows; ++i) {
    for (const int column : contents.columns[i])
      levels[i] = std::max(levels[i], stochastic.columnStage[column]);
    for (const int parameter : contents.parameters[i])
      levels[i] = std::max(levels[i], levelOfParameter(stochastic.parameterStage[parameter]));
  }
  for (const ChanceSet& set : stochastic.chanceSets)  // which hold or not in each scenario
    for (const int row : set.rows) levels[row] = tree.levels() - 1;
  return {std::move(levels), tree};
}

}  // namespace karst::nimba
