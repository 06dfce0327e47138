#pragma once

#include <QByteArray>
#include <optional>

namespace karst {

// Compound files: a small file system within one file, of which models use one stream.

bool isCompoundFile(const QByteArray& file);

/// The document's stream; nothing when the file is damaged or holds none.
std::optional<QByteArray> documentIn(const QByteArray& compoundFile);

QByteArray compoundFileOf(const QByteArray& document);

}  // namespace karst
