/*
 * Holds the section words of the LP format and the test for characters a name may have, which the
 * LP writer uses to keep its names readable. The LP reader has a table and a test of its own with
 * the same content, so a change on one side has to be made on the other: a word known only to the
 * reader could be written as a column name and come back as a section.
 */
#pragma once

#include <string_view>

// Words and characters of the LP text format.
namespace karst::nimba {

enum class LpSection {
  minimise,
  maximise,
  constraints,
  bounds,
  generals,
  binaries,
  semiContinuous,
  sets,
  end
};

// The name has to be in upper case, because sameWord raises only its first argument.
struct LpKeyword {
  const char* name;
  LpSection section;
};

// Section names count at the start of a line only, and not as a label.
inline constexpr LpKeyword LP_KEYWORDS[] = {
    {"MINIMIZE", LpSection::minimise},
    {"MINIMISE", LpSection::minimise},
    {"MINIMUM", LpSection::minimise},
    {"MIN", LpSection::minimise},
    {"MAXIMIZE", LpSection::maximise},
    {"MAXIMISE", LpSection::maximise},
    {"MAXIMUM", LpSection::maximise},
    {"MAX", LpSection::maximise},
    {"SUBJECT TO", LpSection::constraints},
    {"SUCH THAT", LpSection::constraints},
    {"ST", LpSection::constraints},
    {"S.T.", LpSection::constraints},
    {"ST.", LpSection::constraints},
    {"BOUNDS", LpSection::bounds},
    {"BOUND", LpSection::bounds},
    {"GENERALS", LpSection::generals},
    {"GENERAL", LpSection::generals},
    {"GEN", LpSection::generals},
    {"INTEGERS", LpSection::generals},
    {"INTEGER", LpSection::generals},
    {"INT", LpSection::generals},
    {"BINARIES", LpSection::binaries},
    {"BINARY", LpSection::binaries},
    {"BIN", LpSection::binaries},
    {"SEMI-CONTINUOUS", LpSection::semiContinuous},
    {"SEMIS", LpSection::semiContinuous},
    {"SEMI", LpSection::semiContinuous},
    {"SOS", LpSection::sets},
    {"END", LpSection::end},
};

inline bool isLpNameCharacter(char c) {
  return static_cast<unsigned char>(c) > ' ' &&
         std::string_view("+-*/^<>=[]:\\").find(c) == std::string_view::npos;
}

}  // namespace karst::nimba
