#pragma once

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// Semidefinite cuts. Squares and products of the same variables belong together: (x - y)^2 can't be negative,
// so x^2 + y^2 is at least 2xy. The same holds for any weights and any number of variables, which says more
// about a quadratic form than each product does for itself.
class SemidefiniteCuts {
 public:
  explicit SemidefiniteCuts(const Relations& form);

  // Adds valid inequalities that the point violates.
  void add(const Box& box, const std::vector<double>& point, std::vector<BoundedRow>& rows) const;

 private:
  // Variables of which all squares and products are there, the latter as a packed triangle.
  struct Group {
    std::vector<int> variables, products;
  };
  void addFor(const Group& group, const Box& box, const std::vector<double>& point,
              std::vector<BoundedRow>& rows) const;

  std::vector<Group> groups_;
};

}  // namespace karst::nimba
