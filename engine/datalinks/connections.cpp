/*
 * Opens workbooks and databases through link libraries that are loaded on first use, and prepares
 * the names and values exchanged with them. The links live in one DataConnections object, which
 * connections creates when needed and closeConnections drops. openWorkbook and openDatabase return
 * references into it, so these must not be used after closing. Failures end the run by throwing
 * RunEnd with a status and the texts for its message.
 */
#include "engine/datalinks/connections.h"

#include <dlfcn.h>

#include <algorithm>
#include <filesystem>

#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"
#include "fast_paths/fast_paths.h"

namespace karst {
namespace {

DataConnections& connections(KSTTYPE& ks) {
  std::shared_ptr<DataConnections>& open = ks.objects->connections;
  if (open == nullptr) open = std::make_shared<DataConnections>();
  return *open;
}

/// Makes a link with its library, which stands beside the engine's. Loading it takes longer than solving a
/// small model, and few models need one.
template <class Link>
void load(std::unique_ptr<Link>& link, const char* name, RunStatus failure) {
  if (link != nullptr) return;
  Dl_info engine{};
  // Any function of the engine would do here: its address tells from which file the engine was
  // loaded, and the link's library is sought in the same directory.
  dladdr(reinterpret_cast<void*>(&closeConnections), &engine);
  const auto path = std::filesystem::path(engine.dli_fname).replace_filename(name);
  // RTLD_NOW makes unresolved symbols fail here, where they can be reported, and not at a later
  // call. The library is never closed, because the code of the link lives in it.
  void* const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  void* const maker = library == nullptr ? nullptr : dlsym(library, "makeLink");
  if (maker == nullptr) throw RunEnd{failure, {{}, {}, dlerror(), path.string()}};
  // The cast can't be checked, so each library name must go with the Link type whose object its
  // makeLink returns.
  link.reset(reinterpret_cast<Link* (*)()>(maker)());
}

}  // namespace

void closeConnections(KSTTYPE& ks) {
  ks.objects->connections.reset();
}

std::string activeWorkbook(KSTTYPE& ks) {
  // Asking doesn't load the library: without a link the answer is empty.
  const std::unique_ptr<SpreadsheetLink>& link = connections(ks).workbooks;
  return link == nullptr ? std::string() : link->activeWorkbook();
}

SpreadsheetLink& openWorkbook(KSTTYPE& ks, const std::string& fileName) {
  std::unique_ptr<SpreadsheetLink>& link = connections(ks).workbooks;
  // With the fast path off, each call starts with a new link, which ends references from earlier
  // calls. Otherwise load finds the link and returns at once.
  if (!enabled(FastPath::OpenSources)) link.reset();
  load(link, "karnxl5.so", RunStatus::CannotOpenInclude);
  if (!link->openWorkbook(fileName)) throw RunEnd{RunStatus::CannotOpenInclude, {{}, {}, {}, fileName}};
  return *link;
}

// Never returns. `otherwise` is the status for results that have none of their own here.
void refuseRange(SheetResult result, const std::string& range, RunStatus otherwise) {
  const RunStatus status = result == SheetResult::RangeNotFound   ? RunStatus::RangeNameNotFound
                           : result == SheetResult::Discontinuous ? RunStatus::WorkbookRangeDiscontinuous
                           : result == SheetResult::OutOfMemory   ? RunStatus::OutOfSystemMemory
                           : result == SheetResult::NoRoom        ? RunStatus::NoRoomForFile
                                                                  : otherwise;
  throw RunEnd{status, {{}, {}, range, range}};
}

OdbcLink& openDatabase(KSTTYPE& ks, const std::string& source) {
  DataConnections& open = connections(ks);
  // Only the same source is reused; an empty one always connects anew.
  if (enabled(FastPath::OpenSources) && !open.source.empty() && open.source == source) return *open.database;
  // Cleared before the attempt: if A is open and connecting to B fails, the next request for A
  // connects again and doesn't take the link as still joined to A.
  open.source.clear();
  load(open.database, "karndb3.so", RunStatus::DatabaseServerError);
  // This text stands if the link isn't ready, because connect, which receives `error`, is then not
  // called.
  std::string error = "Could not initialize database object.";
  const DataLinks& user = ks.links;
  const bool connected =
      open.database->ready() &&
      open.database->connect(source, {user.odbcUser, static_cast<std::size_t>(user.odbcUserLength)},
                             {user.odbcPassword, static_cast<std::size_t>(user.odbcPasswordLength)}, error);
  if (!connected) throw RunEnd{RunStatus::DatabaseServerError, {{}, {}, error, {}}};
  open.source = source;
  return *open.database;
}

std::vector<TableItem> itemsOf(std::span<const DataTarget> targets) {
  std::vector<TableItem> items;
  for (const DataTarget& target : targets) {
    // One skipped target refuses the whole list, so the items match the targets one to one.
    if (target.kind == DataTarget::Skipped) throw RunEnd{RunStatus::Unsupported};
    items.push_back({target.kind == DataTarget::Set         ? ITEM_SET
                     : target.kind == DataTarget::Attribute ? ITEM_ATTRIBUTE
                                                            : ITEM_VARIABLE,
                     target.number});
  }
  return items;
}

void traceArguments(KSTTYPE& ks, int level, const std::string& title,
                    std::span<const std::string> arguments) {
  trace(ks, level, title + std::to_string(arguments.size()));
  for (std::size_t i = 0; i < arguments.size(); ++i)
    trace(ks, level, "    STRING( " + std::to_string(i + 1) + ")=" + arguments[i]);
}

std::vector<std::string> columnNames(KSTTYPE& ks, const TableItem& item) {
  // A set built on others takes one column for each index set, in the order of its positions;
  // everything else takes a single column with its own name.
  if (item.kind != ITEM_SET || isPrimitive(ks, item.object)) return {nameOfItem(ks, item)};
  std::vector<std::string> names;
  const int first = at(ks, ks.sets.firstIndexSet, item.object);
  for (int i = 0; i < dimensionOf(ks, item.object); ++i)
    names.emplace_back(nameAt(ks, ks.sets.setNames, at(ks, ks.sets.positionSets, first + i)));
  return names;
}

CellValues cellValues(const ObjectTable& table) {
  CellValues values;
  values.reserve(table.columns.size() * table.rows);
  // The values run row by row: with 2 columns, the first value of the second row has index 2. Each
  // column needs an entry for every row.
  for (int row = 0; row < table.rows; ++row)
    for (const TableColumn& column : table.columns) {
      if (column.isText)
        values.emplace_back(column.texts[row]);
      else
        values.emplace_back(column.numbers[row]);
    }
  return values;
}

CellValues cellValues(std::span<const std::variant<double, std::string>> pieces) {
  CellValues values;
  values.reserve(pieces.size());
  for (const auto& piece : pieces) std::visit([&](const auto& value) { values.emplace_back(value); }, piece);
  return values;
}

std::vector<Name> validNames(std::span<const char> fields) {
  // The fields have the fixed width of a Name, without separators. An incomplete one at the end is
  // dropped by the division, and the copy is cut to the same length so that it can't run past the
  // names.
  std::vector<Name> names(fields.size() / sizeof(Name));
  std::ranges::copy(fields.first(names.size() * sizeof(Name)), reinterpret_cast<char*>(names.data()));
  bool blank;
  makeValidNames(names, false, blank);
  return names;
}

}  // namespace karst
