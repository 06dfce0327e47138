#pragma once

#include "frontend/core/styled_text.h"

class QTextCursor;
class QTextDocument;

namespace karst {

// The text of an editor with its styles, to and from a file's.

/// In place of what is selected; the caret stands behind it afterwards.
void insertStyledText(QTextCursor& cursor, const StyledText& text);
StyledText styledTextOf(const QTextDocument& document);

}  // namespace karst
