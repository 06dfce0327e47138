#include <omp.h>

#include <algorithm>
#include <atomic>
#include <new>

#include "engine/executor/executor.h"
#include "engine/generator/first_failure.h"
#include "engine/generator/generator.h"
#include "engine/generator/scalar_rows.h"
#include "engine/generator/structure.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/threads.h"
#include "engine/solver/solver.h"
#include "numerics/scalar_codes.h"

namespace karst {

namespace {

/// Rows that stand side by side in the scalar model, translated by one thread. Their code lies together and
/// counts its numbers from the first one on: a million short rows would be a million small arrays.
struct RowBlock {
  int first = 0, end = 0;  ///< rows after the fixed ones, from 0
  ScalarRow code;
  std::vector<int> codeEnd;  ///< of each row
  std::vector<std::pair<int, int>> properties;
  std::vector<int> random;  ///< rows with random variables
  std::size_t expectedWords = 0;
  int message = 0;
};

/// Copies code whose numbers come to stand behind `numbers` others.
void copyCode(std::span<const int> from, int* to, int numbers) {
  std::copy(from.begin(), from.end(), to);
  for (std::size_t i = 0; i < from.size();) {
    const ScalarInstruction instruction = readScalarInstruction(from, i);
    if (instruction.code == ScalarCode::PUSHNUM) to[i + 1] += numbers;
    i = instruction.next();
  }
}

/// The translation of all rows and where it goes.
class Scalarization {
 public:
  Scalarization(KSTTYPE& ks, ScalarModel& model)
      : ks_(ks),
        model_(model),
        fixed_(ks.vars.fixedCount),
        count_(ks.rows.count - fixed_),
        objective_(ks.rows.objectiveRow) {}

  int run() {
    putObjectiveFirst(ks_);
    if (ks_.io.traceLevel >= 1) traceFrames();
    cutIntoBlocks();
    double start = steadySeconds();
    const auto traceTime = [&](std::string_view part) {
      if (ks_.io.traceLevel < 1) return;
      const double end = steadySeconds();
      writeLine(ks_, std::string(part) + fixedField(end - start, 9, 2));
      writeBlank(ks_);
      start = end;
    };
    if (const int status = translate()) return status;
    traceTime(" SCALARIZATION LOOP 1 TIME: ");
    for (const RowBlock& block : blocks_) {
      model_.rowProperties.insert(model_.rowProperties.end(), block.properties.begin(),
                                  block.properties.end());
      for (const int row : block.random) at(ks_, ks_.rows.isChanceRow, row) = 1;
    }
    buildColumns(ks_, model_);
    traceTime(" Buildvtypearray loop time: ");
    const int status = layOut();
    traceTime(" SCALARIZATION LOOP 2 TIME: ");
    return status;
  }

 private:
  // Callbacks between two blocks of rows may move memory, so no view is kept.
  int rowAt(int i) const { return at(ks_, ks_.rows.rowAtPosition, fixed_ + 1 + i); }
  int codeOf(int row) const { return at(ks_, ks_.rows.firstCodeWord, row); }
  void traceFrames();
  void cutIntoBlocks();
  int translate();
  void translate(RowBlock& block);
  int failure(const RowBlock& block);
  void addStandIns();
  int layOut();

