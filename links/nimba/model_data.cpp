#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <numeric>
#include <span>

#include "links/nimba/nonlinear.h"

namespace karst::nimba {
namespace {

constexpr size_t kNameSize = 256;

template <class T>
void give(T* output, const T& value) {
  if (output) *output = value;
}

template <class T>
void give(T* output, const std::vector<T>& values) {
  if (output) std::copy(values.begin(), values.end(), output);
}

void giveText(char* output, const std::string& text) {
  if (output) std::snprintf(output, kNameSize, "%s", text.c_str());
}

std::string genericName(char letter, int index) {
  char text[24];
  std::snprintf(text, sizeof text, "%c%07d", letter, index + 1);
  return text;
}

// Length of all names with their zero bytes.
template <class Name>
int totalLength(int count, const std::vector<std::string>& names, Name generic) {
  size_t total = 0;
  if (names.empty())
    for (int i = 0; i < count; ++i) total += generic(i).size() + 1;
  else
    for (const std::string& name : names) total += name.size() + 1;
  return static_cast<int>(std::min<size_t>(total, 2147483640));
}

bool hasRow(const NBmodel* model, int row) {
  return model && row >= 0 && row < model->data.rows;
}

bool validColumns(const ModelData& data, const int* columns, size_t count) {
  return count == 0 || (columns && std::all_of(columns, columns + count, [&](int column) {
                          return column >= 0 && column < data.columns;
                        }));
}

// Quadratic terms of one row, or of all rows.
std::span<const QuadraticTerm> quadraticTerms(const ModelData& data, int row) {
  const auto [first, last] =
      std::equal_range(data.quadratic.begin(), data.quadratic.end(), QuadraticTerm{row, 0, 0, 0},
                       [](const QuadraticTerm& a, const QuadraticTerm& b) { return a.row < b.row; });
  return {first, last};
}

const RowFunction* functionOf(const NBmodel& model, int row) {
  if (!model.nonlinear) return nullptr;
  const auto& functions = model.nonlinear->functions;
  const auto found =
      std::lower_bound(functions.begin(), functions.end(), row,
                       [](const RowFunction& function, int wanted) { return function.row < wanted; });
  return found != functions.end() && found->row == row ? &*found : nullptr;
}

const SparseMatrix& rowWise(NBmodel& model) {
  SparseMatrix& turned = model.rowWise;
  const SparseMatrix& matrix = model.data.matrix;
  if (turned.start.size() == static_cast<size_t>(model.data.rows) + 1 && model.data.rows > 0) return turned;
  turned.start.assign(model.data.rows + 1, 0);
  turned.row.resize(matrix.row.size());
  turned.value.resize(matrix.row.size());
  for (const int row : matrix.row) ++turned.start[row + 1];
  std::partial_sum(turned.start.begin(), turned.start.end(), turned.start.begin());
  std::vector<int> next(turned.start.begin(), turned.start.end() - 1);
  for (int j = 0; j < model.data.columns; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) {
      const int place = next[matrix.row[k]]++;
      turned.row[place] = j;
      turned.value[place] = matrix.value[k];
    }
  return turned;
}

int loadNames(const char* const* names, int count, std::vector<std::string>& target) {
  if (!names) return NB_OK;
  std::vector<std::string> read(count);
  for (int i = 0; i < count; ++i) {
    if (!names[i]) return NB_ERR_ARGUMENT;
    read[i] = names[i];
  }
  target = std::move(read);
  return NB_OK;
}

}  // namespace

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
  if (model->nonlinear)
    for (const RowFunction& function : model->nonlinear->functions)
      (function.row < 0 ? inObjective : inRows) += static_cast<int>(function.columns.size());
  give(columns, data.columns);
  give(rows, data.rows);
  give(nonzeros, data.matrix.start.back());
  give(quadraticTermCount, static_cast<int>(data.quadratic.size()));
  give(coneMembers, 0);
  give(rowNonlinears, inRows);
  give(objectiveNonlinears, inObjective);
  if (columnNameLength)
    *columnNameLength =
        totalLength(data.columns, data.names.columns, [](int i) { return genericName('C', i); });
  if (rowNameLength)
    *rowNameLength = totalLength(data.rows, data.names.rows, [](int i) { return genericName('R', i); });
  give(coneNameLength, 0);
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
  if (columnLengths)
    for (int j = 0; j < data.columns; ++j) columnLengths[j] = data.matrix.start[j + 1] - data.matrix.start[j];
  give(coefficients, data.matrix.value);
  give(rowIndices, data.matrix.row);
  give(lower, data.lower);
  give(upper, data.upper);
  return NB_OK;
}

