#pragma once

#include "engine/kernel/block.h"
#include "engine/kernel/state/relation.h"

namespace karst {

// blocks(use) hands every block that an area owns to the function use, so that a model's release finds them
// all: add new ones there. A tuple of them would cost every file that reads this half a second to compile.

/// The instruction list and the expressions that it is cut into. Words count from 1.
struct InstructionWords {
  GrowingBlock<int> words;  ///< count = NUMINS
  int expressionCount;      ///< NUMEXP
  int expressionCapacity;   ///< of the two blocks below
  /// First word of each expression, with one entry more than there are expressions.
  Block<int> expressionStart;
  Block<int> expressionThreadSafe;  ///< 1 when the expression may run on a worker thread

  void blocks(auto use) { use(words, expressionStart, expressionThreadSafe); }
};

/// Whether a set has its members, as membersFinal keeps it.
enum MembersFinal : int {
  MEMBERS_ASKED_FOR = -1,  ///< its condition is being asked about them
  MEMBERS_OPEN = 0,
  MEMBERS_BUILT = 1,
  MEMBERS_NONE = 2  ///< declared empty by a statement; the others may be empty, too
};

/// The sets of the model (1..count in order of declaration), their index positions, members and attributes.
/// Arrays marked * have one entry more than there are sets, so that a range ends where the next one starts.
struct SetStore {
  NameTable setNames;  ///< its count is the number of sets
  NameTable attributeNames;
  NameTable primitiveMembers;  ///< names of their members, each set's in one stretch

  Block<int> firstIndexSet;       ///< * first index position of the set in positionSets
  Block<int> firstAttribute;      ///< * first attribute of the set
  Block<int> firstParentSet;      ///< * first direct parent of the set in parentSets
  Block<int> firstConditionWord;  ///< * first word of the set's membership condition in conditionWords
  Block<int> memberTotal;
  /// Entry of a primitive set's first member in primitiveMembers; 0 for a derived set.
  Block<int> firstMemberName;
  Block<int> firstElementSlot;   ///< first variable slot of the set's attribute elements; 0 = there are none
  Block<int> denseMark;          ///< below 0: dense (every tuple of the parents' product), 0: stored tuples
  Block<int> membersFinal;       ///< a MembersFinal; from MEMBERS_BUILT on the set is built
  Block<int> tupleBlock;         ///< handle of the members' tuples
  Block<int> tupleCapacity;      ///< capacity of the member tuples, in members
  Block<int> tupleHash;          ///< handle of the member hash
  Block<int> tupleHashSize;      ///< slots of the member hash
  Block<int> addedCount;         ///< members added after the attribute elements were placed
  Block<int> addedSlots;         ///< handle of the added members' first variable slots
  Block<int> addedSlotCapacity;  ///< capacity of that block

  GrowingBlock<int> positionSets;    ///< the primitive set behind each index position
  GrowingBlock<int> parentSets;      ///< direct parents as declared
  GrowingBlock<int> attributeOwner;  ///< the set that declares each attribute
  GrowingBlock<int> conditionWords;  ///< instruction words of all membership conditions

  int lookups, collisions, rehashes;  ///< statistics of the member hashes

  void blocks(auto use) {
    use(setNames, attributeNames, primitiveMembers, firstIndexSet, firstAttribute, firstParentSet,
        firstConditionWord, memberTotal, firstMemberName, firstElementSlot, denseMark, membersFinal,
        tupleBlock, tupleCapacity, tupleHash, tupleHashSize, addedCount, addedSlots, addedSlotCapacity,
        positionSets, parentSets, attributeOwner, conditionWords);
  }
};

/// What is known of a variable, as variableStatus keeps it. From VARIABLE_FIXED on it has a value.
enum VariableStatus : int {
  VARIABLE_ORDINARY = 0,
  VARIABLE_FREE = 1,
  VARIABLE_RELEASED = 2,  ///< by @RELEASE
  VARIABLE_FIXED = 4,     ///< by the analysis of the equations
  VARIABLE_ASKED = 5,     ///< data that the user is asked for
  VARIABLE_GIVEN = 6      ///< data, or assigned by a statement
};

/// Every variable has a slot: scalar variables from slot 1 up, attribute elements at the top end, free slots
/// between.
struct Variables {
  int capacity;       ///< number of slots, the length of every array below
  int scalarCount;    ///< slots 1..scalarCount hold scalar variables
  int trailingCount;  ///< the last trailingCount slots hold attribute elements
  int totalCount;     ///< both together
  int grouped;        ///< 1 or more: some members' elements wait in groups of their own (addedSlots)
  NameTable names;    ///< of the scalar variables

  Block<int> fixingStep;  ///< 0 = given as data; the step that fixed the value; LARGEST_CAPACITY = not fixed
  Block<int> variableStatus;  ///< a VariableStatus
  Block<int> isInteger;
  Block<double> variableValue;
  Block<double> reducedCostValue;
  Block<double> lowerBound;
  Block<double> upperBound;  ///< lower 0 with upper -infinity marks a free variable
  Block<int> variableStage;  ///< the stage arrays exist only while the model has stages
  Block<int> variableStageSource;
  Block<int> variableStageGiven;

