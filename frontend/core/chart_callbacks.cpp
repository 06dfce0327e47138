/*
 * Passes the engine's chart calls to the chart host of the current windows and turns the outcome
 * into 1 or 0. Most functions go through handOn(), which checks the host and the handle before
 * anything is done; the two that create a chart have no handle to check and ask the host directly.
 * Counts and numbers arrive by pointer, and arrays and packed texts become views of the engine's
 * memory, so that memory must stay valid during the call. No state is kept here.
 */
#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "engine/bind_frontend/callbacks.h"
#include "engine/kernel/chart_host.h"
#include "frontend/core/engine_host.h"

// What the engine calls to have a chart drawn, on the thread that called it.

namespace {

using karst::ChartHost;

/// Hands a call on, unless its handle names nothing.
template <class Call>
int handOn(const int* handle, Call call) {
  // The host is looked up anew for each call, and null means that there is nobody to draw. The
  // order of the tests matters: the handle is read only after its pointer is known, and `call`
  // runs only when all of them pass. Whatever it returns becomes 1 or 0.
  ChartHost* const charts = karst::EngineHost::current().windows.charts();
  return charts != nullptr && handle != nullptr && *handle != 0 && call(*charts, *handle);
}

/// So many texts that each end with NUL.
std::string_view textsAt(const char* texts, int count) {
  // Each round goes past one text and its NUL: for "ab", "c" and a count of 2 the end moves by 3,
  // then by 2, so the view has 5 characters and includes both NULs. A count of 0 or less gives an
  // empty view. There must be at least `count` texts, as nothing else stops the walk.
  const char* end = texts;
  for (; count > 0; --count) end += std::strlen(end) + 1;
  return {texts, static_cast<std::size_t>(end - texts)};
}

}  // namespace

// --- charts with data of their own

int CHART2CREATE(int* chart) {
  ChartHost* const charts = karst::EngineHost::current().windows.charts();
  // What `chart` holds before the call isn't tested, as a new chart has no handle yet.
  return charts != nullptr && charts->CHART2CREATE(*chart);
}

// The unnamed last number isn't used, here or in the other calls that take a text; the host gets
// the pointer alone.
int CHART2TYPE(const int* chart, const char* keyword, int) {
  return handOn(chart, [&](ChartHost& charts, int handle) { return charts.CHART2TYPE(handle, keyword); });
}

int CHART2TITLE(const int* chart, const char* text, int) {
  return handOn(chart, [&](ChartHost& charts, int handle) { return charts.CHART2TITLE(handle, text); });
}

int CHART2XAXISTITLE(const int* chart, const char* text, int) {
  return handOn(chart, [&](ChartHost& charts, int handle) { return charts.CHART2XAXISTITLE(handle, text); });
}

int CHART2YAXISTITLE(const int* chart, const char* text, int) {
  return handOn(chart, [&](ChartHost& charts, int handle) { return charts.CHART2YAXISTITLE(handle, text); });
}

int CHART2ZAXISTITLE(const int* chart, const char* text, int) {
  return handOn(chart, [&](ChartHost& charts, int handle) { return charts.CHART2ZAXISTITLE(handle, text); });
}

int CHART2LOADDATA(const int* chart, const int* count, const double* values) {
  // A negative count would turn into a huge size in the cast, so it is raised to 0 first and gives
  // an empty span.
  const std::span data(values, static_cast<std::size_t>(std::max(*count, 0)));
  return handOn(chart, [&](ChartHost& charts, int handle) { return charts.CHART2LOADDATA(handle, data); });
}

int CHART2LOADOBJECTDATA(const int* chart, const int* objects, const int* objectOf) {
  return handOn(chart, [&](ChartHost& charts, int handle) {
    // Read inside the call, so `objects` isn't touched when the handle names nothing.
    return charts.CHART2LOADOBJECTDATA(handle, *objects, objectOf);
  });
}

int CHART2LOADGROUPDATA(const int* chart, const int* groups, const int* starts) {
  // Groups are given by their boundaries, one more than there are groups: 3 groups need 4 entries.
  // Even with no groups the span has one entry, so `starts` must hold at least that.
  const std::span boundaries(starts, static_cast<std::size_t>(std::max(*groups, 0)) + 1);
  return handOn(
      chart, [&](ChartHost& charts, int handle) { return charts.CHART2LOADGROUPDATA(handle, boundaries); });
}

