#pragma once

#include <string>
#include <vector>

#include "engine/kernel/state.h"
#include "links/spreadsheet/spreadsheet_link.h"

namespace karst {

/// The rows, or columns, in which a workbook has the members of a set.
struct MemberCells {
  std::string sheet;  ///< with its workbook
  bool inRow = false;
  std::vector<int> lines;
};

/// The first cell of a range without a number; empty when there is none.
std::string firstWithoutNumber(const SheetNumbers& numbers);

void keepPlaces(KSTTYPE& ks, int set, MemberCells places);

/// Checks that the numbers of an attribute with `count` members stand where its members do. Warns when they
/// go to others, and removes surplus ones.
void checkPlaces(KSTTYPE& ks, int attribute, int count, const std::string& workbook, SheetNumbers& numbers);

}  // namespace karst
