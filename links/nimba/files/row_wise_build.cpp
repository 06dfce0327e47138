/*
 * Collects a linear model from the instruction code of its rows and turns it into column-wise
 * model data. Loading comes first and creates the build that the model holds; the other calls fail
 * without it. Numbers must be added before a row that refers to them, and constraints get their
 * index from the order in which they arrive. The final call consumes the build and hands the data
 * to the usual end of loading.
 */
#include <algorithm>
#include <new>

#include "links/nimba/rows/matrix.h"
#include "links/nimba/rows/row_terms.h"

namespace karst::nimba {

// A linear model that arrives row by row: only the terms of a row are kept, not its code.
struct RowWiseBuild {
  explicit RowWiseBuild(int columns) : reader({}, columns) {}

  ModelData data;
  bool hasObjective = false;
  std::vector<double> numbers;  // they count on over all rows
  TermReader reader;
  std::vector<LinearTerm> terms;  // of the rows so far
  std::vector<int> ends;          // where each row's terms end
};

namespace {

// Reads a row into build.reader; an error names it.
int readRow(NBmodel* model, int length, const int* code, int row) {
  if (!model || !model->rowWiseBuild || length < 1 || !code) return NB_ERR_ARGUMENT;
  RowWiseBuild& build = *model->rowWiseBuild;
  // Set again for each row, since numbers may have been added after the last one.
  build.reader.setNumbers(build.numbers);
  const RowKind kind = build.reader.read({code, static_cast<size_t>(length)});
  const int result = kind == RowKind::Linear ? int{NB_OK}
                     : errorOf(kind)         ? errorOf(kind)
                                             : int{NB_ERR_NOT_LINEAR};
  if (result != NB_OK) model->solution.errorRow = row;
  return result;
}

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBloadLPInstRowWise(NBmodel* model, int rows, int objectives, int columns, const char* columnTypes,
                        const int*, const double* startPoint, const double* lower, const double* upper) {
  if (!model || rows < 0 || objectives != 1 || columns < 0 ||
      (columns > 0 && (!columnTypes || !lower || !upper)))
    return NB_ERR_ARGUMENT;
  try {
    // The build reaches the model only once it is complete, so running out of memory here leaves
    // an earlier build in place.
    auto build = std::make_shared<RowWiseBuild>(columns);
    build->data.rows = rows;
    build->data.columns = columns;
    build->data.cost.assign(columns, 0.0);
    build->data.columnType.assign(columnTypes, columnTypes + columns);
    build->data.lower.assign(lower, lower + columns);
    build->data.upper.assign(upper, upper + columns);
    if (startPoint) build->data.start.assign(startPoint, startPoint + columns);
    model->rowWiseBuild = std::move(build);
    return NB_OK;
  } catch (const std::bad_alloc&) {
    return NB_ERR_MEMORY;
  }
}

int NBaddLRWNumbers(NBmodel* model, int count, const double* numbers, const int*) {
  if (!model || !model->rowWiseBuild || count < 0 || (count > 0 && !numbers)) return NB_ERR_ARGUMENT;
  std::vector<double>& held = model->rowWiseBuild->numbers;
  // Indices continue across calls: after a first call with 3 numbers, the next one starts at index
  // 3.
  held.insert(held.end(), numbers, numbers + count);
  return NB_OK;
}

int NBaddLRWobjective(NBmodel* model, int sense, int length, const int* code, int* nonzeros) {
  if (const int error = readRow(model, length, code, -1)) return error;
  RowWiseBuild& build = *model->rowWiseBuild;
  if (build.hasObjective) return NB_ERR_ARGUMENT;
  build.hasObjective = true;
  build.data.sense = sense < 0 ? -1 : 1;
  build.data.constant = build.reader.constant;
  for (const LinearTerm& term : build.reader.linear) build.data.cost[term.column] = term.coefficient;
  if (nonzeros) *nonzeros = static_cast<int>(build.reader.linear.size());
  return NB_OK;
}

int NBaddLRWconstraint(NBmodel* model, char type, int length, const int* code, int* nonzeros) {
  // The 0 only stands in until readRow rejects a missing model or build.
  const int row = model && model->rowWiseBuild ? static_cast<int>(model->rowWiseBuild->ends.size()) : 0;
  if (const int error = readRow(model, length, code, row)) return error;
  RowWiseBuild& build = *model->rowWiseBuild;
  if (row >= build.data.rows) return NB_ERR_INDEX;
  const std::vector<LinearTerm>& terms = build.reader.linear;
  build.terms.insert(build.terms.end(), terms.begin(), terms.end());
  build.ends.push_back(static_cast<int>(build.terms.size()));
  build.data.rowType.push_back(type);
  // The code states the row against zero, so its constant changes sides: 2 x + 3 <= 0 gets the
  // right-hand side -3.
  build.data.rhs.push_back(0 - build.reader.constant);
  if (nonzeros) *nonzeros = static_cast<int>(terms.size());
  return NB_OK;
}

int NBbuildLRWModel(NBmodel* model) {
  if (!model || !model->rowWiseBuild) return NB_ERR_ARGUMENT;
  // Moving empties the model's pointer, so the build is gone even if finishLoad fails, and a new
  // one has to be loaded.
  const std::shared_ptr<RowWiseBuild> build = std::move(model->rowWiseBuild);
  ModelData& data = build->data;
  data.matrix = columnWise(data.columns, [&](auto take) {
    // Starts at 0 inside the callback, so that each run of it walks all terms afresh. The loop
    // below also skips empty rows: with ends 2, 2, 5, the term at 2 belongs to row 2.
    int row = 0;
    for (int at = 0; at < static_cast<int>(build->terms.size()); ++at) {
      while (at >= build->ends[row]) ++row;
      take(row, build->terms[at].column, build->terms[at].coefficient);
    }
  });
  model->data = std::move(data);
  return finishLoad(*model, false);
}

}  // extern "C"
