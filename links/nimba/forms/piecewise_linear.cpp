/*
 * Finds out whether a value of a row is a piecewise linear function of one column, and what its
 * pieces are. edgesOf() goes through the steps that make up the value, turns down those that could
 * curve it and collects the places where conditions change. courseOf() then evaluates the value at
 * two points between neighbouring edges, which gives slopes and offsets without algebra, and
 * compares the pieces on both sides of an edge.
 */
#include "links/nimba/forms/piecewise_linear.h"

namespace karst::nimba {
namespace {

// Where a value may bend or leap: at the edges of its conditions.
struct Edges {
  int column = -1;  // the only one
  std::vector<double> places;
};

// Nothing where the value depends on several columns, or on none, or is curved.
std::optional<Edges> edgesOf(const RowValues& row, int place) {
  Edges edges;
  const auto isConstant = [&](int argument) { return !std::isnan(row.constant(argument)); };
  const auto holds = [&](int argument) { return isCondition(row[argument].step.code); };
  // The line is 0 at the edge: 2x - 6 gives 3. A line without terms has the same sign everywhere
  // and no edge.
  const auto addEdge = [&](const LinearExpression& line) {
    if (line.terms.size() == 1) edges.places.push_back(-line.constant / line.terms[0].coefficient);
  };
  for (int i = row[place].first; i <= place; ++i) {
    const RowStep& step = row[i].step;
    const std::vector<int> arguments = row.argumentsOf(i);
    switch (step.code) {
      case ScalarCode::PUSHVAR:
        if (edges.column >= 0 && edges.column != step.operands[0]) return {};
        edges.column = step.operands[0];
        break;
      case ScalarCode::MULTIPLY:
        if (!isConstant(arguments[0]) && !isConstant(arguments[1])) return {};
        break;
      // Arguments count from the top of the stack, so the first one is the divisor.
      case ScalarCode::DIVIDE:
        if (!isConstant(arguments[0])) return {};
        break;
      case ScalarCode::EQUAL:
      case ScalarCode::NOTEQUAL:
      case ScalarCode::LTOREQ:
      case ScalarCode::GTOREQ:
      case ScalarCode::LTHAN:
      case ScalarCode::GTHAN: {
        const std::optional<LinearExpression> right = row.linear(arguments[0]),
                                              left = row.linear(arguments[1]);
        if (!right || !left) return {};
        addEdge(sum(*left, -1, *right));
        break;
      }
      case ScalarCode::SIGN: {
        const std::optional<LinearExpression> argument = row.linear(arguments[0]);
        if (!argument) return {};
        addEdge(*argument);
        break;
      }
      // The third argument decides. If it weren't a condition, the outcome could change at a place
      // that isn't among the edges.
      case ScalarCode::IF:
        if (!holds(arguments[2])) return {};
        break;
      case ScalarCode::AND:
      case ScalarCode::OR:
      case ScalarCode::NOT:
        if (!std::all_of(arguments.begin(), arguments.end(), holds)) return {};
        break;
      case ScalarCode::PUSHNUM:
      case ScalarCode::PLUS:
      case ScalarCode::MINUS:
      case ScalarCode::SUM:
      case ScalarCode::NEGATE:
        break;
      default:
        return {};
    }
  }
  if (edges.column < 0) return {};
  return edges;
}

// What the value is between two neighbouring edges.
struct Piece {
  double slope, offset;

  double at(double column) const { return slope * column + offset; }
};

Piece pieceBetween(const RowValues& row, int place, double from, double to) {
  // The points lie a quarter of the way in, since the edges themselves may belong to another
  // piece. From 10 to infinity the end is taken as 20, and the points are 12.5 and 17.5.
  if (isInfinite(from) && isInfinite(to)) from = 0;
  if (isInfinite(from)) from = to - std::max(1.0, std::abs(to));
  if (isInfinite(to)) to = from + std::max(1.0, std::abs(from));
  const double x1 = from + (to - from) / 4, x2 = to - (to - from) / 4;
  const double y1 = row.valueAt(place, x1), y2 = row.valueAt(place, x2);
  const double slope = settledSum((y2 - y1) / (x2 - x1), 1e4 * (std::abs(y1) + std::abs(y2)) / (x2 - x1));
  return {slope, y1 - slope * x1};
}

}  // namespace

std::optional<Course> courseOf(const RowValues& row, int place, std::span<const Interval> limits) {
  std::optional<Edges> edges = edgesOf(row, place);
  if (!edges) return {};
  const Interval range = limits[edges->column];
  if (!(range.low < range.high)) return {};
  std::vector<double>& places = edges->places;
  std::erase_if(places, [&](double at) { return !range.holds(at); });
  std::sort(places.begin(), places.end());
  // Several conditions may share an edge, and a piece without width has no slope.
  places.erase(std::unique(places.begin(), places.end()), places.end());

  std::vector<Piece> pieces;
  double from = range.low;
  for (const double at : places) {
    pieces.push_back(pieceBetween(row, place, from, at));
    from = at;
  }
  pieces.push_back(pieceBetween(row, place, from, range.high));
  // Beyond an edge at the end of the range there is only the edge itself.
  const auto pieceThrough = [&](double at, double slope) {
    return Piece{slope, row.valueAt(place, at) - slope * at};
  };
  // Such an edge leaves a piece without width, whose slope would be 0 / 0. It takes the
  // neighbour's slope, so that the value can leap there but not turn.
  if (!places.empty() && places.front() == range.low)
    pieces.front() = pieceThrough(range.low, pieces[1].slope);
  if (!places.empty() && places.back() == range.high)
    pieces.back() = pieceThrough(range.high, pieces[pieces.size() - 2].slope);
  for (const Piece& piece : pieces)
    if (!std::isfinite(piece.slope) || !std::isfinite(piece.offset)) return {};

  Course course{edges->column, {{{edges->column, pieces[0].slope}}, pieces[0].offset}, {}};
  // For IF(x > 5, 2x, x) the pieces give 5 and 10 at the edge and the value there is 5, so the
  // corner leaps by 5, turns by 1 and doesn't belong to what comes behind. A value that fits
  // neither side, such as a single point where x == 3 holds, has no course.
  for (size_t i = 0; i < places.size(); ++i) {
    const double at = places[i], here = row.valueAt(place, at);
    const double before = pieces[i].at(at), behind = pieces[i + 1].at(at);
    const double rounding = 1e-9 * std::max({1.0, std::abs(before), std::abs(behind)});
    const bool leaps = std::abs(behind - before) > rounding, isBehind = std::abs(here - behind) <= rounding;
    if (!isBehind && std::abs(here - before) > rounding) return {};
    const double turn = pieces[i + 1].slope - pieces[i].slope;
    const bool turns = std::abs(turn) > 1e-9 * std::max(1.0, std::abs(pieces[i].slope));
    if (leaps || turns)
      course.corners.push_back({at, leaps ? behind - before : 0, turns ? turn : 0, isBehind});
  }
  return course;
}

}  // namespace karst::nimba
