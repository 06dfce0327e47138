#pragma once

#include <span>
#include <string_view>

namespace karst {

/// A host that draws the charts of @CHART statements. Each call tells whether it was done. Handles are above
/// 0. In a list of texts each one ends with NUL.
class ChartHost {
 public:
  virtual ~ChartHost() = default;

  // A chart that the engine fills: created first, then the data before labels, legends, objects and groups.
  virtual bool CHART2CREATE(int& chart) = 0;
  virtual bool CHART2TYPE(int chart, std::string_view keyword) = 0;
  virtual bool CHART2TITLE(int chart, std::string_view text) = 0;
  virtual bool CHART2XAXISTITLE(int chart, std::string_view text) = 0;
  virtual bool CHART2YAXISTITLE(int chart, std::string_view text) = 0;
  virtual bool CHART2ZAXISTITLE(int chart, std::string_view text) = 0;
  virtual bool CHART2LOADDATA(int chart, std::span<const double> values) = 0;
  /// The object, from 1, to which each of the values belongs.
  virtual bool CHART2LOADOBJECTDATA(int chart, int objects, const int* objectOf) = 0;
  /// How many objects precede each group, and their number.
  virtual bool CHART2LOADGROUPDATA(int chart, std::span<const int> starts) = 0;
  virtual bool CHART2LEGENDS(int chart, int count, std::string_view texts) = 0;
  virtual bool CHART2LABELS(int chart, int count, std::string_view texts) = 0;
  virtual bool CHART2YAXISLABELS(int chart, int count, std::string_view texts) = 0;
  virtual bool CHART2HISTOBINS(int chart, int bins) = 0;  ///< 0 = the chart chooses
  virtual bool CHART2GANTTTASKS(int chart, int tasks) = 0;
  virtual bool CHART2TORNADOBASE(int chart, double base) = 0;
  virtual bool CHART2STACKEDBARDIR(int chart, int direction) = 0;  ///< 0 upright, 1 lying
  virtual bool CHART2SHOW(int chart) = 0;
  virtual bool CHART2DELETE(int chart) = 0;

  // A request to draw values of the model by their names, as the chart dialog does.
  virtual bool CHARTCREATE(int& request) = 0;
  virtual bool CHARTTEMPLATESTRING(int request, std::string_view names) = 0;
  virtual bool CHARTTYPE(int request, std::string_view keyword) = 0;
  virtual bool CHARTHEADER(int request, std::string_view text) = 0;
  /// Mode: 0 default, 1 none, 2 the members of a set, 3 this text.
  virtual bool CHARTLEGEND(int request, int mode, std::string_view text) = 0;
  virtual bool CHARTAXISLABELS(int request, int mode, std::string_view text) = 0;
  virtual bool CHARTHISTOBINS(int request, int bins) = 0;
  virtual bool CHARTDISPLAY(int request) = 0;
  virtual bool CHARTDELETE(int request) = 0;
};

}  // namespace karst
