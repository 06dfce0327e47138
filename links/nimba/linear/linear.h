#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// The solvers end the program, or leave out what they don't like, where a coefficient is this large.
bool hasBearableCoefficients(const ModelData& data);

// Solves the linear program of `data`, integrality left aside, into `solution`; `basis` is where it starts
// when it fits, and what it ends with. Gives 0 or the code of what stopped it.
int solveLinear(NBmodel& model, const ModelData& data, int method, RunWatch& watch, Solution& solution,
                std::vector<unsigned char>& basis);

// Solves a linear program that is a small part of a run: neither limits nor an interrupt end it. False where
// it finds no optimum.
bool solveUndisturbed(const NBmodel& model, const ModelData& data, Solution& solution);

// Fills in what the decisions of a plan, fixed in `data`, leave open. A plan that was found before a limit or
// an interrupt counts: neither of them ends this. False where it finds no optimum; `values` stay then.
bool completePlan(NBmodel& model, const ModelData& data, std::vector<double>& values);

// Slacks, duals' worth and infeasibility from values and duals: the signs of nimba.h.
void completeLinearSolution(const ModelData& data, Solution& solution);

}  // namespace karst::nimba
