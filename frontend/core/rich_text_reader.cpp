/*
 * Turns rich text into plain characters with style runs and kept objects, in one pass over the
 * bytes. readNext takes a brace, a control word or a character at a time; a group saves the state
 * at its opening brace and gets it back at the closing one. Characters go through add, which sends
 * them to the text, the font table or the colour table, depending on the place. A run is closed
 * before the style changes. Fonts and colours are looked up at once, so their tables have to stand
 * before the text that uses them.
 */
#include <QMap>
#include <algorithm>
#include <span>
#include <string_view>

#include "frontend/core/rich_text_format.h"
#include "frontend/core/western_text.h"

namespace karst {
namespace {

bool contains(std::span<const std::string_view> words, std::string_view word) {
  return std::ranges::find(words, word) != words.end();
}

/// Groups that hold no text of the document.
constexpr std::string_view WITHOUT_TEXT[] = {"stylesheet", "info",      "header",  "footer",
                                             "headerl",    "headerr",   "footerl", "footerr",
                                             "listtable",  "generator", "xe",      "tc"};
constexpr std::string_view OBJECTS[] = {"object", "pict"};

class Reader {
 public:
  explicit Reader(const QByteArray& bytes) : bytes_(bytes) {}

  StyledText read() {
    while (position_ < bytes_.size()) readNext();
    if (result_.text.endsWith('\n')) result_.text.chop(1);  // the format ends each line, also the last
    endRun();
    if (!result_.runs.empty()) {
      // The last run may have been closed while the final line end was still there: bold "ab" with
      // its line end has length 3 and is cut to 2. A run of the line end alone is dropped.
      StyledText::Run& last = result_.runs.back();
      last.length = std::min(last.length, int(result_.text.size()) - last.start);
      if (last.length == 0) result_.runs.pop_back();
    }
    return std::move(result_);
  }

 private:
  enum class Place { Text, FontTable, ColourTable, Nowhere };
  struct State {
    TextStyle style;
    Place place = Place::Text;
    int skippedAfterUnicode = 1;
  };
  struct Word {
    std::string_view name;
    std::optional<int> number;
  };

  void readNext() {
    const char c = bytes_[position_];
    if (c == '{') {
      readGroupStart();
    } else if (c == '}') {
      ++position_;
      // A closing brace too many is passed over and leaves the state as it is.
      if (outer_.empty()) return;
      // endRun uses the style of the group, so it has to come before the outer state returns.
      endRun();
      state_ = outer_.back();
      outer_.pop_back();
    } else if (c == '\\') {
      readControl();
    } else {
      ++position_;
      if (c != '\r' && c != '\n') add(westernCharacter(uchar(c)));
    }
  }

  void readGroupStart() {
    const qsizetype start = position_++;
    const qsizetype afterBrace = position_;
    bool isOptional = false;
    if (startsWith("\\*")) {
      isOptional = true;
      position_ += 2;
    }
    std::string_view name;
    if (position_ < bytes_.size() && bytes_[position_] == '\\') name = readWord().name;
    // The first word was only looked at. Reading goes on right after the brace, so that a style
    // word, as in {\b text}, still takes effect.
    position_ = afterBrace;
    outer_.push_back(state_);
    if (state_.place == Place::Nowhere) return;
    // This test stands before the one for optional groups, because {\*\shppict would otherwise be
    // skipped with its picture.
    if (state_.place == Place::Text && (contains(OBJECTS, name) || name == "shppict")) {
      position_ = start;
      keepObject();
      // keepObject has already read the closing brace, so readNext won't take this state off.
      outer_.pop_back();
    } else if (name == "fonttbl") {
      state_.place = Place::FontTable;
    } else if (name == "colortbl") {
      state_.place = Place::ColourTable;
    } else if (isOptional || contains(WITHOUT_TEXT, name)) {
      state_.place = Place::Nowhere;
    }
  }

  void keepObject() {
    const qsizetype start = position_;
    int depth = 0;
    do {
      const char c = bytes_[position_];
      if (c == '\\') {
        const Word word = readWord();
        // Binary data may contain braces, which mustn't count for the depth, so it is skipped by
        // its length.
        if (word.name == "bin") position_ += std::max(0, word.number.value_or(0));
        continue;
      }
      depth += c == '{' ? 1 : c == '}' ? -1 : 0;
      ++position_;
    } while (depth > 0 && position_ < bytes_.size());
    if (depth > 0) return;  // the file ends within it
    // The source is kept byte for byte, braces included, and one placeholder character marks its
    // position in the text.
    result_.objects.push_back({int(result_.text.size()), bytes_.mid(start, position_ - start)});
    add(StyledText::OBJECT);
  }

  /// A backslash with a name and perhaps a number, or with one other character.
  Word readWord() {
    const qsizetype start = ++position_;
    while (position_ < bytes_.size() && isLetter(bytes_[position_])) ++position_;
    if (position_ == start) {
      position_ = std::min(position_ + 1, bytes_.size());
      return {std::string_view(bytes_.data() + start, position_ - start), {}};
    }
    Word word{std::string_view(bytes_.data() + start, position_ - start), {}};
    const qsizetype numberStart = position_;
    if (position_ < bytes_.size() && bytes_[position_] == '-') ++position_;
    while (position_ < bytes_.size() && isDigit(bytes_[position_])) ++position_;
    if (position_ > numberStart) {
      bool fits = false;
      const int number = bytes_.mid(numberStart, position_ - numberStart).toInt(&fits);
      if (fits) word.number = number;
    }
    // One space belongs to the word as its end; a second one is text. From \fs24 Hi come the name
    // fs, the number 24 and the text Hi.
    if (position_ < bytes_.size() && bytes_[position_] == ' ') ++position_;
    return word;
  }

