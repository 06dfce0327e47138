#pragma once

#include <ClpSimplex.hpp>

#include "links/nimba/global/envelopes.h"
#include "links/nimba/global/semidefinite_cuts.h"
#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// The linear relaxation of a problem in a box. Its bounds don't rest on the linear solver's tolerances: they
// are computed anew from its duals, and are valid whatever these are.
class Relaxation {
 public:
  // Long solves end with the watch.
  Relaxation(const Relations& form, RunWatch& watch);

  struct Result {
    bool possible = true;  // false: proved that the box has no solution better than the cutoff
    double bound = -UNLIMITED;
    std::vector<double> point;  // the linear solver's, empty when it has none
  };

  Result solve(const Box& box, double cutoff, int rounds);

  // Optimality-based bound tightening: narrows single variables by making them as small and as large as the
  // relaxation of the last `solve` allows. False when nothing is left.
  bool probe(Box& box, double cutoff, const std::vector<int>& variables);

  long iterations() const { return iterations_; }

 private:
  struct Row {
    int first;  // in columns_ and values_
    double low, high;
    double scale = 1;  // the solver has the row divided by this
  };

  void addRow(const std::vector<LinearTerm>& terms, double low, double high);
  void addCut(const Cut& cut);
  void setScale(const Box& box);
  Interval scaled(int variable, const Interval& values) const;
  void scaleRow(size_t row, double* coefficients, double& low, double& high);
  std::vector<double> dualsOf(const double* solverDuals, double costScale) const;
  std::vector<double> point() const;
  void load(const Box& box);
  void append(size_t firstRow);
  double safeBound(const Box& box, const std::vector<LinearTerm>& costs, const std::vector<double>& duals,
                   double factor, std::vector<double>& slopes) const;
  bool provesInfeasibility(const Box& box);

  const Relations& form_;
  RunWatch& watch_;
  const SemidefiniteCuts semidefiniteCuts_;
  ClpSimplex simplex_;
  size_t fixedRows_ = 0, fixedTerms_ = 0;
  std::vector<Row> rows_;
  std::vector<int> columns_;
  std::vector<double> values_;
  std::vector<Cut> cuts_;
  std::vector<BoundedRow> moments_;
  std::vector<double> costs_, slopes_;
  std::vector<double> base_, width_;  // by variable: what the solver sees as 0, and as 1 more
  double costScale_ = 1;
  long iterations_ = 0;
};

}  // namespace karst::nimba
