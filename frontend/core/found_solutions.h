#pragma once

#include <QString>
#include <vector>

#include "frontend/core/engine_calls.h"

namespace karst {

/// The K best solutions that the engine keeps after a solve, the best one first.
struct FoundSolutions {
  std::vector<double> objectives;
  std::vector<double> tradeoffs;  ///< values of one variable; empty = there is none of its name

  FoundSolutions() = default;
  FoundSolutions(EngineCalls& engine, const QString& tradeoffVariable);

  int count() const { return int(objectives.size()); }
  QString line(int index) const;  ///< " 3              12.5             7"
};

/// Makes one of them the current solution, by its number from 1. False: it can't be had; `isTold`: the engine
/// has shown a message about it.
bool restoreSolution(EngineCalls& engine, int number, bool& isTold);

}  // namespace karst
