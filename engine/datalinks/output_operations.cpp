/*
 * Runs the output statements of a model in the order of their list and sends each one's values to
 * text, host memory, a workbook or a database. runOutputOperations chooses the statements and
 * gives them to one OutputRun, which evaluates their code and keeps the text files they share.
 * Files are finished only after the last statement, since a later one may still add to them. A
 * failure travels as RunEnd to the caller's loop, where it is reported and stops the remaining
 * statements.
 */
#include <map>
#include <utility>

#include "engine/datalinks/datalinks.h"
#include "engine/datalinks/text_output.h"
#include "engine/executor/executor.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/message_table.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "links/nimba/nimba.h"

// Output statements of DATA sections. They stand in the model before it is solved and run after it.

namespace karst {
namespace {

constexpr std::size_t LONGEST_LINE = 798;

/// Where a text without line ends breaks, so that no number is cut.
std::size_t breakOf(std::string_view text) {
  const auto inNumber = [&](std::size_t i) {
    return text[i] != '\0' && std::string_view("0123456789.+-eE").find(text[i]) != std::string_view::npos;
  };
  // The text must have more than 798 characters, since the one at place 798 is looked at. If a
  // number takes places 795 to 801, place goes back from 798 to 795 and the whole number moves to
  // the next line.
  std::size_t place = LONGEST_LINE;
  while (place > 0 && inNumber(place) && inNumber(place - 1)) --place;
  // A run of number characters that fills the line is cut after all. A result of 0 would make the
  // caller's loop insert line feeds without end.
  return place > 0 ? place : LONGEST_LINE;
}

/// What @WRITE functions gave, as lines. Only what no line feed ends is broken.
std::string writtenLines(const Evaluation& values) {
  std::string text;
  for (const auto& piece : values.written)
    text += std::holds_alternative<double>(piece) ? numberText(std::get<double>(piece))
                                                  : std::get<std::string>(piece);
  // Without a line feed, find_last_of gives npos, and adding 1 wraps it to 0, so the whole text
  // counts as unended.
  std::size_t start = text.find_last_of('\n') + 1;
  // Text that ends in a line feed stays as it is, and empty text doesn't become a blank line.
  if (start == text.size()) return text;
  while (text.size() - start > LONGEST_LINE) {
    start += breakOf(std::string_view(text).substr(start));
    // The line feed is inserted, not put over a character, and start moves past it. A text of 2000
    // letters becomes lines of 798, 798 and 404.
    text.insert(start++, 1, '\n');
  }
  return text += '\n';
}

// One object serves one call of runOutputOperations, so a file name has the same TextOutputFile
// for all its statements.
class OutputRun {
 public:
  explicit OutputRun(KSTTYPE& ks) : ks_(ks) {}

  void run(const OutputOperation& operation);
  void finish();

 private:
  Evaluation evaluate(int expression);
  void writeText(const OutputOperation& operation, const OutputValues& values, const Evaluation& written);
  void writeToHost(const OutputOperation& operation, const OutputValues& values);

