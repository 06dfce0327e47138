/*
 * Moves model files between disk and memory and offers the small text tools that readers and
 * writers share. For reading, the whole file is loaded and a view of it is passed to the caller's
 * parser, which reports trouble by throwing a FileMistake with a line number; readTextFile turns
 * that into an error code and keeps the line in the model. readModelFile adds the step that puts
 * parsed data into the model. For writing, the text is complete before the file is opened.
 */
#include "links/nimba/files/model_files.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <unordered_map>

#include "links/files/one_version.h"
#include "links/nimba/runs/guarded_call.h"

namespace karst::nimba {

namespace {

struct CloseFile {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

// A carriage return counts as blank, so lines ending in "\r\n" lose it when they are trimmed.
bool isBlank(char c) {
  return c == ' ' || c == '\t' || c == '\r';
}

int readWhole(const char* name, std::string& text) {
  File file(std::fopen(name, "rb"));
  // Ownership of the stream passes to withOneVersion, and the one it returns is owned from here
  // on; null counts as a failure to open.
  if (file) file.reset(withOneVersion(file.release()));
  if (!file) return NB_ERR_OPEN_FILE;
  std::error_code unknownSize;
  size_t expected = std::filesystem::file_size(name, unknownSize), used = 0;
  if (unknownSize) expected = 0;
  do {
    // The size is only a first guess. The extra byte lets a file of just that size leave room,
    // which ends the loop after one read; a full buffer means there may be more. Without a size it
    // starts at 4096 and grows to 10240.
    text.resize(std::max(expected + 1, used + used / 2 + 4096));
    used += std::fread(text.data() + used, 1, text.size() - used, file.get());
  } while (used == text.size());
  text.resize(used);
  return std::ferror(file.get()) ? NB_ERR_READ_FILE : 0;
}

int writeWhole(const char* name, const std::string& text) {
  File file(std::fopen(name, "wb"));
  if (!file) return NB_ERR_OPEN_FILE;
  bool written = std::fwrite(text.data(), 1, text.size(), file.get()) == text.size();
  // Buffered text may fail to reach the disk only on closing, so that result counts too. fclose
  // stands first in the condition so that it runs even after a failed write.
  return std::fclose(file.release()) == 0 && written ? 0 : NB_ERR_WRITE_FILE;
}

// Finds the line by going through the text again, so parsers need to keep only its number. 255
// characters and the closing zero fit the 256 that NBgetFileError writes.
FileError describe(std::string_view text, FileMistake mistake) {
  LineReader lines(text);
  while (lines.number() < mistake.line && lines.next()) {
  }
  return {mistake.line, std::string(lines.line().substr(0, 255))};
}

template <class Number>
bool parseWhole(std::string_view text, Number& value) {
  // from_chars takes no leading plus, so one is removed; "+-5" keeps its plus and fails. So does
  // "12abc", as the whole text has to be used, though value may have been changed by then.
  if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  return error == std::errc() && end == text.data() + text.size();
}

}  // namespace

// A last line without a line break still counts, while one at the very end adds no empty line:
// "a\nb" and "a\nb\n" both give two.
bool LineReader::next() {
  if (rest_.empty()) return false;
  size_t end = std::min(rest_.find('\n'), rest_.size());
  line_ = rest_.substr(0, end);
  rest_.remove_prefix(std::min(end + 1, rest_.size()));
  while (!line_.empty() && isBlank(line_.back())) line_.remove_suffix(1);
  ++number_;
  return true;
}

// Counts words beyond most without storing them, so a result above most tells the caller that
// there were too many.
int splitWords(std::string_view line, std::string_view* words, int most) {
  int count = 0;
  for (size_t i = 0; i < line.size();) {
    if (isBlank(line[i])) {
      ++i;
      continue;
    }
    size_t start = i;
    while (i < line.size() && !isBlank(line[i])) ++i;
    if (count < most) words[count] = line.substr(start, i - start);
    ++count;
  }
  return count;
}

std::string_view trimmed(std::string_view text) {
  while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
  while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
  return text;
}

std::string oneLine(std::string text) {
  std::ranges::replace_if(
      text, [](char c) { return c == '\n' || c == '\r'; }, ' ');
  return text;
}

// upperCase must hold no small letters, as they would match nothing. Only a to z are raised,
// whatever the locale.
bool sameWord(std::string_view word, std::string_view upperCase) {
  return std::equal(word.begin(), word.end(), upperCase.begin(), upperCase.end(),
                    [](char a, char b) { return (a >= 'a' && a <= 'z' ? a - 32 : a) == b; });
}

bool parseNumber(std::string_view text, double& value) {
  // from_chars also understands "nan", refused here, and "inf", which becomes NB_INFINITY with its
  // sign.
  if (!parseWhole(text, value) || std::isnan(value)) return false;
  if (std::isinf(value)) value = std::copysign(NB_INFINITY, value);
  return true;
}

bool parseNumber(std::string_view text, int& value) {
  return parseWhole(text, value);
}

void append(std::string& out, double value) {
  char text[32];
  const double unsignedZero = value + 0.0;  // -0 becomes 0
  out.append(text, std::to_chars(text, text + sizeof text, unsignedZero).ptr);
}

void append(std::string& out, int value) {
  char text[16];
  out.append(text, std::to_chars(text, text + sizeof text, value).ptr);
}

int readTextFile(NBmodel* model, const char* file, const std::function<int(std::string_view)>& read) {
  if (!model || !file) return NB_ERR_ARGUMENT;
  return guardedCall([&]() -> int {
    // Cleared first, so that a mistake in an earlier file isn't reported for this one.
    model->fileError = {};
    std::string text;
    if (int code = readWhole(file, text)) return code;
    try {
      return read(text);
    } catch (const FileMistake& mistake) {
      model->fileError = describe(text, mistake);
      return NB_ERR_FILE_FORMAT;
    }
  });
}

int readModelFile(NBmodel* model, const char* file, bool fromCode,
                  const std::function<void(std::string_view, ModelData&)>& parse) {
  return readTextFile(model, file, [&](std::string_view text) {
    // Parsing fills data of its own, so a mistake in the file leaves the model's former data in
    // place. A failure of finishLoad comes after they were replaced.
    ModelData data;
    parse(text, data);
    model->data = std::move(data);
    return finishLoad(*model, fromCode);
  });
}

int writeTextFile(NBmodel* model, const char* file,
                  const std::function<int(const NBmodel&, std::string&)>& write) {
  if (!model || !file) return NB_ERR_ARGUMENT;
  return guardedCall([&] {
    std::string text;
    int code = write(*model, text);
    return code ? code : writeWhole(file, text);
  });
}

std::vector<std::string> distinctNames(std::vector<std::string> names, bool (*allowed)(char)) {
  // The keys view the strings in names, so a name may not change once it is entered, nor may the
  // vector grow.
  std::unordered_map<std::string_view, int> taken;  // and the last number added to the name
  for (std::string& name : names) {
    for (char& c : name)
      if (!allowed(c)) c = '_';
    if (name.empty()) name = "_";
    if (auto same = taken.find(name); same != taken.end()) {
      std::string stem = name + "_";
      // With blanks not allowed, "a b", "a_b", "a_b" become a_b, a_b_2, a_b_3. The loop skips
      // numbers whose name is already taken.
      do name = stem + std::to_string(++same->second);
      while (taken.count(name));
    }
    taken.emplace(name, 1);
  }
  return names;
}

bool addCone(ModelData& data, Cone cone) {
  const size_t heads = cone.type == 'R' ? 2 : 1;
  // Sorted as a copy, because the order in the cone itself tells which columns are its heads. Too
  // few columns or a repeated one gives false, with data unchanged.
  std::vector<int> members = cone.columns;
  std::sort(members.begin(), members.end());
  if (members.size() < heads || std::adjacent_find(members.begin(), members.end()) != members.end())
    return false;
  // The cone says so already; written as a quadratic row it no longer would.
  for (size_t k = 0; k < heads; ++k) {
    double& lower = data.lower[cone.columns[k]];
    lower = std::max(lower, 0.0);
  }
  data.cones.push_back(std::move(cone));
  return true;
}

void addMember(std::vector<int>& members, std::vector<double>& weights, int column, double weight) {
  // Keeps both lists in ascending order of weight, and equal weights in order of arrival: 2 added
  // to 1 and 3 goes to place 1. An index is used because an insertion can invalidate iterators.
  const auto place = std::ranges::upper_bound(weights, weight) - weights.begin();
  weights.insert(weights.begin() + place, weight);
  members.insert(members.begin() + place, column);
}

}  // namespace karst::nimba

extern "C" int NBgetFileError(NBmodel* model, int* line, char* text) {
  if (!model) return NB_ERR_ARGUMENT;
  if (line) *line = model->fileError.line;
  // The caller's buffer needs room for 256 characters; either pointer may be null if that part
  // isn't wanted.
  if (text) std::snprintf(text, 256, "%s", model->fileError.text.c_str());
  return 0;
}
