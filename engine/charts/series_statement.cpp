/*
 * Draws charts whose data are attribute values grouped in series. drawSeries begins the chart,
 * run() reads the arguments, and show() follows when nothing has thrown. The reading methods
 * consume rest_ from the front, so their order is the order of the arguments, and titled_ must be
 * settled before them because it decides which arguments they expect. Titles go to the host as
 * they are read; values, legends and labels gather in members and are sent at the end.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "engine/charts/host_chart.h"
#include "engine/compiler/instruction_list.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

// Charts whose arguments are series: a legend and one or several attributes each, after the titles. Without
// any titles, attributes alone.

namespace karst {

namespace {

class SeriesStatement {
 public:
  SeriesStatement(KSTTYPE& ks, HostChart& chart, const ChartForm& form,
                  std::span<const ChartArgument> arguments)
      : ks_(ks), chart_(chart), form_(form), rest_(arguments) {}

  void run() {
    if (rest_.empty()) refuseArgument();
    const bool tornado = form_.op == Op::CHARTTORNADO;
    // An attribute in front means that there are no titles. A tornado without titles starts with
    // its base, so there the second argument decides: base, attribute, attribute is untitled.
    titled_ = !isAttribute(0) && !(tornado && isAttribute(1));
    checkCount();
    readTitles();
    if (tornado) readTornadoBase();
    if (form_.op == Op::CHARTCONTOUR || form_.op == Op::CHARTSURFACE)
      readField();
    else
      while (!rest_.empty()) readSeries();
    // The defaults cover titles left out as well as untitled statements, for which readTitles has
    // sent empty texts and left both flags false.
    if (form_.axes == ChartForm::XAndY && contents_.series() > 0) {
      if (!hasTitleX_) chart_.send(&ChartHost::CHART2XAXISTITLE, std::string_view("X"));
      if (!hasTitleY_) chart_.send(&ChartHost::CHART2YAXISTITLE, std::string_view("Y"));
    }
    contents_.send(chart_);
    sendLegends();
    sendLabels();
  }

 private:
  bool isAttribute(std::size_t i) const {
    return i < rest_.size() && rest_[i].kind == ChartArgument::Attribute;
  }
  const ChartArgument& take() {
    if (rest_.empty()) refuseArgument();
    const ChartArgument& argument = rest_.front();
    rest_ = rest_.subspan(1);
    return argument;
  }

  /// Some charts have one form only.
  void checkCount() const {
    // A pie has 3 arguments with titles and 1 without. Statements not listed may have any number
    // here, as long as their titles are complete.
    constexpr struct {
      Op op;
      std::size_t titled, untitled;
    } counts[] = {{Op::CHARTPIE, 3, 1}, {Op::CHARTHISTO, 6, 1}, {Op::CHARTTORNADO, 8, 3}};
    for (const auto& count : counts)
      if (count.op == form_.op && rest_.size() != (titled_ ? count.titled : count.untitled)) refuseArgument();
    if (titled_ && std::ssize(rest_) < form_.titles) refuseArgument();
  }

  void readTitles() {
    if (!titled_) {
      for (const auto call :
           {&ChartHost::CHART2XAXISTITLE, &ChartHost::CHART2YAXISTITLE, &ChartHost::CHART2ZAXISTITLE})
        chart_.send(call, std::string_view());
    } else {
      sendTitle(chart_, take());
      if (form_.titles >= 3) {
        // The declarations are carried out in order, so the X title is taken before the Y title.
        const std::optional<std::string> x = textOf(take()), y = textOf(take());
        hasTitleX_ = x.has_value();
        hasTitleY_ = y.has_value();
        // A missing X title is not sent at all, a missing Y title is sent as an empty text.
        if (x) chart_.send(&ChartHost::CHART2XAXISTITLE, *x);
        chart_.send(&ChartHost::CHART2YAXISTITLE, y.value_or(""));
      }
    }
    chart_.send(&ChartHost::CHART2TYPE, form_.type);
    // The Z title is the fourth argument, so it can be taken only after the three above.
    if (titled_ && form_.titles == 4) chart_.send(&ChartHost::CHART2ZAXISTITLE, textOf(take()).value_or(""));
  }

  void readTornadoBase() {
    const ChartArgument& base = take();
    if (base.kind != ChartArgument::Number && base.kind != ChartArgument::Variable) refuseArgument();
    chart_.send(&ChartHost::CHART2TORNADOBASE, base.value);
  }

  void readBinCount() {
    const ChartArgument& bins = take();
    // The option counts when the argument is left out; a number or variable replaces it, and
    // another kind is refused.
    double count = integerOption(ks_, opt::NUMBIN);
    if (bins.kind == ChartArgument::Number || bins.kind == ChartArgument::Variable)
      count = bins.value;
    else if (bins.kind != ChartArgument::Missing)
      refuseArgument();
    // The count is limited while still a double, since converting one beyond the range of int is
    // undefined. So -5 gives 0, and 12.7 is cut to 12.
    chart_.send(&ChartHost::CHART2HISTOBINS,
                static_cast<int>(std::clamp(count, 0.0, double(LARGEST_CAPACITY))));
  }

  /// A legend in the statement, or none: then the names of the attributes serve.
  bool readLegend() {
    if (!titled_) return false;
    const std::optional<std::string> legend = textOf(take());
    if (!legend) return false;
    // A legend that does not fit together with its NUL is refused, not cut: the first may have 799
    // characters.
    if (legends_.size() + legend->size() >= MOST_LEGEND_TEXT) refuseArgument();
    legends_.append(*legend) += '\0';
    return true;
  }

  void nameSeries(std::span<const ChartArgument> attributes) {
    for (std::size_t k = 0; k < attributes.size(); ++k) {
      const std::string_view name = nameAt(ks_, ks_.sets.attributeNames, attributes[k].reference);
      if (k > 0) legends_ += ',';
      // A name that does not fit is left out, but its comma and the closing NUL stay, so the
      // number of legends still matches the series. Attributes A and B give the legend A,B.
      if (legends_.size() + name.size() < MOST_LEGEND_TEXT) legends_ += name;
    }
    legends_ += '\0';
  }

  std::span<const ChartArgument> takeAttributes(std::size_t count) {
    // The count must not exceed what is left; attributesAhead() stops at the end of rest_ and so
    // keeps to this.
    const std::span<const ChartArgument> taken = rest_.first(count);
    rest_ = rest_.subspan(count);
    return taken;
  }

  std::size_t attributesAhead() const {
    std::size_t count = 0;
    while (isAttribute(count)) ++count;
    // Bubbles take three attributes at a time, or one after titles: of 5 ahead 3 are taken, of 2
    // in a titled statement 1. Without titles 2 are taken, and readSeries refuses them as
    // incomplete.
    if (form_.op != Op::CHARTBUBBLE) return count;
    return !titled_ || count >= 3 ? std::min<std::size_t>(count, 3) : std::min<std::size_t>(count, 1);
  }

  void readSeries() {
    const bool hasLegend = readLegend();
    if (titled_ && form_.op == Op::CHARTHISTO) readBinCount();
    // Zero means that the series has no space-time set.
    int places = 0;
    if (form_.op == Op::CHARTSPACETIME) {
      const ChartArgument& set = take();
      if (set.kind != ChartArgument::Set || dimensionOf(ks_, set.reference) != 3) refuseArgument();
      places = set.reference;
    }
    const std::span<const ChartArgument> attributes = takeAttributes(attributesAhead());
    const int count = static_cast<int>(attributes.size());
    const bool complete = form_.op != Op::CHARTBUBBLE || titled_ || count == 3;
    // This stands before noteLabels, which reads the first attribute and, for Nodes, the second.
    // The least number in the form must therefore cover those.
    if (count < form_.least || count > form_.most || !complete) refuseArgument();
    if (!hasLegend) nameSeries(attributes);
    noteLabels(attributes);

    // The length of the last attribute's values, which is how many directions of 1 are added
    // behind the loop.
    std::size_t last = 0;
    for (int k = 0; k < count; ++k) {
      const std::vector<double> values = drawnValues(ks_, attributes[k].reference);
      last = values.size();
      contents_.addObject(values);
      // Each attribute is followed by its places: two of them give values, places at position 1,
      // values, places at position 2, and then the directions.
      if (places != 0) contents_.addObject(placesAt(attributes[k].reference, places, k + 1));
    }
    // Arcs without a direction of their own point forwards.
    if (places != 0 || (form_.least == 4 && count == 4)) contents_.addObject(std::vector<double>(last, 1.0));
    contents_.endSeries();
    if (places != 0) places_ = places;
  }

  /// Where the members of a space-time set begin (index position 1) or end (2), as numbers of places.
  std::vector<double> placesAt(int attribute, int set, int position) {
    // Places and values are matched by member, which works only when the attribute belongs to this
    // very set.
    if (setOf(ks_, attribute) != set) refuseArgument();
    std::vector<double> places;
    std::array<int, MAX_DIMENSION> tuple;
    for (int member = 1; member <= memberCount(ks_, set); ++member) {
      tupleOfMember(ks_, set, member, tuple);
      // Positions count from 0, so 1 is the second of the three indexes.
      places.push_back(tuple[position]);
    }
    return places;
  }

  /// Contours and surfaces: the heights alone, or with both coordinates, which then name the axes.
  void readField() {
    const bool hasLegend = readLegend();
    const std::span<const ChartArgument> attributes = takeAttributes(attributesAhead());
    // A field is a single series, so anything behind its attributes is refused. The test also
    // ensures that attributes[0] exists below.
    if (!rest_.empty() || (attributes.size() != 1 && attributes.size() != 3)) refuseArgument();
    for (const ChartArgument& attribute : attributes) {
      // Heights and coordinates are matched element by element and must share a set.
      if (setOf(ks_, attribute.reference) != setOf(ks_, attributes[0].reference)) refuseArgument();
      contents_.addObject(drawnValues(ks_, attribute.reference));
    }
    if (!hasLegend) nameSeries(attributes);
    contents_.endSeries();
    if (attributes.size() == 1) return;
    constexpr bool (ChartHost::*titles[])(int, std::string_view) = {
        &ChartHost::CHART2XAXISTITLE, &ChartHost::CHART2YAXISTITLE, &ChartHost::CHART2ZAXISTITLE};
    // These names are sent after the titles from readTitles, even when the statement gave some.
    for (int k = 0; k < 3; ++k)
      chart_.send(titles[k], std::string(nameAt(ks_, ks_.sets.attributeNames, attributes[k].reference)));
  }

  /// The labels of a series come from the set of its first attribute, when the others share it.
  void noteLabels(std::span<const ChartArgument> attributes) {
    const int set = setOf(ks_, attributes[0].reference);
    const auto sharesSet = [&](const ChartArgument& a) { return setOf(ks_, a.reference) == set; };
    switch (form_.labels) {
      case ChartForm::NoLabels:
        break;
      case ChartForm::Categories:
        // Categories start afresh with each series, so those of the last one are sent; arc ends
        // and nodes add up over the series. If the last series mixes sets, no labels are sent.
        labels_ = {};
        if (std::ranges::all_of(attributes, sharesSet)) labels_.addMembers(ks_, set);
        hasLabels_ = labels_.count > 0;
        break;
      case ChartForm::ArcEnds:
        // A series without usable names still adds empty ones, so the names of later series keep
        // their places: 5 arcs add 10.
        if (dimensionOf(ks_, set) == 2 && std::ranges::all_of(attributes, sharesSet))
          labels_.addArcEnds(ks_, set);
        else
          labels_.addEmpty(2 * memberCount(ks_, set));
        hasLabels_ = true;
        break;
      case ChartForm::Nodes:
        if (sharesSet(attributes[1]))
          labels_.addMembers(ks_, set);
        else
          labels_.addEmpty(memberCount(ks_, set));
        hasLabels_ = true;
        break;
    }
  }

  void sendLegends() {
    using namespace std::string_view_literals;
    // The suffix keeps the length of the literal; as a plain C string it would end behind High.
    // The count is fixed at 2 because the names belong to the two sides, not to series.
    if (form_.op == Op::CHARTTORNADO && !titled_)
      chart_.send(&ChartHost::CHART2LEGENDS, 2, "High\0Low\0"sv);
    else
      chart_.send(&ChartHost::CHART2LEGENDS, contents_.series(), legends_);
  }

  void sendLabels() {
    if (hasLabels_) chart_.send(&ChartHost::CHART2LABELS, labels_.count, labels_.texts);
    if (places_ == 0) return;
    LabelList names;
    // The set of the second index gives the names of the places. With several space-time series
    // this is the set of the last.
    names.addMembers(ks_, at(ks_, ks_.sets.positionSets, at(ks_, ks_.sets.firstIndexSet, places_) + 1));
    chart_.send(&ChartHost::CHART2YAXISLABELS, names.count, names.texts);
  }

  KSTTYPE& ks_;
  HostChart& chart_;
  const ChartForm& form_;
  std::span<const ChartArgument> rest_;
  bool titled_ = false, hasTitleX_ = false, hasTitleY_ = false, hasLabels_ = false;
  int places_ = 0;  ///< the last space-time set
  std::string legends_;
  LabelList labels_;
  ChartContents contents_;
};

}  // namespace

void drawSeries(KSTTYPE& ks, const ChartForm& form, std::span<const ChartArgument> arguments) {
  HostChart chart;
  SeriesStatement(ks, chart, form, arguments).run();
  chart.show();
}

}  // namespace karst
