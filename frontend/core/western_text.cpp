/*
 * Converts between Windows-1252 and Unicode by way of Latin-1, correcting only the 32 bytes where
 * the two differ.
 */
#include "frontend/core/western_text.h"

namespace karst {
namespace {

constexpr int FIRST = 0x80, LAST = 0x9F;  ///< the bytes that aren't as in Latin-1
// Indexed by byte minus 0x80, so order and count must stay.
constexpr char16_t CHARACTERS[] =
    u"\u20AC\u0081\u201A\u0192\u201E\u2026\u2020\u2021\u02C6\u2030\u0160\u2039\u0152"
    u"\u008D\u017D\u008F\u0090\u2018\u2019\u201C\u201D\u2022\u2013\u2014\u02DC\u2122"
    u"\u0161\u203A\u0153\u009D\u017E\u0178";

}  // namespace

QChar westernCharacter(uchar byte) {
  return byte >= FIRST && byte <= LAST ? QChar(CHARACTERS[byte - FIRST]) : QChar(byte);
}

QString fromWestern(const QByteArray& bytes) {
  QString text = QString::fromLatin1(bytes);
  for (QChar& c : text) c = westernCharacter(uchar(c.unicode()));
  return text;
}

std::optional<QByteArray> toWestern(const QString& text) {
  QByteArray bytes = text.toLatin1();
  for (qsizetype i = 0; i < text.size(); ++i) {
    // "€" becomes "?" in Latin-1, which doesn't read back as "€"; its place 0 in the table then
    // gives byte 0x80. A real "?" passes this check.
    if (westernCharacter(uchar(bytes[i])) == text[i]) continue;
    const qsizetype place = QStringView(CHARACTERS).indexOf(text[i]);
    if (place < 0) return {};
    bytes[i] = char(FIRST + place);
  }
  return bytes;
}

}  // namespace karst
