#include "engine/kernel/file_replacement.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {

void exportModel(KSTTYPE& ks, const std::string& name, SolverFile kind) {
  if (ks.vars.explicitCount + ks.rows.count - ks.vars.fixedCount < 1) return ERRMSH(ks, msg::EntirelyFixed);
  if (ks.stochastic.stageCount >= 0) return ERRMSH(ks, msg::Unavailable);
  if (const int status = loadNames(ks, integerOption(ks, opt::RCMPSN) != 0))
    return ERRMSH(ks, status == 1 ? msg::GeneratorOutOfMemory : msg::SolverLibraryFailed);

  FileReplacement file(name);
  NBmodel* const model = ks.objects->solverModel;
  const bool mpi = kind == SolverFile::Mpi;
  const int code = mpi ? NBwriteMPIFile(model, file.path().c_str())
                       : NBwriteMPSFile(model, file.path().c_str(), kind == SolverFile::FixedMps);
  if (code != NB_ERR_OPEN_FILE) {
    if (solverFailed(ks, code, mpi ? "NBwriteMPIFile" : "NBwriteMPSFile"))
      return ERRMSH(ks, msg::SolverLibraryFailed);
    if (file.putInPlace()) return;
  }
  setSourceText(ks, name);
  ERRMSH(ks, msg::CannotOpenFile);
}

void writeSolverFile(KSTTYPE& ks, SolverOperation operation) {
  const std::string name = promptFileName(ks);
  if (!name.empty()) SOLVER(ks, operation, {}, true, name);
}

}  // namespace karst
