/*
 * Loads the stochastic part of a model into model->data.stochastic, piece by piece, and gives it
 * back. NBsetNumStages comes first: it clears that part, and the other calls refuse a model
 * without stages. Stages of columns and rows belong before NBloadStocParData, which infers those
 * left open, and parameters have to be loaded before a table or distribution can name them. The
 * loading calls check their input before they store it.
 */
#include <algorithm>
#include <cmath>

#include "links/nimba/data_output.h"
#include "links/nimba/rows/code_writer.h"
#include "links/nimba/runs/guarded_call.h"
#include "links/nimba/stochastic/correlations.h"
#include "links/nimba/stochastic/stage_layout.h"

// What makes a loaded model stochastic: stages, random parameters and how they are distributed, chance sets.

namespace karst::nimba {
namespace {

// For calls that need a model with stages: the answer when it has none, else 0.
int refuse(const NBmodel* model) {
  if (!model) return NB_ERR_ARGUMENT;
  return model->data.stochastic.stages < 1 ? int{NB_ERR_NO_DATA} : int{NB_OK};
}

int loadStages(NBmodel* model, const int* stages, int count, std::vector<int>& target) {
  const int last = model->data.stochastic.stages - 1;
  if (count > 0 && !stages) return NB_ERR_ARGUMENT;
  // A stage of -1 is accepted and means none declared; inferStages replaces it later.
  if (std::any_of(stages, stages + count, [&](int stage) { return stage < -1 || stage > last; }))
    return NB_ERR_INDEX;
  return guardedCall([&] {
    target.assign(stages, stages + count);
    return int{NB_OK};
  });
}

// Whether the parameter is there and still without a distribution.
bool isFree(const StochasticData& data, int parameter) {
  // A parameter may be in one table or have one distribution, not both. The range is tested first,
  // which lets callers use the parameter as an index once this has said yes.
  const auto isIn = [&](const OutcomeTable& table) {
    return std::count(table.parameters.begin(), table.parameters.end(), parameter) > 0;
  };
  return parameter >= 0 && parameter < static_cast<int>(data.parameterStage.size()) &&
         std::none_of(data.tables.begin(), data.tables.end(), isIn) &&
         std::none_of(data.distributions.begin(), data.distributions.end(),
                      [&](const ParameterDistribution& one) { return one.parameter == parameter; });
}

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

// Starts the stochastic part over: stages, parameters, tables, correlations, chance sets and
// sample sizes loaded before are gone and have to be loaded again.
int NBsetNumStages(NBmodel* model, int stages) {
  if (!model || stages < 1) return NB_ERR_ARGUMENT;
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  return guardedCall([&] {
    ModelData& data = model->data;
    // None of the calls below sets this again, so it has to survive the reset.
    const bool usesParameters = data.stochastic.usesParameters;
    data.stochastic = {};
    data.stochastic.usesParameters = usesParameters;
    data.stochastic.stages = stages;
    // inferStages reads the columns of a row from its code, so a model loaded without code gets it
    // here.
    if (data.code.words.empty()) data.code = makeCode(data);
    // An earlier solution belongs to the stages that have just been dropped.
    model->scenarios.reset();
    return int{NB_OK};
  });
}

int NBloadVariableStages(NBmodel* model, const int* stages) {
  if (const int code = refuse(model)) return code;
  return loadStages(model, stages, model->data.columns, model->data.stochastic.columnStage);
}

int NBloadConstraintStages(NBmodel* model, const int* stages) {
  if (const int code = refuse(model)) return code;
  return loadStages(model, stages, model->data.rows, model->data.stochastic.rowStage);
}

int NBloadStocParData(NBmodel* model, const int* stages, const double* values) {
  if (const int code = refuse(model)) return code;
  return guardedCall([&]() -> int {
    ModelData& data = model->data;
    StochasticData& stochastic = data.stochastic;
    // There is no count in the call: the list ends at the first negative stage. Stages 1, 1, 2, -1
    // are three parameters, and a null pointer means none.
    size_t count = 0;
    while (stages && stages[count] >= 0) ++count;
    // Checked before anything is assigned, so a bad stage leaves the earlier parameters in place.
    for (size_t p = 0; p < count; ++p)
      if (stages[p] >= stochastic.stages) return NB_ERR_INDEX;
    stochastic.parameterStage.assign(stages, stages + count);
    // Parameters are 0 where no values are passed.
    stochastic.parameterValue.assign(count, 0.0);
    if (values) stochastic.parameterValue.assign(values, values + count);
    // Has to follow the assignment above, since a row can get its stage from a parameter. It also
    // runs when there are no parameters, to fill in columns and rows.
    inferStages(data);
    return NB_OK;
  });
}

// Adds a block of parameters that take their values together, one set per outcome. starts has
// outcomes + 1 entries. With starts 0, 2, 4, parameters 3, 5, 3, 5 and values 1, 2, 7, 8,
// parameter 5 is 2 in the first outcome and 8 in the second.
int NBaddDiscreteBlocks(NBmodel* model, int stage, int outcomes, const double* probabilities,
                        const int* starts, const int* rows, const int* columns, const int* parameters,
                        const double* values, int modify) {
  if (const int code = refuse(model)) return code;
  if (outcomes < 1 || !probabilities || !starts || rows || columns || !parameters || !values || modify != 0)
    return NB_ERR_ARGUMENT;
  return guardedCall([&]() -> int {
    StochasticData& data = model->data.stochastic;
    const int count = starts[1] - starts[0];
    if (count < 1) return NB_ERR_ARGUMENT;
    OutcomeTable table;
    table.parameters.assign(parameters + starts[0], parameters + starts[1]);
    // Sorting brings duplicates together. It is done on a copy because the values follow the order
    // of the caller's list.
    std::vector<int> sorted = table.parameters;
    std::sort(sorted.begin(), sorted.end());
    if (std::adjacent_find(sorted.begin(), sorted.end()) != sorted.end()) return NB_ERR_ARGUMENT;
    // isFree goes first, as it makes sure that the parameter is a valid index. All parameters of a
    // block belong to the given stage.
    for (const int parameter : sorted)
      if (!isFree(data, parameter) || data.parameterStage[parameter] != stage) return NB_ERR_INDEX;
    double total = 0;
    for (int i = 0; i < outcomes; ++i) {
      // The table keeps the list of parameters once, so each outcome has to repeat it in the same
      // order. The negated comparison refuses NaN as well.
      if (starts[i + 1] - starts[i] != count ||
          !std::equal(table.parameters.begin(), table.parameters.end(), parameters + starts[i]) ||
          !(probabilities[i] >= -1e-6))
        return NB_ERR_ARGUMENT;
      // Rounding errors down to -1e-6 count as 0.
      table.probabilities.push_back(std::max(probabilities[i], 0.0));
      total += table.probabilities.back();
      table.values.insert(table.values.end(), values + starts[i], values + starts[i + 1]);
    }
    if (!(std::abs(total - 1) <= 1e-4) || !std::all_of(table.values.begin(), table.values.end(),
                                                       [](double value) { return std::isfinite(value); }))
      return NB_ERR_ARGUMENT;
    // Makes the sum 1 up to rounding: three times 0.33333 adds up to 0.99999, which is close
    // enough to pass, and each becomes a third.
    for (double& probability : table.probabilities) probability /= total;
    data.tables.push_back(std::move(table));
    return NB_OK;
  });
}

int NBaddParamDistIndep(NBmodel* model, int row, int column, int parameter, int distribution, int count,
                        const double* values, int modify) {
  if (const int code = refuse(model)) return code;
  if (row != -1 || column != -1 || count < 0 || count > 3 || (count > 0 && !values) || modify != 0)
    return NB_ERR_ARGUMENT;
  return guardedCall([&]() -> int {
    StochasticData& data = model->data.stochastic;
    if (!isFree(data, parameter)) return NB_ERR_INDEX;
    ParameterDistribution added{parameter, distribution, {values, values + count}};
    // The median itself is not used. Computing it shows whether the distribution accepts its kind
    // and its values, so a bad one is refused now and not when the model is solved.
    double middle = 0;
    if (const int code = Marginal(added).quantile(0.5, middle)) return code;
    data.distributions.push_back(std::move(added));
    return NB_OK;
  });
}

// The count of parameters is what the pairs say anyway.
int NBloadCorrelationMatrix(NBmodel* model, int, int kind, int pairs, const int* first, const int* second,
                            const double* values) {
  if (const int code = refuse(model)) return code;
  if (kind < NB_CORRELATION_PEARSON || kind > NB_CORRELATION_SPEARMAN || pairs < 0 ||
      (pairs > 0 && (!first || !second || !values)))
    return NB_ERR_ARGUMENT;
  return guardedCall([&]() -> int {
    StochasticData& data = model->data.stochastic;
    // The check needs the new pairs together with the parameters and distributions, so it is made
    // on a copy. If it fails, the previous correlations remain.
    StochasticData changed = data;
    changed.correlationKind = kind;
    // The pairs replace the earlier ones instead of adding to them; a call with 0 pairs removes
    // them.
    changed.correlations.clear();
    for (int i = 0; i < pairs; ++i) changed.correlations.push_back({first[i], second[i], values[i]});
    if (const int code = CorrelatedParameters(changed).error()) return code;
    data = std::move(changed);
    return NB_OK;
  });
}

int NBaddChanceConstraint(NBmodel* model, int sense, int count, const int* rows, double probability,
                          double weight) {
  if (const int code = refuse(model)) return code;
  // The probability is tested in negated form so that NaN is refused too.
  if ((sense != 'L' && sense != 'G') || count < 1 || !rows || !(probability >= 0 && probability <= 1) ||
      !std::isfinite(weight))
    return NB_ERR_ARGUMENT;
  return guardedCall([&]() -> int {
    std::vector<ChanceSet>& sets = model->data.stochastic.chanceSets;
    // A row can be in one chance set at most, so it is looked for in the sets loaded before and
    // among the rows ahead of it in this call: rows 4, 7, 4 fail at the third.
    for (int i = 0; i < count; ++i) {
      if (!hasRow(model, rows[i])) return NB_ERR_INDEX;
      for (const ChanceSet& set : sets)
        if (std::count(set.rows.begin(), set.rows.end(), rows[i])) return NB_ERR_ARGUMENT;
      if (std::count(rows, rows + i, rows[i])) return NB_ERR_ARGUMENT;
    }
    sets.push_back({static_cast<char>(sense), {rows, rows + count}, probability, weight});
    return NB_OK;
  });
}

// Expects one size per stage, the first included, so the array must hold as many entries as
// NBsetNumStages was given.
int NBloadSampleSizes(NBmodel* model, const int* sizes) {
  if (const int code = refuse(model)) return code;
  if (!sizes) return NB_ERR_ARGUMENT;
  const int stages = model->data.stochastic.stages;
  if (std::any_of(sizes, sizes + stages, [](int size) { return size < 1; })) return NB_ERR_SAMPLE_SIZE;
  return guardedCall([&] {
    model->data.stochastic.sampleSizes.assign(sizes, sizes + stages);
    return int{NB_OK};
  });
}

// After NBloadStocParData these are the inferred stages as well as the declared ones, with no mark
// to tell them apart.
int NBgetVariableStages(NBmodel* model, int* stages) {
  if (const int code = refuse(model)) return code;
  if (!stages) return NB_ERR_ARGUMENT;
  give(stages, model->data.stochastic.columnStage);
  return NB_OK;
}

int NBgetConstraintStages(NBmodel* model, int* stages) {
  if (const int code = refuse(model)) return code;
  if (!stages) return NB_ERR_ARGUMENT;
  give(stages, model->data.stochastic.rowStage);
  return NB_OK;
}

int NBgetStocParData(NBmodel* model, int* stages, double* values) {
  if (const int code = refuse(model)) return code;
  // The stored stages don't include the negative number that ended the list when it was loaded.
  give(stages, model->data.stochastic.parameterStage);
  give(values, model->data.stochastic.parameterValue);
  return NB_OK;
}

int NBgetCorrelationMatrix(NBmodel* model, int, int kind, int* pairs, int* first, int* second,
                           double* values) {
  if (const int code = refuse(model)) return code;
  const StochasticData& data = model->data.stochastic;
  // A kind of -1 asks for whatever is stored. Another kind is refused, not converted.
  if (kind != -1 && kind != data.correlationKind) return NB_ERR_NO_DATA;
  int at = 0;
  // Each array may be null, and the pairs are counted all the same, so a caller can ask for the
  // count first and allocate then.
  for (const ParameterCorrelation& one : data.correlations) {
    if (first) first[at] = one.first;
    if (second) second[at] = one.second;
    if (values) values[at] = one.coefficient;
    ++at;
  }
  give(pairs, at);
  return NB_OK;
}

// Sets count from 0 in the order in which NBaddChanceConstraint added them.
int NBgetChanceConstraint(NBmodel* model, int set, int* sense, int* rowCount, int* rows, double* probability,
                          double* weight) {
  if (const int code = refuse(model)) return code;
  const std::vector<ChanceSet>& sets = model->data.stochastic.chanceSets;
  if (set < 0 || set >= static_cast<int>(sets.size())) return NB_ERR_INDEX;
  // Stored as a char and given as an int, the form in which NBaddChanceConstraint takes it.
  give(sense, int{sets[set].sense});
  give(rowCount, static_cast<int>(sets[set].rows.size()));
  give(rows, sets[set].rows);
  give(probability, sets[set].probability);
  give(weight, sets[set].weight);
  return NB_OK;
}

}  // extern "C"
