/*
 * Writes as model text what the loaded model says of its columns outside the rows: types, bounds,
 * semicontinuous ranges, sets and all-different groups. Types and bounds are read once, by the
 * constructor; the rest is fetched from the library by the method that writes it. The writers
 * share one ModelLines and end its line when done. Columns and sets are named by their library
 * numbers, so the names must have been read from the same model.
 */
#include <algorithm>

#include "engine/kernel/engine_objects.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/solver/equivalent_model.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

std::string quoted(const std::string& label) {
  // Apostrophes are the usual quotes; a label that contains one, such as A'B, is put in double
  // quotes.
  const char quote = label.find('\'') == std::string::npos ? '\'' : '"';
  return quote + label + quote;
}

}  // namespace

// A value beyond the library's infinity is written as that infinity, so the text holds a finite
// number.
std::string boundText(double value) {
  return numberInModelText(std::clamp(value, -NB_INFINITY, NB_INFINITY));
}

ColumnDeclarations::ColumnDeclarations(KSTTYPE& ks, const EquivalentNames& names, ModelLines& lines)
    : ks_(ks), model_(ks.objects->solverModel), names_(names), lines_(lines) {
  // The number of columns is asked first, as the arrays have to be sized before the library fills
  // them. A failure here or in reading the types is reported as an unreadable model, which
  // writeEquivalentModel turns into a status of its own.
  int columns = 0;
  requireLibrary(ks_,
                 NBgetDimensions(model_, &columns, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                 nullptr, nullptr, nullptr, nullptr),
                 "NBgetDimensions", msg::ModelUnreadable);
  types_.resize(columns);
  lower_.resize(columns);
  upper_.resize(columns);
  requireLibrary(ks_, NBgetVarType(model_, types_.data()), "NBgetVarType", msg::ModelUnreadable);
  requireLibrary(ks_,
                 NBgetLPData(model_, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                             nullptr, lower_.data(), upper_.data()),
                 "NBgetLPData");
}

void ColumnDeclarations::putType(std::size_t column) {
  const char type = types_[column];
  // A column of another type gets no statement.
  if (type == 'B' || type == 'I')
    lines_.putStatement((type == 'B' ? " @BIN( " : " @GIN( ") + names_.columns[column] + ");");
}

/// Leaves out the bounds that the reader of the text gives such a variable anyway.
void ColumnDeclarations::putBounds(std::size_t column) {
  const double lower = lower_[column], upper = upper_[column];
  const bool nonnegative = integerOption(ks_, opt::NONNEG) != 0, unbounded = upper >= NB_INFINITY;
  // @BIN already implies 0 and 1. A binary variable fixed at 1 doesn't match and gets its bounds
  // written.
  if (types_[column] == 'B' && lower == 0 && upper == 1) return;
  // With NONNEG on, a variable without bounds in the text runs from 0 to infinity; with it off, it
  // is free. So a lower bound of 0 without an upper one is left out in the first case and written
  // with @BND in the second.
  if (unbounded && (nonnegative ? lower == 0 : lower <= -NB_INFINITY)) return;
  const std::string& name = names_.columns[column];
  // Reached by a free variable only with NONNEG on, as the test above has dealt with it otherwise.
  if (unbounded && lower <= -NB_INFINITY)
    lines_.putStatement(" @FREE( " + name + ");");
  else
    lines_.putStatement(" @BND( " + boundText(lower) + ", " + name + ", " + boundText(upper) + ");");
}

void ColumnDeclarations::writeTypes() {
  for (std::size_t j = 0; j < types_.size(); ++j) putType(j);
  lines_.endLine();
}

void ColumnDeclarations::writeBounds() {
  for (std::size_t j = 0; j < types_.size(); ++j) putBounds(j);
  lines_.endLine();
}

// Keeps the type and the bounds of a column next to each other, where the two methods above write
// them as separate groups.
void ColumnDeclarations::writeTypesAndBounds() {
  for (std::size_t j = 0; j < types_.size(); ++j) {
    putType(j);
    putBounds(j);
  }
  lines_.endLine();
}

