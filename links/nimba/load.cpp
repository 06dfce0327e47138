/*
 * Loads a model into its column-wise matrix, quadratic terms, functions and semidefinite matrices,
 * either from the code of a whole model or row by row. NBloadNLPCode copies its arguments and lets
 * RowAnalysis read the code in blocks on several threads. The row-wise calls must come in order:
 * NBloadLPInstRowWise opens a build, numbers and rows are added to it, and NBbuildLRWModel closes
 * it. Both ways gather linear terms in LinearRows and end in finishLoad, which resets what
 * belonged to the former model, checks the data and empties the model on an error. Row -1 stands
 * for the objective throughout.
 */
#include <algorithm>
#include <atomic>
#include <cassert>
#include <cmath>
#include <ranges>
#include <tuple>
#include <utility>

#include "links/nimba/parameters.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/rows/row_code.h"
#include "links/nimba/rows/row_reader.h"
#include "links/nimba/runs/guarded_call.h"
#include "links/nimba/runs/parallel.h"

namespace karst::nimba {
namespace {

// The linear terms of a model's rows, as they are read. The objective is row -1.
class LinearRows {
 public:
  // Each of the threads that read rows may put them at the same time as the others.
  explicit LinearRows(int rows, int threads = 1) : places_(rows + 1), terms_(threads) {}

  // Replaces what the row had before.
  void put(int row, const std::vector<LinearTerm>& terms, double constant, int thread = 0) {
    std::vector<LinearTerm>& kept = terms_[thread];
    // The place is noted before the terms are appended, while the size of the list is still the
    // index of the first one. Terms of an earlier put stay in the list, but no place refers to
    // them any more. Threads don't collide as long as they put different rows, since each appends
    // to its own list.
    places_[row + 1] = {thread, kept.size(), terms.size(), constant};
    kept.insert(kept.end(), terms.begin(), terms.end());
  }

  // Turns them into costs, right-hand sides and the column-wise matrix.
  void fill(ModelData& data) const {
    data.constant = places_[0].constant;
    data.cost.assign(data.columns, 0.0);
    // This assigns and doesn't add, so it relies on a row naming a column once; of two terms with
    // the same column only the last would count.
    for (const LinearTerm& term : termsOf(-1)) data.cost[term.column] = term.coefficient;
    data.rhs.resize(data.rows);
    // Constants stand on the left side of a row and change sign on the right: 2x + 3 <= 0 becomes
    // 2x <= -3. Subtracting from 0 gives a plain 0 for a constant of 0, where a minus sign would
    // give -0.
    for (int i = 0; i < data.rows; ++i) data.rhs[i] = 0 - places_[i + 1].constant;
    data.matrix = columnWise(data.columns, [&](auto take) {
      for (int i = 0; i < data.rows; ++i)
        for (const LinearTerm& term : termsOf(i)) take(i, term.column, term.coefficient);
    });
  }

 private:
  // The defaults describe a row that was never put: no terms and a constant of 0. An objective
  // left out of a row-wise build thus costs nothing.
  struct Place {
    int thread = 0;
    size_t first = 0, count = 0;
    double constant = 0;
  };

  std::span<const LinearTerm> termsOf(int row) const {
    const Place& place = places_[row + 1];
    return std::span(terms_[place.thread]).subspan(place.first, place.count);
  }

  std::vector<Place> places_;
  std::vector<std::vector<LinearTerm>> terms_;  // by thread
};

}  // namespace

// A linear model that arrives row by row: only the terms of a row are kept, not its code.
struct RowWiseBuild {
  RowWiseBuild(ModelData columns) : data(std::move(columns)), reader({}, data.columns), rows(data.rows) {}

