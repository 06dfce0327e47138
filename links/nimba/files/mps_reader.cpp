// Reads MPS files, in fixed columns and free. Besides the classic sections: OBJSENSE, OBJNAME, integer
// markers, quadratic sections, cones, special sets, and cardinality and all-different sets as further kinds
// of set.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "links/nimba/files/model_files.h"
#include "links/nimba/rows/matrix.h"

namespace karst::nimba {

namespace {

constexpr int OBJECTIVE = -1, FREE_ROW = -2;
constexpr int MOST_FIELDS = 6;

// Cuts a line into its fields. Names in fixed columns may hold blanks; a third or fifth field that starts
// with "$" starts a comment.
int splitAtColumns(std::string_view line, std::string_view* fields) {
  static constexpr std::pair<size_t, size_t> PLACES[MOST_FIELDS] = {{1, 2},   {4, 8},  {14, 8},
                                                                    {24, 12}, {39, 8}, {49, 12}};
  int count = 0;
  for (auto [start, length] : PLACES) {
    std::string_view field = start < line.size() ? trimmed(line.substr(start, length)) : std::string_view();
    if (field.starts_with('$') && (start == 14 || start == 39)) break;
    if (!field.empty()) fields[count++] = field;
  }
  return count;
}

class MpsReader {
 public:
  MpsReader(std::string_view text, bool atColumns, ModelData& data)
      : lines_(text), atColumns_(atColumns), data_(data) {}

  void read() {
    for (;;) {
      if (!lines_.next()) lines_.fail();  // cut off before its end mark
      const std::string_view line = lines_.line();
      if (line.starts_with('*')) readNote(line);
      if (line.empty() || line[0] == '*') continue;
      const bool isHead = line[0] != ' ' && line[0] != '\t';
      count_ = atColumns_ && !isHead ? splitAtColumns(line, field_.data())
                                     : splitWords(line, field_.data(), MOST_FIELDS);
      if (isHead && sameWord(field_[0], "ENDATA")) break;
      if (isHead) {
        startSection(line);
        continue;
      }
      if (count_ > MOST_FIELDS || !section_) lines_.fail();
      if (count_ > 0) (this->*section_->readLine)();
    }
    finish();
  }

 private:
  struct Section {
    const char* name;
    void (MpsReader::*readLine)();
    void (MpsReader::*readHead)() = nullptr;  // what stands behind the name
  };

  struct Column {
    bool integer, lowerGiven = false, boundGiven = false, semiContinuous = false;
    int mentions = 0;  // behind the section COLUMNS
  };

  void readNote(std::string_view line) {
    if (line.starts_with(TITLE_NOTE)) data_.names.title = trimmed(line.substr(TITLE_NOTE.size()));
    negated_ |= line == MAXIMUM_NOTE;
    constantIsColumn_ |= line == CONSTANT_NOTE;
  }

  void startSection(std::string_view line) {
    if (sameWord(field_[0], "NAME")) {
      if (count_ == 3 && sameWord(field_[2], "FREE")) line.remove_suffix(4);
      data_.names.title = trimmed(line.substr(4));
      return;
    }
    static constexpr Section SECTIONS[] = {
        {"OBJSENSE", &MpsReader::readSense, &MpsReader::readSense},
        {"OBJNAME", &MpsReader::readObjectiveName, &MpsReader::readObjectiveName},
        {"ROWS", &MpsReader::readRow},
        {"COLUMNS", &MpsReader::readColumn},
        {"RHS", &MpsReader::readRhs},
        {"RANGES", &MpsReader::readRange},
        {"BOUNDS", &MpsReader::readBound},
        {"SOS", &MpsReader::readSet},
        {"SETS", &MpsReader::readSet},
        {"QUADOBJ", &MpsReader::readTriangle, &MpsReader::readQuadraticRow},
        {"QMATRIX", &MpsReader::readMatrix, &MpsReader::readQuadraticRow},
        {"QSECTION", &MpsReader::readMatrix, &MpsReader::readQuadraticRow},
        {"QCMATRIX", &MpsReader::readRowMatrix, &MpsReader::readQuadraticRow},
        {"CSECTION", &MpsReader::readConeMember, &MpsReader::startCone},
    };
    section_ = std::find_if(std::begin(SECTIONS), std::end(SECTIONS),
                            [&](const Section& s) { return sameWord(field_[0], s.name); });
    if (section_ == std::end(SECTIONS)) lines_.fail();
    if (!section_->readHead) return;
    --count_;
    std::rotate(field_.begin(), field_.begin() + 1, field_.end());
    (this->*section_->readHead)();
  }

