#pragma once

#include <ClpSimplex.hpp>
#include <memory>
#include <span>
#include <vector>

#include "links/nimba/linear/clp_model.h"

namespace karst::nimba {

// Solves a linear problem many times, with other numbers. Where few bases are optimal in turn, their inverses
// are kept, and a solve costs some multiplications with them; else it is a warm start of the simplex method.
class ComponentSolver {
 public:
  struct Place {
    int row, column;
  };
  enum class Outcome { Solved, Infeasible, Unbounded };
  struct Answer {
    Outcome outcome = Outcome::Solved;
    double value = 0;  // the objective, which is minimised; where it is infeasible, the sum of violations
    std::vector<double> primal, dual, reducedCost;
  };
  static constexpr unsigned char UNKNOWN_BASIS = 255;  // in the place of its first byte

  // `changing` are the coefficients that aren't always the same. All must outlive it.
  ComponentSolver(NBmodel& model, const ModelData& data, const std::vector<Place>& changing);

  // `basis` is the warm start, if it is known, and gets the last basis.
  void solve(const double* rhs, const double* cost, const double* coefficients,
             std::span<unsigned char> basis, Answer& answer);
  // Frees the simplex solver where the known bases will mostly do.
  void freeSimplex();

 private:
  struct KnownBasis {
    std::vector<unsigned char> states;  // of columns, then rows
    std::vector<int> basic;             // the same for the basic ones
    std::vector<double> inverse;        // column by column
  };
  bool tryKnownBases(const double* rhs, const double* cost, std::span<unsigned char> basis, Answer& answer);
  bool isOptimal(const KnownBasis& basis, const double* rhs, const double* cost, Answer& answer) const;
  void keepBasis(std::span<const unsigned char> states);
  std::unique_ptr<ClpSimplex> load(const ModelData& data);
  std::unique_ptr<ClpSimplex> loadElastic();
  void apply(const double* rhs, const double* coefficients, ClpSimplex& simplex) const;
  void take(const ClpSimplex& simplex, Answer& answer) const;

  NBmodel& model_;
  const ModelData& data_;
  const std::vector<Place>& changing_;
  CoinLog log_;
  std::unique_ptr<ClpSimplex> simplex_, elastic_;
  std::vector<KnownBasis> known_;
};

}  // namespace karst::nimba
