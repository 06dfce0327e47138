/*
 * Reads each series of a network or space-time chart as five columns, the last holding arc codes,
 * and turns them into points joined by arcs. The columns give either nodes with numbered arcs
 * between them or the coordinates of both ends of every arc. Labels are dealt out in the order of
 * the points, running on from one series to the next. The chart's series are replaced after the
 * loop, so a Refused thrown while reading leaves the old ones in place.
 */
#include <algorithm>
#include <cmath>

#include "frontend/charts/prepare.h"

// Networks, whose arcs run between points or numbered nodes, and movements between places over time.

namespace karst::charts {

namespace {

constexpr double FORWARDS = 1;

/// The code of an arc that tells where it has arrow heads; one that points backwards is turned.
Arc arcOf(double fromX, double fromY, double toX, double toY, double code) {
  // Sizes from 100 up, and NaN, count as forwards, which also keeps the cast within an int.
  // Fractions are cut, so 2.7 is read as 2.
  const int direction = std::abs(code) < 100 ? static_cast<int>(code) : 1;
  switch (direction) {
    case 0:
      return {fromX, fromY, toX, toY, ArrowHeads::None};
    case 2:
      return {toX, toY, fromX, fromY, ArrowHeads::AtEnd};
    case 3:
      return {fromX, fromY, toX, toY, ArrowHeads::AtBoth};
    default:
      return {fromX, fromY, toX, toY, ArrowHeads::AtEnd};
  }
}

/// Five columns; when the codes are missing, all arcs point forwards.
Columns arcColumns(const SeriesColumns& columns, int series) {
  // Four objects mean that the codes are missing. One flat list must hold five numbers for every
  // arc, or points() refuses it.
  if (columns.objectsIn(series) != 4) return columns.points(series, 5);
  Columns result = columns.points(series, 4);
  result.emplace_back(result[0].size(), FORWARDS);
  return result;
}

/// Nodes and arcs in two lists, or each of their columns as an object.
Columns nodeColumns(const ChartData& data, const SeriesColumns& columns, int series) {
  const int first = data.seriesStart[series];
  Columns result;
  if (columns.objectsIn(series) == 2) {
    result.resize(4);
    for (const int part : {0, 1}) {
      // The first list fills columns 0 and 1 with nodes, the second columns 2 and 3 with arcs, in
      // turns.
      const std::vector<double> pairs = columns.object(first + part);
      if (pairs.size() % 2 != 0) throw Refused{ChartError::Inconsistent};
      for (std::size_t i = 0; i < pairs.size(); ++i) result[2 * part + i % 2].push_back(pairs[i]);
    }
  } else {
    if (columns.objectsIn(series) != 4 && columns.objectsIn(series) != 5)
      throw Refused{ChartError::Inconsistent};
    for (int k = 0; k < columns.objectsIn(series); ++k) result.push_back(columns.object(first + k));
  }
  if (result.size() == 4) result.emplace_back(result[2].size(), FORWARDS);
  // Nodes and arcs may differ in number, but columns of the same kind may not: networkOfNodes
  // indexes them together without further checks.
  if (result[0].size() != result[1].size() || result[2].size() != result[3].size() ||
      result[2].size() != result[4].size())
    throw Refused{ChartError::Inconsistent};
  return result;
}

// Turns a node number counted from 1 into an index from 0. The negated comparison refuses NaN too,
// and with no nodes every number is refused.
std::size_t nodeOf(double number, std::size_t nodes, double tolerance) {
  const double whole = std::round(number);
  if (!(std::abs(number - whole) <= tolerance) || whole < 1 || whole > static_cast<double>(nodes))
    throw Refused{ChartError::BadValue};
  return static_cast<std::size_t>(whole) - 1;
}

Series networkOfNodes(const Columns& columns) {
  Series series{{}, columns[0], columns[1]};
  for (std::size_t i = 0; i < columns[2].size(); ++i) {
    const std::size_t from = nodeOf(columns[2][i], series.x.size(), 1e-5);
    const std::size_t to = nodeOf(columns[3][i], series.x.size(), 0);
    series.arcs.push_back(arcOf(series.x[from], series.y[from], series.x[to], series.y[to], columns[4][i]));
  }
  return series;
}

/// The points are the starts of all arcs, then their ends.
Series networkOfArcs(const Columns& columns) {
  // With three arcs, points 0 to 2 are starts and 3 to 5 ends, so arc i ends at point 3 + i. A
  // place shared by two arcs is listed twice, and labels must follow this order.
  Series series{{}, columns[0], columns[1]};
  series.x.insert(series.x.end(), columns[2].begin(), columns[2].end());
  series.y.insert(series.y.end(), columns[3].begin(), columns[3].end());
  for (std::size_t i = 0; i < columns[0].size(); ++i)
    series.arcs.push_back(arcOf(columns[0][i], columns[1][i], columns[2][i], columns[3][i], columns[4][i]));
  return series;
}

}  // namespace

void prepareNetworks(Chart& chart, const ChartData& data, const SeriesColumns& columns) {
  const bool spaceTime = chart.type == ChartType::SpaceTime;
  if (!spaceTime) {
    if (hasBounds(data)) throw Refused{ChartError::NoBounds};
    if (chart.xTitle.isEmpty()) chart.xTitle = "X";
    if (chart.yTitle.isEmpty()) chart.yTitle = "Y";
  }
  std::vector<Series> found;
  qsizetype labelsUsed = 0;
  for (int s = 0; s < columns.seriesCount(); ++s) {
    Series series = chart.type == ChartType::NetworkNodes ? networkOfNodes(nodeColumns(data, columns, s))
                                                          : networkOfArcs(arcColumns(columns, s));
    series.name = legendOf(data, s);
    // If the first series has four points, the second starts at label 4. mid() clips, so a list
    // that is too short leaves later points without labels.
    if (!spaceTime) series.labels = data.labels.mid(labelsUsed, std::ssize(series.x));
    labelsUsed += std::ssize(series.x);
    found.push_back(std::move(series));
  }
  chart.series = std::move(found);
  if (spaceTime) chart.yLabels = data.yLabels;
}

}  // namespace karst::charts