  // Sense and name of the objective stand behind the section's name or on the next line.
  void readSense() {
    const std::string_view word = field_[0];
    if (count_ == 0) return;
    if (sameWord(word, "MAX") || sameWord(word, "MAXIMIZE") || sameWord(word, "MAXIMISE"))
      data_.sense = -1;
    else if (sameWord(word, "MIN") || sameWord(word, "MINIMIZE") || sameWord(word, "MINIMISE"))
      data_.sense = 1;
    else
      lines_.fail();
  }

  void readObjectiveName() {
    if (count_ > 0) objectiveName_ = field_[0];
  }

  // The first row of type N, or the one that OBJNAME names, is the objective; others of that type have no
  // limit and are left out.
  void readRow() {
    if (count_ != 2 || field_[0].size() != 1) lines_.fail();
    const char type = char(field_[0][0] & ~0x20);
    int row = FREE_ROW;
    if (type == 'L' || type == 'E' || type == 'G') {
      row = data_.rows++;
      data_.rowType.push_back(type);
      data_.rhs.push_back(0);
      lastColumn_.push_back(-1);
      data_.names.rows.emplace_back(field_[1]);
    } else if (type != 'N') {
      lines_.fail();
    } else if (objectiveName_.empty() ? !haveObjective_ : field_[1] == objectiveName_) {
      row = OBJECTIVE;
      haveObjective_ = true;
      data_.names.objective = field_[1];
    }
    if (!rows_.emplace(field_[1], row).second) lines_.fail();
  }

  void readColumn() {
    if (count_ == 3 && field_[1] == "'MARKER'") {
      integers_ = field_[2] == "'INTORG'";
      if (!integers_ && field_[2] != "'INTEND'") lines_.fail();
      return;
    }
    // A column's further lines may leave its name out.
    const int named = count_ % 2;
    if (count_ < 2 || count_ > 5 || (!named && columns_.empty())) lines_.fail();
    if (named && (columns_.empty() || data_.names.columns.back() != field_[0])) startColumn(field_[0]);
    const int column = data_.columns - 1;
    for (int k = named; k < count_; k += 2) {
      const int row = rowCalled(field_[k]);
      const double value = number(field_[k + 1]);
      if (row == FREE_ROW) continue;
      if (lastColumn_[row + 1] == column || isInfinite(value)) lines_.fail();
      lastColumn_[row + 1] = column;
      if (row == OBJECTIVE) {
        data_.cost[column] = value;
      } else if (value != 0) {
        data_.matrix.row.push_back(row);
        data_.matrix.value.push_back(value);
        ++data_.matrix.start.back();
      }
    }
  }

  void startColumn(std::string_view name) {
    if (!columnNumber_.emplace(name, data_.columns++).second) lines_.fail();
    columns_.push_back({integers_});
    data_.names.columns.emplace_back(name);
    data_.cost.push_back(0);
    data_.lower.push_back(0);
    data_.upper.push_back(NB_INFINITY);
    data_.matrix.start.push_back(data_.matrix.start.back());
  }

  // Lines "set row value row value"; the set's name may be missing, and only the first set counts.
  template <class Store>
  void readRowValues(std::string& setName, Store store) {
    const int first = count_ % 2;
    if (count_ < 2 || count_ > 5) lines_.fail();
    if (first && !isChosenSet(setName, field_[0])) return;
    for (int k = first; k < count_; k += 2) {
      const int row = rowCalled(field_[k]);
      const double value = number(field_[k + 1]);
      if (row != FREE_ROW) store(row, value);
    }
  }

