#include <utility>

#include "engine/compiler/parser.h"
#include "engine/datalinks/data_input.h"
#include "engine/kernel/warnings.h"

// DATA and INIT: values go straight into the variables, names into the sets. Values fill the objects on the
// left in turn, so that a statement reads like a table. While a set gets its members here, values wait in
// their items.

namespace karst {
namespace {

constexpr int UNKNOWN_COUNT = LARGEST_CAPACITY;

}  // namespace

Outcome Parser::openData() {
  const bool withBlank = in.token == Token::DataBlank || in.token == Token::InitBlank;
  if (withBlank && !sectionNamed()) return SyntaxError;
  if (parentheses > 0) return MissingRightParenthesis;
  if (!stack.empty() || unit.submodel || unit.execute || section != Section::None) return SyntaxError;
  section = in.token == Token::Data || in.token == Token::DataBlank ? Section::Data : Section::Init;
  data = {};
  return GO_ON;
}

// All objects of a statement must have the same set; scalar variables count as one of their own.
void Parser::noteDataSet(int ofSet) {
  if (data.set == NO_SET_YET)
    data.set = ofSet;
  else if (data.set != ofSet)
    data.mixed = true;
}

Outcome Parser::dataName() {
  int index;
  switch (findSymbol(ks, in.name, index)) {
    case Symbol::None:
      if (!addVariable(in.name, index)) return OutOfMemory;
      [[fallthrough]];
    case Symbol::Variable:
      noteDataSet(0);
      data.items.push_back({DataItem::Variable, index});
      return GO_ON;
    case Symbol::Attribute:
      noteDataSet(at(ks, ks.sets.attributeOwner, index));
      data.items.push_back({DataItem::Attribute, index});
      return GO_ON;
    case Symbol::Set: {
      if (section == Section::Init) return SetInInit;
      if (at(ks, ks.sets.membersFinal, index) != 0) return fail(SetRedefined, index);
      ++data.setsDefined;
      noteDataSet(index);
      for (int i = 0; i < dimensionOf(ks, index); ++i)
        data.items.push_back({isPrimitive(ks, index) ? DataItem::Member : DataItem::Component, index});
      return GO_ON;
    }
    case Symbol::Row:
      return BadRowNameUse;
    case Symbol::Submodel:
      return BadSubmodelUse;
    default:
      return SyntaxError;
  }
}

bool Parser::canBuild(int ofSet) {
  if (at(ks, ks.sets.memberTotal, ofSet) > 0) return true;
  const int first = at(ks, ks.sets.firstParentSet, ofSet), end = at(ks, ks.sets.firstParentSet, ofSet + 1);
  for (int i = first; i < end; ++i) {
    const int parent = at(ks, ks.sets.parentSets, i);
    if (at(ks, ks.sets.membersFinal, parent) == 0 && !canBuild(parent)) return false;
  }
  return first < end;
}

Outcome Parser::dataItems() {
  ks.run.scansMemberNames = true;
  data.required = data.setsDefined > 0 ? UNKNOWN_COUNT : 0;
  for (const DataItem& item : data.items) {
    if (data.required == UNKNOWN_COUNT) break;
    if (item.kind == DataItem::Variable) {
      ++data.required;
      continue;
    }
    const int owner = at(ks, ks.sets.attributeOwner, item.object);
    if (canBuild(owner) && buildSet(ks, owner) > 0) return REPORTED;
    const int members = at(ks, ks.sets.memberTotal, owner);
    data.numbered = members == 0 && at(ks, ks.sets.membersFinal, owner) == 0;  // else the set stays empty
    data.required = data.numbered ? UNKNOWN_COUNT : data.required + members;
  }
  return GO_ON;
}

// Whether the next value is the name of a member, even if it looks like a number.
bool Parser::memberExpected() const {
  if (section != Section::Data || data.items.empty()) return false;
  if (unit.state != grammar::DataEquals && unit.state != grammar::DataNumber &&
      unit.state != grammar::DataComma && unit.state != grammar::DataName)
    return false;
  if (data.columns > 0) return data.given % (data.columns + 1) == 0;
  return data.items[data.given % data.items.size()].isSet();
}

// The item that takes the next value, and the number of the element. In a table the second item takes all
// numbers.
Parser::DataItem& Parser::nextItem(int& element) {
  if (data.columns > 0) {
    element = data.given - data.given / (data.columns + 1);
    return data.items[1];
  }
  const int n = static_cast<int>(data.items.size());
  element = data.given / n + 1;
  return data.items[data.given % n];
}

int Parser::slotOf(const DataItem& item, int element) {
  if (item.kind == DataItem::Variable) return item.object;
  const int owner = at(ks, ks.sets.attributeOwner, item.object);
  return elementSlot(ks, owner, item.object - at(ks, ks.sets.firstAttribute, owner) + 1, element);
}

Outcome Parser::storeValue(int slot, double value, int status) {
  Variables& vars = ks.vars;
  const bool start = section == Section::Init;
  if (status == VARIABLE_GIVEN || start) {
    if (!storeInVariable(ks, slot, value, start ? StoreMode::Start : StoreMode::Data))
      return fail(DoubleInitialization, slot);
  } else {
    warnOfLateData(ks, slot);
    at(ks, vars.variableValue, slot) = value;
    at(ks, vars.fixingStep, slot) = 0;
    at(ks, vars.variableStatus, slot) = status;
  }
  if (status != VARIABLE_ASKED) return GO_ON;
  return append(ks, start ? vars.promptStarts : vars.promptValues, slot) ? GO_ON : OutOfMemory;
}

Outcome Parser::wrongCount(int found) {
  ks.message.number3 = found;
  return fail(WrongValueCount, data.required);
}

Outcome Parser::giveValue(double value, int status) {
  if (data.given >= data.required) return wrongCount(0);  // 0: how many there are isn't known
  if (data.mixed) return DifferentSets;
  int element;
  DataItem& item = nextItem(element);
  ++data.given;
  if (data.required == UNKNOWN_COUNT) {
    if (item.waiting.size() < std::size_t(element)) item.waiting.resize(element);
    item.waiting[element - 1] = {value, status};
    return GO_ON;
  }
  item.last = {value, status};
  return status == 0 ? GO_ON : storeValue(slotOf(item, element), value, status);
}

Outcome Parser::dataNumber() {
  if (in.numberEnd == NumberEnd::Other && in.peek() != ';') return SyntaxError;
  if (in.numberEnd == NumberEnd::Sign && !std::exchange(data.touching, true)) {
    ks.message.errorColumn = in.column;
    showWarning(ks, Warning::TouchingInModel);
  }
  const double value = data.negative ? -in.number : in.number;
  data.negative = false;
  int element;
  if (!data.mixed && !data.items.empty() && nextItem(element).isSet()) {
    int number;
    if (value <= 0 || !isWholeNumber(value, number)) return MemberNameExpected;
    return dataMember(std::to_string(number));
  }
  return giveValue(value, VARIABLE_GIVEN);
}

Outcome Parser::dataPrompt() {
  int element;
  if (!data.mixed && nextItem(element).isSet()) return PromptForMember;
  ++ks.compiler.externalInputs;
  return giveValue(ks.run.infinity, VARIABLE_ASKED);
}

// A comma after '=' or after another comma stands for a value that isn't given.
Outcome Parser::dataOmitted() {
  if (previousState != grammar::DataEquals && previousState != grammar::DataComma) return GO_ON;
  int element;
  if (!data.mixed && nextItem(element).isSet()) return PromptForMember;
  return giveValue(0, 0);
}

// ROWS, X = R1 1 2 3 R2 4 5 6: a table whose columns are known and whose rows come here.
Outcome Parser::openTable() {
  const int rows = data.items[0].object, pairs = at(ks, ks.sets.attributeOwner, data.items[1].object);
  const int firstParent = at(ks, ks.sets.firstParentSet, pairs);
  if (at(ks, ks.sets.parentSets, firstParent) != rows) return BadDataFrame;
  const int columns = at(ks, ks.sets.parentSets, firstParent + 1);
  data.columns = at(ks, ks.sets.memberTotal, columns);
  if (at(ks, ks.sets.memberTotal, pairs) > 0 || data.columns < 1 || at(ks, ks.sets.memberTotal, rows) > 0)
    return SyntaxError;
  data.mixed = false;
  data.set = pairs;
  return GO_ON;
}

Outcome Parser::dataMember(std::string_view name) {
  if (data.given >= data.required) return wrongCount(0);  // 0: how many there are isn't known
  const std::vector<DataItem>& items = data.items;
  const bool isTable = data.given == 0 && items.size() == 2 && items[0].kind == DataItem::Member &&
                       items[1].kind == DataItem::Attribute &&
                       dimensionOf(ks, at(ks, ks.sets.attributeOwner, items[1].object)) == 2;
  if (isTable)
    if (const Outcome outcome = openTable(); outcome != GO_ON) return outcome;
  if (data.columns > 0) {
    if (data.given % (data.columns + 1) != 0) return SyntaxError;
    ++data.given;
    return addMemberName(ks, items[0].object, name) ? GO_ON : OutOfMemory;
  }
  if (data.mixed) return DifferentSets;
  int element;
  const DataItem& item = nextItem(element);
  if (!item.isSet()) return SyntaxError;
  ++data.given;
  if (item.kind == DataItem::Member) return addMemberName(ks, item.object, name) ? GO_ON : OutOfMemory;
  at(ks, ks.sets.denseMark, item.object) = 0;
  return addTupleName(item.object, name);
}

Outcome Parser::endDataStatement() {
  ks.run.scansMemberNames = false;
  if (link.token != Token::None) {  // which has stored its data
    link = {};
    data = {};
    return GO_ON;
  }
  if (previousState == grammar::DataComma)
    if (const Outcome outcome = dataOmitted(); outcome != GO_ON) return outcome;
  Outcome outcome = GO_ON;
  if (data.required == UNKNOWN_COUNT)
    outcome = defineMembers();
  else if (data.given != data.required)
    outcome = repeatValues();
  data = {};
  return outcome;
}

// One value an object stands for all its elements.
Outcome Parser::repeatValues() {
  if (data.given != static_cast<int>(data.items.size())) return wrongCount(data.given);
  const int members = at(ks, ks.sets.memberTotal, data.set);
  for (const DataItem& item : data.items) {
    if (item.last.status == 0) continue;
    for (int element = 2; element <= members; ++element)
      if (const Outcome outcome = storeValue(slotOf(item, element), item.last.value, item.last.status);
          outcome != GO_ON)
        return outcome;
  }
  return GO_ON;
}

// The statement gave a set its members, by name or only by the number of values.
Outcome Parser::defineMembers() {
  const int n = static_cast<int>(data.items.size());
  const int perMember = data.columns > 0 ? data.columns + 1 : n;
  if (data.given % perMember != 0) {
    ks.message.number3 = data.given;
    ks.message.number4 = data.set;
    return fail(UnevenValues, data.columns > 0 ? n + 1 : n);
  }
  const int members = data.given / perMember;
  const SetStore& sets = ks.sets;
  if (members == 0) {
    at(ks, sets.denseMark, data.set) = 0;
    at(ks, sets.membersFinal, data.set) = MEMBERS_NONE;
    return GO_ON;
  }
  if (data.numbered)
    if (const Outcome outcome = numberMembers(members); outcome != GO_ON) return outcome;
  if (buildSet(ks, data.set) > 0) return REPORTED;
  // The set's condition may have left out some of the members that the values were counted for.
  const int built = memberCount(ks, data.set);
  for (const DataItem& item : data.items) {
    if (item.waiting.empty() || std::ssize(item.waiting) == built) continue;
    data.required = built;
    return wrongCount(static_cast<int>(item.waiting.size()));
  }
  for (const DataItem& item : data.items)
    for (std::size_t i = 0; i < item.waiting.size(); ++i) {
      const auto& [value, status] = item.waiting[i];
      if (status == 0) continue;
      if (const Outcome outcome = storeValue(slotOf(item, static_cast<int>(i) + 1), value, status);
          outcome != GO_ON)
        return outcome;
    }
  return GO_ON;
}

// Members 1..n for a primitive set, or for the one parent of a derived set that has none.
Outcome Parser::numberMembers(int members) {
  const SetStore& sets = ks.sets;
  int without = data.set;
  if (!isPrimitive(ks, data.set)) {
    without = 0;
    int product = 1;
    for (int i = at(ks, sets.firstParentSet, data.set); i < at(ks, sets.firstParentSet, data.set + 1); ++i) {
      const int parent = at(ks, sets.parentSets, i);
      const int count = at(ks, sets.memberTotal, parent);
      if (count > 0)
        product *= count;
      else if (without != 0 || !isPrimitive(ks, parent))
        return fail(BadNumberedSet, data.set);
      else
        without = parent;
    }
    if (without == 0 || product > members || members % product != 0) return fail(BadNumberedSet, data.set);
    members /= product;
  }
  return defineNumberedSet(ks, without, members) > 0 ? REPORTED : GO_ON;
}

// A range has no place for the values of other objects.
Outcome Parser::dataRange() {
  return data.items.size() == 1 ? memberRange(data.set, "", in.name) : BadRange;
}

Outcome Parser::endRange() {
  ks.run.scansMemberNames = false;
  const int defined = data.set;
  data = {};
  return buildSet(ks, defined) > 0 ? REPORTED : GO_ON;
}

Outcome Parser::endSection() {
  section = Section::None;
  unit.state = grammar::Statement;
  return endUnit();
}

}  // namespace karst
