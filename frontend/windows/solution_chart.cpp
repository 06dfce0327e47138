/*
 * Turns the values that the engine has recorded into the data of a chart. makeSolutionChart()
 * loads the numbers and assigns them to objects and series, then adds labels, legends and a title,
 * taken from the request or asked of the engine. The values must be loaded first, because
 * user-given labels and legends are cut to their number and a histogram's legend states it. The
 * engine lookups by name send it in upper case and UTF-8, with the length in bytes.
 */
#include "frontend/windows/solution_chart.h"

#include <array>
#include <string>

#include "frontend/core/model_names.h"
#include "frontend/core/options_record.h"
#include "frontend/core/recorded_values.h"

namespace karst {
namespace {

using charts::ChartData, charts::ChartType;

bool isOneOf(ChartType type, std::initializer_list<ChartType> types) {
  return std::ranges::find(types, type) != types.end();
}

QStringList valueNames(const RecordedValues& values) {
  QStringList names;
  for (int i = 0; i < values.count(); ++i) names += QString::fromUtf8(values.name(i));
  return names;
}

/// The nodes between which the arcs go, of each four attributes.
QStringList nodeLabels(EngineCalls& engine, const ObjectList& objects, ChartType type) {
  constexpr int attributesPerNetwork = 4;
  constexpr int arcsOfEngine = 6, nodesOfEngine = 7;
  QStringList labels;
  // Names that don't come in whole fours give no labels at all. Eight names make two networks,
  // starting at 0 and 4, whose labels follow one another in the list.
  if (objects.names.size() % attributesPerNetwork != 0) return labels;
  const int chart = type == ChartType::NetworkArcs ? arcsOfEngine : nodesOfEngine;
  for (int first = 0; first < objects.names.size(); first += attributesPerNetwork) {
    std::array<int, attributesPerNetwork> attributes;
    for (int i = 0; i < attributesPerNetwork; ++i) {
      const QByteArray name = objects.names[first + i].toUpper().toUtf8();
      attributes[i] = GETATTRINDEX(engine.pool, engine.state, name, int(name.size()));
    }
    std::string texts;
    int size = 0, count = 0;
    // Called twice: with no room at first, to learn the size, then with a buffer of that size. It
    // looks up texts.data() anew each time, as resize() may move the buffer.
    const auto read = [&] {
      size = GETNODELABELS(engine.pool, engine.state, &chart, attributes.data(), &size, texts.data(), size,
                           &count);
    };
    read();
    texts.resize(std::size_t(size));
    read();
    labels += splitTexts(texts, count);
  }
  return labels;
}

/// The members that tell an attribute's coordinates apart: XY(POINT, AXIS) has those of AXIS.
QStringList coordinateNames(EngineCalls& engine, const QString& attribute) {
  const QByteArray name = attribute.toUpper().toUtf8();
  std::string texts;
  int size = 0, dimension = 0, count = 0;
  const auto read = [&] {
    size = GETINDEXSET(engine.pool, engine.state, name, int(name.size()), &size, texts.data(), size,
                       &dimension, &count);
  };
  // As in nodeLabels(), the first call gives the size and the second the texts.
  read();
  texts.resize(std::size_t(size));
  read();
  return splitTexts(texts, count);
}

QStringList setMembers(EngineCalls& engine, const QString& setName) {
  const QByteArray name = setName.toUpper().toUtf8();
  const int set = GETSETINDEX(engine.pool, engine.state, name, int(name.size()));
  QStringList members;
  // Index 0 stands for a name that is no set, which yields no members.
  if (set == 0) return members;
  const int count = GETSETLENGTH(engine.pool, engine.state, &set);
  // The engine counts members from 1.
  for (int member = 1; member <= count; ++member) {
    std::array<char, 256> text{};
    // Goes in as the room in the buffer and is read afterwards as the length of the name.
    int size = int(text.size());
    GETSETMEMBERNAME(engine.pool, engine.state, &set, &member, &size, text.data(), int(text.size()));
    members += QString::fromUtf8(text.data(), size);
  }
  return members;
}

void addDefaultLabels(EngineCalls& engine, const ObjectList& objects, ChartData& chart) {
  const int count = int(objects.names.size());
  // These types get one label per value, the name under which it was recorded. The branches
  // further down name the axes instead.
  if (isOneOf(chart.type, {ChartType::Bar, ChartType::Line, ChartType::Pie, ChartType::Radar})) {
    chart.labels = valueNames(engine.values);
  } else if (isOneOf(chart.type, {ChartType::NetworkArcs, ChartType::NetworkNodes})) {
    chart.labels = nodeLabels(engine, objects, chart.type);
  } else if (count == 1) {
    const QStringList coordinates = coordinateNames(engine, objects.names[0]);
    const bool isPlane = isOneOf(chart.type, {ChartType::Scatter, ChartType::Curve});
    // An attribute XY(POINT, AXIS) whose AXIS has the members X and Y labels the two axes of a
    // scatter or curve chart. Three members fit any type that gets here; two in a chart of another
    // type, or any other number, leave the labels as they are.
    if (coordinates.size() == 3 || (coordinates.size() == 2 && isPlane)) chart.setDialogLabels(coordinates);
  } else if (objects.groupCount() == 1 && (count == 2 || count == 3)) {
    // Here the objects are the coordinates themselves, so their own names label the axes.
    chart.setDialogLabels(objects.names);
  }
}

void addLabels(EngineCalls& engine, const SolutionRequest& request, const ObjectList& objects,
               ChartData& chart) {
  using enum SolutionRequest::Labels;
  QStringList labels;
  switch (request.axisLabels) {
    case Default:
      // Returns at once because the defaults are stored there, in one of two ways; the labels
      // gathered below go through setDialogLabels() at the end.
      return addDefaultLabels(engine, objects, chart);
    case None:
      return;
    case Set:
      // The text may name several sets with blanks between them; their members are joined in the
      // order in which the sets are given.
      for (const QString& set : request.axisLabelText.split(' ', Qt::SkipEmptyParts))
        labels += setMembers(engine, set);
      break;
    case UserSpecified:
      // Labels beyond the number of values are dropped, which is why the chart must have its
      // values by now.
      labels = readLabels(request.axisLabelText).mid(0, qsizetype(chart.values.size()));
  }
  chart.setDialogLabels(labels);
}

/// "(X,Y)" for the coordinates of points, else the names with a blank before each.
QString groupLegend(const QStringList& names, ChartType type) {
  const bool isPoints = isOneOf(type, {ChartType::Scatter, ChartType::Curve}) && names.size() == 2;
  const bool isHeights =
      isOneOf(type, {ChartType::Bubble, ChartType::Contour, ChartType::Surface}) && names.size() == 3;
  if (isPoints || isHeights) return "(" + names.join(',') + ")";
  QString legend;
  for (const QString& name : names) legend += " " + name;
  return legend;
}

QStringList defaultLegends(const ObjectList& objects, const ChartData& chart) {
  QStringList legends;
  for (int group = 0; group < objects.groupCount(); ++group) {
    // The starts have one entry more than there are groups, so the last group needs no special
    // case: 0, 2, 4 splits four names into the first two and the last two.
    const int first = objects.groupStarts[group], next = objects.groupStarts[group + 1];
    legends += groupLegend(objects.names.mid(first, next - first), chart.type);
  }
  // Without groups there is still one legend, if an empty one, which the histogram case below
  // relies on for legends[0].
  if (legends.isEmpty()) legends += "";
  if (chart.type == ChartType::Histogram)
    legends[0] = QString("Histogram of %1 (N=%2)").arg(legends[0]).arg(chart.values.size());
  return legends;
}

QStringList makeLegends(EngineCalls& engine, const SolutionRequest& request, const ObjectList& objects,
                        const ChartData& chart) {
  using enum SolutionRequest::Labels;
  switch (request.legend) {
    case Default:
      return defaultLegends(objects, chart);
    case Set:
      return setMembers(engine, request.legendText.trimmed());
    case UserSpecified:
      return readLabels(request.legendText).mid(0, qsizetype(chart.values.size()));
    default:
      return {};
  }
}

QString modelTitle(EngineCalls& engine) {
  const int length = engine.integerItem(StateItem::TitleLength);
  // A null string, not merely an empty one: SolutionReports::open() tells by it that no title was
  // given and uses the file's path.
  if (length < 1) return {};
  std::string title(std::size_t(length), ' ');
  GETTITLE(engine.pool, engine.state, title.data(), length);
  return QString::fromStdString(title);
}

}  // namespace

ChartData makeSolutionChart(EngineCalls& engine, const SolutionRequest& request, const ObjectList& objects,
                            std::vector<int> objectOf) {
  const RecordedValues& values = engine.values;
  ChartData chart;
  chart.type = request.chart;
  chart.setPrecision(OptionsRecord(engine)[opt::PRECIS].integer);
  chart.load(request.values == SolutionRequest::Values::Primal ? values.primals() : values.duals());
  // Without names all values belong to one object, so the number of objects is never below 1, the
  // place that recordValues() then gives each value.
  chart.setObjects(std::max(int(objects.names.size()), 1), std::move(objectOf));
  if (objects.groupCount() > 0) chart.seriesStart = objects.groupStarts;
  chart.lower = request.lower;
  chart.upper = request.upper;
  chart.raised = request.raised;
  chart.bins = request.bins;
  chart.defaultLabels = request.axisLabels == SolutionRequest::Labels::Default;
  // Both calls read chart.type and the number of values, so they come after load().
  addLabels(engine, request, objects, chart);
  chart.legends = makeLegends(engine, request, objects, chart);
  chart.title = request.header.isEmpty() ? modelTitle(engine) : request.header;
  return chart;
}

}  // namespace karst
