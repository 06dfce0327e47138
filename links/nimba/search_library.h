#pragma once

#include "links/nimba/branch_price/price_search.h"
#include "links/nimba/conic/cone_program.h"
#include "links/nimba/integer/tree_search.h"
#include "links/nimba/nonlinear/interior_point.h"

namespace karst::nimba {

// The functions that need the large integer and nonlinear solver libraries. Loading those takes longer than
// solving a small linear model, so these functions are in a library of their own. Its own files call them by
// name, all others as searchLibrary().NAME(...).
struct SearchLibrary {
  decltype(&nimba::searchTree) searchTree;
  decltype(&nimba::branchAndPrice) branchAndPrice;
  decltype(&nimba::runInterior) runInterior;
  decltype(&nimba::solveConeProgram) solveConeProgram;
  decltype(&nimba::quadraticIsConvex) quadraticIsConvex;
};

// Loaded by the first call: make that before a fork whose child process will need it.
const SearchLibrary& searchLibrary();

}  // namespace karst::nimba
