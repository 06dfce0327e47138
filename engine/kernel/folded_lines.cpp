/*
 * Cuts a text into lines from the front until the rest fits, with the indent of each later line
 * counted towards the width.
 */
#include "engine/kernel/folded_lines.h"

#include <algorithm>

#include "engine/kernel/number_text.h"

namespace karst {

std::vector<std::string> foldedLines(std::string_view text, std::size_t width, std::size_t margin) {
  std::vector<std::string> lines;
  std::string before;
  while (before.size() + text.size() > width) {
    std::size_t room = width - before.size();
    const std::size_t blank = text.rfind(' ', room);
    if (blank != std::string_view::npos && blank > room / 2) room = blank + 1;
    while (room > width / 2 && !beginsLetter(text[room])) --room;
    lines.push_back(before + std::string(text.substr(0, room)));
    text.remove_prefix(room);
    // The cap at half the width leaves space for text: width 80 and margin 50 give 40 blanks, not
    // 50.
    before.assign(std::min(margin, width / 2), ' ');
  }
  lines.push_back(before + std::string(text));
  return lines;
}

}  // namespace karst
