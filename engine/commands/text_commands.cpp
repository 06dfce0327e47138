/*
 * Commands that enter, extend, list, save and hide the text of the model. The entering ones differ
 * in where they set the cursor and in the settings they hand to readModelText, along with the
 * password kept in ks.objects. saveModel writes by way of writeModel into an AtomicFile, and
 * hideModel switches the hidden state, which decides how writeModel writes.
 */
#include <algorithm>
#include <cerrno>

#include "engine/commands/command_handlers.h"
#include "engine/compiler/compiler.h"
#include "engine/compiler/hidden_text.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/solver.h"
#include "links/files/atomic_file.h"

namespace karst {

namespace {

/// Asks for a password; false after message 61, when none came.
bool askPassword(KSTTYPE& ks, std::string_view prompt, std::string& password) {
  // Set while the prompt runs and put back on each way out.
  const Restore secret(ks.io.secretInput, 1);
  promptForItem(ks, prompt);
  const CommandLine& line = ks.line;
  // Besides an empty line, a cursor behind the last character also means that no password was
  // typed.
  if (line.length < line.cursor || line.length < 1) {
    showMessage(ks, msg::CommandDisregarded);
    return false;
  }
  password.assign(line.asTyped + line.cursor - 1, line.asTyped + line.length);
  return true;
}

void confirm(KSTTYPE& ks, std::string_view text) {
  const int window = ks.io.standardOutputUnit;
  writeBlankLines(ks, window, 1);
  writeLineTo(ks, window, text);
  writeBlankLines(ks, window, 1);
}

/// A text that came from elsewhere may stand between MODEL: and END already.
bool hasFrame(KSTTYPE& ks) {
  constexpr std::string_view header = "MODEL:";
  // Lines are stored without separators, so the place behind the last one, less 1, is the number
  // of characters.
  const std::string_view text(view(ks, ks.model.text).data(),
                              at(ks, ks.model.lineStart, ks.model.lineCount + 1) - 1);
  // A text of blanks alone gives npos, which substr would reject; the minimum makes it an empty
  // rest.
  const std::size_t start = std::min(text.find_first_not_of(' '), text.size());
  // Small letters count too: "  model:" is a frame. A text shorter than the header never matches.
  return std::ranges::equal(text.substr(start, header.size()), header, {}, upperCase);
}

/// Writes the whole text into a file, which messages call `name`, enciphered if it is hidden; false when it
/// isn't there whole.
bool writeModel(KSTTYPE& ks, const std::string& path, std::string_view name, std::string_view password) {
  const int unit = openUnit(ks, path, "w");
  if (unit == 0) {
    setSourceText(ks, name);
    showMessage(ks, msg::CannotOpenFile);
    return false;
  }
  // Sends what is written below into the file and puts the former output unit back at the end.
  const Restore output(ks.io.outputUnit, unit);
  bool written = true;
  if (ks.model.hidden != 0)
    written = writeHiddenText(ks, password);
  else
    listModelText(ks, 1, ks.model.lineCount,
                  {.numbers = false, .header = !hasFrame(ks), .longLines = LongLines::Whole});
  // closeUnit stands first so that the unit is closed even when writing has failed.
  return closeUnit(ks, unit) && written;
}

}  // namespace

void enterModel(KSTTYPE& ks) {
  skipItem(ks);
  readModelText(ks, {}, ks.objects->hiddenPassword);
}

void enterRowSyntaxModel(KSTTYPE& ks) {
  // Back to the first character, so that the whole line, command word included, is left for
  // readModelText.
  ks.line.cursor = 1;
  readModelText(ks, {.syntax = 1}, ks.objects->hiddenPassword);
}

void extendModel(KSTTYPE& ks) {
  readModelText(ks, {.extend = true, .syntax = ks.model.rowSyntax}, ks.objects->hiddenPassword);
}

void enterHiddenModel(KSTTYPE& ks) {
  constexpr std::string_view olderForm = "HMODEL:";
  CommandLine& line = ks.line;
  const std::string_view typed(line.text + line.cursor - 1, line.text + line.length);
  // The older form is chosen by any beginning of "HMODEL:", such as "HMOD", and also by the full
  // word with more behind it, as only the first 7 characters are compared.
  const TextForm form =
      olderForm.starts_with(typed.substr(0, olderForm.size())) ? TextForm::Scrambled : TextForm::Enciphered;
  // Puts the cursor behind the line, so that nothing of the command itself is read as text.
  line.cursor = line.length + 1;
  readModelText(ks, {.form = form}, ks.objects->hiddenPassword);
}

void extendHiddenModel(KSTTYPE& ks) {
  readModelText(ks, {.extend = true, .syntax = ks.model.rowSyntax, .form = TextForm::Enciphered},
                ks.objects->hiddenPassword);
}

void addRowSyntaxLine(KSTTYPE& ks) {
  if (!haveModel(ks, true)) return;
  // A single line can be added only to an unhidden model in row syntax.
  if (ks.model.rowSyntax != 1 || ks.model.hidden != 0) return showMessage(ks, msg::CommandDisregarded);
  readModelText(ks, {.extend = true, .syntax = 1, .oneLine = true}, ks.objects->hiddenPassword);
}

void listModel(KSTTYPE& ks) {
  if (!haveModel(ks, true)) return;
  const LineRange lines = takeLineRange(ks);
  ks.line.lineCounter = 0;
  // No usable range: nothing is listed.
  if (lines.first <= 0) return;
  writeBlank(ks);
  listModelText(ks, lines.first, lines.last, {});
  writeBlank(ks);
}

void saveModel(KSTTYPE& ks) {
  if (!haveModel(ks, true)) return;
  const std::string name = promptFileName(ks);
  if (name.empty()) return;

  AtomicFile file(name);
  // commit is reached only when the file was written whole; if writeModel fails, the file under
  // the user's name is not replaced.
  if (!writeModel(ks, file.path(), name, ks.objects->hiddenPassword) || file.commit()) return;
  // errno is looked at first, before another call can change it.
  const int message = isLackOfRoom(errno) ? msg::NoRoomForFile : msg::CannotOpenFile;
  setSourceText(ks, name);
  showMessage(ks, message);
  tellOfLoss(ks);
}

void hideModel(KSTTYPE& ks) {
  if (!haveModel(ks, true)) return;
  std::string password;
  for (;;) {
    if (!askPassword(ks, "Password? ", password)) return;
    if (password.size() <= LONGEST_PASSWORD) break;
    ks.message.number1 = LONGEST_PASSWORD;
    showMessage(ks, msg::PasswordTooLong);
    if (!canAskAgain(ks)) return;
    // Empties the line so that the next round asks afresh and doesn't take the same password
    // again.
    ks.line.length = 0;
  }
  // On a hidden model the command works the other way: the right password shows the text again, a
  // wrong one changes nothing.
  if (ks.model.hidden != 0) {
    if (password != ks.objects->hiddenPassword) return showMessage(ks, msg::WrongPassword);
    ks.model.hidden = 0;
    return confirm(ks, "  Model is no longer hidden.");
  }
  std::string again;
  // The second password must be typed anew, not taken from what is left of the first answer.
  ks.line.length = 0;
  if (!askPassword(ks, "Please reenter password to verify:", again)) return;
  if (again != password) return showMessage(ks, msg::PasswordsDiffer);
  // Stored before hideText, which gets only ks. Up to here a differing or missing answer leaves
  // the model as it was.
  ks.objects->hiddenPassword = password;
  hideText(ks);
  confirm(ks, "  Model is now hidden.");
}

}  // namespace karst
