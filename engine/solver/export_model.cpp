/*
 * Writes the loaded model to disk in the solver library's formats. exportModel refuses a model
 * with nothing left to solve, loads the names into the library, and then chooses between a single
 * file and the four files of a stochastic model. Both writers let the library fill the path of an
 * AtomicFile and commit only after success. Failures are shown to the user on the spot, and
 * callers just get false.
 */
#include <array>
#include <filesystem>
#include <fstream>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/solver.h"
#include "links/files/atomic_file.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

bool refuse(KSTTYPE& ks, int message) {
  showMessage(ks, message);
  return false;
}

bool reportUnwritable(KSTTYPE& ks, const std::string& name) {
  setSourceText(ks, name);
  return refuse(ks, msg::CannotOpenFile);
}

// Kinds other than Mpi go to the MPS writer, where FixedMps selects the fixed format. A file that
// can't be opened and one that can't be committed end in the same message; other library errors
// return before the commit.
bool writeOneFile(KSTTYPE& ks, const std::string& name, SolverFile kind) {
  AtomicFile file(name);
  NBmodel* const model = ks.objects->solverModel;
  const bool mpi = kind == SolverFile::Mpi;
  const int code = mpi ? NBwriteMPIFile(model, file.path().c_str())
                       : NBwriteMPSFile(model, file.path().c_str(), kind == SolverFile::FixedMps);
  if (code != NB_ERR_OPEN_FILE) {
    if (solverFailed(ks, code, mpi ? "NBwriteMPIFile" : "NBwriteMPSFile"))
      return refuse(ks, msg::SolverLibraryFailed);
    if (file.commit()) return true;
  }
  return reportUnwritable(ks, name);
}

/// Writes a stochastic model: a file that names the others, the model itself, its stages, and what is random.
/// Old files stay unless all new ones are whole.
bool writeStochasticFiles(KSTTYPE& ks, const std::string& name, SolverFile kind) {
  const bool mpi = kind == SolverFile::Mpi;
  // "plan.mps" gives the base "plan", and from it plan.SMPS, plan.CORE, plan.TIME and plan.STOC.
  const std::string base = std::filesystem::path(name).replace_extension().string();
  const std::array<std::string, 4> names{base + (mpi ? ".SMPI" : ".SMPS"), base + ".CORE", base + ".TIME",
                                         base + ".STOC"};
  std::array<AtomicFile, 4> files{AtomicFile(names[0]), AtomicFile(names[1]), AtomicFile(names[2]),
                                  AtomicFile(names[3])};
  std::ofstream contents(files[0].path());
  // Lists the final names, not the paths being written to, since those are what a reader will find
  // after the commit.
  for (int i = 1; i < 4; ++i) contents << "    " << names[i] << '\n';
  // Closing flushes the stream, so the test of fail() below also catches a disk that filled up at
  // the end.
  contents.close();

  NBmodel* const model = ks.objects->solverModel;
  const char *const core = files[1].path().c_str(), *const time = files[2].path().c_str(),
                    *const stoc = files[3].path().c_str();
  const int code =
      mpi ? NBwriteSMPIFile(model, core, time, stoc) : NBwriteSMPSFile(model, core, time, stoc, 0);
  if (code != NB_ERR_OPEN_FILE && solverFailed(ks, code, mpi ? "NBwriteMPIFile" : "NBwriteMPSFile"))
    return refuse(ks, msg::SolverLibraryFailed);
  bool written = code == 0 && !contents.fail();
  // Commits start only when all four files have been written, and stop at the first one that
  // fails.
  for (AtomicFile& file : files) written = written && file.commit();
  if (!written) return reportUnwritable(ks, base);

  if (integerOption(ks, opt::TERSEO) != 0) return true;
  const int window = ks.io.standardOutputUnit;
  writeLineTo(ks, window, "  SP model written to the following files:");
  for (const std::string& file : names) writeLineTo(ks, window, "    " + file);
  writeBlankLines(ks, window, 1);
  showOutput();
  return true;
}

}  // namespace

bool exportModel(KSTTYPE& ks, const std::string& name, SolverFile kind) {
  // Each fixed variable uses up one row, so the sum counts free variables and remaining rows: 5
  // rows that fix 5 variables, with no others, leave 0, and there is nothing to write.
  if (ks.vars.explicitCount + ks.rows.count - ks.vars.fixedCount < 1) return refuse(ks, msg::EntirelyFixed);
  if (const int status = loadNames(ks, integerOption(ks, opt::RCMPSN) != 0))
    return refuse(ks, status == 1 ? msg::GeneratorOutOfMemory : msg::SolverLibraryFailed);
  // A negative stageCount marks a model without stages; 0 already leads to the stochastic files.
  return ks.stochastic.stageCount < 0 ? writeOneFile(ks, name, kind) : writeStochasticFiles(ks, name, kind);
}

void writeSolverFile(KSTTYPE& ks, SolverOperation operation) {
  const std::string name = promptFileName(ks);
  if (!name.empty()) runSolver(ks, operation, {}, true, name);
}

}  // namespace karst
