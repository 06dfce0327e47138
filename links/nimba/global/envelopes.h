#pragma once

#include <array>

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// A linear inequality in a few variables that is valid wherever a relation holds.
struct Cut {
  int count = 0;
  std::array<int, 3> variables{};
  std::array<double, 3> coefficients{};
  double low = -UNLIMITED, high = UNLIMITED;
};

// Linear rows that enclose a relation in a box; for products, the McCormick envelope.
void addEnvelope(const Relations& form, const Relation& relation, const Box& box, std::vector<Cut>& cuts);

// A tangent that cuts off `point`, if there is one (outer approximation).
void addTangent(const Relations& form, const Relation& relation, const Box& box,
                const std::vector<double>& point, std::vector<Cut>& cuts);

}  // namespace karst::nimba
