#pragma once

#include <span>
#include <string>
#include <vector>

#include "engine/kernel/state.h"

// The public interface of the chart statements: they hand the values of a model to the host, which draws them
// (engine/kernel/chart_host.h). Whatever fails throws RunEnd, and no part of the chart stays.

namespace karst {

enum class Op : int;

struct ChartArgument {
  enum Kind { Missing, Text, Number, Variable, Attribute, Set, Row, Procedure, Other } kind = Missing;
  double value = 0;   ///< of a number or variable
  int reference = 0;  ///< slot of a variable, else the object's number
  std::string text = {};
};

/// Carries out a statement of charts.def. The sets of its attributes are built.
void drawChart(KSTTYPE& ks, Op op, std::span<const ChartArgument> arguments);

}  // namespace karst