  // Must stay ahead of reader and rows: members are initialised in this order, and both take their
  // sizes from data.
  ModelData data;
  std::vector<double> numbers;  // of all rows so far, whose codes refer to them by place
  RowReader reader;
  LinearRows rows;
};

namespace {

// A row of one instruction: the matrix's order, the count of its elements, and column, i and j of each.
bool readMatrix(std::span<const int> code, int row, int columns, SemidefiniteMatrix& matrix) {
  // The objective can't be a matrix. Two elements need 3 + 3 * 2 = 9 words; a negative count wraps
  // round to a size that no code here has, so it fails too.
  if (row < 0 || code.size() < 3 || code[1] < 0 || code.size() != 3 + 3 * static_cast<size_t>(code[2]))
    return false;
  matrix.row = row;
  matrix.order = code[1];
  for (const int* next = code.data() + 3; next != code.data() + code.size(); next += 3) {
    const auto [column, i, j] = matrix.elements.emplace_back(next[0], next[1], next[2]);
    // Only the lower triangle is accepted, j <= i < order, so an element off the diagonal is given
    // once.
    if (column < 0 || column >= columns || j < 0 || j > i || i >= matrix.order) return false;
  }
  return true;
}

// Reads the rows from the model's code, on several threads: linear terms, quadratic ones, functions and
// matrices.
class RowAnalysis {
 public:
  explicit RowAnalysis(NBmodel& model)
      : model_(model),
        data_(model.data),
        threads_(std::max(intParameter(model, Parameter::Threads), 1)),
        readers_(threads_, RowReader(data_.code.numbers, data_.columns)),
        linear_(data_.rows, threads_) {}

  int run() {
    data_.quadratic.clear();
    data_.matrices.clear();
    const int lines = data_.rows + 1;  // with the objective
    // Code of fewer than 16384 words is read as one block. Otherwise there are up to 16 blocks per
    // thread, which evens out rows of unequal length and lets progress be reported in steps.
    std::vector<Block> blocks(data_.code.words.size() < 1 << 14 ? 1 : std::min(lines, 16 * threads_));
    const int count = static_cast<int>(blocks.size());
    // With 39 rows and one thread, 40 lines fall into 16 blocks: block 0 starts at -1, block 1 at
    // 40 / 16 - 1 = 1, block 2 at 80 / 16 - 1 = 4, and the end of the last is 39. The product is
    // taken in 64 bits because it may exceed an int.
    const auto startOf = [&](int64_t block) { return static_cast<int>(block * lines / count) - 1; };
    std::atomic<bool> stopped = false;
    std::atomic<int> done = 0;
    inParallel(count, threads_, [&](int i, int thread) {
      // A block is read on after an error but keeps only its first one. As blocks are later
      // visited in order, the row reported doesn't depend on which thread was faster.
      for (int row = startOf(i); row < startOf(i + 1) && !stopped; ++row)
        if (const int error = read(row, thread, blocks[i]); error && !blocks[i].error.code)
          blocks[i].error = {error, row};
      ++done;
      if (thread > 0) return;  // callbacks stay on the caller's thread
      model_.progress.loaded = 100.0 * done / count;
      if (callbackStops(model_, NB_AT_LOAD)) stopped = true;
    });
    // Must come before the merge, since blocks may be incomplete after a stop.
    if (stopped) return NB_ERR_INTERRUPTED;
    // Joining the blocks in their order keeps function rows and quadratic terms sorted by row,
    // whichever thread read them; isWellFormed demands this.
    for (const Block& block : blocks) {
      if (block.error.code) return failAt(block.error);
      functionRows_.insert(functionRows_.end(), block.functionRows.begin(), block.functionRows.end());
      data_.quadratic.insert(data_.quadratic.end(), block.quadratic.begin(), block.quadratic.end());
      data_.matrices.insert(data_.matrices.end(), block.matrices.begin(), block.matrices.end());
    }
    data_.stochastic.usesParameters = std::ranges::any_of(readers_, &RowReader::metRandom);
    if (const int error = readFunctions()) return error;
    // Comes last because readFunctions replaces the linear part of the rows it reads.
    linear_.fill(data_);
    return NB_OK;
  }

 private:
  struct RowError {
    int code = NB_OK, row = 0;
  };

  // Some neighbouring rows: what stands in them beside linear terms.
  struct Block {
    std::vector<QuadraticTerm> quadratic;
    std::vector<int> functionRows;
    std::vector<SemidefiniteMatrix> matrices;
    RowError error;
  };

  std::span<const int> codeOf(int row) const {
    return data_.code.at(row < 0 ? data_.code.objective : data_.code.rows[row]);
  }

  // The row outlasts the failed load: finishLoad empties the data but leaves errorRow for
  // NBgetErrorRowIndex.
  int failAt(const RowError& error) {
    model_.solution.errorRow = error.row;
    return error.code;
  }

