/*
 * Builds one set at a time as the parser meets the pieces of its declaration. A name opens an
 * entry at the end of the set tables, parents, attributes and members are added to that entry, and
 * the end of the declaration builds the set or leaves it without members. The field `set` holds
 * the entry in work all the way through. Parents, positions, attributes and condition words of all
 * sets lie one after another in shared arrays, where a set's part runs from its own start to just
 * before the start of the next set, so only the newest set can be extended.
 */
#include "engine/compiler/parser.h"

// SETS: name (parents) | condition / members / : attributes;

namespace karst {
namespace {

constexpr int MOST_DIMENSIONS = 48;

}  // namespace

// A section's keyword without its colon is accepted in some hosts' texts, when a name and a colon follow.
bool Parser::sectionNamed() {
  return unit.mode >= 1 && in.takeName() && in.take() == ':';
}

Outcome Parser::openSets() {
  // sectionNamed reads on in the text, so it is asked only when the keyword came without its
  // colon.
  if (unit.execute || (in.token == Token::SetsBlank && !sectionNamed())) return SyntaxError;
  if (unit.submodel) return SetsInSubmodel;
  section = Section::Sets;
  return GO_ON;
}

Outcome Parser::nameInUse() {
  setObjectText(ks, in.name);
  return NameInUse;
}

// Order matters here: the name must be in the table before `set` can be taken from its count, and
// the table must have grown before any entry of the set is written.
Outcome Parser::declareSet() {
  int index;
  if (findSymbol(ks, in.name, index) != Symbol::None) return nameInUse();
  SetStore& sets = ks.sets;
  // One entry must stay spare, because the starts for set + 1 are written below. With a capacity
  // of 10 the ninth set still fits, its end mark going to entry 10, while the tenth makes the
  // tables grow first.
  if (sets.setNames.names.count >= sets.setNames.names.capacity - 1 && growSetTable(ks) > 0)
    return OutOfMemory;
  if (!addName(ks, sets.setNames, in.name)) return OutOfMemory;
  set = sets.setNames.names.count;
  setCondition = false;
  tuple.clear();

  for (const Block<int> words :
       {sets.memberTotal, sets.firstMemberName, sets.firstElementSlot, sets.membersFinal, sets.tupleBlock,
        sets.tupleCapacity, sets.tupleHash, sets.tupleHashSize, sets.addedCount, sets.addedSlots,
        sets.addedSlotCapacity})
    at(ks, words, set) = 0;
  at(ks, sets.denseMark, set) = -1;
  // The first set has no predecessor whose end could serve as its start, so its lists begin at
  // place 1.
  if (set == 1)
    for (const Block<int> first :
         {sets.firstIndexSet, sets.firstAttribute, sets.firstParentSet, sets.firstConditionWord})
      at(ks, first, 1) = 1;
  // Equal starts for this set and the next mean an empty list. Each parent, position or attribute
  // added later moves the start of set + 1 onwards.
  for (const Block<int> first :
       {sets.firstIndexSet, sets.firstAttribute, sets.firstParentSet, sets.firstConditionWord})
    at(ks, first, set + 1) = at(ks, first, set);
  return GO_ON;
}

Outcome Parser::parentSet() {
  SetStore& sets = ks.sets;
  const int parent = findName(ks, sets.setNames, in.name);
  // declareSet has already entered the set's own name, so the search would find it: a set can't be
  // its own parent.
  if (parent == 0 || parent == set) return NotASet;
  if (!append(ks, sets.parentSets, parent)) return OutOfMemory;
  // Moves the end mark and takes the difference to the start, which is the number of parents with
  // this one.
  const int parents = ++at(ks, sets.firstParentSet, set + 1) - at(ks, sets.firstParentSet, set);

  const int first = at(ks, sets.firstIndexSet, parent), end = at(ks, sets.firstIndexSet, parent + 1);
  // A parent without positions is primitive and stands for itself, any other hands on its own
  // positions. The list thus holds primitive sets only: parents PAIRS, with positions A and B, and
  // C give the positions A, B, C and dimension 3.
  bool appended = first < end || append(ks, sets.positionSets, parent);
  for (int i = first; i < end; ++i)
    appended = appended && append(ks, sets.positionSets, at(ks, sets.positionSets, i));
  if (!appended) return OutOfMemory;
  at(ks, sets.firstIndexSet, set + 1) = sets.positionSets.count + 1;
  if (parents > MOST_DIMENSIONS || dimensionOf(ks, set) > MOST_DIMENSIONS)
    return fail(TooManyDimensions, MOST_DIMENSIONS);
  return GO_ON;
}

Outcome Parser::attributeName() {
  int index;
  if (findSymbol(ks, in.name, index) != Symbol::None) return nameInUse();
  // Name and owner are appended in step, so that one number serves for both lists.
  if (!addName(ks, ks.sets.attributeNames, in.name) || !append(ks, ks.sets.attributeOwner, set))
    return OutOfMemory;
  ++at(ks, ks.sets.firstAttribute, set + 1);
  return GO_ON;
}

Outcome Parser::openMembers() {
  ks.run.scansMemberNames = true;
  return GO_ON;
}

Outcome Parser::memberName() {
  return addMemberName(ks, set, in.name) ? GO_ON : OutOfMemory;
}

// Builds the parents first, because addTupleName looks up each component among the members of a
// primitive set.
Outcome Parser::openTuples() {
  // A parent whose members are still to come stays open: an empty list doesn't need them.
  for (int i = at(ks, ks.sets.firstParentSet, set); i < at(ks, ks.sets.firstParentSet, set + 1); ++i)
    if (const int parent = at(ks, ks.sets.parentSets, i); canBuild(parent) && buildSet(ks, parent) > 0)
      return REPORTED;
  at(ks, ks.sets.firstMemberName, set) = 0;
  // The mark leaves the -1 of declareSet as soon as a list is opened, even when nothing is listed
  // in it.
  at(ks, ks.sets.denseMark, set) = 0;
  ks.run.scansMemberNames = true;
  return GO_ON;
}

// Adds one component to the member in work, and the member to its set once it is complete.
Outcome Parser::addTupleName(int ofSet, std::string_view name) {
  const SetStore& sets = ks.sets;
  // The components collected so far tell which position this name is for, and so in which
  // primitive set to look it up.
  const int place = static_cast<int>(tuple.size());
  const int primitive = at(ks, sets.positionSets, at(ks, sets.firstIndexSet, ofSet) + place);
  const int first = at(ks, sets.firstMemberName, primitive);
  const int entry = findNameBetween(ks, sets.primitiveMembers, name, first,
                                    first + at(ks, sets.memberTotal, primitive) - 1);
  if (entry == 0) {
    setObjectText(ks, name);
    return NotFromParentSet;
  }
  // Components are numbered from 1 within their primitive set, not within the table of all names.
  // If that set's names begin at 21, the name at 23 is stored as 3.
  tuple.push_back(entry - first + 1);
  if (place + 1 < dimensionOf(ks, ofSet)) return GO_ON;
  const int status = addTuple(ks, ofSet, tuple);
  // The text is made from the tuple, so this has to come before the tuple is cleared for the next
  // member.
  if (status == MEMBER_NOT_IN_PARENTS) setObjectText(ks, textOfTuple(ks, ofSet, tuple));
  tuple.clear();
  constexpr Outcome outcomes[] = {GO_ON, OutOfMemory, DuplicateMember, SetNotBuilt, MemberNotInParent};
  return fail(outcomes[status >= 0 && status <= 4 ? status : 0], ofSet);
}

Outcome Parser::closeMembers() {
  ks.run.scansMemberNames = false;
  if (at(ks, ks.sets.membersFinal, set) != 0 && at(ks, ks.sets.memberTotal, set) > 0) {
    // A link has built the set, whose attributes are still to come.
    at(ks, ks.sets.membersFinal, set) = MEMBERS_OPEN;
    at(ks, ks.sets.firstElementSlot, set) = 0;
  }
  if (isPrimitive(ks, set)) return GO_ON;
  // Names are left over when their number is no multiple of the dimension: three names in a set of
  // pairs leave one waiting here.
  if (!tuple.empty()) return IncompleteTuple;
  at(ks, ks.sets.denseMark, set) = 0;
  // A list that was opened but stayed empty gets a mark of its own in membersFinal.
  if (at(ks, ks.sets.memberTotal, set) == 0) at(ks, ks.sets.membersFinal, set) = MEMBERS_NONE;
  return GO_ON;
}

// An empty `first` is the name listed last.
Outcome Parser::memberRange(int ofSet, std::string_view first, std::string_view last) {
  const int mistake = addMemberRange(ks, ofSet, first, last);
  return mistake == 0 ? GO_ON : mistake;
}

Outcome Parser::openSetCondition() {
  setCondition = true;
  // The ':' or ';' that ends the condition takes this off again; colon refuses to end a header
  // that was never opened.
  ++headersOpen;
  return GO_ON;
}

Outcome Parser::endSetDeclaration() {
  SetStore& sets = ks.sets;
  if (setCondition) {
    // The condition was compiled into the common code behind `start`. Its words move to the set's
    // own list and the code is cut back: with start 100 and 107 words emitted, words 101 to 107
    // are moved and the count returns to 100.
    for (int i = start + 1; i <= emitted(); ++i)
      if (!append(ks, sets.conditionWords, at(ks, ks.code.words, i))) return OutOfMemory;
    at(ks, sets.firstConditionWord, set + 1) = sets.conditionWords.count + 1;
    ks.code.words.count = start;
    setCondition = false;
  }
  // A set without members so far is no mistake; it is left unbuilt.
  if (at(ks, sets.memberTotal, set) == 0) {
    at(ks, sets.firstMemberName, set) = 0;
    return GO_ON;
  }
  return buildSet(ks, set) > 0 ? REPORTED : GO_ON;
}

}  // namespace karst
