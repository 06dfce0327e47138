/*
 * Restates a model in units that suit the sizes of its numbers, and carries solutions, callbacks
 * and parameters between the two. naturalUnits() chooses the units, writes them into the
 * instructions of objective and rows, changes bounds and parameters to match, and then loads the
 * form. solve() runs a solver on the form, with a Host that turns progress and solutions into
 * given units during callbacks, and postsolve() converts the result at the end.
 */
#include "links/nimba/forms/natural_units.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/external_solver.h"
#include "links/nimba/forms/natural_sizes.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/code_writer.h"

namespace karst::nimba {
namespace {

using Units = NaturalUnits::Units;

// A unit below this makes the form worthwhile. Units are powers of 2, so 1/64 isn't small yet, but
// 1/128 is.
constexpr double SMALL = 0.01;

// Not above 1: an upper limit of 1e12 says little about a column, and large terms of an objective may cancel
// out.
double unitOf(double size) {
  // A size of -6.6 gives 2^-7 = 1/128, a size of 5 gives 1. The limit of -300 keeps both the unit
  // and its reciprocal within the range of a double.
  return std::exp2(std::round(std::clamp(size, -300.0, 0.0)));
}

// Nothing where all of them are near 1.
std::optional<Units> findUnits(const NBmodel& model) {
  const ModelData& data = model.data;
  const NaturalSizes sizes = naturalSizes(model);
  Units units{{}, {}, unitOf(sizes.objective)};
  // Integer columns keep unit 1, as in another unit their values would no longer be consecutive
  // whole numbers.
  for (int j = 0; j < data.columns; ++j)
    units.columns.push_back(data.columnType[j] == 'C' ? unitOf(sizes.columns[j]) : 1);
  for (const SpecialSet& set : data.sets)
    if (set.type == 3)  // one of them is 1
      for (const int column : set.columns) units.columns[column] = 1;
  for (const double size : sizes.rows) units.rows.push_back(unitOf(size));
  const auto isSmall = [](double unit) { return unit < SMALL; };
  if (isSmall(units.objective) || std::ranges::any_of(units.columns, isSmall) ||
      std::ranges::any_of(units.rows, isSmall))
    return units;
  return {};
}

// Linear solvers scale rows and columns, but their tolerances for limits and objectives are absolute. They
// matter where all limits that continuous columns have are tiny, or all costs.
bool isTooSmallForLinearSolvers(const ModelData& data) {
  // Limits that are 0 but for rounding don't count as tiny. With bounds of 3e-6 and right-hand
  // sides of 2e-7 the largest is 3e-6, which is too small; a single bound of 1 makes the limits
  // large enough.
  constexpr double least = 1e-5, rounding = 1e-15;
  double limit = 0, cost = 0;
  const auto include = [](double& largest, double value) {
    if (!isInfinite(value)) largest = std::max(largest, std::abs(value));
  };
  for (int j = 0; j < data.columns; ++j) {
    include(cost, data.cost[j]);
    if (data.columnType[j] != 'C') continue;
    include(limit, data.lower[j]);
    include(limit, data.upper[j]);
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
      include(limit, data.rhs[data.matrix.row[k]]);
  }
  return (limit > rounding && limit < least) || (cost > 0 && cost < least);
}

// The instructions work on a stack: a factor follows each column that is pushed, and the result is
// divided by the unit of its row or of the objective.
Instructions writtenIn(const Units& units, const ModelData& data) {
  const Instructions old = data.code.words.empty() ? makeCode(data) : data.code;
  Instructions code;
  // Copied first, so that steps taken over word for word still find their numbers in the same
  // places.
  code.numbers = old.numbers;
  CodeWriter writer(code);
  const auto multiply = [&](double factor) {
    if (factor == 1) return;
    writer.pushNumber(factor);
    writer.push({ScalarCode::MULTIPLY});
  };
  const auto write = [&](const CodeSpan& place, double unit) {
    const std::span<const int> words = old.at(place);
    RowStep step;
    for (int position = 0, next = 0; readStep(words, next, step); position = next) {
      code.words.insert(code.words.end(), words.begin() + position, words.begin() + next);
      if (step.code == ScalarCode::PUSHVAR) multiply(units.columns[step.operands[0]]);
    }
    multiply(1 / unit);
    return writer.cut();
  };
  code.objective = write(old.objective, units.objective);
  for (int i = 0; i < data.rows; ++i) code.rows.push_back(write(old.rows[i], units.rows[i]));
  return code;
}

void changeBounds(const Units& units, ModelData& data) {
  const auto divide = [](double& bound, double unit) {
    if (!isInfinite(bound)) bound /= unit;
  };
  // With unit 1/128 a start of 0.5 is below the 0.78 of the test, so it becomes 64; a start of 1
  // stays 1.
  for (int j = 0; j < data.columns; ++j) {
    const double unit = units.columns[j];
    divide(data.lower[j], unit);
    divide(data.upper[j], unit);
    // Hosts begin near 1 where the user gives no start, in whatever unit the column is.
    if (!data.start.empty() && !(std::abs(data.start[j]) > unit / SMALL)) data.start[j] /= unit;
  }
  for (SemiContinuous& semi : data.semiContinuous) {
    divide(semi.lower, units.columns[semi.column]);
    divide(semi.upper, units.columns[semi.column]);
  }
}

// Objectives and bounds on them may be infinite.
void rescale(double& objective, double factor) {
  if (!isInfinite(objective)) objective *= factor;
}

enum class Into { NaturalUnits, GivenUnits };

void convert(Solution& solution, const Units& units, Into direction) {
  // A value in given units is the one in natural units times the unit.
  const auto factor = [&](double unit) { return direction == Into::GivenUnits ? unit : 1 / unit; };
  const auto convertEach = [&](std::vector<double>& values, auto unitOf) {
    for (size_t i = 0; i < values.size(); ++i) values[i] *= factor(unitOf(i));
  };
  for (double* const value : {&solution.objective, &solution.bound, &solution.objectiveError})
    rescale(*value, factor(units.objective));
  convertEach(solution.primal, [&](size_t j) { return units.columns[j]; });
  convertEach(solution.slack, [&](size_t i) { return units.rows[i]; });
  // A dual value is objective per row: with units 1/4 for the objective and 1/128 for the row it
  // is multiplied by 32 on the way back.
  convertEach(solution.dual, [&](size_t i) { return units.objective / units.rows[i]; });
  convertEach(solution.reducedCost, [&](size_t j) { return units.objective / units.columns[j]; });
}

// The host's callbacks, while a model in natural units is solved in place of the host's own.
struct Host {
  const Units& units;
  NBmodel& model;

