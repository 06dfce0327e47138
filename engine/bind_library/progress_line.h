#pragma once

namespace karst {

struct KSTTYPE;

// During a long solve one line of a terminal shows how far it is. It is wiped before anything else is written
// there, and never reaches a pipe or a file.
void showProgress(KSTTYPE& ks);
void wipeProgress();

}  // namespace karst
