/*
 * Writes the model text out, either as a listing or enciphered as a whole. A listing can have line
 * numbers, a frame, folded lines and a scrambling of each line by password; the enciphered form
 * joins all lines first and writes the result in pieces of equal width.
 */
#include <algorithm>

#include "engine/compiler/compiler.h"
#include "engine/compiler/hidden_text.h"
#include "engine/kernel/folded_lines.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

namespace karst {

void listModelText(KSTTYPE& ks, int first, int last, const TextListing& how) {
  // The range is cut to the lines there are. If none remain, not even the frame is written.
  first = std::max(first, 1);
  last = std::min(last, ks.model.lineCount);
  if (first > last) return;

  // The row syntax has neither numbers nor a frame.
  const bool header = how.header && ks.model.rowSyntax != 1;
  const bool numbers = how.numbers && ks.model.rowSyntax != 1;
  const std::size_t digits = std::to_string(last).size();
  const std::size_t numberWidth = numbers ? how.indent + digits + 1 : 0;
  LineScrambler scrambler;
  const auto write = [&](std::string& text) {
    if (how.password) scrambler.scramble(text, *how.password);
    // A password overrides the choice for long lines: scrambled text is never folded.
    if (how.password || how.longLines == LongLines::Whole)
      writeWholeLine(ks, text);
    else if (how.longLines == LongLines::Folded)
      for (const std::string& line : foldedLines(text, integerOption(ks, opt::LINLEN), numberWidth))
        writeLine(ks, line);
    else
      writeLine(ks, text);
  };

  if (header) writeLine(ks, how.password ? " HMODEL:" : " MODEL:");
  std::string text;
  for (int line = first; line <= last; ++line) {
    text.clear();
    if (numbers) {
      const std::string number = std::to_string(line);
      text.append(how.indent + digits - number.size(), ' ').append(number) += ']';
    }
    text += modelLineText(ks, line);
    write(text);
  }
  // Fills a short scrambled listing up to LINES lines. The blank is assigned anew each time
  // because write scrambles the text in place.
  if (how.password)
    for (int written = last - first + 1; written < LineScrambler::LINES; ++written) write(text = " ");
  if (header) writeLine(ks, " END");
}

bool writeHiddenText(KSTTYPE& ks, std::string_view password) {
  constexpr int shortestText = 64;
  constexpr std::size_t digitsInLine = 80;
  // The end mark counts from 1, so it is 64 for a text of 63 characters, the longest that is
  // refused.
  if (at(ks, ks.model.lineStart, ks.model.lineCount + 1) <= shortestText) {
    showMessage(ks, msg::TextTooShortToHide);
    return false;
  }
  std::string text;
  // The starts of the lines aren't written, so a '\r' after each line, the last included, marks
  // where it ends.
  for (int line = 1; line <= ks.model.lineCount; ++line) text.append(modelLineText(ks, line)) += '\r';

  // Holds for the writing below only; the user's width returns at the end of the function.
  const Restore<int> width(integerOption(ks, opt::LINLEN), digitsInLine);
  const std::string digits = encipherText(text, password);
  writeLine(ks, "HMODEL2:");
  for (std::size_t i = 0; i < digits.size(); i += digitsInLine)
    writeLine(ks, std::string_view(digits).substr(i, digitsInLine));
  writeLine(ks, "END");
  return true;
}

}  // namespace karst
