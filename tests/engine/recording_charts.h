/*
 * Turns chart calls into one string of text, so that a test can compare a whole sequence of them
 * at once. The overrides format their arguments with counted(), list() or a number conversion and
 * hand them to note(), which appends to `calls` and decides whether the call succeeds. The CHART2
 * and CHART families write to the same string and share words such as CREATE, TYPE and DELETE. The
 * length of the last data load is also kept, because the object data call depends on it.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <span>
#include <string>
#include <string_view>

#include "engine/kernel/chart_host.h"
#include "engine/kernel/number_text.h"

namespace karst::test {

/// Writes its calls down, a line each; of long lists the count, the ends and the sum.
class RecordingCharts : public ChartHost {
 public:
  std::string calls;
  // Compared with the word given to note(), such as "SHOW" or "PLACES", not with the method's
  // name. Left empty, it matches no call.
  std::string refused;  ///< the call that fails

  // The number is set before note() runs, so the caller gets 7 even if CREATE is refused.
  // CHARTCREATE gives 8, which tells the two families apart in DELETE.
  bool CHART2CREATE(int& chart) override { return chart = 7, note("CREATE"); }
  bool CHART2TYPE(int, std::string_view keyword) override { return note("TYPE", keyword); }
  bool CHART2TITLE(int, std::string_view text) override { return note("TITLE", text); }
  bool CHART2XAXISTITLE(int, std::string_view text) override { return note("X", text); }
  bool CHART2YAXISTITLE(int, std::string_view text) override { return note("Y", text); }
  bool CHART2ZAXISTITLE(int, std::string_view text) override { return note("Z", text); }
  bool CHART2LOADDATA(int, std::span<const double> values) override {
    loaded_ = values.size();
    return note("DATA", list(values));
  }
  // The pointer comes without a length, so CHART2LOADDATA must have come first, and objectOf must
  // hold as many entries as that load had values.
  bool CHART2LOADOBJECTDATA(int, int objects, const int* objectOf) override {
    return note("OBJECTS", counted(objects, list(std::span(objectOf, loaded_))));
  }
  bool CHART2LOADGROUPDATA(int, std::span<const int> starts) override { return note("GROUPS", list(starts)); }
  bool CHART2LEGENDS(int, int count, std::string_view texts) override {
    return note("LEGENDS", counted(count, texts));
  }
  bool CHART2LABELS(int, int count, std::string_view texts) override {
    return note("LABELS", counted(count, texts));
  }
  bool CHART2YAXISLABELS(int, int count, std::string_view texts) override {
    return note("PLACES", counted(count, texts));
  }
  bool CHART2HISTOBINS(int, int bins) override { return note("BINS", std::to_string(bins)); }
  bool CHART2GANTTTASKS(int, int tasks) override { return note("TASKS", std::to_string(tasks)); }
  bool CHART2TORNADOBASE(int, double base) override { return note("BASE", numberText(base)); }
  bool CHART2STACKEDBARDIR(int, int direction) override { return note("DIR", std::to_string(direction)); }
  bool CHART2SHOW(int) override { return note("SHOW"); }
  bool CHART2DELETE(int chart) override { return note("DELETE", std::to_string(chart)); }

  bool CHARTCREATE(int& request) override { return request = 8, note("CREATE"); }
  bool CHARTTEMPLATESTRING(int, std::string_view names) override { return note("NAMES", names); }
  // PIE2 fails whatever `refused` says, but it is written down first, as note() is the left
  // operand.
  bool CHARTTYPE(int, std::string_view keyword) override {
    return note("TYPE", keyword) && keyword != "PIE2";
  }
  bool CHARTHEADER(int, std::string_view text) override { return note("HEADER", text); }
  bool CHARTLEGEND(int, int mode, std::string_view text) override {
    return note("LEGEND", counted(mode, text));
  }
  bool CHARTAXISLABELS(int, int mode, std::string_view text) override {
    return note("LABELS", counted(mode, text));
  }
  bool CHARTHISTOBINS(int, int bins) override { return note("BINS", std::to_string(bins)); }
  bool CHARTDISPLAY(int) override { return note("DISPLAY"); }
  bool CHARTDELETE(int request) override { return note("DELETE", std::to_string(request)); }

 private:
  // Writes before it decides, so a refused call appears in the text too. BINS with 5 becomes "BINS
  // 5/".
  bool note(const std::string& call, std::string_view arguments = "") {
    calls.append(call).append(arguments.empty() ? "" : " ").append(arguments) += '/';
    return call != refused;
  }
  // Zero characters between texts become ';' to be readable: 2 with "A\0B\0" gives "2: A;B;".
  static std::string counted(int count, std::string_view texts) {
    std::string text = std::to_string(count) + ": " + std::string(texts);
    std::ranges::replace(text, '\0', ';');
    return text;
  }
  // Up to 40 values are written out. The values 1 to 41 shrink to their count 41, the ends 1 and
  // 41 and the sum 861. An empty list gives an empty text and never reaches front().
  template <class T>
  static std::string list(std::span<const T> values) {
    constexpr std::size_t many = 40;
    std::string text;
    for (const T value : values.first(std::min(values.size(), many)))
      text.append(text.empty() ? "" : " ").append(numberText(value));
    if (values.size() <= many) return text;
    // Summed as double, so long int lists don't overflow.
    double sum = 0;
    for (const T value : values) sum += value;
    return std::to_string(values.size()) + " from " + numberText(values.front()) + " to " +
           numberText(values.back()) + ", sum " + numberText(std::round(sum));
  }

  std::size_t loaded_ = 0;
};

}  // namespace karst::test
