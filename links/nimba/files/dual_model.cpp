// The dual of a linear program. Its columns take the names of the rows, its rows those of the columns. A
// fixed column, or a bound other than 0, gives the dual a column of its own.
#include "links/nimba/files/dual_model.h"

#include "links/nimba/rows/matrix.h"
#include "links/nimba/runs/guarded_call.h"

namespace karst::nimba {

namespace {

class DualMaker {
 public:
  explicit DualMaker(const ModelData& primal) : primal_(primal) {}

  ModelData make() {
    dual_.sense = -primal_.sense;
    dual_.constant = primal_.constant;
    dual_.names.title = primal_.names.title;
    dual_.names.objective = primal_.names.objective;
    dual_.rows = primal_.columns;
    dual_.rhs = primal_.cost;
    dual_.rowType.assign(dual_.rows, 'E');
    addRowColumns();
    for (int j = 0; j < primal_.columns; ++j) addBounds(j);
    dual_.columns = int(dual_.cost.size());
    dual_.columnType.assign(dual_.columns, 'C');
    return std::move(dual_);
  }

 private:
  // For a minimising model a dual value is 0 or more at a row of type G, 0 or less at one of type L; for a
  // maximising one it is the other way round.
  void addColumn(std::string name, double cost, char type) {
    dual_.cost.push_back(cost);
    bool positive = type == (primal_.sense > 0 ? 'G' : 'L');
    dual_.lower.push_back(type != 'E' && positive ? 0 : -NB_INFINITY);
    dual_.upper.push_back(type == 'E' || positive ? NB_INFINITY : 0);
    dual_.names.columns.push_back(std::move(name));
  }

  void addRowColumns() {
    dual_.matrix = transposed(primal_.matrix, primal_.rows);
    for (int i = 0; i < primal_.rows; ++i) addColumn(rowName(primal_, i), primal_.rhs[i], primal_.rowType[i]);
  }

  // A bound of 0 gives the dual row its direction; any other one is a row x >= l or x <= u of the primal.
  void addBounds(int j) {
    double lower = primal_.lower[j], upper = primal_.upper[j];
    std::string name = columnName(primal_, j);
    dual_.names.rows.push_back(name);
    if (lower == upper) return addBound(j, "FIX_" + name, lower, 'E');
    bool minimise = primal_.sense > 0;
    if (lower == 0)
      dual_.rowType[j] = minimise ? 'L' : 'G';
    else if (upper == 0)
      dual_.rowType[j] = minimise ? 'G' : 'L';
    if (lower != 0 && !isInfinite(lower)) addBound(j, "LOW_" + name, lower, 'G');
    if (upper != 0 && !isInfinite(upper)) addBound(j, "UP_" + name, upper, 'L');
  }

  void addBound(int j, std::string name, double bound, char type) {
    dual_.matrix.row.push_back(j);
    dual_.matrix.value.push_back(1);
    dual_.matrix.start.push_back(int(dual_.matrix.row.size()));
    addColumn(std::move(name), bound, type);
  }

  const ModelData& primal_;
  ModelData dual_;
};

}  // namespace

ModelData dualOf(const ModelData& primal) {
  return DualMaker(primal).make();
}

}  // namespace karst::nimba

extern "C" int NBgetDualModel(NBmodel* model, NBmodel* dual) {
  using namespace karst::nimba;
  if (!model || !dual || model == dual) return NB_ERR_ARGUMENT;
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  const ModelData& data = model->data;
  bool continuous = data.columnType == std::vector<char>(data.columns, 'C') && data.sets.empty() &&
                    data.semiContinuous.empty() && data.allDifferent.empty();
  const bool hasCones = !data.matrices.empty() || !data.cones.empty();
  if (isNonlinear(*model) || hasCones || !continuous) return NB_ERR_NOT_LINEAR;
  return guardedCall([&]() -> int {
    dual->data = dualOf(data);
    return finishLoad(*dual, false);
  });
}