  KSTTYPE& ks_;
  ScalarModel& model_;
  const int fixed_, count_, objective_;
  std::vector<RowBlock> blocks_;
};

void Scalarization::traceFrames() {
  constexpr std::size_t mostShown = 5;
  for (int i = 0; i < count_; ++i) {
    const std::span<const int> frame = rowFrame(ks_, rowAt(i));
    writeLine(ks_, "LOADING FRAME FOR ROW, FRAME LENGTH = " + std::to_string(rowAt(i)) + " " +
                       std::to_string(frame.size()));
    std::string members = "FRAME: ";
    for (const int member : frame.first(std::min(frame.size(), mostShown)))
      members += " " + std::to_string(member);
    writeLine(ks_, members);
  }
}

void Scalarization::cutIntoBlocks() {
  constexpr std::size_t wordsPerBlock = 1 << 14;
  constexpr std::size_t wordsPerTerm = 6;  // a constant, a variable, their product, its sum with the rest
  constexpr std::size_t wordsPerRow = 8;
  std::size_t words = wordsPerBlock;
  for (int i = 0; i < count_; ++i) {
    if (words >= wordsPerBlock) {
      blocks_.emplace_back().first = i;
      words = 0;
    }
    words += wordsPerTerm * rowVariables(ks_, rowAt(i)).size() + wordsPerRow;
    blocks_.back().end = i + 1;
    blocks_.back().expectedWords = words;
  }
  // The calling thread's memory comes in large pages, that of the others doesn't.
  for (RowBlock& block : blocks_) {
    block.code.code.reserve(block.expectedWords);
    block.code.numbers.reserve(block.expectedWords / 4);
  }
}

void Scalarization::translate(RowBlock& block) {
  try {
    for (int i = block.first; i < block.end && block.message == 0; ++i) {
      const int row = rowAt(i);
      block.code.convexity = block.code.modelLine = 0;
      block.code.random = false;
      block.message = scalarizeRow(ks_, codeOf(row), rowFrame(ks_, row), block.code);
      block.codeEnd.push_back(static_cast<int>(block.code.code.size()));
      if (block.code.convexity > 0) block.properties.emplace_back(row, block.code.convexity);
      if (block.code.random) block.random.push_back(row);
    }
  } catch (const std::bad_alloc&) {
    block.message = msg::OutOfSystemMemory;
  }
}

/// Leaves what the message about a block's last row needs; its number.
int Scalarization::failure(const RowBlock& block) {
  const int row = rowAt(block.first + std::max(static_cast<int>(block.codeEnd.size()) - 1, 0));
  const int line = block.code.modelLine;
  if (block.code.faultySet != 0) ks_.message.number2 = block.code.faultySet;
  ks_.message.executingLine = line != 0 ? line : modelLineOf(ks_, codeOf(row));
  return block.message;
}

int Scalarization::translate() {
  const int blocks = static_cast<int>(blocks_.size());
  FirstFailure failed(blocks);
  std::atomic<int> done = 0;
#pragma omp parallel for schedule(dynamic, 1) num_threads(threadCount(ks_))
  for (int b = 0; b < blocks; ++b) {
    if (failed.isBefore(b)) continue;
    RowBlock& block = blocks_[b];
    translate(block);
    if (block.message != 0) failed.report(b);
    const int finished = done += block.end - block.first;
    if (omp_get_thread_num() != 0) continue;
    moveProgressBox(finished);
    postSolveStatus(ks_);
    if (interruptCode(ks_) != 0) failed.report(-1);
  }
  endProgressBox();
  if (const int interrupt = interruptCode(ks_)) return interruptMessage(interrupt);
  return failed.first() < blocks ? failure(blocks_[failed.first()]) : 0;
}

/// A model without objective minimises 0. One without constraints or columns has a first row that holds an
/// additional last column at 0.
void Scalarization::addStandIns() {
  const auto put = [&](ScalarCode code, int operand) {
    model_.code.insert(model_.code.end(), {static_cast<int>(code), operand});
  };
  if (objective_ == 0) {
    model_.sense = 1;
    model_.objectiveLength = 2;
    put(ScalarCode::PUSHNUM, 0);
    model_.numbers.push_back(0);
  }
  model_.dummyRow = ks_.vars.explicitCount < 1 || count_ - (objective_ != 0) < 1;
  if (!model_.dummyRow) return;
  model_.rowStart.push_back(static_cast<int>(model_.code.size()));
  model_.rowLength.push_back(2);
  model_.rowType.push_back('E');
  // Random variables are no columns of the solver library.
  put(ScalarCode::PUSHVAR, ks_.vars.explicitCount - ks_.stochastic.randomCount);
}

/// Puts the blocks one behind the other.
int Scalarization::layOut() {
  addStandIns();
  const int blocks = static_cast<int>(blocks_.size());
  std::vector<std::size_t> codeAt(blocks), numberAt(blocks);
  std::size_t words = model_.code.size(), numbers = model_.numbers.size();
  for (int b = 0; b < blocks; ++b) {
    codeAt[b] = words;
    numberAt[b] = numbers;
    words += blocks_[b].code.code.size();
    numbers += blocks_[b].code.numbers.size();
  }
  if (words > LARGEST_CAPACITY || numbers > LARGEST_CAPACITY) return msg::OutOfSystemMemory;
  model_.code.resize(words);
  model_.numbers.resize(numbers);

  const View<int> kinds = view(ks_, ks_.rows.rowRelation);
  const int before = model_.dummyRow - (objective_ != 0);  // rows of the library before row 0 of ours
  model_.rowStart.resize(before + count_);
  model_.rowLength.resize(before + count_);
  model_.rowType.resize(before + count_);
#pragma omp parallel for schedule(dynamic, 1) num_threads(threadCount(ks_))
  for (int b = 0; b < blocks; ++b) {
    RowBlock& block = blocks_[b];
    int* const code = model_.code.data() + codeAt[b];
    copyCode(block.code.code, code, static_cast<int>(numberAt[b]));
    std::copy(block.code.numbers.begin(), block.code.numbers.end(), model_.numbers.data() + numberAt[b]);
    int start = 0;
    for (int i = block.first; i < block.end; ++i) {
      const int row = rowAt(i), end = block.codeEnd[i - block.first];
      const int place = static_cast<int>(codeAt[b]) + start, length = end - start;
      start = end;
      if (row == objective_) {
        model_.objectiveStart = place;
        model_.objectiveLength = length;
        model_.sense = Relation{kinds[row]} == Relation::Minimize ? 1 : -1;
        continue;
      }
      model_.rowStart[before + i] = place;
      model_.rowLength[before + i] = length;
      model_.rowType[before + i] = rowType(Relation{kinds[row]});
    }
    block = {};
  }
  return 0;
}

}  // namespace

int scalarizeModel(KSTTYPE& ks, ScalarModel& model) {
  model = {};
  compactPool(ks);  // nothing moves while the threads run
  startProgressBox(ks, ks.rows.count - ks.vars.fixedCount, "Scalarizing model ...");
  try {
    return Scalarization(ks, model).run();
  } catch (const std::bad_alloc&) {
    return msg::OutOfSystemMemory;
  }
}

}  // namespace karst
