/*
 * Gathers the names under which a model is written as model text, either from the engine's own
 * tables (generatedNames) or from the solver library's model (readNames). Both fill an
 * EquivalentNames and hand it to NamePatcher, which makes the names valid and distinct in place.
 * With the option RCMPSN, readNames numbers columns and rows instead and needs no patching. Set
 * labels come first in readNames, so that both of its ways out have them.
 */
#include <algorithm>
#include <array>
#include <unordered_map>
#include <unordered_set>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/solver/equivalent_model.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

// The width has room for the prefix and the largest number: 120 names with prefix "C" get width 4.
// Numbers count from 1.
std::vector<std::string> genericNames(std::string_view prefix, int count) {
  const int width = static_cast<int>(prefix.size() + digitsOf(count).size());
  std::vector<std::string> names(count);
  for (int k = 0; k < count; ++k) names[k] = numberedName(prefix, width, k + 1);
  return names;
}

// The text holds `count` names one after the other, each ended by a zero character. The assignment
// copies up to that zero, and the step of size + 1 passes it: after "X1" the next name starts 3
// characters on. An empty name takes up just its zero.
std::vector<std::string> split(const char* text, int count) {
  std::vector<std::string> names(count);
  for (std::string& name : names) {
    name = text;
    text += name.size() + 1;
  }
  return names;
}

/// Makes valid names of names that solvers take. Variables and rows share their names in the modelling
/// language, and it doesn't tell x1 from X1: of several that come out alike, only one stays without a suffix.
class NamePatcher {
 public:
  explicit NamePatcher(EquivalentNames& names) : names_(names) {}

  // taken_ holds views into the strings of names_, so a string must not change or move once it is
  // in there. That is why names are made valid before the first insertion, and why only a name
  // whose insertion failed is changed later.
  void run() {
    const std::size_t columns = names_.columns.size();
    std::vector<std::string*> all;
    all.reserve(columns + names_.rows.size() + names_.cones.size() + 1);
    taken_.reserve(all.capacity());
    for (std::string& name : names_.columns) all.push_back(&name);
    for (std::string& name : names_.rows) all.push_back(&name);
    for (std::string& name : names_.cones) all.push_back(&name);
    if (!names_.objective.empty()) all.push_back(&names_.objective);

    std::vector<char> changed(all.size());
    for (std::size_t k = 0; k < all.size(); ++k) changed[k] = makeValidName(*all[k], true);
    // Names that were valid before come first.
    for (const bool patched : {false, true})
      for (std::size_t k = 0; k < all.size(); ++k)
        if (changed[k] == patched && !taken_.insert(*all[k]).second) clashing_.push_back(k);
    // Suffixes wait until the names without a clash are all in taken_; otherwise a new X_2 could
    // take the place of a valid X_2 further down the list.
    for (const std::size_t k : clashing_) {
      makeUnique(*all[k]);
      changed[k] = true;
    }
    // Labels come last and so give way to columns, rows and cones. A label that changes here isn't
    // counted as patched.
    for (std::vector<std::string>* labels : {&names_.sets, &names_.differentSets, &names_.matrices})
      for (std::string& label : *labels)
        if (!taken_.insert(label).second) makeUnique(label);
    names_.patchedColumns = static_cast<int>(std::count(changed.begin(), changed.begin() + columns, 1));
    // What follows the columns in the list counts as rows, and that includes cones and the
    // objective.
    names_.patchedRows = static_cast<int>(std::count(changed.begin() + columns, changed.end(), 1));
  }

 private:
  // The first name to clash gets _2, as the one without a suffix counts as number 1. lastSuffix_
  // remembers where to go on, so a third X starts at X_3 rather than trying X_2 again.
  void makeUnique(std::string& name) {
    for (int& number = lastSuffix_[name];;) {
      const std::string suffix = "_" + std::to_string(++number + 1);
      // The stem is cut, not the suffix, so that the result never exceeds sizeof(Name) characters.
      std::string attempt = name.substr(0, sizeof(Name) - suffix.size()) + suffix;
      if (taken_.contains(attempt)) continue;
      name = std::move(attempt);
      // Inserted after the move, because the view has to point into the name itself and not into
      // the local attempt.
      taken_.insert(name);
      return;
    }
  }

  EquivalentNames& names_;
  std::unordered_set<std::string_view> taken_;  ///< in the lists of names themselves
  std::unordered_map<std::string, int> lastSuffix_;
  std::vector<std::size_t> clashing_;
};