  int read(int row, int thread, Block& block) {
    const std::span<const int> code = codeOf(row);
    // The first word exists because isSound refuses empty code. A matrix that fails stays half
    // filled in its block, but run returns the error before it takes over that block.
    if (code[0] == ScalarCode::EP_POSD)
      return readMatrix(code, row, data_.columns, block.matrices.emplace_back()) ? NB_OK : NB_ERR_CODE;
    RowReader& reader = readers_[thread];
    const RowKind kind = reader.read(code);
    if (const int error = errorOf(kind)) return error;
    // Put off until the other rows are known: readFunctions reads the code of this row a second
    // time.
    if (kind == RowKind::Nonlinear) {
      block.functionRows.push_back(row);
      return NB_OK;
    }
    linear_.put(row, reader.linear, reader.constant, thread);
    // Coefficients are kept as second derivatives: 3x*x is stored as 6, while 3x*y stays 3.
    for (const ProductTerm& term : reader.products)
      block.quadratic.push_back({row, term.column1, term.column2,
                                 term.column1 == term.column2 ? 2 * term.coefficient : term.coefficient});
    return NB_OK;
  }

  // Quadratic terms are kept as such only when the whole model is quadratic.
  int readFunctions() {
    if (!functionRows_.empty() || intParameter(model_, Parameter::QuadraticRecognition) == 0) {
      // A row comes up once for each of its products, and out of order with the rows already
      // listed. Function row 5 and quadratic terms in rows 2, 2 and 7 give 2, 5, 7 after sorting.
      for (const QuadraticTerm& term : data_.quadratic) functionRows_.push_back(term.row);
      sortUnique(functionRows_);
      data_.quadratic.clear();
    }
    const int count = static_cast<int>(functionRows_.size());
    if (count == 0) return NB_OK;
    constexpr int worthThreads = 64;
    const auto nonlinear = std::make_shared<Nonlinear>();
    // Sized beforehand, like errors, so that threads write to separate elements and nothing moves.
    nonlinear->functions.resize(count);
    std::vector<RowError> errors(count);
    inParallel(count, count > worthThreads ? threads_ : 1, [&](int i, int thread) {
      RowReader& reader = readers_[thread];
      const int row = functionRows_[i];
      errors[i] = {errorOf(reader.readFunction(codeOf(row))), row};
      // Replaces what the first pass put for a quadratic row; otherwise its linear part would come
      // from the wrong reading. It must be taken before this thread's reader goes on to another
      // row.
      linear_.put(row, reader.linear, reader.constant, thread);
      nonlinear->functions[i] = std::move(reader.function);
      nonlinear->functions[i].row = row;
    });
    for (const RowError& error : errors)
      if (error.code) return failAt(error);
    model_.nonlinear = nonlinear;
    return NB_OK;
  }

