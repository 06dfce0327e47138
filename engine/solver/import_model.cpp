/*
 * Reads a model file through the solver library and puts its text in place of the user's model.
 * importModel swaps an empty slot in for the loaded solver model, creates a new one, passes the
 * options and reads the file into it. writeEquivalentModel then turns this into lines, and only
 * complete lines replace the model text. FileModel brings the former solver model back on every
 * way out.
 */
#include <array>
#include <filesystem>
#include <utility>

#include "engine/compiler/compiler.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/equivalent_model.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

int readFile(KSTTYPE& ks, const char* name, SolverFile kind) {
  NBmodel* const model = ks.objects->solverModel;
  switch (kind) {
    case SolverFile::FixedMps:
    case SolverFile::FreeMps:
      return NBreadMPSFile(model, name, kind == SolverFile::FixedMps);
    case SolverFile::Mpi:
      return NBreadMPIFile(model, name);
    case SolverFile::Lp:
      break;
  }
  const int code = NBreadLPFile(model, name);
  return code != 0 ? code
                   : NBloadNameData(model, "", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
}

/// Puts the file's model in place of the loaded one, which is restored when the scope ends.
class FileModel {
 public:
  // Leaves a null pointer behind, so the destructor can tell whether a new model was created
  // before it deletes one.
  explicit FileModel(KSTTYPE& ks)
      : objects_(*ks.objects), other_(std::exchange(objects_.solverModel, nullptr)) {}
  ~FileModel() {
    if (objects_.solverModel != nullptr) NBdeleteModel(&objects_.solverModel);
    objects_.solverModel = other_;
  }
  FileModel(const FileModel&) = delete;
  FileModel& operator=(const FileModel&) = delete;

 private:
  // Must be declared before other_, whose initialiser reads through it.
  EngineObjects& objects_;
  NBmodel* const other_;
};

void reportMistake(KSTTYPE& ks, SolverFile kind, int code) {
  std::array<char, 256> text{};
  // The code stands as the number in the message unless the library overwrites it. The call needs
  // the model that read the file, so it has to happen while FileModel is in scope.
  ks.message.number1 = code;
  NBgetFileError(ks.objects->solverModel, &ks.message.number1, text.data());
  const bool show = kind != SolverFile::Lp && text[0] != '\0';
  setObjectText(ks, show ? "    " + std::string(text.data()) : "");
  showMessage(ks, msg::FaultyModelFile);
}

std::string_view loadingText(SolverFile kind) {
  return kind == SolverFile::Mpi  ? "Loading MPI file ..."
         : kind == SolverFile::Lp ? "Loading LP format file ..."
                                  : "Loading MPS file ...";
}

}  // namespace

ImportStatus importModel(KSTTYPE& ks, const std::string& name, SolverFile kind) {
  const Restore linearization(integerOption(ks, opt::LNRISE), 1);
  lockStatusText(ks, loadingText(kind));
  if (ks.objects->environment == nullptr && !createSolverEnvironment(ks)) {
    showMessage(ks, msg::SolverLibraryFailed);
    return ImportStatus::LibraryFailed;
  }
  const FileModel fileModel(ks);
  if (const int status = newSolverModel(ks)) {
    showMessage(ks, status == 1 ? msg::NoSolverModel : msg::SolverLibraryFailed);
    return status == 1 ? ImportStatus::NoSolverModel : ImportStatus::LibraryFailed;
  }
  passOptions(ks);
  passLibraryParameters(ks);
  const int code = readFile(ks, name.c_str(), kind);
  unlockStatusText("");
  // Errors in opening and in reading the file share one message; other codes count as mistakes in
  // its contents.
  if (code == NB_ERR_OPEN_FILE || code == NB_ERR_READ_FILE) {
    setSourceText(ks, name);
    showMessage(ks, msg::CannotOpenFile);
    return ImportStatus::CannotOpen;
  }
  if (code != 0) {
    reportMistake(ks, kind, code);
    return ImportStatus::MistakeInFile;
  }
  constexpr int lineNumber = 8;  // LOOK puts one before each line
  // With LINLEN at 80, lines may have 72 characters.
  ModelLines lines(integerOption(ks, opt::LINLEN) - lineNumber);
  if (const EquivalentStatus status = writeEquivalentModel(ks, lines); status != EquivalentStatus::Done)
    return static_cast<ImportStatus>(status);
  // From here on the user's old text is gone; failures further up return before it is replaced.
  if (!replaceModelText(ks, lines)) {
    showMessage(ks, msg::GeneratorOutOfMemory);
    return ImportStatus::NoMemory;
  }
  dropFrame(ks);
  // The password belonged to the text that has gone.
  ks.model.hidden = 0;
  ks.objects->hiddenPassword.clear();
  return ImportStatus::Done;
}

void readSolverFile(KSTTYPE& ks, SolverFile kind) {
  const std::string name = promptFileName(ks);
  if (name.empty()) return;
  std::error_code error;
  // The overload with an error code doesn't throw: a path that can't be examined is reported like
  // one that doesn't exist.
  if (std::filesystem::exists(name, error)) {
    importModel(ks, name, kind);
    return;
  }
  setSourceText(ks, name);
  showMessage(ks, msg::CannotOpenFile);
}

}  // namespace karst
