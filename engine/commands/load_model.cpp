/*
 * Loads a text into the model in work and carries a text over to the model of the commands. Lines
 * are stored end to end without separators: line i begins at the 1-based place lineStart[i], and
 * lineStart[lineCount + 1] marks the end of the last. cutIntoLines and presentLines return views,
 * so the text they point into must outlive them.
 */
#include <algorithm>
#include <vector>

#include "engine/commands/commands.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/several_models.h"
#include "engine/solver/solver.h"

namespace karst {

namespace {

/// Lines end with CR or CR LF; several CR in a row are one line end. What follows the last one is a line too.
std::vector<std::string_view> cutIntoLines(std::string_view text) {
  std::vector<std::string_view> lines;
  for (;;) {
    const std::size_t end = text.find('\r');
    lines.push_back(text.substr(0, end));
    if (end == std::string_view::npos) return lines;
    // A text that ends in CR finds no other character, and the minimum turns that into its whole
    // size. "A\r\r\nB" gives "A" and "B"; "A\r" gives "A" and an empty line.
    text.remove_prefix(std::min(text.find_first_not_of('\r', end), text.size()));
    if (text.starts_with('\n')) text.remove_prefix(1);
  }
}

/// The lines as one text to compare with; empty lines at the end don't count.
std::string joined(const std::vector<std::string_view>& lines) {
  std::string text;
  for (std::string_view line : lines) text.append(line) += '\r';
  // If there are only empty lines, the search gives npos, and npos + 1 is 0, so the result is
  // empty.
  return text.substr(0, text.find_last_not_of('\r') + 1);
}

std::vector<std::string_view> presentLines(KSTTYPE& ks) {
  std::vector<std::string_view> lines;
  const auto start = view(ks, ks.model.lineStart);
  const char* text = view(ks, ks.model.text).data();
  for (int i = 1; i <= ks.model.lineCount; ++i)
    lines.emplace_back(text + start[i] - 1, static_cast<std::size_t>(start[i + 1] - start[i]));
  return lines;
}

}  // namespace

void loadModelText(KSTTYPE& ks, std::string_view given) {
  std::string text(withoutByteOrderMark(given));
  std::ranges::replace(text, '\t', ' ');
  const std::vector<std::string_view> lines = cutIntoLines(text);
  // The same text again changes nothing, so a hidden model stays hidden. Tabs were replaced
  // before, or they would make the texts differ.
  if (ks.model.lineCount > 0 && joined(lines) == joined(presentLines(ks))) return;

  ks.model.lineCount = ks.model.hidden = 0;
  if (text.empty()) return;
  // The index starts at 1 and has one entry more for the end: 3 lines use entries 1 to 4, hence 5
  // places.
  if (resizeInPool(ks, ks.model.text, text.size()) != POOL_DONE ||
      resizeInPool(ks, ks.model.lineStart, lines.size() + 2) != POOL_DONE) {
    // Both fields go together; lineCount is 0 already, so no line refers to them.
    release(ks, ks.model.text);
    release(ks, ks.model.lineStart);
    return showMessage(ks, msg::GeneratorOutOfMemory);
  }
  const auto start = view(ks, ks.model.lineStart);
  char* const stored = view(ks, ks.model.text).data();
  start[1] = 1;
  for (std::string_view line : lines) {
    // Each line also sets the start of its successor: "AB" and "C" give the starts 1, 3 and 4.
    const int place = start[++ks.model.lineCount];
    std::ranges::copy(line, stored + place - 1);
    start[ks.model.lineCount + 1] = place + static_cast<int>(line.size());
  }
}

void goToModelOfCommands(KSTTYPE& ks, bool withText) {
  const int own = modelOfCommands(ks);
  if (own < 0 || own == modelInWork(ks)) return;
  const bool copies = withText && ks.model.lineCount > 0;
  // All that is to be carried over is copied before the models are switched, since the views of
  // presentLines point into the present one.
  const std::string text = copies ? joined(presentLines(ks)) : std::string();
  const std::string password = ks.objects->hiddenPassword;
  const int rowSyntax = ks.model.rowSyntax, hidden = ks.model.hidden;
  dropModel(ks, own);
  if (useModel(ks, own) != ModelChoice::Done || !copies) return;
  loadModelText(ks, text);
  // These follow loadModelText, which sets hidden back to 0.
  ks.model.rowSyntax = rowSyntax;
  ks.model.hidden = hidden;
  ks.objects->hiddenPassword = password;
}

}  // namespace karst
