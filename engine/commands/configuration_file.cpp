/*
 * Keeps the options that differ from their defaults in a text file, one line each, and sets them
 * again from it. places lists the candidate paths for both directions. Reading goes from readFile
 * through readLine and ValueReader to changeOption; writing collects the lines of optionLine in a
 * replacement file. ks holds the path that worked and the folders given for reading, so a later
 * write without folders finds the same places.
 */
#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>
#include <string>
#include <vector>

#include "engine/commands/commands.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/trusted_files.h"
#include "links/files/atomic_file.h"

namespace karst {

namespace {

namespace fs = std::filesystem;

constexpr const char* FILE_NAME = "KARST.CNF";
constexpr const char* HEADER = "! KARST Custom Configuration Data:";
constexpr std::size_t LONGEST_FILE_VARIABLE = 299;
constexpr std::size_t LONGEST_HOME_VARIABLE = 511;
constexpr std::size_t NAME_COLUMNS = 7;  // the option's name and the sign behind it

/// An environment variable's value; empty when it isn't set or too long.
std::string environment(const char* name, std::size_t longest) {
  const char* value = std::getenv(name);
  const std::string text = value == nullptr ? "" : value;
  // A value that is too long counts as not set; a path cut short would name another file.
  return text.size() <= longest ? text : "";
}

struct Place {
  std::string path;
  bool chosen;  ///< by the user's environment; else the file just lies there
};

/// Where the file may be, in the order in which the places are tried.
std::vector<Place> places(std::string_view folder1, std::string_view folder2) {
  std::vector<Place> paths;
  const auto add = [&](const std::string& path, bool chosen) {
    // A path that comes up twice keeps its first rank and its first flag. With both folders empty,
    // for example, KARST.CNF is listed once.
    if (std::ranges::find(paths, path, &Place::path) == paths.end()) paths.push_back({path, chosen});
  };
  if (const std::string file = environment("KARST_18_CNF_FILE", LONGEST_FILE_VARIABLE); !file.empty())
    add(file, true);
  if (const std::string home = environment("KARST_18_HOME", LONGEST_HOME_VARIABLE); !home.empty())
    add(fs::path(home) / FILE_NAME, true);
  // The second folder comes before the first, so its file wins when both have a good one.
  add(fs::path(folder2) / FILE_NAME, false);
  add(fs::path(folder1) / FILE_NAME, false);
  return paths;
}

bool setLocation(KSTTYPE& ks, std::string_view path) {
  // Strictly less, to leave room for the final zero. A path that doesn't fit is stored as empty
  // and not cut, since a cut one would lead a later write astray.
  const bool fits = path.size() < sizeof ks.options.configurationPath;
  ks.options.configurationPath[fits ? path.copy(ks.options.configurationPath, path.size()) : 0] = '\0';
  return fits;
}

/// Takes the values of a line one by one: blanks or a comma separate them, a slash ends them, quotes keep
/// them together.
class ValueReader {
 public:
  explicit ValueReader(std::string_view rest) : rest_(rest) {}

  std::optional<std::string> next() {
    skipBlanks();
    // Nothing is returned at the end of the line, at a slash or where a comma stands in place of a
    // value; the callers put an empty text for it.
    if (rest_.empty() || rest_[0] == '/' || rest_[0] == ',') return {};
    std::string item;
    const char quote = rest_[0];
    if (quote == '\'' || quote == '"') {
      std::size_t i = 1;
      for (; i < rest_.size(); ++i) {
        // A doubled quote stands for one that belongs to the text: 'a''b' gives a'b.
        if (rest_[i] == quote && !rest_.substr(i + 1).starts_with(quote)) break;
        if (rest_[i] == quote) ++i;
        item += rest_[i];
      }
      // Without a closing quote i ends at the size, and i + 1 would reach beyond the text; hence
      // the minimum.
      rest_.remove_prefix(std::min(i + 1, rest_.size()));
    } else {
      item = rest_.substr(0, rest_.find_first_of(" \t,/"));
      rest_.remove_prefix(item.size());
    }
    skipBlanks();
    if (rest_.starts_with(',')) rest_.remove_prefix(1);
    return item;
  }

  bool next(double& value) {
    // The search begins at 1 to pass over the number's own sign. In 1.0E+101 a letter stands
    // before the plus, so nothing is inserted there.
    std::string item = next().value_or("");
    // Exponents of three digits had no letter in files of earlier versions: 0.10000000+101
    const std::size_t sign = item.find_first_of("+-", 1);
    if (sign != item.npos && std::isdigit(static_cast<unsigned char>(item[sign - 1])))
      item.insert(sign, 1, 'E');
    const ParsedNumber parsed = parseLeadingNumber(item);
    value = parsed.value;
    return parsed.isItem();
  }

 private:
  void skipBlanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t"), rest_.size())); }

