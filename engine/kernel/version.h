/*
 * Holds the system name and build date as fixed texts.
 */
#pragma once

namespace karst {

inline constexpr char SYSTEM_NAME[] = "  KARST/WIN32";
inline constexpr char BUILD_DATE[] = "8 Nov 2019 ";

}  // namespace karst
