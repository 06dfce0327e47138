/*
 * Writes a readable listing of a finished ScalarModel through the kernel's line output. It goes
 * from raw to decoded: first the bare code words of each row, then the columns and constants that
 * the code refers to by index, and last the rows again as instructions with their operands looked
 * up in those tables. The model is only read. Its rows must lie in the order of the kernel's row
 * positions, because the row names come from there. Nothing is printed when the model has no code
 * or is hidden.
 */
#include <algorithm>
#include <string>

#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "numerics/scalar_codes.h"

namespace karst {
namespace {

constexpr std::size_t OPERAND_COLUMN = 26;  // from 0

/// Prints the scalar model, for debugging.
class ScalarDump {
 public:
  ScalarDump(KSTTYPE& ks, const ScalarModel& model) : ks_(ks), m_(model) {}

  void write() {
    const Restore<int> width(integerOption(ks_, opt::LINLEN), 100);
    words();
    columns();
    constants();
    rows();
  }

 private:
  void line(std::string_view text) { writeLine(ks_, text); }
  // Solver columns count from 0, positions from 1 with the fixed variables first: with 3 fixed
  // ones, column 0 is position 4. A column from explicitCount on gives an empty text.
  std::string columnName(int column) const {
    return column < ks_.vars.explicitCount
               ? nameOfVariable(ks_, at(ks_, ks_.vars.slotAtPosition, ks_.vars.fixedCount + 1 + column))
               : "";
  }
  void words();
  void columns();
  void constants();
  void rows();
  void instructions(int start, int length);
  void matrix(std::span<const int> operands);
  std::string operandText(const ScalarInstruction& i) const;

