// Writes MPS files that the reader of this folder takes back without loss.
#include <algorithm>

#include "links/nimba/files/model_files.h"

namespace karst::nimba {

namespace {

// Members are initialised in the order of their declaration: `negated_` reads `whole_`, and
// `fixed_` reads `names_`, so moving one of these declarations can make it read a member that is
// not set yet. Model and output are held by reference and must outlive the writer.
class MpsWriter {
 public:
  MpsWriter(const ModelData& data, bool fixed, MpsUse use, std::string& out)
      : data_(data),
        whole_(use == MpsUse::Whole),
        negated_(whole_ && data.sense < 0),
        out_(out),
        names_(mpsNames(data)),
        fixed_(fixed && fitsColumns()) {}

  void write() {
    writeHead();
    writeRows();
    writeColumns();
    writeRhs();
    writeBounds();
    writeSets();
    writeQuadratic();
    writeCones();
    out_ += "ENDATA\n";
  }

 private:
  // One row or column name of nine characters turns the entire output to free format, as it would
  // overrun its field. The objective's name is checked too, cone names are not.
  bool fitsColumns() const {
    const auto isShort = [](const std::string& name) { return name.size() <= 8; };
    return std::ranges::all_of(names_.rows, isShort) && std::ranges::all_of(names_.columns, isShort);
  }

  void writeHead() {
    const std::string title = oneLine(data_.names.title);
    if (!whole_ || fixed_) {
      out_ += "NAME          " + title + "\n";
    } else {
      // The title goes into a free header as one word: "Big plan" becomes "Big_plan", and a note
      // keeps the original. An empty title differs from MODEL, so it gets a note too.
      std::string word = title.empty() ? "MODEL" : title;
      std::ranges::replace(word, ' ', '_');
      out_ += "NAME " + word + " FREE\n";
      if (word != title) out_.append(TITLE_NOTE).append(" " + title) += '\n';
    }
    if (negated_) out_.append(MAXIMUM_NOTE) += '\n';
    if (whole_ && data_.constant != 0) out_.append(CONSTANT_NOTE) += '\n';
    if (data_.sense < 0 && !negated_) out_ += "OBJSENSE\n    MAX\n";
  }

  // Subtracting from 0 keeps a zero cost at 0, where a minus sign would make it -0.
  double inObjective(double value) const { return negated_ ? 0 - value : value; }

  const std::string& rowAt(int row) const { return names_.rows[row + 1]; }

  // `start` is where the line begins in the output. A field that already reaches `width` still
  // gets one space, as every field does in free format, so neighbours stay apart.
  void pad(size_t start, size_t width) {
    size_t used = out_.size() - start;
    out_.append(fixed_ && used < width ? width - used : 1, ' ');
  }

  // Fixed lines have the type in columns 2 and 3, names from 5 and 15 on, the value from 25 on.
  void line(std::string_view type, std::string_view first, std::string_view second = {},
            const double* value = nullptr) {
    size_t start = out_.size();
    out_ += ' ';
    out_ += type;
    pad(start, 4);
    out_ += first;
    if (!second.empty()) {
      pad(start, 14);
      out_ += second;
    }
    if (value) {
      pad(start, 24);
      append(out_, *value);
    }
    out_ += '\n';
  }

  void line(std::string_view type, std::string_view first, std::string_view second, double value) {
    line(type, first, second, &value);
  }

  void writeRows() {
    out_ += "ROWS\n";
    line("N", rowAt(-1));
    for (int i = 0; i < data_.rows; ++i) line({&data_.rowType[i], 1}, rowAt(i));
  }

