#pragma once

#include "links/nimba/orders/cuts.h"

namespace karst::nimba {

// Subtour elimination and capacity cuts: rows such as AT(J) >= AT(I) + 5 - BIG*(1 - GO(I,J)) put places in an
// order, as tours and routes need it. So the chosen arcs can't form a cycle, and one route can't serve more
// than AT's limit allows; the relaxation of such big-M rows hardly shows that. Only arcs of which at most one
// leads to each place are taken.
class SubtourCuts : public Cuts {
 public:
  explicit SubtourCuts(const ModelData& data);

  bool empty() const override { return arcs_.empty(); }
  bool helpInTree() const override { return true; }
  // One at most for each place.
  std::vector<Cut> violatedBy(const std::vector<double>& values) const override;

 private:
  // Where the column is 1, the place `to` comes at least `step` after the place `from`.
  struct Arc {
    int from, to, column;
    double step;
  };
  using Neighbours = std::vector<std::vector<std::pair<int, double>>>;
  class Reader;

  void numberPlaces(const ModelData& data);
  int routesFor(double demand) const;
  // The arcs among places around the first one, and how many of them can be chosen.
  std::pair<std::vector<int>, int> mostViolatedSubtour(int first, const Neighbours& neighbours) const;

  std::vector<Arc> arcs_;
  bool isRoute_ = false;        // at most one arc leaves each place
  std::vector<double> demand_;  // a place's demand on the capacity of its route
  double capacity_ = 0;
};

}  // namespace karst::nimba
