/*
 * Decodes ranges of code words and writes each instruction as text. listExpressions walks through
 * the expressions, set conditions and @WRITE lists and hands each range that is not empty to
 * listInstructions, where a Listing writes one instruction after another until it refuses one. The
 * operation's kind of operands decides what operandText puts behind the name and what moreLines
 * puts below it.
 */
#include <string>

#include "engine/compiler/instruction_list.h"
#include "engine/executor/executor.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"

// Compiled code in readable form, for the trace.

namespace karst {
namespace {

std::string blanks(std::size_t n) {
  return std::string(n, ' ');
}

std::string_view relationName(int relation) {
  constexpr std::string_view names[] = {"MN", "GT", "EQ", "LT", "MX", "VT", "ST"};
  // A relation below Minimize becomes a huge unsigned number, so one comparison catches both ends.
  // Minimize gives place 0 and "MN"; an unknown relation gives an empty name, and operandText then
  // prints its number.
  const std::size_t place = static_cast<std::size_t>(relation - static_cast<int>(Relation::Minimize));
  return place < std::size(names) ? names[place] : std::string_view();
}

/// Writes one instruction after the other.
class Listing {
 public:
  explicit Listing(KSTTYPE& ks) : ks_(ks) {}
  bool write(const Instruction& i);  ///< false: the list is damaged

 private:
  void more(const std::string& text) { writeLine(ks_, " " + text); }
  std::string nameOf(const NameTable& table, int i) { return std::string(nameAt(ks_, table, i)); }
  std::string operandText(const Instruction& i);
  void moreLines(const Instruction& i);

