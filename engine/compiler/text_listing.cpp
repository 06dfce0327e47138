#include <algorithm>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

namespace karst {

bool LOOK2(KSTTYPE& ks, int first, int last, const TextListing& how) {
  constexpr int lineTooLong = 113;
  const ModelText& model = ks.model;
  first = std::max(first, 1);
  last = std::min(last, model.lineCount);
  if (first > last) return true;

  // The row syntax has neither numbers nor a frame.
  const bool header = how.header && model.rowSyntax != 1;
  const bool numbers = how.numbers && model.rowSyntax != 1;
  const std::size_t width = integerOption(ks, opt::LINLEN);
  const std::size_t digits = std::to_string(last).size();
  if (header) writeLine(ks, " MODEL:");
  std::string text;
  for (int line = first; line <= last; ++line) {
    text.clear();
    if (numbers) {
      const std::string number = std::to_string(line);
      text.append(how.indent + digits - number.size(), ' ').append(number) += ']';
    }
    const View<int> start = view(ks, model.lineStart);
    text.append(view(ks, model.text).data() + start[line] - 1, start[line + 1] - start[line]);
    if (how.cut) {
      text.resize(std::min(text.size(), width));
    } else if (text.size() >= width) {
      ks.message.number1 = line;
      ERRMSH(ks, lineTooLong);
      return false;
    }
    writeLine(ks, text);
  }
  if (header) writeLine(ks, " END");
  return true;
}

}  // namespace karst
