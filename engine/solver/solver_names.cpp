/*
 * Gives the solver library readable names for the generated model. The loader asks the library for
 * its own counts, collects column and row names in the library's order in two lists, and hands
 * over title, objective and both lists in one call. Names are either numbered ones or those of the
 * model's variables and rows. Failure of a library call yields 2, otherwise the result is 0.
 */
#include <algorithm>
#include <string>
#include <vector>

#include "engine/kernel/kernel.h"
#include "engine/reports/reports.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

// Counted without the closing zero byte, so an entry takes at most 800 bytes.
constexpr std::size_t LONGEST_NAME = 799;

/// Names one after the other, each ended by a zero byte.
class NameList {
 public:
  // Spaces go before the cut, so the length limit counts only characters that are kept.
  void add(std::string name) {
    std::erase(name, ' ');
    name.resize(std::min(name.size(), LONGEST_NAME));
    // The offset has to be taken before the text grows: "AB" and then "C" start at 0 and 3.
    starts_.push_back(text_.size());
    text_.append(name).push_back('\0');
  }
  // Pointers are made only on demand, since add may move the text; a further add makes the earlier
  // ones invalid.
  std::vector<const char*> pointers() const {
    std::vector<const char*> result;
    result.reserve(starts_.size());
    for (const std::size_t start : starts_) result.push_back(text_.data() + start);
    return result;
  }

 private:
  std::string text_;
  std::vector<std::size_t> starts_;
};

}  // namespace

int loadNames(KSTTYPE& ks, bool generic) {
  NBmodel* const model = ks.objects->solverModel;
  int columns = 0, constraints = 0;
  if (solverFailed(ks,
                   NBgetDimensions(model, &columns, &constraints, nullptr, nullptr, nullptr, nullptr, nullptr,
                                   nullptr, nullptr, nullptr, nullptr),
                   "NBgetDimensions"))
    return 2;
  if (ks.objects->matrix == nullptr) return 0;  // the library's model is none that was generated here
  const int dummy = ks.generated.dummyRow, fixed = ks.vars.fixedCount, objective = ks.rows.objectiveRow;

  NameList columnNames, rowNames;
  // Fixed variables hold the first positions, so column j is found at fixed + j; a dummy column is
  // the last one and is named separately.
  for (int j = 1; j <= columns - dummy; ++j)
    columnNames.add(generic ? numberedName("C", ks.generated.columnNameWidth, j)
                            : nameOfVariable(ks, at(ks, ks.vars.slotAtPosition, fixed + j)));
  if (dummy != 0)
    columnNames.add(generic ? numberedName("C", ks.generated.columnNameWidth, columns) : "<Dummy_Variable>");

  if (dummy != 0)
    rowNames.add(generic ? numberedName("R", ks.generated.rowNameWidth, 1) : "<Dummy_Constraint>");
  // The dummy row is the library's first row, so the count of named rows starts behind it.
  int number = dummy;
  for (int position = fixed + 1; position <= ks.rows.count && number < constraints; ++position) {
    const int row = at(ks, ks.rows.rowAtPosition, position);
    // The objective uses up no number: with it at the second of three positions, the others become
    // rows 1 and 2.
    if (row == objective) continue;
    ++number;
    rowNames.add(generic ? numberedName("R", ks.generated.rowNameWidth, number) : nameOfRow(ks, row));
  }

  // Those that @POSD has added.
  while (number < constraints) {
    ++number;
    rowNames.add(generic ? numberedName("R", ks.generated.rowNameWidth, number)
                         : "<Matrix_Row_" + std::to_string(number) + ">");
  }

  std::string title(modelTitle(ks).substr(0, LONGEST_NAME));
  std::replace(title.begin(), title.end(), ' ', '_');
  const std::string objectiveName = generic          ? "ROBJ"
                                    : objective != 0 ? nameOfRow(ks, objective)
                                                     : "<Dummy_Objective>";
  // The temporary pointer vectors live until this call has returned; the lists own the text behind
  // them.
  const int code =
      NBloadNameData(model, title.empty() ? nullptr : title.c_str(), objectiveName.c_str(), nullptr, nullptr,
                     nullptr, rowNames.pointers().data(), columnNames.pointers().data(), nullptr);
  return solverFailed(ks, code, "NBloadNameData") ? 2 : 0;
}

}  // namespace karst
