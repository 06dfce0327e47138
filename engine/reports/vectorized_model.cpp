/*
 * Writes the loaded matrix as model text whose rows and bounds are loops over sets.
 * writeVectorized() turns away what this form can't hold, then has a VectorizedModel write the
 * sets, the data and the statements in that order. The constructor gathers names and column types;
 * the numbers come straight from the matrix. The codes that writeData() puts into TYPEC and TYPER
 * are what the conditions in writeStatements() test, so the two must change together.
 */
#include <cmath>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/reports/model_text_output.h"
#include "engine/reports/reports.h"
#include "engine/solver/equivalent_model.h"
#include "engine/solver/loaded_matrix.h"
#include "links/nimba/nimba.h"

// A linear model as model text with sets of columns, rows and nonzeros, all numbers in its DATA section.

namespace karst {
namespace {

class VectorizedModel {
 public:
  VectorizedModel(KSTTYPE& ks, ReportProgress& progress)
      : ks_(ks),
        matrix_(*ks.objects->matrix),
        names_(generatedNames(ks, matrix_.columns, matrix_.rows)),
        types_(matrix_.columns, 'C'),
        lines_(writtenModelLines(ks, progress)) {
    NBgetVarType(ks.objects->solverModel, types_.data());
  }

  void write();

 private:
  void writeData();
  void writeStatements();
  void putData(std::string_view values) { putLine(std::string(8, ' ').append(values)); }
  void putLine(std::string_view text) {
    lines_.putWords(text);
    lines_.endLine();
  }

