#include "links/nimba/search_library.h"

// The library's only name that others see.
extern "C" NB_API const karst::nimba::SearchLibrary karstSearchLibrary;

const karst::nimba::SearchLibrary karstSearchLibrary = {
    karst::nimba::searchTree,       karst::nimba::showSolution,     karst::nimba::solveNonlinearInteger,
    karst::nimba::settleContinuous, karst::nimba::searchByPrices,   karst::nimba::boundOfBlocks,
    karst::nimba::runInterior,      karst::nimba::solveConeProgram, karst::nimba::quadraticIsConvex};
