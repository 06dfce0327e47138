#include <algorithm>
#include <atomic>
#include <cmath>
#include <new>

#include "links/nimba/parameters.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/rows/row_code.h"
#include "links/nimba/rows/row_terms.h"
#include "links/nimba/runs/parallel.h"

namespace karst::nimba {
namespace {

// A model's postfix code wherever it stands: with the caller, or in the model.
struct CodeView {
  std::span<const int> words;
  std::span<const double> numbers;
  CodeSpan objective;
  std::span<const CodeSpan> rows;

  std::span<const int> of(int row) const {  // -1 = objective
    const CodeSpan& place = row < 0 ? objective : rows[row];
    return words.subspan(place.start, place.length);
  }
};

// What the analysis of some neighbouring rows gives; the objective is row -1.
struct RowBlock {
  int first = 0, end = 0;
  std::vector<LinearTerm> linear;
  std::vector<int> linearCounts;
  std::vector<QuadraticTerm> products;
  std::vector<int> nonlinearRows;
  std::vector<SemidefiniteMatrix> matrices;
  std::vector<double> constants;
};

struct RowError {
  int code = NB_OK;
  int row = 0;
};

// Blocks of about the same amount of code, several for each thread.
std::vector<RowBlock> splitRows(const CodeView& code, int threads) {
  const int rows = static_cast<int>(code.rows.size());
  const size_t wanted = std::max<size_t>(1 << 14, code.words.size() / (8 * threads));
  std::vector<RowBlock> blocks;
  size_t length = 0;
  int first = -1;
  for (int row = -1; row < rows; ++row) {
    length += code.of(row).size();
    if (length < wanted && row + 1 < rows) continue;
    blocks.emplace_back();
    blocks.back().first = first;
    blocks.back().end = row + 1;
    first = row + 1;
    length = 0;
  }
  return blocks;
}

// A row of one instruction: the matrix's order, the count of its elements, and column, i and j of each.
bool readMatrix(std::span<const int> code, int row, int columns, SemidefiniteMatrix& matrix) {
  if (row < 0 || code.size() < 3 || code[1] < 0 || code.size() != 3 + 3 * static_cast<size_t>(code[2]))
    return false;
  matrix.row = row;
  matrix.order = code[1];
  for (const int* next = code.data() + 3; next != code.data() + code.size(); next += 3) {
    const auto [column, i, j] = matrix.elements.emplace_back(next[0], next[1], next[2]);
    if (column < 0 || column >= columns || j < 0 || j > i || i >= matrix.order) return false;
  }
  return true;
}

RowError readBlock(const CodeView& code, int columns, TermReader& reader, RowBlock& block) {
  size_t words = 0;
  for (int row = block.first; row < block.end; ++row) words += code.of(row).size();
  block.linear.reserve(words / 6 + 1);  // what a coefficient, its column and their sum take
  for (int row = block.first; row < block.end; ++row) {
    if (code.of(row)[0] == ScalarCode::EP_POSD) {
      if (!readMatrix(code.of(row), row, columns, block.matrices.emplace_back())) return {NB_ERR_CODE, row};
      block.linearCounts.push_back(0);
      block.constants.push_back(0);
      continue;
    }
    const RowKind kind = reader.read(code.of(row));
    if (const int error = errorOf(kind)) return {error, row};
    if (kind == RowKind::Nonlinear) {
      block.nonlinearRows.push_back(row);
      block.linearCounts.push_back(0);
      block.constants.push_back(0);
      continue;
    }
    block.linear.insert(block.linear.end(), reader.linear.begin(), reader.linear.end());
    block.linearCounts.push_back(static_cast<int>(reader.linear.size()));
    block.constants.push_back(reader.constant);
    for (const ProductTerm& term : reader.products)
      block.products.push_back({row, term.column1, term.column2,
                                term.column1 == term.column2 ? 2 * term.coefficient : term.coefficient});
  }
  return {};
}

// The linear part of a row, wherever it is kept.
struct RowPart {
  std::span<const LinearTerm> terms;
  double constant = 0;
};

// Turns the rows' linear terms into costs, right-hand sides and the column-wise matrix; the objective comes
// first.
void buildMatrix(ModelData& data, const std::vector<RowPart>& rows) {
  data.constant = rows[0].constant;
  data.cost.assign(data.columns, 0.0);
  for (const LinearTerm& term : rows[0].terms) data.cost[term.column] = term.coefficient;
  data.rhs.resize(data.rows);
  for (int i = 0; i < data.rows; ++i) data.rhs[i] = 0 - rows[i + 1].constant;
  data.matrix = columnWise(data.columns, [&](auto take) {
    for (int i = 0; i < data.rows; ++i)
      for (const LinearTerm& term : rows[i + 1].terms) take(i, term.column, term.coefficient);
  });
}

// Rows whose functions have to be kept as such: nonlinear ones, and with them all quadratic ones.
struct FunctionRows {
  std::vector<int> rows;
  std::vector<RowFunction> functions;
  std::vector<std::vector<LinearTerm>> linear;  // what stands outside the functions
  std::vector<double> constants;
};

RowError readFunctions(const CodeView& code, int columns, int threads, FunctionRows& found) {
  const size_t count = found.rows.size();
  found.functions.resize(count);
  found.linear.resize(count);
  found.constants.resize(count);
  std::vector<int> errors(count);
  constexpr size_t worthThreads = 64;
  inParallel(static_cast<int>(count), count > worthThreads ? threads : 1, [&](int i, int) {
    found.functions[i].row = found.rows[i];
    errors[i] = errorOf(readFunction(code.of(found.rows[i]), code.numbers, columns, found.functions[i],
                                     found.constants[i], found.linear[i]));
  });
  for (size_t i = 0; i < count; ++i)
    if (errors[i] != NB_OK) return {errors[i], found.rows[i]};
  return {};
}

RowError analyse(NBmodel& model, const CodeView& code) {
  ModelData& data = model.data;
  const int threads = std::max(intParameter(model, Parameter::Threads), 1);
  std::vector<RowBlock> blocks = splitRows(code, threads);
  std::atomic<bool> stopped = false;
  std::atomic<int> done = 0;
  std::vector<RowError> errors(blocks.size());
  std::vector<TermReader> readers(threads, TermReader(code.numbers, data.columns));
  inParallel(static_cast<int>(blocks.size()), threads, [&](int i, int thread) {
    if (stopped) return;
    errors[i] = readBlock(code, data.columns, readers[thread], blocks[i]);
    if (errors[i].code != NB_OK) stopped = true;
    ++done;
    if (thread > 0) return;  // callbacks stay on the caller's thread
    model.progress.loaded = 100.0 * done / blocks.size();
    if (callbackStops(model, NB_AT_LOAD)) {
      errors[i] = {NB_ERR_INTERRUPTED, blocks[i].first};
      stopped = true;
    }
  });
  data.stochastic.usesParameters = std::ranges::any_of(readers, &TermReader::metRandom);
  for (const RowError& error : errors)
    if (error.code != NB_OK) return error;

  std::vector<RowPart> rows;
  rows.reserve(data.rows + 1);
  FunctionRows functions;
  data.quadratic.clear();
  data.matrices.clear();
  for (const RowBlock& block : blocks) {
    const LinearTerm* terms = block.linear.data();
    for (size_t i = 0; i < block.linearCounts.size(); terms += block.linearCounts[i++])
      rows.push_back({{terms, static_cast<size_t>(block.linearCounts[i])}, block.constants[i]});
    functions.rows.insert(functions.rows.end(), block.nonlinearRows.begin(), block.nonlinearRows.end());
    data.quadratic.insert(data.quadratic.end(), block.products.begin(), block.products.end());
    data.matrices.insert(data.matrices.end(), block.matrices.begin(), block.matrices.end());
  }

  // Quadratic terms are kept as such only when the whole model is quadratic.
  if (!functions.rows.empty() || intParameter(model, Parameter::QuadraticRecognition) == 0) {
    for (const QuadraticTerm& term : data.quadratic)
      if (functions.rows.empty() || functions.rows.back() != term.row) functions.rows.push_back(term.row);
    std::sort(functions.rows.begin(), functions.rows.end());
    data.quadratic.clear();
  }
  if (!functions.rows.empty()) {
    if (const RowError error = readFunctions(code, data.columns, threads, functions); error.code != NB_OK)
      return error;
    for (size_t i = 0; i < functions.rows.size(); ++i)
      rows[functions.rows[i] + 1] = {functions.linear[i], functions.constants[i]};
    model.nonlinear = std::make_shared<Nonlinear>(Nonlinear{std::move(functions.functions)});
  }
  buildMatrix(data, rows);
  return {};
}

bool allIn(const std::vector<char>& types, const char* allowed) {
  return std::all_of(types.begin(), types.end(), [&](char type) {
    return std::string_view(allowed).find(type) != std::string_view::npos;
  });
}

bool isSound(const ModelData& data, const CodeView* code) {
  const auto rows = static_cast<size_t>(data.rows), columns = static_cast<size_t>(data.columns);
  if (data.rows < 0 || data.columns < 0 || data.rowType.size() != rows || data.columnType.size() != columns ||
      data.lower.size() != columns || data.upper.size() != columns || !allIn(data.rowType, "LEG") ||
      !allIn(data.columnType, "CIB"))
    return false;
  for (size_t j = 0; j < columns; ++j)
    if (std::isnan(data.lower[j]) || std::isnan(data.upper[j])) return false;
  if (code) {
    const auto fits = [&](const CodeSpan& place) {
      return place.start >= 0 && place.length > 0 &&
             static_cast<size_t>(place.start) + place.length <= code->words.size();
    };
    return code->rows.size() == rows && fits(code->objective) &&
           std::all_of(code->rows.begin(), code->rows.end(), fits);
  }
  const SparseMatrix& matrix = data.matrix;
  const auto isRow = [&](int row) { return row >= 0 && row < data.rows; };
  return data.cost.size() == columns && data.rhs.size() == rows && matrix.start.size() == columns + 1 &&
         matrix.start[0] == 0 && std::is_sorted(matrix.start.begin(), matrix.start.end()) &&
         matrix.row.size() == static_cast<size_t>(matrix.start.back()) &&
         matrix.value.size() == matrix.row.size() &&
         std::all_of(matrix.row.begin(), matrix.row.end(), isRow) &&
         std::all_of(data.quadratic.begin(), data.quadratic.end(), [&](const QuadraticTerm& term) {
           return term.row >= -1 && term.row < data.rows && term.column1 >= 0 &&
                  term.column1 <= term.column2 && term.column2 < data.columns;
         });
}

// Takes over model.data, whose rows are read from `code` unless it is null.
int finish(NBmodel& model, const CodeView* code) {
  model.nonlinear.reset();
  model.convexity = -1;
  model.solution = {{.status = NB_STATUS_UNLOADED}};
  model.progress = {};
  model.basis.clear();
  model.rowWise = {};
  model.excluded.clear();
  model.infeasibleSet = model.unboundedSet = {};
  model.scenarios.reset();
  RowError error;
  if (!isSound(model.data, code))
    error = {NB_ERR_ARGUMENT, -2};
  else if (callbackStops(model, NB_AT_LOAD_START))
    error = {NB_ERR_INTERRUPTED, -2};
  else if (code)
    try {
      error = analyse(model, *code);
    } catch (const std::bad_alloc&) {
      error = {NB_ERR_MEMORY, -2};
    }
  model.progress.loaded = 100;
  if (error.code == NB_OK && callbackStops(model, NB_AT_LOAD_END)) error = {NB_ERR_INTERRUPTED, -2};
  if (error.code != NB_OK) {
    model.data = {};
    model.nonlinear.reset();
    model.solution.errorRow = error.row;
    return error.code;
  }
  model.solution.status = NB_STATUS_LOADED;
  return NB_OK;
}

}  // namespace

int finishLoad(NBmodel& model, bool fromCode) {
  const Instructions& held = model.data.code;
  const CodeView code{held.words, held.numbers, held.objective, held.rows};
  return finish(model, fromCode ? &code : nullptr);
}

}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBloadNLPCode(NBmodel* model, int rows, int objectives, int columns, int numberCount, const int* sense,
                  const char* rowTypes, const char* columnTypes, const int* code, int codeLength,
                  const int* columnList, const double* numbers, const double* startPoint,
                  const int* objectiveStart, const int* objectiveLength, const int* rowStarts,
                  const int* rowLengths, const double* lower, const double* upper) {
  if (!model || rows < 0 || objectives != 1 || columns < 0 || numberCount < 0 || codeLength < 0 || !sense ||
      !code || !objectiveStart || !objectiveLength || (numberCount > 0 && !numbers) ||
      (rows > 0 && (!rowTypes || !rowStarts || !rowLengths)) ||
      (columns > 0 && (!columnTypes || !lower || !upper)))
    return NB_ERR_ARGUMENT;
  try {
    ModelData data;
    data.rows = rows;
    data.columns = columns;
    data.sense = *sense < 0 ? -1 : 1;
    data.rowType.assign(rowTypes, rowTypes + rows);
    data.columnType.assign(columnTypes, columnTypes + columns);
    data.lower.assign(lower, lower + columns);
    data.upper.assign(upper, upper + columns);
    if (startPoint) data.start.assign(startPoint, startPoint + columns);
    std::vector<CodeSpan> places(rows);
    for (int i = 0; i < rows; ++i) places[i] = {rowStarts[i], rowLengths[i]};
    const CodeView view{{code, static_cast<size_t>(codeLength)},
                        {numbers, static_cast<size_t>(numberCount)},
                        {*objectiveStart, *objectiveLength},
                        places};
    model->data = std::move(data);
    const int result = finish(*model, &view);
    // A linear model says as much without its code.
    if (result == NB_OK && (model->nonlinear || !model->data.quadratic.empty() ||
                            !model->data.matrices.empty() || model->data.stochastic.usesParameters))
      model->data.code = {{view.words.begin(), view.words.end()},
                          {view.numbers.begin(), view.numbers.end()},
                          view.objective,
                          std::move(places)};
    return result;
  } catch (const std::bad_alloc&) {
    model->data = {};
    return NB_ERR_MEMORY;
  }
}

int NBgetErrorRowIndex(NBmodel* model, int* row) {
  if (!model || !row) return NB_ERR_ARGUMENT;
  if (model->solution.errorRow < -1) return NB_ERR_NO_DATA;
  *row = model->solution.errorRow;
  return NB_OK;
}

}  // extern "C"
