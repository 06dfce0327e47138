/*
 * Turns the loaded matrix back into statements. Formulation makes the names once and hands them,
 * with one shared line writer, to the parts that write rows, column declarations and stochastic
 * data, so a column or row is called the same throughout. The objective goes by row number -1, and
 * the semidefinite rows stand behind the ordinary ones, where writeMatrices takes them up. A
 * LoadedModelFault from any step ends the report with its message.
 */
#include <span>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/reports/model_text_output.h"
#include "engine/reports/reports.h"
#include "engine/reports/stochastic_declarations.h"
#include "engine/solver/equivalent_model.h"
#include "engine/solver/loaded_matrix.h"

// The generated model as model text: what is written compiles again and has the same solution.

namespace karst {
namespace {

class Formulation {
 public:
  // The order of the members matters: names_ is sized from rows_, yet the callback given to rows_
  // reads names_. It may run only after construction, and since it holds `this`, a Formulation
  // must stay where it was built.
  Formulation(KSTTYPE& ks, ReportProgress& progress)
      : ks_(ks),
        progress_(progress),
        lines_(writtenModelLines(ks, progress)),
        rows_(ks, [this](int column) { return names_.columns[column]; }),
        names_(generatedNames(ks, rows_.columns() + ks.stochastic.randomCount, rows_.rows())) {}

  void writeWhole();
  void writeNonlinearRows();

 private:
  void warnAboutFixedVariables();
  void writeRow(int row);
  // One past the last ordinary row: of 10 rows with 3 semidefinite ones the result is 7, so rows 7
  // to 9 are left to writeMatrices.
  int lastRow() const { return rows_.rows() - ks_.generated.semidefiniteRows; }
  void writePriorities();
  void writeBlockRows();
  void writeMatrices();

  KSTTYPE& ks_;
  ReportProgress& progress_;
  ModelLines lines_;
  LoadedRows rows_;
  const EquivalentNames names_;
};

void Formulation::warnAboutFixedVariables() {
  if (ks_.vars.fixedCount == 0) return;
  for (const std::string_view line : {
           " !                       *** WARNING ***                        ;",
           " ! Fixed variables have been substituted out of the formulation.;",
           " ! To include fixed variables in the formulation you must go to ;",
           " ! the KARST|Options|Model Generator tab and set the \"Fixed Var ;",
           " ! Reduction\" option to \"None\" and regenerate the model. Be sure;",
           " ! to return this option to its default setting before solving. ;",
       })
    writeModelLine(ks_, line, progress_);
}

void Formulation::writeRow(int row) {
  rows_.write(lines_, row, row < 0 ? names_.objective : names_.rows[row]);
}

void Formulation::writeNonlinearRows() {
  printTitle(ks_, TitleForm::ModelText);
  const std::vector<char>& nonlinear = ks_.objects->matrix->isNonlinear;
  // isNonlinear keeps the objective at entry 0 and row r at r + 1, hence the shift.
  for (int row = -1; row < lastRow(); ++row)
    if (nonlinear[row + 1] != 0) writeRow(row);
}

void Formulation::writeWhole() {
  writeLine(ks_, " MODEL:");
  warnAboutFixedVariables();
  printTitle(ks_, TitleForm::ModelText);
  if (ks_.rows.objectiveRow != 0) writeRow(-1);
  // A dummy row is row 0, so starting at dummyRow passes over it.
  for (int row = ks_.generated.dummyRow; row < lastRow(); ++row) writeRow(row);

  ColumnDeclarations declarations(ks_, names_, lines_);
  declarations.writeSemicontinuous();
  declarations.writeSets();
  declarations.writeTypesAndBounds();
  declarations.writeDifferent();
  writePriorities();
  writeBlockRows();
  writeMatrices();
  writeStochasticDeclarations(ks_, names_, lines_);
  writeLine(ks_, " END");
  writeBlank(ks_);
}

void Formulation::writePriorities() {
  const GrowingBlock<int>& slots = ks_.vars.prioritySlots;
  for (int k = 1; k <= slots.count; ++k) {
    // Positions count from 1 and begin with the fixed variables: with 3 of them, position 5 is
    // column 1. A negative column is a fixed variable, and one from explicitCount on isn't the
    // model's own; neither gets a statement.
    const int column = at(ks_, ks_.vars.positionOfSlot, at(ks_, slots, k)) - ks_.vars.fixedCount - 1;
    const int priority = at(ks_, ks_.vars.priorities, k);
    if (priority != 0 && column >= 0 && column < ks_.vars.explicitCount)
      lines_.putStatement(" @PRIORITY( " + names_.columns[column] + ", " + digitsOf(priority) + ");");
  }
  lines_.endLine();
}

void Formulation::writeBlockRows() {
  if (ks_.generated.blockRows == 0) return;
  for (int row = 0; row < lastRow(); ++row)
    if (const int own = generatedRowOf(ks_, row))
      lines_.putStatement(" @BLOCKROW( " + digitsOf(at(ks_, ks_.rows.decompositionBlock, own)) + ", " +
                          names_.rows[row] + ");");
  lines_.endLine();
}

void Formulation::writeMatrices() {
  // Each matrix uses up three names, the first one 0 to 2 and the next 3 to 5, while a row that is
  // no matrix uses none. The names must therefore come in the order of the matrix rows.
  std::span<const std::string> names(names_.matrices);
  for (int row = lastRow(); row < rows_.rows(); ++row) {
    if (!rows_.isMatrix(row)) {
      writeRow(row);
      continue;
    }
    rows_.writeMatrix(lines_, row, names.first(3));
    names = names.subspan(3);
  }
}

}  // namespace

void writeFormulation(KSTTYPE& ks, bool nonlinearOnly) {
  if (ks.objects->matrix == nullptr) return;
  startProgressBox(ks, ks.generated.rows, "Building formulation report ...");
  writeStoppable(ks, [&](ReportProgress& progress) {
    try {
      Formulation formulation(ks, progress);
      nonlinearOnly ? formulation.writeNonlinearRows() : formulation.writeWhole();
    } catch (const LoadedModelFault& fault) {
      showMessage(ks, fault.message);
    }
  });
}

}  // namespace karst
