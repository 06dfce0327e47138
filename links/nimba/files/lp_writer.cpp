// Writes linear and quadratic models in the LP text format.
#include <algorithm>
#include <cmath>
#include <utility>

#include "links/nimba/files/lp_vocabulary.h"
#include "links/nimba/files/model_files.h"
#include "links/nimba/rows/matrix.h"

namespace karst::nimba {

namespace {

// Checked before a term is added, so a line can run over by the length of one term.
constexpr size_t LINE_LENGTH = 100;

// A name must not read as a number, a section or an infinity.
std::string lpName(std::string name) {
  // "bin" becomes "_bin" and "2x" becomes "_2x". No reserved word has an underscore, so those that
  // distinctNames puts in afterwards for other characters can't make a name reserved again.
  bool reserved = name.empty() || (name[0] >= '0' && name[0] <= '9') || name[0] == '.' ||
                  sameWord(name, "FREE") || sameWord(name, "INF") || sameWord(name, "INFINITY") ||
                  std::any_of(std::begin(LP_KEYWORDS), std::end(LP_KEYWORDS),
                              [&](const LpKeyword& k) { return sameWord(name, k.name); });
  return reserved ? "_" + name : name;
}

class LpWriter {
 public:
  // The objective and the rows are made distinct together, the columns apart from them, so a
  // column may share its name with a row. The matrix is turned round once, as writeRow needs the
  // terms row by row.
  LpWriter(const ModelData& data, std::string& out)
      : data_(data), out_(out), byRow_(transposed(data.matrix, data.rows)) {
    std::vector<std::string> names;
    names.push_back(lpName(data.names.objective.empty() ? "COST" : data.names.objective));
    for (int i = 0; i < data.rows; ++i) names.push_back(lpName(rowName(data, i)));
    rows_ = distinctNames(std::move(names), isLpNameCharacter);
    names.clear();
    for (int j = 0; j < data.columns; ++j) names.push_back(lpName(columnName(data, j)));
    columns_ = distinctNames(std::move(names), isLpNameCharacter);
  }

  void write() {
    out_ += data_.sense < 0 ? "Maximize\n" : "Minimize\n";
    writeObjective();
    out_ += "Subject To\n";
    for (int i = 0; i < data_.rows; ++i) writeRow(i);
    writeBounds();
    // A column that isn't continuous goes into exactly one of the two sections, depending on
    // isBinary.
    writeColumns("Generals\n", [&](int j) { return data_.columnType[j] != 'C' && !isBinary(j); });
    writeColumns("Binaries\n", [&](int j) { return isBinary(j); });
    std::vector<bool> semi(data_.columns);
    for (const SemiContinuous& s : data_.semiContinuous) semi[s.column] = true;
    writeColumns("Semi-Continuous\n", [&](int j) { return semi[j]; });
    writeSets();
    out_ += "End\n";
  }

 private:
  // A binary column fixed by its bounds is written as an integer one with those bounds.
  bool isBinary(int j) const {
    return data_.columnType[j] == 'B' && data_.lower[j] == 0 && data_.upper[j] == 1;
  }

  void startLine(const std::string& label) {
    lineStart_ = out_.size();
    out_ += " " + label + ":";
  }

  void sign(double value) {
    // Breaking in front of the sign makes the new line begin with + or -, so a column name never
    // comes first there, where the reader looks for sections.
    if (out_.size() - lineStart_ > LINE_LENGTH) {
      out_ += "\n ";
      lineStart_ = out_.size();
    }
    out_ += value < 0 ? " - " : " + ";
  }

  void term(double coefficient, int column) {
    sign(coefficient);
    append(out_, std::fabs(coefficient));
    out_ += ' ';
    out_ += columns_[column];
  }

  void quadraticTerms(int row) {
    // Relies on the quadratic terms being sorted by row, with those of the objective under row -1.
    auto inRow = std::equal_range(data_.quadratic.begin(), data_.quadratic.end(), QuadraticTerm{row, 0, 0, 0},
                                  [](auto& a, auto& b) { return a.row < b.row; });
    if (inRow.first == inRow.second) return;
    // In the objective the bracket is halved, by custom.
    double scale = row < 0 ? 2 : 1;
    out_ += " + [";
    for (auto q = inRow.first; q != inRow.second; ++q) {
      bool square = q->column1 == q->column2;
      // The model's coefficient of a square counts half, that of a product in full. A square with
      // 6 is written as 3 x ^ 2 in a row, and in the objective as 6 x ^ 2 inside a bracket that is
      // divided by 2.
      term(scale * (square ? q->coefficient / 2 : q->coefficient), q->column1);
      out_ += square ? std::string(" ^ 2") : " * " + columns_[q->column2];
    }
    out_ += row < 0 ? " ] / 2" : " ]";
  }

