/*
 * Gives a loaded model's data back through the C interface and takes in its names. The getters
 * check the handle and index first, then pass stored fields to small output helpers, so a caller
 * can ask for sizes in one call and for the arrays in the next. Names come from columnName and
 * rowName both when NBgetDimensions measures them and when NBgetNameData writes them, which keeps
 * buffer sizes and contents in step. Reading a single row needs the matrix by rows, which is made
 * on first use and kept in the model.
 */
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <span>

#include "links/nimba/data_output.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {
namespace {

constexpr size_t NAME_SIZE = 256;

// Writes at most 256 bytes with the zero byte, so a longer text is cut after 255 characters.
void giveText(char* output, const std::string& text) {
  if (output) std::snprintf(output, NAME_SIZE, "%s", text.c_str());
}

std::string genericName(char letter, int index) {
  char text[24];
  // Names count from 1 while indices count from 0: column 0 becomes C0000001. Seven digits are the
  // least, not the most, so index 9999999 gives C10000000; the buffer has room for the longest
  // int.
  std::snprintf(text, sizeof text, "%c%07d", letter, index + 1);
  return text;
}

// Length of all names with their zero bytes.
int totalLength(const ModelData& data, int count, std::string (*nameOf)(const ModelData&, int)) {
  size_t total = 0;
  for (int i = 0; i < count; ++i) total += nameOf(data, i).size() + 1;
  // The sum runs in size_t and is capped just below the largest int, so the cast can't turn it
  // negative. Two rows with generic names need 2 * (8 + 1) = 18 bytes.
  return static_cast<int>(std::min<size_t>(total, 2147483640));
}

// Takes a span, so that it serves the whole list as well as the part that belongs to one row.
void giveProducts(std::span<const QuadraticTerm> terms, int* columns1, int* columns2, double* coefficients) {
  giveEach(columns1, terms, &QuadraticTerm::column1);
  giveEach(columns2, terms, &QuadraticTerm::column2);
  giveEach(coefficients, terms, &QuadraticTerm::coefficient);
}

const SparseMatrix& rowWise(NBmodel& model) {
  SparseMatrix& turned = model.rowWise;
  // The number of starts is the only sign that the kept copy fits: 3 rows need 4 starts, while a
  // new model has just one. Code that changes the matrix but not the number of rows must therefore
  // clear model.rowWise itself.
  if (turned.start.size() == static_cast<size_t>(model.data.rows) + 1 && model.data.rows > 0) return turned;
  return turned = transposed(model.data.matrix, model.data.rows);
}

int loadNames(const char* const* names, int count, std::vector<std::string>& target) {
  if (!names) return NB_OK;
  // The names are collected in a local list first, so a null entry among them leaves the target as
  // it was. A null list also keeps the old names.
  std::vector<std::string> read(count);
  for (int i = 0; i < count; ++i) {
    if (!names[i]) return NB_ERR_ARGUMENT;
    read[i] = names[i];
  }
  target = std::move(read);
  return NB_OK;
}

}  // namespace

ModelData::ModelData() = default;
ModelData::ModelData(const ModelData&) = default;
ModelData::ModelData(ModelData&&) noexcept = default;
ModelData& ModelData::operator=(const ModelData&) = default;
ModelData& ModelData::operator=(ModelData&&) noexcept = default;
ModelData::~ModelData() = default;

// Generic names depend on the list being empty, not on the single name: an empty name in a loaded
// list comes back empty. The index isn't checked here, so callers have to do it.
std::string columnName(const ModelData& data, int column) {
  return data.names.columns.empty() ? genericName('C', column) : data.names.columns[column];
}

std::string rowName(const ModelData& data, int row) {
  return data.names.rows.empty() ? genericName('R', row) : data.names.rows[row];
}

}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBgetDimensions(NBmodel* model, int* columns, int* rows, int*, int* nonzeros, int* quadraticTermCount,
                    int* coneMembers, int* rowNonlinears, int* objectiveNonlinears, int* columnNameLength,
                    int* rowNameLength, int* coneNameLength) {
  if (!model) return NB_ERR_ARGUMENT;
  const ModelData& data = model->data;
  int inRows = 0, inObjective = 0;
  // A negative row marks the objective's function. A column counts once for each function that
  // lists it: an objective with 3 columns and rows with 2 and 4 give 3 and 6.
  for (const RowFunction& function : rowFunctions(*model))
    (function.row < 0 ? inObjective : inRows) += static_cast<int>(function.columns.size());
  give(columns, data.columns);
  give(rows, data.rows);
  // The last start is the number of nonzeros; a matrix without columns still has its single start
  // 0.
  give(nonzeros, data.matrix.start.back());
  give(quadraticTermCount, static_cast<int>(data.quadratic.size()));
  int members = 0, coneNames = 0;
  for (const Cone& cone : data.cones) {
    members += static_cast<int>(cone.columns.size());
    coneNames += static_cast<int>(cone.name.size()) + 1;
  }
  give(coneMembers, members);
  give(rowNonlinears, inRows);
  give(objectiveNonlinears, inObjective);
  // Tested here because measuring builds every name as a string, which is wasted work when the
  // caller doesn't want the length.
  if (columnNameLength) *columnNameLength = totalLength(data, data.columns, columnName);
  if (rowNameLength) *rowNameLength = totalLength(data, data.rows, rowName);
  give(coneNameLength, coneNames);
  return NB_OK;
}

