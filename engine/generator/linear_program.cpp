#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/generator/scalar_rows.h"
#include "engine/generator/structure.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"
#include "numerics/scalar_codes.h"

namespace karst {
namespace {

// For one use: `run` consumes the row order and moves `numbers_` on.
class LinearProgram {
 public:
  LinearProgram(KSTTYPE& ks, ScalarModel& model)
      : ks_(ks),
        model_(model),
        solver_(ks.objects->solverModel),
        first_(ks.vars.fixedCount + 1),
        objective_(ks.rows.objectiveRow) {}

  int run() {
    putObjectiveFirst(ks_);
    buildColumns(ks_, model_);
    // Rows behind the fixed ones, less the objective. With 5 rows, 2 of them fixed, and an
    // objective: 5 - 3 + 1 - 1 = 2.
    const int constraints = ks_.rows.count - first_ + 1 - (objective_ != 0);
    // Gives the library at least one row and one column.
    model_.dummyRow = ks_.vars.explicitCount < 1 || constraints < 1;
    const int code = NBloadLPInstRowWise(solver_, constraints + model_.dummyRow, 1,
                                         ks_.vars.explicitCount + model_.dummyRow, model_.columnType.data(),
                                         nullptr, nullptr, model_.lower.data(), model_.upper.data());
    if (solverFailed(ks_, code, "NBloadLPInstRowWise")) return msg::SolverLibraryFailed;
    if (const int message = addStandIns()) return message;
    startProgressBox(ks_, constraints, "Generating linear program ...");
    for (int position = first_; position <= ks_.rows.count; ++position) {
      moveProgressBox(position - first_ + 1);
      postSolveStatus(ks_);
      if (const int interrupt = interruptCode(ks_)) return interruptMessage(interrupt);
      if (const int message = addRow(at(ks_, ks_.rows.rowAtPosition, position))) return message;
    }
    // Must come last, when the objective and the rows have been added.
    return solverFailed(ks_, NBbuildLRWModel(solver_), "NBbuildLRWModel") ? msg::SolverLibraryFailed : 0;
  }

 private:
  int addStandIns();
  int addRow(int row);
  int refused(int code, int row, std::string_view routine);

  KSTTYPE& ks_;
  ScalarModel& model_;
  NBmodel* const solver_;
  const int first_, objective_;
  int numbers_ = 0;  ///< constants that the library has already
  ScalarRow code_;
};

/// An objective of 0, and a first row that holds an additional last column at 0, for a model that lacks them.
int LinearProgram::addStandIns() {
  if (objective_ == 0) {
    const double zero = 0;
    const int code[] = {static_cast<int>(ScalarCode::PUSHNUM), 0};
    if (solverFailed(ks_, NBaddLRWNumbers(solver_, 1, &zero, nullptr), "NBaddLRWNumbers") ||
        solverFailed(ks_, NBaddLRWobjective(solver_, 1, 2, code, nullptr), "NBaddLRWobjective"))
      return msg::SolverLibraryFailed;
    // The 0 took index 0 among the library's constants, so those of the rows begin at 1.
    numbers_ = 1;
  }
  if (!model_.dummyRow) return 0;
  // Columns count from 0, so `explicitCount` is the index of the additional last one.
  const int code[] = {static_cast<int>(ScalarCode::PUSHVAR), ks_.vars.explicitCount};
  const int result = NBaddLRWconstraint(solver_, 'E', 2, code, nullptr);
  return solverFailed(ks_, result, "NBaddLRWconstraint") ? msg::SolverLibraryFailed : 0;
}

int LinearProgram::addRow(int row) {
  // `code_` is shared by all rows, so what the last one left must go first.
  code_.code.clear();
  code_.numbers.clear();
  code_.convexity = code_.modelLine = 0;
  const int start = at(ks_, ks_.rows.firstCodeWord, row);
  if (const int message = scalarizeRow(ks_, start, rowFrame(ks_, row), code_)) {
    ks_.message.running = 1;
    // The line that the translation reached is closer to the fault; without one, the line where
    // the row begins must do.
    ks_.message.executingLine = code_.modelLine != 0 ? code_.modelLine : modelLineOf(ks_, start);
    if (code_.faultySet != 0) ks_.message.number2 = code_.faultySet;
    return message;
  }
  if (code_.convexity > 0) model_.rowProperties.emplace_back(row, code_.convexity);
  // A row counts its constants from 0, the library across all rows: with 3 handed over already,
  // operand 1 becomes 4. Going by `next()` keeps an operand from being read as an instruction.
  for (std::size_t i = 0; i < code_.code.size();) {
    const ScalarInstruction instruction = readScalarInstruction(code_.code, i);
    if (instruction.code == ScalarCode::PUSHNUM) code_.code[i + 1] += numbers_;
    i = instruction.next();
  }
  const int count = static_cast<int>(code_.numbers.size()), length = static_cast<int>(code_.code.size());
  if (solverFailed(ks_, NBaddLRWNumbers(solver_, count, code_.numbers.data(), nullptr), "NBaddLRWNumbers"))
    return msg::SolverLibraryFailed;
  // Moved on after the shift above, which needs the count before this row.
  numbers_ += count;
  const Relation relation{at(ks_, ks_.rows.rowRelation, row)};
  if (row == objective_)
    return refused(NBaddLRWobjective(solver_, relation == Relation::Minimize ? 1 : -1, length,
                                     code_.code.data(), nullptr),
                   row, "NBaddLRWobjective");
  return refused(NBaddLRWconstraint(solver_, rowType(relation), length, code_.code.data(), nullptr), row,
                 "NBaddLRWconstraint");
}

// Turns the library's answer into a message number, 0 if the row was accepted. A row that isn't
// linear is named in the message.
int LinearProgram::refused(int code, int row, std::string_view routine) {
  if (code == NB_ERR_NOT_LINEAR) {
    setSourceText(ks_, nameOfRow(ks_, row));
    return msg::NotLinear;
  }
  if (code == NB_ERR_NUMERIC_ROW || code == NB_ERR_NUMERIC) {
    ks_.message.number1 = row;
    return msg::RowArithmeticError;
  }
  return solverFailed(ks_, code, routine) ? msg::SolverLibraryFailed : 0;
}

}  // namespace

// A model with @POSD matrices is refused before the library gets a row. The progress box is closed
// here because `run` may return from the middle of its loop.
int loadLinearRows(KSTTYPE& ks, ScalarModel& model) {
  if (ks.compiler.posdAttributes.count > 0) {
    setSourceText(ks, "@POSD");
    return msg::NotLinear;
  }
  const int message = LinearProgram(ks, model).run();
  endProgressBox();
  return message;
}

}  // namespace karst
