#pragma once

#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

// Rows such as AT(J) >= AT(I) + 5 - BIG*(1 - GO(I,J)) put places in an order, as tours and routes need it. So
// the chosen ways can't lead in a circle, and one route can't take in more than AT has room for; but a
// continuous solver hardly sees that behind BIG. Here are the ways of which at most one leads to each place.
class SubtourCuts {
 public:
  explicit SubtourCuts(const ModelData& data);

  bool empty() const { return ways_.empty(); }

  // Of these columns, `most` can be 1.
  struct Limit {
    std::vector<int> columns;
    int most;
    bool operator<(const Limit& other) const { return columns < other.columns; }
  };
  // Those that the values break, one at most for each place.
  std::vector<Limit> brokenLimits(const std::vector<double>& values) const;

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
  Limit worstLimit(int first, const Neighbours& near) const;

  std::vector<Way> ways_;
  bool isRoute_ = false;      // at most one way leads on from each place
  std::vector<double> size_;  // what a place takes of the room of its route
  double room_ = 0;
};

}  // namespace karst::nimba
