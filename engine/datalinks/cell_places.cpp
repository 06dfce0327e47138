#include "engine/datalinks/cell_places.h"

#include <algorithm>
#include <map>

#include "engine/kernel/kernel.h"
#include "engine/kernel/set_store.h"
#include "engine/kernel/warnings.h"
#include "links/spreadsheet/cell_names.h"

// The values of a range go to the members one after the other, so that a blank cell shifts all values behind
// it to wrong members. The positions of the cells show that.

namespace karst {

struct PlacesOfSets {
  std::map<int, MemberCells> ofSet;
};

namespace {

using Place = SheetNumbers::Place;

std::string nameOf(const Place& place) {
  return cellName({place.row, place.column});
}

std::vector<int> distinct(const std::vector<Place>& places, int Place::*line) {
  std::vector<int> lines;
  for (const Place& place : places) lines.push_back(place.*line);
  std::ranges::sort(lines);
  lines.erase(std::ranges::unique(lines).begin(), lines.end());
  return lines;
}

/// The lines of the members as the range has them: it may lie beside them or elsewhere.
std::vector<int> linesBeside(const MemberCells& members, const std::string& sheet, const SheetRange& range,
                             bool inRow, int firstNumber) {
  std::vector<int> lines = members.lines;
  const int first = inRow ? range.firstColumn : range.firstRow;
  const int last = first + (inRow ? range.columns : range.rows) - 1;
  const bool beside =
      members.sheet == sheet && members.inRow == inRow && first <= lines.front() && lines.front() <= last;
  if (!beside)
    for (int& line : lines) line += firstNumber - members.lines.front();
  return lines;
}

/// Whether the attribute can be a table of so many columns: its last index sets run along a row.
bool fitsRows(KSTTYPE& ks, int set, int count, int columns) {
  const int dimension = dimensionOf(ks, set);
  if (dimension == 1) return true;
  int inRow = 1, all = 1;
  bool fits = false;
  for (int i = dimension - 1; i >= 0; --i) {
    all *= memberCount(ks, at(ks, ks.sets.positionSets, at(ks, ks.sets.firstIndexSet, set) + i));
    fits = fits || columns == inRow || columns == all;
    inRow = all;
  }
  return fits || all != count;  // a set of chosen pairs has no rows
}

}  // namespace

std::string firstWithoutNumber(const SheetNumbers& numbers) {
  const SheetRange& range = numbers.range;
  for (int i = 0; i < range.rows * range.columns; ++i) {
    const Place place{range.firstRow + i / range.columns, range.firstColumn + i % range.columns};
    if (i >= std::ssize(numbers.places) || numbers.places[i] != place) return nameOf(place);
  }
  return {};
}

void keepPlaces(KSTTYPE& ks, int set, MemberCells places) {
  std::shared_ptr<PlacesOfSets>& kept = ks.objects->placesOfSets;
  if (kept == nullptr) kept = std::make_shared<PlacesOfSets>();
  kept->ofSet[set] = std::move(places);
}

void checkPlaces(KSTTYPE& ks, int attribute, int count, const std::string& workbook, SheetNumbers& numbers) {
  const std::vector<Place>& places = numbers.places;
  const int found = static_cast<int>(places.size());
  if (count < 1 || found < count) return;
  std::vector<int> rows = distinct(places, &Place::row), columns = distinct(places, &Place::column);
  const bool inRow = rows.size() == 1 && columns.size() > 1, isList = inRow || columns.size() == 1;
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  const PlacesOfSets* const kept = ks.objects->placesOfSets.get();
  const bool known = isList && kept != nullptr && kept->ofSet.contains(set) &&
                     std::ssize(kept->ofSet.at(set).lines) == count;
  if (known) {
    std::vector<int>& lines = inRow ? columns : rows;
    lines =
        linesBeside(kept->ofSet.at(set), workbook + numbers.range.sheet, numbers.range, inRow, lines.front());
  }

  std::string gap;
  for (int i = 0; i < count && gap.empty(); ++i) {
    const Place place{rows[i / columns.size()], columns[i % columns.size()]};
    if (places[i] != place) gap = nameOf(place);
  }
  const auto isBetween = [&](const Place& text) {
    return text.row >= places[0].row && text.column >= places[0].column &&
           text.row <= places[count - 1].row && text.column <= places[count - 1].column;
  };
  if (isList && !known)
    if (const auto text = std::ranges::find_if(numbers.texts, isBetween); text != numbers.texts.end())
      gap = nameOf(*text);

  const auto warn = [&](Warning warning, const std::string& cell) {
    const std::string name(nameAt(ks, ks.sets.attributeNames, attribute));
    const bool inLoop = ks.compiler.compiling == 0;
    if (inLoop && !ks.objects->warnedOf.insert(workbook + " " + name).second) return;
    setObjectText(ks, name);
    setInputText(ks, cell);
    showWarning(ks, warning);
  };
  const bool fits = isList || fitsRows(ks, set, count, static_cast<int>(columns.size()));
  if (found == count) {
    if (!gap.empty())
      warn(Warning::FiguresShifted, gap);
    else if (!fits)
      warn(Warning::BlockTurned, "");
    return;
  }
  // With a gap before them, or in a block of another width, it can't be told which ones are too many.
  const bool inOneGo =
      known || !isList ||
      places[count - 1].row + places[count - 1].column - places[0].row - places[0].column == count - 1;
  if (!gap.empty() || !fits || !inOneGo) return;
  warn(Warning::CellsLeftOver, nameOf(places[count]));
  numbers.values.resize(count);
  numbers.places.resize(count);
}

}  // namespace karst
