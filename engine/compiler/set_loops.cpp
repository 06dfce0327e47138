/*
 * Compiles the functions that run over a set, and shares its steps for ':' and ')' with @IFC and
 * @WHILE. Opening a call puts the start value on the stack and pushes a frame; the set name adds a
 * Loop and the code that fetches members; the index list, '|' and ':' add names and tests; the
 * closing ')' adds the operation, the jump back and the exit. Jumps forward are emitted open and
 * filled in once their target is known, so the steps must come in this order. A Loop also notes
 * the parentheses, index names and slots in use when it began, by which later steps check the
 * nesting and endLoop undoes its names.
 */
#include <algorithm>

#include "engine/compiler/parser.h"
#include "engine/kernel/option.h"

// @FOR, @SUM and the other functions that run over a set:
//
//   SETUP set; GETNEXT past the end; [BEGCND test ENDCND IFGOTO GETNEXT]; body; ADD, MAX ...; GOTO GETNEXT;
//   POPSET

namespace karst {

Outcome Parser::openLoop() {
  const Token token = in.token;
  int counter = 1;
  switch (token) {
    // In a model @FOR may lie only within other @FORs, not within @SUM for example. With an empty
    // stack all_of is true, so an outermost @FOR passes.
    case Token::FOR: {
      const bool onlyLoopsAround = std::all_of(stack.begin(), stack.end(),
                                               [](const Frame& frame) { return frame.token == Token::FOR; });
      if (!unit.execute && !onlyLoopsAround) return MisplacedFor;
      emit(Op::BEGFOR);
      break;
    }
    // The value a call starts from is the neutral one of its operation: 0 for a sum, 1 for a
    // product, minus infinity for a maximum, plus infinity for a minimum. It is also the result
    // when no member passes the test.
    case Token::SUM:
      emit(Op::PUSHZ, 1);
      break;
    case Token::PROD:
      emitNumber(1);
      break;
    case Token::MAX:
      emit(Op::PUSH_INF);
      emit(Op::NEGATE);
      break;
    case Token::MIN:
      emit(Op::PUSH_INF);
      break;
    default:  // @WRITEFOR
      if (!unit.execute && section != Section::Data) return WriteForMisplaced;
      if (writesToVector()) return LinkInWrite;
      // While this count is above 0, relation refuses a relation and closeRow adds no row end.
      ++ks.compiler.outputCalls;
      counter = -1;
  }
  push({Entry::Call, token, 0, counter});
  // Counted before loopSet copies the number into the Loop, so colon finds both equal when each
  // inner parenthesis is closed.
  ++parentheses;
  return GO_ON;
}

Outcome Parser::loopSet() {
  const int set = findName(ks, ks.sets.setNames, in.name);
  if (set == 0) return NotASet;
  if (!unit.execute && !markSetUse(ks, unit.submodel, set)) return OutOfMemory;
  if (loops.size() >= DEEPEST_LOOP) return TooManyLoops;
  Loop& loop = loops.emplace_back();
  loop.set = loop.runsOver = set;
  loop.parentheses = parentheses;
  loop.slotsBefore = indexSlots;
  // Index names are numbered from 1, so the loop's names run from here up to the count of the
  // table.
  loop.firstIndex = ks.compiler.indices.count + 1;
  emit(Op::SETUP, set);
  // The exit of GETNEXT stays open until endLoop knows where the loop ends.
  loop.getNext = emitOpenJump(Op::GETNEXT);
  emit(Op::LINEMARK, ks.reader.modelLine);
  ks.compiler.lastLineMarked = std::max(ks.compiler.lastLineMarked, ks.reader.modelLine);
  ++headersOpen;

  const int dimension = dimensionOf(ks, set);
  // With a list, the names arrive one by one and closeIndexList gives them slots. Without one,
  // each position still gets a slot, under a name that nothing can refer to.
  if (in.peek() == '(') {
    loop.indicesToCome = dimension;
    return GO_ON;
  }
  // No name in a text can be that of the comment character.
  for (int i = 0; i < dimension; ++i)
    if (!addIndex({&ks.line.commentCharacter, 1}, 0, ++indexSlots)) return TooManyIndices;
  return GO_ON;
}

// Callers number the index names from 1 while the arrays start at 0, hence the `- 1` wherever such
// a number is used.
bool Parser::addIndex(std::string_view name, int alias, int slot) {
  IndexNames& indices = ks.compiler.indices;
  if (indices.count >= IndexNames::LIMIT) return false;
  indices.name[indices.count] = storedName(name);
  indices.alias[indices.count] = alias;
  indices.slot[indices.count++] = slot;
  return true;
}

Outcome Parser::openIndexList() {
  ++parentheses;
  return GO_ON;
}

// Only another index name may be repeated. findSymbol then gives the number of the latest index so
// called, which is kept as the alias; for a new name it gives 0, which means no alias.
Outcome Parser::indexName() {
  int index;
  const Symbol symbol = findSymbol(ks, in.name, index);
  if (symbol != Symbol::None && symbol != Symbol::Index) return IndexNameInUse;
  if (!addIndex(in.name, index, 0)) return TooManyIndices;
  if (index > 0) ++loops.back().repeated;
  return GO_ON;
}

// Runs between two names. A set of two dimensions starts with 2 to come: the first call leaves 1,
// which closeIndexList requires, and a second call is refused.
Outcome Parser::nextIndex() {
  return loops.back().indicesToCome-- < 2 ? WrongIndexCount : GO_ON;
}

namespace {

/// Whether few of the tuples that a set could have are members: trying out all of them then takes too long.
bool isSparse(KSTTYPE& ks, int set) {
  constexpr double tuplesForEachMember = 10;
  // Reckoned as double, since the product of several member counts can exceed an int. Two parents
  // of 100 members give 10000 tuples: with 500 members the set is sparse, with 1000 it isn't, as
  // 10000 is not above 10 * 1000.
  double tuples = 1;
  for (int i = 0; i < dimensionOf(ks, set); ++i)
    tuples *= memberCount(ks, at(ks, ks.sets.positionSets, at(ks, ks.sets.firstIndexSet, set) + i));
  const int members = memberCount(ks, set);  // 0 as long as the set isn't built: then it has no list
  return members > 0 && tuples > tuplesForEachMember * members;
}

}  // namespace

// An index name that repeats an enclosing one binds the loop to that index: either the loop runs over all
// members and tests for equality, or only over the free positions of the set and tests for membership.
Outcome Parser::closeIndexList() {
  Loop& loop = loops.back();
  if (loop.indicesToCome != 1) return WrongIndexCount;
  --parentheses;
  IndexNames& indices = ks.compiler.indices;
  const int dimension = dimensionOf(ks, loop.set);
  const bool partlyTied = loop.repeated > 0 && loop.repeated < dimension;
  // The plain way: one loop over all members, a slot for each position, and an equality test for
  // repeated names, which indexTest emits later. Running over free positions pays only if some but
  // not all of them are free, and is kept to models with LOOPOP on and a set that isn't sparse.
  if (!partlyTied || unit.execute || integerOption(ks, opt::LOOPOP) == 0 || isSparse(ks, loop.set)) {
    for (int i = loop.firstIndex; i <= indices.count; ++i) indices.slot[i - 1] = ++indexSlots;
    return GO_ON;
  }

  loop.testMembership = true;
  const bool isFor = stack.back().token == Token::FOR;
  bool first = true;
  for (int i = 0; i < dimension; ++i) {
    const int index = loops.back().firstIndex + i;
    // A tied position takes over the slot of the index it repeats, so nothing is fetched for it.
    if (const int alias = indices.alias[index - 1]; alias > 0) {
      indices.slot[index - 1] = indices.slot[alias - 1];
      continue;
    }
    const int parent = at(ks, ks.sets.positionSets, at(ks, ks.sets.firstIndexSet, loops.back().set) + i);
    if (first) {
      // The first free position reuses the loop that loopSet has emitted and only exchanges its
      // set. With SETUP at word 51, the set at 52, GETNEXT at 53 and its open exit at 54, getNext
      // is 54 and the set lies two words before it.
      constexpr int fromSetToGetNext = 2;
      if (!outOfMemory) at(ks, ks.code.words, loops.back().getNext - fromSetToGetNext) = parent;
      first = false;
    } else {
      if (loops.size() >= DEEPEST_LOOP) return TooManyLoops;
      // Each further free position opens a level of its own as a copy of the one around it, so the
      // innermost holds what bar and colon need. From here on `loop` would name the outer level,
      // hence loops.back(). With two free positions the innermost has innerLevels 1, and endLoop
      // closes two levels.
      loops.push_back(loops.back());
      ++loops.back().innerLevels;
      loops.back().slotsBefore = indexSlots;
      if (isFor) emit(Op::BEGFOR);
      emit(Op::SETUP, parent);
      loops.back().getNext = emitOpenJump(Op::GETNEXT);
    }
    loops.back().runsOver = parent;
    indices.slot[index - 1] = ++indexSlots;
  }
  return GO_ON;
}

// What a loop tests for each member because of its index names; false when there is nothing to test.
bool Parser::indexTest(const Loop& loop) {
  const IndexNames& indices = ks.compiler.indices;
  if (loop.testMembership) {
    emit(Op::STOPGEN);
    // Pushes the whole tuple in the order of its positions. The test asks for membership in
    // loop.set, not runsOver, which is only a parent here.
    for (int i = loop.firstIndex; i <= indices.count; ++i) emit(Op::PUSHX, indices.slot[i - 1]);
    emit(Op::BEGINGEN);
    emit(Op::IN, loop.set);
    return true;
  }
  bool any = false;
  for (int i = loop.firstIndex; i <= indices.count; ++i) {
    const int alias = indices.alias[i - 1];
    if (alias == 0) continue;
    emit(Op::PUSHX, indices.slot[alias - 1]);
    emit(Op::PUSHX, indices.slot[i - 1]);
    emit(Op::CMPEQ);
    // The first comparison stands alone and each later one is joined to the result so far: two
    // repeated names give two CMPEQ and one AND.
    if (any) emit(Op::AND);
    any = true;
  }
  return any;
}

Outcome Parser::bar() {
  Loop& loop = loops.back();
  emit(Op::BEGCND);
  loop.condition = true;
  // The index test comes before the written condition. If it fails, the jump passes over that
  // condition, and the copy made by DUPETOS is left as the result.
  if (indexTest(loop)) {
    emit(Op::DUPETOS);
    loop.shortcut = emitOpenJump(Op::IFGOTO);
  }
  return GO_ON;
}

// ':' ends the header of a loop or the condition of @IFC and @WHILE.
Outcome Parser::colon() {
  releaseOperators(0);
  // Outside any loop, a ':' in the sets section ends a set's condition, and the attributes follow.
  if (section == Section::Sets && loops.empty()) {
    if (headersOpen-- == 0) return SyntaxError;
    unit.state = grammar::AttributeList;
    return flush(false);
  }
  if (headersOpen == 0 || stack.empty()) return SyntaxError;
  --headersOpen;
  if (stack.back().token == Token::IFC) {
    If& branch = ifs.back();
    if (branch.parentheses != parentheses) return MissingRightParenthesis;
    if (branch.phase != If::Condition) return SyntaxError;
    branch.phase = If::Then;
    emit(Op::ENDCND);
    branch.pending = emitOpenJump(Op::IFGOTO);
    unit.state = grammar::Statement;
    closedItself = true;  // no statement need follow
    started = false;
    return GO_ON;
  }
  if (loops.empty() || loops.back().parentheses != parentheses) return MissingRightParenthesis;
  Loop& loop = loops.back();
  const bool isWhile = stack.back().token == Token::WHILE;
  bool test = isWhile || loop.condition;
  if (loop.condition && !isWhile) {
    if (loop.shortcut > 0) {
      emit(Op::AND);
      // The target is the word after the AND, because on this path only one value lies on the
      // stack.
      jumpTo(loop.shortcut, emitted() + 1);
    }
  } else if (!isWhile && (loop.testMembership || loop.repeated > 0)) {
    emit(Op::BEGCND);
    test = indexTest(loop);
  }
  // closeLoop takes a flag still set as a condition that no ':' has ended.
  loop.condition = false;
  if (test) {
    emit(Op::ENDCND);
    loop.test = emitOpenJump(Op::IFGOTO);
    // A member that fails is skipped by going back to GETNEXT, the word before its exit. A failed
    // @WHILE leaves the loop instead, and endLoop fills in that exit.
    if (!isWhile) jumpTo(loop.test, loop.getNext - 1);
  }
  // The body of @FOR and @WHILE is made of statements.
  if (controlOnTop()) started = false;
  return GO_ON;
}

Outcome Parser::closeLoop(const Frame& frame, int arguments) {
  if (frame.token != Token::IFC && loops.back().condition) return UnterminatedCondition;
  switch (frame.token) {
    case Token::SUM:
      emit(Op::ADD);
      break;
    case Token::MAX:
      emit(Op::MAX);
      break;
    case Token::MIN:
      emit(Op::MIN);
      break;
    case Token::PROD:
      emit(Op::MUL);
      break;
    case Token::WRITEFOR:
      emit(Op::WRITEFOR, arguments);
      output.pieces = arguments;
      break;
    default: {
      const char next = in.peek();
      if (next != ')' && next != ';' && !in.follows(Token::ELSE)) return SyntaxError;
      if (frame.token == Token::IFC && ifs.back().phase == If::Condition) return BadIf;
      // Ends the last statement of the body, which may have come without ';' before the ')'.
      if (const Outcome outcome = closeRow(); outcome != GO_ON) return outcome;
    }
  }
  pop();
  if (frame.token == Token::IFC) {
    // Only now is the end of the branch known, so the jump for a false condition is filled in
    // here.
    jumpTo(ifs.back().pending, emitted() + 1);
    ifs.pop_back();
    closedItself = true;
    return GO_ON;
  }
  const bool isControl = frame.token == Token::FOR || frame.token == Token::WHILE;
  if (!loops.back().breaks.empty() && !isControl) return BadBreak;
  endLoop(frame.token);
  if (isControl) {
    closedItself = true;
    return GO_ON;
  }
  constexpr int plainMarker = 44, extremeMarker = 69;
  if (frame.token != Token::WRITEFOR)
    emit(Op::NOP_CLOSE, frame.token == Token::MAX || frame.token == Token::MIN ? extremeMarker : plainMarker);
  return GO_ON;
}

void Parser::endLoop(Token token) {
  // Closes the levels from the innermost outwards. The number is read once, before the first level
  // is removed.
  for (int level = loops.back().innerLevels; level >= 0; --level) {
    const Loop loop = std::move(loops.back());
    loops.pop_back();
    if (token == Token::WHILE) {
      emitJump(Op::GOTO, loop.getNext);
      jumpTo(loop.test, emitted() + 1);
    } else {
      emitJump(Op::GOTO, loop.getNext - 1);
      emit(Op::POPSET);
      // An exhausted GETNEXT goes to the POPSET just emitted, not past it, so that the set is
      // given up on this way too.
      jumpTo(loop.getNext, emitted());
    }
    // A break in @FOR also has to pass through POPSET. @WHILE has set up no set, so its breaks go
    // to the word after the jump back.
    const int exit = token == Token::WHILE ? emitted() + 1 : emitted();
    for (const int jump : loop.breaks) jumpTo(jump, exit);
    if (token == Token::FOR) emit(Op::ENDFOR);
    // The loop's names end with it, and its slots become free for the next loop.
    ks.compiler.indices.count = loop.firstIndex - 1;
    indexSlots = loop.slotsBefore;
  }
}

}  // namespace karst
