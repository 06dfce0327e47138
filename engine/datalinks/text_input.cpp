/*
 * Reads set members and numbers for the targets of a statement from a text file and passes them on
 * to storeData. readTextFile runs plan, read and store once each, in this order: plan lays out the
 * columns of a record and the count of values, read fills records_ by them, and store parts the
 * result among the targets. A file keeps its slot until its end is met, so a later statement goes
 * on where the last read stopped. Targets that don't fit together and input that can't be used end
 * in a RunEnd before anything is stored.
 */
#include <algorithm>

#include "engine/datalinks/datalinks.h"
#include "engine/datalinks/text_data_file.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/warnings.h"

// Sets and numbers from text files: each record holds a value for every object on the left of the statement.

namespace karst {
namespace {

class TextInput {
 public:
  TextInput(KSTTYPE& ks, std::span<const DataTarget> targets) : ks_(ks), targets_(targets) {}

  void plan();
  void read(const std::string& name, const TextPart& part);
  bool store(StoreMode mode);

 private:
  void findCommonSet();
  bool isTable() const;
  int open(const std::string& name);
  void tellDoubt(const std::string& name);
  [[noreturn]] void fail(TextRead result, const std::string& name, const std::string& line);

  KSTTYPE& ks_;
  const std::span<const DataTarget> targets_;
  int set_ = 0;         ///< that all targets have in common; 0 for variables
  int defined_ = 0;     ///< the set that the file defines
  bool table_ = false;  ///< a record is a member of one set, then a number for each member of another
  DataRecords records_;
};

/// ROWS, X = a table whose columns are the members of X's second set.
bool TextInput::isTable() const {
  if (targets_.size() != 2 || targets_[0].kind != DataTarget::Set ||
      targets_[1].kind != DataTarget::Attribute)
    return false;
  const SetStore& sets = ks_.sets;
  const int rows = targets_[0].number, pairs = at(ks_, sets.attributeOwner, targets_[1].number);
  const int parents = at(ks_, sets.firstParentSet, pairs);
  // The parents of a set s stand in parentSets from firstParentSet[s] up to firstParentSet[s + 1],
  // so the difference counts them. The column set must have members already, since their count is
  // the width of a record, while the rows and the pairs must still be empty.
  return isPrimitive(ks_, rows) && dimensionOf(ks_, pairs) == 2 &&
         at(ks_, sets.firstParentSet, pairs + 1) - parents == 2 &&
         at(ks_, sets.parentSets, parents) == rows && memberCount(ks_, rows) == 0 &&
         memberCount(ks_, pairs) == 0 && memberCount(ks_, at(ks_, sets.parentSets, parents + 1)) > 0;
}

// In a table the rows and the pairs are different sets by design. The attribute comes last there,
// so set_ ends as the set of pairs and defined_ as that of the rows.
void TextInput::findCommonSet() {
  constexpr int none = -1;
  int common = none;
  for (const DataTarget& target : targets_) {
    if (target.kind == DataTarget::Skipped) continue;
    const int set = target.kind == DataTarget::Variable ? 0
                    : target.kind == DataTarget::Set    ? target.number
                                                        : at(ks_, ks_.sets.attributeOwner, target.number);
    // store moves all names into one target, so a second set is refused.
    const bool second = target.kind == DataTarget::Set && defined_ != 0;
    if (second || (common != none && set != common && !table_)) throw RunEnd{RunStatus::DifferentSets};
    common = set;
    if (target.kind == DataTarget::Set) defined_ = set;
  }
  // With no target or only skipped ones there is nothing to store. This also keeps the column list
  // from being empty, by whose size DataRecords::complete divides.
  if (common == none) throw RunEnd{RunStatus::Unsupported};
  set_ = common;
}

void TextInput::plan() {
  // Must come first, as findCommonSet accepts differing sets only when table_ is true.
  table_ = isTable();
  findCommonSet();
  // A set that has its members from others tells how many numbers are needed.
  if (defined_ == 0 && set_ != 0 && !isPrimitive(ks_, set_)) needSet(ks_, set_);
  // The count is known for variables, for a set with members and for one marked MEMBERS_NONE.
  // Otherwise the file sets the number of members and is read to its end. Two attributes of a set
  // with 5 members need 10 numbers.
  const bool known = defined_ == 0 && (set_ == 0 || at(ks_, ks_.sets.membersFinal, set_) == MEMBERS_NONE ||
                                       memberCount(ks_, set_) > 0);
  records_.needed = known ? 0 : DataRecords::ANY;
  for (const DataTarget& target : targets_) {
    std::size_t columns = 1;
    if (target.kind == DataTarget::Set) columns = dimensionOf(ks_, target.number);
    // The attribute of a table takes a column for each member of the second parent: with 3 of them
    // a record is one name and 3 numbers.
    if (target.kind == DataTarget::Attribute && table_)
      columns = memberCount(ks_, at(ks_, ks_.sets.parentSets, at(ks_, ks_.sets.firstParentSet, set_) + 1));
    records_.columns.insert(records_.columns.end(), columns,
                            target.kind == DataTarget::Skipped ? DataColumn::Skipped
                            : target.kind == DataTarget::Set   ? DataColumn::Name
                                                               : DataColumn::Number);
    if (known && target.kind != DataTarget::Skipped)
      records_.needed += set_ == 0 ? 1 : memberCount(ks_, set_);
  }
}

/// The slot in which the file stands open, where it was left.
int TextInput::open(const std::string& name) {
  int slot = findFileSlot(ks_, name);
  if (slot != 0 && ks_.objects->dataFiles[slot] != nullptr) return slot;
  std::FILE* const stream = openStream(name, "r");
  if (stream == nullptr) throw RunEnd{RunStatus::CannotOpenDataFile, {{}, {}, {}, name}};
  const int included = ks_.files.lastTaken;
  slot = takeFileSlot(ks_, name, stream);
  // Put back before the slot is checked, so that opening a data file leaves lastTaken as it was
  // even when no slot is free.
  ks_.files.lastTaken = included;
  if (slot == 0) {
    std::fclose(stream);
    throw RunEnd{RunStatus::TooManyFilesOpen, {{}, {}, {}, name}};
  }
  ks_.objects->dataFiles[slot] = std::make_shared<TextDataFile>();
  return slot;
}

void TextInput::read(const std::string& name, const TextPart& part) {
  const int slot = ks_.files.dataFile = open(name);
  // This shared copy keeps the line readable for fail, even if the table lets go of its own when
  // the file is closed.
  const std::shared_ptr<TextDataFile> file = ks_.objects->dataFiles[slot];
  const TextRead result = readTextData(ks_, slot, part, records_);
  if (result != TextRead::Done) fail(result, name, file->line);
  tellDoubt(name);
}

void TextInput::tellDoubt(const std::string& name) {
  using enum DataRecords::Doubt;
  if (records_.doubt == None) return;
  // A loop may read a file piece by piece.
  const bool inLoop = ks_.compiler.compiling == 0;
  // The insert yields false for a name already there, so a file read in a loop is warned of once.
  // During compiling each doubtful read warns.
  if (inLoop && !ks_.objects->warnedOf.insert(name).second) return;
  setObjectText(ks_, "");
  setSourceText(ks_, name);
  setInputText(ks_, fitToLine(ks_, records_.doubtful));
  showWarning(ks_, records_.doubt == LeftOver   ? Warning::ValuesLeftOver
                   : records_.doubt == Touching ? Warning::TouchingInFile
                                                : Warning::SemicolonInName);
}

void TextInput::fail(TextRead result, const std::string& name, const std::string& line) {
  const int needed = static_cast<int>(records_.needed), found = static_cast<int>(records_.found());
  switch (result) {
    case TextRead::Failed:
      throw RunEnd{RunStatus::CannotReadDataFile, {{}, {}, {}, name}};
    case TextRead::BadInput:
      setInputText(ks_, fitToLine(ks_, line));
      setObjectText(ks_, records_.begun == line ? "" : fitToLine(ks_, records_.begun));
      throw RunEnd{RunStatus::BadDataFileInput, {{}, {}, {}, name}};
    case TextRead::TooMany:
      if (needed == 0) throw RunEnd{RunStatus::AttributeOfEmptySet};
      throw RunEnd{RunStatus::DataFileTooLong, {{0, needed}, {}, {}, name}};
    default:
      ks_.message.number3 = found;  // which may be 0
      if (records_.needed != DataRecords::ANY)
        throw RunEnd{RunStatus::WrongValueCount, {{0, needed, found}, {}, {}, {}}};
      // Without a known count the values only have to fill whole records: in 3 columns, none
      // skipped, 7 values leave one over.
      throw RunEnd{RunStatus::UnevenValues,
                   {{0, static_cast<int>(records_.columns.size()), found, set_}, {}, {}, {}}};
  }
}

bool TextInput::store(StoreMode mode) {
  std::vector<TargetData> data;
  for (const DataTarget& target : targets_) {
    if (target.kind == DataTarget::Skipped) continue;
    data.push_back({target});
    if (target.kind == DataTarget::Set) data.back().names = std::move(records_.names);
  }
  dealNumbers(records_.numbers, data);
  return storeData(ks_, data, mode);
}

}  // namespace

bool readTextFile(KSTTYPE& ks, std::optional<std::string> name, const TextPart& part,
                  std::span<const DataTarget> targets, StoreMode mode) {
  if (!name || name->empty()) {
    const int current = ks.files.dataFile;
    if (current == 0) throw RunEnd{RunStatus::CannotOpenDataFile, {{}, {}, {}, "<UNDEFINED>"}};
    name = ks.files.name[current - 1];
  }
  TextInput input(ks, targets);
  input.plan();
  input.read(*name, part);
  return input.store(mode);
}

}  // namespace karst
