#pragma once

#include <string_view>

namespace karst {

struct KSTTYPE;

// During a long solve one line of a terminal shows how far it is. It is wiped before anything else is written
// there, and never reaches a pipe or a file.
void nameActivity(KSTTYPE& ks, std::string_view caption);  ///< what runs from now on: "Solving ..."
void passActivity(KSTTYPE& ks);                            ///< shows it until something else is written
void wipeProgress(KSTTYPE& ks);

}  // namespace karst
