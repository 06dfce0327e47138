#pragma once

#include <QString>
#include <optional>
#include <variant>
#include <vector>

#include "engine/host_view/object_kinds.h"
#include "frontend/core/engine_calls.h"

namespace karst {

// The objects of the generated model, and what can be reported about each.

struct OutlineObject {
  ObjectKind kind = ObjectKind::Model;
  int level = 0;  ///< below the one before it, beside it, or back towards the model at 0
  QString name = "MODEL:";
};
std::vector<OutlineObject> readOutline(EngineCalls& engine);  ///< at least the model

struct ObjectReport {
  ObjectKind kind;
  const char* name;
  enum Form { Grid, List, SetTable, AttributeTable } form;
  int mode;  ///< the engine's number for it
};
std::vector<ObjectReport> reportsOn(ObjectKind kind, const QString& object);

/// Writes it, each line at its full width.
void writeReport(EngineCalls& engine, const ObjectReport& report, const QString& object);

struct Grid {
  using Cell = std::variant<QString, double>;
  std::vector<QString> heads;
  std::vector<Cell> cells;  ///< row by row
  int rows = 0;
};
std::optional<Grid> readGrid(EngineCalls& engine, const ObjectReport& report,
                             const QString& object);  ///< none after a message

}  // namespace karst