  NBmodel& model_;
  ModelData& data_;
  const int threads_;
  std::vector<RowReader> readers_;  // one for each thread
  LinearRows linear_;
  std::vector<int> functionRows_;
};

bool allIn(const std::vector<char>& types, std::string_view allowed) {
  return std::ranges::all_of(types, [&](char type) { return allowed.find(type) != allowed.npos; });
}

bool isSound(const ModelData& data, bool fromCode) {
  const auto rows = static_cast<size_t>(data.rows), columns = static_cast<size_t>(data.columns);
  const auto isNumber = [](double bound) { return !std::isnan(bound); };
  // The sum is formed as size_t, so a large start and length can't overflow an int.
  const auto fits = [&](const CodeSpan& place) {
    return place.start >= 0 && place.length > 0 &&
           static_cast<size_t>(place.start) + place.length <= data.code.words.size();
  };
  // Infinite bounds pass, NaN doesn't. The size of rowType also catches a row-wise build that got
  // fewer constraints than it announced.
  return data.rowType.size() == rows && data.columnType.size() == columns && data.lower.size() == columns &&
         data.upper.size() == columns && allIn(data.rowType, "LEG") && allIn(data.columnType, "CIB") &&
         std::ranges::all_of(data.lower, isNumber) && std::ranges::all_of(data.upper, isNumber) &&
         (!fromCode || (data.code.rows.size() == rows && fits(data.code.objective) &&
                        std::ranges::all_of(data.code.rows, fits)));
}

// What both ways to load a model begin with.
ModelData columnsOnly(int rows, int columns, const char* types, const double* lower, const double* upper,
                      const double* start) {
  ModelData data;
  data.rows = rows;
  data.columns = columns;
  data.columnType.assign(types, types + columns);
  data.lower.assign(lower, lower + columns);
  data.upper.assign(upper, upper + columns);
  // Without a start the vector stays empty, and startingPoint then begins at 1, moved between the
  // bounds.
  if (start) data.start.assign(start, start + columns);
  return data;
}

// Takes a row into the row-wise build; an error names it.
int addRow(NBmodel* model, int row, int length, const int* code, int* nonzeros) {
  if (!model || !model->rowWiseBuild || length < 1 || !code) return NB_ERR_ARGUMENT;
  RowWiseBuild& build = *model->rowWiseBuild;
  if (row >= build.data.rows) return NB_ERR_INDEX;
  return guardedCall([&]() -> int {
    // Set anew for each row, because numbers added since the last one may have moved the vector to
    // other memory.
    build.reader.setNumbers(build.numbers);
    const RowKind kind = build.reader.read({code, static_cast<size_t>(length)});
    // Quadratic rows are refused as well, since a row-wise build keeps no code from which they
    // could be read later.
    if (kind != RowKind::Linear) {
      model->solution.errorRow = row;
      return errorOf(kind) ? errorOf(kind) : int{NB_ERR_NOT_LINEAR};
    }
    build.rows.put(row, build.reader.linear, build.reader.constant);
    if (nonzeros) *nonzeros = static_cast<int>(build.reader.linear.size());
    return NB_OK;
  });
}

}  // namespace

int finishLoad(NBmodel& model, bool fromCode) {
  model.nonlinear.reset();
  model.convexity = -1;
  model.solution = {{.status = NB_STATUS_UNLOADED}};
  model.progress = {};
  model.basis.clear();
  model.rowWise = {};
  model.excluded.clear();
  model.infeasibleSet = model.unboundedSet = {};
  model.scenarios.reset();
  int error = isSound(model.data, fromCode) ? NB_OK : NB_ERR_ARGUMENT;
  if (!error && callbackStops(model, NB_AT_LOAD_START)) error = NB_ERR_INTERRUPTED;
  if (!error && fromCode) error = guardedCall([&] { return RowAnalysis(model).run(); });
  model.progress.loaded = 100;
  if (!error && callbackStops(model, NB_AT_LOAD_END)) error = NB_ERR_INTERRUPTED;
  // The former model is gone by now, so a failed load leaves an empty one whose status is still
  // NB_STATUS_UNLOADED.
  if (error) {
    model.data = {};
    model.nonlinear.reset();
    return error;
  }
  // A linear model says as much without its code.
  if (!isNonlinear(model) && model.data.matrices.empty() && !model.data.stochastic.usesParameters)
    model.data.code = {};
  model.solution.status = NB_STATUS_LOADED;
  assert(isWellFormed(model));
  return NB_OK;
}

bool isWellFormed(const NBmodel& model) {
  const ModelData& data = model.data;
  const auto isColumn = [&](int column) { return column >= 0 && column < data.columns; };
  // Strictly: equal neighbours fail too, which rules out duplicates. Empty and single-element
  // ranges pass.
  const auto rises = [](const auto& values) {
    return std::ranges::adjacent_find(values, std::greater_equal()) == values.end();
  };
  const SparseMatrix& matrix = data.matrix;
  const auto columns = static_cast<size_t>(data.columns), rows = static_cast<size_t>(data.rows);
  if (data.cost.size() != columns || data.lower.size() != columns || data.upper.size() != columns ||
      data.columnType.size() != columns || data.rhs.size() != rows || data.rowType.size() != rows ||
      matrix.start.size() != columns + 1 || static_cast<size_t>(matrix.start.back()) != matrix.row.size() ||
      matrix.value.size() != matrix.row.size() || !std::ranges::is_sorted(matrix.start))
    return false;
  std::vector<int> lastColumn(rows, -1);  // solvers refuse a column that names a row twice
  for (int j = 0; j < data.columns; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) {
      const int row = matrix.row[k];
      // lastColumn holds the column that last named the row. If column 4 names row 2 twice, the
      // second exchange returns 4 and the check fails; rows needn't be sorted within a column.
      if (row < 0 || row >= data.rows || std::exchange(lastColumn[row], j) == j) return false;
    }
  const auto placeOf = [](const QuadraticTerm& term) {
    return std::tuple(term.row, term.column1, term.column2);
  };
  if (!rises(data.quadratic | std::views::transform(placeOf)) ||
      !std::ranges::all_of(data.quadratic, [&](const QuadraticTerm& term) {
        return term.row >= -1 && term.row < data.rows && isColumn(term.column1) && isColumn(term.column2) &&
               term.column1 <= term.column2;
      }))
    return false;
  const std::span functions = rowFunctions(model);
  return rises(functions | std::views::transform(&RowFunction::row)) &&
         std::ranges::all_of(functions, [&](const RowFunction& function) {
           return function.row < data.rows && rises(function.columns) &&
                  std::ranges::all_of(function.columns, isColumn);
         });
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
  return guardedCall([&] {
    ModelData data = columnsOnly(rows, columns, columnTypes, lower, upper, startPoint);
    // 1 minimises and -1 maximises; a sense of 0 counts as minimising.
    data.sense = *sense < 0 ? -1 : 1;
    data.rowType.assign(rowTypes, rowTypes + rows);
    data.code.words.assign(code, code + codeLength);
    data.code.numbers.assign(numbers, numbers + numberCount);
    // Places are copied unchecked here; isSound compares them with the code before anything is
    // read through them.
    data.code.objective = {*objectiveStart, *objectiveLength};
    for (int i = 0; i < rows; ++i) data.code.rows.push_back({rowStarts[i], rowLengths[i]});
    model->data = std::move(data);
    return finishLoad(*model, true);
  });
}

int NBloadLPInstRowWise(NBmodel* model, int rows, int objectives, int columns, const char* columnTypes,
                        const int*, const double* startPoint, const double* lower, const double* upper) {
  if (!model || rows < 0 || objectives != 1 || columns < 0 ||
      (columns > 0 && (!columnTypes || !lower || !upper)))
    return NB_ERR_ARGUMENT;
  return guardedCall([&] {
    // Drops a build already under way. The loaded model stays usable until NBbuildLRWModel
    // replaces it.
    model->rowWiseBuild =
        std::make_shared<RowWiseBuild>(columnsOnly(rows, columns, columnTypes, lower, upper, startPoint));
    return NB_OK;
  });
}

int NBaddLRWNumbers(NBmodel* model, int count, const double* numbers, const int*) {
  if (!model || !model->rowWiseBuild || count < 0 || (count > 0 && !numbers)) return NB_ERR_ARGUMENT;
  std::vector<double>& held = model->rowWiseBuild->numbers;
  // Codes count through the batches: after batches of 3 and 2 numbers, the first of the second
  // batch has index 3. Numbers must therefore be added before the rows that use them.
  held.insert(held.end(), numbers, numbers + count);
  return NB_OK;
}

int NBaddLRWobjective(NBmodel* model, int sense, int length, const int* code, int* nonzeros) {
  // May be called again before the build is closed: the last objective accepted replaces the
  // earlier one.
  const int error = addRow(model, -1, length, code, nonzeros);
  if (error == NB_OK) model->rowWiseBuild->data.sense = sense < 0 ? -1 : 1;
  return error;
}

int NBaddLRWconstraint(NBmodel* model, char type, int length, const int* code, int* nonzeros) {
  const int row =
      model && model->rowWiseBuild ? static_cast<int>(model->rowWiseBuild->data.rowType.size()) : 0;
  const int error = addRow(model, row, length, code, nonzeros);
  // The count of types is the index of the next row, so a refused row leaves its index free for
  // another try. The letter itself is checked only when the model is built.
  if (error == NB_OK) model->rowWiseBuild->data.rowType.push_back(type);
  return error;
}

int NBbuildLRWModel(NBmodel* model) {
  if (!model || !model->rowWiseBuild) return NB_ERR_ARGUMENT;
  return guardedCall([&] {
    // Moving the pointer out ends the build whatever the outcome; a second call gets
    // NB_ERR_ARGUMENT.
    const std::shared_ptr<RowWiseBuild> build = std::move(model->rowWiseBuild);
    build->rows.fill(build->data);
    model->data = std::move(build->data);
    return finishLoad(*model, false);
  });
}

int NBgetErrorRowIndex(NBmodel* model, int* row) {
  if (!model || !row) return NB_ERR_ARGUMENT;
  // -1 is a valid answer, the objective; only values below it mean that no row is known.
  if (model->solution.errorRow < -1) return NB_ERR_NO_DATA;
  *row = model->solution.errorRow;
  return NB_OK;
}

}  // extern "C"