int NBgetLPConstraintDatai(NBmodel* model, int row, char* type, double* rhs, int* nonzeros, int* columns,
                           double* coefficients) {
  if (!hasRow(model, row)) return model ? NB_ERR_INDEX : NB_ERR_ARGUMENT;
  const ModelData& data = model->data;
  give(type, data.rowType[row]);
  give(rhs, data.rhs[row]);
  if (!nonzeros && !columns && !coefficients) return NB_OK;
  const SparseMatrix& matrix = rowWise(*model);
  const int first = matrix.start[row], end = matrix.start[row + 1];
  if (columns) std::copy(matrix.row.begin() + first, matrix.row.begin() + end, columns);
  if (coefficients) std::copy(matrix.value.begin() + first, matrix.value.begin() + end, coefficients);
  give(nonzeros, end - first);
  return NB_OK;
}

int NBgetConstraintDatai(NBmodel* model, int row, char* type, char* nonlinear, double* rhs) {
  if (!hasRow(model, row)) return model ? NB_ERR_INDEX : NB_ERR_ARGUMENT;
  give(type, model->data.rowType[row]);
  if (nonlinear) *nonlinear = functionOf(*model, row) ? 'N' : '\0';
  give(rhs, model->data.rhs[row]);
  return NB_OK;
}

int NBgetQCData(NBmodel* model, int* rows, int* columns1, int* columns2, double* coefficients) {
  if (!model) return NB_ERR_ARGUMENT;
  int at = 0;
  for (const QuadraticTerm& term : model->data.quadratic) {
    if (rows) rows[at] = term.row;
    if (columns1) columns1[at] = term.column1;
    if (columns2) columns2[at] = term.column2;
    if (coefficients) coefficients[at] = term.coefficient;
    ++at;
  }
  return at ? NB_OK : NB_ERR_NO_DATA;
}

int NBgetQCDatai(NBmodel* model, int row, int* terms, int* columns1, int* columns2, double* coefficients) {
  if (row != -1 && !hasRow(model, row)) return model ? NB_ERR_INDEX : NB_ERR_ARGUMENT;
  if (!model) return NB_ERR_ARGUMENT;
  int count = 0;
  for (const QuadraticTerm& term : quadraticTerms(model->data, row)) {
    if (columns1) columns1[count] = term.column1;
    if (columns2) columns2[count] = term.column2;
    if (coefficients) coefficients[count] = term.coefficient;
    ++count;
  }
  give(terms, count);
  return NB_OK;
}

int NBgetInstruct(NBmodel* model, int* objectives, int* rows, int* columns, int* code, double* numbers,
                  int* columnList, int* objectiveStart, int* objectiveLength, int* rowStarts, int* rowLengths,
                  int* codeLength, int* numberCount) {
  if (!model) return NB_ERR_ARGUMENT;
  const Instructions& held = model->data.code;
  if (held.words.empty()) return NB_ERR_NO_DATA;
  give(objectives, 1);
  give(rows, model->data.rows);
  give(columns, model->data.columns);
  give(code, held.words);
  give(numbers, held.numbers);
  give(objectiveStart, held.objective.start);
  give(objectiveLength, held.objective.length);
  for (int i = 0; i < model->data.rows; ++i) {
    if (rowStarts) rowStarts[i] = held.rows[i].start;
    if (rowLengths) rowLengths[i] = held.rows[i].length;
  }
  give(codeLength, static_cast<int>(held.words.size()));
  give(numberCount, static_cast<int>(held.numbers.size()));
  return NB_OK;
}

