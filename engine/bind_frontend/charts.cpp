/*
 * Carries out the engine's chart interface by passing each call on to the C function of the same
 * name in the program with windows. Private helpers turn C++ arguments into what those functions
 * take: numbers by address, texts ending with NUL, and lengths by value. Each result becomes a
 * bool that is true for anything but 0. The class keeps no state: a chart is known only by the
 * number that a create call fills in and the caller passes to the later ones.
 */
#include <string>

#include "engine/bind_frontend/callbacks.h"
#include "engine/kernel/chart_host.h"
#include "engine/kernel/host.h"

// Charts, which the program with windows draws.

namespace karst {

namespace {

class FrontEndCharts final : public ChartHost {
  using Text = std::string_view;

  // A string_view needn't end with NUL, so the text is copied into a string, which lives until the
  // call has returned. The length doesn't count the NUL.
  static bool sendText(int (*call)(const int*, const char*, int), int handle, Text text) {
    return call(&handle, std::string(text).c_str(), static_cast<int>(text.size())) != 0;
  }
  // The copy goes by the view's size and so keeps the NULs between the texts. No length is passed:
  // the other side finds the end by `count`.
  static bool sendTexts(int (*call)(const int*, const int*, const char*), int handle, int count, Text texts) {
    return call(&handle, &count, std::string(texts).c_str()) != 0;
  }
  /// Of legend or axis labels: how they are found, and a name or text for it.
  static bool sendMode(int (*call)(const int*, const int*, const char*, int), int handle, int mode,
                       Text text) {
    return call(&handle, &mode, std::string(text).c_str(), static_cast<int>(text.size())) != 0;
  }
  // Number is deduced from both the function and the argument, so they have to agree: int for
  // bins, double for a base.
  template <class Number>
  static bool sendNumber(int (*call)(const int*, const Number*), int handle, Number number) {
    return call(&handle, &number) != 0;
  }

 public:
  // The leading :: is essential in all these methods: without it the name would mean the method
  // itself and not the C function.
  bool CHART2CREATE(int& chart) override { return ::CHART2CREATE(&chart) != 0; }
  bool CHART2TYPE(int chart, Text keyword) override { return sendText(::CHART2TYPE, chart, keyword); }
  bool CHART2TITLE(int chart, Text text) override { return sendText(::CHART2TITLE, chart, text); }
  bool CHART2XAXISTITLE(int chart, Text text) override { return sendText(::CHART2XAXISTITLE, chart, text); }
  bool CHART2YAXISTITLE(int chart, Text text) override { return sendText(::CHART2YAXISTITLE, chart, text); }
  bool CHART2ZAXISTITLE(int chart, Text text) override { return sendText(::CHART2ZAXISTITLE, chart, text); }
  bool CHART2LOADDATA(int chart, std::span<const double> values) override {
    const int count = static_cast<int>(values.size());
    return ::CHART2LOADDATA(&chart, &count, values.data()) != 0;
  }
  // No length goes with `objectOf`: it needs an entry for each value loaded before.
  bool CHART2LOADOBJECTDATA(int chart, int objects, const int* objectOf) override {
    return ::CHART2LOADOBJECTDATA(&chart, &objects, objectOf) != 0;
  }
  bool CHART2LOADGROUPDATA(int chart, std::span<const int> starts) override {
    // The list has one entry more than there are groups, for the end of the last: three entries
    // mean two groups. It must not be empty.
    const int groups = static_cast<int>(starts.size()) - 1;
    return ::CHART2LOADGROUPDATA(&chart, &groups, starts.data()) != 0;
  }
  bool CHART2LEGENDS(int chart, int count, Text texts) override {
    // Calls directly because none of the helpers passes both a count and a length.
    return ::CHART2LEGENDS(&chart, &count, std::string(texts).c_str(), static_cast<int>(texts.size())) != 0;
  }
  bool CHART2LABELS(int chart, int count, Text texts) override {
    return sendTexts(::CHART2LABELS, chart, count, texts);
  }
  bool CHART2YAXISLABELS(int chart, int count, Text texts) override {
    return sendTexts(::CHART2YAXISLABELS, chart, count, texts);
  }
  bool CHART2HISTOBINS(int chart, int bins) override { return sendNumber(::CHART2HISTOBINS, chart, bins); }
  bool CHART2GANTTTASKS(int chart, int tasks) override {
    return sendNumber(::CHART2GANTTTASKS, chart, tasks);
  }
  bool CHART2TORNADOBASE(int chart, double base) override {
    return sendNumber(::CHART2TORNADOBASE, chart, base);
  }
  bool CHART2STACKEDBARDIR(int chart, int direction) override {
    return sendNumber(::CHART2STACKEDBARDIR, chart, direction);
  }
  bool CHART2SHOW(int chart) override { return ::CHART2SHOW(&chart) != 0; }
  bool CHART2DELETE(int chart) override { return ::CHART2DELETE(&chart) != 0; }

  bool CHARTCREATE(int& request) override {
    // The C function wants a host's address as its first argument; this 0 fills the place.
    int noHost = 0;
    return ::CHARTCREATE(&noHost, &request) != 0;
  }
  bool CHARTTEMPLATESTRING(int request, Text names) override {
    return sendText(::CHARTTEMPLATESTRING, request, names);
  }
  bool CHARTTYPE(int request, Text keyword) override { return sendText(::CHARTTYPE, request, keyword); }
  bool CHARTHEADER(int request, Text text) override { return sendText(::CHARTHEADER, request, text); }
  bool CHARTLEGEND(int request, int mode, Text text) override {
    return sendMode(::CHARTLEGEND, request, mode, text);
  }
  bool CHARTAXISLABELS(int request, int mode, Text text) override {
    return sendMode(::CHARTAXISLABELS, request, mode, text);
  }
  bool CHARTHISTOBINS(int request, int bins) override { return sendNumber(::CHARTHISTOBINS, request, bins); }
  bool CHARTDISPLAY(int request) override { return ::CHARTDISPLAY(&request) != 0; }
  bool CHARTDELETE(int request) override { return ::CHARTDELETE(&request) != 0; }
};

}  // namespace

// One object serves all callers. It is made at the first call and lives until the program ends, so
// nobody may delete it.
ChartHost* chartHost() {
  static FrontEndCharts charts;
  return &charts;
}

}  // namespace karst
