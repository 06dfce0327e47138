/*
 * Draws small charts into images and checks where their marks and texts stand and what the
 * tooltips say. A test fills a ChartData and hands it to DrawnChart, whose constructor prepares
 * and draws at once, so labels, legends and bounds must be set before. Expected places come mostly
 * from the axes of the finished picture, which turn a value into a pixel; pies and radars are
 * measured from a fixed centre and radius instead. Two further tests check the colours of lines
 * and the heights between given points without drawing anything.
 */
#include <gtest/gtest.h>

#include <QLineF>
#include <algorithm>
#include <array>
#include <cmath>

#include "frontend/charts/height_field.h"
#include "frontend/charts/palette.h"
#include "tests/frontend/charts/drawn_chart.h"

// Where the charts draw their values, and what they say about them.

namespace karst::charts::test {

using List = std::vector<double>;

namespace {

// The tolerance is in pixels and holds for each direction by itself, not for the distance.
void expectAt(QPointF found, QPointF wanted, double tolerance = 1) {
  EXPECT_NEAR(found.x(), wanted.x(), tolerance);
  EXPECT_NEAR(found.y(), wanted.y(), tolerance);
}

QPointF placeOf(const ChartPicture& picture, double x, double y) {
  return {picture.x.at(x), picture.y.at(y)};
}

}  // namespace

TEST(ChartPicture, BarsStandSideBySideOnZero) {
  ChartData data = dataOf(ChartType::Bar, {{1, -2}, {3, 4}});
  data.legends = {"Old", "New"};
  data.labels = {"A", "B"};
  const DrawnChart drawn(data);
  // Marks are found by series and point: beside is the second series at A, below is the first
  // series at B, whose -2 hangs down from zero.
  const QRectF first = drawn.mark(0, 0).box, beside = drawn.mark(1, 0).box, below = drawn.mark(0, 1).box;
  const double zero = drawn.picture.y.at(0);
  EXPECT_NEAR(first.bottom(), zero, 1);
  EXPECT_NEAR(first.top(), drawn.picture.y.at(1), 1);
  EXPECT_NEAR(below.top(), zero, 1);
  EXPECT_NEAR(first.right(), beside.left(), 1);
  // The name belongs to the group, so it stands near the edge where the two bars meet, not under
  // the middle of one bar.
  EXPECT_NEAR(drawn.text("A").x(), first.right(), 20);
  EXPECT_EQ(tooltipOf(drawn.chart, drawn.mark(1, 1)), "New B = 4");
}

// Where room is short, names may be dropped only at a constant step, such as every second one. The
// widths go up in small steps to catch sizes at which the choice would become uneven.
TEST(ChartPicture, NamesUnderBarsAreLeftOutByAPattern) {
  ChartData data = dataOf(ChartType::Bar, {List(30, 1.0)});
  for (int i = 0; i < 30; ++i) data.labels.push_back(QString("P%1").arg(i + 10));
  for (int width = 600; width <= 1300; width += 10) {
    const DrawnChart drawn(data, {width, 600});
    std::vector<int> shown;
    // A name that was left out has no placed text, for which text() returns a null point.
    for (int i = 0; i < 30; ++i)
      if (!drawn.text(data.labels[i]).isNull()) shown.push_back(i);
    // Stops the test before shown[1] is read from a list that may be too short.
    ASSERT_GE(shown.size(), 10U) << width;
    for (std::size_t i = 2; i < shown.size(); ++i)
      EXPECT_EQ(shown[i] - shown[i - 1], shown[1] - shown[0]) << "at a width of " << width;
  }
}

TEST(ChartPicture, StackedBarsLieOnEachOther) {
  ChartData data = dataOf(ChartType::StackedBar, {{1, 2}, {3, 4}});
  const DrawnChart upright(data);
  EXPECT_NEAR(upright.mark(1, 0).box.bottom(), upright.mark(0, 0).box.top(), 1);
  // The values at the first position are 1 and 3, so the second bar reaches from 1 to their sum,
  // 4.
  EXPECT_NEAR(upright.mark(1, 0).box.top(), upright.picture.y.at(4), 1);
  data.lyingBars = true;
  const DrawnChart lying(data);
  EXPECT_NEAR(lying.mark(1, 0).box.left(), lying.mark(0, 0).box.right(), 1);
  EXPECT_NEAR(lying.mark(1, 0).box.right(), lying.picture.x.at(4), 1);
  data.labels = {"A long name at the bottom", "B"};
  const DrawnChart named(data);
  // The lookup needs the exact text, so a shortened name would give a null point and fail here.
  EXPECT_NEAR(named.text("A long name at the bottom").y(), named.mark(0, 0).box.center().y(), 2) << "whole";
}

/// What people see who lack the cones for green, as Machado and others (2009) compute it.
double difference(const QColor& one, const QColor& other) {
  // The power of 2.2 turns stored colour shares into approximate amounts of light, on which the
  // weights work. Each row of weights adds up to 1, so greys stay as they are. Only the red and
  // green results are compared.
  const auto seen = [](const QColor& colour) {
    const auto linear = [](double share) { return std::pow(share, 2.2); };
    const double red = linear(colour.redF()), green = linear(colour.greenF()), blue = linear(colour.blueF());
    return std::array{0.367 * red + 0.861 * green - 0.228 * blue, 0.280 * red + 0.673 * green + 0.047 * blue};
  };
  const auto a = seen(one), b = seen(other);
  return std::abs(a[0] - b[0]) + std::abs(a[1] - b[1]);
}

TEST(ChartPicture, TheFirstTwoLinesAreToldApartByAllPeople) {
  // On this scale black and white are 2 apart.
  EXPECT_GT(difference(lineColour(0), lineColour(1)), 0.3);
}

TEST(ChartPicture, LinesHaveAPointForEachValueThatIsKnown) {
  // The unknown value gets no mark but keeps its position: 7 is still point 2 and stands at x = 2.
  const DrawnChart drawn(dataOf(ChartType::Line, {{5, NAN, 7}}));
  EXPECT_EQ(drawn.picture.marks.size(), 2U);
  expectAt(drawn.mark(0, 2).box.center(), placeOf(drawn.picture, 2, 7));
}

TEST(ChartPicture, HistogramsCountAndSumUp) {
  List values;
  values.insert(values.end(), 10, 0.5);
  values.insert(values.end(), 30, 1.5);
  values.insert(values.end(), 60, 3);
  // Stretches the values to 0 to 3, so that three bins are each 1 wide and begin at whole numbers.
  // The 3s lie on the upper end and must count in the last bin.
  values[0] = 0;
  ChartData data = dataOf(ChartType::Histogram, {values});
  data.bins = 3;
  data.legends = {"Values"};
  const DrawnChart drawn(data);
  EXPECT_EQ(drawn.chart.series[0].y, (List{10, 30, 60}));
  // The second series holds running percentages. With 100 values in all they equal the running
  // counts: 10, 10 + 30, 10 + 30 + 60.
  EXPECT_EQ(drawn.chart.series[1].y, (List{10, 40, 100}));
  // 72 is 1.2 times the tallest bin, 60. The percentages go up to 100 and so can't be read on this
  // axis.
  EXPECT_DOUBLE_EQ(drawn.picture.y.range.high, 72);
  EXPECT_EQ(drawn.chart.categories[0], "[0, 1)");
  EXPECT_FALSE(drawn.text("Cumulative Percent").isNull());
  EXPECT_FALSE(drawn.text("Bin Ranges").isNull());
  EXPECT_NEAR(drawn.text("40%").y(), drawn.mark(1, 1).box.center().y(), 2);
}

TEST(ChartPicture, GanttTasksKeepTheirNamesWhateverTheOrderOfResources) {
  constexpr double day = 86400;
  ChartData data;
  data.type = ChartType::Gantt;
  // Four numbers describe a bar: resource, task, start and end in seconds. The objects are given
  // in reverse, so the first bar, Dig, lands in series 1 and Build in series 0.
  data.load({1, 1, 0, day, 2, 2, day, 3 * day});
  data.setObjects(2, {2, 2, 2, 2, 1, 1, 1, 1});
  data.tasks = 2;
  data.labels = {"Dig", "Build"};
  data.legends = {"Ann", "Bob"};
  const DrawnChart drawn(data);
  const QRectF dig = drawn.mark(1, 0).box, build = drawn.mark(0, 0).box;
  EXPECT_NEAR(drawn.text("Dig").y(), dig.center().y(), 2);
  // Rows follow the task numbers, not the series: Dig is task 1 and stays above Build although its
  // series comes second.
  EXPECT_LT(dig.bottom(), build.top());
  EXPECT_NEAR(build.left(), drawn.picture.x.at(day), 1);
  EXPECT_NEAR(build.right(), drawn.picture.x.at(3 * day), 1);
  // Time 0 is the start of 1900 when the data give no year, so one day later is January 2.
  EXPECT_EQ(tooltipOf(drawn.chart, drawn.mark(1, 0)), "Dig: Jan 01 00:00:00, 1900 to Jan 02 00:00:00, 1900");
}

TEST(ChartPicture, LegendsNameEverySeries) {
  ChartData data;
  data.type = ChartType::Gantt;
  std::vector<double> values;
  std::vector<int> objectOf;
  for (int i = 1; i <= 40; ++i) {
    values.insert(values.end(), {1.0 * i, 1, 86400.0 * i, 86400.0 * (i + 1)});
    objectOf.insert(objectOf.end(), 4, i);
    data.legends.append(QString::number(i) + " is a resource");
  }
  // The legends are put back after loading, so the test doesn't rest on what load leaves of them.
  const QStringList legends = data.legends;
  data.load(values);
  data.setObjects(40, objectOf);
  data.tasks = 1;
  data.legends = legends;
  const DrawnChart drawn(data, {600, 420});
  for (int i = 1; i <= 40; ++i) {
    // The blank keeps 1 from matching "10 is a resource", and comparing only the start allows a
    // name to be shortened for lack of room.
    const auto names = [&](const PlacedText& text) { return text.text.startsWith(QString::number(i) + ' '); };
    EXPECT_TRUE(std::ranges::any_of(drawn.picture.texts, names)) << i;
  }
}

TEST(ChartPicture, TornadosPartAtTheBaseWithTheWidestBarOnTop) {
  ChartData data = dataOf(ChartType::Tornado, {{7, 4, 10}, {9, 10, 4}});
  data.labels = {"narrow", "up", "down"};
  data.tornadoBase = 6;
  // Item 0 has 7 and 9, both above the base of 6. Items 1 and 2 have 4 and 10 on opposite sides of
  // it and in opposite series.
  const DrawnChart drawn(data);
  EXPECT_EQ(drawn.chart.categories, (QStringList{"narrow", "up", "down"}));
  const auto expectBar = [&](int series, int item, double from, double to) {
    EXPECT_NEAR(drawn.mark(series, item).box.left(), drawn.picture.x.at(from), 1) << item;
    EXPECT_NEAR(drawn.mark(series, item).box.right(), drawn.picture.x.at(to), 1) << item;
  };
  // With both values on one side of the base, one bar from 7 to 9 is enough. It belongs to series
  // 1, and series 0 has no mark for this item, which makes mark() throw.
  EXPECT_THROW(drawn.mark(0, 0), std::out_of_range);
  expectBar(1, 0, 7, 9);
  expectBar(0, 1, 4, 6);
  expectBar(1, 1, 6, 10);
  expectBar(0, 2, 6, 10);
  // Item 2 spans 6 units and item 0 only 2, so item 2 is drawn higher up. The marks and categories
  // keep the numbers of the input all the same.
  EXPECT_LT(drawn.mark(0, 2).box.bottom(), drawn.mark(1, 0).box.top());
  EXPECT_EQ(tooltipOf(drawn.chart, drawn.mark(0, 1)), "up = 4, 6");
  EXPECT_EQ(tooltipOf(drawn.chart, drawn.mark(1, 1)), "up = 10, 6");
}

TEST(ChartPicture, ScatterAndCurvePointsLieAtTheirNumbers) {
  for (const ChartType type : {ChartType::Scatter, ChartType::Curve}) {
    // Two lists make one series: the first holds the x values and the second the y values, so
    // point 2 is (2, 3.5).
    ChartData data = dataOf(type, {{3, 1, 2}, {1, 2, 3.5}}, 2);
    data.legends = {"Plant A"};
    const DrawnChart drawn(data);
    expectAt(drawn.mark(0, 0).box.center(), placeOf(drawn.picture, 3, 1));
    expectAt(drawn.mark(0, 2).box.center(), placeOf(drawn.picture, 2, 3.5));
    EXPECT_EQ(tooltipOf(drawn.chart, drawn.mark(0, 2)), "Plant A = (2,3.5)");
  }
}

TEST(ChartPicture, TheLargestBubbleHasItsShareOfThePicture) {
  const DrawnChart drawn(dataOf(ChartType::Bubble, {{1, 2}, {1, 2}, {4, 0.1234567891}}, 3));
  // The third list gives the sizes. Widths, not areas, grow with them: 123.6 pixels for 4 is 30.9
  // for each unit, and 0.123 gets about 3.8.
  EXPECT_NEAR(drawn.mark(0, 0).box.width(), 123.6, 0.1);
  EXPECT_NEAR(drawn.mark(0, 1).box.width(), 30.9 * 0.1234567891, 0.3);
  EXPECT_TRUE(drawn.picture.plot.contains(drawn.mark(0, 0).box));
  // The tooltip rounds to eight significant digits.
  EXPECT_EQ(tooltipOf(drawn.chart, drawn.mark(0, 1)), "(2,2,0.12345679)");
}

TEST(ChartPicture, NetworksHaveRoomAroundTheirNodes) {
  ChartData data = dataOf(ChartType::NetworkArcs, {{0}, {0}, {10}, {20}, {1}}, 5);
  data.labels = {"Start", "End"};
  const DrawnChart drawn(data);
  // The nodes take up nine tenths of each axis: 10 / 0.9 = 11.1111 leaves 0.5556 on either side,
  // and 20 / 0.9 = 22.2222 leaves 1.1111.
  EXPECT_NEAR(drawn.picture.x.range.low, -0.5556, 1e-4);
  EXPECT_NEAR(drawn.picture.x.range.high, 10.5556, 1e-4);
  EXPECT_NEAR(drawn.picture.y.range.low, -1.1111, 1e-4);
  EXPECT_NEAR(drawn.picture.y.range.high, 21.1111, 1e-4);
  expectAt(drawn.text("End"), placeOf(drawn.picture, 10, 20), 20);

  ChartData nodes = dataOf(ChartType::NetworkNodes, {{0, 5, 9}, {0, 5, 1}, {1}, {3}, {1}}, 5);
  nodes.labels = {"A", "", "C"};
  const DrawnChart numbered(nodes);
  // A node without a name is still drawn, and the names after it keep to their own nodes.
  EXPECT_EQ(numbered.picture.marks.size(), 3U);
  expectAt(numbered.text("C"), placeOf(numbered.picture, 9, 1), 20);
}

TEST(ChartPicture, NamesLeaveArrowHeadsInSight) {
  ChartData data = dataOf(ChartType::NetworkNodes,
                          {{10, 13.4, 14.4, 16.4, 11.6, 7},
                           {53.6, 52.5, 50.1, 48.2, 48.1, 50.9},
                           {1, 2, 3, 4, 5, 6, 2},
                           {2, 3, 4, 5, 6, 1, 5},
                           {1, 1, 1, 1, 1, 1, 1}},
                          5);
  data.labels = {"HAMBURG", "BERLIN", "PRAGUE", "VIENNA", "MUNICH", "COLOGNE"};
  const DrawnChart drawn(data);
  // All six names must be there, or leaving one out would pass the test below for nothing.
  EXPECT_EQ(std::ranges::count_if(drawn.picture.texts,
                                  [&](const PlacedText& text) { return data.labels.contains(text.text); }),
            6);
  for (const Arc& arc : drawn.chart.series[0].arcs) {
    const QPointF from = placeOf(drawn.picture, arc.fromX, arc.fromY);
    // The line runs from the arc's end back to its start, because setLength moves only the second
    // point: p2 is then 10 pixels behind the tip.
    QLineF way(placeOf(drawn.picture, arc.toX, arc.toY), from);
    way.setLength(10);  // into the head
    for (const PlacedText& text : drawn.picture.texts)
      EXPECT_FALSE(text.box.containsPoint(way.p2(), Qt::OddEvenFill)) << text.text.toStdString();
  }
}

TEST(ChartPicture, PlacesOfASpaceTimeChartStandAtTheirNumbers) {
  ChartData data = dataOf(ChartType::SpaceTime, {{0}, {2}, {5}, {3}, {1}}, 5);
  data.yLabels = {"Rome", "Oslo", "Bern", "Kyiv"};
  const DrawnChart drawn(data);
  // The arc goes from (0, 2) to (5, 3), and places are counted from 1, so its ends stand at the
  // second and third names. Each end has a mark of its own.
  EXPECT_NEAR(drawn.text("Oslo").y(), drawn.mark(0, 0).box.center().y(), 2);
  EXPECT_NEAR(drawn.text("Bern").y(), drawn.mark(0, 1).box.center().y(), 2);
}

TEST(ChartPicture, PiesAreCutClockwiseFromTheTop) {
  ChartData data = dataOf(ChartType::Pie, {{1, 0, 3}});
  data.labels = {"small", "none", "large"};
  const DrawnChart drawn(data, {600, 300});
  // The layout for 600 by 300 pixels; a change to the margins around pies changes these two
  // values.
  const QPointF centre(300, 155);
  const double radius = 85;
  // Of a total of 4, the 1 takes the first quarter, whose box spans from the centre to the upper
  // right.
  expectAt(drawn.mark(0, 0).box.topRight(), centre + QPointF(radius, -radius), 1);
  // The zero gets no sector, so the large one is point 1, not 2.
  expectAt(drawn.mark(0, 1).box.bottomLeft(), centre + QPointF(-radius, radius), 1);
  const Mark* const pointedAt = drawn.picture.markAt(centre + QPointF(30, -30));
  ASSERT_TRUE(pointedAt);
  EXPECT_EQ(tooltipOf(drawn.chart, *pointedAt), "small = 25%");
  EXPECT_EQ(tooltipOf(drawn.chart, *drawn.picture.markAt(centre - QPointF(30, 30))), "large = 75%");
  // This corner lies in the box of the small sector but about 120 pixels from the centre, so
  // markAt has to go by the shape and not by the box.
  EXPECT_FALSE(drawn.picture.markAt(centre + QPointF(radius, -radius)));
}

TEST(ChartPicture, NamesOfSmallSectorsStayBesideThePie) {
  ChartData data = dataOf(ChartType::Pie, {{3, 2, 1, 1, 2, 1, 1, -90}});
  const DrawnChart plain(data);
  for (int i = 0; i < 8; ++i) data.labels.append("Sector " + QString::number(i));
  const DrawnChart named(data);
  // Sizes count without their sign: the total is 11 + 90 = 101, and 90 / 101 is 89.1 percent.
  EXPECT_FALSE(named.text("Sector 7, negative (89.1%)").isNull());
  const QPointF centre = named.picture.plot.center();
  // The outermost 3 pixels are left out, so that names may come close to the rim.
  const double inside = named.picture.plot.width() / 2 - 3;
  int covered = 0;
  for (int y = 0; y < named.image.height(); ++y)
    for (int x = 0; x < named.image.width(); ++x)
      covered += std::hypot(x - centre.x(), y - centre.y()) < inside &&
                 named.image.pixel(x, y) != plain.image.pixel(x, y);
  // Both pictures show the same pie and differ only in the names. Any pixel that differs inside
  // the circle is therefore one that a name covers.
  EXPECT_EQ(covered, 0) << "pixels";
}

TEST(ChartPicture, RadarsHaveASpokeForEachPosition) {
  ChartData data = dataOf(ChartType::Radar, {{8, 0, 4, 8}, {1, 1, 1, 1}});
  data.legends = {"Old", "New"};
  data.labels = {"North", "East", "South", "West"};
  const DrawnChart drawn(data);
  const QPointF centre(400, 315);
  // The spokes are 213 pixels long and end at the top of the value range, so 8 reaches its share
  // of that length.
  const double full = 213 * 8 / drawn.picture.y.range.high;
  // The first spoke points up and the others follow clockwise, which puts the fourth on the left.
  // A value of 0 falls on the centre.
  expectAt(drawn.mark(0, 0).box.center(), centre - QPointF(0, full));
  expectAt(drawn.mark(0, 1).box.center(), centre);
  expectAt(drawn.mark(0, 3).box.center(), centre - QPointF(full, 0));
  EXPECT_GT(drawn.text("East").x(), centre.x() + 213);
  EXPECT_EQ(tooltipOf(drawn.chart, drawn.mark(1, 2)), "New(South) = 1");
}

/// z = x + 2 y, over a grid and over scattered points.
TEST(ChartPicture, HeightsBetweenPointsFollowThem) {
  Series grid, scattered;
  const auto add = [](Series& series, double x, double y) {
    series.x.push_back(x);
    series.y.push_back(y);
    series.z.push_back(x + 2 * y);
  };
  for (int i = 0; i < 5; ++i)
    for (int j = 0; j < 4; ++j) add(grid, i, j);
  // The corners come first to make the scattered points span the whole square, so that no sample
  // lies outside them. The other 400 points are spread by remainders, the same in each run.
  for (const int x : {0, 10})
    for (const int y : {0, 10}) add(scattered, x, y);
  for (int i = 0; i < 400; ++i) add(scattered, std::fmod(i * 0.754877, 10), std::fmod(i * 0.569840, 10));

  // Nine by seven samples over 0 to 4 and 0 to 3 are 0.5 apart, stored row by row. Index 3 * 9 + 4
  // is x = 2, y = 1.5, where the height is 5.
  const std::vector<double> onGrid = HeightField(grid).sampled(9, 7);
  EXPECT_NEAR(onGrid[3 * 9 + 4], 2 + 2 * 1.5, 1e-9);
  EXPECT_NEAR(onGrid[2 * 9 + 3], 1.5 + 2 * 1, 1e-9);
  // Here too the samples are 0.5 apart, so the height is 0.5 * column + 2 * 0.5 * row.
  const std::vector<double> between = HeightField(scattered).sampled(21, 21);
  for (int row = 0; row < 21; ++row)
    for (int column = 0; column < 21; ++column)
      ASSERT_NEAR(between[row * 21 + column], column * 0.5 + row, 0.01) << row << ' ' << column;
}

TEST(ChartPicture, ContoursAndSurfacesShowTheirScales) {
  List x, y, z;
  for (int i = 0; i < 5; ++i)
    for (int j = 0; j < 4; ++j) x.push_back(i), y.push_back(j), z.push_back(i * j);
  for (const ChartType type : {ChartType::Contour, ChartType::Surface}) {
    ChartData data = dataOf(type, {x, y, z}, 3);
    data.legends = {"Height"};
    const DrawnChart drawn(data);
    EXPECT_FALSE(drawn.text("Height").isNull());
    // Only the heights, which go up to 4 * 3 = 12, reach 10, so this text must come from their
    // scale.
    EXPECT_FALSE(drawn.text("10").isNull());
    if (type == ChartType::Surface) continue;
    // The points run through y first, four for each x: number 6 is x = 1, y = 2.
    expectAt(drawn.mark(0, 6).box.center(), placeOf(drawn.picture, 1, 2));
    EXPECT_EQ(tooltipOf(drawn.chart, drawn.mark(0, 6)), "(1,2) = 2");
  }
}

/// Every type with usual, odd and many values, in a large and a small picture.
TEST(ChartPicture, TextsNeverOverlapOrLeaveThePicture) {
  const struct {
    ChartType type;
    int lists;
  } types[] = {{ChartType::Bar, 1},         {ChartType::Line, 1},         {ChartType::StackedBar, 1},
               {ChartType::Histogram, 1},   {ChartType::Pie, 1},          {ChartType::Radar, 1},
               {ChartType::Tornado, 1},     {ChartType::Scatter, 2},      {ChartType::Curve, 2},
               {ChartType::Bubble, 3},      {ChartType::Contour, 3},      {ChartType::Surface, 3},
               {ChartType::NetworkArcs, 5}, {ChartType::NetworkNodes, 2}, {ChartType::SpaceTime, 5}};
  List many;
  for (int i = 0; i < 5000; ++i) many.push_back(std::fmod(i * 75.4877, 100));
  // The odd samples include a single value, equal values, only zeros, only negatives, unknown and
  // huge values, values that differ by very little beside their size, and tiny ones.
  const List samples[] = {{120, 340, 210, 90},
                          {3},
                          {5, 5, 5, 5},
                          {0, 0},
                          {-3, -20, -7, -1},
                          {NAN, 1e300, 4, NAN},
                          {1e150, -1e150, 3e149, 5},
                          {1e6 + 1e-4, 1e6 + 2e-4},
                          {1e-200, 2e-200},
                          many};
  for (const auto& [type, lists] : types)
    for (const List& sample : samples)
      for (const QSize size : {QSize(900, 560), QSize(420, 300), QSize(90, 60)}) {
        // A tornado needs two objects to make its bars, while each of them counts as a series of
        // its own.
        const bool paired = type == ChartType::Tornado;
        // The same sample serves as every list. Some types refuse it, as networks do for arcs to
        // node numbers that don't exist, and those charts must be drawn without a clash too.
        ChartData data = dataOf(type, std::vector<List>(paired ? 2 : lists, sample), lists);
        data.title = "A title of some length";
        data.xTitle = "Across";
        data.yTitle = "Upwards";
        data.legends = {"First", "Second"};
        for (std::size_t i = 0; i < sample.size(); ++i) data.labels.append("Item " + QString::number(i));
        const DrawnChart drawn(data, size);
        if (size.width() < 100) continue;  // too small for more than not to fail

        const QRectF whole = QRectF(QPointF(), size).adjusted(-2, -2, 2, 2);
        const std::vector<PlacedText>& texts = drawn.picture.texts;
        for (std::size_t i = 0; i < texts.size(); ++i) {
          EXPECT_TRUE(whole.contains(texts[i].box.boundingRect()))
              << static_cast<int>(type) << ' ' << sample[0] << ' ' << texts[i].text.toStdString();
          // Comparing only with earlier texts takes each pair once.
          for (std::size_t j = 0; j < i; ++j) {
            if (!texts[i].box.boundingRect().intersects(texts[j].box.boundingRect())) continue;
            // Texts may be turned, and upright boxes around them can meet where the texts don't.
            // The quick test above only sorts out pairs that are clearly apart; this one uses the
            // true outlines.
            const QRectF shared = texts[i].box.intersected(texts[j].box).boundingRect();
            // A strip of up to 3 pixels is allowed, since boxes may touch at their edges.
            EXPECT_FALSE(shared.width() > 3 && shared.height() > 3)
                << static_cast<int>(type) << ' ' << sample[0] << ' ' << texts[i].text.toStdString() << " | "
                << texts[j].text.toStdString();
          }
        }
      }
}

}  // namespace karst::charts::test