/// Labels for the sets that the solver library holds without one.
void numberSets(KSTTYPE& ks, EquivalentNames& names) {
  int sets = 0, different = 0;
  requireLibrary(
      ks, NBgetSETSData(ks.objects->solverModel, &sets, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
      "NBgetSetsData");
  requireLibrary(
      ks, NBgetALLDIFFData(ks.objects->solverModel, &different, nullptr, nullptr, nullptr, nullptr, nullptr),
      "NBgetALLDIFFData");
  for (int set = 1; set <= sets; ++set) names.sets.push_back("SET" + digitsOf(set));
  // Numbers go on after those of the other sets: with 2 sets and 1 ALLDIFF set, the labels are
  // SET1, SET2 and then SET3.
  for (int set = 1; set <= different; ++set) names.differentSets.push_back("SET" + digitsOf(sets + set));
}

std::vector<std::string> labelsOf(KSTTYPE& ks, const NameTable& table, int count) {
  std::vector<std::string> labels;
  for (int set = 1; set <= count; ++set) labels.emplace_back(nameAt(ks, table, set));
  return labels;
}

}  // namespace

EquivalentNames generatedNames(KSTTYPE& ks, int columns, int rows) {
  EquivalentNames names;
  names.columns.resize(columns);
  names.rows.resize(rows);
  for (int j = 0; j < columns; ++j) names.columns[j] = nameInModelText(nameOfColumn(ks, j));
  for (int row = 0; row < rows; ++row) {
    // A row before dummyRow, or one for which generatedRowOf finds nothing, asks for a name by a
    // number beyond the engine's own rows: with 10 of these, row 2 asks for number 13.
    const int own = row < ks.generated.dummyRow ? 0 : generatedRowOf(ks, row);
    names.rows[row] = nameInModelText(nameOfRow(ks, own > 0 ? own : ks.rows.count + 1 + row));
  }
  names.objective = nameInModelText(nameOfRow(ks, ks.rows.objectiveRow));
  const Declarations& declared = ks.generated.declared;
  names.sets = labelsOf(ks, ks.compiler.variableSets, declared.setTypes.count);
  names.differentSets = labelsOf(ks, declared.differentSets, declared.differentSets.names.count);
  for (int k = 1; k <= ks.compiler.posdAttributes.count; ++k) {
    const std::string matrix(nameAt(ks, ks.sets.attributeNames, at(ks, ks.compiler.posdAttributes, k)));
    // LoadedRows::writeMatrix reads three names by their place, so this order must stay: matrix,
    // element, side.
    for (const char* part : {"", "_ELEMENT", "_SIDE"}) names.matrices.push_back(matrix + part);
  }
  NamePatcher(names).run();
  return names;
}

EquivalentNames readNames(KSTTYPE& ks, int columns, int rows) {
  EquivalentNames names;
  numberSets(ks, names);
  NBmodel* const model = ks.objects->solverModel;
  int cones = 0;
  requireLibrary(ks, NBgetInfo(model, NB_INFO_CONES, &cones), "NBgetInfo");
  if (integerOption(ks, opt::RCMPSN) != 0) {
    names.objective = "ROBJ";
    names.columns = genericNames("C", columns);
    // Cones are numbered on from the rows: 3 rows and 2 cones give five names, of which the last
    // two move to the cones before the rows are cut back to 3.
    names.rows = genericNames("R", rows + cones);
    names.cones.assign(names.rows.begin() + rows, names.rows.end());
    names.rows.resize(rows);
    return names;
  }
  int columnLength = 0, rowLength = 0;
  requireLibrary(ks,
                 NBgetDimensions(model, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                 nullptr, &columnLength, &rowLength, nullptr),
                 "NBgetDimensions", msg::ModelUnreadable);
  std::array<char, 256> title{}, objective{};
  std::string columnText(columnLength, '\0'), rowText(rowLength, '\0');
  requireLibrary(ks,
                 NBgetNameData(model, title.data(), objective.data(), nullptr, nullptr, nullptr, nullptr,
                               rowText.data(), nullptr, columnText.data()),
                 "NBgetNameData", msg::ModelUnreadable);
  names.title = title.data();
  names.objective = objective.data();
  names.columns = split(columnText.data(), columns);
  names.rows = split(rowText.data(), rows);
  for (int cone = 0; cone < cones; ++cone) {
    std::array<char, 256> name{};
    requireLibrary(ks, NBgetConeNamei(model, cone, name.data()), "NBgetConeNamei");
    names.cones.emplace_back(name.data());
  }
  NamePatcher(names).run();
  return names;
}

}  // namespace karst
