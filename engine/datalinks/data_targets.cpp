#include "engine/compiler/compiler.h"
#include "engine/datalinks/datalinks.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"

// What all sources of data do with the sets of a model.

namespace karst {

void defineSet(KSTTYPE& ks, int set, std::span<const Name> names) {
  const int status = defineSetMembers(ks, set, names);
  switch (status) {
    case SET_DEFINED:
      return;
    case SET_NO_MEMORY:
      throw RunEnd{RunStatus::GeneratorOutOfMemory};
    case SET_ALREADY_DEFINED:
      throw RunEnd{RunStatus::SetRedefined};
    case SET_INCOMPLETE_TUPLE:
      throw RunEnd{RunStatus::IncompleteTuple};
    case SET_UNKNOWN_MEMBER:
      throw RunEnd{RunStatus::MemberNotInParent};
    case SET_MEMBER_TWICE:
      throw RunEnd{RunStatus::DuplicateMember};
    default:
      throw RunEnd{RunStatus::SetNotBuilt, {{0, ks.message.number1}, {}, {}, {}}};
  }
}

int buildSetFor(KSTTYPE& ks, int attribute, int count) {
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  const bool numbered =
      isPrimitive(ks, set) && memberCount(ks, set) == 0 && at(ks, ks.sets.membersFinal, set) == 0;
  const int failed = numbered && count > 0 ? defineNumberedSet(ks, set, count) : buildSet(ks, set);
  if (failed != 0) throw RunEnd{RunStatus::SetNotBuilt, {{0, set}, {}, {}, {}}};
  return memberCount(ks, set);
}

}  // namespace karst
