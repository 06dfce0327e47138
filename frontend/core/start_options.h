#pragma once

#include <QStringList>
#include <optional>

namespace karst {

/// What the command line asks for: -O and the name of a file to open, -L one for the log, -T one with
/// commands; the name follows the letter at once. A name alone is a file to open.
struct StartOptions {
  std::optional<QString> file, log, commands;

  explicit StartOptions(const QStringList& words);
};

}  // namespace karst