  KSTTYPE& ks_;
};

/// What stands behind the operation's name.
std::string Listing::operandText(const Instruction& i) {
  // Some operations have an empty span, in which operand 0 must not be read.
  const int first = i.operands.empty() ? 0 : i.operands[0];
  switch (operationOf(i.op).operands) {
    case Operands::None:
    case Operands::Submodels:
    case Operands::Attribute:
    case Operands::SortKeys:
      return {};
    case Operands::Relation: {
      const std::string_view name = relationName(first);
      return name.empty() ? "   *****> " + integerField(first, 6) : blanks(9).append(name);
    }
    case Operands::Token:
      return integerField(first, 6);
    case Operands::Number:
      return exponentField(i.number(), 20, 8);
    case Operands::Variable:
      return blanks(3) + nameOf(ks_.vars.names, first);
    case Operands::Element:
      // A set's attributes are numbered in a row: with its first at 5 and operand 0 equal to 3,
      // this names attribute 7.
      return blanks(3) +
             nameOf(ks_.sets.attributeNames, at(ks_, ks_.sets.firstAttribute, i.operands[1]) + first - 1);
    case Operands::Row:
      return blanks(3) + nameOf(ks_.rows.names, first);
    case Operands::Submodel:
      return blanks(3) + nameOf(ks_.compiler.submodels, first);
    case Operands::Set:
      return i.op == Op::PSHSTREF ? std::string() : blanks(3) + nameOf(ks_.sets.setNames, first);
    case Operands::SetOrNone:
      return first > 0 ? blanks(3) + nameOf(ks_.sets.setNames, first).substr(0, 32) : "   <UNKNOWN=0>";
    case Operands::Range:
      return blanks(3) + nameOf(ks_.sets.setNames, first);
    case Operands::Text:
      return blanks(3) + integerField(first, 10);
    case Operands::Transfer:
      // Operands 0 to 2 stand on the instruction's own line; moreLines goes on from operand 3.
      return (first == 0 ? "INPUT      LHS=" : "OUTPUT     LHS=") + integerField(i.operands[1], 8) +
             "   RHS=" + integerField(i.operands[2], 8);
    default:
      return integerField(first, i.op == Op::GENSCEN ? 10 : 8);
  }
}

void Listing::moreLines(const Instruction& i) {
  switch (operationOf(i.op).operands) {
    case Operands::Attribute:
      return writeLine(ks_, blanks(20) + nameOf(ks_.sets.attributeNames, i.operands[0]));
    case Operands::Set:
      if (i.op == Op::PSHSTREF) writeLine(ks_, blanks(20) + nameOf(ks_.sets.setNames, i.operands[0]));
      return;
    case Operands::Submodels:
      for (const int submodel : i.operands.subspan(1))
        writeLine(ks_, blanks(20) + nameOf(ks_.compiler.submodels, submodel));
      return;
    case Operands::SortKeys:
      // Pairs of object and kind follow operand 0. Kind 4 or -4 means an attribute, another kind a
      // set, and a negative one a decreasing order: the pair 7, -4 gives the name of attribute 7
      // with "(DECREASING)" below it.
      for (std::size_t k = 1; k < i.operands.size(); k += 2) {
        const int object = i.operands[k], kind = i.operands[k + 1];
        const bool attribute = kind == 4 || kind == -4;
        more(blanks(20) + nameOf(attribute ? ks_.sets.attributeNames : ks_.sets.setNames, object));
        if (kind < 0) more(blanks(22) + "(DECREASING)");
      }
      return;
    case Operands::Transfer:
      // A positive object is printed with its partner. From -1 to -4 it selects a query, so -3
      // takes asked[2], "@TIME()"; 0 and numbers below -4 print nothing.
      for (std::size_t k = 3; k + 1 < i.operands.size(); k += 2) {
        constexpr std::string_view asked[] = {"@STATUS()", "@ITERS()", "@TIME()", "@OBJBND()"};
        const int object = i.operands[k];
        if (object > 0)
          more(blanks(16) + "OBJ=" + integerField(object, 12) +
               " MOD=" + integerField(i.operands[k + 1], 12));
        else if (object < 0 && object >= -4)
          more(blanks(16).append(asked[-object - 1]));
      }
      return;
    case Operands::Range: {
      // The head of the first text is operand 1 and its words follow from operand 2: if it takes 3
      // words, the second text begins at operand 5.
      const int second = 2 + static_cast<int>(textWords(i.operands[1]));
      writeLine(ks_, blanks(17) + "STRING 1: " + std::string(i.text(1)));
      writeLine(ks_, blanks(17) + "STRING 2: " + std::string(i.text(second)));
      return;
    }
    default:
      return;
  }
}

bool Listing::write(const Instruction& i) {
  const Operation& operation = operationOf(i.op);
  if (operation.name.empty()) {
    showMessage(ks_, msg::OptimizerFailure);
    return false;
  }
  // Name tables count from 1, so these numbers are tested before operandText looks them up.
  if ((i.op == Op::PUSHV || i.op == Op::PUSHSUBM) && i.operands[0] < 1) {
    more("*** HALTING TRANSLATION DUE TO ERROR ***");
    return false;
  }
  if (i.op == Op::PUSHS && i.operands[1] < 1) {
    more(" ********* I LIST BAD **********");
    return false;
  }
  // These two are listed one position after their own: 40 is shown as 41.
  const bool secondWord = i.op == Op::NOP_CLOSE || i.op == Op::ITERATESET;
  std::string name(operation.name);
  name.resize(12, ' ');
  writeLine(ks_, integerField(i.position + secondWord, 10) + ")   " + name + operandText(i));
  moreLines(i);
  return true;
}

void header(KSTTYPE& ks, std::string_view what, int number, std::size_t hyphens) {
  writeBlank(ks);
  writeLine(ks, blanks(4).append(what) + integerField(number, 7));
  writeLine(ks, blanks(4) + std::string(hyphens, '-'));
}

}  // namespace

// Both first and last are included. After a refused instruction the rest of the range is left out,
// but listExpressions still goes on to its next range.
void listInstructions(KSTTYPE& ks, Block<int> code, int first, int last) {
  const View<int> words = view(ks, code);
  Listing listing(ks);
  for (const Instruction& i :
       Instructions({words.data(), static_cast<std::size_t>(words.size())}, first, last))
    if (!listing.write(i)) break;
  showOutput();
}

void listExpressions(KSTTYPE& ks) {
  // Each range ends just before the next one starts, so starts needs one entry more than there are
  // ranges. Starts 1, 8, 8 give words 1 to 7, then 8 to 7, an empty range that gets no heading.
  const auto ranges = [&](std::string_view what, int count, Block<int> starts, Block<int> code) {
    for (int k = 1; k <= count; ++k) {
      const int first = at(ks, starts, k), last = at(ks, starts, k + 1) - 1;
      if (last < first) continue;
      header(ks, what, k, 18);
      listInstructions(ks, code, first, last);
    }
  };
  const CompilerLists& lists = ks.compiler;
  ranges("EXPRESSION:", ks.code.expressionCount, ks.code.expressionStart, ks.code.words.block);
  if (ks.code.expressionCount > 0) writeBlank(ks);
  ranges("SET CONDITION ON SET:", ks.sets.setNames.names.count, ks.sets.firstConditionWord,
         ks.sets.conditionWords.block);

  if (lists.submodels.names.count > 0) {
    writeBlank(ks);
    writeLine(ks, " SUBMODEL:                               EXPRESSION POINTERS:");
  }
  for (int s = 1; s <= lists.submodels.names.count; ++s) {
    std::string name(nameAt(ks, lists.submodels, s));
    name.resize(32, ' ');
    // Each submodel has two entries: number 3 has its pointers at places 5 and 6.
    writeLine(ks, blanks(4) + name + integerField(at(ks, lists.submodelRange, 2 * s - 1), 12) +
                      integerField(at(ks, lists.submodelRange, 2 * s), 12));
  }

  const GrowingBlock<int>& codes = lists.outputCodeStart;
  // The last start only closes the list before it, hence one less; a count of 0 gives -1 and no
  // pass.
  ranges("@WRITE() INS LIST:", codes.count - 1, codes.block, lists.outputCode.block);

  if (lists.posdAttributes.count > 0) header(ks, "POSD MATRICES:", lists.posdAttributes.count, 21);
  for (int k = 1; k <= lists.posdAttributes.count; ++k)
    writeLine(ks, blanks(9).append(nameAt(ks, ks.sets.attributeNames, at(ks, lists.posdAttributes, k))));
}

}  // namespace karst
