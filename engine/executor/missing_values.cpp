#include "engine/executor/interpreter.h"
#include "engine/kernel/engine_objects.h"
#include "engine/kernel/host.h"
#include "engine/kernel/warnings.h"

// Variables whose values are read although they have none yet: the user is asked for those that the model
// leaves open with a question mark, and the others give rise to a warning.

namespace karst {
namespace {

/// Whether a variable holds its starting point because nothing has given it a value.
bool isUntouched(KSTTYPE& ks, int slot) {
  const Variables& v = ks.vars;
  const double ordinary = option(opt::STARTP).realDefault;
  const double start = realOption(ks, opt::STARTP);
  return at(ks, v.variableStatus, slot) < VARIABLE_FIXED && at(ks, v.variableValue, slot) == start &&
         (v.hasStartValue.handle == 0 || at(ks, v.hasStartValue, slot) == 0) &&
         (start == ordinary || ks.solver.solvedInModel == 0);  // a solution may well be 0 or 1
}

}  // namespace

void Interpreter::needOpen(Entry& e) {
  if (mode_ == Mode::Rows) return;  // they are looked for when all questions have been answered
  const int slot = e.reference;
  if (status_[slot] == VARIABLE_ASKED && e.value == ks_.run.infinity) {
    if (!ASKVARVALUE(ks_, slot)) end(Interrupted);
    refresh();
    e.value = values_[e.reference];
    return;
  }
  if (mode_ != Mode::Statements || !isUntouched(ks_, slot)) return;
  const std::string name = nameOfVariable(ks_, slot);
  if (!ks_.objects->warnedOf.insert(name.substr(0, name.find('('))).second) return;
  setObjectText(ks_, name);
  ks_.message.real1 = e.value;
  const Restore line(ks_.message.executingLine, modelLine);
  showWarning(ks_, Warning::ValueMissing);
}

/// The same for an attribute that is used as a whole.
void Interpreter::needElements(int attribute) {
  const int set = at(ks_, ks_.sets.attributeOwner, attribute);
  const int place = attribute - at(ks_, ks_.sets.firstAttribute, set) + 1;
  build(set);
  for (int member = 1; member <= memberCount(ks_, set); ++member) {
    const int slot = elementSlot(ks_, set, place, member);
    Entry e{values_[slot], slot, Kind::Variable, true};
    need(e);
  }
}

}  // namespace karst
