/*
 * Compiles the links of a data statement to files, workbooks, databases, host memory and random
 * numbers. openLink starts a fresh link record, the argument methods fill it, and then the
 * direction decides: input is read while the statement is compiled, output is packed into an
 * operation and put on a list. Both directions share link, data, output and section, so a record
 * has to be reset or moved away before the next statement uses it. Readers report trouble by
 * throwing RunEnd, which is turned into a compile message here.
 */
#include <chrono>

#include "engine/compiler/parser.h"
#include "engine/datalinks/datalinks.h"
#include "engine/executor/executor.h"
#include "engine/kernel/message_table.h"
#include "engine/kernel/number_text.h"
#include "numerics/random.h"

// Data links in SETS, DATA and INIT sections. X = @TEXT('FILE') reads at once; @TEXT('FILE') = X is kept for
// the end of a solve.

namespace karst {
namespace {

// Throws instead of returning an outcome, so callers must run under a handler for RunEnd.
// importHostSet has none of its own and relies on the one in importData, which calls it.
double pointerOf(const std::string& text) {
  const ParsedNumber pointer = parseLeadingNumber(text);
  if (!pointer.isItem()) throw RunEnd{RunStatus::BadPointerArguments};
  return pointer.value;
}

}  // namespace

Outcome Parser::openLink() {
  if (in.token == Token::WKX) return LinkGone;
  if (!isBuilt(in.token)) return Unavailable;
  link = {in.token};
  const bool receives = unit.state == grammar::OutputLink;
  // An output link starts with an empty operation, so nothing of an earlier statement can get into
  // it. It is accepted in DATA alone.
  if (receives) {
    output = {};
    return section == Section::Data ? GO_ON : SyntaxError;
  }
  // Several new sets pass here for POINTER and are refused later by importHostSet, which wants
  // exactly one target.
  if (data.setsDefined > 1 && in.token != Token::POINTER) return SeveralSetsInStatement;
  if (data.mixed && (in.token != Token::POINTER || data.setsDefined > 0)) return DifferentSets;
  return GO_ON;
}

/// Only the workbook may be left out before a comma.
Outcome Parser::nextLinkArgument() {
  // A comma with no argument before it means that the first one was left out. An empty text takes
  // its place, so that the next argument still lands in second position: (,'R') gives two
  // arguments.
  if (!link.arguments.empty()) return GO_ON;
  link.arguments.emplace_back();
  return link.token == Token::OLE ? GO_ON : SyntaxError;
}

Outcome Parser::linkArgument() {
  link.arguments.push_back(in.text);
  return GO_ON;
}

Outcome Parser::closeOutputLink() {
  return link.token == Token::POINTER && link.arguments.size() != 1 ? BadPointerArguments : GO_ON;
}

/// What the objects on the left of the statement mean to a source of data.
std::vector<DataTarget> Parser::dataTargets() const {
  std::vector<DataTarget> targets;
  // A derived set has one item for each of its dimensions but must be one target. With dimension
  // 2, the set's first item makes the target and i then skips the second.
  for (std::size_t i = 0; i < data.items.size(); ++i) {
    const DataItem& item = data.items[i];
    targets.push_back({item.isSet()                       ? DataTarget::Set
                       : item.kind == DataItem::Attribute ? DataTarget::Attribute
                                                          : DataTarget::Variable,
                       item.object});
    if (item.kind == DataItem::Component) i += dimensionOf(ks, item.object) - 1;
  }
  return targets;
}

/// The message that reports why a source of data gave nothing.
Outcome Parser::failed(const RunEnd& end) {
  setErrorArguments(ks, end.arguments);
  return end.status == RunStatus::GeneratorOutOfMemory ? OutOfMemory
                                                       : runErrorMessage(static_cast<int>(end.status));
}

Outcome Parser::importData() {
  ++ks.compiler.externalInputs;
  // In SETS the statement has no items on the left; the set being declared is the one target.
  const std::vector<DataTarget> targets =
      section == Section::Sets ? std::vector<DataTarget>{{DataTarget::Set, set}} : dataTargets();
  const StoreMode mode = section == Section::Init ? StoreMode::Start : StoreMode::Data;
  ks.message.errorColumn = in.column;  // of a warning
  try {
    // A set takes names from the host, not numbers, so it must branch off before the arguments are
    // read as pointers to values.
    if (link.token == Token::POINTER && data.setsDefined > 0) return importHostSet();
    bool stored = false;
    switch (link.token) {
      case Token::TEXT:
        if (link.arguments.size() != 1) return DataFileNameMissing;
        stored = readTextFile(ks, link.arguments[0], {}, targets, mode);
        break;
      case Token::OLE:
        stored = readWorkbook(ks, link.arguments, targets, mode);
        break;
      case Token::ODBC:
        stored = readDatabase(ks, link.arguments, targets, mode);
        break;
      case Token::POINTER: {
        std::vector<double> pointers;
        // All pointers are converted before anything is read, so a bad one stops the statement
        // with no value stored.
        for (const std::string& argument : link.arguments) pointers.push_back(pointerOf(argument));
        stored = readHostMemory(ks, pointers, targets, mode);
        break;
      }
      default:
        return Unavailable;
    }
    return stored ? GO_ON : DoubleInitialization;
  } catch (const RunEnd& end) {
    return failed(end);
  }
}

/// Names that the host keeps become the members of a set; three of them, A .. F, are a range.
Outcome Parser::hostMembers(int ofSet, double pointer) {
  int number;
  if (pointer < 1 || !isWholeNumber(pointer, number)) return BadPointerArguments;
  std::optional<std::vector<Name>> names = hostNames(ks, number);
  if (!names) return SeveralPointerSets;
  const auto valid = [](const Name& name) {
    std::string result(trimmed(name));
    makeValidName(result, false);
    return result;
  };
  // The middle name is compared as the host gave it, before makeValidName could change it. Derived
  // sets never take this path; there three names are just names.
  if (isPrimitive(ks, ofSet) && names->size() == 3 && trimmed((*names)[1]) == "..")
    return memberRange(ofSet, valid(names->front()), valid(names->back()));
  for (Name& name : *names) name = storedName(valid(name));
  const int dimension = dimensionOf(ks, ofSet), found = static_cast<int>(names->size());
  // Names for a derived set come in tuples. With dimension 2 and 5 names, the message tells of 5
  // found and of (5 / 2 + 1) * 2 = 6, the next full count.
  if (found % dimension != 0) {
    setObjectText(ks, nameAt(ks, ks.sets.setNames, ofSet));
    ks.message.number3 = (found / dimension + 1) * dimension;
    return fail(WrongObjectValueCount, found);
  }
  try {
    defineSet(ks, ofSet, *names);
    return GO_ON;
  } catch (const RunEnd& end) {
    return failed(end);
  }
}

Outcome Parser::importHostSet() {
  if (dataTargets().size() != 1 || link.arguments.size() != 1) return SeveralPointerSets;
  return hostMembers(data.items[0].object, pointerOf(link.arguments[0]));
}

/// SET / @POINTER(N) /
Outcome Parser::memberPointer() {
  ++ks.compiler.externalInputs;
  return hostMembers(set, in.number);
}

/// X = @QRAND([seed])
Outcome Parser::openRandom() {
  // The default seed is the time of day in hundredths of a second, 0 to 8639999. It stays in force
  // unless a seed in the parentheses replaces it.
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  constexpr int hundredthsOfADay = 24 * 60 * 60 * 100;
  randomSeedGiven = static_cast<double>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count() /
                                        10 % hundredthsOfADay);
  return GO_ON;
}

