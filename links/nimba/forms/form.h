#pragma once

#include <optional>

#include "links/nimba/model.h"

namespace karst::nimba {

// A model written in another way, in which solvers find it easier. Another structure is a class like this,
// and a function that gives its form, or nothing where a model lacks it.
struct Form {
  NBmodel model;  // the problem in this form

  explicit Form(const NBmodel& given) : model(given) {}
  virtual ~Form() = default;
  // The way back: gives the form's solution to the model that it was made from. False when it doesn't hold
  // there.
  virtual bool takeSolution(NBmodel& given) = 0;

  // Reads the problem anew once it is written. False when there are errors in it, or coefficients that
  // solvers can't take.
  bool load(bool fromCode);
};

// A variable that a relaxed equation defines may lie beyond its value where that costs nothing: such ones
// move back onto it, those that depend on others after them.
void settleEquations(NBmodel& model, const std::vector<int>& equations, Solution& point);

// Solves the model in that form. Gives nothing when the solver does, or its solution doesn't hold for the
// model.
template <class Solver>
std::optional<int> solveThrough(Form& form, NBmodel& given, Solver solver) {
  const std::optional<int> result = solver(form.model);
  if (result && (form.takeSolution(given) || *result != NB_OK)) return result;
  return {};
}

}  // namespace karst::nimba
