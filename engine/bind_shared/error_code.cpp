/*
 * Writes an error's number in brackets to the given unit, with a blank line above and below.
 */
#include "engine/bind_shared/error_code.h"

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"

namespace karst {

void writeErrorCode(KSTTYPE& ks, int unit, int number) {
  writeBlankLines(ks, unit, 1);
  writeLineTo(ks, unit, " [Error Code:" + integerField(number, 5) + "]");
  writeBlankLines(ks, unit, 1);
}

}  // namespace karst
