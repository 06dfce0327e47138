/*
 * Carries out the statements that act beyond a calculation: solving, showing generated models,
 * setting options and solver parameters, dialogs, diverting output and splitting a time into
 * parts. The methods find their operands on the interpreter's stack, check the kinds and leave
 * through end(), which does not return, when one does not fit. Those that solve or show a model
 * pass submodel numbers to runSolver, call refresh() before going on, and then judge the interrupt
 * state and show output.
 */
#include <algorithm>
#include <cmath>

#include "engine/commands/commands.h"
#include "engine/executor/interpreter.h"
#include "engine/kernel/host.h"
#include "engine/kernel/option.h"
#include "engine/kernel/wait_for_person.h"
#include "engine/reports/reports.h"
#include "engine/solver/solver.h"

// Statements that act on the whole system: solving, options, stops, output.

namespace karst {

/// @SOLVE, @NEXTKBEST and @DEBUG, under a time limit of their own when the option TATSLV gives one.
void Interpreter::solve(Op op, std::span<const int> submodels) {
  if (op == Op::NEXTKBEST && !mayHaveNextBest(ks_)) end(NoNextBest);
  const std::vector<int> chosen(submodels.begin(), submodels.end());
  // limit is a reference to the option itself, so writing to it changes what the solver finds in
  // ks_; runLimit keeps the old value for the comparison.
  int& limit = integerOption(ks_, opt::TIMLIM);
  const int runLimit = limit, ownSeconds = integerOption(ks_, opt::TATSLV);
  // The statement's own limit counts from now but TIMLIM from the start of the run, so the seconds
  // already used are added and the sum rounded: 12.7 used and 10 allowed give 23.2, thus 23.
  const int deadline = static_cast<int>(runSeconds(ks_) + 0.5 + ownSeconds);
  // A TIMLIM of 0 means no limit, so an own limit then applies at once; otherwise it must fall
  // earlier. Against a TIMLIM of 60, a deadline of 23 is used and one of 75 is not.
  const bool ownLimit = ownSeconds != 0 && (deadline < runLimit || runLimit == 0);
  {
    // The block ends the life of kept before the outcome is judged, so the shortened limit holds
    // for this solve alone.
    const Restore kept(limit);
    if (ownLimit) limit = deadline;
    if (op == Op::DEBUG)
      debugModel(ks_, true, chosen);
    else
      runSolver(ks_, op == Op::SOLVE ? SolverOperation::SolveSubmodels : SolverOperation::NextBest, chosen,
                false);
  }
  refresh();
  showOutput();
  const bool limitsKill = integerOption(ks_, opt::KILLSC) > 0;
  // Running out of time ends the run if the run's own limit was hit or KILLSC is positive;
  // otherwise the next statement follows. An interrupt by the model ends the run just for @DEBUG.
  switch (ks_.executor.interrupt) {
    case BY_USER:
      end(Interrupted);
    case BY_TIME_LIMIT:
      if (!ownLimit || limitsKill) end(TimeLimitReached);
      break;
    case BY_ITERATION_LIMIT:
      if (limitsKill) end(IterationLimitReached);
      break;
    case BY_MODEL:
      if (op == Op::DEBUG) end(Interrupted);
      break;
  }
  // An interrupt that was let pass is cleared here, or a later check such as the one in
  // showTable() would still find it.
  ks_.executor.interrupt = 0;
  ks_.message.onceOnlyCounter = 0;
}

/// @GEN, @GENDUAL, @GENXDET, @STATS and @PIC, which show the submodels' generated model.
void Interpreter::report(Op op, std::span<const int> submodels) {
  const std::vector<int> chosen(submodels.begin(), submodels.end());
  // Whatever is none of the four ops named falls through to the picture, so a new op needs a
  // branch of its own.
  const SolverOperation operation = op == Op::GEN       ? SolverOperation::SubmodelFormulation
                                    : op == Op::GENDUAL ? SolverOperation::SubmodelDual
                                    : op == Op::GENXDE  ? SolverOperation::SubmodelEquivalent
                                    : op == Op::STATS   ? SolverOperation::SubmodelStatistics
                                                        : SolverOperation::SubmodelPicture;
  runSolver(ks_, operation, chosen, false);
  refresh();
  // Stands before showOutput(), so an interrupted report does not get that far; solve() shows its
  // output first.
  endInterrupted(interruptCode(ks_));
  showOutput();
}

/// @GENSCENE(scenario, submodels...) shows the submodels' model of one scenario.
void Interpreter::reportScenario(int count) {
  const std::span<Entry> e = arguments(count);
  if (!isNumber(e[0])) end(BadCalcCommand);
  std::vector<int> submodels;
  for (const Entry& argument : e.subspan(1)) {
    if (argument.kind != Kind::Submodel) end(BadCalcCommand);
    submodels.push_back(argument.reference);
  }
  constexpr double most = LARGEST_CAPACITY;
  // Half is added so that the cast rounds: 2.6 becomes 3.1 and then 3. The clamp comes first
  // because casting a number outside the range of int is undefined.
  const int scenario = static_cast<int>(std::clamp(e[0].value + 0.5, -most, most));
  runSolver(ks_, SolverOperation::SubmodelScenario, submodels, false, {}, scenario);
  refresh();
  endInterrupted(interruptCode(ks_));
  showOutput();
}

/// @SMPS('FILE', submodels...) and @SMPI write the submodels' generated model into a file.
void Interpreter::writeSubmodels(Op op, int count) {
  const std::span<Entry> e = arguments(count);
  if (e[0].kind != Kind::Text) end(TextExpected);
  std::vector<int> submodels;
  for (const Entry& argument : e.subspan(1)) {
    if (argument.kind != Kind::Submodel) end(SubmodelExpected);
    submodels.push_back(argument.reference);
  }
  const std::string file = takeText(e[0]);
  runSolver(ks_, op == Op::SMPS ? SolverOperation::WriteSubmodelsMps : SolverOperation::WriteSubmodelsMpi,
            submodels, false, file);
  refresh();
  endInterrupted(interruptCode(ks_));
  showOutput();
}

/// @SET: an option by its name, to a value or back to its default.
void Interpreter::setOption(int count) {
  constexpr std::string_view all = "DEFAULT";
  const std::span<Entry> e = arguments(count);
  for (Entry& argument : e) resolve(argument);
  if (e[0].kind != Kind::Text) end(BadSetArgument);
  const std::string module = count == 3 && e[2].kind == Kind::Text ? takeText(e[2]) : std::string();
  std::string name = takeText(e[0]);
  std::erase(name, ' ');
  std::transform(name.begin(), name.end(), name.begin(), upperCase);
  // DEFAULT has its special meaning just when it stands alone; with a value it is looked up like
  // an option's name.
  if (count == 1 && name == all) return restoreDefaults(ks_);
  const int number = findOption(name);
  if (number == 0) end(BadSetArgument);
  if (count == 1) return restoreDefault(ks_, number);

  if (!isNumber(e[1])) end(BadSetArgument);
  const double value = e[1].value;
  // HURDLE and HRDLMS count as real whatever kind their option states, so they skip the range
  // check that the cast to int needs.
  const bool isReal =
      option(number).kind == OptionKind::Real || number == opt::HURDLE || number == opt::HRDLMS;
  if (!isReal && std::abs(value) > LARGEST_CAPACITY) end(BadSetArgument);
  // Zero goes without a library name and with two arguments. Other values need three, with a name
  // shorter than the buffer so that the closing zero fits.
  if (number == opt::XSOLVR) {
    const bool named = !module.empty() && module.size() < sizeof ks_.options.externalSolverLibrary;
    if (count != (value == 0 ? 2 : 3) || named != (value != 0)) end(BadSetArgument);
    // copy() returns how many characters it wrote, which is where the terminator goes; without a
    // name that is place 0 and the buffer becomes empty.
    ks_.options.externalSolverLibrary[module.copy(ks_.options.externalSolverLibrary, module.size())] = '\0';
  } else if (count != 2) {
    end(BadSetArgument);
  }
  // A refusal is reported; the run goes on.
  changeOption(ks_, name, isReal ? 1 : static_cast<int>(value), value);
}

/// @APISET(number, 'INT' or 'DOUBLE', value): a parameter of the solver library. @APISET('DEFAULT') drops
/// all.
void Interpreter::setSolverParameter(int count) {
  const std::span<Entry> e = arguments(count);
  // When resolving an argument ends the run, BadApiSet is reported in place of the original
  // status.
  try {
    for (Entry& argument : e) resolve(argument);
  } catch (const RunEnd&) {
    end(BadApiSet);
  }
  const Entry& word = e[count == 1 ? 0 : 1];
  if (word.kind != Kind::Text) end(BadApiSet);
  std::string type = takeText(word);
  std::transform(type.begin(), type.end(), type.begin(), upperCase);
  if (count == 1 && type == "DEFAULT") return dropLibraryParameters(ks_);
  if (count != 3 || !isNumber(e[0]) || !isNumber(e[2])) end(BadApiSet);

  constexpr double tolerance = 1e-5f, most = LARGEST_CAPACITY;
  const double id = std::trunc(e[0].value);
  const bool isReal = type == "DOUBLE";
  // A computed number may lie slightly above a whole one: 7.000001 is taken as 7, while 7.5 is
  // refused.
  const bool isNumbered = e[0].value >= 0 && e[0].value <= most && e[0].value - id <= tolerance;
  if (!isNumbered || (!isReal && type != "INT")) end(BadApiSet);
  const double value = isReal ? e[2].value : std::clamp(e[2].value, -most, most);
  if (!keepLibraryParameter(ks_, static_cast<int>(id), isReal, value)) end(GeneratorOutOfMemory);
}

/// @SOLVERLOG('FILE') opens the solver library's log, @SOLVERLOG() closes it.
void Interpreter::logSolver(int count) {
  const std::span<Entry> e = arguments(count);
  if (count == 0) return closeSolverLog(ks_);
  if (e[0].kind != Kind::Text) end(TextExpected);
  const int status = openSolverLog(ks_, takeText(e[0]), false, false, integerOption(ks_, opt::SOLVLG));
  if (status == 2) end(SolverLibraryFailed);
  if (status != 0) end(CannotOpenFile);
}

/// @STOP, @OKBOX and @PAUSE, whose arguments make a message.
void Interpreter::showDialog(Op op, int count) {
  constexpr std::size_t longest = 799;
  showOutput();
  std::string message;
  // Pieces are joined until 799 characters are reached, and the resize cuts off what went over.
  // shown() copies the texts, so dropTo() still has to release the entries.
  for (int k = top_ - count; k < top_ && message.size() < longest; ++k) message += shown(stack_[k]);
  message.resize(std::min(message.size(), longest));
  dropTo(top_ - count);
  if (op == Op::STOP) end(Stopped, {{}, {}, message.empty() ? " " : message, {}});
  const WaitForPerson wait(ks_);
  if (op == Op::OKBOX) return showNotice(ks_, message);
  if (pauseForUser(ks_, message) & 1) end(Interrupted);
}

// Sends output into a file, or ends a diversion when there are no arguments. A second text "A" or
// "a" appends; anything else starts the file afresh, as fopen's modes a+ and w+ do.
void Interpreter::divert(int count) {
  const std::span<Entry> e = arguments(count);
  if (count == 0) return endDiversion(ks_);
  for (const Entry& argument : e)
    if (argument.kind != Kind::Text) end(TextExpected);
  const std::string mode = count > 1 ? takeText(e[1]) : std::string();
  const std::string name = takeText(e[0]);
  const int status = divertOutput(ks_, name, mode == "A" || mode == "a" ? "a+" : "w+");
  if (status != 0) end(status == 1 ? DivertTooDeep : DivertFailed, {{}, {}, {}, name});
}

/// @RELEASE: the solver may change a variable again that an assignment had fixed.
void Interpreter::releaseVariable() {
  const Entry& e = stack_[--top_];
  if (e.kind != Kind::Variable) end(BadRelease);
  status_[e.reference] = VARIABLE_RELEASED;
  source_[e.reference] = LARGEST_CAPACITY;
}

/// @SOLU([detail], [object], ['header'])
void Interpreter::reportSolution(int count) {
  double detail = 1;
  int details = 0, texts = 0;
  std::string header, object;
  // Arguments are told apart by kind, not by place. A second number or text fails its condition,
  // runs down the chain and reaches the error; of several objects the last one counts.
  for (const Entry& e : arguments(count)) {
    if (e.kind == Kind::Number && ++details == 1)
      detail = std::trunc(e.value);
    else if (e.kind == Kind::Text && ++texts == 1)
      header = takeText(e).substr(0, 799);
    else if (e.kind == Kind::Attribute)
      object = nameAt(ks_, ks_.sets.attributeNames, e.reference);
    else if (e.kind == Kind::RowName)
      object = nameAt(ks_, ks_.rows.names, e.reference);
    else if (e.kind == Kind::Variable && e.reference <= ks_.vars.scalarCount)
      object = nameAt(ks_, ks_.vars.names, e.reference);
    else
      end(BadSoluCall);
  }
  const Restore output(integerOption(ks_, opt::TERSEO), 0);
  writeResultSummary(ks_);
  writeSolution(ks_, detail >= 1, header, object);
  refresh();
  showOutput();
}

/// year, month, ... = @STM2YMDHMS(time)
void Interpreter::splitTime(int count) {
  // The time was pushed after the targets. arguments() has lowered top_ by count + 1, so the time
  // now stands at stack_[top_ + count].
  const std::span<Entry> targets = arguments(count + 1).first(count);
  const Entry& time = stack_[top_ + count];
  if (time.kind == Kind::Undetermined) raise(time);
  if (!isNumber(time)) end(BadTextArithmetic);
  DateTime date{};
  if (!dateOfStandardTime(ks_, time.value, date)) end(UndefinedArithmetic, {{at_, 0, at_}, {}, {}, {}});
  const double parts[] = {double(date.year), double(date.month),  double(date.day), double(weekdayOf(date)),
                          double(date.hour), double(date.minute), date.second};
  // A single attribute takes all seven parts in the order of the array. Separate targets go by
  // position: year, a gap and day receive parts 0 and 2.
  if (count == 1 && targets[0].kind == Kind::Attribute) {
    fixElements(ks_, targets[0].reference, parts);
    return;
  }
  for (std::size_t k = 0; k < targets.size(); ++k) {
    if (targets[k].kind == Kind::Missing) continue;
    if (targets[k].kind != Kind::Variable) end(BadCalcStatement);
    fixVariable(ks_, targets[k].reference, parts[k]);
  }
}

}  // namespace karst