  bool isChosenSet(std::string& setName, std::string_view name) {
    if (setName.empty()) setName = name;
    return setName == name;
  }

  void readRhs() {
    readRowValues(data_.names.rhs, [&](int row, double value) {
      if (row == OBJECTIVE)
        data_.constant = -value;
      else
        data_.rhs[row] = value;
    });
  }

  void readRange() {
    readRowValues(data_.names.range, [&](int row, double value) {
      if (row != OBJECTIVE) ranges_[row] = value;
    });
  }

  void readBound() {
    const std::string_view type = field_[0];
    const bool withoutValue =
        sameWord(type, "FR") || sameWord(type, "MI") || sameWord(type, "PL") || sameWord(type, "BV");
    const int least = withoutValue ? 2 : 3;
    if (count_ < least || count_ > 4) lines_.fail();
    if (count_ > least && !isChosenSet(data_.names.bound, field_[1])) return;
    setBound(type, columnCalled(field_[count_ > least ? 2 : 1]),
             withoutValue ? 0 : number(field_[count_ - 1]));
  }

  void setBound(std::string_view type, int j, double value) {
    Column& column = columns_[j];
    double &lower = data_.lower[j], &upper = data_.upper[j];
    column.boundGiven = true;
    if (sameWord(type, "LI") || sameWord(type, "UI") || sameWord(type, "BV")) column.integer = true;
    if (sameWord(type, "UP") || sameWord(type, "UI")) {
      upper = value;
      // An upper limit below 0 frees a column that has no lower limit of its own.
      if (value < 0 && lower == 0 && !column.lowerGiven) lower = -NB_INFINITY;
    } else if (sameWord(type, "LO") || sameWord(type, "LI")) {
      lower = value;
      column.lowerGiven = true;
    } else if (sameWord(type, "FX")) {
      lower = upper = value;
    } else if (sameWord(type, "FR")) {
      lower = -NB_INFINITY, upper = NB_INFINITY;
    } else if (sameWord(type, "MI")) {
      lower = -NB_INFINITY;
    } else if (sameWord(type, "PL")) {
      upper = NB_INFINITY;
    } else if (sameWord(type, "BV")) {
      lower = 0, upper = 1;
    } else if (sameWord(type, "SC")) {
      if (column.semiContinuous) lines_.fail();
      column.semiContinuous = true;
      data_.semiContinuous.push_back({j, 0, value == 0 ? NB_INFINITY : value});
    } else {
      lines_.fail();
    }
  }

  // A set starts with "S1 name" (S2, S3; CD name most; AD name low high); its members follow, one a line with
  // a weight that orders them, or in the order of the file.
  void readSet() {
    static constexpr std::string_view KINDS[] = {"S1", "S2", "S3", "CD"};
    double weight;
    auto* kind = std::find_if(std::begin(KINDS), std::end(KINDS),
                              [&](std::string_view k) { return sameWord(field_[0], k); });
    if (kind != std::end(KINDS) && count_ >= 2 && !parseNumber(field_[1], weight)) {
      SpecialSet set{char(kind - std::begin(KINDS) + 1), 0, {}};
      if (set.type == 4 && (count_ != 3 || !parseNumber(field_[2], set.cardinality))) lines_.fail();
      data_.sets.push_back(std::move(set));
      startMembers(data_.sets.back().columns);
    } else if (sameWord(field_[0], "AD") && count_ == 4) {
      AllDifferent set;
      if (!parseNumber(field_[2], set.lower) || !parseNumber(field_[3], set.upper)) lines_.fail();
      data_.allDifferent.push_back(std::move(set));
      startMembers(data_.allDifferent.back().columns);
    } else {
      if (!members_ || count_ > 2) lines_.fail();
      const double place = count_ == 2 ? number(field_[1]) : double(weights_.size());
      addMember(*members_, weights_, columnCalled(field_[0]), place);
    }
  }

