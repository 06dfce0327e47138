// Writes linear models row by row, as KARST reads them from files of type ntx:
//
//   MAX + 20 X + 30 Y
//   SUBJECT TO
//   CAP) + 1 X + 2 Y <= 120
//   END
//   GIN X
#include <charconv>
#include <cmath>

#include "links/nimba/files/model_files.h"
#include "links/nimba/rows/matrix.h"

namespace karst::nimba {

namespace {

constexpr size_t LINE_LENGTH = 100, LONGEST_NAME = 50;

// A name that begins with a digit, or with the keyword that ends the rows, gets an underscore in front.
std::string rowSyntaxName(std::string name) {
  name.resize(std::min(name.size(), LONGEST_NAME));
  for (char& c : name)
    if (c >= 'a' && c <= 'z') c -= 32;
  const bool isPlain = !name.empty() && (name[0] < '0' || name[0] > '9') && !name.starts_with("END");
  return isPlain ? name : "_" + name;
}

bool isAllowed(char c) {
  return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

class RowSyntaxWriter {
 public:
  RowSyntaxWriter(const ModelData& data, std::string& out) : data_(data), out_(out) {
    for (int i = 0; i < data.rows; ++i) rows_.push_back(rowSyntaxName(rowName(data, i)));
    for (int j = 0; j < data.columns; ++j) columns_.push_back(rowSyntaxName(columnName(data, j)));
    columns_.emplace_back("CONSTANT");
    rows_ = distinctNames(std::move(rows_), isAllowed);
    columns_ = distinctNames(std::move(columns_), isAllowed);
  }

  void write() {
    const SparseMatrix byRow = transposed(data_.matrix, data_.rows);
    // The syntax has no constant in the objective: a column that is fixed at 1 carries it.
    const int constant = data_.columns;
    out_ += data_.sense < 0 ? "MAX" : "MIN";
    for (int j = 0; j < data_.columns; ++j) term(data_.cost[j], j);
    if (data_.constant != 0) term(data_.constant, constant);
    out_ += "\nSUBJECT TO\n";
    for (int i = 0; i < data_.rows; ++i) {
      out_ += rows_[i] + ")";
      for (int k = byRow.start[i]; k < byRow.start[i + 1]; ++k) term(byRow.value[k], byRow.row[k]);
      if (byRow.start[i] == byRow.start[i + 1]) term(0, constant);
      out_ += data_.rowType[i] == 'L' ? " <= " : data_.rowType[i] == 'G' ? " >= " : " = ";
      number(data_.rhs[i]);
      out_ += '\n';
    }
    out_ += "END\n";
    for (int j = 0; j < data_.columns; ++j)
      if (data_.cost[j] != 0 || data_.matrix.start[j] < data_.matrix.start[j + 1]) declare(j);
    if (data_.constant != 0) out_ += "SLB " + columns_.back() + " 1\nSUB " + columns_.back() + " 1\n";
  }

 private:
  // The syntax has no exponents.
  void number(double value) {
    char text[400];
    out_.append(text, std::to_chars(text, text + sizeof text, value, std::chars_format::fixed).ptr);
  }

  void term(double coefficient, int column) {
    out_ += out_.size() - out_.rfind('\n') > LINE_LENGTH ? '\n' : ' ';
    out_ += coefficient < 0 ? "- " : "+ ";
    number(std::fabs(coefficient));
    out_ += " " + columns_[column];
  }

  void declare(int column) {
    const std::string& name = columns_[column];
    const double lower = data_.lower[column], upper = data_.upper[column];
    if (data_.columnType[column] != 'C') out_ += "GIN " + name + "\n";
    if (isInfinite(lower)) out_ += "FREE " + name + "\n";
    if (lower != 0 && !isInfinite(lower)) bound("SLB " + name + " ", lower);
    if (!isInfinite(upper)) bound("SUB " + name + " ", upper);
  }

  void bound(const std::string& declaration, double value) {
    out_ += declaration;
    number(value);
    out_ += '\n';
  }

  const ModelData& data_;
  std::string& out_;
  std::vector<std::string> rows_, columns_;  // the last column is the constant
};

}  // namespace

}  // namespace karst::nimba

extern "C" int NBwriteNIMBAFile(NBmodel* model, const char* file) {
  using namespace karst::nimba;
  return writeTextFile(model, file, [](const NBmodel& m, std::string& out) {
    const bool hasSets =
        !m.data.sets.empty() || !m.data.semiContinuous.empty() || !m.data.allDifferent.empty();
    if (isNonlinear(m) || hasSets || !m.data.matrices.empty() || !m.data.cones.empty())
      return int{NB_ERR_NO_LP_WRITER};
    RowSyntaxWriter(m.data, out).write();
    return int{NB_OK};
  });
}
