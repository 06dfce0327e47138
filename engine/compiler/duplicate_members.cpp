/*
 * Walks the sets in number order and reports the first primitive set with a repeated member,
 * passing over sets marked MADE_FROM_RANGE; true means that a message was shown and later sets
 * stay unchecked.
 */
#include <array>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/member_range.h"
#include "engine/kernel/set_store.h"

namespace karst {

bool reportDuplicateMember(KSTTYPE& ks) {
  const SetStore& sets = ks.sets;
  for (int set = 1; set <= sets.setNames.names.count; ++set) {
    if (!isPrimitive(ks, set) || at(ks, sets.denseMark, set) == MADE_FROM_RANGE) continue;
    const int member = repeatedMember(ks, set);
    if (member == 0) continue;
    setObjectText(ks, nameOfMember(ks, set, member));
    ks.message.number2 = set;
    showMessage(ks, msg::DuplicateMember);
    return true;
  }
  return false;
}

}  // namespace karst
