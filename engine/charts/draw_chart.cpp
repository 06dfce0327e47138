/*
 * Finds the row of charts.def that belongs to a statement and hands over to the draw function
 * named there, which gets the row itself for its type and limits.
 */
#include <algorithm>

#include "engine/charts/host_chart.h"
#include "engine/compiler/instruction_list.h"

namespace karst {
namespace {

const std::vector<ChartForm> FORMS = [] {
  constexpr int ANY = ChartForm::ANY;
  using enum ChartForm::Labels;
  using enum ChartForm::Axes;
  return std::vector<ChartForm>{
#define CHART_STATEMENT(name, token, operation, listed, ...) {Op::name, __VA_ARGS__},
#include "engine/charts/charts.def"
#undef CHART_STATEMENT
  };
}();

}  // namespace

void drawChart(KSTTYPE& ks, Op op, std::span<const ChartArgument> arguments) {
  // The result is used unchecked, so op must have a row in charts.def.
  const ChartForm& form = *std::ranges::find(FORMS, op, &ChartForm::op);
  form.draw(ks, form, arguments);
}

}  // namespace karst