  void writeColumns() {
    out_ += "COLUMNS\n";
    bool integers = false;
    for (int j = 0; j < data_.columns; ++j) {
      if ((data_.columnType[j] != 'C') != integers) {
        integers = !integers;
        out_ += integers ? "    MARKER    'MARKER'                 'INTORG'\n"
                         : "    MARKER    'MARKER'                 'INTEND'\n";
      }
      int begin = data_.matrix.start[j], end = data_.matrix.start[j + 1];
      // A column with neither cost nor entries gets a line with cost 0, or it would be missing
      // from the section that declares the columns and their order.
      if (data_.cost[j] != 0 || begin == end)
        line("", names_.columns[j], rowAt(-1), inObjective(data_.cost[j]));
      for (int k = begin; k < end; ++k)
        line("", names_.columns[j], rowAt(data_.matrix.row[k]), data_.matrix.value[k]);
    }
    // An open integer block must end here, or the constant's column would fall inside it.
    if (integers) out_ += "    MARKER    'MARKER'                 'INTEND'\n";
    // In whole use, a constant of 5 becomes a column of cost 5 (-5 if negated) that the bounds fix
    // at 1. Its name is settled here, so this must run before the bounds are written.
    if (!whole_ || data_.constant == 0) return;
    while (std::ranges::find(names_.columns, constantName_) != names_.columns.end()) constantName_ += '_';
    line("", constantName_, rowAt(-1), inObjective(data_.constant));
  }

  void writeRhs() {
    out_ += "RHS\n";
    // The right-hand side of the objective row counts with the opposite sign: a constant of 5 is
    // written as -5.
    if (!whole_ && data_.constant != 0) line("", "RHS", rowAt(-1), -data_.constant);
    for (int i = 0; i < data_.rows; ++i)
      if (data_.rhs[i] != 0) line("", "RHS", rowAt(i), data_.rhs[i]);
  }

  void writeBounds() {
    out_ += "BOUNDS\n";
    std::vector<double> lower = data_.lower, upper = data_.upper;
    // The open upper bound keeps the first pass from writing UP for these columns. Their SC line
    // carries the limit instead, the smaller of the two: 30 for 40 and 30, or 0 if it is infinite.
    for (const SemiContinuous& s : data_.semiContinuous) {
      lower[s.column] = std::max(s.lower, lower[s.column]);
      upper[s.column] = NB_INFINITY;
    }
    for (int j = 0; j < data_.columns; ++j)
      writeBounds(names_.columns[j], data_.columnType[j], lower[j], upper[j]);
    for (const SemiContinuous& s : data_.semiContinuous) {
      double most = std::min(s.upper, data_.upper[s.column]);
      line("SC", "BND", names_.columns[s.column], isInfinite(most) ? 0 : most);
    }
    if (whole_ && data_.constant != 0) line("FX", "BND", constantName_, 1.0);
  }

  // A continuous column from 0 to infinity needs no line, as that is the default. An integer one
  // gets PL, because some readers otherwise cap it at 1. A lower bound of 0 is spelled out before
  // a negative upper one, which some readers take to open the lower side.
  void writeBounds(const std::string& name, char type, double lower, double upper) {
    bool integer = type != 'C';
    if (isInfinite(lower) && isInfinite(upper)) return line("FR", "BND", name);
    if (lower == upper) return line("FX", "BND", name, lower);
    if (type == 'B' && lower == 0 && upper == 1) return line("BV", "BND", name);
    if (isInfinite(lower))
      line("MI", "BND", name);
    else if (lower != 0 || upper < 0)
      line("LO", "BND", name, lower);
    if (!isInfinite(upper))
      line("UP", "BND", name, upper);
    else if (integer)
      line("PL", "BND", name);
  }

  void writeSets() {
    if (data_.sets.empty() && data_.allDifferent.empty()) return;
    out_ += "SOS\n";
    // The count runs on through both loops: after two special sets, the first all-different set is
    // SET3.
    int number = 0;
    const auto writeMembers = [&](const std::vector<int>& members) {
      for (size_t k = 0; k < members.size(); ++k)
        appendLine(out_, "   ", names_.columns[members[k]], static_cast<int>(k) + 1);
    };
    for (const SpecialSet& set : data_.sets) {
      const std::string name = "SET" + std::to_string(++number);
      if (set.type == 4)
        appendLine(out_, " CD", name, set.cardinality);
      else
        appendLine(out_, " S" + std::to_string(set.type), name);
      writeMembers(set.columns);
    }
    for (const AllDifferent& set : data_.allDifferent) {
      appendLine(out_, " AD", "SET" + std::to_string(++number), set.lower, set.upper);
      writeMembers(set.columns);
    }
  }

