#pragma once

#include <QByteArray>

#include "frontend/core/styled_text.h"

namespace karst {

// Texts in the Rich Text Format, as word processors exchange them.

bool isRichText(const QByteArray& bytes);

/// Takes what it knows (text, fonts, sizes, colours, embedded objects) and passes over the rest.
StyledText readRichText(const QByteArray& bytes);

QByteArray writeRichText(const StyledText& text);

}  // namespace karst
