/*
 * Turns texts into names that the language accepts: trimmed, in upper case, cut to the size of
 * Name and with an underscore for each character not allowed.
 */
#include "engine/kernel/kernel.h"
#include "engine/kernel/model_tables.h"

namespace karst {

bool makeValidName(std::string& name, bool prefixDigit) {
  name.erase(0, name.find_first_not_of(' '));
  name.erase(name.find_last_not_of(' ') + 1);
  // Taken after trimming, so that blanks at the ends don't count as a change.
  const std::string before = name;
  const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
  if (prefixDigit && !name.empty() && isDigit(name[0])) name.insert(0, 1, '_');
  // Cutting comes after the prefix, which may push out the last character.
  name.resize(std::min(name.size(), sizeof(Name)));
  for (char& c : name) {
    c = upperCase(c);
    if (!isNameCharacter(c)) c = '_';
  }
  return name != before;
}

int makeValidNames(std::span<Name> names, bool prefixDigit, bool& blank) {
  blank = false;
  int changed = 0;
  for (Name& entry : names) {
    std::string name(trimmed(entry));
    blank = blank || name.empty();
    changed += makeValidName(name, prefixDigit);
    entry = storedName(name);
  }
  return changed;
}

}  // namespace karst
