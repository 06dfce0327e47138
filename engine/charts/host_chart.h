#pragma once

#include <optional>

#include "engine/charts/charts.h"
#include "engine/executor/executor.h"
#include "engine/kernel/chart_host.h"
#include "engine/kernel/host.h"

namespace karst {

/// How a statement draws its chart: the last columns of charts.def.
struct ChartForm {
  Op op;
  void (*draw)(KSTTYPE& ks, const ChartForm& form, std::span<const ChartArgument> arguments);
  std::string_view type = {};  ///< as the host knows it

  // only of series
  int titles = 0;           ///< the chart's, then those of the axes
  int least = 0, most = 0;  ///< attributes in a series
  enum Labels { NoLabels, Categories, ArcEnds, Nodes } labels = NoLabels;
  enum Axes { Unnamed, XAndY } axes = Unnamed;  ///< what they are called without titles

  static constexpr int ANY = 1 << 30;
};

/// Values of attributes: series, each with a legend.
void drawSeries(KSTTYPE& ks, const ChartForm& form, std::span<const ChartArgument> arguments);
/// What a procedure makes of one or two variables.
void drawProcedure(KSTTYPE& ks, const ChartForm& form, std::span<const ChartArgument> arguments);
void drawGantt(KSTTYPE& ks, const ChartForm& form, std::span<const ChartArgument> arguments);
void drawStackedBars(KSTTYPE& ks, const ChartForm& form, std::span<const ChartArgument> arguments);
/// The host reads the values of the named objects itself.
void requestChart(KSTTYPE& ks, const ChartForm& form, std::span<const ChartArgument> arguments);

[[noreturn]] inline void refuseArgument() {
  throw RunEnd{RunStatus::BadChartArgument};
}

/// A chart that the host has begun. It disappears again unless it is shown.
class HostChart {
 public:
  HostChart() {
    if (host_.CHART2CREATE(handle_)) return;
    if (handle_ != 0) host_.CHART2DELETE(handle_);  // what the host had begun
    throw RunEnd{RunStatus::ChartFailed};
  }
  ~HostChart() {
    if (handle_ != 0 && !shown_) host_.CHART2DELETE(handle_);
  }
  HostChart(const HostChart&) = delete;
  HostChart& operator=(const HostChart&) = delete;

  /// chart.send(&ChartHost::CHART2TITLE, text); throws when the host refuses.
  template <class... Parameters, class... Arguments>
  void send(bool (ChartHost::*call)(int, Parameters...), const Arguments&... arguments) {
    if (!(host_.*call)(handle_, arguments...)) throw RunEnd{RunStatus::ChartFailed};
  }
  void show() {
    shown_ = true;
    host_.CHART2SHOW(handle_);
  }

 private:
  ChartHost& host_ = *chartHost();  // without one the compiler refuses the statements
  int handle_ = 0;
  bool shown_ = false;
};

constexpr std::size_t MOST_LEGEND_TEXT = 800;  ///< hosts may keep all legends in a line of this length

/// What the host draws: values, each of an object, and objects that form series.
struct ChartContents {
  std::vector<double> values;
  std::vector<int> objectOf;  ///< of each value, from 1
  int objects = 0;
  std::vector<int> seriesStart{0};  ///< objects before each series, and their number

  int series() const { return static_cast<int>(seriesStart.size()) - 1; }
  void addObject(std::span<const double> added) {
    ++objects;
    values.insert(values.end(), added.begin(), added.end());
    objectOf.insert(objectOf.end(), added.size(), objects);
  }
  void endSeries() { seriesStart.push_back(objects); }
  void send(HostChart& chart) const {
    chart.send(&ChartHost::CHART2LOADDATA, std::span(values));
    chart.send(&ChartHost::CHART2LOADOBJECTDATA, objects, objectOf.data());
    chart.send(&ChartHost::CHART2LOADGROUPDATA, std::span(seriesStart));
  }
};

/// The text of a title or legend; none when the argument is left out. The title of a chart may be NONE.
std::optional<std::string> textOf(const ChartArgument& argument,
                                  RunStatus otherwise = RunStatus::BadChartArgument);
void sendTitle(HostChart& chart, const ChartArgument& argument);

/// Names of members, each ended by NUL.
struct LabelList {
  std::string texts;
  int count = 0;

  void addMembers(KSTTYPE& ks, int set);
  void addArcEnds(KSTTYPE& ks, int set);  ///< where its arcs begin, then where they end
  void addEmpty(int number) {
    texts.append(number, '\0');
    count += number;
  }
};

/// Of an attribute's elements, in their order; NAN for one that has neither been given nor solved.
std::vector<double> drawnValues(KSTTYPE& ks, int attribute);
std::vector<int> parentsOf(KSTTYPE& ks, int set);  ///< direct ones; none of a primitive set
int setOf(KSTTYPE& ks, int attribute);

}  // namespace karst
