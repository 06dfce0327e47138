/*
 * Asks for the values or starting values that the model left open, one slot after another, and
 * stops at the first ASKVARVALUE that returns false.
 */
#include "engine/generator/generator.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"

namespace karst {

bool askOpenValues(KSTTYPE& ks, PromptedValues kind) {
  const bool starts = kind == PromptedValues::Starts;
  SlotList& slots = starts ? ks.vars.promptStarts : ks.vars.promptValues;
  bool answered = true;
  for (int i = 1; i <= slots.count && answered; ++i) {
    const int slot = at(ks, slots, i);
    if (slot == 0) continue;  // its member is gone
    // A variable that is fixed by now has no use for a starting value.
    if (starts && at(ks, ks.vars.variableStatus, slot) >= VARIABLE_FIXED) continue;
    answered = ASKVARVALUE(ks, slot);
  }
  // The list goes even after an unanswered prompt, so a second call finds nothing to ask.
  release(ks, slots);
  return answered;
}

}  // namespace karst
