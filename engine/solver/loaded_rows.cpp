/*
 * Reads rows, cones and matrices out of the solver library's model and writes them as statements
 * of model text. A row comes either as terms, linear and quadratic, or as instruction code when it
 * is nonlinear or has random variables; read() decides which, and write() follows it. The code of
 * the whole model is fetched once and kept, with the objective as row -1. Library errors leave as
 * exceptions through requireLibrary, so the routines don't pass codes back. The free functions at
 * the end supply names for columns and make them fit the language.
 */
#include "engine/solver/loaded_rows.h"

#include <cmath>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/solver/code_text.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {

// After a failure this doesn't return, so callers can use the results of the library call without
// a check.
void requireLibrary(KSTTYPE& ks, int code, std::string_view routine, int message) {
  if (solverFailed(ks, code, routine)) throw LoadedModelFault{message};
}

LoadedRows::LoadedRows(KSTTYPE& ks, ColumnName nameOf)
    : ks_(ks), model_(ks.objects->solverModel), nameOf_(std::move(nameOf)) {
  int inRows = 0, inObjective = 0;
  requireLibrary(ks,
                 NBgetDimensions(model_, &columns_, &rows_, nullptr, nullptr, &quadraticTerms_, nullptr,
                                 &inRows, &inObjective, nullptr, nullptr, nullptr),
                 "NBgetDimensions", msg::ModelUnreadable);
  codedObjective_ = inObjective > 0;
  // Models that are purely linear or quadratic skip the code; an empty start_ then tells the other
  // routines that there is none.
  if (inRows + inObjective > 0 || ks.stochastic.randomCount > 0) readCode();
}

void LoadedRows::readCode() {
  int words = 0, numbers = 0;
  requireLibrary(ks_, NBgetInfo(model_, NB_INFO_CODE_WORDS, &words), "NBgetInfo");
  if (words == 0) return;
  requireLibrary(ks_, NBgetInfo(model_, NB_INFO_NUMBERS, &numbers), "NBgetInfo");
  words_.resize(words);
  numbers_.resize(numbers);
  // Entry 0 belongs to the objective and entry r + 1 to row r, so row -1 needs no special case.
  // The library wants the two apart, hence the pointers to entry 0 and entry 1 below.
  start_.resize(rows_ + 1);
  length_.resize(rows_ + 1);
  requireLibrary(
      ks_,
      NBgetInstruct(model_, nullptr, nullptr, nullptr, words_.data(), numbers_.data(), nullptr, start_.data(),
                    length_.data(), start_.data() + 1, length_.data() + 1, nullptr, nullptr),
      "NBgetInstruct");
}

void LoadedRows::traceCode() {
  for (std::size_t k = 0; k < numbers_.size(); ++k) {
    if (k == 0) writeLine(ks_, " CONSTANT LIST: ");
    writeLine(ks_, "   " + std::to_string(k + 1) + ". " + numberText(numbers_[k]));
  }
  // Starts after the objective's entry, so only constraints are listed. Words are numbered from 1
  // across the whole code: a row that starts at word 40 begins with 41.
  for (std::size_t row = 1; row < start_.size(); ++row) {
    writeLine(ks_, " BEGIN I-LIST: " + std::to_string(row));
    for (int k = 0; k < length_[row]; ++k)
      writeLine(ks_,
                "   " + std::to_string(start_[row] + k + 1) + ". " + std::to_string(words_[start_[row] + k]));
  }
}

bool LoadedRows::hasRandomVariables(int row) const {
  if (start_.empty()) return false;
  const auto words = std::span<const int>(words_).subspan(start_[row + 1], length_[row + 1]);
  // Goes by whole instructions, since an operand could have the same number as PUSHRNDV.
  for (std::size_t position = 0; position < words.size();) {
    const ScalarInstruction i = readScalarInstruction(words, position);
    if (i.code == ScalarCode::PUSHRNDV) return true;
    position = i.next();
  }
  return false;
}

/// A diagonal coefficient is stored doubled.
void LoadedRows::addQuadraticTerms(int row, std::vector<Term>& terms) {
  if (quadraticTerms_ == 0) return;
  int count = 0;
  // The first call gets just the count, which sizes the arrays for the second.
  requireLibrary(ks_, NBgetQCDatai(model_, row, &count, nullptr, nullptr, nullptr), "NBgetQCDatai");
  std::vector<int> first(count), second(count);
  std::vector<double> coefficients(count);
  requireLibrary(ks_, NBgetQCDatai(model_, row, nullptr, first.data(), second.data(), coefficients.data()),
                 "NBgetQCDatai");
  // For 3 * X ^ 2 the library holds 6 with X as both columns, and 3 is what goes into the term; a
  // product of two different columns keeps its coefficient.
  for (int k = count - 1; k >= 0; --k)
    terms.push_back({first[k] == second[k] ? coefficients[k] / 2 : coefficients[k], first[k], second[k]});
}

