#include <array>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/member_range.h"

namespace karst {

std::string MEMBERTEXT(KSTTYPE& ks, int set, int member) {
  if (set < 1 || set > ks.sets.KSNAME.names.count) return {};
  const auto nameOf = [&](int primitive, int place) {
    return NAMGET(ks, ks.sets.KPNAME, at(ks, ks.sets.INXNTR, primitive) + place - 1);
  };
  if (ISPRIMSET(ks, set)) return std::string(nameOf(set, member));

  std::array<int, MAX_DIMENSION> tuple;
  const int dimension = MEMTUPLE(ks, set, member, tuple);
  const int first = at(ks, ks.sets.LXSTUB, set);
  std::string text;
  for (int i = 0; i < dimension; ++i)
    text.append(i > 0 ? "," : "").append(nameOf(at(ks, ks.sets.NDXSTB, first + i), tuple[i]));
  return dimension > 1 ? "(" + text + ")" : text;
}

bool CHKDUPMEMBERS(KSTTYPE& ks) {
  constexpr int memberTwice = 315;
  const SetStore& sets = ks.sets;
  for (int set = 1; set <= sets.KSNAME.names.count; ++set) {
    if (!ISPRIMSET(ks, set) || at(ks, sets.ITSDNS, set) == MADE_FROM_RANGE) continue;
    const int first = at(ks, sets.INXNTR, set), last = first + memberCount(ks, set) - 1;
    for (int member = first; member < last; ++member) {
      const std::string name(NAMGET(ks, sets.KPNAME, member));
      if (NAMFINDR(ks, sets.KPNAME, name, member + 1, last) == 0) continue;
      setObjectText(ks, name);
      ks.message.number2 = set;
      ERRMSH(ks, memberTwice);
      return true;
    }
  }
  return false;
}

}  // namespace karst
