#include <omp.h>

#include <algorithm>
#include <atomic>
#include <new>

#include "engine/executor/executor.h"
#include "engine/generator/first_failure.h"
#include "engine/generator/generation_messages.h"
#include "engine/generator/generator.h"
#include "engine/generator/scalar_codes.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/solver/solver.h"

namespace karst {

std::span<const int> rowFrame(KSTTYPE& ks, int row) {
  const View<int> start = view(ks, ks.rows.ROWIXSTART);
  int first = start[row];
  int length = start[row + 1] - first;
  if (at(ks, ks.rows.ROWNAMEIX, row) > 0) {  // a named row's stretch starts with the sets of its members
    length /= 2;
    first += length;
  }
  return {view(ks, ks.rows.indexValues).data() + first - 1, static_cast<std::size_t>(length)};
}

namespace {

/// Types and bounds of the solver's columns, with one more for a dummy row.
void buildColumns(KSTTYPE& ks, ScalarModel& model) {
  const int columns = ks.vars.explicitCount;
  model.columnType.assign(columns + 1, 'C');
  model.lower.assign(columns + 1, 0);
  model.upper.assign(columns + 1, ks.run.infinity);
  const View<int> order = view(ks, ks.vars.VARORDER), integer = view(ks, ks.vars.VARINT);
  const View<double> lower = view(ks, ks.vars.VARLB), upper = view(ks, ks.vars.VARUB);
  int integers = 0, binaries = 0;
#pragma omp parallel for schedule(static) num_threads(NUMTHREADS(ks)) reduction(+ : integers, binaries) if (columns > 100)
  for (int j = 0; j < columns; ++j) {
    const int slot = order[ks.vars.fixedCount + 1 + j];
    double low = lower[slot], high = upper[slot];
    if (low == 0 && high == ks.run.minusInfinity) {
      low = ks.run.minusInfinity;
      high = ks.run.infinity;
    }
    if (integer[slot] != 0) {
      const bool binary = low == 0 && high == 1;
      model.columnType[j] = binary ? 'B' : 'I';
      ++integers;
      binaries += binary;
    }
    model.lower[j] = low;
    model.upper[j] = high;
  }
  model.integerColumns = integers;
  model.binaryColumns = binaries;
}

int translateRow(KSTTYPE& ks, int row, int codeStart, ScalarRow& result) {
  // A long row, such as an objective over a million links, shouldn't be moved while it grows.
  constexpr std::size_t wordsPerTerm = 6;  // a constant, a variable, their product, its sum with the rest
  const View<int> start = view(ks, ks.rows.ROWCOLSTART);
  const std::size_t terms = start[row + 1] - start[row];
  try {
    result.code.reserve(wordsPerTerm * terms + 16);
    result.numbers.reserve(terms + 1);
  } catch (const std::bad_alloc&) {
    constexpr int noMemory = 6;
    return noMemory;
  }
  return SCALARIZEROW_P(ks, codeStart, rowFrame(ks, row), result);
}

/// Puts a row's code and numbers into their place; the row counted its numbers from 0.
void placeRow(const ScalarRow& row, ScalarModel& model, std::size_t codeStart, std::size_t numberStart) {
  int* const code = model.code.data() + codeStart;
  std::copy(row.code.begin(), row.code.end(), code);
  for (std::size_t i = 0; i < row.code.size();) {
    const ScalarInstruction instruction = readScalarInstruction(row.code, i);
    if (instruction.code == ScalarCode::PUSHNUM) code[i + 1] += static_cast<int>(numberStart);
    i = instruction.next();
  }
  std::copy(row.numbers.begin(), row.numbers.end(),
            model.numbers.begin() + static_cast<std::ptrdiff_t>(numberStart));
}

}  // namespace

int SCALARIZEMODEL_P(KSTTYPE& ks, ScalarModel& model) {
  model = {};
  CMPACT(ks);  // nothing moves while the threads run
  const int fixed = ks.vars.fixedCount;
  const int count = ks.rows.count - fixed;
  const View<int> order = view(ks, ks.rows.ROWPERM), positions = view(ks, ks.rows.ROWPOS);
  const int objective = ks.rows.objectiveRow;
  if (objective != 0 && positions[objective] > fixed + 1) {
    const int other = order[fixed + 1];
    std::swap(order[positions[objective]], order[fixed + 1]);
    std::swap(positions[objective], positions[other]);
  }

  KSBPOST(ks, count, "Scalarizing model ...");
  std::vector<ScalarRow> rows(count);
  std::vector<char> statuses(count, 0);
  FirstFailure failure(count);
  std::atomic<int> done = 0;
  const View<int> codeStart = view(ks, ks.rows.ROWEXPPOS);
#pragma omp parallel for schedule(dynamic, 1) num_threads(NUMTHREADS(ks))
  for (int i = 0; i < count; ++i) {
    if (failure.isBefore(i)) continue;
    const int row = order[fixed + 1 + i];
    statuses[i] = static_cast<char>(translateRow(ks, row, codeStart[row], rows[i]));
    if (statuses[i] != 0) failure.report(i);
    const int finished = ++done;
    if (omp_get_thread_num() != 0) continue;
    KSBUPDT(finished);
    POSTSOLSTATUS(ks);
    if (CHKINTERRUPT(ks) != 0) failure.report(-1);
  }
  KSBREMV();
  if (const int interrupt = CHKINTERRUPT(ks)) return interrupt == 2 ? 10 : interrupt == 3 ? 11 : 9;
  if (const int i = failure.first(); i < count) {
    const int line = rows[i].modelLine;
    if (rows[i].faultySet != 0) ks.message.number2 = rows[i].faultySet;
    ks.message.executingLine = line != 0 ? line : modelLineOf(ks, codeStart[order[fixed + 1 + i]]);
    return statuses[i];
  }

  for (int i = 0; i < count; ++i) {
    if (ks.stochastic.stageCount >= 0) at(ks, ks.rows.ROWCHANCE, order[fixed + 1 + i]) = rows[i].random;
    if (rows[i].convexity > 0) model.rowProperties.emplace_back(order[fixed + 1 + i], rows[i].convexity);
  }
  buildColumns(ks, model);

  const int constraints = count - (objective != 0);
  model.dummyRow = ks.vars.explicitCount < 1 || constraints < 1;
  std::vector<std::size_t> codeAt(count), numberAt(count);
  std::size_t words = 0, numbers = 0;
  const auto put = [&](ScalarCode code, int operand) {
    model.code.insert(model.code.end(), {static_cast<int>(code), operand});
    words += 2;
  };
  if (objective == 0) {
    model.sense = 1;
    model.objectiveLength = 2;
    put(ScalarCode::PUSHNUM, 0);
    model.numbers.push_back(0);
    numbers = 1;
  }
  if (model.dummyRow) {
    model.rowStart.push_back(static_cast<int>(words));
    model.rowLength.push_back(2);
    model.rowType.push_back('E');
    put(ScalarCode::PUSHVAR, ks.vars.explicitCount);
  }
  const View<int> kinds = view(ks, ks.rows.NRTYPE);
  for (int i = 0; i < count; ++i) {
    codeAt[i] = words;
    numberAt[i] = numbers;
    words += rows[i].code.size();
    numbers += rows[i].numbers.size();
    const int row = order[fixed + 1 + i];
    if (row == objective) {
      model.objectiveStart = static_cast<int>(codeAt[i]);
      model.objectiveLength = static_cast<int>(rows[i].code.size());
      model.sense = kinds[row] == -2 ? 1 : -1;
    } else {
      model.rowStart.push_back(static_cast<int>(codeAt[i]));
      model.rowLength.push_back(static_cast<int>(rows[i].code.size()));
      model.rowType.push_back(kinds[row] == -1 ? 'G' : kinds[row] == 1 ? 'L' : 'E');
    }
  }
  if (words > LARGEST_CAPACITY || numbers > LARGEST_CAPACITY) return 6;
  model.code.resize(words);
  model.numbers.resize(numbers);
#pragma omp parallel for schedule(dynamic, 1) num_threads(NUMTHREADS(ks))
  for (int i = 0; i < count; ++i) {
    placeRow(rows[i], model, codeAt[i], numberAt[i]);
    rows[i] = {};
  }
  return 0;
}

}  // namespace karst
