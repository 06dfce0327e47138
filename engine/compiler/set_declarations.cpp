#include <algorithm>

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
  if (unit.execute || (in.token == Token::SetsBlank && !sectionNamed())) return SyntaxError;
  if (unit.submodel) return SetsInSubmodel;
  section = Section::Sets;
  return GoOn;
}

Outcome Parser::nameInUse() {
  setObjectText(ks, in.name);
  return NameInUse;
}

Outcome Parser::declareSet() {
  int index;
  if (LOOKUPSYM(ks, in.name, index) != Symbol::None) return nameInUse();
  SetStore& sets = ks.sets;
  if (sets.KSNAME.names.count >= sets.KSNAME.names.capacity - 1 && GROWSETTABLE(ks) > 0) return OutOfMemory;
  if (!NAMADD(ks, sets.KSNAME, in.name)) return OutOfMemory;
  set = sets.KSNAME.names.count;
  setCondition = false;
  tuple.clear();

  for (const Block<int> words :
       {sets.IHSMNMEMS, sets.INXNTR, sets.INANTR, sets.IHSMDONE, sets.IHSMLIST, sets.IHSMCAP, sets.IHSMHASH,
        sets.IHSMHSIZ, sets.IHSMADD, sets.IHSMAVAR, sets.IHSMAVCP})
    at(ks, words, set) = 0;
  at(ks, sets.ITSDNS, set) = -1;
  if (set == 1)
    for (const Block<int> first : {sets.LXSTUB, sets.LASTUB, sets.LPSTUB, sets.LCSTUB}) at(ks, first, 1) = 1;
  for (const Block<int> first : {sets.LXSTUB, sets.LASTUB, sets.LPSTUB, sets.LCSTUB})
    at(ks, first, set + 1) = at(ks, first, set);
  return GoOn;
}

Outcome Parser::parentSet() {
  SetStore& sets = ks.sets;
  const int parent = NAMFIND(ks, sets.KSNAME, in.name);
  if (parent == 0 || parent == set) return NotASet;
  if (!append(ks, sets.NPRSTB, parent)) return OutOfMemory;
  const int parents = ++at(ks, sets.LPSTUB, set + 1) - at(ks, sets.LPSTUB, set);

  const int first = at(ks, sets.LXSTUB, parent), end = at(ks, sets.LXSTUB, parent + 1);
  bool appended = first < end || append(ks, sets.NDXSTB, parent);
  for (int i = first; i < end; ++i) appended = appended && append(ks, sets.NDXSTB, at(ks, sets.NDXSTB, i));
  if (!appended) return OutOfMemory;
  at(ks, sets.LXSTUB, set + 1) = sets.NDXSTB.count + 1;
  if (parents > MOST_DIMENSIONS || SETDIM(ks, set) > MOST_DIMENSIONS)
    return fail(TooManyDimensions, MOST_DIMENSIONS);
  return GoOn;
}

Outcome Parser::attributeName() {
  int index;
  if (LOOKUPSYM(ks, in.name, index) != Symbol::None) return nameInUse();
  if (!NAMADD(ks, ks.sets.KANAME, in.name) || !append(ks, ks.sets.IDOWNR, set)) return OutOfMemory;
  ++at(ks, ks.sets.LASTUB, set + 1);
  return GoOn;
}

Outcome Parser::openMembers() {
  ks.run.nameScanning = MEMBER_NAMES;
  return GoOn;
}

Outcome Parser::memberName() {
  return addPrimitiveMember(set, in.name) ? GoOn : OutOfMemory;
}

bool Parser::addPrimitiveMember(int ofSet, std::string_view name) {
  if (!NAMADD(ks, ks.sets.KPNAME, name)) return false;
  int& first = at(ks, ks.sets.INXNTR, ofSet);
  if (first == 0) first = ks.sets.KPNAME.names.count;
  ++at(ks, ks.sets.IHSMNMEMS, ofSet);
  return true;
}

Outcome Parser::openTuples() {
  if (BLDDEPSETS(ks, set) > 0) return Reported;
  at(ks, ks.sets.INXNTR, set) = 0;
  at(ks, ks.sets.ITSDNS, set) = 0;
  ks.run.nameScanning = MEMBER_NAMES;
  return GoOn;
}

// Adds one component to the member in work, and the member to its set once it is complete.
Outcome Parser::addTupleName(int ofSet, std::string_view name) {
  const SetStore& sets = ks.sets;
  const int place = static_cast<int>(tuple.size());
  const int primitive = at(ks, sets.NDXSTB, at(ks, sets.LXSTUB, ofSet) + place);
  const int first = at(ks, sets.INXNTR, primitive);
  const int entry = NAMFINDR(ks, sets.KPNAME, name, first, first + at(ks, sets.IHSMNMEMS, primitive) - 1);
  if (entry == 0) {
    setObjectText(ks, name);
    return NotFromParentSet;
  }
  tuple.push_back(entry - first + 1);
  if (place + 1 < SETDIM(ks, ofSet)) return GoOn;
  const int status = SET_HASH_ADD_MEMBER(ks, ofSet, tuple);
  tuple.clear();
  constexpr Outcome outcomes[] = {GoOn, OutOfMemory, DuplicateMember, SetNotBuilt, MemberNotInParent};
  if (status == 2) setObjectText(ks, name);
  return fail(outcomes[status >= 0 && status <= 4 ? status : 0], ofSet);
}

Outcome Parser::closeMembers() {
  ks.run.nameScanning = MODEL_NAMES;
  if (ISPRIMSET(ks, set)) return GoOn;
  if (!tuple.empty()) return IncompleteTuple;
  at(ks, ks.sets.ITSDNS, set) = 0;
  if (at(ks, ks.sets.IHSMNMEMS, set) == 0) at(ks, ks.sets.IHSMDONE, set) = 1;  // empty for good
  return GoOn;
}

// The first member of first..last is in the set already.
Outcome Parser::rangeEnd(int ofSet) {
  if (!ISPRIMSET(ks, ofSet)) return BadRange;
  constexpr Outcome outcomes[] = {GoOn, BadRange, OutOfMemory};
  return outcomes[std::clamp(RESOLVENAME(ks, ofSet, "", in.name), 0, 2)];
}

Outcome Parser::openSetCondition() {
  setCondition = true;
  ++headersOpen;
  return GoOn;
}

Outcome Parser::endSetDeclaration() {
  SetStore& sets = ks.sets;
  if (setCondition) {
    for (int i = start + 1; i <= emitted(); ++i)
      if (!append(ks, sets.ICNDLST, at(ks, ks.code.words, i))) return OutOfMemory;
    at(ks, sets.LCSTUB, set + 1) = sets.ICNDLST.count + 1;
    ks.code.words.count = start;
    setCondition = false;
  }
  if (at(ks, sets.IHSMNMEMS, set) == 0) {
    at(ks, sets.INXNTR, set) = 0;
    return GoOn;
  }
  return BLDSET(ks, set) > 0 ? Reported : GoOn;
}

}  // namespace karst
