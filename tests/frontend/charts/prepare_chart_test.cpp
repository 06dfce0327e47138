/*
 * Checks how raw chart data become series, categories, arcs and time limits, without painting
 * anything. A test builds a ChartData, mostly through dataOf, sets labels or bounds on it and
 * looks at the Chart that prepareChart returns. Data that don't fit are reported in the chart's
 * error field, next to whatever series were finished before the fault. The last two tests leave
 * prepareChart out and call the time axis and the setters of ChartData directly.
 */
#include <gtest/gtest.h>

#include "frontend/charts/time_axis.h"
#include "tests/frontend/charts/drawn_chart.h"

// What becomes of a chart's data before it is drawn.

namespace karst::charts::test {

using List = std::vector<double>;
using Lists = std::vector<List>;

/// Of what a statement has to know: the type comes first.
template <class... Rest>
constexpr const char* typeOf(const char* type, Rest...) {
  return type;
}
enum { ANY, Categories, NoLabels, XAndY, ArcEnds, Nodes };  // words of the table that don't matter here

TEST(PrepareChart, WhatTheEngineDrawsHasAType) {
  // Each statement in the included table becomes a row here, so a new one is tested without a
  // change to this file. An entry with no further words gets neither comma nor typeOf, and its
  // type stays "Line".
  const struct {
    const char *statement, *type = "Line";
  } statements[] = {
#define CHART_STATEMENT(name, token, operation, listed, drawnBy, ...) \
  {#name __VA_OPT__(, typeOf(__VA_ARGS__))},
#include "engine/charts/charts.def"
#undef CHART_STATEMENT
  };
  for (const auto& [statement, type] : statements) EXPECT_TRUE(chartTypeOf(QString(type))) << statement;
}

TEST(PrepareChart, ValuesAreGroupedByTheirObjectsWithTheirLabels) {
  ChartData data;
  data.type = ChartType::Bar;
  data.load({1, 2, 3, 4});
  // The objects alternate, so object 1 gets the second and fourth values and object 2 the others.
  // Series follow the object numbers, not the order of arrival, and each label moves with its
  // value.
  data.setObjects(2, {2, 1, 2, 1});
  data.seriesStart = {0, 1, 2};
  data.labels = {"X(A)", "Y(A)", "X(B)", "Y(B)"};
  const Chart chart = prepareChart(data);
  EXPECT_EQ(chart.series[0].y, (List{2, 4}));
  EXPECT_EQ(chart.series[1].y, (List{1, 3}));
  EXPECT_EQ(chart.series[0].labels, (QStringList{"Y(A)", "Y(B)"}));
  EXPECT_EQ(chart.categories, (QStringList{"A", "B"}));
}

TEST(PrepareChart, SeriesShareTheLabelsOfTheirCategories) {
  const struct {
    QStringList labels, categories;
  } cases[] = {{{"X(A)", "X(B)", "Y(A)", "Y(B)"}, {"A", "B"}},
               {{"A", "B"}, {"A", "B"}},
               {{"Z(A,1)", "Z(A,2)", "W(A,1)", "W(A,2)"}, {"(A,1)", "(A,2)"}},
               {{"X(A)", "X(B)", "Y(A)", "Y(C)"}, {}},
               {{}, {}},
               {{"", "", "", ""}, {}}};
  for (const auto& [labels, categories] : cases) {
    ChartData data = dataOf(ChartType::Line, {{1, 2}, {3, 4}});
    data.labels = labels;
    EXPECT_EQ(prepareChart(data).categories, categories) << labels.join(' ').toStdString();
  }
}

TEST(PrepareChart, BoundsAndZerosRemoveAValueWithItsLabel) {
  ChartData bars = dataOf(ChartType::Bar, {{5, -1, 7}, {1, 2, 3}});
  bars.labels = {"A", "B", "C"};
  bars.lower = 0;
  const Chart filtered = prepareChart(bars);
  // The -1 in the first series takes the whole second position with it, although the 2 there is
  // within bounds; otherwise the bars would no longer match their categories.
  EXPECT_EQ(filtered.series[1].y, (List{1, 3}));
  EXPECT_EQ(filtered.categories, (QStringList{"A", "C"}));

  ChartData pie = dataOf(ChartType::Pie, {{0, 4, 0, 6}});
  pie.labels = {"A", "B", "C", "D"};
  // Pies drop zeros even without bounds.
  EXPECT_EQ(prepareChart(pie).series[0].y, (List{4, 6}));
  EXPECT_EQ(prepareChart(pie).categories, (QStringList{"B", "D"}));

  ChartData points = dataOf(ChartType::Scatter, {{1, 5, 9}, {2, 0, 3}}, 2);
  points.upper = 6;
  // The point (9, 3) goes because of its x alone. The zero in (5, 0) stays, unlike in a pie.
  EXPECT_EQ(prepareChart(points).series[0].y, (List{2, 0}));
}

TEST(PrepareChart, RefusesDataThatDontFitTheType) {
  using enum ChartError;
  const struct {
    ChartType type;
    Lists objects;
    int inSeries;
    bool bounded;
    // Bars of unequal length are refused here under a bound, which removes positions across all
    // series. The last three rows name nodes that don't exist, 0 and 3 of two, or no whole number.
    ChartError error;
  } cases[] = {{ChartType::Bar, {{1, 2, 3}, {1, 2, 3, 4}}, 1, true, DifferentLengths},
               {ChartType::Curve, {{1, 2}, {3, 4}}, 2, true, NoBounds},
               {ChartType::NetworkArcs, {{1}, {1}, {1}, {1}, {1}}, 5, true, NoBounds},
               {ChartType::Scatter, {{1, 2, 3}}, 1, false, Inconsistent},
               {ChartType::Scatter, {{1, 2}, {3}}, 2, false, Inconsistent},
               {ChartType::Curve, {{1}, {2, 2}, {3}}, 3, false, Inconsistent},
               {ChartType::Surface, {{1, 2, 3}, {1, 2, 3}}, 1, false, Inconsistent},
               {ChartType::Contour, {{1, 2, 3}, {1, 2, 3}, {1, 2}}, 3, false, Inconsistent},
               {ChartType::Histogram, {{1, 2}, {3}}, 1, false, Inconsistent},
               {ChartType::Pie, {{1, 2}, {3}}, 1, false, Inconsistent},
               {ChartType::Radar, {{1, 2}, {3}}, 1, false, Inconsistent},
               {ChartType::Tornado, {{1, 2, 3}}, 1, false, Inconsistent},
               {ChartType::SpaceTime, {{1}, {1}, {1}}, 3, false, Inconsistent},
               {ChartType::NetworkNodes, {{1, 2}, {1, 2}, {1}, {0}, {1}}, 5, false, BadValue},
               {ChartType::NetworkNodes, {{1, 2}, {1, 2}, {1}, {3}, {1}}, 5, false, BadValue},
               {ChartType::NetworkNodes, {{1, 2}, {1, 2}, {2.5}, {1}, {1}}, 5, false, BadValue}};
  for (const auto& c : cases) {
    ChartData data = dataOf(c.type, c.objects, c.inSeries);
    if (c.bounded) data.lower = 0;
    const Chart chart = prepareChart(data);
    EXPECT_EQ(chart.error, c.error) << static_cast<int>(c.type) << " of " << c.objects.size();
    EXPECT_TRUE(chart.series.empty());
  }
  ChartData foreign = dataOf(ChartType::Bar, {{1, 2}});
  // The series would end at object 7, but there is only one object.
  foreign.seriesStart = {0, 7};
  EXPECT_EQ(prepareChart(foreign).error, Inconsistent);
  ChartData endless = dataOf(ChartType::Histogram, {{1, 2}});
  // Close to the largest int; the failure has to come back as an error and not as an exception.
  endless.bins = 2147483640;
  EXPECT_EQ(prepareChart(endless).error, OutOfMemory);
}

TEST(PrepareChart, KeepsTheSeriesBeforeAFaultyOne) {
  // One object for each series holds x and y in turn: 1, 5, 2, 6 are the points (1, 5) and (2, 6).
  // The second object has three values, so its last x has no y.
  ChartData data = dataOf(ChartType::Scatter, {{1, 5, 2, 6}, {1, 2, 3}});
  const Chart chart = prepareChart(data);
  EXPECT_EQ(chart.error, ChartError::Inconsistent);
  ASSERT_EQ(chart.series.size(), 1U);
  EXPECT_EQ(chart.series[0].x, (List{1, 2}));
  EXPECT_EQ(chart.series[0].y, (List{5, 6}));
}

TEST(PrepareChart, ArcsPointWhereTheirCodesSay) {
  const List codes{0, 0.9, -0.5, 1, 2.7, 3, 7, 150, -150};
  const List zeros(codes.size(), 0), ones(codes.size(), 1);
  // All arcs run from (0, 0) to (1, 1). A backward arrow is stored as an arc with its ends
  // exchanged, so toX tells the direction.
  const Chart chart = prepareChart(dataOf(ChartType::NetworkArcs, {zeros, zeros, ones, ones, codes}, 5));
  std::string found;
  for (const Arc& arc : chart.series[0].arcs)
    found += arc.heads == ArrowHeads::None     ? '-'
             : arc.heads == ArrowHeads::AtBoth ? 'x'
             : arc.toX == 1                    ? '>'
                                               : '<';
  // Codes are cut towards zero, so 0.9 and -0.5 count as 0 and 2.7 as 2. Codes other than 0 to 3
  // point forwards, like 1.
  EXPECT_EQ(found, "---><x>>>");
}

/// Nodes and arcs come as two lists, four or five; without codes all arcs point forwards.
TEST(PrepareChart, NetworksHaveSeveralForms) {
  // All three describe one arc from node 1 at (0, 0) to node 2 at (4, 3). With two lists the
  // coordinates and the arc's ends come in pairs; with more, each has a list of its own.
  const Lists forms[] = {{{0, 0, 4, 3}, {1, 2}}, {{0, 4}, {0, 3}, {1}, {2}}, {{0, 4}, {0, 3}, {1}, {2}, {1}}};
  for (const Lists& form : forms) {
    const Chart chart = prepareChart(dataOf(ChartType::NetworkNodes, form, static_cast<int>(form.size())));
    ASSERT_EQ(chart.series.size(), 1U) << form.size();
    ASSERT_EQ(chart.series[0].arcs.size(), 1U);
    EXPECT_EQ(chart.series[0].arcs[0].toX, 4);
    EXPECT_EQ(chart.series[0].arcs[0].heads, ArrowHeads::AtEnd);
    EXPECT_EQ(chart.xTitle, "X");
  }
}

TEST(PrepareChart, GanttTimesEndAtWholeUnits) {
  constexpr double minute = 60, hour = 3600, day = 24 * hour;
  const struct {
    // The unit grows with the span: seconds, hours, days, months. An end that is already whole
    // moves on by one, as 20 days to 21. In the last row day 40 is in February, which begins at
    // 31, and day 500 is in May of the second year, so the chart ends with that month.
    double start, end, from, to;
  } cases[] = {{10 * minute, 10 * minute + 30, 10 * minute, 10 * minute + 31},
               {hour / 2, 2.6 * hour, 0, 3 * hour},
               {1.5 * day, 20 * day, day, 21 * day},
               {40 * day, 500 * day, 31 * day, (365 + 31 + 28 + 31 + 30 + 31) * day}};
  for (const auto& [start, end, from, to] : cases) {
    ChartData data = dataOf(ChartType::Gantt, {{1, 1, start, end}});
    data.tasks = 1;
    const Chart chart = prepareChart(data);
    EXPECT_EQ(chart.startTime, from);
    EXPECT_EQ(chart.endTime, to);
  }
}

TEST(TimeAxis, NoDateIsWrittenTwiceHoweverMuchRoomThereIs) {
  constexpr double day = 24 * 3600, start = 64 * day, pixels = 1920;
  // From about a minute and a half to eight years, so that each step between ticks and its form of
  // label gets a turn.
  for (const double days : {0.001, 0.02, 0.6, 3., 8., 16., 23., 60., 396., 3000.}) {
    const std::vector<Tick> ticks = timeTicks(2027, start, start + days * day, pixels);
    ASSERT_GT(ticks.size(), 4U) << days;
    for (std::size_t i = 1; i < ticks.size(); ++i)
      EXPECT_NE(ticks[i].label, ticks[i - 1].label) << days << " days";
  }
}

TEST(ChartData, TakesOnlyWhatItKnows) {
  EXPECT_EQ(chartTypeOf(u"scatter"), ChartType::Scatter);
  EXPECT_EQ(chartTypeOf(u" SCATTER"), std::nullopt);
  ChartData data;
  // The order matters: 17 is accepted first, and then 0 and 18 must leave it as it is.
  for (const int digits : {17, 0, 18}) data.setPrecision(digits);
  EXPECT_EQ(data.precision, 17);
  data.type = ChartType::Surface;
  // A surface takes the three labels as titles of its axes, so none is left as a label of a value.
  data.setDialogLabels({"A", "B", "C"});
  EXPECT_EQ(data.zTitle, "C");
  EXPECT_TRUE(data.labels.isEmpty());
}

}  // namespace karst::charts::test
