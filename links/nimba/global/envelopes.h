#pragma once

#include <array>

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// A linear row over few variables that holds wherever a relation does.
struct Cut {
  int count = 0;
  std::array<int, 3> variables{};
  std::array<double, 3> coefficients{};
  double low = -UNLIMITED, high = UNLIMITED;
};

// The rows that enclose a relation in a box, for products the McCormick estimators.
void addEnvelope(const Relations& form, const Relation& relation, const Box& box, std::vector<Cut>& cuts);

// A row that cuts off `point`, if the relation bends away from it.
void addTangent(const Relations& form, const Relation& relation, const Box& box,
                const std::vector<double>& point, std::vector<Cut>& cuts);

}  // namespace karst::nimba
