#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// With coefficients from this size on, the solvers abort the program or ignore them.
bool hasUsableCoefficients(const ModelData& data);

// Solves the linear program of `data`, without integrality, into `solution`; `basis` is the warm start if it
// fits, and gets the final basis. Gives 0 or the code of what stopped it.
int solveLinear(NBmodel& model, const ModelData& data, int method, RunWatch& watch, Solution& solution,
                std::vector<unsigned char>& basis);

// Solves a linear program that is a small part of a run: neither limits nor an interrupt end it. False where
// it finds no optimum.
bool solveUndisturbed(const NBmodel& model, const ModelData& data, Solution& solution);

// Completes a solution: solves for the columns that aren't fixed in `data`. One that was found before a limit
// or an interrupt counts, so neither of them ends this. False where it finds no optimum; `values` stay then.
bool solveForFreeColumns(NBmodel& model, const ModelData& data, std::vector<double>& values);

// Objective, slacks, reduced costs and infeasibility from values and duals: the signs of nimba.h.
void completeLinearSolution(const ModelData& data, Solution& solution);

}  // namespace karst::nimba
