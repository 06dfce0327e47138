#pragma once

#include <QIcon>
#include <span>

#include "frontend/core/command_ids.h"

namespace karst {

/// A button of the toolbar; a line between two groups has no picture.
struct Tool {
  CommandId command;
  const char* picture;
};

std::span<const Tool> tools();

/// The picture in this colour.
QIcon drawIcon(const char* picture, const QColor& colour);

}  // namespace karst