// No loader makes cones; these two exist for callers that count them first.
int NBgetConeDatai(NBmodel* model, int, char*, int*, int*) {
  return model ? NB_ERR_INDEX : NB_ERR_ARGUMENT;
}
int NBgetConeNamei(NBmodel* model, int, char*) {
  return model ? NB_ERR_INDEX : NB_ERR_ARGUMENT;
}

int NBgetVarType(NBmodel* model, char* types) {
  if (!model || !types) return NB_ERR_ARGUMENT;
  give(types, model->data.columnType);
  return NB_OK;
}

int NBloadNameData(NBmodel* model, const char* title, const char* objective, const char* rhs,
                   const char* range, const char* bound, const char* const* rows, const char* const* columns,
                   const char* const*) {
  if (!model) return NB_ERR_ARGUMENT;
  Names& names = model->data.names;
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
  const auto pack = [](int count, char** places, char* text, auto nameOf) {
    if (!text) return;
    for (int i = 0; i < count; ++i) {
      const std::string name = nameOf(i);
      if (places) places[i] = text;
      std::memcpy(text, name.c_str(), name.size() + 1);
      text += name.size() + 1;
    }
  };
  pack(data.rows, rows, rowText, [&](int i) { return rowName(data, i); });
  pack(data.columns, columns, columnText, [&](int j) { return columnName(data, j); });
  return NB_OK;
}

int NBsetConstraintProperty(NBmodel* model, int row, int property) {
  if (!hasRow(model, row)) return model ? NB_ERR_INDEX : NB_ERR_ARGUMENT;
  std::vector<int>& properties = model->data.property;
  if (properties.empty()) properties.assign(model->data.rows, NB_PROPERTY_NONE);
  properties[row] = property;
  return NB_OK;
}

int NBgetConstraintProperty(NBmodel* model, int row, int* property) {
  if (!hasRow(model, row)) return model ? NB_ERR_INDEX : NB_ERR_ARGUMENT;
  const std::vector<int>& properties = model->data.property;
  if (properties.empty() || properties[row] == NB_PROPERTY_NONE) return NB_ERR_NO_PROPERTY;
  give(property, properties[row]);
  return NB_OK;
}

int NBloadSETSData(NBmodel* model, int sets, const char* types, const int* cardinalities, const int* starts,
                   const int* columns) {
  if (!model || sets < 0 || (sets > 0 && (!types || !starts))) return NB_ERR_ARGUMENT;
  std::vector<SpecialSet> read;
  for (int i = 0; i < sets; ++i) {
    const int count = starts[i + 1] - starts[i];
    if (types[i] < 1 || types[i] > 4 || (types[i] == 4 && !cardinalities) || starts[i] < 0 || count < 0)
      return NB_ERR_ARGUMENT;
    if (!validColumns(model->data, columns ? columns + starts[i] : nullptr, count)) return NB_ERR_INDEX;
    read.push_back(
        {types[i], cardinalities ? cardinalities[i] : 0, {columns + starts[i], columns + starts[i + 1]}});
  }
  model->data.sets = std::move(read);
  return NB_OK;
}

int NBgetSETSData(NBmodel* model, int* sets, int* members, char* types, int* cardinalities, int* counts,
                  int* starts, int* columns) {
  if (!model) return NB_ERR_ARGUMENT;
  int total = 0, at = 0;
  for (const SpecialSet& set : model->data.sets) {
    if (types) types[at] = set.type;
    if (cardinalities) cardinalities[at] = set.cardinality;
    if (counts) counts[at] = static_cast<int>(set.columns.size());
    if (starts) starts[at] = total;
    if (columns) std::copy(set.columns.begin(), set.columns.end(), columns + total);
    total += static_cast<int>(set.columns.size());
    ++at;
  }
  give(sets, at);
  give(members, total);
  return NB_OK;
}

