#pragma once

#include <QString>
#include <optional>

namespace karst {

// Windows-1252, in which editors wrote western texts before UTF-8. Five of its bytes mean nothing: they stand
// for the control characters of the same number, so that each text can be written as it was.

QChar westernCharacter(uchar byte);
QString fromWestern(const QByteArray& bytes);
std::optional<QByteArray> toWestern(const QString& text);  ///< none: it has other characters

}  // namespace karst
