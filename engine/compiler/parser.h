#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/compiler/compiler.h"
#include "engine/compiler/instruction_list.h"
#include "engine/compiler/token_reader.h"
#include "engine/datalinks/datalinks.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"

namespace karst {

/// What the action of a grammar state came to: the next token, the end of the unit, or the message about a
/// mistake.
using Outcome = int;
inline constexpr Outcome GO_ON = -1, DONE = 0;
inline constexpr Outcome REPORTED = 9;  ///< its message has been shown
using enum msg::Message;

/// Compiles one unit of model text: a statement, or a whole SETS, DATA, INIT or CALC section or procedure.
/// The grammar says which tokens may come and which state each leads to; the state's action does the work.
/// The actions are grouped by files.
class Parser {
 public:
  Parser(KSTTYPE& ks, CompileUnit& unit);
  Outcome run();

 private:
  // An entry of the operator stack: an operator that waits for its right side, or an open construct.
  enum class Entry : char { Operator, Call, WholeObjects, Set, Attribute, Row, Procedure };
  struct Frame {
    Entry kind;
    Token token = Token::None;  // operator or function
    int object = 0;             // subscripted object, set of @IN and @INDEX, or the operation of an operator
    int counter = 0;  // arguments to come, the current one included; below 0: any number, counted downwards.
                      // Of an operator: its priority
  };
  // An open set loop, or @WHILE.
  struct Loop {
    int set = 0;
    int runsOver = 0;  // the set itself, or the parent set of one free position of it
    int parentheses = 0;
    int getNext = 0;              // place of GETNEXT's operand; for @WHILE of the start of its condition
    int test = 0;                 // place of the operand of the jump that a false condition takes
    int shortcut = 0;             // place of the operand of the jump past the user's condition
    int indicesToCome = 0;        // of an index list
    int firstIndex = 0;           // entry of its first index name
    int repeated = 0;             // index names that repeat enclosing ones
    bool testMembership = false;  // it runs over the free positions of the set only
    bool condition = false;       // between '|' and ':'
    int slotsBefore = 0;          // index slots in use when it opened
    int innerLevels = 0;          // loops around it that close with it
    std::vector<int> breaks;      // places of the operands of @BREAK's jumps
  };
  struct If {
    enum Phase { Condition, Then, Else } phase = Condition;
    int parentheses = 0;
    int pending = 0;  // place of the operand of the jump past the current part
  };
  struct DataValue {
    double value = 0;
    int status = 0;  // VARIABLE_GIVEN, VARIABLE_ASKED; 0 = left out
  };
  // An object on the left of a DATA statement, or one index position of a derived set.
  struct DataItem {
    enum Kind { Variable, Attribute, Member, Component } kind;
    int object;
    DataValue last = {};
    std::vector<DataValue> waiting = {};  // until the set has its members
    bool isSet() const { return kind == Member || kind == Component; }
  };
  static constexpr int NO_SET_YET = -1;
  struct DataStatement {
    std::vector<DataItem> items;
    int given = 0;
    int required = 0;
    int set = NO_SET_YET;  // that of all objects, 0 for scalar variables
    bool mixed = false;
    int setsDefined = 0;
    bool numbered = false;  // the number of values gives a set its members
    bool touching = false;  // there was a warning of it
    bool negative = false;
    int columns = 0;  // of a table
  };
  struct SortCall {
    Token token = Token::None;
    int target = 0;
    std::vector<int> keys = {};  // pairs of object and kind
    bool bySet = false;
  };
  struct OutputStatement {
    int countPlace = 0;  // of the word that counts the objects; 0 = no such statement
    int given = 0;       // arguments of the link
    int pieces = 0;      // that its @WRITE function gives at once
    int modifier = 0;    // open @DUAL, @RANGEU or @RANGED
    int set = 0;         // that of the objects in a DATA section
    bool mixed = false;
    OutputOperation operation = {};  // of a DATA section
    std::vector<TableArgument> table = {};
  };
  // The link function of a statement in a DATA or INIT section.
  struct LinkCall {
    Token token = Token::None;
    std::vector<std::string> arguments = {};
  };
  enum class Section { None, Sets, Data, Init };

