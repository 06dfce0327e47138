#pragma once

#include "frontend/core/styled_text.h"
#include "frontend/core/window_kinds.h"

namespace karst {

// How the texts of windows stand in files: native models in a compound file with their fonts and colours, all
// others as plain text whose lines end with CR LF. A zero byte ends a text that is read.

/// How the bytes of a plain text tell letters beyond ASCII.
enum class TextEncoding { Utf8, Western };

struct LoadedText {
  StyledText text;
  TextEncoding encoding = TextEncoding::Utf8;
};

/// Nothing when the file can't be read; `error` then says why. What the file holds tells its form, not its
/// name, and line numbers of a listing ("  12]") are dropped.
std::optional<LoadedText> loadText(const QString& path, QString& error);

/// Replaces the file once the whole text is written: after a failure, which `error` explains, the old one is
/// still there.
bool saveText(const QString& path, WindowKind kind, const StyledText& text, TextEncoding encoding,
              QString& error);

/// "  12]X=1;" becomes "X=1;" in every line.
QString withoutLineNumbers(const QString& text);

}  // namespace karst
