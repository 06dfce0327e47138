#pragma once

#include <QString>
#include <limits>

#include "frontend/charts/chart_data.h"

namespace karst {

/// What a solution report or a chart of a solution is to show.
struct SolutionRequest {
  enum class Output { Text, Chart };
  enum class Values { Primal, Dual };
  enum class Labels { Default, None, Set, UserSpecified };

  QString objects;  ///< names of attributes and rows, see ObjectList
  QString header;   ///< also the chart's title
  bool nonzeroOnly = false;
  Output output = Output::Text;

  charts::ChartType chart = charts::ChartType::Bar;
  Values values = Values::Primal;
  double lower = -std::numeric_limits<double>::infinity();
  double upper = std::numeric_limits<double>::infinity();
  int bins = 0;  ///< of a histogram; 0 = the engine chooses
  bool raised = true;
  Labels axisLabels = Labels::Default;
  QString axisLabelText;  ///< names of sets, or labels with colons between them
  Labels legend = Labels::Default;
  QString legendText;
};

}  // namespace karst
