/*
 * Decides whether the model must be compiled and generated again or whether the earlier result
 * still serves, and then does that work. needsCompiling and needsGenerating put the same test to
 * two different text copies. prepareModel runs the stages in order and stores the option values on
 * which the result rests, so that the next call can compare them.
 */
#include <algorithm>
#include <iterator>

#include "engine/compiler/compiler.h"
#include "engine/generator/generator.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/solver.h"
#include "engine/stochastic/stochastic.h"
#include "fast_paths/fast_paths.h"

namespace karst {
namespace {

// The value of an option on which the prepared model depends; 0 for the others.
double shapingValue(KSTTYPE& ks, const Option& o) {
  if (o.effect != OptionEffect::Model) return 0;
  const auto number = static_cast<opt::Opt>(o.number);
  return o.kind == OptionKind::Integer ? integerOption(ks, number) : realOption(ks, number);
}

// Compares exactly, entry by entry in table order, with what noteOptions stored. An option without
// effect on the model is stored as 0 and read as 0, so changing it forces no new work.
bool optionsChanged(KSTTYPE& ks) {
  return !std::ranges::equal(OPTION_TABLE, ks.model.optionsThen,
                             [&](const Option& o, double then) { return shapingValue(ks, o) == then; });
}

void noteOptions(KSTTYPE& ks) {
  std::ranges::transform(OPTION_TABLE, ks.model.optionsThen,
                         [&](const Option& o) { return shapingValue(ks, o); });
}

// One reason is enough. With MREGEN and LOWMEM at 0 and no option changed, the copy must still
// have a handle and match the present text; outside data counts only when MREGEN is 1.
bool needsAnew(KSTTYPE& ks, const TextCopy& copy) {
  const int when =
      integerOption(ks, opt::MREGEN);  // 0 = after changes, 1 = also with outside data, 2 = always
  return !enabled(FastPath::UnchangedModel) || when > 1 || copy.text.handle == 0 || optionsChanged(ks) ||
         integerOption(ks, opt::LOWMEM) > 0 || !isPresentText(ks, copy) ||
         (when == 1 && ks.compiler.externalInputs > 0);
}

void traceStages(KSTTYPE& ks) {
  if (ks.io.traceLevel < 1) return;
  writeBlank(ks);
  writeLine(ks, "    STAGE DETERMINATION AFTER COMPILATION:");
  removeFreeSlots(ks);
  dumpStages(ks);
}

}  // namespace

bool needsCompiling(KSTTYPE& ks) {
  return needsAnew(ks, ks.model.compiled);
}

bool needsGenerating(KSTTYPE& ks) {
  return needsAnew(ks, ks.model.generated);
}

bool prepareModel(KSTTYPE& ks, bool compiled, bool& skipped, int mode) {
  ModelText& model = ks.model;
  skipped = false;
  if (!haveModel(ks, true)) return true;
  if (!needsGenerating(ks)) {
    trace(ks, 2, "MODELS COMPARE ... SKIPPING MODEL GENERATION...");
    skipped = true;
    return true;
  }
  trace(ks, 2, "BEGIN MODEL GENERATION...");
  release(ks, model.generated);
  // This must come before noteOptions, which overwrites the values that optionsChanged compares
  // with.
  if (optionsChanged(ks)) release(ks, model.compiled);
  noteOptions(ks);
  if (!compiled && !compileModel(ks, mode)) return false;
  if (ks.solver.solvedInModel == 0) {
    if (!generateModel(ks, {})) return false;
    traceStages(ks);
    return true;
  }
  // The model has solved itself while it was compiled, and shall do so each time.
  release(ks, model.compiled);
  release(ks, model.generated);
  if (placeNewVariables(ks)) return true;
  showMessage(ks, msg::GeneratorOutOfMemory);
  return false;
}

}  // namespace karst
