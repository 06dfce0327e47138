#pragma once

#include <cstdio>

namespace karst {

/// Gives a stream what its file holds at one moment. Of a file that is overwritten while it is read, one
/// would get old and new contents mixed, or half of the new ones. Null when the file doesn't stop changing.
std::FILE* withOneVersion(std::FILE* stream);

}  // namespace karst