  // Names every column, so that the order of the columns is kept.
  void writeObjective() {
    startLine(rows_[0]);
    for (int j = 0; j < data_.columns; ++j) term(data_.cost[j], j);
    quadraticTerms(-1);
    if (data_.constant != 0) {
      sign(data_.constant);
      append(out_, std::fabs(data_.constant));
    }
    out_ += '\n';
  }

  void writeRow(int row) {
    startLine(rows_[row + 1]);
    // In the transposed matrix the row array holds columns.
    for (int k = byRow_.start[row]; k < byRow_.start[row + 1]; ++k) term(byRow_.value[k], byRow_.row[k]);
    quadraticTerms(row);
    char type = data_.rowType[row];
    // A number alone before the relation would read as the row's lower limit.
    if (out_.back() == ':') out_ += data_.columns ? " 0 " + columns_[0] : std::string(" 0");
    out_ += type == 'L' ? " <= " : type == 'G' ? " >= " : " = ";
    append(out_, data_.rhs[row]);
    out_ += '\n';
  }

  void writeBounds() {
    out_ += "Bounds\n";
    std::vector<double> lower = data_.lower, upper = data_.upper;
    for (const SemiContinuous& s : data_.semiContinuous) {
      // Puts together what the reader takes apart: an entry with 2 and 9 on a column with 0 and
      // infinity is written as 2 <= x <= 9, and reading moves these back to the entry.
      lower[s.column] = std::max(s.lower, lower[s.column]);
      upper[s.column] = std::min(s.upper, upper[s.column]);
    }
    // Both bounds are written for every column, so nothing depends on the defaults of whoever
    // reads the file.
    for (int j = 0; j < data_.columns; ++j) {
      out_ += ' ';
      limit(lower[j]);
      out_ += " <= " + columns_[j] + " <= ";
      limit(upper[j]);
      out_ += '\n';
    }
  }

  void limit(double value) {
    if (isInfinite(value))
      out_ += value < 0 ? "-inf" : "inf";
    else
      append(out_, value);
  }

  // The title goes out with the first wanted column and is then emptied, so a section without
  // columns isn't written at all.
  template <class Wanted>
  void writeColumns(const char* title, Wanted wanted) {
    for (int j = 0; j < data_.columns; ++j) {
      if (!wanted(j)) continue;
      out_ += std::exchange(title, "");
      out_ += " " + columns_[j] + "\n";
    }
  }

  void writeSets() {
    if (!data_.sets.empty()) out_ += "SOS\n";
    int number = 0;
    for (const SpecialSet& set : data_.sets) {
      // Gives lines such as "SET1: S2:: x:1 y:2". The model keeps only the order of the members,
      // so their positions serve as weights, and the reader's sorting by weight restores that
      // order.
      out_ += " SET" + std::to_string(++number) + ": S" + std::to_string(set.type) + "::";
      for (size_t k = 0; k < set.columns.size(); ++k)
        out_ += " " + columns_[set.columns[k]] + ":" + std::to_string(k + 1);
      out_ += '\n';
    }
  }

  const ModelData& data_;
  std::string& out_;
  // Because of the objective, row i has its name at i + 1.
  std::vector<std::string> rows_, columns_;  // the objective stands before the rows
  const SparseMatrix byRow_;
  size_t lineStart_ = 0;
};

// Turns down what the format written here has no place for, sets of type 4 included, before
// anything is added to out. writeTextFile opens the file only after a code of 0, so a refused
// model leaves an existing file untouched.
int writeLp(const NBmodel& model, std::string& out) {
  bool cardinality = std::any_of(model.data.sets.begin(), model.data.sets.end(),
                                 [](const SpecialSet& s) { return s.type == 4; });
  if (model.nonlinear || cardinality || !model.data.allDifferent.empty() || !model.data.matrices.empty() ||
      !model.data.cones.empty())
    return NB_ERR_NO_LP_WRITER;
  LpWriter(model.data, out).write();
  return 0;
}

}  // namespace

}  // namespace karst::nimba

extern "C" {

int NBwriteLPFile(NBmodel* model, const char* file) {
  return karst::nimba::writeModelFile(model, file, karst::nimba::writeLp);
}

// The same LP text under another function name, with the same refusals.
int NBwriteNIMBAFile(NBmodel* model, const char* file) {
  return NBwriteLPFile(model, file);
}
}
