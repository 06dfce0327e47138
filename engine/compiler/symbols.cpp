/*
 * Finds out what a name stands for and enters new variables and rows. The tables are searched in a
 * fixed order, and the first one that knows the name decides, which settles what hides what. The
 * functions that add return the new entry's number, counted from 1, so that 0 is free to report a
 * lack of memory. A row also records the sets of the loops around it in a shared list.
 */
#include <algorithm>
#include <utility>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"

namespace karst {
namespace {

int findIndexName(const IndexNames& indices, std::string_view name) {
  for (int i = indices.count; i > 0; --i)
    if (trimmed(indices.name[i - 1]) == name) return i;
  return 0;
}

}  // namespace

Symbol findSymbol(KSTTYPE& ks, std::string_view name, int& index) {
  // Cuts the name at a blank or null character and to the length of a stored name. The length 2 is
  // spelled out because the null character would otherwise end the list of characters.
  name = name.substr(0, std::min(name.find_first_of(std::string_view(" \0", 2)), sizeof(Name)));
  // A parameter hides what the model calls by the same name.
  const std::pair<Symbol, const NameTable&> before[] = {{Symbol::Parameter, ks.compiler.parameters},
                                                        {Symbol::Set, ks.sets.setNames}};
  const std::pair<Symbol, const NameTable&> after[] = {{Symbol::Attribute, ks.sets.attributeNames},
                                                       {Symbol::Variable, ks.vars.names},
                                                       {Symbol::Row, ks.rows.names},
                                                       {Symbol::Submodel, ks.compiler.submodels},
                                                       {Symbol::Procedure, ks.compiler.procedures}};
  const auto isIn = [&](const NameTable& table) {
    return table.names.count > 0 && (index = findName(ks, table, name)) > 0;
  };
  for (const auto& [symbol, table] : before)
    if (isIn(table)) return symbol;
  // Index names rank below parameters and sets but above all that the model itself names.
  if ((index = findIndexName(ks.compiler.indices, name)) > 0) return Symbol::Index;
  for (const auto& [symbol, table] : after)
    if (isIn(table)) return symbol;
  // Parser::indexName stores this 0 as the mark of a name that repeats no other.
  index = 0;
  return Symbol::None;
}

int addVariable(KSTTYPE& ks, std::string_view name) {
  Variables& vars = ks.vars;
  // Room is reserved first, so that a failure there leaves no name without a slot.
  if (!reserveSlots(ks, 1) || !addName(ks, vars.names, name)) return 0;
  const int variable = ++vars.scalarCount;
  at(ks, vars.variableStatus, variable) = VARIABLE_ORDINARY;
  if (ks.stochastic.stageCount >= 0) {
    at(ks, vars.variableStage, variable) = LARGEST_CAPACITY;
    at(ks, vars.variableStageSource, variable) = 0;
  }
  return variable;
}

int addRowName(KSTTYPE& ks, std::string_view name, std::span<const int> loopSets) {
  CompilerLists& lists = ks.compiler;
  if (!addName(ks, ks.rows.names, name)) return 0;
  const int row = ks.rows.names.names.count;
  // Row 1 brings room for 64 rows, row 65 for 128. The capacity is noted only after both lists
  // have grown, so after a failure it still fits the shorter one.
  if (row > lists.rowIndexCapacity) {
    const int capacity = std::max(64, 2 * lists.rowIndexCapacity);
    if (resize(ks, lists.rowIndexStart, capacity) > 0 || resize(ks, lists.rowIndexCount, capacity) > 0)
      return 0;
    lists.rowIndexCapacity = capacity;
  }
  // Must be read before the sets are appended, which moves the count.
  const int first = lists.rowIndexSets.count + 1;
  const int indices = addRowIndexSets(ks, loopSets);
  if (indices < 0) return 0;
  at(ks, lists.rowIndexStart, row) = first;
  at(ks, lists.rowIndexCount, row) = indices;
  return row;
}

}  // namespace karst
