/*
 * Redirects where command lines come from, by pushing a file or a host's script onto the stack of
 * inputs and taking the script off again.
 */
#include "engine/commands/commands.h"
#include "engine/kernel/kernel.h"

namespace karst {

namespace {

constexpr int HOST_SCRIPT = -32000;  // the input unit of a script, as hosts see it

void forgetLine(KSTTYPE& ks) {
  // Length 0 with the cursor at 1 marks the line as used up, so its rest isn't read as input from
  // the new source.
  ks.line.length = 0;
  ks.line.cursor = 1;
}

}  // namespace

void runCommandFile(KSTTYPE& ks, const std::string& name) {
  if (ks.io.takeDepth == MAX_NESTED_FILES) return showMessage(ks, msg::TakeTooDeep);
  forgetLine(ks);
  setSourceText(ks, name);
  if (const int unit = openUnit(ks, name, "r")) {
    pushCommandFile(ks, unit);
    return;
  }
  showMessage(ks, msg::CannotOpenFile);
}

bool startScript(KSTTYPE& ks) {
  if (pushCommandFile(ks, HOST_SCRIPT)) return true;
  showMessage(ks, msg::TakeTooDeep);
  return false;
}

void endScript(KSTTYPE& ks) {
  // Pops only when the script itself is the present input, never a file opened on top of it.
  if (ks.io.inputUnit != HOST_SCRIPT) return;
  popCommandFile(ks);
  forgetLine(ks);
}

}  // namespace karst