  void writeQuadratic() {
    // NONE differs from the objective's -1 too, so the first term opens a section. Terms of one
    // row have to stand together, as each change of row opens another section.
    int row = NONE;
    for (const QuadraticTerm& term : data_.quadratic) {
      if (term.row != row) {
        row = term.row;
        out_ += row < 0 ? std::string("QUADOBJ\n") : "QCMATRIX  " + rowAt(row) + "\n";
      }
      const std::string &first = names_.columns[term.column1], &second = names_.columns[term.column2];
      if (row < 0) {
        line("", first, second, inObjective(term.coefficient));
        continue;
      }
      // QCMATRIX lists both triangles: a coefficient of 6 gives 3 and 3 for two different columns,
      // and a single 3 for a square.
      line("", first, second, term.coefficient / 2);
      if (term.column1 != term.column2) line("", second, first, term.coefficient / 2);
    }
  }

  void writeCones() {
    for (size_t k = 0; k < data_.cones.size(); ++k) {
      const Cone& cone = data_.cones[k];
      out_ += "CSECTION  " + names_.cones[k] + "  0  " + (cone.type == 'Q' ? "QUAD" : "RQUAD") + "\n";
      for (const int column : cone.columns) line("", names_.columns[column]);
    }
  }

  static constexpr int NONE = -2;
  const ModelData& data_;
  const bool whole_, negated_;
  std::string& out_;
  const MpsNames names_;
  const bool fixed_;
  std::string constantName_ = "CONSTANT";
};

}  // namespace

// The objective's name takes index 0, so that of row i is at i + 1. Letters go in front before
// distinctNames runs, because they can cause a clash: 3A becomes R3A, which another row may
// already be called.
MpsNames mpsNames(const ModelData& data) {
  auto printable = [](char c) { return static_cast<unsigned char>(c) > ' '; };
  std::vector<std::string> rows{data.names.objective.empty() ? "COST" : data.names.objective}, columns, cones;
  for (int i = 0; i < data.rows; ++i) rows.push_back(rowName(data, i));
  for (int j = 0; j < data.columns; ++j) columns.push_back(columnName(data, j));
  // A name that looks like a number is taken for one.
  const auto startWithLetter = [](std::vector<std::string>& names, char letter) {
    for (std::string& name : names)
      if (!name.empty() && std::string_view("0123456789+-.").find(name[0]) != std::string_view::npos)
        name.insert(0, 1, letter);
  };
  startWithLetter(rows, 'R');
  startWithLetter(columns, 'C');
  for (const Cone& cone : data.cones) cones.push_back(cone.name.empty() ? "CONE" : cone.name);
  return {distinctNames(std::move(rows), printable), distinctNames(std::move(columns), printable),
          distinctNames(std::move(cones), printable)};
}

void writeMps(const ModelData& data, bool fixed, MpsUse use, std::string& out) {
  MpsWriter(data, fixed, use, out).write();
}

}  // namespace karst::nimba

extern "C" int NBwriteMPSFile(NBmodel* model, const char* file, int format) {
  using namespace karst::nimba;
  return writeTextFile(model, file, [&](const NBmodel& m, std::string& out) {
    // Both refusals come before any text is added. Format 1 asks for fixed columns, other values
    // for free ones.
    if (m.nonlinear) return int(NB_ERR_NOT_LINEAR);
    if (!m.data.matrices.empty()) return int(NB_ERR_NO_LP_WRITER);
    writeMps(m.data, format == 1, MpsUse::Whole, out);
    return 0;
  });
}
