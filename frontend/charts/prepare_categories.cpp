/*
 * Turns columns of numbers into series and names for their categories. prepareCategories stores
 * the series first, then finds the names, then filters both together, because each step reads what
 * the one before has left in the chart. Histograms and tornados build their series on their own:
 * the one counts values into bins, the other pairs two outcomes. Data that don't suit the chart
 * end in a thrown Refused.
 */
#include <algorithm>
#include <cmath>

#include "frontend/charts/prepare.h"
#include "links/nimba/nimba.h"

// Charts with one value a category: bars, lines, pies, radars, histograms and tornados.

namespace karst::charts {

namespace {

/// What follows the name of the attribute: A of X( A), (A,1) of X( A, 1).
QString memberOf(const QString& label) {
  // A label without a parenthesis is returned unchanged.
  const qsizetype start = label.indexOf('(');
  if (start < 0) return label;
  QString member = label.mid(start).remove(' ');
  if (!member.contains(',')) member.remove('(').remove(')');
  return member;
}

QStringList membersOf(const QStringList& labels) {
  QStringList members;
  for (const QString& label : labels) members.append(memberOf(label));
  return members;
}

bool areBlank(const QStringList& labels) {
  // Also true for an empty list, so missing labels and blank ones are treated alike.
  return std::ranges::all_of(labels, [](const QString& label) { return label.trimmed().isEmpty(); });
}

/// Labels of the categories: given as such, or the members that the labels of all series share.
void findCategories(Chart& chart, const ChartData& data, const SeriesColumns& columns) {
  if (areBlank(data.labels)) return;
  // Without a label for each value the list belongs to the categories themselves, and all series
  // share it.
  if (!columns.hasLabelForEachValue()) {
    chart.categories = data.labels;
    chart.sharedCategories = true;
    return;
  }
  for (int s = 0; s < columns.seriesCount(); ++s) chart.series[s].labels = columns.labelsOf(s);
  const QStringList members = membersOf(chart.series[0].labels);
  // Sharing needs one series for each object and the same members in the same order. Failing that,
  // a single series or a radar uses the full labels of the first series; for other charts the
  // categories stay empty and the labels remain with the series.
  chart.sharedCategories = columns.seriesCount() == data.objects;
  for (const Series& series : chart.series)
    chart.sharedCategories = chart.sharedCategories && membersOf(series.labels) == members;
  if (chart.sharedCategories)
    chart.categories = members;
  else if (columns.seriesCount() == 1 || chart.type == ChartType::Radar)
    chart.categories = chart.series[0].labels;
}

template <class List>
void keepMarked(List& list, const std::vector<bool>& marked) {
  List kept;
  // Entries beyond the end of marked are dropped, and a list shorter than marked is no error:
  // empty labels stay empty.
  for (qsizetype i = 0; i < static_cast<qsizetype>(list.size()); ++i)
    if (i < std::ssize(marked) && marked[i]) kept.push_back(list[i]);
  list = std::move(kept);
}

/// The first series decides which categories stay.
void filterCategories(Chart& chart, const ChartData& data) {
  const std::vector<double>& first = chart.series[0].y;
  std::vector<bool> marked;
  // NaN fails the comparisons and is dropped as well. With bounds of 2 and 10, a first series of
  // 1, 5, 20 keeps the second category alone, and the other series keep their second value,
  // whatever it is.
  for (const double value : first)
    marked.push_back(value >= data.lower && value <= data.upper &&
                     !(chart.type == ChartType::Pie && value == 0));
  for (Series& series : chart.series) {
    if (series.y.size() != marked.size()) {
      // Cleared before the throw, as some series may be filtered already and others not.
      chart.series.clear();
      throw Refused{ChartError::DifferentLengths};
    }
    keepMarked(series.y, marked);
    keepMarked(series.labels, marked);
  }
  keepMarked(chart.categories, marked);
}

QString edgeText(double value) {
  return QString::asprintf("%.5g", value);
}

}  // namespace

void prepareCategories(Chart& chart, const ChartData& data, const SeriesColumns& columns) {
  const int count = columns.seriesCount();
  if (chart.type == ChartType::Pie) {
    if (count != 1) throw Refused{ChartError::Inconsistent};
    chart.caption = legendOf(data, 0);
  }
  // Collected aside, so that a refusal in the loop leaves no series in the chart.
  std::vector<Series> series;
  for (int s = 0; s < count; ++s) {
    series.push_back({legendOf(data, s), {}, columns.valuesOf(s)});
    if (chart.type == ChartType::Radar && series[s].y.size() != series[0].y.size())
      throw Refused{ChartError::Inconsistent};
  }
  chart.series = std::move(series);
  findCategories(chart, data, columns);
  // A pie is filtered even without bounds, to lose its zeros; stacked bars are left whole even
  // with bounds.
  if (chart.type != ChartType::StackedBar && (hasBounds(data) || chart.type == ChartType::Pie))
    filterCategories(chart, data);
}

void prepareHistogram(Chart& chart, const ChartData& data, const SeriesColumns& columns) {
  if (columns.seriesCount() != 1) throw Refused{ChartError::Inconsistent};
  std::vector<double> values = columns.valuesOf(0);
  std::erase_if(values, [&](double v) { return !std::isfinite(v) || v < data.lower || v > data.upper; });
  if (values.empty()) throw Refused{ChartError::Unformatted};

  const int n = static_cast<int>(values.size());
  int bins = std::max(data.bins, 0);
  // Called twice: first without arrays, to settle bins, which is passed by address, then with
  // arrays of that size.
  const auto count = [&](int* counts, double* left, double* right) {
    if (NBgetHistogram(nullptr, n, values.data(), nullptr, 0, 0, &bins, counts, nullptr, nullptr, nullptr,
                       left, right) != 0)
      throw Refused{ChartError::OutOfMemory};
  };
  count(nullptr, nullptr, nullptr);
  std::vector<int> counts(bins);
  std::vector<double> left(bins), right(bins);
  count(counts.data(), left.data(), right.data());

  const QString name = legendOf(data, 0);
  Series bars{name}, line{name.isEmpty() ? QString() : "Cumulative Percent"};
  double soFar = 0;
  // Counts of 2, 3 and 5 give a line of 20, 50 and 100 percent. n is the number of values left
  // after the filter, so the line ends at 100 if each of them falls into a bin.
  for (const int inBin : counts) {
    soFar += inBin;
    bars.y.push_back(inBin);
    line.y.push_back(soFar * 100 / n);
  }
  chart.series = {std::move(bars), std::move(line)};
  if (chart.defaultLabels)
    for (int k = 0; k < bins; ++k)
      chart.categories.append('[' + edgeText(left[k]) + ", " + edgeText(right[k]) + ')');
  else
    chart.categories = data.labels;
}

/// Two outcomes an item, each the end of a bar that starts at the base. The widest item comes last, which is
/// the top.
void prepareTornado(Chart& chart, const ChartData& data, const SeriesColumns& columns) {
  const int count = columns.seriesCount();
  // The outcomes come as two series, or as one whose halves belong together: 1, 2, 3, 4 pairs 1
  // with 3 and 2 with 4. An odd length leaves other empty and is refused by the comparison of
  // sizes.
  std::vector<double> one = columns.valuesOf(0), other;
  if (count == 2) {
    other = columns.valuesOf(1);
  } else if (count == 1 && one.size() % 2 == 0) {
    // The second half has to be copied before resize cuts it off.
    other.assign(one.begin() + one.size() / 2, one.end());
    one.resize(other.size());
  }
  if (one.size() != other.size()) throw Refused{ChartError::Inconsistent};

  QStringList labels = data.labels;
  if (columns.hasLabelForEachValue()) labels = membersOf(columns.labelsOf(0));
  std::vector<int> order(one.size());
  for (std::size_t i = 0; i < order.size(); ++i) order[i] = static_cast<int>(i);
  // Sorts indices instead of values, so that both outcomes and the label of an item move together.
  // Items of equal width keep their order.
  std::ranges::stable_sort(order, {}, [&](int i) { return std::abs(one[i] - other[i]); });

  Series first{legendOf(data, 0)}, second{legendOf(data, 1)};
  for (const int i : order) {
    const auto [low, high] = std::minmax(one[i], other[i]);
    const double base = chart.tornadoBase;
    // The series with the smaller outcome gets the part below the base. With a base of 10 and
    // outcomes of 6 and 14, first runs from 6 to 10 and second from 10 to 14. Each item adds one
    // bar to both series, which keeps them in step with the categories.
    Series& below = one[i] < other[i] ? first : second;
    Series& above = one[i] < other[i] ? second : first;
    below.x.push_back(std::min(low, base));
    below.y.push_back(std::min(high, base));
    above.x.push_back(std::max(low, base));
    above.y.push_back(std::max(high, base));
    if (!areBlank(labels)) chart.categories.append(labels.value(i));
  }
  chart.series = {std::move(first), std::move(second)};
}

}  // namespace karst::charts
