/*
 * Looks up chart types and changes the raw data of a chart. The table of types is expanded from
 * the same list as the enum ChartType, so a type's number is its index there and a found index can
 * be cast back to a type.
 */
#include "frontend/charts/chart_data.h"

#include <algorithm>
#include <iterator>

namespace karst::charts {

namespace {

constexpr bool Solutions = true, OwnData = false;
constexpr ChartTypeInfo CHART_TYPES[] = {
#define CHART_TYPE(name, keyword, shows, ...) {keyword, shows},
#include "frontend/charts/chart_types.def"
};

}  // namespace

std::span<const ChartTypeInfo> chartTypes() {
  return CHART_TYPES;
}

std::optional<ChartType> chartTypeOf(QStringView keyword) {
  for (std::size_t type = 0; type < std::size(CHART_TYPES); ++type)
    if (keyword.compare(QLatin1String(CHART_TYPES[type].keyword), Qt::CaseInsensitive) == 0)
      return static_cast<ChartType>(type);
  return std::nullopt;
}

// Titles, bounds, bins and the other settings stay as they were.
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
  // The count grows to the highest object number in use: 2 given with the objects 1, 1, 3 becomes
  // 3. Without numbers it is taken as it is.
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