int NBloadALLDIFFData(NBmodel* model, int sets, const int* counts, const int* lower, const int* upper,
                      const int* starts, const int* columns) {
  if (!model || sets < 0 || (sets > 0 && (!counts || !starts || !columns || !lower || !upper)))
    return NB_ERR_ARGUMENT;
  std::vector<AllDifferent> read;
  for (int i = 0; i < sets; ++i) {
    if (counts[i] < 0 || starts[i] < 0) return NB_ERR_ARGUMENT;
    const int* first = columns + starts[i];
    if (!validColumns(model->data, first, counts[i])) return NB_ERR_INDEX;
    read.push_back({lower[i], upper[i], {first, first + counts[i]}});
  }
  model->data.allDifferent = std::move(read);
  return NB_OK;
}

int NBgetALLDIFFData(NBmodel* model, int* sets, int* counts, int* lower, int* upper, int* starts,
                     int* columns) {
  if (!model) return NB_ERR_ARGUMENT;
  int total = 0, at = 0;
  for (const AllDifferent& set : model->data.allDifferent) {
    if (counts) counts[at] = static_cast<int>(set.columns.size());
    if (lower) lower[at] = set.lower;
    if (upper) upper[at] = set.upper;
    if (starts) starts[at] = total;
    if (columns) std::copy(set.columns.begin(), set.columns.end(), columns + total);
    total += static_cast<int>(set.columns.size());
    ++at;
  }
  give(sets, at);
  return NB_OK;
}

int NBloadSemiContData(NBmodel* model, int count, const int* columns, const double* lower,
                       const double* upper) {
  if (!model || count < 0 || (count > 0 && (!columns || !lower || !upper))) return NB_ERR_ARGUMENT;
  if (!validColumns(model->data, columns, count)) return NB_ERR_INDEX;
  std::vector<SemiContinuous> read;
  std::vector<bool> seen(model->data.columns);
  for (int i = 0; i < count; ++i) {
    if (seen[columns[i]]) return NB_ERR_SEMICONT_DUPLICATE;
    seen[columns[i]] = true;
    if (!(lower[i] <= upper[i]) || isInfinite(lower[i]) || isInfinite(upper[i])) return NB_ERR_SEMICONT_BOUND;
    read.push_back({columns[i], lower[i], upper[i]});
  }
  model->data.semiContinuous = std::move(read);
  return NB_OK;
}

int NBgetSemiContData(NBmodel* model, int* count, int* columns, double* lower, double* upper) {
  if (!model) return NB_ERR_ARGUMENT;
  int at = 0;
  for (const SemiContinuous& semi : model->data.semiContinuous) {
    if (columns) columns[at] = semi.column;
    if (lower) lower[at] = semi.lower;
    if (upper) upper[at] = semi.upper;
    ++at;
  }
  give(count, at);
  return NB_OK;
}

int NBloadVarStartPoint(NBmodel* model, const double* values) {
  if (!model || !values) return NB_ERR_ARGUMENT;
  model->data.start.assign(values, values + model->data.columns);
  return NB_OK;
}

int NBloadMIPVarStartPoint(NBmodel* model, const double* values) {
  return NBloadVarStartPoint(model, values);
}

int NBloadVarStartPointPartial(NBmodel* model, int count, const int* columns, const double* values) {
  if (!model || count < 0 || (count > 0 && (!columns || !values))) return NB_ERR_ARGUMENT;
  if (!validColumns(model->data, columns, count)) return NB_ERR_INDEX;
  model->data.start.assign(model->data.columns, std::nan(""));
  for (int i = 0; i < count; ++i) model->data.start[columns[i]] = values[i];
  return NB_OK;
}

int NBloadMIPVarStartPointPartial(NBmodel* model, int count, const int* columns, const int* values) {
  if (!model || count < 0 || (count > 0 && (!columns || !values))) return NB_ERR_ARGUMENT;
  const std::vector<double> numbers(values, values + count);
  return NBloadVarStartPointPartial(model, count, columns, numbers.data());
}