  KSTTYPE& ks_;
  // Declared before names_ and types_, whose initialisers read its sizes.
  const LoadedMatrix& matrix_;
  const EquivalentNames names_;
  // One letter per column, 'C' until the library fills in the types.
  std::string types_;
  ModelLines lines_;
};

// Codes below 3 mark the integer columns for @GIN. Binary and general ones are treated alike
// there; only the bounds in SLB and SUB tell them apart.
constexpr char codeOfColumn(char type) {
  return type == 'B' ? '1' : type == 'I' ? '2' : '3';
}

// The sign gives the relation: above 0 is <=, 0 is =, below 0 is >=. Any letter but L and E counts
// as >=.
constexpr std::string_view codeOfRow(char type) {
  return type == 'L' ? "1" : type == 'E' ? "0" : "-1";
}

void VectorizedModel::writeData() {
  const LoadedMatrix& m = matrix_;
  putLine("  DATA:");
  putLine("     COL, OBJ, SLB, SUB, TYPEC =");
  for (int j = 0; j < m.columns; ++j)
    putData(names_.columns[j] + ", " + numberInModelText(m.costs[j]) + ", " + boundText(m.lower[j]) + ", " +
            boundText(m.upper[j]) + ", " + codeOfColumn(types_[j]));
  putLine("     ;");
  writeBlank(ks_);

  putLine("     ROW, RHS, TYPER =");
  for (int row = 0; row < m.rows; ++row)
    putData(names_.rows[row] + ", " + numberInModelText(m.rhs[row]) + ", " +
            std::string(codeOfRow(m.rowType[row])));
  putLine("     ;");
  writeBlank(ks_);

  putLine("     NONZ, COEF =");
  // The matrix is kept by columns: start[j] to start[j + 1] - 1 are the nonzeros of column j, so
  // start has one entry more than there are columns. With start {0, 2, 3}, column 0 owns entries 0
  // and 1 and column 1 owns entry 2.
  for (int j = 0; j < m.columns; ++j)
    for (int k = m.start[j]; k < m.start[j + 1]; ++k)
      putData(names_.rows[m.row[k]] + ", " + names_.columns[j] + ", " + numberInModelText(m.value[k]));
  putLine("     ;");
  putLine("  ENDDATA");
  writeBlank(ks_);
}

void VectorizedModel::writeStatements() {
  const double constant = matrix_.constant;
  std::string objective = matrix_.sense < 0 ? "  MAX" : "  MIN";
  objective += " = @SUM( COL( J): OBJ( J) * X( J))";
  // The sign becomes the operator and only the size is written as a number: a constant of -5 adds
  // " - " and the text of 5.
  if (constant != 0) objective += (constant < 0 ? " - " : " + ") + numberInModelText(std::abs(constant));
  putLine(objective + ";");
  writeBlank(ks_);

  // The conditions undo codeOfRow(): code 1 passes #GT# 0 and gets <=. The three loops are written
  // even if no row has that code.
  struct {
    std::string_view rows, relation;
  } constexpr groups[] = {{"#GT#", "<="}, {"#EQ#", "="}, {"#LT#", ">="}};
  for (const auto& [rows, relation] : groups) {
    putLine("  @FOR( ROW( I) | TYPER( I) " + std::string(rows) + " 0:");
    putLine("     @SUM( NONZ( I, J): COEF( I, J) * X( J)) " + std::string(relation) + " RHS( I)");
    putLine("  );");
    writeBlank(ks_);
  }
  for (const std::string_view line : {"  @FOR( COL( J) | TYPEC( J) #LT# 3:", "     @GIN( X( J))", "  );"})
    putLine(line);
  writeBlank(ks_);
  for (const std::string_view line : {"  @FOR( COL( J):", "     @BND( SLB( J), X( J), SUB( J))", "  );"})
    putLine(line);
  writeBlank(ks_);
}

void VectorizedModel::write() {
  writeBlank(ks_);
  putLine(" MODEL:");
  printTitle(ks_, TitleForm::ModelText);
  writeBlank(ks_);
  // X gets no numbers in the data section, as it stands for the unknowns of the model.
  for (const std::string_view line : {"  SETS:", "     COL: OBJ, SLB, SUB, TYPEC, X;",
                                      "     ROW: RHS, TYPER;", "     NONZ( ROW, COL): COEF;", "  ENDSETS"})
    putLine(line);
  writeBlank(ks_);
  writeData();
  writeStatements();
  putLine(" END");
}

/// Sets, semicontinuous variables and stages have no place in this form either.
bool isPlainLinear(KSTTYPE& ks) {
  // The matrix must exist by now. The three counts are added up, so a single set, all-different
  // constraint or semicontinuous variable is enough to refuse, as are a nonlinear row and a stage
  // count of 0 or more.
  NBmodel* const model = ks.objects->solverModel;
  int sets = 0, different = 0, semicontinuous = 0;
  requireLibrary(ks, NBgetSETSData(model, &sets, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
                 "NBgetSetsData");
  requireLibrary(ks, NBgetALLDIFFData(model, &different, nullptr, nullptr, nullptr, nullptr, nullptr),
                 "NBgetALLDIFFData");
  requireLibrary(ks, NBgetSemiContData(model, &semicontinuous, nullptr, nullptr, nullptr),
                 "NBgetSemiContData");
  return ks.objects->matrix->nonlinearRow.empty() && sets + different + semicontinuous == 0 &&
         ks.stochastic.stageCount < 0;
}

}  // namespace

void writeVectorized(KSTTYPE& ks) {
  // Comes first because the check and the writer below both dereference the matrix.
  if (ks.objects->matrix == nullptr) return showMessage(ks, msg::CommandDisregarded);
  try {
    // Stands inside the try, so a LoadedModelFault raised during the check also ends as its
    // message.
    if (!isPlainLinear(ks)) return showMessage(ks, msg::CommandDisregarded);
    startProgressBox(ks, ks.objects->matrix->rows + 2 * ks.objects->matrix->columns,
                     "Generating vectorized equivalent...");
    writeStoppable(ks, [&](ReportProgress& progress) { VectorizedModel(ks, progress).write(); });
  } catch (const LoadedModelFault& fault) {
    showMessage(ks, fault.message);
  }
}

}  // namespace karst
