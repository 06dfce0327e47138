#pragma once

#include <functional>
#include <ranges>
#include <string>
#include <string_view>
#include <vector>

#include "links/nimba/model.h"

// What the readers and writers of all model file formats share.
namespace karst::nimba {

// Thrown by readers; the line's own text is looked up when the mistake is reported.
struct FileMistake {
  int line;
};

// Steps through a text line by line, without copying.
class LineReader {
 public:
  explicit LineReader(std::string_view text) : rest_(text) {}

  bool next();
  std::string_view line() const { return line_; }  // without its end and without trailing blanks
  int number() const { return number_; }
  [[noreturn]] void fail() const { throw FileMistake{number_}; }

 private:
  std::string_view rest_, line_;
  int number_ = 0;
};

// Cuts at blanks and tabs; the words beyond `most` are counted only.
int splitWords(std::string_view line, std::string_view* words, int most);
std::string_view trimmed(std::string_view text);
bool sameWord(std::string_view word, std::string_view upperCase);  // case doesn't count
// Blanks take the place of line ends.
std::string oneLine(std::string text);

// The whole text must be the number. Infinity in words is 1e30.
bool parseNumber(std::string_view text, double& value);
bool parseNumber(std::string_view text, int& value);

// The shortest text that reads back as the same number.
void append(std::string& out, double value);
void append(std::string& out, int value);
inline void append(std::string& out, std::string_view text) {
  out += text;
}
inline void append(std::string& out, char letter) {
  out += letter;
}

// Appends words and numbers, each with a blank behind it; of a list, all items.
template <class Item>
void appendWords(std::string& out, const Item& item) {
  if constexpr (!std::is_convertible_v<Item, std::string_view> && std::ranges::range<Item>) {
    for (const auto& one : item) appendWords(out, one);
  } else {
    append(out, item);
    out += ' ';
  }
}
template <class... Items>
void appendLine(std::string& out, const Items&... items) {
  (appendWords(out, items), ...);
  out.back() = '\n';
}

// Lets `read` have the file's text; a mistake that it finds is kept for NBgetFileError.
int readTextFile(NBmodel* model, const char* file, const std::function<int(std::string_view)>& read);
// The same for a model: `parse` fills fresh data, which are then loaded.
int readModelFile(NBmodel* model, const char* file, bool fromCode,
                  const std::function<void(std::string_view, ModelData&)>& parse);
// `write` returns a result code and appends the text; nothing is written unless the code is 0.
int writeTextFile(NBmodel* model, const char* file,
                  const std::function<int(const NBmodel&, std::string&)>& write);

// Names that differ from each other and hold only characters that `allowed` accepts, others becoming "_".
std::vector<std::string> distinctNames(std::vector<std::string> names, bool (*allowed)(char));

// The names that a model's parts have in MPS files.
struct MpsNames {
  std::vector<std::string> rows, columns, cones;  // the objective stands before the rows
};
MpsNames mpsNames(const ModelData& data);
// The first file of a stochastic model states its objective as it is: the others refer to it.
enum class MpsUse { Whole, Stochastic };
void writeMps(const ModelData& data, bool fixed, MpsUse use, std::string& out);

// Other solvers always minimise, disagree about the sign of a constant, and want one word for a title. So
// files are written as all of them read them, and these comments tell our reader what they stand for.
inline constexpr std::string_view TITLE_NOTE = "* Title:";
inline constexpr std::string_view MAXIMUM_NOTE =
    "* A maximum: the objective stands here with its signs changed.";
inline constexpr std::string_view CONSTANT_NOTE = "* The last column is the constant of the objective.";

// Adds a member to a set, whose members files list with weights that order them.
void addMember(std::vector<int>& members, std::vector<double>& weights, int column, double weight);

// Adds a cone once the columns have their bounds, which it may raise to 0. False when its columns can't make
// such a cone.
bool addCone(ModelData& data, Cone cone);

}  // namespace karst::nimba
