/*
 * Holds parser actions for the title, submodels, procedures and two matrix functions. Each returns
 * GO_ON or the error that ends parsing, and records what it read in the compiler's lists. The
 * opening action, the name and the closing action of a part depend on each other through the
 * unit's fields and on the newest list entry being the open part.
 */
#include "engine//compiler/parser.h"
#include "engine/kernel/kernel.h"

// The model's header and title, submodels, procedures, @POSD and @DETERMINANT.

namespace karst {

Outcome Parser::title(std::string_view text) {
  return setTitle(ks, text) > 0 ? OutOfMemory : GO_ON;
}

Outcome Parser::openSubmodel() {
  // Submodels don't nest, so endSubmodel can take the last name in the list as the open one.
  if (unit.submodel || section != Section::None || unit.execute) return SubmodelMisplaced;
  if (parentheses > 0) return MissingRightParenthesis;
  if (!stack.empty()) return SyntaxError;
  unit.submodel = true;
  return GO_ON;
}

Outcome Parser::submodelName() {
  CompilerLists& lists = ks.compiler;
  int index;
  if (findSymbol(ks, in.name, index) != Symbol::None) return NameNotUnique;
  if (!addName(ks, lists.submodels, in.name)) return OutOfMemory;
  if (in.take() != ':') return SyntaxError;
  const int submodel = lists.submodels.names.count;
  const int capacity = lists.submodels.names.capacity;
  // The old size is kept because resize may add entries; only those are set to zero below, and the
  // earlier submodels keep theirs.
  const std::int64_t parts = view(ks, lists.setUse).size();
  if (resize(ks, lists.submodelRange, 2 * std::int64_t{capacity}) > 0 ||
      resize(ks, lists.setUse, capacity + 1) > 0 || resize(ks, lists.setUseSize, capacity + 1) > 0)
    return OutOfMemory;
  for (std::int64_t part = parts + 1; part <= view(ks, lists.setUse).size(); ++part)
    at(ks, lists.setUse, part) = at(ks, lists.setUseSize, part) = 0;
  // Each submodel has two entries, its first and last expression: submodel 3 uses entries 5 and 6.
  // One without expressions ends with a last number one below its first.
  at(ks, lists.submodelRange, std::int64_t{2} * submodel - 1) = ks.code.expressionCount + 1;
  unit.state = grammar::Statement;
  started = false;
  return GO_ON;
}

Outcome Parser::endSubmodel() {
  if (!unit.submodel) return SyntaxError;
  unit.submodel = false;
  at(ks, ks.compiler.submodelRange, std::int64_t{2} * ks.compiler.submodels.names.count) =
      ks.code.expressionCount;
  unit.state = grammar::Statement;
  return endUnit();
}

Outcome Parser::procedureName() {
  CompilerLists& lists = ks.compiler;
  int index;
  if (findSymbol(ks, in.name, index) != Symbol::None) return NameNotUnique;
  if (!addName(ks, lists.procedures, in.name)) return OutOfMemory;
  // The argument counts grow with the capacity of the names, so that openProcedure finds an entry
  // for the new procedure.
  return resize(ks, lists.procedureArgs, lists.procedures.names.capacity) > 0 ? OutOfMemory : GO_ON;
}

Outcome Parser::parameterName() {
  return addName(ks, ks.compiler.parameters, in.name) ? GO_ON : OutOfMemory;
}

Outcome Parser::openProcedure() {
  unit.procedure = ks.compiler.procedures.names.count;
  // The parameter names must all have been read by now, since their number is stored as the
  // argument count.
  at(ks, ks.compiler.procedureArgs, unit.procedure) = ks.compiler.parameters.names.count;
  return enterBody();
}

Outcome Parser::endProcedure() {
  emit(Op::ENDPROC);
  // The next procedure must start with an empty list, or its argument count would include these
  // names.
  release(ks, ks.compiler.parameters);
  return unit.procedure > 0 ? leaveBody() : SyntaxError;
}

// @POSD(X): the matrix X must be positive semidefinite.
Outcome Parser::posdAttribute() {
  int attribute;
  if (findSymbol(ks, in.name, attribute) != Symbol::Attribute) return BadPosd;
  const int owner = at(ks, ks.sets.attributeOwner, attribute);
  // Neighbouring entries of firstParentSet bound a set's parents: 4 and 6 mean parents 4 and 5. A
  // matrix needs exactly two.
  if (at(ks, ks.sets.firstParentSet, owner + 1) - at(ks, ks.sets.firstParentSet, owner) != 2) return BadPosd;
  const bool noted =
      markSetUse(ks, unit.submodel, owner) && append(ks, ks.compiler.posdAttributes, attribute);
  return noted ? GO_ON : OutOfMemory;
}

// The determinant of a square matrix inside an expression.
Outcome Parser::determinantOf() {
  // Outside an execute unit the determinant is accepted only while outputCalls is not 0.
  if (!unit.execute && ks.compiler.outputCalls == 0) return NotInModel;
  int attribute;
  if (findSymbol(ks, in.name, attribute) != Symbol::Attribute) return BadDeterminant;
  const int owner = at(ks, ks.sets.attributeOwner, attribute);
  const int first = at(ks, ks.sets.firstParentSet, owner);
  // Square means two parent sets with equally many members; they need not be the same set. The
  // count is tested first, so that entry first + 1 is known to belong to this owner.
  const bool square = at(ks, ks.sets.firstParentSet, owner + 1) == first + 2 &&
                      memberCount(ks, at(ks, ks.sets.parentSets, first)) ==
                          memberCount(ks, at(ks, ks.sets.parentSets, first + 1));
  if (!square) return BadDeterminant;
  emit(Op::DETERM_SCLR, attribute);
  return GO_ON;
}

}  // namespace karst
