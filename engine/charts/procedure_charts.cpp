/*
 * Draws what a procedure computes while one or two variables run over a grid.
 * ProcedureStatement::run takes the arguments from left to right through rest_, then sets the
 * borrowed variables to each place, runs the procedure and reads the result variable. Places and
 * results gather in contents_, which goes to the host after the last run. A failed run throws
 * before show(), so no partial chart appears.
 */
#include <deque>

#include "engine/charts/host_chart.h"
#include "engine/compiler/instruction_list.h"
#include "engine/executor/borrowed_variable.h"

// Charts of what a procedure makes of one or two variables.

namespace karst {

namespace {

/// The places of a variable's values, evenly from the lower to the upper bound.
struct GridAxis {
  int slot;
  double lower, upper;
  int count;

  // Dividing by count - 1 makes the last place the upper bound: from 0 to 10 with count 5 the
  // places are 0, 2.5, 5, 7.5 and 10. The count must be at least 2.
  double at(int place) const { return lower + (upper - lower) * place / (count - 1); }
};

class ProcedureStatement {
 public:
  ProcedureStatement(KSTTYPE& ks, const ChartForm& form, std::span<const ChartArgument> arguments)
      : ks_(ks), form_(form), isCurve_(form.op == Op::CHARTPCURVE), rest_(arguments) {}

  void run() {
    // Nine are three titles, the procedure, a variable with two bounds, and a legend with its
    // result. A field adds a title and a second axis of three, which makes 13.
    constexpr std::size_t forOneCurve = 9, forField = 13, mostCurves = 64;
    if (isCurve_ ? rest_.size() < forOneCurve : rest_.size() != forField) refuseArgument();
    // Each further curve takes two arguments, so 11 make two curves. An odd one left over passes
    // here and is refused when takeResult finds no variable behind it.
    if (isCurve_ && (rest_.size() - forOneCurve) / 2 + 1 > mostCurves) throw RunEnd{RunStatus::ChartFailed};
    HostChart chart;
    chart.send(&ChartHost::CHART2TYPE, form_.type);
    sendTitle(chart, take());
    chart.send(&ChartHost::CHART2XAXISTITLE, textOf(take()).value_or("X"));
    chart.send(&ChartHost::CHART2YAXISTITLE, textOf(take()).value_or("Y"));
    if (!isCurve_) chart.send(&ChartHost::CHART2ZAXISTITLE, textOf(take()).value_or("Z"));

    procedure_ = take(ChartArgument::Procedure).reference;
    if (at(ks_, ks_.compiler.procedureArgs, procedure_) > 0) refuseArgument();  // they would have no values
    // This is the number of runs for a curve; a field runs the procedure 400 * 400 = 160000 times.
    const int places = isCurve_ ? 1000 : 400;
    const GridAxis x = takeAxis(places);
    if (isCurve_)
      addCurves(x);
    else
      addField(x, takeAxis(places));
    contents_.send(chart);
    chart.send(&ChartHost::CHART2LEGENDS, contents_.series(), legends_);
    chart.show();
  }

 private:
  const ChartArgument& take() {
    if (rest_.empty()) refuseArgument();
    const ChartArgument& argument = rest_.front();
    rest_ = rest_.subspan(1);
    return argument;
  }
  const ChartArgument& take(ChartArgument::Kind kind) {
    const ChartArgument& argument = take();
    if (argument.kind != kind) refuseArgument();
    return argument;
  }
  double takeBound() {
    const ChartArgument& bound = take();
    if (bound.kind != ChartArgument::Number && bound.kind != ChartArgument::Variable) refuseArgument();
    return bound.value;
  }
  GridAxis takeAxis(int count) {
    const int slot = take(ChartArgument::Variable).reference;
    const double lower = takeBound();
    return {slot, lower, takeBound(), count};
  }
  int takeResult() {
    const std::string legend = textOf(take()).value_or("");
    // Two more characters are reserved, one of them for the NUL appended below, so a first legend
    // may have 798.
    if (legends_.size() + legend.size() + 2 > MOST_LEGEND_TEXT) refuseArgument();
    legends_.append(legend) += '\0';
    return take(ChartArgument::Variable).reference;
  }

  /// A failed run shows its own message.
  void runProcedure() {
    // The qualification reaches the free function, which the member of the same name would
    // otherwise hide.
    if (const int status = karst::runProcedure(ks_, procedure_); status != 0)
      throw RunEnd{static_cast<RunStatus>(status)};
  }

  void addCurves(const GridAxis& axis) {
    // The remaining arguments are read before the first variable is borrowed, so a bad one is
    // refused before any run.
    std::vector<int> slots;
    while (!rest_.empty()) slots.push_back(takeResult());
    BorrowedVariable x(ks_, axis.slot);
    // A deque builds its elements in place and does not move them when it grows, as a vector would
    // have to.
    std::deque<BorrowedVariable> results;
    for (const int slot : slots) results.emplace_back(ks_, slot);
    // The procedure runs anew for each curve, and one result is read from each run.
    for (BorrowedVariable& result : results) {
      std::vector<double> places, values;
      for (int k = 0; k < axis.count; ++k) {
        places.push_back(axis.at(k));
        x.value() = places.back();
        runProcedure();
        values.push_back(result.value());
      }
      // Two objects make a series, first the places and then the values; two curves give the
      // series starts 0, 2, 4.
      contents_.addObject(places);
      contents_.addObject(values);
      contents_.endSeries();
    }
  }

  void addField(const GridAxis& axisX, const GridAxis& axisY) {
    const int slot = takeResult();
    BorrowedVariable x(ks_, axisX.slot), y(ks_, axisY.slot), result(ks_, slot);
    std::vector<double> placesX, placesY, heights;
    // X varies fastest: behind the 400 places of the first row comes the first X again, with the
    // second Y.
    for (int row = 0; row < axisY.count; ++row)
      for (int column = 0; column < axisX.count; ++column) {
        placesX.push_back(axisX.at(column));
        placesY.push_back(axisY.at(row));
        x.value() = placesX.back();
        y.value() = placesY.back();
        runProcedure();
        heights.push_back(result.value());
      }
    // The three lists are equally long and become the objects of one series, in the order X, Y,
    // height.
    for (const auto& values : {placesX, placesY, heights}) contents_.addObject(values);
    contents_.endSeries();
  }

  KSTTYPE& ks_;
  const ChartForm& form_;
  const bool isCurve_;
  // The arguments not yet taken; take() shortens it from the front.
  std::span<const ChartArgument> rest_;
  int procedure_ = 0;
  std::string legends_;
  ChartContents contents_;
};

}  // namespace

void drawProcedure(KSTTYPE& ks, const ChartForm& form, std::span<const ChartArgument> arguments) {
  // Tested before run() begins a chart at the host, so a refusal leaves nothing to delete.
  if (ks.executor.running > MOST_CALLS)  // the procedure draws itself
    throw RunEnd{RunStatus::RecursionTooDeep, {{MOST_CALLS}, {}, {}, {}}};
  ProcedureStatement(ks, form, arguments).run();
}

}  // namespace karst