  static constexpr int NO_RELATION = -16, DECLARATION = 3, COMMAND = 4;  // of relationKind, beside Relation
  static constexpr int DEEPEST_LOOP = 31;

  // parser.cpp: the loop over the tokens, and the words written
  Outcome step();
  void startStatement();
  Outcome act();
  Outcome fail(Outcome outcome, int number2);
  void emit(int word);
  void emit(Op op);
  void emit(Op op, int operand);
  void emitNumber(double value);
  void emitText(std::string_view text);
  void emitPacked(std::string_view text);
  int emitOpenJump(Op op);  // the place of its operand
  void emitJump(Op op, int target);
  void jumpTo(int operandPlace, int target);
  void markLine();
  int emitted() const { return ks.code.words.count; }
  bool inModel() const { return !unit.execute && section == Section::None; }

  // operators.cpp
  static int depthOf(const Frame& frame);
  void push(const Frame& frame);
  void pop();
  void releaseOperators(int priority);
  Outcome pushUnary();
  void warnOfOrder(int priority);
  void warnOfMinus();
  Outcome pushBinary();
  bool controlOnTop() const;
  bool atStatementLevel() const;
  Outcome flush(bool relationFollows);

  // operands.cpp
  Outcome operand();
  Outcome nameOperand();
  Outcome unknownOperand();
  bool addVariable(std::string_view name, int& variable);
  Outcome variableOperand(int variable);
  bool readsTargets() const;
  Outcome endTargets();
  Outcome setOperand(int set);
  Outcome attributeOperand(int attribute);
  void emitElement(int attribute);
  bool wholeAttributeMeant();
  bool subscriptByLoops(int dimension);
  void warnOfOtherSet(std::string_view object, int set);
  Outcome openSubscripts();
  Outcome rowOperand(int row);
  Outcome procedureOperand(int procedure);
  Outcome conditionIndex();
  Outcome firstIndexArgument();
  Outcome nextIndexArgument();

  // calls.cpp
  Outcome openCall();
  Outcome openCommand();
  Outcome comma();
  Outcome emptyArgument();
  Outcome close();
  bool statementEndsHere();
  Outcome closeCall(const Frame& frame, int arguments);
  Outcome closeTransfer(Token token, int arguments);
  Outcome openSetCall();
  Outcome sizeCall();
  Outcome emptySetCall();

  // set_loops.cpp
  Outcome openLoop();
  Outcome loopSet();
  bool addIndex(std::string_view name, int alias, int slot);
  Outcome openIndexList();
  Outcome indexName();
  Outcome nextIndex();
  Outcome closeIndexList();
  bool indexTest(const Loop& loop);
  Outcome bar();
  Outcome colon();
  Outcome closeLoop(const Frame& frame, int arguments);
  void endLoop(Token token);

  // statements.cpp
  Outcome objective();
  Outcome relation();
  Outcome semicolon();
  Outcome closeRow();
  Outcome endUnit();
  Outcome endText();
  Outcome rowName();
  Outcome afterRowName();

  // set_declarations.cpp
  bool sectionNamed();
  Outcome openSets();
  Outcome nameInUse();
  Outcome declareSet();
  Outcome parentSet();
  Outcome attributeName();
  Outcome openMembers();
  Outcome memberName();
  Outcome openTuples();
  Outcome addTupleName(int ofSet, std::string_view name);
  Outcome closeMembers();
  Outcome memberRange(int ofSet, std::string_view first, std::string_view last);
  Outcome openSetCondition();
  Outcome endSetDeclaration();

