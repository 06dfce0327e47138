#include <algorithm>
#include <cmath>

#include "engine/kernel/engine_objects.h"
#include "engine/kernel/host.h"
#include "engine/kernel/number_text.h"
#include "engine/solver/equivalent_model.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

class DeclarationWriter {
 public:
  DeclarationWriter(KSTTYPE& ks, const std::vector<std::string>& names, ModelLines& lines)
      : ks_(ks), model_(ks.objects->solverModel), names_(names), lines_(lines) {}

  void writeTypes();
  void writeBounds();
  void writeSemicontinuous();
  void writeSets();
  void writeDifferent();

 private:
  static std::string number(double value) {
    const double limited = std::clamp(value, -NB_INFINITY, NB_INFINITY);
    return (limited < 0 ? "-" : "") + numberText(std::abs(limited));
  }
  void putMember(std::string_view function, int set, int column) {
    lines_.put(" " + std::string(function) + "( 'SET" + digitsOf(set) + "', " + names_[column] + ");");
  }

  KSTTYPE& ks_;
  NBmodel* const model_;
  const std::vector<std::string>& names_;
  ModelLines& lines_;
  int sets_ = 0;  ///< labels that are taken
};

void DeclarationWriter::writeTypes() {
  std::string types(names_.size(), 'C');
  requireLibrary(ks_, NBgetVarType(model_, types.data()), "NBgetVarType", msg::ModelUnreadable);
  for (std::size_t j = 0; j < names_.size(); ++j)
    if (types[j] == 'B' || types[j] == 'I')
      lines_.put((types[j] == 'B' ? " @BIN( " : " @GIN( ") + names_[j] + ");");
  lines_.endLine();
}

void DeclarationWriter::writeBounds() {
  std::vector<double> lower(names_.size()), upper(names_.size());
  requireLibrary(ks_,
                 NBgetLPData(model_, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                             nullptr, lower.data(), upper.data()),
                 "NBgetLPData");
  for (std::size_t j = 0; j < names_.size(); ++j) {
    const bool unbounded = upper[j] >= NB_INFINITY;
    if (unbounded && lower[j] == 0) continue;
    if (unbounded && lower[j] <= -NB_INFINITY)
      lines_.put(" @FREE( " + names_[j] + ");");
    else
      lines_.put(" @BND( " + number(lower[j]) + ", " + names_[j] + ", " + number(upper[j]) + ");");
  }
  lines_.endLine();
}

void DeclarationWriter::writeSemicontinuous() {
  int count = 0;
  requireLibrary(ks_, NBgetSemiContData(model_, &count, nullptr, nullptr, nullptr), "NBgetSemiContData");
  std::vector<int> columns(count);
  std::vector<double> lower(count), upper(count);
  requireLibrary(ks_, NBgetSemiContData(model_, nullptr, columns.data(), lower.data(), upper.data()),
                 "NBgetSemiContData");
  for (int k = 0; k < count; ++k)
    lines_.put(" @SEMIC( " + number(lower[k]) + ", " + names_[columns[k]] + ", " + number(upper[k]) + ");");
  lines_.endLine();
}

void DeclarationWriter::writeSets() {
  constexpr std::string_view functions[] = {"@SOS1", "@SOS2", "@SOS3", "@CARD"};
  constexpr int cardinality = 4;
  int members = 0;
  requireLibrary(ks_, NBgetSETSData(model_, &sets_, &members, nullptr, nullptr, nullptr, nullptr, nullptr),
                 "NBgetSetsData");
  std::string types(sets_, '\0');
  std::vector<int> limits(sets_), counts(sets_), starts(sets_ + 1), columns(members);
  requireLibrary(ks_,
                 NBgetSETSData(model_, nullptr, nullptr, types.data(), limits.data(), counts.data(),
                               starts.data(), columns.data()),
                 "NBgetSetsData");
  for (int set = 0; set < sets_; ++set) {
    const int type = types[set];
    for (int k = 0; k < counts[set]; ++k) putMember(functions[type - 1], set + 1, columns[starts[set] + k]);
    if (type == cardinality)
      lines_.put(" @CARD( 'SET" + digitsOf(set + 1) + "', " + digitsOf(limits[set]) + ");");
  }
  lines_.endLine();
}

/// Sets whose members must all differ.
void DeclarationWriter::writeDifferent() {
  int sets = 0;
  requireLibrary(ks_, NBgetALLDIFFData(model_, &sets, nullptr, nullptr, nullptr, nullptr, nullptr),
                 "NBgetALLDIFFData");
  std::vector<int> counts(sets), starts(sets + 1);
  requireLibrary(ks_,
                 NBgetALLDIFFData(model_, nullptr, counts.data(), nullptr, nullptr, starts.data(), nullptr),
                 "NBgetALLDIFFData");
  int members = 0;
  for (const int count : counts) members += count;
  std::vector<int> columns(members);
  requireLibrary(ks_, NBgetALLDIFFData(model_, nullptr, nullptr, nullptr, nullptr, nullptr, columns.data()),
                 "NBgetALLDIFFData");
  for (int set = 0; set < sets; ++set)
    for (int k = 0; k < counts[set]; ++k) putMember("@ALLDIFF", sets_ + set + 1, columns[starts[set] + k]);
  lines_.endLine();
}

}  // namespace

void writeDeclarations(KSTTYPE& ks, const std::vector<std::string>& columns, ModelLines& lines) {
  DeclarationWriter writer(ks, columns, lines);
  writer.writeTypes();
  KSBUPDT(12);
  writer.writeBounds();
  KSBUPDT(13);
  writer.writeSemicontinuous();
  KSBUPDT(14);
  writer.writeSets();
  writer.writeDifferent();
}

}  // namespace karst
