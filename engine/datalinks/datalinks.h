#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/datalinks/data_input.h"
#include "engine/kernel/state.h"
#include "engine/reports/object_table.h"
#include "engine/reports/value_table.h"

// The public interface of data links: data from text files, workbooks, databases, R and the host's memory,
// and results back to them. Whatever fails here throws RunEnd: a statement that runs ends with it, the
// compiler shows its message, and so do the outputs of DATA sections.

namespace karst {

// --- data in. Every source has a function of the same form: the objects that a statement fills, in its
// order, and how. It returns false, with the variable in N2, when a variable has its value already.

/// What receives data.
struct DataTarget {
  enum Kind { Skipped, Variable, Attribute, Set } kind;
  int number;  ///< of the variable's slot, the attribute or the set
};

/// Which part of a text file a statement reads.
struct TextPart {
  enum Kind { Whole, Lines, Record } kind = Whole;
  int lines = 0;            ///< at most so many
  std::string marker = {};  ///< behind the record
};
/// Without a file name: goes on with the file read last.
bool readTextFile(KSTTYPE& ks, std::optional<std::string> name, const TextPart& part,
                  std::span<const DataTarget> targets, StoreMode mode);
/// A workbook and its ranges: one for each object or column, or one for all; names of objects by default.
bool readWorkbook(KSTTYPE& ks, std::span<const std::string> arguments, std::span<const DataTarget> targets,
                  StoreMode mode);
/// A data source, its table and columns: by default those called like the set and the objects.
bool readDatabase(KSTTYPE& ks, std::span<const std::string> arguments, std::span<const DataTarget> targets,
                  StoreMode mode);
/// An object of R for one object of the model.
bool readR(KSTTYPE& ks, std::span<const std::string> arguments, std::span<const DataTarget> targets,
           StoreMode mode);
/// One array of the host for each target, or one for all.
bool readHostMemory(KSTTYPE& ks, std::span<const double> pointers, std::span<const DataTarget> targets,
                    StoreMode mode);
/// The names in an array of the host, without blank ones; none when the host refuses.
std::optional<std::vector<Name>> hostNames(KSTTYPE& ks, int pointer);

// What sources share.

/// Gives a set its members: a name each, or one for every index position.
void defineSet(KSTTYPE& ks, int set, std::span<const Name> names);
void needSet(KSTTYPE& ks, int set);  ///< builds it
/// Builds the set of an attribute that is about to get `count` values; a primitive set without members gets
/// 1..count. How many members it has.
int buildSetFor(KSTTYPE& ks, int attribute, int count);

/// What a source has for one object: names for a set, else numbers.
struct TargetData {
  const DataTarget& target;  ///< whose slot may move meanwhile
  std::vector<Name> names = {};
  std::vector<double> numbers = {};
};
/// Gives numbers that come row by row to the objects other than sets: each row has one for each of them.
void dealNumbers(std::span<const double> rows, std::span<TargetData> data);
/// Defines sets and fills the other objects, once all counts are right.
bool storeData(KSTTYPE& ks, std::span<const TargetData> data, StoreMode mode);
/// Message 163, with both counts.
[[noreturn]] void refuseCount(KSTTYPE& ks, const std::string& object, std::size_t found,
                              std::size_t expected);

// --- results out

/// What an output statement sends: objects side by side, one figure of the solve, a table for a text file, or
/// what its @WRITE functions gave piece by piece.
struct OutputValues {
  std::vector<TableItem> items = {};
  std::optional<SolveFigure> figure = {};
  std::optional<TableLayout> table = {};
  std::vector<std::variant<double, std::string>> pieces = {};
  int columns = 0;                    ///< so many pieces make a row
  std::span<const int> indices = {};  ///< members of the loops around the statement
};

/// Replaces a file, or adds to its end; without a name: to where output goes now.
void writeTextFile(KSTTYPE& ks, const std::string& name, bool append, const OutputValues& values);
/// Nothing is written unless all ranges have room. `fitsOneCell`: where a range is one cell, what @WRITE
/// gives begins there.
void writeWorkbook(KSTTYPE& ks, std::span<const std::string> arguments, const OutputValues& values,
                   bool fitsOneCell);
/// Fills rows that the table has, from its first on: all of them or none.
void writeDatabase(KSTTYPE& ks, std::span<const std::string> arguments, const OutputValues& values);
void writeR(KSTTYPE& ks, std::span<const std::string> arguments, const OutputValues& values);
/// The arguments of @OLE and @ODBC with all that a statement has left out. `input`: for its data.
std::vector<std::string> workbookArguments(KSTTYPE& ks, std::span<const std::string> given,
                                           std::span<const TableItem> items, bool input);
std::vector<std::string> databaseArguments(KSTTYPE& ks, std::span<const std::string> given,
                                           std::span<const TableItem> items);
/// Sends all objects to one array of the host, or each to one of its own.
void writeHostMemory(KSTTYPE& ks, std::span<const double> pointers, const OutputValues& values);

/// An output statement of a DATA section. It runs after a solve.
struct OutputOperation {
  enum Link { Text, Workbook, Database, HostMemory } link;
  std::vector<std::string> arguments = {};  ///< of the link function
  std::vector<TableItem> items = {};
  std::optional<SolveFigure> figure = {};
  std::optional<TableLayout> table = {};
  int expression = 0;  ///< number of its @WRITE expression in outputCode; 0 = it has none
};
struct OutputOperations {
  std::vector<OutputOperation> list = {};
  std::vector<std::string> texts = {};   ///< those that output statements of CALC sections name by number
  std::vector<TableLayout> tables = {};  ///< likewise
  std::size_t done = 0;                  ///< the first ones, which have run after the last solve
};
OutputOperations& outputsOf(KSTTYPE& ks);  ///< of the model in work
enum class OutputChoice {
  All,
  New,          ///< that have come since the last solve
  SolveFigures  ///< after a run that failed before it could solve: they tell so, and old results stay
};
/// Runs them after a solve. Without a solution, workbooks and databases keep what they hold. One that fails
/// ends them, after its message.
void runOutputOperations(KSTTYPE& ks, OutputChoice choice = OutputChoice::All);

// --- connections

void runRCommands(KSTTYPE& ks, const std::string& commands);  ///< throws RunEnd
void closeConnections(KSTTYPE& ks);  ///< to workbooks and databases; R goes on until the engine ends

}  // namespace karst
