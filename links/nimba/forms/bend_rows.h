#pragma once

#include "links/nimba/forms/row_values.h"
#include "numerics/interval.h"

namespace karst::nimba {

// The columns and rows that take the place of bends and steps.
class BendRows {
 public:
  struct Row {
    std::vector<int> code;
    char type;
    int source;
  };

  // `region` has the limits that all rows leave to the columns.
  BendRows(ModelData& data, const ModelData& region);

  std::vector<Row> rows;
  int source = -1;  // of the next rows: the row whose bends they replace, -1 = objective

  std::span<const Interval> limits() const { return limits_; }
  // Whether the line is above 0 wherever its columns can be, with 0 as `zeroIsOver` says; nothing where that
  // depends on them.
  std::optional<bool> sideOf(const LinearExpression& line, bool zeroIsOver) const;
  std::vector<int> wordsOf(const LinearExpression& line);

  // A continuous one.
  int addColumn(double lower);
  // The line is at most ('L') or just ('E') 0.
  void hold(const LinearExpression& line, char type);
  // The line where it is above 0, else 0, where a larger value only makes things worse.
  LinearExpression positivePart(const LinearExpression& line);

 private:
  ModelData& data_;
  std::vector<Interval> limits_;  // by column
};

}  // namespace karst::nimba
