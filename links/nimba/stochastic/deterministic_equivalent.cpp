/*
 * Writes deterministic models from a stochastic one, either for all scenarios together or for a
 * single one. For the first, a layout gives each column and row one copy per node of its stage,
 * and EquivalentWriter spreads the data over these copies and weights the objective by
 * probability. For the second, the model keeps its shape and only its code is rewritten with the
 * scenario's outcomes. Both go through makeModel, which loads the data and turns errors in a row's
 * code into an error code.
 */
#include "links/nimba/stochastic/deterministic_equivalent.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/rows/row_reader.h"
#include "links/nimba/stochastic/chance_constraints.h"
#include "links/nimba/stochastic/code_copier.h"

namespace karst::nimba {
namespace {

class EquivalentWriter {
 public:
  EquivalentWriter(NBmodel& model, const ScenarioLayout& layout)
      : core_(model.data),
        layout_(layout),
        tree_(layout.tree),
        columns_(layout.columns),
        rows_(layout.rows),
        code_(data_.code, core_, tree_, 0, tree_.scenarios()),
        chanceConstraints_(model, layout, code_) {}

  ModelData write() {
    data_.sense = core_.sense;
    writeColumns();
    writeRows();
    writeObjective();
    // Counted only now, because the chance constraints may have appended rows and columns to the
    // copies.
    data_.rows = static_cast<int>(data_.rowType.size());
    data_.columns = static_cast<int>(data_.columnType.size());
    // These vectors are optional: an empty one stays empty, a used one is extended with neutral
    // entries for what was appended.
    if (!data_.priorities.empty()) data_.priorities.resize(data_.columns, 0);
    if (!data_.start.empty()) data_.start.resize(data_.columns, std::nan(""));
    if (!data_.property.empty()) data_.property.resize(data_.rows, NB_PROPERTY_NONE);
    // The data is moved out, so a writer serves for one call.
    return std::move(data_);
  }

 private:
  // Visits the nodes of a level, each with one of its scenarios.
  template <class Visit>
  void forEachNode(int level, Visit visit) const {
    for (int node = 0; node < tree_.nodes(level); ++node) visit(node, tree_.firstScenario(level, node));
  }
  // A set's copies stand at the level of its latest member.
  int levelOf(const std::vector<int>& members) const {
    int level = 0;
    for (const int column : members) level = std::max(level, columns_.level(column));
    return level;
  }
  // Sets can share copies of their earlier members: with columns of levels 0 and 1 and three nodes
  // at level 1, three sets arise that all hold the same copy of the first column.
  std::vector<int> membersAt(const std::vector<int>& members, int scenario) const {
    std::vector<int> copies;
    for (const int column : members) copies.push_back(layout_.columnAt(column, scenario));
    return copies;
  }

  template <class T>
  std::vector<T> spread(const std::vector<T>& values, const Copies& copies) const {
    // An empty vector means that the model doesn't give this data, and it must stay empty rather
    // than be filled with defaults.
    if (values.empty()) return {};
    std::vector<T> result(copies.total());
    for (int i = 0; i < copies.members(); ++i)
      forEachNode(copies.level(i), [&](int node, int) { result[copies.at(i, node)] = values[i]; });
    return result;
  }

  // Copies at level 0 keep their name, later ones get the node's number counted from 1: x with
  // three nodes becomes x_1, x_2 and x_3.
  std::vector<std::string> spreadNames(const std::vector<std::string>& names, const Copies& copies) const {
    std::vector<std::string> result = spread(names, copies);
    for (int i = 0; i < static_cast<int>(names.size()); ++i)
      if (copies.level(i) > 0)
        forEachNode(copies.level(i), [&](int node, int) {
          result[copies.at(i, node)] = names[i] + "_" + std::to_string(node + 1);
        });
    return result;
  }

  void writeColumns() {
    data_.lower = spread(core_.lower, columns_);
    data_.upper = spread(core_.upper, columns_);
    data_.columnType = spread(core_.columnType, columns_);
    data_.priorities = spread(core_.priorities, columns_);
    data_.start = spread(core_.start, columns_);
    data_.names.columns = spreadNames(core_.names.columns, columns_);
    for (const SpecialSet& set : core_.sets)
      forEachNode(levelOf(set.columns), [&](int, int scenario) {
        data_.sets.push_back({set.type, set.cardinality, membersAt(set.columns, scenario)});
      });
    for (const AllDifferent& set : core_.allDifferent)
      forEachNode(levelOf(set.columns), [&](int, int scenario) {
        data_.allDifferent.push_back({set.lower, set.upper, membersAt(set.columns, scenario)});
      });
    for (const SemiContinuous& semi : core_.semiContinuous)
      forEachNode(columns_.level(semi.column), [&](int node, int) {
        data_.semiContinuous.push_back({columns_.at(semi.column, node), semi.lower, semi.upper});
      });
  }

  void writeRows() {
    data_.rowType = spread(core_.rowType, rows_);
    data_.property = spread(core_.property, rows_);
    data_.names.rows = spreadNames(core_.names.rows, rows_);
    data_.names.title = core_.names.title;
    data_.names.objective = core_.names.objective;
    // The row types are already spread at this point, as relax is given the type of the copy, and
    // the spans are sized so that they can be filled by index.
    data_.code.rows.resize(rows_.total());
    for (int i = 0; i < core_.rows; ++i)
      forEachNode(rows_.level(i), [&](int node, int scenario) {
        // The node's first scenario stands for all that pass through it. The code is copied before
        // relax is called, and what relax returns becomes the code of the row.
        code_.copy(core_.code.rows[i], scenario,
                   [&](int column) { return layout_.columnAt(column, scenario); });
        const int row = rows_.at(i, node);
        data_.code.rows[row] = chanceConstraints_.relax(i, scenario, data_.rowType[row], data_);
      });
    chanceConstraints_.limitViolations(data_);
  }

