/*
 * Checks which command a typed line stands for when its first word is shortened or runs on.
 */
#include "engine/commands/command_table.h"

#include <gtest/gtest.h>

using namespace karst;

namespace {

TEST(CommandTable, FindsCommandsByAbbreviation) {
  // FREEZ contains the whole keyword FREE but only part of FREEZE, so the shorter command wins. A
  // beginning shared by several commands may be ambiguous, one that fits none gives None.
  const struct {
    const char* text;
    Command command;
  } cases[] = {
      {"GO", Command::GO},
      {"N", Command::NONZ},
      {"MO NEXT", Command::MODEL},
      {"SOLUTION 'TITLE'", Command::SOLU},  // a whole keyword is enough
      {"FREEZ", Command::FREE},
      {"FREEZE", Command::FREEZE},
      {"GEN", Command::GEN},  // although GENL comes first
      {"GENLX", Command::GENL},
      {"VER", Command::VERB},
      {"VERS", Command::VERSION},
      {"V", Command::Ambiguous},
      {"SOLVER", Command::Ambiguous},
      {"DB", Command::Ambiguous},
      {"K", Command::None},
      {"GOX", Command::GO},
      {"XYZ ABC", Command::None},
      {"", Command::None},
  };
  for (const auto& c : cases) EXPECT_EQ(findCommand(c.text), c.command) << c.text;
}

}  // namespace