LoadedRows::Row LoadedRows::readObjective() {
  Row row;
  std::vector<double> costs(columns_);
  requireLibrary(ks_,
                 NBgetLPData(model_, &sense_, &row.constant, costs.data(), nullptr, nullptr, nullptr, nullptr,
                             nullptr, nullptr, nullptr, nullptr),
                 "NBgetLPData");
  row.coded = codedObjective_;
  for (int column = 0; column < columns_; ++column)
    if (costs[column] != 0) row.terms.push_back({costs[column], column, -1});
  return row;
}

LoadedRows::Row LoadedRows::read(int index) {
  Row row = index < 0 ? readObjective() : readLinear(index);
  // A linear row with random variables becomes coded too, because its terms can't express them.
  // Code describes the row completely, so quadratic terms are added only without it.
  row.coded |= hasRandomVariables(index);
  if (!row.coded) addQuadraticTerms(index, row.terms);
  return row;
}

// A constant alone is enough to count as an objective.
bool LoadedRows::hasObjective() {
  const Row objective = read(-1);
  return objective.coded || !objective.terms.empty() || objective.constant != 0;
}

LoadedRows::Row LoadedRows::readLinear(int index) {
  Row row;
  char nonlinear = '\0';
  requireLibrary(ks_, NBgetConstraintDatai(model_, index, &row.type, &nonlinear, &row.constant),
                 "NBgetConstraintDatai");
  row.coded = nonlinear != '\0';
  // Loads the code late if the constructor saw no reason to. A coded row returns without terms.
  if (row.coded && start_.empty()) readCode();
  if (row.coded) return row;
  int count = 0;
  requireLibrary(ks_, NBgetLPConstraintDatai(model_, index, nullptr, nullptr, &count, nullptr, nullptr),
                 "NBgetLPConstraintDatai");
  std::vector<int> columns(count);
  std::vector<double> coefficients(count);
  requireLibrary(
      ks_,
      NBgetLPConstraintDatai(model_, index, nullptr, nullptr, nullptr, columns.data(), coefficients.data()),
      "NBgetLPConstraintDatai");
  for (int k = 0; k < count; ++k)
    if (coefficients[k] != 0) row.terms.push_back({coefficients[k], columns[k], -1});
  return row;
}

std::string_view LoadedRows::relation(int row, char type) {
  int property = NB_PROPERTY_NONE;
  const int code = NBgetConstraintProperty(model_, row, &property);
  // A row without a known property is no error: `property` keeps its initial value, and the plain
  // sign results.
  if (code != NB_ERR_NO_PROPERTY) requireLibrary(ks_, code, "NBgetConstraintProperty");
  if (type == 'G') return property == NB_PROPERTY_CONCAVE ? " >C=" : " >=";
  const bool convex = property == NB_PROPERTY_CONVEX;
  if (type == 'L') return convex ? " <C=" : " <=";
  return convex ? " =C=" : " =";
}

void LoadedRows::putCode(ModelLines& lines, int row, std::string_view relation) {
  const std::span<const int> words(words_);
  const CodedRow code{words.subspan(start_[row + 1], length_[row + 1]), numbers_, relation};
  const CodeText text = codeAsText(code, [&](ScalarCode pushed, int column) {
    // Names of random variables follow those of the columns: with 10 columns, random variable 0
    // asks for name 10.
    return nameOf_(pushed == ScalarCode::PUSHRNDV ? columns_ + column : column);
  });
  // Empty text means an instruction that can't be expressed; its number goes into the message
  // before the throw.
  if (text.text.empty()) {
    ks_.message.number1 = text.unknownCode;
    throw LoadedModelFault{msg::UnsupportedCode};
  }
  lines.putWords(text.text);
}

void LoadedRows::putTerms(ModelLines& lines, const std::vector<Term>& terms) {
  // An empty sum still needs a left side for the relation.
  if (terms.empty()) lines.put(" 0");
  bool first = true;
  for (const Term& term : terms) {
    // A leading plus and a coefficient of 1 are left out: -1 for X and then 2.5 for X times Y come
    // out as - X + 2.5 * X * Y.
    std::string piece = term.coefficient < 0 ? " -" : first ? "" : " +";
    const double size = std::abs(term.coefficient);
    if (size != 1) piece += " " + numberInModelText(size);
    lines.put(piece);
    if (size != 1) lines.put(" *");
    lines.putName(nameOf_(term.column));
    if (term.other >= 0) {
      lines.put(" *");
      lines.putName(nameOf_(term.other));
    }
    first = false;
  }
}

