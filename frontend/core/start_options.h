#pragma once

#include <QStringList>
#include <optional>

namespace karst {

/// What the command line asks for: -O and the name of a file to open, -L one for the log, -T one with
/// commands; the name follows the letter at once. Names alone are files to open.
struct StartOptions {
  QStringList files;
  std::optional<QString> log, commands;

  explicit StartOptions(const QStringList& words);
};

}  // namespace karst
