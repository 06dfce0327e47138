#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"

namespace karst {

void SETVARVALUE(KSTTYPE& ks, int slot, double value) {
  if (slot < 1) return;
  at(ks, ks.vars.VARVAL, slot) = value;
  at(ks, ks.vars.VARSTAT, slot) = VARIABLE_GIVEN;
  at(ks, ks.vars.VARSRC, slot) = 0;
  if (ks.stochastic.stageCount < 0) return;
  at(ks, ks.vars.VARSTAGE, slot) = LARGEST_CAPACITY;
  at(ks, ks.vars.VARSTGSRC, slot) = 0;
}

int SETATTRVALUES(KSTTYPE& ks, int attribute, std::span<const double> values) {
  const int set = at(ks, ks.sets.IDOWNR, attribute);
  const int place = attribute - at(ks, ks.sets.LASTUB, set) + 1;
  const int count = static_cast<int>(std::min<std::size_t>(values.size(), memberCount(ks, set)));
  for (int member = 1; member <= count; ++member)
    SETVARVALUE(ks, elementSlot(ks, set, place, member), values[member - 1]);
  return count;
}

std::vector<double> attributeValues(KSTTYPE& ks, int attribute) {
  const int set = at(ks, ks.sets.IDOWNR, attribute);
  const int place = attribute - at(ks, ks.sets.LASTUB, set) + 1;
  std::vector<double> values(memberCount(ks, set));
  for (int member = 1; member <= std::ssize(values); ++member)
    values[member - 1] = at(ks, ks.vars.VARVAL, elementSlot(ks, set, place, member));
  return values;
}

int INDEXSETSIZE(KSTTYPE& ks, int set, int place) {
  if (set < 1 || set > ks.sets.KSNAME.names.count || place < 1 || place > SETDIM(ks, set)) return -1;
  if (!ISPRIMSET(ks, set)) set = at(ks, ks.sets.NDXSTB, at(ks, ks.sets.LXSTUB, set) + place - 1);
  return memberCount(ks, set);
}

}  // namespace karst
