/*
 * Decides whether the objective can improve without end by solving one linear program over
 * directions instead of points. The program confines each direction to a box and to the rows'
 * homogeneous form, and asks that every quadratic matrix maps it to zero. Its optimum then has to
 * pass two checks on the problem's own numbers: a gain that stands out from rounding, and
 * curvature that vanishes in each quadratic row.
 */
#include "links/nimba/quadratic/recession.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "links/nimba/linear/linear.h"

namespace karst::nimba {
namespace {

// A linear program for recession directions: along them the quadratic terms are constant and the rows stay
// feasible. Its objective is the gain along them.
ModelData recessionProgram(const ModelData& data) {
  ModelData program;
  program.sense = data.sense;
  program.columns = data.columns;
  program.columnType.assign(data.columns, 'C');
  program.cost = data.cost;
  for (int j = 0; j < data.columns; ++j) {
    // A column may move only towards an infinite bound, and by at most 1, which keeps the program
    // bounded: one in [0, infinity) gets [0, 1].
    program.lower.push_back(isInfinite(data.lower[j]) ? -1 : 0);
    program.upper.push_back(isInfinite(data.upper[j]) ? 1 : 0);
  }
  program.rowType = data.rowType;

  // A row for each row of each quadratic matrix, divided by its largest number.
  struct Line {
    int row;
    double largest = 0;
  };
  std::map<std::pair<int, int>, Line> lines;  // by row of the problem and column
  for (const QuadraticTerm& term : data.quadratic)
    for (const int column : {term.column1, term.column2}) {
      if (term.coefficient == 0) continue;
      const auto [line, isNew] =
          lines.try_emplace({term.row, column}, static_cast<int>(program.rowType.size()));
      if (isNew) program.rowType.push_back('E');
      line->second.largest = std::max(line->second.largest, std::abs(term.coefficient));
    }
  program.rows = static_cast<int>(program.rowType.size());
  // With right-hand sides of 0, any multiple of a direction keeps the rows: x + y <= 5 becomes x +
  // y <= 0.
  program.rhs.assign(program.rows, 0);

  std::vector<std::vector<std::pair<int, double>>> entries(data.columns);
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
      entries[j].push_back({data.matrix.row[k], data.matrix.value[k]});
  for (const QuadraticTerm& term : data.quadratic) {
    // For terms 2xx, -2xy and 2yy, both lines say that x and y move equally, with coefficients 1
    // and -1 after the division.
    const auto enter = [&](int line, int column) {
      const Line& to = lines.at({term.row, line});
      entries[column].push_back({to.row, term.coefficient / to.largest});
    };
    if (term.coefficient == 0) continue;
    enter(term.column1, term.column2);
    // A mixed term stands for two symmetric entries, a diagonal one for a single entry.
    if (term.column1 != term.column2) enter(term.column2, term.column1);
  }
  for (const auto& column : entries) {
    for (const auto& [row, value] : column) {
      program.matrix.row.push_back(row);
      program.matrix.value.push_back(value);
    }
    program.matrix.start.push_back(static_cast<int>(program.matrix.row.size()));
  }
  return program;
}

// Along a direction whose curvature is only nearly 0, the objective has an optimum at huge values.
bool hasNoCurvature(const ModelData& data, const std::vector<double>& direction) {
  // The inner loop advances i through one row's terms, so these must stand together.
  for (size_t i = 0; i < data.quadratic.size();) {
    const int row = data.quadratic[i].row;
    double curvature = 0, size = 0;
    for (; i < data.quadratic.size() && data.quadratic[i].row == row; ++i) {
      const QuadraticTerm& term = data.quadratic[i];
      const double part = term.coefficient * direction[term.column1] * direction[term.column2] /
                          (term.column1 == term.column2 ? 2 : 1);
      curvature += part;
      size += std::abs(part);
    }
    if (std::abs(curvature) > 1e-13 * size) return false;
  }
  return true;
}

}  // namespace

bool hasRecessionDirection(NBmodel& model, const ModelData& data, RunWatch& watch) {
  if (model.nonlinear) return false;
  Solution direction;
  std::vector<unsigned char> basis;
  if (solveLinear(model, recessionProgram(data), NB_METHOD_FREE, watch, direction, basis) != NB_OK ||
      direction.status != NB_STATUS_OPTIMAL)
    return false;
  double gain = 0, size = 0;
  for (int j = 0; j < data.columns; ++j) {
    // Positive where the objective improves, whether it is minimised or maximised.
    gain -= data.sense * data.cost[j] * direction.primal[j];
    size += std::abs(data.cost[j] * direction.primal[j]);
  }
  return gain > 1e-7 * size && hasNoCurvature(data, direction.primal);
}

}  // namespace karst::nimba
