#pragma once

#include "links/nimba/rows/row_reader.h"
#include "links/nimba/stochastic/code_copier.h"
#include "links/nimba/stochastic/deterministic_equivalent.h"

namespace karst::nimba {

// The size of a row's limit at these outcomes, to which its violation is compared: its value where all
// columns are 0.
double limitSize(NBmodel& model, int row, const std::vector<double>& outcomes);

// Chance constraints in a deterministic equivalent, as big-M rows. Each set has a binary indicator for each
// scenario, which is 1 where the set may be violated; or where it may hold, if it has to be violated often
// enough. The probability of the scenarios with a 1 is limited.
class ChanceConstraints {
 public:
  ChanceConstraints(NBmodel& model, const ScenarioLayout& layout, CodeCopier& code);

  // Takes the code of a row's copy, which was just written, and adds the big-M term of the row's set. May
  // change the type, and appends columns and rows to `data`.
  CodeSpan relax(int row, int scenario, char& type, ModelData& data);
  void limitViolations(ModelData& data);
  // Adds the penalties of soft chance constraints to the objective, whose value is on top of the stack.
  void addPenalties(int sense);

 private:
  struct Range {
    double least, most;
    double limit = 0;  // size of the row's limit, for a relative tolerance
  };
  struct SetColumns {
    std::vector<int> indicator;  // by scenario, -1 = none needed
    // By scenario, for sets that have to be violated: one for each row, 1 where that is violated.
    std::vector<std::vector<int>> rowViolated;
    int excess = -1;  // column for the probability beyond the limit, -1 = none
  };

  RowKind read(int row, int scenario);
  Range activity(int row, int scenario);
  void computeQuantileBounds(const ChanceSet& set);
  // One side of a row: its value is at most 0, or at least 0.
  CodeSpan relaxSide(int set, int scenario, const Range& range, bool isUpper, char& type, ModelData& data);
  int addColumn(ModelData& data, char type, const std::string& name) const;
  void addRow(ModelData& data, char type, const std::string& name) const;

  NBmodel& model_;
  const ModelData& core_;
  const ScenarioLayout& layout_;
  CodeCopier& code_;
  double defaultBigM_;                 // big-M for rows without finite bounds
  std::vector<double> lower_, upper_;  // of the core's columns, tightened by rows that always hold
  std::vector<int> setOf_;             // by row, -1 = none
  std::vector<SetColumns> columns_;    // by set
  // By row: the quantiles of its constant beyond which it may be violated.
  std::vector<Range> quantiles_;
  std::vector<double> outcomes_;
  RowReader reader_;
};

}  // namespace karst::nimba
