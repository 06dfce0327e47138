#pragma once

#include <map>
#include <optional>

#include "links/nimba/conic/cone_program.h"

namespace karst::nimba {

// A continuous problem with linear rows, convex quadratic ones, cones and semidefinite matrices, written for
// solveConeProgram. Its columns are the problem's own.
class ConicForm {
 public:
  // Nothing where a row or the objective can't be written with cones. Limits beyond `farthest` are left out.
  static std::optional<ConicForm> write(const ModelData& data, double farthest);

  const ConeProgram& program() const { return program_; }
  bool hasConeRows() const { return !squared_.empty(); }  // quadratic ones that aren't convex
  // False where a limit that was left out may matter.
  bool keepsFarLimits(const ConePoint& point) const;
  // Duals and reduced costs in the problem's own terms.
  void readDuals(const ConePoint& point, Solution& solution) const;
  // By how much the values violate the rows with the point's slacks, which are in the cones.
  double missingBy(const ConePoint& point) const;

 private:
  // A row of the program: its slack is rhs - terms. `share` of its dual belongs to `owner`, a row of the
  // problem, or behind those a column's bound.
  struct Row {
    std::vector<LinearTerm> terms;
    double rhs = 0;
    int owner = -1;
    double share = 0;
  };
  // For the dual of a quadratic row whose limit is part of a square in its cone: raising the limit by 1 has
  // the effect of raising the cone's first slack by `share`, divided by that slack.
  struct SquaredLimit {
    int row, first;
    double share;
  };

  explicit ConicForm(const ModelData& data) : data_(data) {}
  bool writeRows();
  void writeLinearRows();
  void writeBounds();
  std::vector<double> findMagnitudeBounds() const;
  bool writeQuadraticRow(std::span<const QuadraticTerm> terms);
  bool writeConeRow(std::span<const QuadraticTerm> terms, double sign);
  bool writeConvexRow(std::span<const QuadraticTerm> terms, double sign);
  void writeCone(const Cone& cone);
  void writeMatrix(const SemidefiniteMatrix& matrix);
  std::map<int, int> definitionsOf(const SemidefiniteMatrix& matrix) const;
  // order: of a semidefinite matrix; other cones are as large as their rows are many.
  void addCone(ConeKind kind, std::vector<Row> rows, int order = 0);
  void leaveOutFar(double farthest);
  void finish();

  const ModelData& data_;
  ConeProgram program_;
  std::vector<Row> equations_, limits_, rows_, farLimits_;
  std::vector<std::vector<LinearTerm>> linear_;  // of the problem's rows
  std::vector<SquaredLimit> squared_;
};

// Whether there are quadratic rows that describe second-order cones.
bool describesCones(const ModelData& data);

}  // namespace karst::nimba
