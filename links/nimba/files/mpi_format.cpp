// The MPI format holds a model as its postfix code, in plain text:
//
//   KARST MPI 1
//   TITLE name                   all but COLUMNS, OBJECTIVE, ROWS and END may be missing
//   SENSE MIN | MAX
//   COLUMNS                      one a line: type (C, I, B), lower, upper, name
//   NUMBERS                      the constants that the code refers to
//   OBJECTIVE name               its code words on the next line
//   ROWS                         type (L, E, G) and name on one line, the row's code words on the next
//   START                        one a line: column, value to start from
//   SEMICONTINUOUS               one a line: column, lower, upper
//   SETS                         one a line: type (1 to 4), cardinality, columns
//   ALLDIFFERENT                 one a line: least value, greatest value, columns
//   CONES                        one a line: type (Q, R), count of columns, columns, name
//   END
//
// Columns count from 0. Names stand last on their lines, since they may hold blanks.
#include <algorithm>
#include <cmath>

#include "links/nimba/files/model_files.h"
#include "links/nimba/rows/code_writer.h"

namespace karst::nimba {

namespace {

constexpr std::string_view FIRST_LINE = "KARST MPI 1";

// ---- Writing

int writeMpi(const NBmodel& model, std::string& out) {
  const ModelData& data = model.data;
  const Instructions made = data.code.words.empty() ? makeCode(data) : Instructions();
  const Instructions& code = data.code.words.empty() ? made : data.code;

  appendLine(out, FIRST_LINE);
  appendLine(out, "TITLE", oneLine(data.names.title));
  appendLine(out, "SENSE", data.sense < 0 ? "MAX" : "MIN");
  appendLine(out, "COLUMNS");
  for (int j = 0; j < data.columns; ++j)
    appendLine(out, data.columnType[j], data.lower[j], data.upper[j], oneLine(columnName(data, j)));
  appendLine(out, "NUMBERS");
  for (const double number : code.numbers) appendLine(out, number);
  appendLine(out, "OBJECTIVE", oneLine(data.names.objective));
  appendLine(out, code.at(code.objective));
  appendLine(out, "ROWS");
  for (int i = 0; i < data.rows; ++i) {
    appendLine(out, data.rowType[i], oneLine(rowName(data, i)));
    appendLine(out, code.at(code.rows[i]));
  }
  if (!data.start.empty()) appendLine(out, "START");
  for (size_t j = 0; j < data.start.size(); ++j)
    if (!std::isnan(data.start[j])) appendLine(out, int(j), data.start[j]);
  if (!data.semiContinuous.empty()) appendLine(out, "SEMICONTINUOUS");
  for (const SemiContinuous& s : data.semiContinuous) appendLine(out, s.column, s.lower, s.upper);
  if (!data.sets.empty()) appendLine(out, "SETS");
  for (const SpecialSet& set : data.sets) appendLine(out, int(set.type), set.cardinality, set.columns);
  if (!data.allDifferent.empty()) appendLine(out, "ALLDIFFERENT");
  for (const AllDifferent& set : data.allDifferent) appendLine(out, set.lower, set.upper, set.columns);
  if (!data.cones.empty()) appendLine(out, "CONES");
  for (const Cone& cone : data.cones)
    appendLine(out, cone.type, int(cone.columns.size()), cone.columns, oneLine(cone.name));
  appendLine(out, "END");
  return 0;
}

// ---- Reading

class MpiReader {
 public:
  MpiReader(std::string_view text, ModelData& data) : lines_(text), data_(data) {}

  void read() {
    if (nextLine() != FIRST_LINE) lines_.fail();
    for (std::string_view line = nextLine(); line != "END"; line = nextLine()) {
      if (isSection(line)) {
        rest_ = line;
        section_ = word();
        if (section_ == "TITLE") data_.names.title = trimmed(rest_);
        if (section_ == "SENSE") data_.sense = word() == "MAX" ? -1 : 1;
        if (section_ == "OBJECTIVE") {
          data_.names.objective = trimmed(rest_);
          data_.code.objective = readCode();
        }
        continue;
      }
      rest_ = line;
      readLine();
    }
    data_.rows = int(data_.rowType.size());
  }