  std::string_view rest_;
};

/// Sets the option that a line names; false when its value can't be read or is refused.
bool readLine(KSTTYPE& ks, std::string_view line) {
  const std::string_view name = line.substr(0, 6);
  const int number = findOption(name);
  // A line that names no option passes as good, which lets the header line through.
  if (number == 0) return true;
  // The minimum keeps substr from throwing on a line shorter than the name columns.
  ValueReader values(line.substr(std::min(line.size(), NAME_COLUMNS)));
  double real = 0;
  if (!values.next(real)) return false;
  int integer = 1;  // the flag of a hurdle
  if (option(number).kind == OptionKind::Integer || number == opt::XSOLVR) {
    // Tested before the cast, because converting a double outside the range of int is undefined. A
    // NaN differs from its own floor and is refused here too.
    if (real != std::floor(real) || std::fabs(real) > LARGEST_CAPACITY) return false;
    integer = static_cast<int>(real);
  }
  if (changeOption(ks, name, integer, real) != OptionResult::Set) return false;
  if (number == opt::XSOLVR && integer != 0) {
    const std::string module = values.next().value_or("");
    // A name that is too long is cut to the size of the field; a missing one empties it.
    ks.options.externalSolverLibrary[module.copy(ks.options.externalSolverLibrary,
                                                 sizeof ks.options.externalSolverLibrary - 1)] = '\0';
  }
  return true;
}

ConfigurationRead readFile(KSTTYPE& ks, const std::string& path) {
  std::error_code error;
  if (!fs::is_regular_file(path, error)) return {false, false};
  std::ifstream file(path);
  bool good = file.is_open();
  bool isFirst = true;
  for (std::string line; std::getline(file, line); isFirst = false) {
    if (line.ends_with('\r')) line.pop_back();
    // The reading goes on after a bad line, since &= evaluates its right side even when good is
    // already false.
    good &= readLine(ks, isFirst ? withoutByteOrderMark(line) : line);
  }
  // A file that exists but can't be opened yields no lines and counts as found and faulty.
  return {true, !good || file.bad()};
}

std::string quoted(const std::string& text) {
  if (text.find_first_of(" \t,/'\"") == std::string::npos) return text;
  std::string result = "\"";
  // Doubles each inner double quote, which ValueReader turns back into one: a"b is written as
  // "a""b".
  for (const char c : text) result.append(c == '"' ? 2 : 1, c);
  return result + '"';
}

/// The line that keeps an option; empty when it stands at its default.
std::string optionLine(const KSTTYPE& ks, int number) {
  const Option& o = option(number);
  // Options are numbered from 1, the arrays from 0.
  const int integer = ks.options.integers[number - 1];
  const double real = ks.options.reals[number - 1];
  // A hurdle is judged by its integer, the flag; its line then keeps the real value, and readLine
  // sets the flag to 1 again.
  if (o.kind == OptionKind::Real ? real == o.realDefault : integer == o.integerDefault) return {};
  const std::string name = std::string(o.name) + "=";
  if (number == opt::XSOLVR)
    return name + "  " + std::to_string(integer) + " " + quoted(ks.options.externalSolverLibrary) + "\n";
  if (o.kind == OptionKind::Integer) return name + "  " + std::to_string(integer) + "\n";
  const std::string field = generalField(real, 16, 8);
  double same;
  // The field is used only if ValueReader gets exactly the same double back from it; otherwise
  // numberText supplies the digits.
  return name + (ValueReader(field).next(same) && same == real ? field : "  " + numberText(real)) + "\n";
}

bool writeFile(const KSTTYPE& ks, const std::string& path) {
  AtomicFile replacement(path);
  std::ofstream file(replacement.path());
  file << HEADER << '\n';
  for (int number = 1; number <= OPTION_COUNT; ++number) file << optionLine(ks, number);
  // Closing first brings out errors of the last buffered text, so the test below sees them. After
  // a failed write there is no commit.
  file.close();
  return file && replacement.commit();
}

}  // namespace

ConfigurationRead readConfiguration(KSTTYPE& ks, std::string_view folder1, std::string_view folder2) {
  // Copied into strings, for the views needn't outlive this call and writeConfiguration may want
  // the folders much later.
  ks.objects->configurationFolders = {std::string(folder1), std::string(folder2)};
  ConfigurationRead result{false, false};
  for (const auto& [path, chosen] : places(folder1, folder2)) {
    // Places from the environment skip this check; files that merely lie in a folder have to pass
    // it.
    if (!chosen && !isTrustedFile(ks, path)) continue;
    const ConfigurationRead read = readFile(ks, path);
    result.found |= read.found;
    result.faulty |= read.faulty;
    // Only a file without errors ends the search. After a faulty one the next place is tried, and
    // its values replace those already set, but the result still reports the fault.
    if (read.found && !read.faulty && setLocation(ks, path)) return result;
  }
  // With no path stored, the next writeConfiguration searches the places anew instead of replacing
  // a faulty file directly.
  setLocation(ks, "");
  return result;
}

bool writeConfiguration(KSTTYPE& ks, std::string_view folder1, std::string_view folder2) {
  // A known path is the only one tried; if writing fails there, no other place gets a copy.
  if (ks.options.configurationPath[0] != '\0') return writeFile(ks, ks.options.configurationPath);
  const auto& known = ks.objects->configurationFolders;
  const bool isNamed = !folder1.empty() || !folder2.empty();
  for (const auto& [path, chosen] : isNamed ? places(folder1, folder2) : places(known[0], known[1]))
    if (writeFile(ks, path) && setLocation(ks, path)) return true;
  return false;
}

std::string_view configurationPlace(const KSTTYPE& ks) {
  return ks.options.configurationPath;
}

}  // namespace karst
