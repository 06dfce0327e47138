/*
 * Has the solver library reorder the loaded matrix, into triangular form or into blocks, and
 * supplies the names to show beside it. permuteMatrix gives the lists their full length first,
 * because the library writes through bare pointers. A block search also changes the library's
 * model, so findBlocks works under a guard that loads a block structure again on the way out.
 */
#include "engine/reports/matrix_order.h"

#include <algorithm>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/solver/library_parameters.h"
#include "engine/solver/loaded_rows.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

std::string withoutBlanks(std::string name) {
  std::erase(name, ' ');
  return name;
}

/// Looking for blocks leaves them in the solver library's model, where a solve and its summary would find
/// them.
class KeptBlocks {
 public:
  // Must be built before the search alters anything. If the library can't report a structure, a
  // count of one block is loaded at the end.
  KeptBlocks(NBmodel* model, int rows, int columns) : model_(model), rows_(rows), columns_(columns) {
    if (NBgetBlockStructure(model, &blocks_, rows_.data(), nullptr, &type_) != 0) blocks_ = 1;
  }
  ~KeptBlocks() { NBloadBlockStructure(model_, blocks_, rows_.data(), columns_.data(), type_); }
  KeptBlocks(const KeptBlocks&) = delete;
  KeptBlocks& operator=(const KeptBlocks&) = delete;

 private:
  NBmodel* const model_;
  std::vector<int> rows_, columns_;
  int blocks_ = 1, type_ = 0;
};

OrderStatus findBlocks(KSTTYPE& ks, MatrixOrder order, int blocks, MatrixPermutation& p) {
  NBmodel* const model = ks.objects->solverModel;
  const KeptBlocks kept(model, static_cast<int>(p.rowOrder.size()), static_cast<int>(p.columnOrder.size()));
  const int number = static_cast<int>(order);
  // The enumerators of these two orders lie one above the value that the parameter takes; the
  // others are passed as they are.
  const int search =
      order == MatrixOrder::Blocks || order == MatrixOrder::BlocksByColumns ? number - 1 : number;
  if (solverFailed(ks, NBsetModelIntParameter(model, param::BlockSearch, search), "NBsetModelIntParameter"))
    return OrderStatus::LibraryFailed;
  int declared = 0;
  // The blocks that the model declares have to be in the library before it is asked to display
  // them.
  if (order == MatrixOrder::DeclaredBlocks)
    if (const int status = loadDecompositionBlocks(ks, declared))
      return status == 1 ? OrderStatus::NoMemory : OrderStatus::LibraryFailed;
  if (NBdisplayBlockStructure(model, &blocks, p.columnOrder.data(), p.rowOrder.data(),
                              p.columnPositions.data(), p.rowPositions.data()) != 0 ||
      NBgetBlockStructure(model, &p.blocks, nullptr, nullptr, nullptr) != 0)
    return OrderStatus::NoBlocks;
  // The library also counts the part that links the blocks: 4 reported become 3.
  --p.blocks;
  return OrderStatus::Found;
}

}  // namespace

OrderStatus permuteMatrix(KSTTYPE& ks, MatrixOrder order, int blocks, MatrixPermutation& p) {
  // Reset first, so that the triangular order and a missing matrix leave 0 instead of an earlier
  // count.
  p.blocks = 0;
  if (ks.objects->matrix == nullptr) return OrderStatus::NoBlocks;
  lockStatusText(ks, "Permuting matrix...");
  for (std::vector<int>* columns : {&p.columnOrder, &p.columnPositions})
    columns->assign(ks.generated.columns, 0);
  for (std::vector<int>* rows : {&p.rowOrder, &p.rowPositions}) rows->assign(ks.generated.rows, 0);
  OrderStatus status = OrderStatus::Found;
  if (order != MatrixOrder::Triangular)
    status = findBlocks(ks, order, blocks, p);
  else if (solverFailed(ks,
                        NBfindLtf(ks.objects->solverModel, p.columnOrder.data(), p.rowOrder.data(),
                                  p.columnPositions.data(), p.rowPositions.data()),
                        "NBfindLTF"))
    status = OrderStatus::LibraryFailed;
  // Failures reach this line too, since they are kept in `status`. A return between lock and
  // unlock would leave the status text locked.
  unlockStatusText("");
  return status;
}

std::vector<std::string> matrixColumnNames(KSTTYPE& ks) {
  std::vector<std::string> names(ks.generated.columns);
  for (int column = 0; column < ks.generated.columns; ++column)
    names[column] = withoutBlanks(nameOfColumn(ks, column));
  return names;
}

std::vector<std::string> matrixRowNames(KSTTYPE& ks) {
  const GeneratedModel& g = ks.generated;
  std::vector<std::string> names;
  if (g.rows == 0) return names;
  names.push_back(withoutBlanks(nameOfRow(ks, ks.rows.objectiveRow)));
  if (g.dummyRow != 0) names.push_back(nameOfRow(ks, ks.rows.count + 1));
  // g.rows counts the objective, so with 6 rows the numbers run from 0 to 4. Rows without one of
  // their own in the model are left out, which can make the list shorter than g.rows.
  for (int row = g.dummyRow; row < g.rows - 1; ++row)
    if (const int own = generatedRowOf(ks, row)) names.push_back(withoutBlanks(nameOfRow(ks, own)));
  return names;
}

}  // namespace karst
