#pragma once

#include <string>

namespace karst {

inline constexpr char SYSTEM_NAME[] = "  KARST/WIN32";
inline constexpr char BUILD_DATE[] = "8 Nov 2019 ";

struct SolverLibraryVersion {
  std::string version, build;
};
SolverLibraryVersion solverLibraryVersion();  ///< one line each

}  // namespace karst
