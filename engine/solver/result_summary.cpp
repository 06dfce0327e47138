/*
 * Reports the outcome of the last solve as messages and lines of text. writeResultSummary creates
 * a Summary, whose write() picks the headline by solution status and adds objective, bound and
 * effort where they make sense; notes on the model's structure and expected values follow for
 * nearly every status. The lines pass through line(), which drops them when output is terse, while
 * messages are shown regardless. Numbers equal to ks.run.minusInfinity count as unknown and are
 * left out or shown as N/A.
 */
#include <cmath>
#include <string>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/solver/solver.h"
#include "engine/solver/unsolved_rows.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// Writes the lines about the last solve.
class Summary {
 public:
  // Together with the test in writeResultSummary this makes three levels: up to 1 lines and
  // messages, at 2 messages without the lines, from 3 on nothing.
  explicit Summary(KSTTYPE& ks) : ks_(ks), s_(ks.solver), verbose_(integerOption(ks, opt::TERSEO) <= 1) {}

  void write();

 private:
  void line(std::string_view text) {
    if (verbose_) writeLine(ks_, text);
  }
  void value(std::string_view label, double number) {
    const auto field =
        reportField(number, 28, integerOption(ks_, opt::PRECIS), realOption(ks_, opt::CUTOFF), true);
    const std::string text = " " + std::string(label) + field.value_or("");
    int& width = integerOption(ks_, opt::LINLEN);
    // Raises the line length for this one line if the text is longer, so that label and number
    // stay together: a limit of 50 becomes 60 for a text of 60 characters, and the old limit
    // returns at the end of the function.
    const Restore whole(width, std::max(width, static_cast<int>(text.size())));
    line(text);
  }
  void count(std::string_view label, int number, int width) {
    line(std::string(label) + integerField(number, width));
  }
  // Exact comparison is right here, because the marker is assigned and not computed.
  bool known(double number) const { return number != ks_.run.minusInfinity; }
  // The solver types for which a bound on the objective is reported and tolerances are discussed.
  bool branches() const {
    return s_.type == SOLVER_GLOBAL || s_.type == SOLVER_BRANCHING || s_.type == SOLVER_BRANCH_PRICE;
  }

  void found(const std::string& solution) {
    line("  " + solution + (leavesRowsUnsolved(ks_) ? " of a submodel" : "") + " found.");
  }
  void objective() {
    if (ks_.rows.objectiveRow != 0) value(" Objective value:              ", s_.objective);
  }
  void bound() {
    if (ks_.rows.objectiveRow != 0 && branches() && known(s_.bestBound))
      value(" Objective bound:              ", s_.bestBound);
  }
  void effort();
  void toleranceNotes();
  void modelNotes();
  void infeasibleScenario();
  void expectedValues();
  void numericError();

  KSTTYPE& ks_;
  const SolverResults& s_;
  const bool verbose_;
};

void Summary::effort() {
  if (known(s_.infeasibility)) value(" Infeasibilities:              ", s_.infeasibility);
  const int steps = s_.integers[SolverProgress::Steps];
  // A negative number of steps means that there is none to report.
  if ((branches() || s_.type == SOLVER_MULTISTART) && steps >= 0)
    count("  Extended solver steps:              ", steps, 18);
  if (s_.type == SOLVER_MULTISTART && s_.bestStart >= 1)
    count("  Best multistart solution found at step:", s_.bestStart, 15);
  count("  Total solver iterations:            ", s_.iterations, 18);
  line("  Elapsed runtime seconds:    " + fixedField(runSeconds(ks_), 26, 2));
}

/// A solver that may stop within a wide tolerance of the optimum says so.
void Summary::toleranceNotes() {
  if (ks_.rows.objectiveRow == 0 || !branches()) return;
  const opt::Opt tolerance = s_.type == SOLVER_GLOBAL ? opt::GLBOPT : opt::IPTOLR;
  // The yardstick is the option's default, not its present value. Nothing is said unless the
  // present tolerance is wider and the gap would have failed the default. With a default of
  // 0.00001, an objective of 1000 and a bound of 1000.5, the gap of 0.5 exceeds 0.01 and the note
  // appears.
  const double standard = option(tolerance).realDefault;
  const double gap = std::abs(s_.objective - s_.bestBound);
  bool separated = false;
  // Puts one blank line before the first note, however many follow.
  const auto note = [&](std::string_view text) {
    if (!separated) line("");
    separated = true;
    line(text);
  };
  if (realOption(ks_, tolerance) > standard &&
      gap > standard * std::min(std::abs(s_.objective), std::abs(s_.bestBound)))
    note("* Relative optimality tolerance in effect. Better solutions may exist. *");
  if (s_.type == SOLVER_BRANCHING && integerOption(ks_, opt::XSOLVR) == 4 &&
      integerOption(ks_, opt::TIM2RL) > 0)
    note("* Time to Relative Optimality tolerance not supported by chosen external solver. *");
}

