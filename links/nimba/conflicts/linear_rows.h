#pragma once

#include <vector>

#include "links/nimba/conflicts/conflict_search.h"

// Contradictions between linear rows and the bounds of their columns.
namespace karst::nimba {

// Rows come first among the members, then a lower and an upper bound for each column.
struct MemberNumbers {
  int rows;
  int lower(int column) const { return rows + 2 * column; }
  int upper(int column) const { return rows + 2 * column + 1; }
  bool isRow(int member) const { return member < rows; }
  int column(int member) const { return (member - rows) / 2; }
  bool isUpper(int member) const { return (member - rows) % 2 == 1; }
};

// Some linear rows of the model with the bounds of their columns. The first test begins with the dual simplex
// method, whose proof of infeasibility often has few rows. Its iterations are limited, since there are no
// costs to guide it; then the primal method takes over with a warm start.
class LinearRows {
 public:
  LinearRows(const ModelData& data, const std::vector<int>& rows, ConflictSearch& search);

  Flaw test();
  const std::vector<int>& culprits() const { return proof_; }

  void drop(int member) { setLimit(member, false); }
  void restore(int member) { setLimit(member, true); }
  void keepOnly(const std::vector<int>& members);

 private:
  void build();
  void setLimit(int member, bool holds);
  // Gets the Farkas multipliers: no point within the bounds can satisfy the sum of the rows multiplied by
  // them.
  void findProof();
  // The rows and bounds that make this sum contradictory; empty if it isn't.
  std::vector<int> proofFrom(const double* ray, double sign) const;
  std::vector<int> everyMember() const;

  const ModelData& data_;
  MemberNumbers number_;
  std::vector<int> rows_, columns_, localRow_, localColumn_;
  ConflictSearch& search_;
  ClpSimplex simplex_;
  bool isFirst_ = true;  // the next test
  std::vector<int> proof_;
};

// An irreducible set among members that contradict each other; empty when it can't be found.
std::vector<int> irreducibleProof(const ModelData& data, const std::vector<int>& members,
                                  ConflictSearch& search);

}  // namespace karst::nimba
