#pragma once

#include <memory>

#include "links/nimba/stochastic/stage_layout.h"

namespace karst::nimba {

// A stochastic model's scenarios and where their copies of its columns and rows stand.
struct ScenarioLayout {
  ScenarioTree tree;
  Copies columns, rows;

  int columnAt(int column, int scenario) const {
    return columns.at(column, tree.nodeOf(scenario, columns.level(column)));
  }
  // The same for another tree of as many levels.
  ScenarioLayout on(ScenarioTree other) const {
    Copies otherColumns = columns.on(other), otherRows = rows.on(other);
    return {std::move(other), std::move(otherColumns), std::move(otherRows)};
  }
};
ScenarioLayout layOutScenarios(NBmodel& model);

// The deterministic equivalent: a copy of every column and row for each node of its stage, and the expected
// objective. The copies come first, what chance sets need follows. It takes over parameters and callbacks.
// `error` gets 0 or the code of what is wrong; the result is null then.
std::unique_ptr<NBmodel> writeEquivalent(NBmodel& model, const ScenarioLayout& layout, int& error);

// The deterministic model of one scenario.
std::unique_ptr<NBmodel> writeScenario(NBmodel& model, const ScenarioTree& tree, int scenario, int& error);

}  // namespace karst::nimba