  void startMembers(std::vector<int>& members) {
    members_ = &members;
    weights_.clear();
  }

  // Quadratic sections of a row name it behind their own name.
  void readQuadraticRow() { quadraticRow_ = count_ > 0 ? rowCalled(field_[0]) : OBJECTIVE; }

  // Q of x'Qx / 2, given whole or as one triangle.
  void readMatrix() { addProduct(false, 1); }
  // One triangle of it, whichever side of the diagonal an entry stands on.
  void readTriangle() { addProduct(true, 1); }
  // Q of x'Qx, given whole.
  void readRowMatrix() { addProduct(true, 2); }

  void addProduct(bool isTriangle, double diagonalFactor) {
    if (count_ != 3 || quadraticRow_ == FREE_ROW) lines_.fail();
    const int i = columnCalled(field_[0]), j = columnCalled(field_[1]);
    const double value = number(field_[2]);
    if (isInfinite(value)) lines_.fail();
    Halves& halves = products_[{quadraticRow_, std::min(i, j), std::max(i, j)}];
    (isTriangle || i <= j ? halves.above : halves.below) += i == j ? diagonalFactor * value : value;
  }

  // "CSECTION name number QUAD" or RQUAD; the number has no meaning for these. Its members follow, one a
  // line.
  void startCone() {
    double number;
    if (count_ != 3 || !parseNumber(field_[1], number)) lines_.fail();
    const bool rotated = sameWord(field_[2], "RQUAD");
    if (!rotated && !sameWord(field_[2], "QUAD")) lines_.fail();
    cones_.push_back({{rotated ? 'R' : 'Q', std::string(field_[0]), {}}, lines_.number()});
  }

  void readConeMember() {
    if (count_ != 1) lines_.fail();
    cones_.back().cone.columns.push_back(columnCalled(field_[0]));
  }

  void finish() {
    if (constantIsColumn_) takeConstant();
    for (int j = 0; j < data_.columns; ++j) {
      const Column& column = columns_[j];
      // Between markers a column without bounds is binary.
      if (column.integer && !column.boundGiven) data_.upper[j] = 1;
      const bool binary = data_.lower[j] == 0 && data_.upper[j] == 1;
      data_.columnType.push_back(!column.integer ? 'C' : binary ? 'B' : 'I');
    }
    for (SemiContinuous& s : data_.semiContinuous) s.lower = std::exchange(data_.lower[s.column], 0);
    for (const auto& [place, halves] : products_) {
      const auto [row, first, second] = place;
      double sum = halves.above + halves.below;
      if (halves.above != 0 && halves.below != 0) sum /= 2;  // the whole matrix has each product twice
      if (sum != 0) data_.quadratic.push_back({row, first, second, sum});
    }
    if (negated_) maximise();
    if (!ranges_.empty()) splitRanges();
    for (FileCone& found : cones_)
      if (!addCone(data_, std::move(found.cone))) throw FileMistake{found.line};
  }

  // If the file was edited since, it may stay a column, which means the same.
  void takeConstant() {
    const auto isOne = [](const std::vector<double>& bounds) {
      return !bounds.empty() && bounds.back() == 1;
    };
    const std::vector<int>& start = data_.matrix.start;
    if (!isOne(data_.lower) || !isOne(data_.upper) || columns_.back().mentions > 1 ||
        start[data_.columns - 1] < start.back())
      return;
    data_.constant += data_.cost.back();
    --data_.columns;
    data_.cost.pop_back();
    data_.lower.pop_back();
    data_.upper.pop_back();
    data_.names.columns.pop_back();
    data_.matrix.start.pop_back();
  }

  void maximise() {
    data_.sense = -1;
    data_.constant = 0 - data_.constant;
    for (double& cost : data_.cost) cost = 0 - cost;
    for (QuadraticTerm& term : data_.quadratic)
      if (term.row == OBJECTIVE) term.coefficient = -term.coefficient;
  }