  // A linear objective is added up column by column, any other one scenario by scenario.
  void writeObjective() {
    RowReader reader(core_.code.numbers, core_.columns);
    const CodeSpan& place = core_.code.objective;
    std::vector<double> outcomes(core_.stochastic.parameterStage.size()), costs(columns_.total());
    double constant = 0;
    bool linear = true;
    for (int s = 0; s < tree_.scenarios() && linear; ++s) {
      tree_.takeOutcomes(s, outcomes.data());
      // Without random parameters the objective is the same in every scenario, so the terms read
      // for the first one are used again.
      if (s == 0 || reader.metRandom) {
        reader.setOutcomes(outcomes);
        const RowKind kind = reader.read(core_.code.at(place));
        if (errorOf(kind)) throw CodeCopier::RowError{errorOf(kind)};
        linear = kind == RowKind::Linear;
      }
      constant += tree_.probability(s) * reader.constant;
      // Scenarios that share a node add to the same copy. With two scenarios of probability 0.5, a
      // cost of 4 gives 2 + 2 = 4 on a first-stage column, but 2 on each of the two copies of a
      // second-stage one.
      for (const LinearTerm& term : reader.linear)
        costs[layout_.columnAt(term.column, s)] += tree_.probability(s) * term.coefficient;
    }
    // Starts the sum that everything after it is added to. In the nonlinear case it is 0, because
    // the copied objectives contain their constants themselves and the costs gathered so far are
    // dropped.
    code_.pushNumber(linear ? constant : 0);
    if (linear) {
      for (int j = 0; j < columns_.total(); ++j)
        if (costs[j] != 0) code_.addTerm(costs[j], j);
    } else {
      for (int s = 0; s < tree_.scenarios(); ++s) {
        // The code is in postfix order: the scenario's objective, its probability, the product,
        // then the addition to the sum so far.
        code_.copy(place, s, [&](int column) { return layout_.columnAt(column, s); });
        code_.pushNumber(tree_.probability(s));
        code_.push({ScalarCode::MULTIPLY, ScalarCode::PLUS});
      }
    }
    // The penalties belong to the objective, so they must be added before cut ends its code.
    chanceConstraints_.addPenalties(data_.sense);
    data_.code.objective = code_.cut();
  }

  const ModelData& core_;
  const ScenarioLayout& layout_;
  const ScenarioTree& tree_;
  const Copies &columns_, &rows_;
  // Members are initialised in this order: code_ is built on data_.code and chanceConstraints_ on
  // code_, so neither may be declared earlier.
  ModelData data_;
  CodeCopier code_;
  ChanceConstraints chanceConstraints_;
};

// A deterministic model with the parameters and callbacks of the given one, and the data that `write` gives.
template <class Write>
std::unique_ptr<NBmodel> makeModel(NBmodel& from, int& error, Write write) {
  auto model = std::make_unique<NBmodel>();
  model->env = from.env;
  model->parameters = from.parameters;
  model->usercalc = from.usercalc;
  model->usercalcData = from.usercalcData;
  model->log = from.log;
  model->logData = from.logData;
  try {
    model->data = write();
    error = finishLoad(*model, true);
  } catch (const CodeCopier::RowError& wrong) {
    error = wrong.code;
  }
  if (error != NB_OK) return nullptr;
  return model;
}

}  // namespace

ScenarioLayout layOutScenarios(NBmodel& model) {
  ScenarioLayout layout;
  // Stages that are missing or don't fit the model's size are inferred and stored in the model
  // itself, which is why it isn't const. This has to happen before the tree and the copies are
  // made from them.
  if (model.data.stochastic.columnStage.size() != static_cast<size_t>(model.data.columns) ||
      model.data.stochastic.rowStage.size() != static_cast<size_t>(model.data.rows))
    inferStages(model.data);
  layout.tree = buildTree(model);
  layout.columns = copiesOfColumns(model.data, layout.tree);
  layout.rows = copiesOfRows(model.data, contentsOfRows(model.data), layout.tree);
  return layout;
}

std::unique_ptr<NBmodel> writeEquivalent(NBmodel& model, const ScenarioLayout& layout, int& error) {
  return makeModel(model, error, [&] { return EquivalentWriter(model, layout).write(); });
}

std::unique_ptr<NBmodel> writeScenario(NBmodel& model, const ScenarioTree& tree, int scenario, int& error) {
  return makeModel(model, error, [&] {
    ModelData data = model.data;
    // The copied spans still describe places in the model's own words. Each one is read from there
    // and replaced by its place in the new words.
    data.code.words.clear();
    CodeCopier code(data.code, model.data, tree, scenario, 1);
    const auto copy = [&](const CodeSpan& place) {
      code.copy(place, scenario, [](int column) { return column; });
      return code.cut();
    };
    data.code.objective = copy(model.data.code.objective);
    for (CodeSpan& row : data.code.rows) row = copy(row);
    // Without stochastic data the result is an ordinary deterministic model.
    data.stochastic = {};
    return data;
  });
}

}  // namespace karst::nimba