  KSTTYPE& ks_;
  bool leftOut_ = false;
  std::map<std::string, std::unique_ptr<TextOutputFile>> files_;
};

// The code of an expression ends just before that of the next: starts of 1 and 8 mean places 1 to
// 7. The list of starts therefore needs one entry after the last expression.
Evaluation OutputRun::evaluate(int expression) {
  const CompilerLists& lists = ks_.compiler;
  const int first = at(ks_, lists.outputCodeStart, expression),
            next = at(ks_, lists.outputCodeStart, expression + 1);
  Evaluation result = evaluateExpression(ks_, lists.outputCode.block, first, next - 1, {});
  if (result.status != 0) throw RunEnd{static_cast<RunStatus>(result.status)};
  return result;
}

/// All statements of a run that name one file fill it together.
void OutputRun::writeText(const OutputOperation& operation, const OutputValues& values,
                          const Evaluation& written) {
  const std::string text = operation.expression > 0 ? writtenLines(written) : linesOf(ks_, values);
  const std::string name = operation.arguments.empty() ? "" : operation.arguments[0];
  // Without a file name the text goes to the current output unit at once, and finish has nothing
  // to do for it.
  if (name.empty()) return writePiece(ks_, ks_.io.outputUnit, text);
  auto file = files_.find(name);
  if (file == files_.end()) {
    // The mode counts only in the statement that first names the file; a later one can't change
    // how it is written.
    const std::string mode = operation.arguments.size() > 1 ? operation.arguments[1] : "";
    const bool append = mode == "A" || mode == "a";
    file = files_.emplace(name, std::make_unique<TextOutputFile>(ks_, name, append)).first;
  }
  file->second->write(text);
}

// Needs at least one argument. Only a whole number passes; its range is checked in
// writeHostMemory. As there is a single pointer, several items go into one array, row by row.
void OutputRun::writeToHost(const OutputOperation& operation, const OutputValues& values) {
  const ParsedNumber pointer = parseLeadingNumber(operation.arguments[0]);
  if (!pointer.isItem() || pointer.value != std::trunc(pointer.value))
    throw RunEnd{RunStatus::BadPointerArguments};
  writeHostMemory(ks_, std::vector{pointer.value}, values);
}

/// Puts all files in place that can be.
void OutputRun::finish() {
  // A file that fails doesn't keep the others from being finished. The failure is held until the
  // loop is over, and of several the last is thrown.
  std::optional<RunEnd> failure;
  for (auto& [name, file] : files_) {
    try {
      file->finish();
    } catch (const RunEnd& end) {
      failure = end;
    }
  }
  if (failure) throw *failure;
  // A failure above skips this line, but report then shows the same message.
  if (std::exchange(leftOut_, false)) showMessage(ks_, msg::OutputIncomplete);
}

// A status that isn't listed counts as having a solution, so one that comes without values must be
// added here.
bool hasNoSolution(const KSTTYPE& ks) {
  switch (ks.model.solutionStatus) {
    case NB_STATUS_INFEASIBLE:
    case NB_STATUS_UNBOUNDED:
    case NB_STATUS_INFEASIBLE_OR_UNBOUNDED:
    case NB_STATUS_LOCAL_INFEASIBLE:
    case NB_STATUS_NUMERIC_ERROR:
    case NB_STATUS_UNKNOWN:
      return true;
    default:
      return false;
  }
}

void OutputRun::run(const OutputOperation& operation) {
  // Without a solution, workbooks and tables keep their old values; only numbers about the solve, such as its
  // status, are written.
  const bool keepsPlan =
      operation.link == OutputOperation::Workbook || operation.link == OutputOperation::Database;
  if (keepsPlan && !operation.figure && hasNoSolution(ks_)) {
    // Leaving a statement out is no failure: the next ones still run, and finish tells of it.
    leftOut_ = true;
    return;
  }
  OutputValues values{operation.items, operation.figure, operation.table};
  Evaluation written;
  // Without an expression the evaluation stays empty, and so do the pieces and columns that are
  // taken from it.
  if (operation.expression > 0) written = evaluate(operation.expression);
  values.pieces = written.written;
  values.columns = written.columns;
  switch (operation.link) {
    case OutputOperation::Text:
      return writeText(operation, values, written);
    case OutputOperation::HostMemory:
      return writeToHost(operation, values);
    case OutputOperation::Workbook:
      return writeWorkbook(ks_, operation.arguments, values, true);
    case OutputOperation::Database:
      return writeDatabase(ks_, operation.arguments, values);
  }
}

/// The message that tells why an operation failed: the statements of CALC sections have some of their own.
int messageOf(RunStatus status) {
  switch (status) {
    case RunStatus::UndefinedArithmetic:
      return msg::OutputArithmeticError;
    case RunStatus::UnevenTableOutput:
      return msg::OutputLengthsDiffer;
    case RunStatus::CannotOpenFile:
      return msg::CannotOpenInclude;
    default:
      return runErrorMessage(static_cast<int>(status));
  }
}

/// What the message about a failed report in a text file calls the reason; 0 = there was no such message.
int reportFailure(RunStatus status) {
  switch (status) {
    case RunStatus::CannotOpenFile:
      return 1;
    case RunStatus::GeneratorOutOfMemory:
      return 3;
    case RunStatus::DualsDisabled:
      return 4;
    case RunStatus::RangeOfSubstitutedRow:
      return 5;
    case RunStatus::UnevenTableOutput:
      return 7;
    case RunStatus::RangeValuesDisabled:
      return 8;
    default:
      return 0;
  }
}

// A plain text report, with neither expression nor table, gets a second message with the reason as
// a number, such as 1 for a file that can't be opened. Without an operation, that message is left
// out.
void report(KSTTYPE& ks, const RunEnd& end, const OutputOperation* operation) {
  setErrorArguments(ks, end.arguments);
  showMessage(ks, messageOf(end.status));
  const bool isReport = operation != nullptr && operation->link == OutputOperation::Text &&
                        operation->expression == 0 && !operation->table;
  if (isReport && reportFailure(end.status) > 0) {
    ks.message.number1 = reportFailure(end.status);
    showMessage(ks, msg::TextOutputFailed);
  }
  showMessage(ks, msg::OutputIncomplete);
}

}  // namespace

OutputOperations& outputsOf(KSTTYPE& ks) {
  std::shared_ptr<OutputOperations>& outputs = ks.objects->outputs;
  if (outputs == nullptr) outputs = std::make_shared<OutputOperations>();
  return *outputs;
}

void runOutputOperations(KSTTYPE& ks, OutputChoice choice) {
  // This copy of the pointer keeps the list alive while chosen points into it.
  const std::shared_ptr<OutputOperations> outputs = ks.objects->outputs;
  if (outputs == nullptr) return;
  std::vector<const OutputOperation*> chosen;
  // With done at 3 and five statements, New takes those at places 3 and 4; the other choices look
  // at all five.
  for (std::size_t i = choice == OutputChoice::New ? outputs->done : 0; i < outputs->list.size(); ++i)
    if (choice != OutputChoice::SolveFigures || outputs->list[i].figure) chosen.push_back(&outputs->list[i]);
  // Moves to the end whatever the choice and before anything runs, so New won't take up a
  // statement that failed or was passed over.
  outputs->done = outputs->list.size();
  if (chosen.empty()) return;
  startProgressBox(ks, static_cast<int>(chosen.size()), "Running output operations ...");
  if (integerOption(ks, opt::TERSEO) == 0) writeBlank(ks);
  OutputRun run(ks);
  const OutputOperation* operation = nullptr;
  // The lambda sees operation by reference, so report gets the statement that was current when the
  // step failed.
  const auto attempt = [&](auto step) {
    try {
      step();
      return true;
    } catch (const RunEnd& end) {
      report(ks, end, operation);
      return false;
    }
  };
  for (std::size_t i = 0; i < chosen.size(); ++i) {
    moveProgressBox(static_cast<int>(i + 1));
    operation = chosen[i];
    // The first failure ends the loop but not the run: files that were begun are still finished
    // below.
    if (!attempt([&] { run.run(*operation); })) break;
  }
  // A file may belong to several statements, so a failure to finish it is reported without one.
  operation = nullptr;
  attempt([&] { run.finish(); });
  showOutput();
  endProgressBox();
}

}  // namespace karst