  void show(const NBmodel& solved) {
    model.progress = solved.progress;
    for (double Progress::*const figure : {&Progress::objective, &Progress::best, &Progress::bound})
      rescale(model.progress.*figure, units.objective);
  }

  // Static, as the solver takes a plain function; the Host comes as its data. The callback called
  // from here gets its own model and data, not those of the form.
  static int progress(NBmodel* solved, int location, void* data) {
    Host& host = *static_cast<Host*>(data);
    host.show(*solved);
    return host.model.callback(&host.model, location, host.model.callbackData);
  }

  static int found(NBmodel* solved, void* data, double objective, double* values) {
    Host& host = *static_cast<Host*>(data);
    NBmodel& model = host.model;
    host.show(*solved);
    rescale(objective, host.units.objective);
    // During the callback, the host can query this as the model's solution.
    model.solution.solved = true;
    // A copy is converted, so the values of the running solver stay as they are.
    model.solution.primal.assign(values, values + model.data.columns);
    for (int j = 0; j < model.data.columns; ++j) model.solution.primal[j] *= host.units.columns[j];
    return model.mipCallback(&model, model.mipCallbackData, objective, model.solution.primal.data());
  }
};

}  // namespace

std::optional<NaturalUnits> naturalUnits(const NBmodel& model) {
  if ((!isNonlinear(model) && !isTooSmallForLinearSolvers(model.data)) || !model.data.cones.empty() ||
      !model.data.matrices.empty() || wantsExternalSolver(model))
    return {};
  std::optional<Units> units = findUnits(model);
  if (!units) return {};
  std::optional<NaturalUnits> form;
  form.emplace(model, std::move(*units));
  form->model.data.code = writtenIn(form->units, model.data);
  changeBounds(form->units, form->model.data);
  // A parameter with its standard value keeps it, which then counts in natural units. A hurdle of
  // 0.001 becomes 0.128 with unit 1/128.
  const auto rescaleParameter = [&](Parameter id, double unit) {
    if (const double value = realParameter(model, id); value != standardValue(id))
      form->model.parameters[static_cast<int>(id)] = value / unit;
  };
  for (const Parameter id :
       {Parameter::MipHurdle, Parameter::StartsHurdle, Parameter::MipAbsoluteGap, Parameter::GlobalDelta})
    rescaleParameter(id, form->units.objective);
  // One limit is for all columns, so those with larger units may go farther.
  double smallest = 1;
  for (const double unit : form->units.columns) smallest = std::min(smallest, unit);
  rescaleParameter(Parameter::GlobalBoundLimit, smallest);
  if (!form->load(true)) return {};
  return form;
}

int NaturalUnits::solve(NBmodel& given, const std::function<int(NBmodel&)>& solver) {
  Host host{units, given};
  if (given.callback) model.callback = Host::progress;
  if (given.mipCallback) model.mipCallback = Host::found;
  // The Host is local, so the form's callbacks are valid only while the solver runs.
  model.callbackData = model.mipCallbackData = &host;
  const int result = solver(model);
  host.show(model);
  postsolve(given);
  return result;
}

void NaturalUnits::presolve(const Solution& given) {
  model.solution = given;
  convert(model.solution, units, Into::NaturalUnits);
}

Solution NaturalUnits::restored() {
  // Moves the solution out of the form, so it can be had only once per solve.
  Solution solution = std::move(model.solution);
  convert(solution, units, Into::GivenUnits);
  return solution;
}

bool NaturalUnits::postsolve(NBmodel& given) {
  const ModelData& data = given.data;
  Solution& solution = given.solution = restored();
  given.basis = std::move(model.basis);
  if (solution.primal.empty() || solution.slack.empty()) return true;
  // Violations of columns and rows have different units, so their sum can't be converted with one
  // factor and is taken anew from the converted values.
  solution.infeasibility = 0;
  for (int i = 0; i < data.rows; ++i)
    solution.infeasibility += std::max(0.0, violationOf(data.rowType[i], -solution.slack[i]));
  for (int j = 0; j < data.columns; ++j)
    solution.infeasibility +=
        std::max({0.0, data.lower[j] - solution.primal[j], solution.primal[j] - data.upper[j]});
  return true;
}

}  // namespace karst::nimba