 private:
  static bool isSection(std::string_view line) {
    static constexpr std::string_view SECTIONS[] = {"TITLE",     "SENSE",        "COLUMNS", "NUMBERS",
                                                    "OBJECTIVE", "ROWS",         "START",   "SEMICONTINUOUS",
                                                    "SETS",      "ALLDIFFERENT", "CONES"};
    std::string_view first = line.substr(0, line.find(' '));
    return std::find(std::begin(SECTIONS), std::end(SECTIONS), first) != std::end(SECTIONS);
  }

  std::string_view nextLine() {
    if (!lines_.next()) lines_.fail();
    return lines_.line();
  }

  void readLine() {
    if (section_ == "COLUMNS") {
      char type = letter("CIB");
      data_.columnType.push_back(type);
      data_.lower.push_back(number<double>());
      data_.upper.push_back(number<double>());
      data_.names.columns.emplace_back(trimmed(rest_));
      ++data_.columns;
    } else if (section_ == "NUMBERS") {
      data_.code.numbers.push_back(number<double>());
    } else if (section_ == "ROWS") {
      data_.rowType.push_back(letter("LEG"));
      data_.names.rows.emplace_back(trimmed(rest_));
      data_.code.rows.push_back(readCode());
    } else if (section_ == "START") {
      data_.start.resize(data_.columns, std::nan(""));
      int j = column();
      data_.start[j] = number<double>();
    } else if (section_ == "SEMICONTINUOUS") {
      int j = column();
      semiContinuous_.resize(data_.columns);
      if (semiContinuous_[j]) lines_.fail();
      semiContinuous_[j] = true;
      double lower = number<double>();
      data_.semiContinuous.push_back({j, lower, number<double>()});
    } else if (section_ == "SETS") {
      int type = number<int>(), cardinality = number<int>();
      if (type < 1 || type > 4) lines_.fail();
      data_.sets.push_back({char(type), cardinality, columns()});
    } else if (section_ == "ALLDIFFERENT") {
      int lower = number<int>(), upper = number<int>();
      data_.allDifferent.push_back({lower, upper, columns()});
    } else if (section_ == "CONES") {
      Cone cone{letter("QR"), {}, {}};
      for (int left = number<int>(); left > 0; --left) cone.columns.push_back(column());
      if (!addCone(data_, std::move(cone))) lines_.fail();
      data_.cones.back().name = trimmed(rest_);
    } else {
      lines_.fail();
    }
  }

  CodeSpan readCode() {
    rest_ = nextLine();
    int start = int(data_.code.words.size());
    while (!trimmed(rest_).empty()) data_.code.words.push_back(number<int>());
    return {start, int(data_.code.words.size()) - start};
  }

  std::string_view word() {
    size_t begin = std::min(rest_.find_first_not_of(' '), rest_.size());
    size_t end = std::min(rest_.find(' ', begin), rest_.size());
    std::string_view found = rest_.substr(begin, end - begin);
    rest_.remove_prefix(end);
    return found;
  }

  template <class Number>
  Number number() {
    Number value;
    if (!parseNumber(word(), value)) lines_.fail();
    return value;
  }

  char letter(std::string_view allowed) {
    std::string_view found = word();
    if (found.size() != 1 || allowed.find(found[0]) == allowed.npos) lines_.fail();
    return found[0];
  }

  int column() {
    int j = number<int>();
    if (j < 0 || j >= data_.columns) lines_.fail();
    return j;
  }

  std::vector<int> columns() {
    std::vector<int> found;
    while (!trimmed(rest_).empty()) found.push_back(column());
    return found;
  }

  LineReader lines_;
  ModelData& data_;
  std::string_view section_, rest_;
  std::vector<bool> semiContinuous_;
};

}  // namespace

}  // namespace karst::nimba

extern "C" {

int NBwriteMPIFile(NBmodel* model, const char* file) {
  return karst::nimba::writeTextFile(model, file, karst::nimba::writeMpi);
}

int NBreadMPIFile(NBmodel* model, const char* file) {
  using namespace karst::nimba;
  return readModelFile(model, file, true,
                       [](std::string_view text, ModelData& data) { MpiReader(text, data).read(); });
}
}