  // The model has single limits only, so a row between two of them takes the lower one and a copy of it the
  // upper one.
  void splitRanges() {
    std::vector<int> copyOf(data_.rows, -1);
    for (const auto& [row, width] : ranges_) {
      const char type = data_.rowType[row];
      const double rhs = data_.rhs[row], size = std::fabs(width);
      const double lower = type == 'L' || (type == 'E' && width < 0) ? rhs - size : rhs;
      const double upper = type == 'G' || (type == 'E' && width > 0) ? rhs + size : rhs;
      data_.rowType[row] = lower == upper ? 'E' : 'G';
      data_.rhs[row] = lower;
      if (lower == upper) continue;
      copyOf[row] = data_.rows++;
      data_.rowType.push_back('L');
      data_.rhs.push_back(upper);
      data_.names.rows.push_back(data_.names.rows[row] + "_UP");
    }
    const SparseMatrix given = std::move(data_.matrix);
    data_.matrix = columnWise(data_.columns, [&](auto take) {
      for (int j = 0; j < data_.columns; ++j)
        for (const bool copies : {false, true})
          for (int k = given.start[j]; k < given.start[j + 1]; ++k)
            if (const int row = copies ? copyOf[given.row[k]] : given.row[k]; row >= 0)
              take(row, j, given.value[k]);
    });
    for (size_t k = 0, count = data_.quadratic.size(); k < count; ++k) {
      QuadraticTerm term = data_.quadratic[k];
      if (term.row == OBJECTIVE || copyOf[term.row] < 0) continue;
      term.row = copyOf[term.row];
      data_.quadratic.push_back(term);
    }
    std::ranges::stable_sort(data_.quadratic, {}, &QuadraticTerm::row);
  }

  int find(const std::unordered_map<std::string_view, int>& numbers, std::string_view name) const {
    const auto found = numbers.find(name);
    if (found == numbers.end()) lines_.fail();
    return found->second;
  }
  int rowCalled(std::string_view name) const { return find(rows_, name); }
  int columnCalled(std::string_view name) {
    const int column = find(columnNumber_, name);
    ++columns_[column].mentions;
    return column;
  }

  double number(std::string_view text) const {
    double value;
    if (!parseNumber(text, value)) lines_.fail();
    return value;
  }

  // What the file says of a product on either side of the matrix's diagonal.
  struct Halves {
    double above = 0, below = 0;
  };

  struct FileCone {
    Cone cone;
    int line;
  };

  LineReader lines_;
  bool atColumns_;
  ModelData& data_;
  const Section* section_ = nullptr;
  std::array<std::string_view, MOST_FIELDS> field_;
  int count_ = 0;

  std::unordered_map<std::string_view, int> rows_, columnNumber_;
  std::vector<Column> columns_;
  std::vector<int> lastColumn_{-1};  // per row, the objective first: the column that named it last
  std::string_view objectiveName_;
  bool haveObjective_ = false, integers_ = false;
  bool negated_ = false, constantIsColumn_ = false;  // as its comments say
  std::map<int, double> ranges_;                     // by row, as the file states them
  int quadraticRow_ = OBJECTIVE;
  std::map<std::tuple<int, int, int>, Halves> products_;  // by row and columns
  std::vector<FileCone> cones_;
  std::vector<int>* members_ = nullptr;  // of the last set
  std::vector<double> weights_;          // theirs
};

// Many programs don't keep to the columns in files called fixed, so these are cut at blanks first; strict
// columns are needed only for names that hold blanks.
void readMps(std::string_view text, bool fixed, ModelData& data) {
  try {
    MpsReader(text, false, data).read();
  } catch (const FileMistake& mistake) {
    if (!fixed) throw;
    data = {};
    try {
      MpsReader(text, true, data).read();
    } catch (const FileMistake&) {
      throw mistake;
    }
  }
}

}  // namespace

}  // namespace karst::nimba

extern "C" int NBreadMPSFile(NBmodel* model, const char* file, int format) {
  using namespace karst::nimba;
  return readModelFile(model, file, false,
                       [&](std::string_view text, ModelData& data) { readMps(text, format == 1, data); });
}
