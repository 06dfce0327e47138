#pragma once

#include "engine/kernel/block.h"
#include "engine/kernel/state/declarations.h"

namespace karst {

/// What kind of model was generated, as reports name it; hosts see the numbers.
enum ModelClass : int {
  CLASS_UNKNOWN,
  CLASS_LP,
  CLASS_PILP,  ///< all variables are integers
  CLASS_MILP,
  CLASS_QP,
  CLASS_PIQP,
  CLASS_MIQP,
  CLASS_NLP,
  CLASS_PINLP,
  CLASS_MINLP,
  CLASS_CONE,
  CLASS_PICONE,
  CLASS_MICONE
};
constexpr bool isQuadratic(int modelClass) {
  return modelClass >= CLASS_QP && modelClass <= CLASS_MIQP;
}
constexpr bool isConic(int modelClass) {
  return modelClass >= CLASS_CONE;
}

/// The generated model as the solver library has loaded it; its code is in EngineObjects.
struct GeneratedModel {
  int modelClass;  ///< a ModelClass
  int columns;
  int rows;      ///< constraints and the objective
  int dummyRow;  ///< 1 when a row and a column stand in for what the model lacks
  int nonzeros;
  int integers;
  int nonlinearNonzeros;
  int quadraticNonzeros;
  int nonlinearRows;
  int nonlinearVariables;
  int semidefiniteRows;  ///< rows that @POSD matrices have added
  int rowNameWidth;      ///< of the names that rows and columns without one get
  int columnNameWidth;
  int negativePriority;  ///< the model gave a branching priority below 0, which became 0

  /// How far costs and right-hand sides may go without another solution; entry 1 of a right-hand side is
  /// free.
  Block<double> costDecrease, costIncrease;
  Block<double> rhsDecrease, rhsIncrease;

  /// The matrix column after column, made when a host asks for it. Rows count from 1, the objective's row.
  Block<double> sharedCoefficients;
  Block<int> sharedRows;  ///< negative where the column isn't linear
  Block<int> sharedStarts;

  int blockRows;  ///< rows that the model has put into decomposition blocks

  Declarations declared;

  /// All of them, for the release.
  void blocks(auto use) {
    use(costDecrease, costIncrease, rhsDecrease, rhsIncrease, sharedCoefficients, sharedRows, sharedStarts);
    declared.blocks(use);
  }
};

}  // namespace karst