Outcome Parser::randomSeedName() {
  int variable;
  // The value is read while compiling, so the variable must already have been given one; a
  // variable known by name alone won't do.
  const bool known = findSymbol(ks, in.name, variable) == Symbol::Variable &&
                     at(ks, ks.vars.variableStatus, variable) == VARIABLE_GIVEN;
  if (!known) return InvalidSeed;
  randomSeedGiven = at(ks, ks.vars.variableValue, variable);
  return GO_ON;
}

Outcome Parser::fillRandomly() {
  if (data.setsDefined > 0) return RandomNeedsAttribute;
  if (data.items.size() != 1) return RandomHasOneTarget;
  const DataItem& item = data.items[0];
  if (item.kind != DataItem::Attribute) return RandomNeedsAttribute;
  const int owner = at(ks, ks.sets.attributeOwner, item.object);
  // buildSet has shown its own message when it returns more than 0, hence REPORTED.
  if (buildSet(ks, owner) > 0) return REPORTED;
  if (at(ks, ks.sets.denseMark, owner) >= 0) return RandomNeedsDenseSet;
  const int members = memberCount(ks, owner);
  // Rows are the members of the first parent set, columns what is left: parents of 4 and 3 members
  // give 12 values in 4 rows and 3 columns. A primitive set is a single column.
  const int rows = isPrimitive(ks, owner)
                       ? members
                       : memberCount(ks, at(ks, ks.sets.parentSets, at(ks, ks.sets.firstParentSet, owner)));
  std::vector<double> values(members);
  std::int32_t state = randomSeed(randomSeedGiven);
  // Without members rows may be 0 too, and the division must not be reached.
  if (members > 0) fillStratified(rows, members / rows, values, state);
  const StoreMode mode = section == Section::Init ? StoreMode::Start : StoreMode::Data;
  // Marks the statement as one that has stored its data. endDataStatement then clears up and
  // doesn't count or repeat values.
  link.token = Token::QRAND;
  return fillTarget(ks, {item.object, true}, values, mode) ? GO_ON : DoubleInitialization;
}