int NBgetLPData(NBmodel* model, int* sense, double* constant, double* costs, double* rhs, char* rowTypes,
                int* columnStarts, int* columnLengths, double* coefficients, int* rowIndices, double* lower,
                double* upper) {
  if (!model) return NB_ERR_ARGUMENT;
  const ModelData& data = model->data;
  give(sense, data.sense);
  give(constant, data.constant);
  give(costs, data.cost);
  give(rhs, data.rhs);
  give(rowTypes, data.rowType);
  give(columnStarts, data.matrix.start);
  giveLengths(columnLengths, data.matrix);
  give(coefficients, data.matrix.value);
  give(rowIndices, data.matrix.row);
  give(lower, data.lower);
  give(upper, data.upper);
  return NB_OK;
}

int NBgetLPConstraintDatai(NBmodel* model, int row, char* type, double* rhs, int* nonzeros, int* columns,
                           double* coefficients) {
  // One test covers a null model and a bad row; the result then tells the two apart.
  if (!hasRow(model, row)) return model ? NB_ERR_INDEX : NB_ERR_ARGUMENT;
  const ModelData& data = model->data;
  give(type, data.rowType[row]);
  give(rhs, data.rhs[row]);
  // Callers that want only type and right-hand side stop here and don't cause the matrix to be
  // turned.
  if (!nonzeros && !columns && !coefficients) return NB_OK;
  const SparseMatrix& matrix = rowWise(*model);
  // In the turned matrix the starts belong to rows and `row` holds column indices. With the starts
  // 0, 2, 5, row 1 has the entries 2 to 4, so 3 nonzeros.
  const int first = matrix.start[row], end = matrix.start[row + 1];
  if (columns) std::copy(matrix.row.begin() + first, matrix.row.begin() + end, columns);
  if (coefficients) std::copy(matrix.value.begin() + first, matrix.value.begin() + end, coefficients);
  give(nonzeros, end - first);
  return NB_OK;
}

int NBgetConstraintDatai(NBmodel* model, int row, char* type, char* nonlinear, double* rhs) {
  if (!hasRow(model, row)) return model ? NB_ERR_INDEX : NB_ERR_ARGUMENT;
  give(type, model->data.rowType[row]);
  // The row of a semidefinite matrix is empty itself, so it has to be looked up among the matrices
  // to be reported as nonlinear.
  const bool isNonlinear = (model->nonlinear && functionOf(*model->nonlinear, row)) ||
                           std::ranges::count(model->data.matrices, row, &SemidefiniteMatrix::row) > 0;
  if (nonlinear) *nonlinear = isNonlinear ? 'N' : '\0';
  give(rhs, model->data.rhs[row]);
  return NB_OK;
}

int NBgetQCData(NBmodel* model, int* rows, int* columns1, int* columns2, double* coefficients) {
  if (!model) return NB_ERR_ARGUMENT;
  giveEach(rows, model->data.quadratic, &QuadraticTerm::row);
  giveProducts(model->data.quadratic, columns1, columns2, coefficients);
  // A model without quadratic terms is reported as having no data, whereas NBgetQCDatai answers
  // NB_OK with 0 terms for a row without any.
  return model->data.quadratic.empty() ? NB_ERR_NO_DATA : NB_OK;
}

int NBgetQCDatai(NBmodel* model, int row, int* terms, int* columns1, int* columns2, double* coefficients) {
  if (!model) return NB_ERR_ARGUMENT;
  if (row != -1 && !hasRow(model, row)) return NB_ERR_INDEX;
  // The binary search relies on the terms being sorted by row with the objective's -1 first. For
  // terms in the rows -1, -1, 0, 2, asking for row 0 finds one and asking for row 1 finds an empty
  // range.
  const auto found = std::ranges::equal_range(model->data.quadratic, row, {}, &QuadraticTerm::row);
  giveProducts(found, columns1, columns2, coefficients);
  give(terms, static_cast<int>(found.size()));
  return NB_OK;
}

