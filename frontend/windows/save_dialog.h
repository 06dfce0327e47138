#pragma once

#include <QString>

class QFileDialog;

namespace karst {

/// Asks for a file to write, whose name gets the extension of its type unless it has one: "plan 1.2" has
/// none. Empty = none was chosen.
QString askFileToSave(QFileDialog& dialog);

}  // namespace karst
