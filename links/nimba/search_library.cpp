#include "links/nimba/search_library.h"

#include "links/plain_numbers.h"

namespace {

// Made while the library is loaded: in a copied process, another thread's lock on the locales may stay for
// ever.
[[maybe_unused]] const int numbersAreReady = (karst::PlainNumbers(), 0);

}  // namespace

// The library's only name that others see.
extern "C" NB_API const karst::nimba::SearchLibrary karstSearchLibrary;

const karst::nimba::SearchLibrary karstSearchLibrary = {
    karst::nimba::searchTree,       karst::nimba::searchStandIn,
    karst::nimba::showSolution,     karst::nimba::solveNonlinearInteger,
    karst::nimba::settleContinuous, karst::nimba::searchByPrices,
    karst::nimba::boundOfBlocks,    karst::nimba::runInterior,
    karst::nimba::solveConeProgram, karst::nimba::quadraticIsConvex};
