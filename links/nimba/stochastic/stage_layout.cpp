#include "links/nimba/stochastic/stage_layout.h"

#include <algorithm>
#include <new>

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
  std::vector<int> openColumns, openRows;
  for (int j = 0; j < data.columns; ++j)
    if (columns[j] < 0) openColumns.push_back(j);
  for (int i = 0; i < data.rows; ++i)
    if (rows[i] < 0) openRows.push_back(i);
  if (openColumns.empty() && openRows.empty()) return;

  const RowContents contents = contentsOfRows(data);
  std::vector<std::vector<int>> rowsOf(data.columns);
  for (int i = 0; i < data.rows; ++i) {
    for (const int column : contents.columns[i]) rowsOf[column].push_back(i);
  }
  std::vector<char> isOpenColumn(data.columns), isOpenRow(data.rows);
  for (const int j : openColumns) isOpenColumn[j] = 1;
  for (const int i : openRows) isOpenRow[i] = 1;

  // A stage spreads from rows to their open columns and from there to open rows. Later stages go first, so
  // everything is visited once.
  std::vector<std::vector<int>> waiting(stochastic.stages);  // rows by stage
  for (int i = 0; i < data.rows; ++i) {
    int stage = rows[i];
    if (isOpenRow[i]) {
      for (const int parameter : contents.parameters[i])
        if (parameter < static_cast<int>(stochastic.parameterStage.size()))
          stage = std::max(stage, stochastic.parameterStage[parameter]);
      for (const int column : contents.columns[i])
        if (!isOpenColumn[column]) stage = std::max(stage, columns[column]);
    }
    if (stage >= 0) waiting[stage].push_back(i);
  }
  for (int stage = stochastic.stages - 1; stage >= 0; --stage) {
    std::vector<int>& queue = waiting[stage];
    for (size_t next = 0; next < queue.size(); ++next) {
      const int row = queue[next];
      if (isOpenRow[row]) {
        if (rows[row] >= 0) continue;
        rows[row] = stage;
      }
      for (const int column : contents.columns[row]) {
        if (columns[column] >= 0) continue;
        columns[column] = stage;
        for (const int other : rowsOf[column])
          if (isOpenRow[other] && rows[other] < 0) queue.push_back(other);
      }
    }
  }
  for (int& stage : columns)
    if (stage < 0) stage = stochastic.stages - 1;
  for (int& stage : rows)
    if (stage < 0) stage = stochastic.stages - 1;
}

Copies::Copies(std::vector<int> levels, const ScenarioTree& tree)
    : level_(std::move(levels)), rank_(level_.size()), start_(1), width_(tree.levels()) {
  for (size_t i = 0; i < level_.size(); ++i) rank_[i] = width_[level_[i]]++;
  for (int level = 0; level < tree.levels(); ++level) {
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