/// What @WRITE functions give needs a range or column for each piece; a workbook may also have one range for
/// all.
Outcome Parser::checkPieces(int given) const {
  // With 3 pieces a workbook takes 2 or 4 arguments, a database 5.
  if (link.token == Token::OLE && (given < 2 || (given > 2 && given != output.pieces + 1)))
    return BadOleArguments;
  if (link.token == Token::ODBC && (given < 3 || given != output.pieces + 2)) return BadOdbcArguments;
  return GO_ON;
}

/// Names what an output statement to a workbook or database has left out: mistakes show before the model is
/// solved.
Outcome Parser::completeLinkArguments() {
  const OutputOperation& operation = output.operation;
  const std::size_t given = link.arguments.size();
  const bool toWorkbook = link.token == Token::OLE;
  try {
    // Three cases: listed objects get their missing names filled in, @WRITE pieces are counted
    // against the arguments, and a single figure needs a fixed number of them.
    if (!operation.items.empty())
      link.arguments = toWorkbook ? workbookArguments(ks, link.arguments, operation.items, false)
                                  : databaseArguments(ks, link.arguments, operation.items);
    else if (!operation.figure)
      return checkPieces(static_cast<int>(given));
    else if (toWorkbook ? given > 2 : given != 3)
      return toWorkbook ? BadOleArguments : BadOdbcArguments;
    return GO_ON;
  } catch (const RunEnd& end) {
    return end.status == RunStatus::WrongRangeCount ? BadOleArguments : failed(end);
  }
}

/// Keeps an output statement whose objects or expression are complete.
Outcome Parser::keepOutput() {
  OutputOperation& operation = output.operation;
  const std::size_t arguments = link.arguments.size();
  switch (link.token) {
    case Token::TEXT:
      if (arguments > 2 || (arguments == 2 && link.arguments[1].size() != 1)) return BadTextLinkArguments;
      operation.link = OutputOperation::Text;
      break;
    case Token::POINTER:
      operation.link = OutputOperation::HostMemory;
      break;
    case Token::OLE:
    case Token::ODBC:
      operation.link = link.token == Token::OLE ? OutputOperation::Workbook : OutputOperation::Database;
      break;
    default:
      return Unavailable;
  }
  // Objects of different sets can go together to a workbook, but not to the other links.
  if (operation.link != OutputOperation::Workbook && output.mixed) return DifferentSets;
  if (operation.link == OutputOperation::Workbook || operation.link == OutputOperation::Database)
    if (const Outcome outcome = completeLinkArguments(); outcome != GO_ON) return outcome;
  // Must follow completeLinkArguments, which may replace the argument list. The operation is moved
  // out, so output and link are reset for the next statement.
  operation.arguments = std::move(link.arguments);
  outputsOf(ks).list.push_back(std::move(operation));
  output = {};
  link = {};
  return GO_ON;
}

/// Moves the words of a statement's @WRITE functions to where they wait for the end of a solve.
Outcome Parser::keepOutputExpression() {
  if (const Outcome outcome = endExpression(); outcome != GO_ON) return outcome;
  CompilerLists& lists = ks.compiler;
  const int words = emitted() - start;
  // Starts count from 1, with one entry more than there are expressions. After expressions of 7
  // and 5 words the table holds 1, 8, 13, and the second expression has number 2.
  if (lists.outputCodeStart.count == 0 && !append(ks, lists.outputCodeStart, 1)) return OutOfMemory;
  // Room is made before the views are taken, and the count rises only after the copy.
  if (!reserve(ks, lists.outputCode, words)) return OutOfMemory;
  std::copy_n(view(ks, ks.code.words).data() + start, words,
              view(ks, lists.outputCode).data() + lists.outputCode.count);
  lists.outputCode.count += words;
  if (!append(ks, lists.outputCodeStart, lists.outputCode.count + 1)) return OutOfMemory;
  output.operation.expression = lists.outputCodeStart.count - 1;
  // Takes the expression out of the model's own code again, now that its words are kept elsewhere.
  ks.code.words.count = start;
  lists.lastLineMarked = 0;
  lists.outputCalls = 0;
  unit.state = grammar::OutputEnd;
  return keepOutput();
}

}  // namespace karst
