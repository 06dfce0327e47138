/*
 * Fills the places in braces of a catalogue text with the arguments in ks.message. A place holds
 * an argument, optionally a look-up before it that turns a number into a name or other text, and
 * optionally a number of columns behind it. messageLines cuts the text into lines and hands each
 * place to placeText, which finds the argument and the look-up by name in the small tables here.
 * Most look-ups give an empty text for a number outside their table, so a message with a stale
 * argument can still be printed.
 */
#include "engine/kernel/message_places.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdlib>
#include <iterator>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option_table.h"

namespace karst {

namespace {

constexpr int INTEGER_COLUMNS = 12;
constexpr int REAL_COLUMNS = 25;
constexpr int REAL_DIGITS = 16;

std::string integerText(int value) {
  return integerField(value, INTEGER_COLUMNS);
}

std::string realText(double value) {
  return generalField(value, REAL_COLUMNS, REAL_DIGITS);
}

std::string nameIn(KSTTYPE& ks, const NameTable& table, int i) {
  // The range is checked here because an argument may be left over from something else or never
  // have been set.
  return i >= 1 && i <= table.names.count ? std::string(nameAt(ks, table, i)) : std::string();
}

std::string variableName(KSTTYPE& ks, int slot) {
  return slot >= 1 && slot <= ks.vars.capacity ? nameOfVariable(ks, slot) : std::string();
}

std::string rowName(KSTTYPE& ks, int row) {
  return row >= 1 && row <= ks.rows.count ? nameOfRow(ks, row) : std::string();
}

/// The expression whose words hold a position, counted from 1; 0 = none.
int expressionAt(KSTTYPE& ks, int position) {
  int first = 1;
  for (int k = 1; k <= ks.code.expressionCount; ++k) {
    // Entry k + 1 marks the end of expression k, so the table needs one entry more than there are
    // expressions. The sign is ignored: with starts 1, 8 and -15, position 10 belongs to
    // expression 2.
    const int next = std::abs(at(ks, ks.code.expressionStart, k + 1));
    if (position >= first && position < next) return k;
    first = next;
  }
  return 0;
}

/// The element of an attribute that a subscript error is about: ATTR(1,7). The arguments are the set, the
/// place of the attribute among those of the set, and, when the fourth number is 1, the subscripts.
std::string element(KSTTYPE& ks, int set) {
  const MessageArguments& m = ks.message;
  if (set < 1 || set > ks.sets.setNames.names.count) return {};
  // The second number counts from 1 within the set: with the set's first attribute at 12, a 3
  // means attribute 14.
  std::string text = nameIn(ks, ks.sets.attributeNames, at(ks, ks.sets.firstAttribute, set) + m.number2 - 1);
  if (m.number4 != 1 || text.empty()) return text;
  // The message carries at most five subscripts; for a set of more dimensions the text ends in
  // ",...)".
  const double subscripts[] = {m.real1, m.real2, m.real3, m.real4, m.real5};
  const int dimension = dimensionOf(ks, set);
  text += '(';
  for (int i = 0; i < std::min(dimension, 5); ++i) text += (i > 0 ? "," : "") + numberText(subscripts[i]);
  return text + (dimension > 5 ? ",...)" : ")");
}

std::string optionRange(KSTTYPE&, int number) {
  const Option& o = option(number);
  // A maximum of -1 stands for no upper limit. The option number isn't checked here, so it has to
  // be a valid one.
  if (o.kind == OptionKind::Integer)
    return integerText(o.integerMinimum) +
           (o.integerMaximum == -1 ? " to +inf." : " to " + integerText(o.integerMaximum));
  return realText(o.realMinimum) + (o.realMaximum == -1 ? " to +inf." : " to " + realText(o.realMaximum));
}

template <class Result>
struct Entry {
  std::string_view name;
  Result (*get)(KSTTYPE& ks);
};

constexpr Entry<int> INTEGERS[] = {
    {"number1", [](KSTTYPE& ks) { return ks.message.number1; }},
    {"number2", [](KSTTYPE& ks) { return ks.message.number2; }},
    {"number3", [](KSTTYPE& ks) { return ks.message.number3; }},
    {"number4", [](KSTTYPE& ks) { return ks.message.number4; }},
    {"modelLines", [](KSTTYPE& ks) { return ks.model.lineCount; }},
    {"executingLine", [](KSTTYPE& ks) { return ks.message.executingLine; }},
    {"truncatedNumbers", [](KSTTYPE& ks) { return ks.reader.truncatedNumbers; }},
};

constexpr Entry<double> REALS[] = {
    {"real1", [](KSTTYPE& ks) { return ks.message.real1; }},
    {"real2", [](KSTTYPE& ks) { return ks.message.real2; }},
    {"real3", [](KSTTYPE& ks) { return ks.message.real3; }},
};

constexpr Entry<std::string_view> TEXTS[] = {
    {"objectText", [](KSTTYPE& ks) { return std::string_view(ks.message.objectText); }},
    {"sourceText", [](KSTTYPE& ks) { return std::string_view(ks.message.sourceText); }},
    {"inputText", [](KSTTYPE& ks) { return std::string_view(ks.message.inputText); }},
};

/// What stands before an argument: the table in which it is looked up.
constexpr struct {
  // The word "digits" isn't in this table; placeText handles it itself, as it works on real
  // arguments too.
  std::string_view name;
  std::string (*get)(KSTTYPE& ks, int i);
} LOOKUPS[] = {
    {"set", [](KSTTYPE& ks, int i) { return nameIn(ks, ks.sets.setNames, i); }},
    {"attribute", [](KSTTYPE& ks, int i) { return nameIn(ks, ks.sets.attributeNames, i); }},
    {"member", [](KSTTYPE& ks, int i) { return nameIn(ks, ks.sets.primitiveMembers, i); }},
    {"constraint", [](KSTTYPE& ks, int i) { return nameIn(ks, ks.rows.names, i); }},
    {"label", [](KSTTYPE& ks, int i) { return nameIn(ks, ks.compiler.variableSets, i); }},
    {"chanceSet", [](KSTTYPE& ks, int i) { return nameIn(ks, ks.stochastic.chanceSets, i); }},
    {"variable", variableName},
    {"row", rowName},
    {"solverRow", [](KSTTYPE& ks, int i) { return integerText(generatedRowOf(ks, i)); }},
    {"solverRowName", solverRowName},
    {"expression", [](KSTTYPE& ks, int i) { return integerText(expressionAt(ks, i)); }},
    {"element", element},
    {"range", optionRange},
};

template <class Table>
auto* find(const Table& table, std::string_view name) {
  const auto found = std::ranges::find_if(table, [&](const auto& e) { return e.name == name; });
  return found == std::end(table) ? nullptr : &*found;
}

// Text that doesn't begin with a number gives 0, which placeText takes as no column count.
int toInteger(std::string_view digits) {
  int value = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), value);
  return value;
}

