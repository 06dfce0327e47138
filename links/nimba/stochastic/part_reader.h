#pragma once

#include <vector>

#include "links/nimba/rows/row_terms.h"
#include "links/nimba/stochastic/deterministic_equivalent.h"
#include "links/nimba/stochastic/linear_difference.h"

namespace karst::nimba {

// Reads what the parts below the nodes of a level differ in from the first of them, looking only at rows with
// random parameters. It keeps its memory; every thread takes a copy.
class PartReader {
 public:
  // `own` is where a part's columns and rows stand, `first` the first part as a model. All have to last.
  PartReader(const ModelData& core, const ScenarioLayout& layout, int level, const ScenarioLayout& own,
             const ModelData& first);

  LinearDifference read(int part);

  // Thrown where a row has no value or isn't linear.
  struct NotLinear {};

 private:
  // Rows with random parameters, for each node of their level.
  struct RandomRows {
    std::vector<double> constants;
    std::vector<LinearTerm> terms;
    std::vector<size_t> ends;  // of each row's terms
  };

  bool isRandom(const CodeSpan& place);
  void readTerms(const CodeSpan& place);
  void readRows(int part);
  void compareRow(size_t which, int row, int scenario);
  void compareCost(int part);

  const ModelData& core_;
  const ScenarioLayout &layout_, &own_;
  int level_;
  const ModelData& first_;
  std::vector<std::vector<int>> randomRows_;  // by level
  bool costIsRandom_;
  RandomRows firstRows_;

  TermReader reader_;
  std::vector<double> outcomes_, cost_;
  RandomRows rows_;
  LinearDifference difference_;
};

}  // namespace karst::nimba
