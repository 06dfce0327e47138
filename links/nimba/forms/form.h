#pragma once

#include <optional>

#include "links/nimba/model.h"

namespace karst::nimba {

// An equation that defines a column, and the column's term in it.
struct Definition {
  int row;
  LinearTerm term;
};

// A reformulation of a model that solvers find easier. Another one is a class like this, and a function that
// gives the reformulation, or nothing where a model lacks its structure.
struct Form {
  NBmodel model;                    // the reformulated problem
  std::vector<Definition> relaxed;  // equations that aren't held here, or only on one side

  explicit Form(const NBmodel& given) : model(given) {}
  virtual ~Form() = default;
  // Postsolve: gives the solution to the model that the form was made from. False where it is infeasible
  // there.
  virtual bool postsolve(NBmodel& given) = 0;

  // Incumbents found here reach the host with the values that they have in the model that the form was made
  // from.
  void showIncumbentsOf(NBmodel& given);
  // Reads the problem anew once it is written. False when there are errors in it, or coefficients that
  // solvers can't take.
  bool load(bool fromCode);
};

// Drops what only texts and files need, and gives columns that were added what they lack.
void dropText(ModelData& data);

// Gives columns the values that the equations ask for which define them, within their bounds; those that
// depend on others follow them. Describes the point in the end; false where it has no value.
bool moveOntoEquations(NBmodel& model, const std::vector<Definition>& definitions, Solution& point);

// Solves the model in that form. Gives nothing when the solver does, or its solution doesn't hold for the
// model.
template <class Solver>
std::optional<int> solveThrough(Form& form, NBmodel& given, Solver solver) {
  form.showIncumbentsOf(given);
  const std::optional<int> result = solver(form.model);
  if (result && (form.postsolve(given) || *result != NB_OK)) return result;
  return {};
}

}  // namespace karst::nimba
