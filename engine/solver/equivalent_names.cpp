#include <array>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/solver/equivalent_model.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

std::vector<std::string> genericNames(std::string_view prefix, int count) {
  const int width = static_cast<int>(prefix.size() + INTTOTXT(count).size());
  std::vector<std::string> names(count);
  for (int k = 0; k < count; ++k) names[k] = PADNUMTXT(prefix, width, k + 1);
  return names;
}

std::vector<std::string> split(const char* text, int count) {
  std::vector<std::string> names(count);
  for (std::string& name : names) {
    name = text;
    text += name.size() + 1;
  }
  return names;
}

/// Makes valid names of them; how many have changed.
int PATCHNAMES(std::vector<std::string>& names) {
  int changed = 0;
  for (std::string& name : names) changed += SANITIZENAME(name, true);
  return changed;
}

}  // namespace

EquivalentNames readNames(KSTTYPE& ks, int columns, int rows) {
  EquivalentNames names;
  if (integerOption(ks, opt::RCMPSN) != 0) {
    names.objective = "ROBJ";
    names.columns = genericNames("C", columns);
    names.rows = genericNames("R", rows);
    return names;
  }
  NBmodel* const model = ks.objects->solverModel;
  int columnLength = 0, rowLength = 0;
  requireLibrary(ks,
                 NBgetDimensions(model, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                 nullptr, &columnLength, &rowLength, nullptr),
                 "NBgetDimensions", EXTRACTION_FAILED);
  std::array<char, 256> title{}, objective{};
  std::string columnText(columnLength, '\0'), rowText(rowLength, '\0');
  requireLibrary(ks,
                 NBgetNameData(model, title.data(), objective.data(), nullptr, nullptr, nullptr, nullptr,
                               rowText.data(), nullptr, columnText.data()),
                 "NBgetNameData", EXTRACTION_FAILED);
  names.title = title.data();
  names.objective = objective.data();
  names.columns = split(columnText.data(), columns);
  names.rows = split(rowText.data(), rows);
  names.patchedColumns = PATCHNAMES(names.columns);
  names.patchedRows = PATCHNAMES(names.rows) + SANITIZENAME(names.objective, true);
  return names;
}

}  // namespace karst