  Block<int> hasStartValue;  ///< 1 = the model gave a starting value
  SlotList prioritySlots;    ///< variables with a branching priority
  GrowingBlock<int> priorities;

  SlotBlock slotAtPosition;   ///< positions are those in the generated model
  Block<int> positionOfSlot;  ///< 0 = it has joined the model since
  int fixedCount;             ///< positions 1..fixedCount: fixed by the analysis
  int explicitCount;          ///< the next positions: the solver model's columns
  int parameterCount;

  SlotList promptValues;  ///< slots whose values are asked when the model runs
  SlotList promptStarts;  ///< slots whose starting values are asked

  void blocks(auto use) {
    use(names, fixingStep, variableStatus, isInteger, variableValue, reducedCostValue, lowerBound, upperBound,
        variableStage, variableStageSource, variableStageGiven, hasStartValue, prioritySlots, priorities,
        slotAtPosition, positionOfSlot, promptValues, promptStarts);
  }
};

/// Every generated row; the objective is one of them.
struct Rows {
  int count;
  int capacity;
  NameTable names;  ///< names given in the model; nameEntry points here

  /// Start of the row's member indices in indexValues, one entry more than there are rows.
  Block<int> firstIndexValue;
  Block<int> firstCodeWord;  ///< first instruction word of the row
  Block<int> rowRelation;    ///< a Relation
  Block<int> rowAtPosition;
  Block<int> positionOfRow;  ///< 0 = not in the order
  Block<int> nameEntry;      ///< entry in names, 0 = unnamed
  Block<int> firstColumn;    ///< start of the row's variables in columns
  Block<int> rowVariableCount;
  Block<double> slackValue;
  Block<double> dualPrice;
  Block<int> rowStage;  ///< the stage arrays exist only while the model has stages
  Block<int> rowStageGiven;
  Block<int> isChanceRow;
  Block<int> decompositionBlock;  ///< only while the model declares decomposition blocks

  GrowingBlock<int> indexValues;
  SlotList columns;
  int objectiveRow;  ///< 0 = none

  void blocks(auto use) {
    use(names, firstIndexValue, firstCodeWord, rowRelation, rowAtPosition, positionOfRow, nameEntry,
        firstColumn, rowVariableCount, slackValue, dualPrice, rowStage, rowStageGiven, isChanceRow,
        decompositionBlock, indexValues, columns);
  }
};

/// Index names of the set loops that are open while a statement is compiled, innermost last.
struct IndexNames {
  static constexpr int LIMIT = 48;
  int count;
  int slot[LIMIT];   ///< place of its value among the indices of a run
  int alias[LIMIT];  ///< entry of the enclosing index that it repeats; 0 = none
  Name name[LIMIT];  ///< starts with the comment character for a loop without an index list
};

/// Lists that the compiler keeps beside the instruction words.
struct CompilerLists {
  GrowingBlock<int> rowIndexSets;  ///< per row name, the primitive sets of the loops around it
  Block<int> rowIndexStart;        ///< first entry of each row name in rowIndexSets
  Block<int> rowIndexCount;        ///< number of its entries
  int rowIndexCapacity;            ///< of the two blocks above

  NameTable submodels;
  Block<int> submodelRange;  ///< first and last expression of each submodel, two entries each
  Block<int> setUse;      ///< per model part (1 = outside submodels): handle of a block with one flag a set
  Block<int> setUseSize;  ///< sets that such a block covers

  NameTable procedures;
  Block<int> procedureArgs;          ///< number of parameters
  Block<int> procedureStart;         ///< first word in procedureWords, with one entry more than procedures
  GrowingBlock<int> procedureWords;  ///< the code of all procedures
  NameTable parameters;              ///< of the procedure in work

  NameTable variableSets;            ///< labels of the SOS and CARD sets
  GrowingBlock<int> posdAttributes;  ///< matrices that must be positive semidefinite

  GrowingBlock<int> outputCode;  ///< instruction words of the @WRITE functions in DATA sections
  GrowingBlock<int> outputCodeStart;

  IndexNames indices;
  int compiling;       ///< 1 while statements are compiled, not while a CALC section runs
  int lastLineMarked;  ///< model line of the last LINEMARK
  int outputCalls;     ///< open calls of @WRITE and its like in the statement in work
  int externalInputs;  ///< how often the text took values from outside; it then compiles anew each time

  void blocks(auto use) {
    use(rowIndexSets, rowIndexStart, rowIndexCount, submodels, submodelRange, setUse, setUseSize, procedures,
        procedureArgs, procedureStart, procedureWords, parameters, variableSets, posdAttributes, outputCode,
        outputCodeStart);
  }
};

}  // namespace karst