int NBloadVarPriorities(NBmodel* model, const int* priorities) {
  if (!model || !priorities) return NB_ERR_ARGUMENT;
  if (std::any_of(priorities, priorities + model->data.columns, [](int value) { return value < 0; }))
    return NB_ERR_ARGUMENT;
  model->data.priorities.assign(priorities, priorities + model->data.columns);
  return NB_OK;
}

int NBloadBlockStructure(NBmodel* model, int blocks, const int* rowBlocks, const int* columnBlocks,
                         int type) {
  if (!model || blocks < 1 || (model->data.rows > 0 && !rowBlocks)) return NB_ERR_ARGUMENT;
  BlockStructure read{blocks, type, {rowBlocks, rowBlocks + model->data.rows}, {}};
  if (columnBlocks) read.columns.assign(columnBlocks, columnBlocks + model->data.columns);
  const auto isBlock = [&](int block) { return block >= 0 && block < blocks; };
  if (!std::all_of(read.rows.begin(), read.rows.end(), isBlock) ||
      !std::all_of(read.columns.begin(), read.columns.end(), isBlock))
    return NB_ERR_INDEX;
  model->data.blocks = std::move(read);
  return NB_OK;
}

int NBgetBlockStructure(NBmodel* model, int* blocks, int* rowBlocks, int* columnBlocks, int* type) {
  if (!model) return NB_ERR_ARGUMENT;
  const BlockStructure& held = model->data.blocks;
  if (held.blocks == 0) return NB_ERR_NO_DATA;
  give(blocks, held.blocks);
  give(rowBlocks, held.rows);
  give(columnBlocks, held.columns);
  give(type, held.type);
  return NB_OK;
}

int NBmodifyUpperBounds(NBmodel* model, int count, const int* columns, const double* upper) {
  if (!model || count < 0 || (count > 0 && !upper)) return NB_ERR_ARGUMENT;
  if (!validColumns(model->data, columns, count)) return NB_ERR_INDEX;
  if (std::any_of(upper, upper + count, [](double value) { return std::isnan(value); }))
    return NB_ERR_ARGUMENT;
  for (int i = 0; i < count; ++i) model->data.upper[columns[i]] = upper[i];
  return NB_OK;
}

int NBgetNLPObjectiveData(NBmodel* model, int* count, int* columns, double* coefficients) {
  if (!model) return NB_ERR_ARGUMENT;
  const RowFunction* objective = functionOf(*model, -1);
  give(count, objective ? static_cast<int>(objective->columns.size()) : 0);
  if (objective) give(columns, objective->columns);
  return NB_OK;
}

int NBgetNLPData(NBmodel* model, int* columnStarts, int* columnLengths, double* coefficients, int* rowIndices,
                 int* objectiveCount, int* objectiveColumns, double* objectiveCoefficients, char* rowFlags) {
  if (!model) return NB_ERR_ARGUMENT;
  const ModelData& data = model->data;
  std::vector<std::vector<int>> rowsOf(data.columns);
  if (rowFlags) std::fill(rowFlags, rowFlags + data.rows, '\0');
  if (model->nonlinear)
    for (const RowFunction& function : model->nonlinear->functions) {
      if (function.row < 0) continue;
      if (rowFlags) rowFlags[function.row] = 1;
      for (const int column : function.columns) rowsOf[column].push_back(function.row);
    }
  int at = 0;
  for (int j = 0; j < data.columns; ++j) {
    if (columnStarts) columnStarts[j] = at;
    if (columnLengths) columnLengths[j] = static_cast<int>(rowsOf[j].size());
    if (rowIndices) std::copy(rowsOf[j].begin(), rowsOf[j].end(), rowIndices + at);
    at += static_cast<int>(rowsOf[j].size());
  }
  return NBgetNLPObjectiveData(model, objectiveCount, objectiveColumns, objectiveCoefficients);
}

}  // extern "C"