  KSTTYPE& ks_;
  const ScalarModel& m_;
};

void ScalarDump::words() {
  const auto stretch = [&](int start, int length) {
    for (int i = start; i < start + length; ++i)
      line("   " + std::to_string(i + 1) + ")   " + std::to_string(m_.code[i]));
  };
  writeBlankLines(ks_, ks_.io.outputUnit, 2);
  line(" OBJECTIVE ROW:");
  stretch(m_.objectiveStart, m_.objectiveLength);
  writeBlankLines(ks_, ks_.io.outputUnit, 2);
  // Rows from addSemidefiniteRows stand last, mirror rows included, so their count splits the
  // list: of 10 rows with 2 such, rows 0 to 7 print as CONSTRAINT 1 to 8, the others as POSD 1 and
  // 2.
  const std::size_t constraints = m_.rowStart.size() - ks_.generated.semidefiniteRows;
  for (std::size_t row = 0; row < m_.rowStart.size(); ++row) {
    line(row < constraints ? " CONSTRAINT: " + std::to_string(row + 1)
                           : " POSD: " + std::to_string(row - constraints + 1));
    stretch(m_.rowStart[row], m_.rowLength[row]);
    writeBlankLines(ks_, ks_.io.outputUnit, 2);
  }
}

void ScalarDump::columns() {
  writeBlankLines(ks_, ks_.io.outputUnit, 2);
  line(" VARIABLES IN SCALAR MODEL:");
  line("  VARIABLE    NAME                      TYPE         LOWER                  UPPER");
  line(" " + std::string(82, '-'));
  for (int j = 0; j < ks_.vars.explicitCount; ++j) {
    std::string name = columnName(j);
    name.resize(24, ' ');
    line(" " + std::to_string(j) + "  " + name + "  " + m_.columnType[j] + " " + numberText(m_.lower[j]) +
         " " + numberText(m_.upper[j]));
  }
}

void ScalarDump::constants() {
  writeBlankLines(ks_, ks_.io.outputUnit, 2);
  line(" CONSTANTS IN SCALAR MODEL:");
  line("  INDEX    VALUE");
  line(" " + std::string(74, '-'));
  for (std::size_t i = 0; i < m_.numbers.size(); ++i)
    line(" " + std::to_string(i) + " " + numberText(m_.numbers[i]));
}

std::string ScalarDump::operandText(const ScalarInstruction& i) const {
  switch (scalarOperationOf(i.code).operands) {
    case ScalarOperands::Number: {
      const double value = m_.numbers[i.operands[0]];
      // The sign overwrites the place before the first character that isn't blank, so the field
      // needs a blank there. Nine characters are then cut off and 19 blanks put in front, which
      // brings character 16 of the field to column 26.
      std::string field = magnitudeField(value);
      if (value < 0) field[field.find_first_not_of(' ') - 1] = '-';
      return std::string(OPERAND_COLUMN - 7, ' ') + field.substr(9);
    }
    case ScalarOperands::Column:
      return std::string(OPERAND_COLUMN, ' ') + columnName(i.operands[0]);
    case ScalarOperands::RandomColumn:
      // Random variables are the last explicit columns, and their operands count from 0 among
      // themselves: with 10 columns, 2 of them random, operand 1 is column 9.
      return std::string(OPERAND_COLUMN, ' ') +
             columnName(ks_.vars.explicitCount - ks_.stochastic.randomCount + i.operands[0]);
    case ScalarOperands::Count:
      return std::string(OPERAND_COLUMN, ' ') + std::to_string(i.operands[0]);
    default:
      return "";
  }
}

void ScalarDump::instructions(int start, int length) {
  // Begins at word 0 and not at `start`, so that `at` stays a place in the whole code.
  const std::span<const int> code(m_.code.data(), static_cast<std::size_t>(start) + length);
  for (std::size_t at = start; at < code.size();) {
    const ScalarInstruction i = readScalarInstruction(code, at);
    // Moved on before anything is printed: the marker branch leaves by continue and would
    // otherwise read the same instruction for ever.
    at = i.next();
    if (i.code == ScalarCode::MARKER) {
      const auto marker = static_cast<ScalarMarker>(i.operands[0]);
      line(marker == ScalarMarker::CloseGroup  ? "   NOP )"
           : marker == ScalarMarker::Separator ? "   NOP ,"
           : marker == ScalarMarker::OpenGroup ? "    NOP ( " + std::to_string(i.operands[2])
                                               : "  USER CODE: " + std::to_string(i.operands[0]));
      continue;
    }
    std::string text = "   ";
    text += isScalarCode(static_cast<int>(i.code)) ? scalarOperationOf(i.code).listed : "???";
    const std::string operand = operandText(i);
    // The operand brings its own blanks from column 0. A text of 10 characters drops 10 of them,
    // so the operand still starts in column 26; the minimum keeps substr from throwing when the
    // text is longer.
    if (!operand.empty()) text += operand.substr(std::min(text.size(), operand.size()));
    line(text);
    if (i.code == ScalarCode::EP_POSD) matrix(i.operands);
  }
}

void ScalarDump::matrix(std::span<const int> operands) {
  const auto text = [&](std::size_t k) { return " " + std::to_string(operands[k]); };
  line("     DIM =" + text(0) + " NVARS =" + text(1));
  // Triples follow the two heading words. Two elements make 8 operands, read at k = 2 and 5; an
  // incomplete triple at the end is passed over.
  for (std::size_t k = 2; k + 2 < operands.size(); k += 3)
    line("     VAR =" + text(k) + " I, J =" + text(k + 1) + " ," + text(k + 2));
}

void ScalarDump::rows() {
  // Index into the model's row arrays. The objective has its own start and length and no place
  // there, so it must not pass through constraint(), which would shift all later rows.
  int number = 0;
  const auto heading = [&](int row, char type) {
    line(row == 0 ? "  KARST INTERNAL ROW: <Dummy Constraint>"
                  : " KARST INTERNAL ROW: " + std::to_string(row));
    line(" KARST ROW NAME    : " + (row == 0 ? std::string() : nameOfRow(ks_, row)));
    line(std::string(" ROW TYPE          : ") + type);
    line(" " + std::string(59, '-'));
  };
  const auto constraint = [&](int row) {
    writeBlank(ks_);
    line(" CONSTRAINT SCALAR INS LIST   : " + std::to_string(number + 1));
    heading(row, m_.rowType[number]);
    instructions(m_.rowStart[number], m_.rowLength[number]);
    ++number;
  };
  const int objective = ks_.rows.objectiveRow;
  if (objective != 0) {
    writeBlank(ks_);
    line(" *** OBJECTIVE FUNCTION SCALAR LIST ***");
    heading(objective, m_.sense == 1 ? 'L' : 'G');
    instructions(m_.objectiveStart, m_.objectiveLength);
  }
  if (m_.dummyRow) constraint(0);
  for (int position = ks_.vars.fixedCount + 1; position <= ks_.rows.count; ++position) {
    const int row = at(ks_, ks_.rows.rowAtPosition, position);
    if (row != objective) constraint(row);
  }
}

}  // namespace

void listScalarModel(KSTTYPE& ks, const ScalarModel& model) {
  if (!model.code.empty() && ks.model.hidden == 0) ScalarDump(ks, model).write();
}

}  // namespace karst