void LoadedRows::write(ModelLines& lines, int index, std::string_view name) {
  // Has to come before the choice of MAX or MIN, because reading the objective is what sets
  // sense_.
  const Row row = read(index);
  const bool objective = index < 0;
  if (!name.empty()) lines.put("[" + std::string(name) + "]");
  if (objective) lines.put(sense_ < 0 ? " MAX=" : " MIN=");
  const std::string_view relation = objective ? "" : this->relation(index, row.type);
  const double constant = row.constant;
  if (row.coded) {
    putCode(lines, index, relation);
  } else {
    putTerms(lines, row.terms);
    lines.put(relation);
    // The constant is the right side of a constraint, where 0 must be written, but an added term
    // in the objective, where 0 is dropped and 5 needs its plus sign.
    if (!objective || constant != 0) {
      if (constant < 0)
        lines.put(" -");
      else if (objective)
        lines.put(" +");
      lines.put(" " + numberInModelText(std::abs(constant)));
    }
  }
  lines.put(";");
  lines.endLine();
}

// The first member, or the first two of a rotated cone, bound the squares of the rest. Members X,
// Y, Z give Y ^ 2 + Z ^ 2 - X ^ 2 <= 0, and with type R they give Z ^ 2 - 2 * X * Y <= 0. The cone
// must have at least as many members as heads.
void LoadedRows::writeCone(ModelLines& lines, int cone, std::string_view name) {
  char type = '\0';
  int count = 0;
  requireLibrary(ks_, NBgetConeDatai(model_, cone, &type, &count, nullptr), "NBgetConeDatai");
  std::vector<int> members(count);
  requireLibrary(ks_, NBgetConeDatai(model_, cone, nullptr, nullptr, members.data()), "NBgetConeDatai");
  const bool rotated = type == 'R';
  const int heads = rotated ? 2 : 1;
  if (!name.empty()) lines.put("[" + std::string(name) + "]");
  for (int k = heads; k < count; ++k) {
    if (k > heads) lines.put(rotated ? " + " : " +");
    lines.putName(nameOf_(members[k]));
    lines.put(" ^ 2");
  }
  lines.put(rotated ? " - 2 *" : " -");
  lines.putName(nameOf_(members[0]));
  lines.put(rotated ? " *" : " ^ 2");
  if (rotated) lines.putName(nameOf_(members[1]));
  lines.put(" <=");
  lines.put(" 0");
  lines.put(";");
  lines.endLine();
}

bool LoadedRows::isMatrix(int row) {
  // read() goes first because it may be what loads the code; words_ is looked at only for a coded
  // row.
  return read(row).coded && words_[start_[row + 1]] == static_cast<int>(ScalarCode::EP_POSD);
}

void LoadedRows::writeMatrix(ModelLines& lines, int row, std::span<const std::string> names) {
  // Code, order, count, and then column, row and column of each element.
  const auto words = std::span<const int>(words_).subspan(start_[row + 1], length_[row + 1]);
  const std::string &matrix = names[0], &element = names[1], &side = names[2];
  // The library counts rows and columns of the matrix from 0, the set from 1: an element at row 1,
  // column 0 becomes "2,1".
  const auto place = [&](std::size_t k, std::string_view between) {
    return digitsOf(words[k + 1] + 1).append(between) + digitsOf(words[k + 2] + 1);
  };
  lines.putWords(" SETS: " + side + " / 1.." + digitsOf(words[1]) + "/; " + element + "( " + side + ", " +
                 side + ") /");
  for (std::size_t k = 3; k < words.size(); k += 3) lines.put(" " + place(k, ","));
  lines.putWords("/: " + matrix + "; ENDSETS");
  lines.endLine();
  // Elements off the diagonal of a positive semidefinite matrix may be negative, so the attribute
  // is freed before its elements are tied to columns.
  lines.putStatement(" @FOR( " + element + ": @FREE( " + matrix + "));");
  for (std::size_t k = 3; k < words.size(); k += 3)
    lines.putStatement(" " + matrix + "( " + place(k, ", ") + ") = " + nameOf_(words[k]) + ";");
  lines.putStatement(" @POSD( " + matrix + ");");
  lines.endLine();
}

// Columns count from 0 and positions from 1, with the fixed variables first: with 3 of them,
// column 0 is position 4. Numbers from explicitCount on lead to names after totalCount, which is
// how random variables get theirs.
std::string nameOfColumn(KSTTYPE& ks, int column) {
  const int own = ks.vars.explicitCount;
  return nameOfVariable(ks, column < own ? at(ks, ks.vars.slotAtPosition, ks.vars.fixedCount + column + 1)
                                         : ks.vars.totalCount + column + 1 - own);
}

// "X( 1, 2)" becomes X_1_2, and "2B" becomes _2B. Different names can come out alike, which
// NamePatcher resolves afterwards.
std::string nameInModelText(std::string_view name) {
  std::string valid;
  // A reference, not a copy, because the address tells whether this is the first character.
  for (const char& c : name) {
    const bool digit = c >= '0' && c <= '9';
    if (c == ' ' || c == ')') continue;
    if (digit && &c == name.data()) valid += '_';
    valid += digit || (c >= 'A' && c <= 'Z') ? c : '_';
  }
  return valid;
}

}  // namespace karst
