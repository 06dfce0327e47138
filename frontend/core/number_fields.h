#pragma once

#include <QString>
#include <optional>

namespace karst {

// What people type into number fields. An empty field is 0, and so is a word for "no value".

bool isNoneText(const QString& text);                      ///< N, NO, NON or NONE
std::optional<int> readIntegerField(const QString& text);  ///< nothing: it isn't a whole number
std::optional<double> readRealField(const QString& text);  ///< nothing: not a number, or beyond 1e200

/// Whether a typed value is another one than the stored value, which had more digits than the field shows.
bool valuesDiffer(double stored, double typed);

}  // namespace karst
