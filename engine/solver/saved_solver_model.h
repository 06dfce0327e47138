#pragma once

#include <memory>
#include <vector>

#include "engine/kernel/engine_objects.h"
#include "engine/kernel/state.h"

namespace karst {

/// Saves the generated model with its solution, so that another one can be generated and shown, and restores
/// it when the scope ends.
class SavedSolverModel {
 public:
  explicit SavedSolverModel(KSTTYPE& ks);
  ~SavedSolverModel();
  SavedSolverModel(const SavedSolverModel&) = delete;
  SavedSolverModel& operator=(const SavedSolverModel&) = delete;

 private:
  /// A per-variable array. Values stay where they are, since statements may use them meanwhile.
  template <class T>
  struct Copy {
    Block<T>& array;
    std::vector<T> elements;
  };
  template <class T>
  Copy<T> copyOf(Block<T>& array);
  template <class T>
  void restore(const Copy<T>& copy);

  KSTTYPE& ks_;
  const Rows rows_;
  const GeneratedModel generated_;
  const Stochastic stochastic_;
  const SolverResults results_;
  const ModelText text_;
  const SlotList prioritySlots_;
  const GrowingBlock<int> priorities_;
  const std::shared_ptr<LoadedMatrix> matrix_;
  const std::shared_ptr<RowInstances> rowInstances_;
  const std::shared_ptr<StochasticModel> stochasticModel_;
  NBmodel* const solverModel_;
  const int slots_, fixedCount_, explicitCount_, parameterCount_;
  std::vector<Copy<int>> integers_;
  std::vector<Copy<double>> reals_;
};

}  // namespace karst
