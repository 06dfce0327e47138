// Reads MPS files, in fixed columns and free. Besides the classic sections: OBJSENSE, OBJNAME, integer
// markers, quadratic sections, cones, special sets, and cardinality and all-different sets as further kinds
// of set.
#include <algorithm>
#include <array>
#include <cmath>
#include <tuple>
#include <unordered_map>

#include "links/nimba/files/model_files.h"

namespace karst::nimba {

namespace {

constexpr int OBJECTIVE = -1, FREE_ROW = -2;
constexpr int MOST_FIELDS = 6;

enum class Section {
  none,
  objectiveSense,
  objectiveName,
  rows,
  columns,
  rhs,
  ranges,
  bounds,
  sets,
  quadratic,
  triangle,
  rowQuadratic,
  cone,
  end
};

struct SectionName {
  const char* name;
  Section section;
};

constexpr SectionName SECTIONS[] = {
    {"OBJSENSE", Section::objectiveSense},
    {"OBJNAME", Section::objectiveName},
    {"ROWS", Section::rows},
    {"COLUMNS", Section::columns},
    {"RHS", Section::rhs},
    {"RANGES", Section::ranges},
    {"BOUNDS", Section::bounds},
    {"SOS", Section::sets},
    {"SETS", Section::sets},
    {"QUADOBJ", Section::triangle},
    {"QMATRIX", Section::quadratic},
    {"QSECTION", Section::quadratic},
    {"QCMATRIX", Section::rowQuadratic},
    {"CSECTION", Section::cone},
    {"ENDATA", Section::end},
};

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
    while (section_ != Section::end) {
      if (!lines_.next()) lines_.fail();  // cut off before its end mark
      std::string_view line = lines_.line();
      if (line.starts_with('*')) readNote(line);
      if (line.empty() || line[0] == '*') continue;
      if (line[0] != ' ' && line[0] != '\t') {
        startSection(line);
        continue;
      }
      count_ =
          atColumns_ ? splitAtColumns(line, field_.data()) : splitWords(line, field_.data(), MOST_FIELDS);
      if (count_ > MOST_FIELDS) lines_.fail();
      if (count_ > 0) readLine();
    }
    finish();
  }

 private:
  struct Column {
    std::string_view name;
    bool integer, lowerGiven = false, boundGiven = false, semiContinuous = false;
  };

  void readNote(std::string_view line) {
    if (line.starts_with(TITLE_NOTE)) data_.names.title = trimmed(line.substr(TITLE_NOTE.size()));
    negated_ |= line == MAXIMUM_NOTE;
    constantIsColumn_ |= line == CONSTANT_NOTE;
  }

  void startSection(std::string_view line) {
    count_ = splitWords(line, field_.data(), MOST_FIELDS);
    if (sameWord(field_[0], "NAME")) {
      if (count_ == 3 && sameWord(field_[2], "FREE")) line.remove_suffix(4);
      data_.names.title = trimmed(line.substr(4));
      return;
    }
    auto* found = std::find_if(std::begin(SECTIONS), std::end(SECTIONS),
                               [&](const SectionName& s) { return sameWord(field_[0], s.name); });
    if (found == std::end(SECTIONS)) lines_.fail();
    section_ = found->section;
    quadraticRow_ = OBJECTIVE;
    if (section_ == Section::cone) startCone();
    if (count_ < 2) return;
    if (section_ == Section::objectiveSense) readSense(field_[1]);
    if (section_ == Section::objectiveName) objectiveName_ = field_[1];
    if (section_ == Section::quadratic || section_ == Section::triangle || section_ == Section::rowQuadratic)
      quadraticRow_ = rowCalled(field_[1]);
  }

  void readLine() {
    switch (section_) {
      case Section::objectiveSense:
        return readSense(field_[0]);
      case Section::objectiveName:
        objectiveName_ = field_[0];
        return;
      case Section::rows:
        return readRow();
      case Section::columns:
        return readColumn();
      case Section::rhs:
        return readRowValues(data_.names.rhs, [&](int row, double v) { setRhs(row, v); });
      case Section::ranges:
        return readRowValues(data_.names.range, [&](int row, double v) { setRange(row, v); });
      case Section::bounds:
        return readBound();
      case Section::sets:
        return readSet();
      case Section::quadratic:
      case Section::triangle:
      case Section::rowQuadratic:
        return readQuadratic();
      case Section::cone:
        return readConeMember();
      default:
        lines_.fail();
    }
  }

