#pragma once

#include <array>

#include "links/nimba/global/factorable_form.h"

namespace karst::nimba {

// A linear row over few variables that holds wherever a relation does.
struct Cut {
  int slot = 0;  // its place among the cuts of the relation
  int count = 0;
  std::array<int, 3> variables{};
  std::array<double, 3> coefficients{};
  double low = -UNLIMITED, high = UNLIMITED;
};

constexpr int SLOTS = 8;  // cuts of a relation, those of further rounds aside

// The rows that enclose a relation in a box, for products the McCormick estimators; they touch it at the
// place `near`.
void addEnvelope(const FactorableForm& form, const Relation& relation, const Box& box,
                 const std::vector<double>& near, std::vector<Cut>& cuts);

// A row that cuts off `point`, if the relation bends away from it.
void addTangent(const FactorableForm& form, const Relation& relation, const Box& box,
                const std::vector<double>& point, std::vector<Cut>& cuts);

}  // namespace karst::nimba
