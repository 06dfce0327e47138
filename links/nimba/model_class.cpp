/*
 * Sorts a model into a problem class and answers the questions behind it: whether it is discrete,
 * conic or convex. modelClass tests the kinds in a fixed order and stops at the first that fits,
 * and isDiscrete chooses between the continuous and the integer number.
 */
#include <algorithm>

#include "links/nimba/conic/conic_form.h"
#include "links/nimba/relations/curvature.h"
#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/search_library.h"

namespace karst::nimba {
namespace {

// Adding 5 doesn't always lead to the integer class: 10 goes with 15, but convex quadratic has 20
// and 22.
enum ModelClass {
  LINEAR = 10,
  QUADRATIC = 11,
  CONIC = 12,
  NONLINEAR = 14,
  LINEAR_INTEGER = 15,
  QUADRATIC_INTEGER = 16,
  CONIC_INTEGER = 17,
  NONLINEAR_INTEGER = 19,
  CONVEX_QUADRATIC = 20,
  CONVEX_QUADRATIC_INTEGER = 22,
};

}  // namespace

int modelClass(const NBmodel& model) {
  const ModelData& data = model.data;
  const bool integer = isDiscrete(data);
  if (model.nonlinear) return integer ? NONLINEAR_INTEGER : NONLINEAR;
  if (hasCones(model)) return integer ? CONIC_INTEGER : CONIC;
  if (data.quadratic.empty()) return integer ? LINEAR_INTEGER : LINEAR;
  if (isConvex(model)) return integer ? CONVEX_QUADRATIC_INTEGER : CONVEX_QUADRATIC;
  return integer ? QUADRATIC_INTEGER : QUADRATIC;
}

bool isDiscrete(const ModelData& data) {
  return !data.sets.empty() || !data.semiContinuous.empty() || !data.allDifferent.empty() ||
         std::any_of(data.columnType.begin(), data.columnType.end(), [](char type) { return type != 'C'; });
}

bool hasCones(const NBmodel& model) {
  const ModelData& data = model.data;
  // Quadratic rows count as cones only where no row is nonlinear; cones loaded as such count
  // either way.
  return !data.cones.empty() || (!model.nonlinear && !data.quadratic.empty() && describesCones(data));
}

bool isConic(const NBmodel& model) {
  return !model.data.matrices.empty() || hasCones(model);
}

bool isConvex(const NBmodel& model) {
  // The verdict is kept in a mutable member, so the proof runs once even for a const model. Code
  // that changes the terms must set it back to -1.
  if (model.convexity < 0)
    model.convexity = model.nonlinear ? functionsAreConvex(model, model.data)
                                      : searchLibrary().quadraticIsConvex(model.data);
  return model.convexity == 1;
}

std::vector<int> nonlinearColumns(const NBmodel& model) {
  std::vector<int> columns;
  // The square of a column names it twice, and rows may share columns; sortUnique leaves each one
  // once.
  for (const QuadraticTerm& term : model.data.quadratic) {
    columns.push_back(term.column1);
    columns.push_back(term.column2);
  }
  for (const RowFunction& function : rowFunctions(model))
    columns.insert(columns.end(), function.columns.begin(), function.columns.end());
  sortUnique(columns);
  return columns;
}

}  // namespace karst::nimba

extern "C" int NBcheckConvexity(NBmodel* model) {
  if (!model) return NB_ERR_ARGUMENT;
  return karst::nimba::isConvex(*model) ? NB_OK : NB_ERR_NOT_CONVEX;
}
