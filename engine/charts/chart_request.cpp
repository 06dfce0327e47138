/*
 * Turns the arguments of a chart statement into a series of calls to the chart host. requestChart
 * creates a ChartRequest, which owns the host's handle, then sends the template, type, header,
 * legend, axis labels and number of bins in the order of the arguments, and asks for the display
 * last. A step that the host refuses throws RunEnd with a status, and the destructor of
 * ChartRequest then deletes the chart, as it does after success.
 */
#include <algorithm>

#include "engine/charts/host_chart.h"
#include "engine/datalinks/data_input.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

namespace karst {

namespace {

/// Disappears when the statement ends.
class ChartRequest {
 public:
  ChartRequest() {
    // A constructor that throws has no destructor call after it, so CHARTDELETE isn't called for a
    // chart that was never created.
    if (!host_.CHARTCREATE(handle_)) throw RunEnd{RunStatus::ChartFailed};
  }
  ~ChartRequest() { host_.CHARTDELETE(handle_); }
  ChartRequest(const ChartRequest&) = delete;
  ChartRequest& operator=(const ChartRequest&) = delete;

  // Parameters are deduced from the method and Arguments from the call, separately, so a
  // std::string can be sent where the method takes a string_view.
  template <class... Parameters, class... Arguments>
  void send(RunStatus refused, bool (ChartHost::*call)(int, Parameters...), const Arguments&... arguments) {
    if (!(host_.*call)(handle_, arguments...)) throw RunEnd{refused};
  }

 private:
  // Needs a program with a chart host, since chartHost() may return null. Both members are
  // initialised before the constructor's body uses them.
  ChartHost& host_ = *chartHost();
  int handle_ = 0;
};

/// The values that are drawn: names in a text, or one object of the model.
std::string templateOf(KSTTYPE& ks, const ChartArgument& argument) {
  switch (argument.kind) {
    case ChartArgument::Missing:
      return "*";
    case ChartArgument::Text:
      return argument.text;
    case ChartArgument::Attribute:
      return std::string(nameAt(ks, ks.sets.attributeNames, argument.reference));
    case ChartArgument::Row:
      return std::string(nameAt(ks, ks.rows.names, argument.reference));
    case ChartArgument::Variable:
      // A slot above scalarCount gives an empty text, which requestChart turns into ChartFailed.
      return argument.reference > ks.vars.scalarCount ? "" : nameOfVariable(ks, argument.reference);
    default:
      refuseArgument();
  }
}

/// Legend or axis labels: a text, none, or the members of a set.
void sendNames(KSTTYPE& ks, ChartRequest& request, bool (ChartHost::*call)(int, int, std::string_view),
               const ChartArgument& argument) {
  // The host receives these as numbers: None is 1, MembersOf 2 and OwnText 3. Default isn't sent,
  // because a missing argument makes no call at all.
  enum { Default, None, MembersOf, OwnText };
  if (argument.kind == ChartArgument::Missing) return;
  if (argument.kind == ChartArgument::Set)
    return request.send(RunStatus::ChartFailed, call, MembersOf,
                        std::string(nameAt(ks, ks.sets.setNames, argument.reference)));
  const std::string text = *textOf(argument);
  const bool isNone = text.empty() || meansNone(text);
  request.send(RunStatus::ChartFailed, call, isNone ? None : OwnText, isNone ? std::string() : text);
}

}  // namespace

void requestChart(KSTTYPE& ks, const ChartForm&, std::span<const ChartArgument> arguments) {
  // Takes the place of arguments past the end of the span, so the steps below can ask for any
  // position without a check of their own.
  const ChartArgument missing;
  const auto argument = [&](std::size_t k) -> const ChartArgument& {
    return k < arguments.size() ? arguments[k] : missing;
  };
  using enum RunStatus;
  ChartRequest request;
  const std::string names = templateOf(ks, argument(0));
  if (names.empty()) throw RunEnd{ChartFailed};
  request.send(ChartFailed, &ChartHost::CHARTTEMPLATESTRING, names);
  if (const std::optional<std::string> type = textOf(argument(1)))
    request.send(BadChartType, &ChartHost::CHARTTYPE, *type);
  if (const std::optional<std::string> header = textOf(argument(2)))
    request.send(ChartFailed, &ChartHost::CHARTHEADER, meansNone(*header) ? std::string() : *header);
  sendNames(ks, request, &ChartHost::CHARTLEGEND, argument(3));
  sendNames(ks, request, &ChartHost::CHARTAXISLABELS, argument(4));

  const ChartArgument& bins = argument(5);
  double count = integerOption(ks, opt::NUMBIN);
  if (bins.kind == ChartArgument::Number || bins.kind == ChartArgument::Variable)
    count = bins.value;
  else if (bins.kind != ChartArgument::Missing)
    refuseArgument();
  // Clamped while still a double, since converting a value beyond the range of int is undefined. A
  // count of -3 becomes 0, and a fraction is cut off.
  request.send(ChartFailed, &ChartHost::CHARTHISTOBINS,
               static_cast<int>(std::clamp(count, 0.0, double(LARGEST_CAPACITY))));
  request.send(ChartFailed, &ChartHost::CHARTDISPLAY);
}

}  // namespace karst