void Summary::modelNotes() {
  const int modelClass = ks_.generated.modelClass;
  if (isQuadratic(modelClass) && s_.convex != 0)
    line(ks_.compiler.posdAttributes.count > 0 ? "  Model is convex SDP." : "  Model is convex quadratic");
  if (isConic(modelClass)) line("  Model is a second-order cone");
  int blocks = 0;
  // Where the library can't give the structure, branch-and-price shows question marks and other
  // solvers show nothing.
  const bool found = NBgetBlockStructure(ks_.objects->solverModel, &blocks, nullptr, nullptr, nullptr) == 0;
  if (s_.type == SOLVER_BRANCH_PRICE)
    line("  Number of branch-and-price blocks:        " +
         (found ? std::to_string(blocks - 1) : "                 ???"));
  else if (found && blocks > 2)
    line("  Number of decomposition blocks:           " + std::to_string(blocks - 1));
}

void Summary::infeasibleScenario() {
  if (ks_.stochastic.stageCount < 1) return;
  // From 1 on this is the index of a scenario, 0 stands for the non-anticipativity constraints,
  // and a negative number prints nothing.
  const int scenario = ks_.objects->stochasticModel->infeasibleScenario;
  if (scenario >= 1) count("  Infeasible scenario index:          ", scenario, 18);
  if (scenario == 0) line("  Infeasibilities found in non-anticipativity constraints.");
}

/// The expected objective of the stochastic solution, and what better information or none would change: EVPI,
/// and EVMU, which is also called VSS.
void Summary::expectedValues() {
  if (ks_.stochastic.stageCount < 1 || integerOption(ks_, opt::SPEXPV) < 1) return;
  const auto expected = [&](std::string_view label, double number) {
    // Keeps the line in the table when the number is unknown, so the labels printed don't depend
    // on the results.
    known(number) ? value(label, number) : line(" " + std::string(label) + "                         N/A");
  };
  const StochasticModel::ExpectedValues& e = ks_.objects->stochasticModel->expected;
  const int status = ks_.model.solutionStatus;
  const bool planned =
      foundOptimum(ks_) || status == NB_STATUS_FEASIBLE || status == NB_STATUS_CUTOFF;  // else a last point
  // Turns the figures that depend on the plan into unknown ones when there is no usable plan;
  // wait-and-see stands without it.
  const auto ofPlan = [&](double number) { return planned ? number : ks_.run.minusInfinity; };
  line("");
  line("  Expected value of: ");
  expected("    Objective (EV):                         ", ofPlan(e.plan));
  expected("    Wait-and-see model's objective (WS):    ", e.waitAndSee);
  expected("    Perfect information (EVPI = |EV - WS|): ", ofPlan(e.perfectInformation));
  // The comparison with the mean outcome is printed for models of exactly one stage.
  if (ks_.stochastic.stageCount != 1) return;
  expected("    Policy based on mean outcome (EM):      ", e.meanPlan);
  expected("    Modeling uncertainty (EVMU = |EM - EV|):", e.modelling);
}

void Summary::numericError() {
  int row = -1;
  // Without the row the message about arithmetic would have nothing to point to, so a general one
  // takes its place.
  if (NBgetErrorRowIndex(ks_.objects->solverModel, &row) != 0)
    return showMessage(ks_, msg::InternalSolverError);
  ks_.message.number1 = -LARGEST_CAPACITY;
  // The message takes its arguments from the record, so they must be set before it is shown.
  ks_.message.number3 = row;
  showMessage(ks_, msg::UndefinedArithmetic);
}

void Summary::write() {
  switch (ks_.model.solutionStatus) {
    case NB_STATUS_INFEASIBLE:
      showMessage(ks_, msg::NoFeasibleSolution);
      line("  No feasible solution found.");
      infeasibleScenario();
      effort();
      break;
    case NB_STATUS_LOCAL_INFEASIBLE:
      showMessage(ks_, msg::LocallyInfeasible);
      line("  Solution is locally infeasible");
      // Repeats the line on standard output when the report goes to another unit; otherwise it
      // would appear twice.
      if (verbose_ && ks_.io.outputUnit != ks_.io.standardOutputUnit)
        writeLineTo(ks_, ks_.io.standardOutputUnit, "  Solution is locally infeasible");
      effort();
      break;
    case NB_STATUS_UNBOUNDED:
      showMessage(ks_, msg::UnboundedSolution);
      line("  Model is unbounded");
      // An unbounded model gets neither objective nor effort.
      break;
    case NB_STATUS_FEASIBLE:
    case NB_STATUS_CUTOFF:
      found("Feasible solution");
      objective();
      bound();
      effort();
      break;
    case NB_STATUS_OPTIMAL:
    case NB_STATUS_LOCAL_OPTIMAL:
      found(ks_.model.solutionStatus == NB_STATUS_OPTIMAL ? "Global optimal solution"
                                                          : "Local optimal solution");
      objective();
      bound();
      effort();
      toleranceNotes();
      break;
    // Shows the same message as the default case, but goes on to the notes below.
    case NB_STATUS_INFEASIBLE_OR_UNBOUNDED:
      showMessage(ks_, msg::NoSolution);
      break;
    case NB_STATUS_NUMERIC_ERROR:
      numericError();
      break;
    default:
      // Leaves at once: an unlisted status gets no notes on the model and no closing blank line.
      return showMessage(ks_, msg::NoSolution);
  }
  modelNotes();
  expectedValues();
  if (verbose_) writeBlank(ks_);
}

}  // namespace

void writeResultSummary(KSTTYPE& ks) {
  if (integerOption(ks, opt::TERSEO) < 3) Summary(ks).write();
}

}  // namespace karst
