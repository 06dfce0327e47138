#include <algorithm>
#include <iterator>
#include <new>
#include <utility>

#include "engine/compiler/compiler.h"
#include "engine/compiler/hidden_text.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"

// The store of the model text: all lines back to back in one block, the place of each line in another.

namespace karst {
namespace {

constexpr std::int64_t LONGEST_TEXT = 1073741820, MOST_LINES = 2147483639;

/// Room for `extra` elements behind the first `used` ones.
template <class T>
bool makeRoom(KSTTYPE& ks, Block<T>& block, int used, std::int64_t extra) {
  GrowingBlock<T> list{block, used, static_cast<int>(view(ks, block).size())};
  const bool done = reserve(ks, list, extra, 512, resizeInPool<T>);
  block = list.block;
  return done;
}

/// Appends a line; false after a message.
bool addLine(KSTTYPE& ks, std::string_view line) {
  ModelText& model = ks.model;
  const int lines = model.lineCount;
  const int end = lines > 0 ? at(ks, model.lineStart, lines + 1) : 1;
  const auto failed = [&](msg::Message message) {
    showMessage(ks, message);
    return false;
  };
  if (lines >= MOST_LINES) return failed(msg::TooManyLines);
  if (end + std::int64_t(line.size()) >= LONGEST_TEXT) return failed(msg::TooManyCharacters);
  if (!makeRoom(ks, model.text, end - 1, line.size()) || !makeRoom(ks, model.lineStart, lines + 1, 1))
    return failed(msg::GeneratorOutOfMemory);
  std::ranges::copy(line, view(ks, model.text).data() + end - 1);
  const View<int> start = view(ks, model.lineStart);
  start[lines + 1] = end;
  start[lines + 2] = end + static_cast<int>(line.size());
  ++model.lineCount;
  return true;
}

/// Gives back what the blocks don't need.
bool trimText(KSTTYPE& ks) {
  ModelText& model = ks.model;
  if (model.lineCount == 0) {
    release(ks, model.text);
    release(ks, model.lineStart);
    return true;
  }
  return resizeInPool(ks, model.text, at(ks, model.lineStart, model.lineCount + 1)) == POOL_DONE &&
         resizeInPool(ks, model.lineStart, model.lineCount + 2) == POOL_DONE;
}

/// The word END as typed, blanks left out, if nothing else stands in the line.
std::string endWord(std::string_view line) {
  constexpr std::string_view end = "END";
  std::string word;
  for (const char character : line) {
    if (character == ' ') continue;
    if (word.size() == end.size() || upperCase(character) != end[word.size()]) return {};
    word += character;
  }
  return word.size() == end.size() ? word : std::string();
}

/// A line without the number that listings put in front of it.
std::string_view withoutNumber(std::string_view line) {
  const std::size_t behind = line.find_first_not_of(" 0123456789");
  return behind != std::string_view::npos && line[behind] == ']' ? line.substr(behind + 1) : line;
}

/// Appends what an enciphered text holds; false after a message. A text that is hidden already must have the
/// same password.
bool addHiddenLines(KSTTYPE& ks, std::string_view digits, std::string& password) {
  const std::optional<HiddenText> hidden = decipherText(digits);
  const bool mayRead = hidden && (ks.model.lineCount == 0 || password == hidden->password);
  if (!mayRead) {
    showMessage(ks, hidden ? msg::OtherPassword : msg::BadHiddenText);
    return false;
  }
  password = hidden->password;
  hideText(ks);
  std::string_view rest = hidden->text;
  for (std::size_t end; (end = rest.find('\r')) != std::string_view::npos; rest.remove_prefix(end + 1))
    if (!addLine(ks, rest.substr(0, end))) return false;
  return true;
}

/// Only visible text can be extended by plain lines, only hidden text by enciphered ones.
bool mayExtend(const ModelText& model, TextForm form) {
  if (form == TextForm::Enciphered) return model.hidden != 0 || model.lineCount == 0;
  return form == TextForm::Plain && model.hidden == 0;
}

}  // namespace

void hideText(KSTTYPE& ks) {
  ks.model.hidden = 1;
  ks.objects->heldHiddenText = true;
  ks.io.traceLevel = 0;
}

void dropFrame(KSTTYPE& ks) {
  constexpr std::string_view header = "MODEL:";
  ModelText& model = ks.model;
  if (model.lineCount == 0) return;
  char* const text = view(ks, model.text).data();
  const View<int> start = view(ks, model.lineStart);
  const auto line = [&](int i) {
    return std::string_view(text + start[i] - 1, static_cast<std::size_t>(start[i + 1] - start[i]));
  };
  const std::string_view first = line(1);
  const std::size_t place = std::min(first.find_first_not_of(' '), first.size());
  if (!std::ranges::equal(first.substr(place, header.size()), header, {}, upperCase)) return;
  std::fill_n(text + start[1] - 1 + place, header.size(), ' ');

  int last = model.lineCount;
  while (last > 1 && line(last).find_first_not_of(' ') == std::string_view::npos) --last;
  if (!endWord(line(last)).empty()) model.lineCount = last - 1;
  if (line(1).find_first_not_of(' ') != std::string_view::npos) return;
  const int width = start[2] - start[1];
  std::copy(text + width, text + start[model.lineCount + 1] - 1, text);
  for (int i = 1; i <= model.lineCount; ++i) start[i] = start[i + 1] - width;
  --model.lineCount;
}

void readModelText(KSTTYPE& ks, const TextEntry& entry, std::string& password) {
  ModelText& model = ks.model;
  if (entry.extend && !mayExtend(model, entry.form)) return showMessage(ks, msg::CommandDisregarded);
  const bool isNew = !entry.extend || model.lineCount == 0;
  if (isNew) {
    model.hidden = 0;
    password.clear();
  }
  setModelSyntax(ks, entry.syntax);
  if (entry.extend) dropFrame(ks);
  NULLNAME();
  if (isNew) {
    dropCompiledModel(ks);
    model.lineCount = 0;
  }

  const int linesBefore = model.lineCount;
  bool stored = true;  // without room for a line the others are read all the same: they are no commands
  const auto store = [&](std::string_view line) { stored = stored && addLine(ks, line); };
  const CommandLine& command = ks.line;
  if (entry.oneLine || (!entry.extend && command.cursor <= command.length)) store(ks.objects->typedLine);

  LineScrambler scrambled;
  std::string line, digits;
  const auto readLine = [&] {
    try {
      return readModelLine(ks, line);
    } catch (const std::bad_alloc&) {
      if (std::exchange(stored, false)) showMessage(ks, msg::GeneratorOutOfMemory);
      line.clear();
      return true;
    }
  };
  while (!entry.oneLine && readLine()) {
    if (const std::string end = endWord(line); !end.empty()) {
      // The row syntax has declarations behind END, so that it belongs to the text.
      if (model.rowSyntax == 1 && !entry.extend) store(end);
      break;
    }
    if (entry.form == TextForm::Enciphered) {
      std::ranges::copy_if(line, std::back_inserter(digits),
                           [](char c) { return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'F'); });
      continue;
    }
    if (entry.form == TextForm::Scrambled && !line.empty()) {
      scrambled.unscramble(line);
      if (line.empty()) continue;  // it was there for the password
    }
    store(withoutNumber(line));
  }
  if (entry.form == TextForm::Scrambled) {
    password = scrambled.password();
    hideText(ks);
  }
  if (entry.form == TextForm::Enciphered) stored = addHiddenLines(ks, digits, password);
  if (!stored) model.lineCount = linesBefore;  // half a text would solve as another model
  if (!trimText(ks)) showMessage(ks, msg::GeneratorOutOfMemory);
}

}  // namespace karst
