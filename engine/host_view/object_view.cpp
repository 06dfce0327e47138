/*
 * Keeps an outline of the model's objects for hosts that show them as a tree. solveAndOutline runs
 * the solver and, if that run generated the model, builds a new view from the sets, rows and
 * scalars and stores it in ks.objects, from where objectView hands it out. lookAtModel takes the
 * same path as a dry run and then drops a model that can't serve for a real one.
 */
#include <memory>

#include "engine/compiler/compiler.h"
#include "engine/host_view/host_view.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/set_store.h"
#include "engine/reports/reports.h"

namespace karst {

// The tree is a flat list: an entry belongs to the nearest one before it with a lower level, so
// the order of the add calls matters.
struct ObjectView {
  std::vector<OutlineEntry> entries;

  void add(ObjectKind kind, int level, std::string text) {
    entries.push_back({kind, level, std::move(text)});
  }
  void addNames(KSTTYPE& ks, const NameTable& table, ObjectKind kind) {
    // Level 2 puts the names below the heading of level 1 that the caller must have added just
    // before.
    for (int i = 1; i <= table.names.count; ++i) add(kind, 2, std::string(nameAt(ks, table, i)));
  }
  void addSets(KSTTYPE& ks);
  void addUnnamedRows(KSTTYPE& ks);
};

namespace {

/// ROUTES( PLANTS, CUSTOMERS)
std::string setWithParents(KSTTYPE& ks, int set) {
  const NameTable& names = ks.sets.setNames;
  std::string text(nameAt(ks, names, set));
  // The parents of a set end where those of the next set begin; an empty range leaves the bare
  // name without parentheses.
  const int first = at(ks, ks.sets.firstParentSet, set), end = at(ks, ks.sets.firstParentSet, set + 1);
  for (int i = first; i < end; ++i)
    text.append(i == first ? "( " : ", ").append(nameAt(ks, names, at(ks, ks.sets.parentSets, i)));
  return first < end ? text + ")" : text;
}

}  // namespace

void ObjectView::addSets(KSTTYPE& ks) {
  const SetStore& sets = ks.sets;
  if (sets.setNames.names.count == 0) return;
  add(ObjectKind::Sets, 1, "SETS:");
  for (int set = 1; set <= sets.setNames.names.count; ++set) {
    add(ObjectKind::Set, 2, setWithParents(ks, set));
    const int first = at(ks, sets.firstAttribute, set);
    for (int a = first; a < first + attributeCount(ks, set); ++a)
      add(ObjectKind::Attribute, 3, std::string(nameAt(ks, sets.attributeNames, a)));
  }
}

void ObjectView::addUnnamedRows(KSTTYPE& ks) {
  // Delays the heading until an unnamed row turns up, so a model with names for all its rows
  // doesn't show it.
  bool first = true;
  for (int row = 1; row <= ks.rows.count; ++row) {
    if (at(ks, ks.rows.nameEntry, row) != 0) continue;
    if (first) add(ObjectKind::UnnamedRows, 2, "<UNNAMED ROWS>");
    first = false;
    add(ObjectKind::Row, 3, digitsOf(row));
  }
}

// The span points into the stored view, so it must not be kept across a run that renews the view.
std::span<const OutlineEntry> objectView(const KSTTYPE& ks) {
  if (ks.objects->objectView == nullptr) return {};
  return ks.objects->objectView->entries;
}

bool solveAndOutline(KSTTYPE& ks, SolverOperation operation, std::span<const int> submodels, bool freshClock,
                     const std::string& file, int number) {
  // A run that only generates is for the outline, so it renews that even if the model is up to date.
  const bool renews = operation == SolverOperation::Generate || needsGenerating(ks);
  // Taken before the run, like `renews`, since the run itself can change both answers. A call from
  // within another solve leaves the view alone.
  const bool outermost = ks.solver.depth == 0;
  const bool ready = runSolver(ks, operation, submodels, freshClock, file, number);
  // After a failed run the host keeps the view it had.
  if (!ready || !outermost || !renews) return ready;

  const auto outline = std::make_shared<ObjectView>();
  const std::string_view title = modelTitle(ks);
  outline->add(ObjectKind::Model, 0, title.empty() ? "MODEL:" : "MODEL " + std::string(title) + ":");
  outline->addSets(ks);
  outline->add(ObjectKind::Rows, 1, "ROWS:");
  outline->addNames(ks, ks.rows.names, ObjectKind::Row);
  outline->addUnnamedRows(ks);
  if (ks.vars.names.names.count > 0) {
    outline->add(ObjectKind::Variables, 1, "SCALARS:");
    outline->addNames(ks, ks.vars.names, ObjectKind::Variable);
  }
  // Replaces the old view only now that the new one is complete, and before the host is told.
  ks.objects->objectView = outline;
  if (ks.model.rowSyntax == 0) NEWOUTLINESREADY();
  return ready;
}

bool lookAtModel(KSTTYPE& ks) {
  ExecutorState& executor = ks.executor;
  const Restore dryRun(executor.dryRun, 1), skipped(executor.skipped, 0), passes(executor.doubtfulPasses, 0);
  const bool ready = solveAndOutline(ks, SolverOperation::Generate, {}, true, {}, 0);
  // Generation that had to skip something is no basis for a real run. Releasing the compiled and
  // the generated model makes the next run start over, while the outline just built stays.
  if (executor.skipped == ExecutorState::NOTHING) return ready;
  release(ks, ks.model.compiled);
  release(ks, ks.model.generated);
  return ready;
}

}  // namespace karst
