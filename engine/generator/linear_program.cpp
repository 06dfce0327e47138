#include "engine/executor/executor.h"
#include "engine/generator/generation_messages.h"
#include "engine/generator/generator.h"
#include "engine/generator/scalar_codes.h"
#include "engine/generator/scalar_rows.h"
#include "engine/generator/structure.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

constexpr int libraryFailed = 191, isNonlinear = 235;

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
    const int constraints = ks_.rows.count - first_ + 1 - (objective_ != 0);
    model_.dummyRow = ks_.vars.explicitCount < 1 || constraints < 1;
    const int code = NBloadLPInstRowWise(solver_, constraints + model_.dummyRow, 1,
                                         ks_.vars.explicitCount + model_.dummyRow, model_.columnType.data(),
                                         nullptr, nullptr, model_.lower.data(), model_.upper.data());
    if (solverFailed(ks_, code, "NBloadLPInstRowWise")) return libraryFailed;
    if (const int message = addStandIns()) return message;
    KSBPOST(ks_, constraints, "Generating linear program ...");
    for (int position = first_; position <= ks_.rows.count; ++position) {
      KSBUPDT(position - first_ + 1);
      POSTSOLSTATUS(ks_);
      if (const int interrupt = CHKINTERRUPT(ks_)) return interruptMessage(interrupt);
      if (const int message = addRow(at(ks_, ks_.rows.ROWPERM, position))) return message;
    }
    return solverFailed(ks_, NBbuildLRWModel(solver_), "NBbuildLRWModel") ? libraryFailed : 0;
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
      return libraryFailed;
    numbers_ = 1;
  }
  if (!model_.dummyRow) return 0;
  const int code[] = {static_cast<int>(ScalarCode::PUSHVAR), ks_.vars.explicitCount};
  const int result = NBaddLRWconstraint(solver_, 'E', 2, code, nullptr);
  return solverFailed(ks_, result, "NBaddLRWconstraint") ? libraryFailed : 0;
}

int LinearProgram::addRow(int row) {
  code_.code.clear();
  code_.numbers.clear();
  code_.convexity = code_.modelLine = 0;
  const int start = at(ks_, ks_.rows.ROWEXPPOS, row);
  if (const int status = SCALARIZEROW_P(ks_, start, rowFrame(ks_, row), code_)) {
    ks_.message.running = 1;
    ks_.message.executingLine = code_.modelLine != 0 ? code_.modelLine : modelLineOf(ks_, start);
    if (code_.faultySet != 0) ks_.message.number2 = code_.faultySet;
    return rowStatusMessage(status);
  }
  if (code_.convexity > 0) model_.rowProperties.emplace_back(row, code_.convexity);
  for (std::size_t i = 0; i < code_.code.size();) {
    const ScalarInstruction instruction = readScalarInstruction(code_.code, i);
    if (instruction.code == ScalarCode::PUSHNUM) code_.code[i + 1] += numbers_;
    i = instruction.next();
  }
  const int count = static_cast<int>(code_.numbers.size()), length = static_cast<int>(code_.code.size());
  if (solverFailed(ks_, NBaddLRWNumbers(solver_, count, code_.numbers.data(), nullptr), "NBaddLRWNumbers"))
    return libraryFailed;
  numbers_ += count;
  const int kind = at(ks_, ks_.rows.NRTYPE, row);
  if (row == objective_)
    return refused(NBaddLRWobjective(solver_, kind == -2 ? 1 : -1, length, code_.code.data(), nullptr), row,
                   "NBaddLRWobjective");
  const char type = kind == -1 ? 'G' : kind == 1 ? 'L' : 'E';
  return refused(NBaddLRWconstraint(solver_, type, length, code_.code.data(), nullptr), row,
                 "NBaddLRWconstraint");
}

int LinearProgram::refused(int code, int row, std::string_view routine) {
  if (code == NB_ERR_NOT_LINEAR) {
    setSourceText(ks_, GENROWNAME(ks_, row));
    return isNonlinear;
  }
  if (code == NB_ERR_NUMERIC_ROW || code == NB_ERR_NUMERIC) {
    ks_.message.number1 = row;
    return 86;
  }
  return solverFailed(ks_, code, routine) ? libraryFailed : 0;
}

}  // namespace

int GENLINPROG(KSTTYPE& ks, ScalarModel& model) {
  if (ks.compiler.posdAttributes.count > 0) {
    setSourceText(ks, "@POSD");
    return isNonlinear;
  }
  const int message = LinearProgram(ks, model).run();
  KSBREMV();
  return message;
}

}  // namespace karst