/// The text for one place: an argument, a look-up in front of it, and columns behind it, as in {row
/// number1:100}.
std::string placeText(KSTTYPE& ks, std::string_view place) {
  const std::size_t colon = place.find(':');
  const int columns = colon == std::string_view::npos ? 0 : toInteger(place.substr(colon + 1));
  place = place.substr(0, colon);
  const std::size_t blank = place.find(' ');
  const std::string_view lookup = blank == std::string_view::npos ? "" : place.substr(0, blank);
  // Without a blank, npos + 1 wraps to 0 and the whole place is the argument. In {row number1:100}
  // the look-up is row, the argument number1 and the column count 100.
  const std::string_view argument = place.substr(blank + 1);

  std::string text;
  if (const auto* real = find(REALS, argument)) {
    text = lookup == "digits" ? numberText(real->get(ks)) : realText(real->get(ks));
  } else if (const auto* words = find(TEXTS, argument)) {
    text = words->get(ks);
    // For a text of blanks alone the search gives npos, and npos + 1 = 0 erases everything.
    text.erase(text.find_last_not_of(' ') + 1);
  } else {
    const auto* integer = find(INTEGERS, argument);
    // An argument that is no known name is read as a number, so a text can name a fixed entry, as
    // in {set 3}.
    const int value = integer != nullptr ? integer->get(ks) : toInteger(argument);
    // For a plain integer the columns are the width of the field, 12 unless given. For everything
    // below they are only a limit: longer text is cut, shorter text isn't padded.
    if (lookup.empty()) return integerField(value, columns > 0 ? columns : INTEGER_COLUMNS);
    // The look-up must be "digits" or stand in LOOKUPS, since the result of find is used directly.
    text = lookup == "digits" ? numberText(value) : find(LOOKUPS, lookup)->get(ks, value);
  }
  if (columns > 0 && text.size() > static_cast<std::size_t>(columns)) text.resize(columns);
  return text;
}

}  // namespace

std::string solverRowName(KSTTYPE& ks, int solverRow) {
  const std::string name = rowName(ks, generatedRowOf(ks, solverRow));
  // nameOfRow gives a number for a row without a name, so a leading digit means that the row has
  // none of its own.
  return name.empty() || std::isdigit(static_cast<unsigned char>(name[0])) ? std::string() : name;
}

std::vector<std::string> messageLines(KSTTYPE& ks, std::string_view text) {
  std::vector<std::string> lines;
  while (true) {
    const std::size_t end = text.find('\n');
    std::string_view rest = text.substr(0, end);
    // Noted before the places are filled: an empty line of the catalogue is kept as spacing, while
    // a line that comes out blank because its arguments are empty is dropped.
    const bool blankLine = rest.empty();
    std::string line;
    for (std::size_t open; (open = rest.find('{')) != std::string_view::npos;) {
      const std::size_t close = rest.find('}', open);
      line += rest.substr(0, open);
      line += placeText(ks, rest.substr(open + 1, close - open - 1));
      // Only the rest of the catalogue line is searched further, so a brace within an inserted
      // text is printed as it is. Each opening brace needs its closing one on the same line.
      rest.remove_prefix(close + 1);
    }
    line += rest;
    if (blankLine || line.find_first_not_of(' ') != std::string::npos) lines.push_back(std::move(line));
    if (end == std::string_view::npos) return lines;
    text.remove_prefix(end + 1);
  }
}

}  // namespace karst
