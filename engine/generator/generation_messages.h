#pragma once

namespace karst {

/// The message about a row that could not be translated into scalar code.
int rowStatusMessage(int status);

}  // namespace karst