  // data_values.cpp
  Outcome openData();
  void noteDataSet(int ofSet);
  Outcome dataName();
  bool canBuild(int ofSet);
  Outcome dataItems();
  bool memberExpected() const;
  DataItem& nextItem(int& element);
  int slotOf(const DataItem& item, int element);
  Outcome storeValue(int slot, double value, int status);
  Outcome wrongCount(int found);
  Outcome giveValue(double value, int status);
  Outcome dataNumber();
  Outcome dataPrompt();
  Outcome dataOmitted();
  Outcome openTable();
  Outcome dataMember(std::string_view name);
  Outcome endDataStatement();
  Outcome repeatValues();
  Outcome defineMembers();
  Outcome numberMembers(int members);
  Outcome dataRange();
  Outcome endRange();
  Outcome endSection();

  // data_links.cpp
  Outcome openLink();
  Outcome linkArgument();
  Outcome nextLinkArgument();
  Outcome closeOutputLink();
  std::vector<DataTarget> dataTargets() const;
  Outcome failed(const RunEnd& end);
  Outcome importData();
  Outcome hostMembers(int ofSet, double pointer);
  Outcome importHostSet();
  Outcome memberPointer();
  Outcome openRandom();
  Outcome randomSeedName();
  Outcome fillRandomly();
  Outcome completeLinkArguments();
  Outcome checkPieces(int given) const;
  Outcome keepOutput();
  Outcome keepOutputExpression();

  // calc_statements.cpp
  Outcome openCalc();
  Outcome enterBody();
  Outcome leaveBody();
  Outcome openIf();
  Outcome elsePart();
  Outcome openWhile();
  Outcome breakLoop();
  Outcome openSolve();
  Outcome solveSubmodel();
  Outcome closeSolve();
  Outcome openTransfer();
  Outcome openSort();
  Outcome sortKey();
  Outcome closeSort();
  Outcome iterateSet();

  // output_statements.cpp
  Outcome openOutput(Token function, int arguments);
  bool writesToVector() const;
  Outcome endExpression();
  Outcome addOutput(int object, int kind, int ofSet = 0);
  Outcome outputModifier();
  Outcome outputComma();
  Outcome outputText();
  Outcome outputTable();
  Outcome tableName();
  Outcome tableNumber();
  Outcome closeOutputParenthesis();
  Outcome outputName();
  Outcome outputStatus();
  Outcome endOutput();

  // model_parts.cpp
  Outcome title(std::string_view text);
  Outcome openSubmodel();
  Outcome submodelName();
  Outcome endSubmodel();
  Outcome procedureName();
  Outcome parameterName();
  Outcome openProcedure();
  Outcome endProcedure();
  Outcome posdAttribute();
  Outcome determinantOf();

  KSTTYPE& ks;
  CompileUnit& unit;
  TokenReader in;
  const int start;  // words in the list when the unit began
  Section section = Section::None;
  int previousState = 0;
  bool outOfMemory = false;

  // The statement in work.
  bool started = false;
  bool closedItself = true;  // it has its end already, or hasn't begun
  int relationKind = NO_RELATION;
  int targets = 0;  // left of '=': what receives results; -1: nothing can
  Op lastOp = Op::NOP;
  int lastOperand = 0;
  bool subscriptsMayFollow = false;
  bool argumentLeftOut = false;          // the first one of a transfer
  std::string rangeStart, rangeEndName;  // set = first..last
  Token solveToken = Token::None;        // @SOLVE or one of its kin
  std::vector<int> submodels;            // named in it
  SortCall sort;
  OutputStatement output;

  // What is open.
  std::vector<Frame> stack;
  int stackDepth = 0;
  int parentheses = 0;
  std::vector<Loop> loops;
  std::vector<If> ifs;
  int headersOpen = 0;  // loops and conditions that wait for their colon
  int indexSlots = 0;   // index places of a run that the open loops use

  // Sections that fill tables.
  int set = 0;  // being declared
  bool setCondition = false;
  std::vector<int> tuple;  // components of a derived member read so far
  DataStatement data;
  LinkCall link;
  double randomSeedGiven = 0;  // of @QRAND
};

}  // namespace karst
