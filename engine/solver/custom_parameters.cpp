/*
 * Keeps a table of solver library parameters, an id, a kind and a value apiece, and hands it to
 * the library before it works. The dialogue in apiSetCommand stores its answers through
 * keepLibraryParameter, which, like dropLibraryParameters, releases the generated model once the
 * table has changed. Nothing reaches the library at that moment: passLibraryParameters does it
 * later, after the log level and the parameter file, so a value in the table overrides the same
 * one from the file. For a hidden model it ends by lowering the log levels again.
 */
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <string>
#include <utility>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/trusted_files.h"
#include "engine/solver/library_parameters.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

// Parameters of the solver library that the user sets by their numbers.

namespace karst {
namespace {

constexpr const char* PARAMETER_FILE = "NIMBA.PAR";

// Views the table itself, so a write through the span changes the stored setting. It covers the
// entries in use at the time of the call and must be taken anew once the count has changed.
std::span<SolverSettings::Parameter> settings(KSTTYPE& ks) {
  return {ks.solverSettings.parameters, static_cast<std::size_t>(ks.solverSettings.count)};
}

/// A model generated with other settings is generated anew.
void settingsChanged(KSTTYPE& ks) {
  release(ks, ks.model.generated);
}

/// What the command line holds at the cursor, in capitals.
std::string_view wordAtCursor(const KSTTYPE& ks) {
  const std::string_view rest = restOfLine(ks);
  return rest.substr(0, rest.find(' '));
}

/// Asks until an answer is good; false when none comes. The line is empty then, unless its answer was
/// refused.
template <class Accept>
bool ask(KSTTYPE& ks, std::string_view prompt, int refusal, Accept accept) {
  for (;; ks.line.length = 0) {
    promptForItem(ks, prompt);
    if (ks.line.length < 1) return false;
    if (accept()) return true;
    showMessage(ks, refusal);
    // The refused text stays in the line here. By it apiSetCommand tells a refusal, after which it
    // just returns, from an empty answer, for which it lists the settings.
    if (!canAskAgain(ks)) return false;
  }
}

bool isIntegral(double value) {
  return value == std::trunc(value);
}

/// Gives one setting to the library; false when it has no such parameter.
bool pass(NBmodel* model, const SolverSettings::Parameter& p, int& code) {
  // The id doesn't tell whether a parameter belongs to the model or to its stochastic part, so
  // both setters are tried and one success is enough. The code handed back is that of the second.
  const int whole = static_cast<int>(p.value);
  const int ofModel = p.isReal != 0 ? NBsetModelDouParameter(model, p.id, p.value)
                                    : NBsetModelIntParameter(model, p.id, whole);
  code = p.isReal != 0 ? NBsetModelStocDouParameter(model, p.id, p.value)
                       : NBsetModelStocIntParameter(model, p.id, whole);
  return ofModel == 0 || code == 0;
}

/// A file of parameters may lie in the working folder. A run tells once that it reads it, or leaves it alone.
void readParameterFile(KSTTYPE& ks) {
  // With an error code given, a failed look at the folder counts as no file instead of throwing.
  std::error_code none;
  if (!std::filesystem::exists(PARAMETER_FILE, none)) return;
  // The flag is set before the file is checked, so a file that is turned away uses up the one
  // announcement too.
  const bool first = std::exchange(ks.solverSettings.fileAnnounced, 1) == 0;
  if (!isTrustedFile(ks, PARAMETER_FILE, first)) return;
  if (first && integerOption(ks, opt::TERSEO) < 2) {
    writeLineTo(ks, ks.io.standardOutputUnit, std::string(" Reading API parameters from: ") + PARAMETER_FILE);
    showOutput();
  }
  NBreadModelParameter(ks.objects->solverModel, PARAMETER_FILE);
}

/// Keeps a hidden model's coefficients secret: its log shows progress only, and an external solver of the
/// user's doesn't get it.
void keepCoefficients(KSTTYPE& ks) {
  constexpr int progress = 1;
  NBmodel* const model = ks.objects->solverModel;
  NBsetModelIntParameter(model, param::ExternalSolver, 0);
  for (const int id :
       {param::StochasticLogLevel, param::MipLogLevel, param::LinearLogLevel, param::NonlinearLogLevel,
        param::DebugLogLevel, param::GlobalLogLevel, param::BlockLogLevel}) {
    // Levels are lowered but not raised: 0 and 1 stay as they are, 4 becomes 1. A level that can't
    // be read is left alone.
    int level = 0;
    if (NBgetModelIntParameter(model, id, &level) == 0 && level > progress)
      NBsetModelIntParameter(model, id, progress);
  }
}

}  // namespace

void dropLibraryParameters(KSTTYPE& ks) {
  // With nothing set, the generated model still fits and need not be released.
  if (ks.solverSettings.count == 0) return;
  ks.solverSettings.count = 0;
  settingsChanged(ks);
}

// Replaces the setting with this id or adds a new one. False means that the id is new and the
// table full; table and model are then untouched. A known id can be changed even in a full table.
bool keepLibraryParameter(KSTTYPE& ks, int id, bool isReal, double value) {
  const std::span known = settings(ks);
  auto place = std::ranges::find(known, id, &SolverSettings::Parameter::id);
  if (place == known.end()) {
    if (ks.solverSettings.count == SolverSettings::LIMIT) return false;
    // The search ended just behind the last entry, which is the first free place. With 3 settings
    // it points at index 3, and the count of 4 takes in what is written there below.
    ++ks.solverSettings.count;
  }
  *place = {id, isReal, value};
  settingsChanged(ks);
  return true;
}

void listLibraryParameters(KSTTYPE& ks, int unit) {
  if (ks.solverSettings.count == 0) return;
  writeLineTo(ks, unit, " Custom Nimba API Parameter Settings:");
  writeBlankLines(ks, unit, 1);
  writeLineTo(ks, unit, "   Index    Type           Value");
  for (const auto& [id, isReal, value] : settings(ks))
    writeLineTo(ks, unit,
                integerField(id, 9) + (isReal != 0 ? "    double" + generalField(value, 18, 6)
                                                   : "    int" + integerField(static_cast<int>(value), 17)));
}

void apiSetCommand(KSTTYPE& ks) {
  const int window = ks.io.standardOutputUnit;
  double id = 0, value = 0;
  bool restored = false, isReal = false;
  const bool named = ask(ks, "API Parameter ID? ", 228, [&] {
    // When no number can be taken, DEFAULT is accepted in its place. The question then counts as
    // answered although id is still 0, so restored has to be tested before id is used.
    if (!takeTypedNumber(ks, id)) return restored = wordAtCursor(ks) == "DEFAULT";
    // The limit is applied before the cast, as a huge number wouldn't fit an int. The message
    // number is set before the test so that a refusal has it ready.
    id = std::min<double>(id, LARGEST_CAPACITY);
    ks.message.number1 = static_cast<int>(id);
    return id >= 1 && isIntegral(id);
  });
  if (restored) {
    dropLibraryParameters(ks);
    writeBlankLines(ks, window, 1);
    writeLineTo(ks, window, " Default Nimba API parameter values restored.");
    return writeBlankLines(ks, window, 1);
  }
  if (!named) {
    if (ks.line.length > 0) return;
    listLibraryParameters(ks, window);
    return writeBlankLines(ks, window, 1);
  }
  if (!ask(ks, "Int or Double?", 229, [&] {
        isReal = wordAtCursor(ks) == "DOUBLE";
        return isReal || wordAtCursor(ks) == "INT";
      }))
    return;
  if (!ask(ks, "Parameter value?", 230, [&] {
        if (!takeOnlyTypedNumber(ks, value)) return false;
        // Clamping comes first because an integer setting is later cast to int: 1e12 becomes
        // LARGEST_CAPACITY, while 2.5 passes through unchanged and is refused as not whole.
        if (!isReal) value = std::clamp<double>(value, -LARGEST_CAPACITY, LARGEST_CAPACITY);
        return isReal || isIntegral(value);
      }))
    return;
  if (!keepLibraryParameter(ks, static_cast<int>(id), isReal, value))
    showMessage(ks, msg::GeneratorOutOfMemory);
  writeBlankLines(ks, window, 1);
  listLibraryParameters(ks, window);
  writeBlankLines(ks, window, 1);
}

void passLibraryParameters(KSTTYPE& ks) {
  NBmodel* const model = ks.objects->solverModel;
  passLogLevel(ks);
  readParameterFile(ks);
  for (const SolverSettings::Parameter& p : settings(ks)) {
    int code = 0;
    // A refused setting is reported and the loop goes on with the others. The value travels both
    // as number3 and as real1, and number2 tells which kind it is.
    if (pass(model, p, code)) continue;
    ks.message.number1 = p.id;
    ks.message.number2 = p.isReal;
    ks.message.number3 = static_cast<int>(p.value);
    ks.message.real1 = p.value;
    showMessage(ks, msg::LibraryParameterRefused);
    solverFailed(ks, code, "NBset*Parameter");
    showMessage(ks, msg::SolverLibraryFailed);
  }
  // Has to come last, since the parameter file or a setting of the user may have raised a log
  // level or chosen an external solver.
  if (ks.model.hidden != 0) keepCoefficients(ks);
}

}  // namespace karst
