#pragma once

#include "links/nimba/rows/row_terms.h"
#include "links/nimba/stochastic/code_copier.h"
#include "links/nimba/stochastic/deterministic_equivalent.h"

namespace karst::nimba {

// Chance sets in a deterministic equivalent. For each set and scenario a binary column, its pardon, says
// whether the set may fail there, or hold where it has to fail often enough. The probability of all pardons
// is limited.
class ChanceSwitches {
 public:
  ChanceSwitches(NBmodel& model, const ScenarioLayout& layout, CodeCopier& code);

  // The code of a row's copy was just written: takes it, together with what the row's set adds. May change
  // the type, and appends columns and rows to `data`.
  CodeSpan take(int row, int scenario, char& type, ModelData& data);
  void limitPardons(ModelData& data);
  // Adds to the objective, whose value is on top, what sets with a price cost.
  void addCharges(int sense);

 private:
  struct Range {
    double least, most;
    double limit = 0;  // how large the row's limit is
  };
  struct SetColumns {
    std::vector<int> pardon;               // by scenario, -1 = needs none
    std::vector<std::vector<int>> broken;  // by scenario: 1 where a row of a set that has to fail does
    int excess = -1;                       // the probability beyond the limit
  };

  RowKind read(int row, int scenario);
  Range activity(int row, int scenario);
  double limitOf(int row) const;  // in the scenario that was read last
  void findSureLimits(const ChanceSet& set);
  // One side of a row: its value is at most 0, or at least.
  CodeSpan takeSide(int set, int scenario, const Range& range, bool isUpper, char& type, ModelData& data);
  int addColumn(ModelData& data, char type, const std::string& name) const;
  void addRow(ModelData& data, char type, const std::string& name) const;

  NBmodel& model_;
  const ModelData& core_;
  const ScenarioLayout& layout_;
  CodeCopier& code_;
  double unknownSize_;                 // how large a row may become where the bounds don't say
  std::vector<double> lower_, upper_;  // of the core's columns, as far as rows that always hold narrow them
  std::vector<int> setOf_;             // by row, -1 = none
  std::vector<SetColumns> columns_;    // by set
  // By row: the constants beyond which it may fail. Too often would be the others.
  std::vector<Range> sure_;
  std::vector<double> outcomes_;
  TermReader reader_;
};

}  // namespace karst::nimba