int NBgetInstruct(NBmodel* model, int* objectives, int* rows, int* columns, int* code, double* numbers,
                  int* columnList, int* objectiveStart, int* objectiveLength, int* rowStarts, int* rowLengths,
                  int* codeLength, int* numberCount) {
  if (!model) return NB_ERR_ARGUMENT;
  const Instructions& held = model->data.code;
  // Leaves before anything is written, so the outputs keep their old contents when there is no
  // code.
  if (held.words.empty()) return NB_ERR_NO_DATA;
  give(objectives, 1);
  give(rows, model->data.rows);
  give(columns, model->data.columns);
  give(code, held.words);
  give(numbers, held.numbers);
  // Objective and rows share one word list; these starts and those of the rows are positions in
  // `code`.
  give(objectiveStart, held.objective.start);
  give(objectiveLength, held.objective.length);
  giveEach(rowStarts, held.rows, &CodeSpan::start);
  giveEach(rowLengths, held.rows, &CodeSpan::length);
  give(codeLength, static_cast<int>(held.words.size()));
  give(numberCount, static_cast<int>(held.numbers.size()));
  return NB_OK;
}

int NBgetConeDatai(NBmodel* model, int cone, char* type, int* members, int* columns) {
  if (!model) return NB_ERR_ARGUMENT;
  if (cone < 0 || static_cast<size_t>(cone) >= model->data.cones.size()) return NB_ERR_INDEX;
  const Cone& found = model->data.cones[cone];
  give(type, found.type);
  give(members, static_cast<int>(found.columns.size()));
  give(columns, found.columns);
  return NB_OK;
}

int NBgetConeNamei(NBmodel* model, int cone, char* name) {
  if (!model || !name) return NB_ERR_ARGUMENT;
  if (cone < 0 || static_cast<size_t>(cone) >= model->data.cones.size()) return NB_ERR_INDEX;
  giveText(name, model->data.cones[cone].name);
  return NB_OK;
}

int NBgetVarType(NBmodel* model, char* types) {
  // The types are the only output, so null is an error here rather than a sign that they aren't
  // wanted.
  if (!model || !types) return NB_ERR_ARGUMENT;
  give(types, model->data.columnType);
  return NB_OK;
}

int NBloadNameData(NBmodel* model, const char* title, const char* objective, const char* rhs,
                   const char* range, const char* bound, const char* const* rows, const char* const* columns,
                   const char* const*) {
  if (!model) return NB_ERR_ARGUMENT;
  Names& names = model->data.names;
  // The list must have as many entries as the model has rows, so the problem has to be loaded
  // before its names.
  if (const int code = loadNames(rows, model->data.rows, names.rows)) return code;
  if (const int code = loadNames(columns, model->data.columns, names.columns)) return code;
  if (title) names.title = title;
  if (objective) names.objective = objective;
  if (rhs) names.rhs = rhs;
  if (range) names.range = range;
  if (bound) names.bound = bound;
  return NB_OK;
}

int NBgetVariableNamej(NBmodel* model, int column, char* name) {
  if (!model || !name) return NB_ERR_ARGUMENT;
  // This check is what keeps columnName from reading beyond the list of loaded names.
  if (column < 0 || column >= model->data.columns) return NB_ERR_INDEX;
  giveText(name, columnName(model->data, column));
  return NB_OK;
}

int NBgetConstraintNamei(NBmodel* model, int row, char* name) {
  if (!model || !name) return NB_ERR_ARGUMENT;
  if (!hasRow(model, row)) return NB_ERR_INDEX;
  giveText(name, rowName(model->data, row));
  return NB_OK;
}

int NBgetNameData(NBmodel* model, char* title, char* objective, char* rhs, char* range, char* bound,
                  char** rows, char* rowText, char** columns, char* columnText) {
  if (!model) return NB_ERR_ARGUMENT;
  const ModelData& data = model->data;
  giveText(title, data.names.title);
  giveText(objective, data.names.objective);
  giveText(rhs, data.names.rhs);
  giveText(range, data.names.range);
  giveText(bound, data.names.bound);
  const auto pack = [&](int count, char** places, char* text, auto nameOf) {
    // The places point into the text, so without a text they aren't filled either.
    if (!text) return;
    for (int i = 0; i < count; ++i) {
      const std::string name = nameOf(data, i);
      if (places) places[i] = text;
      // Copies the zero byte too and, unlike giveText, doesn't cut long names, so the buffer needs
      // the length that NBgetDimensions reports. Two generic names start at the offsets 0 and 9.
      std::memcpy(text, name.c_str(), name.size() + 1);
      text += name.size() + 1;
    }
  };
  pack(data.rows, rows, rowText, rowName);
  pack(data.columns, columns, columnText, columnName);
  return NB_OK;
}

}  // extern "C"
