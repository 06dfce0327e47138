#pragma once

namespace karst {

struct KSTTYPE;

void writeErrorCode(KSTTYPE& ks, int unit, int number);  ///< the line above a message that tells its number

}  // namespace karst
