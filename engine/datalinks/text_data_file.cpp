#include "engine/datalinks/text_data_file.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"

namespace karst {
namespace {

bool isSeparator(char c) {
  return c == ' ' || c == ',' || c == '\t' || c == '\n' || c == '\r';
}

class Reader {
 public:
  Reader(KSTTYPE& ks, int slot, const TextPart& part, DataRecords& records)
      : ks_(ks),
        slot_(slot),
        part_(part),
        records_(records),
        kept_(ks.objects->dataFiles[slot]),
        file_(*kept_),
        line_(file_.line) {
    for (const char c : part.marker)
      if (c != ' ') marker_ += upperCase(c);
  }
  ~Reader() { std::free(buffer_); }
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

  TextRead run();

 private:
  enum class Next { Item, End, Failed };

  TextRead readItems();
  Next findItem();
  bool readLine(Next& ended);
  void blankComments();
  bool skipBlanks();
  bool passMarkers();
  DataColumn column() const;
  std::size_t markerEnd(std::size_t place) const;
  bool endsAtMarker(std::size_t place, std::size_t start) const;
  bool takeItem();
  bool takeName(std::string& name);
  bool takeNumber();
  void doubt(DataRecords::Doubt kind);

  KSTTYPE& ks_;
  const int slot_;
  const TextPart& part_;
  DataRecords& records_;
  const std::shared_ptr<TextDataFile> kept_;  // also when the file is closed
  TextDataFile& file_;
  std::string& line_;
  std::string marker_;
  int lines_ = 0;
  int begun_ = -1;  ///< the number of the line in records_.begun
  char* buffer_ = nullptr;
  std::size_t room_ = 0;
};

/// False when the line has nothing more.
bool Reader::skipBlanks() {
  file_.cursor = std::min(line_.find_first_not_of(" \t", file_.cursor), line_.size());
  return file_.cursor < line_.size();
}

void Reader::blankComments() {
  for (char& c : line_) {
    if (!file_.inComment && c != '!') continue;
    file_.inComment = c != ';';
    c = ' ';
  }
}

/// Reads the next line, however long. False at the end of the file, or after a failure.
bool Reader::readLine(Next& ended) {
  std::FILE* const stream = ks_.objects->streams[slot_];
  const ssize_t length = getline(&buffer_, &room_, stream);
  if (length < 0) {
    ended = std::feof(stream) != 0 && std::ferror(stream) == 0 ? Next::End : Next::Failed;
    return false;
  }
  line_.assign(buffer_, length);
  while (!line_.empty() && (line_.back() == '\n' || line_.back() == '\r')) line_.pop_back();
  file_.cursor = 0;
  ++lines_;
  blankComments();
  return true;
}

/// Goes to the next item, on this line or a later one.
Reader::Next Reader::findItem() {
  Next ended = Next::End;
  while (!skipBlanks()) {
    const bool limited = part_.kind != TextPart::Whole && part_.lines > 0;
    if (limited && lines_ >= part_.lines) return Next::End;
    if (readLine(ended)) continue;
    closeFileSlot(ks_, slot_);  // its line is gone now
    return ended;
  }
  return Next::Item;
}

DataColumn Reader::column() const {
  return records_.columns[(records_.found() + records_.skipped) % records_.columns.size()];
}

/// The place behind a marker that begins here, whose characters may stand apart; npos when there is none.
/// Where a name is expected, a marker made of letters isn't the beginning of a longer word.
std::size_t Reader::markerEnd(std::size_t place) const {
  for (const char expected : marker_) {
    place = line_.find_first_not_of(" \t", place);
    if (place == line_.npos || upperCase(line_[place++]) != expected) return line_.npos;
  }
  const bool wordGoesOn = column() != DataColumn::Number && isNameCharacter(marker_.back()) &&
                          place < line_.size() && isNameCharacter(line_[place]);
  return wordGoesOn ? line_.npos : place;
}

/// Several markers with nothing but a separator between them end one record.
bool Reader::passMarkers() {
  if (marker_.empty()) return false;
  bool found = false;
  for (std::size_t end; (end = markerEnd(file_.cursor)) != line_.npos; found = true) {
    file_.cursor = end;
    if (!skipBlanks()) return true;
    if (isSeparator(line_[file_.cursor])) {
      ++file_.cursor;
      if (!skipBlanks()) return true;
    }
  }
  return found;
}

/// Whether a marker ends the name that began at `start`.
bool Reader::endsAtMarker(std::size_t place, std::size_t start) const {
  if (marker_.empty() || place == start) return false;
  return !(isNameCharacter(line_[place - 1]) && isNameCharacter(marker_.front())) &&
         markerEnd(place) != line_.npos;
}

bool Reader::takeName(std::string& name) {
  while (file_.cursor < line_.size() && isSeparator(line_[file_.cursor])) ++file_.cursor;
  const std::size_t start = file_.cursor;
  if (start == line_.size()) return false;
  const char quote = line_[start];
  if (quote == '\'' || quote == '"') {
    const std::size_t end = line_.find(quote, start + 1);
    if (end == line_.npos || end == start + 1) return false;
    name.assign(line_, start + 1, end - start - 1);
    file_.cursor = end + 1;
    return true;
  }
  std::size_t& end = file_.cursor;
  while (end < line_.size() && !isSeparator(line_[end]) && !endsAtMarker(end, start)) ++end;
  name.assign(line_, start, end - start);
  if (column() == DataColumn::Skipped || name.find(';') == name.npos) return true;
  doubt(DataRecords::Doubt::Semicolon);
  return name.front() != ';';
}

bool Reader::takeNumber() {
  const ParsedNumber parsed = parseLeadingNumber(std::string_view(line_).substr(file_.cursor));
  if (parsed.length == 0) return false;
  file_.cursor += parsed.length;
  if (parsed.end == NumberEnd::Other && (marker_.empty() || markerEnd(file_.cursor) == line_.npos))
    return false;
  if (parsed.end == NumberEnd::Sign) doubt(DataRecords::Doubt::Touching);
  records_.numbers.push_back(parsed.value);
  return true;
}

void Reader::doubt(DataRecords::Doubt kind) {
  if (records_.doubt != DataRecords::Doubt::None) return;
  records_.doubt = kind;
  records_.doubtful = line_;
}

bool Reader::takeItem() {
  const bool begins = (records_.found() + records_.skipped) % records_.columns.size() == 0;
  if (begins && std::exchange(begun_, lines_) != lines_) records_.begun = line_;
  if (column() == DataColumn::Number) return takeNumber();
  std::string name;
  if (!takeName(name)) return false;
  if (column() == DataColumn::Skipped) {
    ++records_.skipped;
    return true;
  }
  makeValidName(name, false);
  records_.names.push_back(storedName(name));
  return true;
}

/// Only reads up to a marker go on within a line.
TextRead Reader::run() {
  if (part_.kind != TextPart::Record) file_.cursor = line_.size();
  const TextRead result = readItems();
  if (part_.kind == TextPart::Record) return result;
  skipBlanks();
  if (parseLeadingNumber(std::string_view(line_).substr(file_.cursor)).length > 0)
    doubt(DataRecords::Doubt::LeftOver);
  file_.cursor = line_.size();
  return result;
}

TextRead Reader::readItems() {
  for (;;) {
    switch (findItem()) {
      case Next::Item:
        break;
      case Next::Failed:
        return TextRead::Failed;
      case Next::End:
        return records_.complete() ? TextRead::Done : TextRead::WrongCount;
    }
    // A read that is complete at the end of a line goes on: more lines would mean a wrong count.
    do {
      if (passMarkers()) return records_.complete() ? TextRead::Done : TextRead::WrongCount;
      if (records_.found() > records_.needed) return TextRead::TooMany;
      if (!takeItem()) return TextRead::BadInput;
      if (!skipBlanks()) break;
      if (isSeparator(line_[file_.cursor])) {
        ++file_.cursor;
        skipBlanks();
      }
      // Up to a marker, all values count.
      if (marker_.empty() && records_.found() == records_.needed && records_.complete())
        return TextRead::Done;
    } while (skipBlanks());
  }
}

}  // namespace

TextRead readTextData(KSTTYPE& ks, int slot, const TextPart& part, DataRecords& records) {
  return Reader(ks, slot, part, records).run();
}

}  // namespace karst
