#pragma once

#include <vector>

#include "links/nimba/stochastic/scenario_tree.h"

namespace karst::nimba {

// The columns and random parameters that occur in each row.
struct RowContents {
  std::vector<std::vector<int>> columns, parameters;
};
RowContents contentsOfRows(const ModelData& data);

// Gives a stage to the columns and rows that were declared without one: the latest stage that they are
// connected with, or the last stage where they are connected with none.
void inferStages(ModelData& data);

// Where the copies of the columns, or rows, stand when each has one for every node of its level: level after
// level, node after node.
class Copies {
 public:
  Copies() = default;
  Copies(std::vector<int> levels, const ScenarioTree& tree);

  int level(int member) const { return level_[member]; }
  int at(int member, int node) const {
    return start_[level_[member]] + node * width_[level_[member]] + rank_[member];
  }
  int membersAt(int level) const { return width_[level]; }
  // The same for another tree of as many levels.
  Copies on(const ScenarioTree& tree) const { return {level_, tree}; }
  // Where the copy at `place` in a subtree behind the root stands, when it is the subtree of this node.
  int ofSubtree(const Copies& subtree, int place, int node) const {
    int level = 1;
    while (place >= subtree.start_[level + 1]) ++level;
    const int begin = subtree.start_[level], size = subtree.start_[level + 1] - begin;
    return start_[level] + node * size + place - begin;
  }
  int total() const { return start_.back(); }
  int members() const { return static_cast<int>(level_.size()); }

 private:
  std::vector<int> level_, rank_;   // by member
  std::vector<int> start_, width_;  // by level
};

// A column's level is its stage, a row's that of its latest column or random parameter. Rows of chance sets
// are at the last level.
Copies copiesOfColumns(const ModelData& data, const ScenarioTree& tree);
Copies copiesOfRows(const ModelData& data, const RowContents& contents, const ScenarioTree& tree);

}  // namespace karst::nimba