  void readControl() {
    const auto [word, number] = readWord();
    TextStyle& style = state_.style;
    const bool on = number.value_or(1) != 0;
    if (word == "'") {
      add(westernCharacter(uchar(bytes_.mid(position_, 2).toInt(nullptr, 16))));
      position_ = std::min(position_ + 2, bytes_.size());
    } else if (word == "u") {
      // The format writes the code as a signed 16-bit number: -10179 becomes 55357, the first half
      // of a surrogate pair.
      add(QChar(char16_t(number.value_or('?'))));
      skipSubstitute();
    } else if (word == "uc") {
      state_.skippedAfterUnicode = std::max(0, number.value_or(1));
    } else if (word == "bin") {
      position_ = std::min<qsizetype>(position_ + std::max(0, number.value_or(0)), bytes_.size());
    } else if (word == "par" || word == "line" || word == "\n" || word == "\r") {
      add('\n');
    } else if (word == "tab") {
      add('\t');
    } else if (word == "~") {
      add(' ');
    } else if (word == "{" || word == "}" || word == "\\") {
      add(QLatin1Char(word[0]));
    } else if (word == "f") {
      font_ = number.value_or(0);
      const QString name = fonts_.value(font_);
      // The window's own font is stored as an empty name, and a number missing from the table
      // gives the same.
      if (state_.place == Place::Text) changeStyle(style.font, name == WINDOW_FONT ? QString() : name);
    } else if (word == "fs") {
      const int halfPoints = std::max(0, number.value_or(0));
      changeStyle(style.halfPoints, halfPoints == WINDOW_HALF_POINTS ? 0 : halfPoints);
    } else if (word == "cf") {
      const int colour = number.value_or(0);
      // Entry 0 and numbers beyond the table mean no colour of its own.
      changeStyle(style.colour,
                  colour > 0 && colour < int(colours_.size()) ? colours_[colour] : std::nullopt);
    } else if (word == "b") {
      changeStyle(style.bold, on);
    } else if (word == "i") {
      changeStyle(style.italic, on);
    } else if (word == "ul" || word == "ulnone") {
      changeStyle(style.underlined, word == "ul" && on);
    } else if (word == "strike") {
      changeStyle(style.struckOut, on);
    } else if (word == "plain") {
      changeStyle(style, TextStyle());
    } else if (word == "red" || word == "green" || word == "blue") {
      const int shift = word == "red" ? 16 : word == "green" ? 8 : 0;
      // \red255\green128\blue0 gives 0xFF8000. An entry that names no part stays without a colour.
      colour_ = colour_.value_or(0) | quint32(number.value_or(0) & 0xFF) << shift;
    }
  }

  /// What readers without Unicode show in place of the character before.
  void skipSubstitute() {
    // A control word or a \'xx code counts as one character; a brace ends the skipping early,
    // because readNext must still see it to keep the groups in step.
    for (int i = 0; i < state_.skippedAfterUnicode && position_ < bytes_.size(); ++i) {
      const char c = bytes_[position_];
      if (c == '{' || c == '}') return;
      if (c != '\\') {
        ++position_;
      } else if (readWord().name == "'") {
        position_ = std::min(position_ + 2, bytes_.size());
      }
    }
  }

  void add(QChar character) {
    if (character.isNull()) return;  // a damaged code
    switch (state_.place) {
      case Place::Text:
        result_.text += character;
        break;
      case Place::FontTable:
        if (character == u';') {
          fonts_[font_] = fontName_.trimmed();
          fontName_.clear();
        } else {
          fontName_ += character;
        }
        break;
      case Place::ColourTable:
        if (character != u';') break;
        colours_.push_back(colour_);
        colour_.reset();
        break;
      case Place::Nowhere:
        break;
    }
  }

  template <class Value>
  void changeStyle(Value& part, const Value& value) {
    if (part == value) return;
    // The run so far still needs the old value, which endRun reads from state_.
    endRun();
    part = value;
  }

  void endRun() {
    const int end = int(result_.text.size());
    // Text in the default style gets no run, but the next one still starts after it.
    if (end > runStart_ && state_.style != TextStyle())
      result_.runs.push_back({runStart_, end - runStart_, state_.style});
    runStart_ = end;
  }

  bool startsWith(const char* text) const {
    return QByteArrayView(bytes_).sliced(position_).startsWith(text);
  }
  static bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
  static bool isDigit(char c) { return c >= '0' && c <= '9'; }

  const QByteArray& bytes_;
  qsizetype position_ = 0;
  State state_;
  std::vector<State> outer_;
  StyledText result_;
  int runStart_ = 0;
  QMap<int, QString> fonts_;
  QString fontName_;
  int font_ = 0;
  std::vector<std::optional<quint32>> colours_;
  std::optional<quint32> colour_;
};

}  // namespace

bool isRichText(const QByteArray& bytes) {
  return bytes.startsWith("{\\rtf");
}

StyledText readRichText(const QByteArray& bytes) {
  return Reader(bytes).read();
}

}  // namespace karst
