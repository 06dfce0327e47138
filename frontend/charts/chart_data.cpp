#include "frontend/charts/chart_data.h"

#include <algorithm>
#include <iterator>

namespace karst::charts {

std::optional<ChartType> chartTypeOf(QStringView keyword) {
  static constexpr const char* keywords[] = {"BAR",       "BUBBLE", "CONTOUR", "CURVE",  "GANTT", "HISTO",
                                             "LINE",      "NETARC", "NETNODE", "PIE",    "RADAR", "SCATTER",
                                             "SPACETIME", "STBAR",  "SURFACE", "TORNADO"};
  for (std::size_t type = 0; type < std::size(keywords); ++type)
    if (keyword.compare(QLatin1String(keywords[type]), Qt::CaseInsensitive) == 0)
      return static_cast<ChartType>(type);
  return std::nullopt;
}

void ChartData::load(std::vector<double> newValues) {
  values = std::move(newValues);
  objects = 1;
  objectOf.assign(values.size(), 1);
  seriesStart = {0, 1};
  legends.clear();
  labels.clear();
  yLabels.clear();
}

void ChartData::setObjects(int count, std::vector<int> objectOfValue) {
  objectOf = std::move(objectOfValue);
  objects = objectOf.empty() ? count : std::max(count, *std::ranges::max_element(objectOf));
}

void ChartData::setPrecision(int digits) {
  if (digits >= 1 && digits <= 17) precision = digits;
}

void ChartData::setDialogLabels(const QStringList& texts) {
  switch (type) {
    case ChartType::Bubble:
    case ChartType::Contour:
    case ChartType::Curve:
    case ChartType::Scatter:
    case ChartType::Surface:
      if (texts.size() > 0) xTitle = texts[0];
      if (texts.size() > 1) yTitle = texts[1];
      if (texts.size() > 2 && type == ChartType::Surface) zTitle = texts[2];
      break;
    default:
      labels = texts;
  }
}

}  // namespace karst::charts
