#include "links/nimba/search_library.h"

#include "links/nimba/branch_price/price_search.h"
#include "links/nimba/conic/cone_program.h"
#include "links/nimba/integer/tree_search.h"
#include "links/nimba/nonlinear/interior_point.h"
#include "links/plain_numbers.h"

namespace {

// Made while the library is loaded: in a forked process, the lock on the locales may stay held by a
// thread that doesn't exist there.
[[maybe_unused]] const int NUMBERS_ARE_READY = (karst::PlainNumbers(), 0);

}  // namespace

// The library's only name that others see.
extern "C" NB_API const karst::nimba::SearchLibrary KARST_SEARCH_LIBRARY;

const karst::nimba::SearchLibrary KARST_SEARCH_LIBRARY = {
    .searchTree = karst::nimba::searchTree,
    .branchAndPrice = karst::nimba::branchAndPrice,
    .runInterior = karst::nimba::runInterior,
    .solveConeProgram = karst::nimba::solveConeProgram,
    .quadraticIsConvex = karst::nimba::quadraticIsConvex,
};