  void readSense(std::string_view word) {
    if (sameWord(word, "MAX") || sameWord(word, "MAXIMIZE") || sameWord(word, "MAXIMISE"))
      data_.sense = -1;
    else if (sameWord(word, "MIN") || sameWord(word, "MINIMIZE") || sameWord(word, "MINIMISE"))
      data_.sense = 1;
    else
      lines_.fail();
  }

  // The first row of type N, or the one that OBJNAME names, is the objective; others of that type have no
  // limit and are left out.
  void readRow() {
    if (count_ != 2 || field_[0].size() != 1) lines_.fail();
    char type = char(field_[0][0] & ~0x20);
    int row;
    if (type == 'N') {
      bool wanted = objectiveName_.empty() ? !haveObjective_ : field_[1] == objectiveName_;
      row = wanted ? OBJECTIVE : FREE_ROW;
      if (wanted) {
        haveObjective_ = true;
        data_.names.objective = field_[1];
      }
    } else if (type == 'L' || type == 'E' || type == 'G') {
      row = int(data_.rowType.size());
      data_.rowType.push_back(type);
      data_.names.rows.emplace_back(field_[1]);
    } else {
      lines_.fail();
    }
    if (!rows_.emplace(field_[1], row).second) lines_.fail();
  }

  void readColumn() {
    if (count_ == 3 && field_[1] == "'MARKER'") {
      if (field_[2] == "'INTORG'")
        integers_ = true;
      else if (field_[2] == "'INTEND'")
        integers_ = false;
      else
        lines_.fail();
      return;
    }
    // A column's further lines may leave its name out.
    int named = count_ % 2;
    if (count_ < 2 || count_ > 5 || (!named && columns_.empty())) lines_.fail();
    if (named && (columns_.empty() || columns_.back().name != field_[0])) {
      if (!columnNumber_.emplace(field_[0], int(columns_.size())).second) lines_.fail();
      if (!columns_.empty()) data_.matrix.start.push_back(int(data_.matrix.row.size()));
      columns_.push_back({field_[0], integers_});
      data_.cost.push_back(0);
      lastColumn_.resize(data_.rowType.size() + 1, -1);
    }
    int column = int(columns_.size()) - 1;
    for (int k = named; k < count_; k += 2) {
      int row = rowCalled(field_[k]);
      double value = number(field_[k + 1]);
      if (row == FREE_ROW) continue;
      if (lastColumn_[row + 1] == column || isInfinite(value)) lines_.fail();
      lastColumn_[row + 1] = column;
      if (row == OBJECTIVE) {
        data_.cost[column] = value;
      } else if (value != 0) {
        data_.matrix.row.push_back(row);
        data_.matrix.value.push_back(value);
      }
    }
  }

  // Lines "set row value row value"; the set's name may be missing, and only the first set counts.
  template <class Store>
  void readRowValues(std::string& setName, Store store) {
    int first = count_ % 2;
    if (count_ < 2 || count_ > 5) lines_.fail();
    if (first && !isChosenSet(setName, field_[0])) return;
    for (int k = first; k < count_; k += 2) {
      int row = rowCalled(field_[k]);
      double value = number(field_[k + 1]);
      if (row != FREE_ROW) store(row, value);
    }
  }

  bool isChosenSet(std::string& setName, std::string_view name) {
    if (setName.empty()) setName = name;
    return setName == name;
  }

  void setRhs(int row, double value) {
    if (row == OBJECTIVE)
      data_.constant = -value;
    else
      at(data_.rhs, row) = value;
  }

  void setRange(int row, double value) {
    if (row != OBJECTIVE) ranges_.push_back({row, value, 0});
  }

  void readBound() {
    std::string_view type = field_[0];
    bool withoutValue =
        sameWord(type, "FR") || sameWord(type, "MI") || sameWord(type, "PL") || sameWord(type, "BV");
    int least = withoutValue ? 2 : 3;
    if (count_ < least || count_ > 4) lines_.fail();
    if (count_ > least && !isChosenSet(data_.names.bound, field_[1])) return;
    auto found = columnNumber_.find(field_[count_ > least ? 2 : 1]);
    if (found == columnNumber_.end()) lines_.fail();
    setBound(type, found->second, withoutValue ? 0 : number(field_[count_ - 1]));
  }

