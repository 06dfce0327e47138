#pragma once

#include "links/nimba/integer/cuts.h"

namespace karst::nimba {

// Rows such as AT(J) >= AT(I) + 5 - BIG*(1 - GO(I,J)) put places in an order, as tours and routes need it. So
// the chosen ways can't lead in a circle, and one route can't take in more than AT has room for; but a
// continuous solver hardly sees that behind BIG. Here are the ways of which at most one leads to each place.
class SubtourCuts : public Cuts {
 public:
  explicit SubtourCuts(const ModelData& data);

  bool empty() const override { return ways_.empty(); }
  bool helpInTree() const override { return true; }
  // One at most for each place.
  std::vector<Cut> brokenBy(const std::vector<double>& values) const override;

 private:
  // Where the column is 1, the place `to` comes at least `step` after the place `from`.
  struct Way {
    int from, to, column;
    double step;
  };
  using Neighbours = std::vector<std::vector<std::pair<int, double>>>;
  class Reader;

  void numberPlaces(const ModelData& data);
  int routesFor(double size) const;
  // The ways among places around the first one, and how many of them can be chosen.
  std::pair<std::vector<int>, int> worstCircle(int first, const Neighbours& near) const;

  std::vector<Way> ways_;
  bool isRoute_ = false;      // at most one way leads on from each place
  std::vector<double> size_;  // what a place takes of the room of its route
  double room_ = 0;
};

}  // namespace karst::nimba
