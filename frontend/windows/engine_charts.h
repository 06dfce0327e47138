/*
 * Holds the charts that a model's statements describe until they are to be shown. The CHART2
 * functions fill a ChartData with values that the statements bring along, the CHART functions a
 * SolutionRequest that is answered from the engine when it is displayed. Both ways end in show(),
 * which hands a report to the SolutionReports given to showWith(). The object has to live on the
 * GUI thread, since show() queues its call to the object's own thread.
 */
#pragma once

#include <QObject>
#include <QPointer>
#include <map>

#include "engine/kernel/chart_host.h"
#include "frontend/windows/solution_reports.h"

namespace karst {

/// Draws the charts of a model's statements. The engine describes them on the worker thread; their windows
/// open on the GUI thread.
class EngineCharts : public QObject, public ChartHost {
  Q_OBJECT

 public:
  // Until this is called, and once the reports are destroyed, charts that are shown get no window.
  void showWith(SolutionReports& reports) { reports_ = &reports; }

  bool CHART2CREATE(int& chart) override;
  bool CHART2TYPE(int chart, std::string_view keyword) override;
  bool CHART2TITLE(int chart, std::string_view text) override;
  bool CHART2XAXISTITLE(int chart, std::string_view text) override;
  bool CHART2YAXISTITLE(int chart, std::string_view text) override;
  bool CHART2ZAXISTITLE(int chart, std::string_view text) override;
  bool CHART2LOADDATA(int chart, std::span<const double> values) override;
  bool CHART2LOADOBJECTDATA(int chart, int objects, const int* objectOf) override;
  bool CHART2LOADGROUPDATA(int chart, std::span<const int> starts) override;
  bool CHART2LEGENDS(int chart, int count, std::string_view texts) override;
  bool CHART2LABELS(int chart, int count, std::string_view texts) override;
  bool CHART2YAXISLABELS(int chart, int count, std::string_view texts) override;
  bool CHART2HISTOBINS(int chart, int bins) override;
  bool CHART2GANTTTASKS(int chart, int tasks) override;
  bool CHART2TORNADOBASE(int chart, double base) override;
  bool CHART2STACKEDBARDIR(int chart, int direction) override;
  bool CHART2SHOW(int chart) override;
  bool CHART2DELETE(int chart) override;

  bool CHARTCREATE(int& request) override;
  bool CHARTTEMPLATESTRING(int request, std::string_view names) override;
  bool CHARTTYPE(int request, std::string_view keyword) override;
  bool CHARTHEADER(int request, std::string_view text) override;
  bool CHARTLEGEND(int request, int mode, std::string_view text) override;
  bool CHARTAXISLABELS(int request, int mode, std::string_view text) override;
  bool CHARTHISTOBINS(int request, int bins) override;
  bool CHARTDISPLAY(int request) override;
  bool CHARTDELETE(int request) override;

 private:
  void show(SolutionReports::Report report);

  QPointer<SolutionReports> reports_;  ///< for the GUI thread
  // The last handle given out, for both maps together; the first is 1, and deleted ones aren't
  // given out again.
  int lastHandle_ = 0;
  std::map<int, charts::ChartData> charts_;  ///< begun, but not yet shown
  // These stay after they are displayed, until CHARTDELETE.
  std::map<int, SolutionRequest> requests_;
};

}  // namespace karst