void ColumnDeclarations::writeSemicontinuous() {
  int count = 0;
  requireLibrary(ks_, NBgetSemiContData(model_, &count, nullptr, nullptr, nullptr), "NBgetSemiContData");
  std::vector<int> columns(count);
  std::vector<double> lower(count), upper(count);
  requireLibrary(ks_, NBgetSemiContData(model_, nullptr, columns.data(), lower.data(), upper.data()),
                 "NBgetSemiContData");
  // The arrays run over the semicontinuous columns alone: k picks the entry, and columns[k] the
  // column whose name is written.
  for (int k = 0; k < count; ++k)
    lines_.putStatement(" @SEMIC( " + boundText(lower[k]) + ", " + names_.columns[columns[k]] + ", " +
                        boundText(upper[k]) + ");");
  lines_.endLine();
}

void ColumnDeclarations::putMember(std::string_view function, const std::string& set, int column) {
  lines_.putStatement(" " + std::string(function) + "( " + quoted(set) + ", " + names_.columns[column] +
                      ");");
}

void ColumnDeclarations::writeSets() {
  constexpr std::string_view functions[] = {"@SOS1", "@SOS2", "@SOS3", "@CARD"};
  // Set types are small numbers, not letters, and count from one: type 3 takes functions[2], which
  // is @SOS3, and type 4 is @CARD. A type outside 1 to 4 would index past the names.
  constexpr int cardinality = 4;
  int sets = 0, members = 0;
  requireLibrary(ks_, NBgetSETSData(model_, &sets, &members, nullptr, nullptr, nullptr, nullptr, nullptr),
                 "NBgetSetsData");
  std::string types(sets, '\0');
  std::vector<int> limits(sets), counts(sets), starts(sets + 1), columns(members);
  requireLibrary(ks_,
                 NBgetSETSData(model_, nullptr, nullptr, types.data(), limits.data(), counts.data(),
                               starts.data(), columns.data()),
                 "NBgetSetsData");
  for (int set = 0; set < sets; ++set) {
    const std::string& label = names_.sets[set];
    // The members of the sets lie one behind another in columns. A set with start 5 and count 3
    // owns entries 5 to 7.
    for (int k = 0; k < counts[set]; ++k)
      putMember(functions[types[set] - 1], label, columns[starts[set] + k]);
    // The limit goes in a statement of its own, after the members have been put in the set.
    if (types[set] == cardinality)
      lines_.putStatement(" @CARD( " + quoted(label) + ", " + digitsOf(limits[set]) + ");");
  }
  lines_.endLine();
}

void ColumnDeclarations::writeDifferent() {
  // The number of sets is taken from the names, not asked of the library, so it sizes the arrays
  // that the library fills next.
  const int sets = static_cast<int>(names_.differentSets.size());
  std::vector<int> counts(sets), lowest(sets), highest(sets), starts(sets + 1);
  requireLibrary(
      ks_,
      NBgetALLDIFFData(model_, nullptr, counts.data(), lowest.data(), highest.data(), starts.data(), nullptr),
      "NBgetALLDIFFData");
  // The call above gives no total, so it is added up: counts of 3 and 4 make room for 7 members.
  int members = 0;
  for (const int count : counts) members += count;
  std::vector<int> columns(members);
  requireLibrary(ks_, NBgetALLDIFFData(model_, nullptr, nullptr, nullptr, nullptr, nullptr, columns.data()),
                 "NBgetALLDIFFData");
  for (int set = 0; set < sets; ++set) {
    const std::string& label = names_.differentSets[set];
    // The range is left out when it is 1 to the number of members. Four members with values 1 to 4
    // need no statement; with 0 to 3 they get one.
    if (lowest[set] != 1 || highest[set] != counts[set])
      lines_.putStatement(" @ALLDIFF( " + quoted(label) + ", " + digitsOf(lowest[set]) + ", " +
                          digitsOf(highest[set]) + ");");
    for (int k = 0; k < counts[set]; ++k) putMember("@ALLDIFF", label, columns[starts[set] + k]);
  }
  lines_.endLine();
}

}  // namespace karst