int CHART2LEGENDS(const int* chart, const int* count, const char* texts, int) {
  return handOn(chart, [&](ChartHost& charts, int handle) {
    // The texts are measured only once the handle has passed, so without a chart none of them is
    // read. The same goes for the two kinds of labels below.
    return charts.CHART2LEGENDS(handle, *count, textsAt(texts, *count));
  });
}

int CHART2LABELS(const int* chart, const int* count, const char* texts) {
  return handOn(chart, [&](ChartHost& charts, int handle) {
    return charts.CHART2LABELS(handle, *count, textsAt(texts, *count));
  });
}

int CHART2YAXISLABELS(const int* chart, const int* count, const char* texts) {
  return handOn(chart, [&](ChartHost& charts, int handle) {
    return charts.CHART2YAXISLABELS(handle, *count, textsAt(texts, *count));
  });
}

int CHART2HISTOBINS(const int* chart, const int* bins) {
  return handOn(chart, [&](ChartHost& charts, int handle) { return charts.CHART2HISTOBINS(handle, *bins); });
}

int CHART2GANTTTASKS(const int* chart, const int* tasks) {
  return handOn(chart,
                [&](ChartHost& charts, int handle) { return charts.CHART2GANTTTASKS(handle, *tasks); });
}

int CHART2TORNADOBASE(const int* chart, const double* base) {
  return handOn(chart,
                [&](ChartHost& charts, int handle) { return charts.CHART2TORNADOBASE(handle, *base); });
}

int CHART2STACKEDBARDIR(const int* chart, const int* direction) {
  return handOn(
      chart, [&](ChartHost& charts, int handle) { return charts.CHART2STACKEDBARDIR(handle, *direction); });
}

int CHART2SHOW(const int* chart) {
  // The host's answer is dropped: the engine gets 1 even when there is no host or the handle is 0.
  handOn(chart, [](ChartHost& charts, int handle) { return charts.CHART2SHOW(handle); });
  return 1;
}

int CHART2DELETE(const int* chart) {
  // Unlike CHARTDELETE(), this tells the engine whether the host did it.
  return handOn(chart, [](ChartHost& charts, int handle) { return charts.CHART2DELETE(handle); });
}

// --- charts of the model's values

int CHARTCREATE(int*, int* request) {
  // As in CHART2CREATE() there is no handle to check yet. The first argument plays no part.
  ChartHost* const charts = karst::EngineHost::current().windows.charts();
  return charts != nullptr && charts->CHARTCREATE(*request);
}

int CHARTTEMPLATESTRING(const int* request, const char* names, int) {
  return handOn(request,
                [&](ChartHost& charts, int handle) { return charts.CHARTTEMPLATESTRING(handle, names); });
}

int CHARTTYPE(const int* request, const char* keyword, int) {
  return handOn(request, [&](ChartHost& charts, int handle) { return charts.CHARTTYPE(handle, keyword); });
}

int CHARTHEADER(const int* request, const char* text, int) {
  return handOn(request, [&](ChartHost& charts, int handle) { return charts.CHARTHEADER(handle, text); });
}

int CHARTLEGEND(const int* request, const int* mode, const char* text, int) {
  // handOn() knows only about the handle, so a missing mode has to be turned away here, before it
  // is read in the call.
  if (mode == nullptr) return 0;
  return handOn(request,
                [&](ChartHost& charts, int handle) { return charts.CHARTLEGEND(handle, *mode, text); });
}

int CHARTAXISLABELS(const int* request, const int* mode, const char* text, int) {
  if (mode == nullptr) return 0;
  return handOn(request,
                [&](ChartHost& charts, int handle) { return charts.CHARTAXISLABELS(handle, *mode, text); });
}

int CHARTHISTOBINS(const int* request, const int* bins) {
  return handOn(request, [&](ChartHost& charts, int handle) { return charts.CHARTHISTOBINS(handle, *bins); });
}

int CHARTDISPLAY(const int* request) {
  return handOn(request, [](ChartHost& charts, int handle) { return charts.CHARTDISPLAY(handle); });
}

int CHARTDELETE(const int* request) {
  // As with CHART2SHOW(), the engine gets 1 whatever the host answers.
  handOn(request, [](ChartHost& charts, int handle) { return charts.CHARTDELETE(handle); });
  return 1;
}
