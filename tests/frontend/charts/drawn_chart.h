#pragma once

#include <QImage>

#include "frontend/charts/chart_picture.h"

namespace karst::charts::test {

/// A chart of objects, so many of them in a series.
inline ChartData dataOf(ChartType type, const std::vector<std::vector<double>>& objects, int inSeries = 1) {
  ChartData data;
  data.type = type;
  std::vector<double> values;
  std::vector<int> objectOf;
  for (std::size_t k = 0; k < objects.size(); ++k)
    for (const double value : objects[k]) {
      values.push_back(value);
      objectOf.push_back(static_cast<int>(k) + 1);
    }
  data.load(values);
  data.setObjects(static_cast<int>(objects.size()), objectOf);
  data.seriesStart = {0};
  while (data.seriesStart.back() < data.objects)
    data.seriesStart.push_back(data.seriesStart.back() + inSeries);
  return data;
}

/// A chart drawn into an image.
struct DrawnChart {
  explicit DrawnChart(const ChartData& data, QSize size = {800, 600})
      : chart(prepareChart(data)), image(size, QImage::Format_RGB32) {
    QPainter painter(&image);
    picture = drawChart(chart, painter, size);
  }

  const Mark& mark(int series, int point) const {
    for (const Mark& mark : picture.marks)
      if (mark.series == series && mark.point == point) return mark;
    throw std::out_of_range("nothing is drawn for this value");
  }
  /// Where a text stands; a null point when it doesn't.
  QPointF text(const QString& text) const {
    for (const PlacedText& placed : picture.texts)
      if (placed.text == text) return placed.box.boundingRect().center();
    return {};
  }

  Chart chart;
  QImage image;
  ChartPicture picture;
};

}  // namespace karst::charts::test
