/*
 * Draws two charts whose layout follows from the parent sets of an attribute's set. Each begins a
 * HostChart, sends type and titles, checks the sets, and rearranges the attribute values into
 * parallel lists of values and object numbers. Data go to the host before labels and legends, and
 * show() comes last. A check that throws on the way leaves the chart unshown, so the destructor of
 * HostChart deletes it.
 */
#include <array>

#include "engine/charts/host_chart.h"
#include "engine/compiler/instruction_list.h"
#include "engine/kernel/kernel.h"

// Charts of attributes over a derived set, whose parents give tasks and resources, or bars and their parts.

namespace karst {

namespace {

/// Three titles may stand before so many attributes, which are returned.
std::span<const ChartArgument> readTitles(HostChart& chart, std::span<const ChartArgument> arguments,
                                          std::size_t attributes) {
  // The titles come together or not at all: before two attributes there are 5 arguments or 2, and
  // another number is refused.
  constexpr std::size_t titles = 3;
  if (arguments.size() == titles + attributes) {
    sendTitle(chart, arguments[0]);
    // A missing axis title becomes an empty text. One that is no text ends with ChartFailed,
    // whereas sendTitle ends with BadChartArgument.
    const auto axisTitle = [&](int k) { return textOf(arguments[k], RunStatus::ChartFailed).value_or(""); };
    chart.send(&ChartHost::CHART2XAXISTITLE, axisTitle(1));
    chart.send(&ChartHost::CHART2YAXISTITLE, axisTitle(2));
    arguments = arguments.subspan(titles);
  }
  if (arguments.size() != attributes) refuseArgument();
  for (const ChartArgument& argument : arguments)
    if (argument.kind != ChartArgument::Attribute) refuseArgument();
  return arguments;
}

}  // namespace

/// Start and end over a set of resources and tasks, which another index may precede.
void drawGantt(KSTTYPE& ks, const ChartForm& form, std::span<const ChartArgument> arguments) {
  HostChart chart;
  chart.send(&ChartHost::CHART2TYPE, form.type);
  const std::span<const ChartArgument> attributes = readTitles(chart, arguments, 2);
  const int set = setOf(ks, attributes[0].reference);
  const std::vector<int> parents = parentsOf(ks, set);
  // Starts and ends are paired by member number, so both attributes must have the same set. At
  // least two parents also keep the subtraction for resource from wrapping below zero.
  if (setOf(ks, attributes[1].reference) != set || parents.size() < 2 || parents.size() > 3) refuseArgument();
  for (const int parent : parents)
    if (!isPrimitive(ks, parent)) refuseArgument();
  // The last two indexes count: of two parents, 0 is the resource and 1 the task; of three, 1 and
  // 2.
  const std::size_t task = parents.size() - 1, resource = task - 1;
  chart.send(&ChartHost::CHART2GANTTTASKS, memberCount(ks, parents[task]));

  const std::vector<double> starts = drawnValues(ks, attributes[0].reference);
  const std::vector<double> ends = drawnValues(ks, attributes[1].reference);
  std::vector<double> values;
  std::vector<int> resourceOf;
  std::array<int, MAX_DIMENSION> tuple;
  for (int member = 1; member <= memberCount(ks, set); ++member) {
    tupleOfMember(ks, set, member, tuple);
    // With three parents, members that share the first index share this number; with two, each
    // member has its own.
    const int number = parents.size() == 3 ? tuple[0] : member;
    values.insert(values.end(), {double(number), double(tuple[task]), starts[member - 1], ends[member - 1]});
    // One entry for each of the four values just added, so both lists stay equally long: 3 members
    // give 12 and 12.
    resourceOf.insert(resourceOf.end(), 4, tuple[resource]);
  }
  LabelList tasks, resources;
  tasks.addMembers(ks, parents[task]);
  resources.addMembers(ks, parents[resource]);
  chart.send(&ChartHost::CHART2LOADDATA, std::span<const double>(values));
  chart.send(&ChartHost::CHART2LOADOBJECTDATA, resources.count, resourceOf.data());
  chart.send(&ChartHost::CHART2LABELS, tasks.count, tasks.texts);
  chart.send(&ChartHost::CHART2LEGENDS, resources.count, resources.texts);
  chart.show();
}

/// A bar for each member of the second parent set, made of a part for each of the first. A set with one index
/// is one bar.
void drawStackedBars(KSTTYPE& ks, const ChartForm& form, std::span<const ChartArgument> arguments) {
  HostChart chart;
  chart.send(&ChartHost::CHART2TYPE, form.type);
  const std::span<const ChartArgument> attributes = readTitles(chart, arguments, 1);
  chart.send(&ChartHost::CHART2STACKEDBARDIR, form.op == Op::CHARTSHBAR ? 1 : 0);
  const int set = setOf(ks, attributes[0].reference);
  const std::vector<int> parents = parentsOf(ks, set);
  // A primitive set has no parents here and passes; like a set with one parent it makes a single
  // bar.
  if (parents.size() > 2) refuseArgument();
  const bool isMatrix = parents.size() == 2;
  const int barSet = isMatrix ? parents[1] : set, partSet = isMatrix ? parents[0] : set;
  const int parts = memberCount(ks, partSet), bars = isMatrix ? memberCount(ks, barSet) : 1;
  const std::vector<double> matrix = drawnValues(ks, attributes[0].reference);
  // A set that lacks some pairs has too few values for the index computed below. The product is
  // formed in a wider type than int, so that large sets do not overflow it.
  if (std::ssize(matrix) != static_cast<std::ptrdiff_t>(parts) * bars) refuseArgument();

  std::vector<double> values;
  std::vector<int> partOf, seriesStart{0};
  for (int bar = 0; bar < bars; ++bar)
    for (int part = 0; part < parts; ++part) {
      // The matrix holds the parts as rows, the host gets it bar by bar: 2 parts and 3 bars are
      // read at 0, 3, 1, 4, 2, 5.
      values.push_back(matrix[static_cast<std::size_t>(part) * bars + bar]);
      partOf.push_back(part + 1);
    }
  // Each part is a series of one object, so 3 parts give 0, 1, 2, 3.
  for (int part = 1; part <= parts; ++part) seriesStart.push_back(part);
  LabelList barNames, partNames;
  barNames.addMembers(ks, barSet);
  partNames.addMembers(ks, partSet);
  if (partNames.texts.size() > MOST_LEGEND_TEXT) throw RunEnd{RunStatus::ChartFailed};
  chart.send(&ChartHost::CHART2LOADDATA, std::span<const double>(values));
  chart.send(&ChartHost::CHART2LOADOBJECTDATA, parts, partOf.data());
  chart.send(&ChartHost::CHART2LOADGROUPDATA, std::span<const int>(seriesStart));
  chart.send(&ChartHost::CHART2LEGENDS, partNames.count, partNames.texts);
  chart.send(&ChartHost::CHART2LABELS, barNames.count, barNames.texts);
  chart.show();
}

}  // namespace karst
