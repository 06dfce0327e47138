#include <algorithm>

#include "engine/kernel/kernel.h"

namespace karst {

int GROWSETTABLE(KSTTYPE& ks) {
  SetStore& s = ks.sets;
  GrowingBlock<Name>& names = s.KSNAME.names;
  const int old = names.capacity, capacity = old + 32;
  int status = resize(ks, names.block, capacity);
  for (Block<int>* array : {&s.LXSTUB, &s.LASTUB, &s.LPSTUB, &s.LCSTUB, &s.IHSMNMEMS, &s.INXNTR, &s.INANTR,
                            &s.ITSDNS, &s.IHSMDONE, &s.IHSMLIST, &s.IHSMCAP, &s.IHSMHASH, &s.IHSMHSIZ,
                            &s.IHSMADD, &s.IHSMAVAR, &s.IHSMAVCP}) {
    if (status == POOL_DONE) status = resize(ks, *array, capacity);
    if (status != POOL_DONE) return status;
    std::fill_n(view(ks, *array).data() + old, capacity - old, 0);
  }
  names.capacity = capacity;
  return POOL_DONE;
}

}  // namespace karst
