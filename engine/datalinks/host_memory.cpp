/*
 * Moves numbers, names and sets between the model and numbered arrays in the host's memory.
 * Reading sizes a buffer for each target, fills the buffers from one array each or from a single
 * array that all share, and hands them to storeData. Writing turns items into a table and sends
 * its columns one by one or as a single array, row after row. Apart from hostNames, which returns
 * nothing on failure, the functions report a failure by throwing RunEnd.
 */
#include <algorithm>
#include <cmath>

#include "engine/datalinks/datalinks.h"
#include "engine/executor/executor.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

// @POINTER: arrays that the host keeps in its memory, by number.

namespace karst {
namespace {

[[noreturn]] void refuse(KSTTYPE& ks, double pointer) {
  ks.message.number1 = static_cast<int>(pointer);  // which may be 0
  throw RunEnd{RunStatus::BadPointerIndex};
}

int wholePointer(KSTTYPE& ks, double pointer, double tolerance) {
  const bool whole =
      pointer >= 1 && pointer <= LARGEST_CAPACITY && pointer - std::trunc(pointer) <= tolerance;
  if (!whole) refuse(ks, pointer);
  return static_cast<int>(pointer);
}

int lengthOf(KSTTYPE& ks, const DataTarget& target) {
  if (target.kind == DataTarget::Variable) return 1;
  if (target.kind != DataTarget::Attribute) throw RunEnd{RunStatus::BadPointerArguments};
  const int members = buildSetFor(ks, target.number, 0);
  if (members == 0) throw RunEnd{RunStatus::AttributeOfEmptySet};
  return members;
}

// Variables give 0, so they agree with each other when readHostMemory compares the sets of its
// targets.
int setOf(KSTTYPE& ks, const DataTarget& target) {
  return target.kind == DataTarget::Attribute ? at(ks, ks.sets.attributeOwner, target.number) : 0;
}

// Each text is followed by a line feed, so a set of A and B goes out as two lines in one string.
void sendMembers(KSTTYPE& ks, int pointer, int set) {
  std::string members;
  const ObjectTable table = tableOf(ks, std::vector<TableItem>{{ITEM_SET, set}});
  for (int row = 0; row < table.rows; ++row)
    for (const TableColumn& column : table.columns) members.append(column.texts[row]) += '\n';
  if (!PUTPTRSET(ks, pointer, members)) refuse(ks, pointer);
}

/// Fills the values from an array of the host.
void fetch(KSTTYPE& ks, double pointer, double tolerance, std::span<double> values) {
  // A pointer below 1 never reaches wholePointer, so it ends as BadPointerArguments; one that is
  // too large or has a fraction ends there as BadPointerIndex.
  const bool good = pointer >= 1 && GETPTRVALS(ks, wholePointer(ks, pointer, tolerance), values);
  if (!good) throw RunEnd{RunStatus::BadPointerArguments};
}

void send(KSTTYPE& ks, int pointer, std::span<const double> values) {
  if (!PUTPTRVALS(ks, pointer, values)) refuse(ks, pointer);
}

}  // namespace

// Begins with room for 100 names. If the host reports a need of 250, a second call offers 250
// places.
std::optional<std::vector<Name>> hostNames(KSTTYPE& ks, int pointer) {
  std::vector<Name> names(100);
  int count = 0, needed = 0;
  for (int attempt = 1;; ++attempt) {
    // Wipes what a first try may have left, so that both tries start from the same content.
    std::ranges::fill(names, storedName(""));
    const int capacity = static_cast<int>(names.size());
    if (!GETPTRNAMES(ks, pointer, capacity, {names.front().text, names.size() * sizeof(Name)}, count, needed))
      return std::nullopt;
    if (needed <= capacity) break;
    if (attempt == 2) return std::nullopt;  // the host told a need and then exceeded it
    names.resize(needed);
  }
  // A negative count becomes 0 and one beyond the buffer is cut to its size, so resizing can't add
  // entries.
  names.resize(std::clamp<std::size_t>(std::max(count, 0), 0, names.size()));
  std::erase_if(names, [](const Name& name) { return trimmed(name).empty(); });
  return names;
}

bool readHostMemory(KSTTYPE& ks, std::span<const double> pointers, std::span<const DataTarget> targets,
                    StoreMode mode) {
  if (targets.empty() || (pointers.size() != 1 && pointers.size() != targets.size()))
    throw RunEnd{RunStatus::BadPointerArguments};
  std::vector<TargetData> data;
  for (const DataTarget& target : targets)
    data.push_back({target, {}, std::vector<double>(lengthOf(ks, target))});

  // One pointer with one target also comes here, so the branch for a shared array has at least two
  // targets.
  if (pointers.size() == targets.size()) {
    for (std::size_t i = 0; i < targets.size(); ++i) fetch(ks, pointers[i], 1e-8, data[i].numbers);
  } else {
    const RunStatus different =
        mode == StoreMode::Run ? RunStatus::OutputLengthsDiffer : RunStatus::DifferentSets;
    // A shared array holds one value of each target for every member, which only works if the
    // targets have the same set.
    for (const DataTarget& target : targets)
      if (setOf(ks, target) != setOf(ks, targets[0])) throw RunEnd{different, {{}, {}, " ", {}}};
    const std::size_t members = data[0].numbers.size();
    // Targets A and B over three members take six places: A1, B1, A2, B2, A3, B3.
    std::vector<double> byMember(targets.size() * members);  // all targets of the first member come first
    fetch(ks, pointers[0], realOption(ks, opt::FLFTOL), byMember);
    for (TargetData& d : data) d.numbers.clear();
    dealNumbers(byMember, data);
  }
  return storeData(ks, data, mode);
}

void writeHostMemory(KSTTYPE& ks, std::span<const double> pointers, const OutputValues& values) {
  const std::vector<TableItem>& items = values.items;
  const std::size_t objects = values.figure ? 1 : items.size();
  if (objects == 0 || (pointers.size() != 1 && pointers.size() != objects))
    throw RunEnd{RunStatus::BadPointerArguments};
  std::vector<int> arrays;
  // All pointers are checked before anything is sent, so a bad one late in the list leaves the
  // host's arrays untouched.
  for (const double pointer : pointers) arrays.push_back(wholePointer(ks, pointer, 1e-6));

  if (values.figure) return send(ks, arrays[0], std::vector{solveFigure(ks, *values.figure)});
  if (objects == 1 && items[0].kind == ITEM_SET) return sendMembers(ks, arrays[0], items[0].object);
  for (const TableItem& item : items)
    if (item.kind == ITEM_SET || item.kind == ITEM_TEXT) throw RunEnd{RunStatus::MixedPointerObjects};

  const ObjectTable table = tableOf(ks, items, values.indices);
  // Without rows the host isn't called, and its arrays keep what they had.
  if (table.rows == 0) return;
  if (arrays.size() == objects) {
    for (std::size_t i = 0; i < objects; ++i) send(ks, arrays[i], table.columns[i].numbers);
    return;
  }
  // This is the order that readHostMemory expects of a shared array, so the same items can be read
  // back from it.
  std::vector<double> byRow;
  byRow.reserve(objects * table.rows);
  for (int row = 0; row < table.rows; ++row)
    for (const TableColumn& column : table.columns) byRow.push_back(column.numbers[row]);
  send(ks, arrays[0], byRow);
}

}  // namespace karst
