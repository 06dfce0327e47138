#pragma once

#include <string>

namespace karst {

struct KSTTYPE;

/// Whether a file that is executed or read unasked can be trusted: only this user or root can have written
/// it. If not, a line says that it is ignored, unless `tell` is false. True for a file that doesn't exist.
bool isTrustedFile(KSTTYPE& ks, const std::string& path, bool tell = true);

}  // namespace karst
