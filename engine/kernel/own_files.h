#pragma once

#include <string>

namespace karst {

struct KSTTYPE;

/// Whether nobody but this user or root can have written a file that is obeyed without being asked for; else
/// a line says that it is left alone, unless `tell` is false. A file that doesn't exist can be obeyed.
bool mayObey(KSTTYPE& ks, const std::string& path, bool tell = true);

}  // namespace karst
