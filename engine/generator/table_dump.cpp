/*
 * Writes the tables of a compiled model as fixed-width text, one writeLine per row.
 * listCompiledModel sets the order: sets, expressions, procedures. listSets prints the counts
 * first and then hands over to the set table, the member lists and the owner lists, which all read
 * the same ks.sets. The tables count from 1, and a range of entries ends where that of the next
 * set begins, so some reads go to the entry one past the last set.
 */
#include <array>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"

// Prints the tables of a compiled model, for debugging.

namespace karst {
namespace {

constexpr std::size_t SHORT_NAME = 8;  // so much of a name fits into a column

std::string blanks(std::size_t n) {
  return std::string(n, ' ');
}
// A rule under a heading, indented by four blanks like the headings: hyphens(28) makes a line of
// 32 characters.
std::string hyphens(std::size_t n) {
  return blanks(4) + std::string(n, '-');
}

// Cuts or pads a name to exactly SHORT_NAME characters so that the number fields after it line up:
// WAREHOUSES becomes WAREHOUS, and ROUTE gets three blanks.
std::string column(std::string_view name) {
  std::string text(name.substr(0, SHORT_NAME));
  text.resize(SHORT_NAME, ' ');
  return text;
}

void listSetTable(KSTTYPE& ks) {
  const SetStore& s = ks.sets;
  const int sets = s.setNames.names.count;
  for (const std::string_view line :
       {"                     PTR TO      PTR TO      NO. OF   START OF  START OF",
        "    INDEX  SET NAME  INDEX STUB  ATTR STUB   ENTRIES  INDX ENT  ATTR ENT",
        "           (KSNAME)  (LXSTUB)    (LASTUB)    (IHSMNMEMS) (INXNTR)  (INANTR)  (ITSDNS)"})
    writeLine(ks, line);
  writeLine(ks, hyphens(78));
  for (int set = 1; set <= sets; ++set)
    writeLine(
        ks,
        integerField(set, 8) + ")" + blanks(3) + column(nameAt(ks, s.setNames, set)) +
            integerField(at(ks, s.firstIndexSet, set), 8) + integerField(at(ks, s.firstAttribute, set), 12) +
            integerField(at(ks, s.memberTotal, set), 10) + integerField(at(ks, s.firstMemberName, set), 10) +
            integerField(at(ks, s.firstElementSlot, set), 10) + integerField(at(ks, s.denseMark, set), 10));
  // The entry after the last set holds no set; its two starts tell where the index stubs and
  // attributes of the last set end. The three hyphens and the field of 13 take the 16 places that
  // a name of 8 and a field of 8 take in the rows above, so the columns still line up.
  writeLine(ks, integerField(sets + 1, 8) + ")" + blanks(3) + "---" +
                    integerField(at(ks, s.firstIndexSet, sets + 1), 13) +
                    integerField(at(ks, s.firstAttribute, sets + 1), 12));
  writeBlank(ks);
}

void listMembers(KSTTYPE& ks) {
  const SetStore& s = ks.sets;
  const auto nameLine = [&](int set) { writeLine(ks, blanks(4).append(nameAt(ks, s.setNames, set))); };
  writeLine(ks, "    SET        PRIM SET ELEMENTS");
  writeLine(ks, "    (KSNAME)   (KPNAME)");
  writeLine(ks, hyphens(28));
  for (int set = 1; set <= s.setNames.names.count; ++set) {
    // A primitive set without members doesn't even get its name printed here, whereas the derived
    // list below names its empty sets too.
    if (!isPrimitive(ks, set) || memberCount(ks, set) == 0) continue;
    nameLine(set);
    // The names of a set's members stand side by side in primitiveMembers: with first = 5 and
    // three members, the loop prints the names 5, 6 and 7.
    const int first = at(ks, s.firstMemberName, set);
    for (int member = 0; member < memberCount(ks, set); ++member)
      writeLine(ks, blanks(15).append(nameAt(ks, s.primitiveMembers, first + member)));
  }
  writeBlank(ks);

  writeLine(ks, "    DERIVED SET ELEMENTS (IHSMLIST)");
  writeLine(ks, hyphens(31));
  for (int set = 1; set <= s.setNames.names.count; ++set) {
    if (isPrimitive(ks, set)) continue;
    nameLine(set);
    // Numbers the single indices of a set, not its members, and starts again with each set. In a
    // set of two dimensions member 1 fills entries 1 and 2, and member 2 fills entries 3 and 4.
    int entry = 0;
    for (int member = 1; member <= memberCount(ks, set); ++member) {
      // Has no initial values; only the first `dimension` places are read after tupleOfMember.
      std::array<int, MAX_DIMENSION> tuple;
      const int dimension = tupleOfMember(ks, set, member, tuple);
      for (int i = 0; i < dimension; ++i)
        writeLine(ks, integerField(++entry, 8) + ")" + integerField(tuple[i], 8));
    }
  }
  writeBlank(ks);
}

void listOwners(KSTTYPE& ks) {
  const SetStore& s = ks.sets;
  writeLine(ks, "    INDEX STUB LIST:");
  writeLine(ks, "    INDEX     ID OF SET");
  writeLine(ks, "              (NDXSTB)");
  writeLine(ks, hyphens(19));
  // The start stored one past the last set bounds the list of index stubs. If it is 6, the stubs 1
  // to 5 are printed.
  for (int i = 1; i < at(ks, s.firstIndexSet, s.setNames.names.count + 1); ++i)
    writeLine(ks, integerField(i, 8) + ")" + integerField(at(ks, s.positionSets, i), 14));
  writeBlank(ks);

  writeLine(ks, "    ATTRIBUTE STUB LIST:");
  writeLine(ks, "    INDEX   NAME     ID OF OWNER");
  writeLine(ks, "            (KANAME)    (IDOWNR)");
  writeLine(ks, hyphens(28));
  for (int attribute = 1; attribute <= s.attributeNames.names.count; ++attribute)
    writeLine(ks, integerField(attribute, 8) + ")" + blanks(3) +
                      column(nameAt(ks, s.attributeNames, attribute)) +
                      integerField(at(ks, s.attributeOwner, attribute), 12));
  writeBlank(ks);
}

void listProcedures(KSTTYPE& ks) {
  const CompilerLists& lists = ks.compiler;
  const int count = lists.procedures.names.count;
  if (count < 1) return;
  writeBlank(ks);
  writeBlank(ks);
  // The second figure is the room in the name table, not a count of procedures.
  writeLine(ks, "    PROC COUNT=" + integerField(count, 6) +
                    " MAX PROCS =" + integerField(lists.procedures.names.capacity, 8));
  writeBlank(ks);
  writeLine(ks, "   PROC ID   NAME/ARGS         ARGS   INS PTR");
  for (int procedure = 1; procedure <= count; ++procedure) {
    // Procedure names get 16 places instead of the 8 that column() allows, so they are cut and
    // padded here.
    std::string name(nameAt(ks, lists.procedures, procedure).substr(0, 16));
    name.resize(16, ' ');
    writeLine(ks, integerField(procedure, 11) + blanks(3) + name +
                      integerField(at(ks, lists.procedureArgs, procedure), 6) +
                      integerField(at(ks, lists.procedureStart, procedure), 10));
  }
  writeBlank(ks);
  writeBlank(ks);
}

}  // namespace

// Prints nothing for a model without sets, so the three tables below can count on at least one
// set.
void listSets(KSTTYPE& ks) {
  const SetStore& s = ks.sets;
  if (s.setNames.names.count < 1) return;
  writeBlank(ks);
  writeBlank(ks);
  writeLine(ks, "    SETS=" + integerField(s.setNames.names.count, 6) +
                    " ATTRIBUTES=" + integerField(s.attributeNames.names.count, 6) +
                    " VARS =" + integerField(ks.vars.totalCount, 8));
  writeBlank(ks);
  writeLine(ks, "    SET COLLISIONS=" + integerField(s.collisions, 10) + " LOOKUPS=" +
                    integerField(s.lookups, 12) + " SET REHASHES=" + integerField(s.rehashes, 6));
  writeBlank(ks);
  listSetTable(ks);
  listMembers(ks);
  listOwners(ks);
}

// listSets and listProcedures each leave their part out when it would be empty, so a model without
// sets still gets its procedures listed.
void listCompiledModel(KSTTYPE& ks) {
  listSets(ks);
  listExpressions(ks);
  listProcedures(ks);
}

}  // namespace karst
