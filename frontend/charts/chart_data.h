#pragma once

#include <QStringList>
#include <limits>
#include <optional>
#include <span>
#include <vector>

namespace karst::charts {

enum class ChartType {
#define CHART_TYPE(name, ...) name,
#include "frontend/charts/chart_types.def"
};

struct ChartTypeInfo {
  const char* keyword;  ///< Bar, Histo, Netarc ...
  bool showsSolutions;  ///< its data can be values of a solution as they are
};
std::span<const ChartTypeInfo> chartTypes();                ///< by ChartType
std::optional<ChartType> chartTypeOf(QStringView keyword);  ///< in any case

/// What is drawn as it was given, whatever becomes of the values.
struct ChartSettings {
  ChartType type = ChartType::Line;
  QString title, xTitle, yTitle, zTitle;
  bool raised = true;         ///< with depth, light and shade; else flat on white
  bool onWhite = false;       ///< a raised one as well
  bool defaultLabels = true;  ///< a histogram names its bins and axes
  int precision = 8;          ///< significant digits in tooltips
  int baseYear = 1900;        ///< the engine's times are seconds since its start
  bool lyingBars = false;     ///< stacked bars grow to the right
  double tornadoBase = 0;
};

/// What a chart is to show, as its creator passes it: values, each of an object (the list of one attribute),
/// and consecutive objects that form a series.
struct ChartData : ChartSettings {
  std::vector<double> values;
  int objects = 0;
  std::vector<int> objectOf;     ///< of each value, from 1
  std::vector<int> seriesStart;  ///< how many objects precede each series, and their number
  QStringList legends;           ///< names of the series
  QStringList labels;            ///< one a value, or fewer: then one a category, task or node, in their order
  QStringList yLabels;
  double lower = -std::numeric_limits<double>::infinity();  ///< values outside the bounds are left out
  double upper = std::numeric_limits<double>::infinity();
  int bins = 0;  ///< of a histogram; 0 = it chooses
  int tasks = 0;

  /// New values in place of all: one object, one series, no labels and legends.
  void load(std::vector<double> newValues);
  void setObjects(int count, std::vector<int> objectOfValue);
  void setPrecision(int digits);  ///< unless it isn't between 1 and 17
  /// What the chart dialog has read as labels: charts of points take them as titles of their axes.
  void setDialogLabels(const QStringList& texts);
};

}  // namespace karst::charts