  void setBound(std::string_view type, int j, double value) {
    Column& column = columns_[j];
    double &lower = at(data_.lower, j), &upper = upperOf(j);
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
      closeSet();
      SpecialSet set{char(kind - std::begin(KINDS) + 1), 0, {}};
      if (set.type == 4 && (count_ != 3 || !parseNumber(field_[2], set.cardinality))) lines_.fail();
      data_.sets.push_back(std::move(set));
      members_ = &data_.sets.back().columns;
      return;
    }
    if (sameWord(field_[0], "AD") && count_ == 4) {
      closeSet();
      AllDifferent set;
      if (!parseNumber(field_[2], set.lower) || !parseNumber(field_[3], set.upper)) lines_.fail();
      data_.allDifferent.push_back(std::move(set));
      members_ = &data_.allDifferent.back().columns;
      return;
    }
    auto found = columnNumber_.find(field_[0]);
    if (!members_ || found == columnNumber_.end() || count_ > 2) lines_.fail();
    weights_.emplace_back(count_ == 2 ? number(field_[1]) : double(weights_.size()), found->second);
  }

  void closeSet() {
    std::stable_sort(weights_.begin(), weights_.end(), [](auto& a, auto& b) { return a.first < b.first; });
    for (auto& [weight, column] : weights_) members_->push_back(column);
    weights_.clear();
  }

  // Q of x'Qx / 2, given whole or as one triangle; in QUADOBJ sections always as one, whichever side of it an
  // entry stands on; in QCMATRIX sections Q of x'Qx, given whole.
  void readQuadratic() {
    if (count_ != 3 || quadraticRow_ == FREE_ROW) lines_.fail();
    auto first = columnNumber_.find(field_[0]), second = columnNumber_.find(field_[1]);
    double value = number(field_[2]);
    if (first == columnNumber_.end() || second == columnNumber_.end() || isInfinite(value)) lines_.fail();
    int i = first->second, j = second->second;
    if (section_ == Section::rowQuadratic && i == j) value *= 2;
    const bool mirrored = section_ == Section::quadratic && i > j;
    entries_.push_back({{quadraticRow_, std::min(i, j), std::max(i, j), value}, mirrored});
  }

  // "CSECTION name number QUAD" or RQUAD; the number has no meaning for these. Its members follow, one a
  // line.
  void startCone() {
    double number;
    if (count_ != 4 || !parseNumber(field_[2], number)) lines_.fail();
    const bool rotated = sameWord(field_[3], "RQUAD");
    if (!rotated && !sameWord(field_[3], "QUAD")) lines_.fail();
    cones_.push_back({{rotated ? 'R' : 'Q', std::string(field_[1]), {}}, lines_.number()});
  }

  void readConeMember() {
    const auto found = columnNumber_.find(field_[0]);
    if (count_ != 1 || found == columnNumber_.end()) lines_.fail();
    cones_.back().cone.columns.push_back(found->second);
  }

  void finish() {
    if (constantIsColumn_) takeConstant();
    data_.rows = int(data_.rowType.size());
    data_.columns = int(columns_.size());
    if (data_.columns) data_.matrix.start.push_back(int(data_.matrix.row.size()));
    data_.rhs.resize(data_.rows);
    data_.lower.resize(data_.columns);
    data_.upper.resize(data_.columns, NB_INFINITY);
    closeSet();
    for (int j = 0; j < data_.columns; ++j) {
      const Column& column = columns_[j];
      // Between markers a column without bounds is binary.
      if (column.integer && !column.boundGiven) data_.upper[j] = 1;
      bool binary = data_.lower[j] == 0 && data_.upper[j] == 1;
      data_.columnType.push_back(!column.integer ? 'C' : binary ? 'B' : 'I');
      data_.names.columns.emplace_back(column.name);
    }
    for (SemiContinuous& s : data_.semiContinuous) {
      s.lower = data_.lower[s.column];
      data_.lower[s.column] = 0;
    }
    mergeQuadratic();
    if (negated_) maximise();
    for (RowRange& range : ranges_) placeRange(range);
    loadRanges(data_, ranges_);
    for (FileCone& found : cones_)
      if (!addCone(data_, std::move(found.cone))) throw FileMistake{found.line};
  }

  // If the file was edited since, it may stay a column, which means the same.
  void takeConstant() {
    const size_t count = columns_.size();
    const auto isOne = [&](const std::vector<double>& bound) {
      return bound.size() == count && bound.back() == 1;
    };
    if (count == 0 || !isOne(data_.lower) || !isOne(data_.upper) ||
        data_.matrix.start.back() < int(data_.matrix.row.size()))
      return;
    data_.constant += data_.cost.back();
    columns_.pop_back();
    data_.cost.pop_back();
    if (!columns_.empty()) data_.matrix.start.pop_back();
    data_.lower.pop_back();
    data_.upper.pop_back();
  }

  void maximise() {
    data_.sense = -1;
    data_.constant = 0 - data_.constant;
    for (double& cost : data_.cost) cost = 0 - cost;
    for (QuadraticTerm& term : data_.quadratic)
      if (term.row == OBJECTIVE) term.coefficient = -term.coefficient;
  }

  void placeRange(RowRange& range) {
    double rhs = data_.rhs[range.row], width = range.lower;
    char type = data_.rowType[range.row];
    range.lower = type == 'L' || (type == 'E' && width < 0) ? rhs - std::fabs(width) : rhs;
    range.upper = type == 'G' || (type == 'E' && width > 0) ? rhs + std::fabs(width) : rhs;
  }

  void mergeQuadratic() {
    auto key = [](const Entry& e) {
      return std::tuple(e.term.row, e.term.column1, e.term.column2, e.mirrored);
    };
    std::stable_sort(entries_.begin(), entries_.end(),
                     [&](const Entry& a, const Entry& b) { return key(a) < key(b); });
    auto& terms = data_.quadratic;
    bool sameSide = true;
    for (const Entry& e : entries_) {
      bool same = !terms.empty() && terms.back().row == e.term.row &&
                  terms.back().column1 == e.term.column1 && terms.back().column2 == e.term.column2;
      if (!same) {
        terms.push_back(e.term);
        sameSide = e.mirrored;
        continue;
      }
      double& sum = terms.back().coefficient;
      sum += e.term.coefficient;
      // Both triangles given: the two halves of one term.
      if (e.mirrored != sameSide) sum /= 2;
    }
    std::erase_if(terms, [](const QuadraticTerm& t) { return t.coefficient == 0; });
  }

  int rowCalled(std::string_view name) {
    auto found = rows_.find(name);
    if (found == rows_.end()) lines_.fail();
    return found->second;
  }

  double number(std::string_view text) {
    double value;
    if (!parseNumber(text, value)) lines_.fail();
    return value;
  }

  static double& at(std::vector<double>& values, int i) {
    if (size_t(i) >= values.size()) values.resize(i + 1);
    return values[i];
  }

  double& upperOf(int j) {
    if (size_t(j) >= data_.upper.size()) data_.upper.resize(columns_.size(), NB_INFINITY);
    return data_.upper[j];
  }

  struct Entry {
    QuadraticTerm term;
    bool mirrored;  // in the triangle that the other one repeats
  };

  struct FileCone {
    Cone cone;
    int line;
  };

  LineReader lines_;
  bool atColumns_;
  ModelData& data_;
  Section section_ = Section::none;
  std::array<std::string_view, MOST_FIELDS> field_;
  int count_ = 0;

  std::unordered_map<std::string_view, int> rows_, columnNumber_;
  std::vector<Column> columns_;
  std::vector<int> lastColumn_;  // per row, the objective first: the column that named it last
  std::string_view objectiveName_;
  bool haveObjective_ = false, integers_ = false;
  bool negated_ = false, constantIsColumn_ = false;  // as its comments say
  std::vector<RowRange> ranges_;  // until the end, `lower` holds the range as the file states it
  int quadraticRow_ = OBJECTIVE;
  std::vector<Entry> entries_;
  std::vector<FileCone> cones_;
  std::vector<std::pair<double, int>> weights_;
  std::vector<int>* members_ = nullptr;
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
