/*
 * Turns a model's chart statements into reports that the GUI thread shows in windows. Two kinds of
 * chart are kept under handles: those with data of their own in charts_, and requests for charts
 * of the model's values in requests_. A create call gives out the handle, later calls fill in what
 * it names, and a show or display call passes the report to show(), which queues it for the GUI
 * thread. Both maps are used on the engine's worker thread without a lock, so nothing on the GUI
 * thread may touch them.
 */
#include "frontend/windows/engine_charts.h"

#include <algorithm>

#include "frontend/core/engine_host.h"
#include "frontend/core/model_names.h"
#include "frontend/core/options_record.h"
#include "frontend/windows/solution_reports.h"

namespace karst {
namespace {

using charts::ChartData, charts::ChartType;

/// Empty is not the same as none: a title that is to be empty takes the place of the usual one.
QString textOf(std::string_view text) {
  // A default-constructed QString is null, while QString("") is empty but not null, so isNull()
  // can tell them apart.
  return text.empty() ? QString("") : QString::fromUtf8(text.data(), qsizetype(text.size()));
}

/// Applies a change to what the handle names; false = it names nothing.
template <class Kept, class Change>
bool change(std::map<int, Kept>& kept, int handle, Change apply) {
  // Looks up with find(), not with [], so that a wrong or deleted handle doesn't begin a new
  // entry.
  const auto found = kept.find(handle);
  if (found == kept.end()) return false;
  apply(found->second);
  return true;
}

// Stores the value in the member that `field` points to, such as &ChartData::title; false comes
// from change() when the handle names nothing.
template <class Kept, class Field, class Value>
bool set(std::map<int, Kept>& kept, int handle, Field field, Value&& value) {
  return change(kept, handle, [&](Kept& one) { one.*field = std::forward<Value>(value); });
}

// The mode is a place in the list, so its order matters: 2 gives Set, while -1 and 4 give nothing,
// which makes setLabels() fail without touching the request.
std::optional<SolutionRequest::Labels> labelsOf(int mode) {
  using enum SolutionRequest::Labels;
  constexpr SolutionRequest::Labels modes[] = {Default, None, Set, UserSpecified};
  if (mode < 0 || mode >= int(std::size(modes))) return {};
  return modes[mode];
}

/// Legend or axis labels.
bool setLabels(std::map<int, SolutionRequest>& requests, int request, int mode, std::string_view text,
               SolutionRequest::Labels SolutionRequest::*labels, QString SolutionRequest::*labelText) {
  // With None an earlier text stays in the request; the other modes replace it, even by an empty
  // one.
  const std::optional<SolutionRequest::Labels> chosen = labelsOf(mode);
  return chosen && change(requests, request, [&](SolutionRequest& one) {
           one.*labels = *chosen;
           if (*chosen != SolutionRequest::Labels::None) one.*labelText = textOf(text);
         });
}

}  // namespace

// --- charts with data of their own

bool EngineCharts::CHART2CREATE(int& chart) {
  // Both kinds of chart draw from one counter, so a handle of one kind never names an entry of the
  // other: if CHART2CREATE gave 1, a CHARTCREATE after it gives 2.
  chart = ++lastHandle_;
  ChartData& data = charts_[chart];
  data.baseYear = OptionsRecord(EngineHost::current().calls)[opt::BASEYR].integer;
  return true;
}

// An unknown keyword returns false and leaves the type as it was.
bool EngineCharts::CHART2TYPE(int chart, std::string_view keyword) {
  const std::optional<ChartType> type = charts::chartTypeOf(textOf(keyword));
  return type && set(charts_, chart, &ChartData::type, *type);
}

bool EngineCharts::CHART2TITLE(int chart, std::string_view text) {
  return set(charts_, chart, &ChartData::title, textOf(text));
}

bool EngineCharts::CHART2XAXISTITLE(int chart, std::string_view text) {
  return set(charts_, chart, &ChartData::xTitle, textOf(text));
}

bool EngineCharts::CHART2YAXISTITLE(int chart, std::string_view text) {
  return set(charts_, chart, &ChartData::yTitle, textOf(text));
}

bool EngineCharts::CHART2ZAXISTITLE(int chart, std::string_view text) {
  return set(charts_, chart, &ChartData::zTitle, textOf(text));
}

// The values are copied, because the chart is drawn after the engine's statement has returned.
bool EngineCharts::CHART2LOADDATA(int chart, std::span<const double> values) {
  return change(charts_, chart, [&](ChartData& data) { data.load({values.begin(), values.end()}); });
}

// The values have to be loaded first: their number tells how many entries are read from objectOf,
// which brings no length of its own. With 12 values loaded, 12 entries are read.
bool EngineCharts::CHART2LOADOBJECTDATA(int chart, int objects, const int* objectOf) {
  return change(charts_, chart, [&](ChartData& data) {
    data.setObjects(objects, {objectOf, objectOf + data.values.size()});
  });
}

bool EngineCharts::CHART2LOADGROUPDATA(int chart, std::span<const int> starts) {
  return set(charts_, chart, &ChartData::seriesStart, std::vector<int>(starts.begin(), starts.end()));
}

bool EngineCharts::CHART2LEGENDS(int chart, int count, std::string_view texts) {
  return set(charts_, chart, &ChartData::legends, splitTexts(texts, count));
}

bool EngineCharts::CHART2LABELS(int chart, int count, std::string_view texts) {
  return set(charts_, chart, &ChartData::labels, splitTexts(texts, count));
}

bool EngineCharts::CHART2YAXISLABELS(int chart, int count, std::string_view texts) {
  return set(charts_, chart, &ChartData::yLabels, splitTexts(texts, count));
}

// A negative number of bins is stored as 0.
bool EngineCharts::CHART2HISTOBINS(int chart, int bins) {
  return set(charts_, chart, &ChartData::bins, std::max(bins, 0));
}

bool EngineCharts::CHART2GANTTTASKS(int chart, int tasks) {
  return set(charts_, chart, &ChartData::tasks, tasks);
}

bool EngineCharts::CHART2TORNADOBASE(int chart, double base) {
  return set(charts_, chart, &ChartData::tornadoBase, base);
}

bool EngineCharts::CHART2STACKEDBARDIR(int chart, int direction) {
  return set(charts_, chart, &ChartData::lyingBars, direction != 0);
}

// Takes the chart out of the map, so its handle is spent: a second show finds nothing and still
// returns true, while a CHART2DELETE after it returns false.
bool EngineCharts::CHART2SHOW(int chart) {
  const auto finished = charts_.extract(chart);
  if (finished.empty()) return true;
  ChartData& data = finished.mapped();
  // Ready for paper and slides; only a surface needs light and shade to be understood.
  data.onWhite = true;
  data.raised = data.type == ChartType::Surface;
  show({.chart = std::move(data)});
  return true;
}

bool EngineCharts::CHART2DELETE(int chart) {
  return charts_.erase(chart) > 0;
}

// --- charts of the model's values, as the dialog makes them

bool EngineCharts::CHARTCREATE(int& request) {
  request = ++lastHandle_;
  SolutionRequest& made = requests_[request];
  made.output = SolutionRequest::Output::Chart;
  made.objects = "*";
  return true;
}

bool EngineCharts::CHARTTEMPLATESTRING(int request, std::string_view names) {
  return set(requests_, request, &SolutionRequest::objects, textOf(names));
}

// The keyword must be known before its type can serve as an index into the table of chart types. A
// type that can't show solutions is refused, and the request stays as it was.
bool EngineCharts::CHARTTYPE(int request, std::string_view keyword) {
  const std::optional<ChartType> type = charts::chartTypeOf(textOf(keyword));
  return type && charts::chartTypes()[int(*type)].showsSolutions &&
         set(requests_, request, &SolutionRequest::chart, *type);
}

bool EngineCharts::CHARTHEADER(int request, std::string_view text) {
  return set(requests_, request, &SolutionRequest::header, textOf(text));
}

bool EngineCharts::CHARTLEGEND(int request, int mode, std::string_view text) {
  return setLabels(requests_, request, mode, text, &SolutionRequest::legend, &SolutionRequest::legendText);
}

bool EngineCharts::CHARTAXISLABELS(int request, int mode, std::string_view text) {
  return setLabels(requests_, request, mode, text, &SolutionRequest::axisLabels,
                   &SolutionRequest::axisLabelText);
}

bool EngineCharts::CHARTHISTOBINS(int request, int bins) {
  return set(requests_, request, &SolutionRequest::bins, std::max(bins, 0));
}

// The report is made here, on the thread of the statement, because that needs the engine; only the
// result goes to the GUI thread. The request stays, so it can be changed and displayed again until
// CHARTDELETE.
bool EngineCharts::CHARTDISPLAY(int request) {
  return change(requests_, request, [this](const SolutionRequest& wanted) {
    show(SolutionReports::make(EngineHost::current().calls, wanted));
  });
}

// Unlike CHART2DELETE, this returns true even for a handle that names nothing.
bool EngineCharts::CHARTDELETE(int request) {
  requests_.erase(request);
  return true;
}

// The report moves into the queued call, so the engine goes on without waiting for the window.
void EngineCharts::show(SolutionReports::Report report) {
  QMetaObject::invokeMethod(
      this,
      [this, report = std::move(report)] {
        // Tested only when the call runs, as the reports may be gone by then; the chart is then
        // dropped.
        if (reports_ != nullptr) reports_->openForLastRun(report);
      },
      Qt::QueuedConnection);
}

}  // namespace karst
