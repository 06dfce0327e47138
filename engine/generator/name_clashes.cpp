/*
 * Warns when members of the primitive sets have names that findSymbol knows too. The message
 * carries the first three such members.
 */
#include "engine/compiler/compiler.h"
#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"

namespace karst {

void warnOfNameClashes(KSTTYPE& ks) {
  int* const shown[] = {&ks.message.number1, &ks.message.number2, &ks.message.number3};
  std::size_t found = 0;
  for (int member = 1; member <= ks.sets.primitiveMembers.names.count && found < std::size(shown); ++member) {
    int object;
    const std::string name(nameAt(ks, ks.sets.primitiveMembers, member));
    if (findSymbol(ks, name, object) != Symbol::None) *shown[found++] = member;
  }
  if (found == 0) return;
  // Places left over are cleared, so one clash at member 7 gives 7, 0, 0.
  for (; found < std::size(shown); ++found) *shown[found] = 0;
  showMessage(ks, msg::NamesInModelAndData);
}

}  // namespace karst
