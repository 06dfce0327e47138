/*
 * Writes a styled text as rich text in two passes over its runs. The first collects fonts and
 * colours, because their tables stand in the header and the runs refer to them by number; the
 * second writes each run as a group, so its style ends with the brace. Text between runs stays in
 * the window's font and size. Runs and objects have to come sorted by position.
 */
#include <QStringList>

#include "frontend/core/rich_text_format.h"

namespace karst {
namespace {

/// Numbers the fonts or colours of a text in the order in which they appear.
template <class Value>
int numberOf(const Value& value, QList<Value>& table) {
  if (!table.contains(value)) table.append(value);
  return int(table.indexOf(value));
}

QByteArray escaped(QStringView text) {
  QByteArray bytes;
  for (const QChar c : text) {
    if (c == u'\n')
      bytes += "\\par\r\n";
    else if (c == u'\t')
      bytes += "\\tab ";
    else if (c == u'\\' || c == u'{' || c == u'}')
      bytes += '\\', bytes += c.toLatin1();
    else if (c.unicode() < 128)
      bytes += c.toLatin1();
    else
      bytes += "\\u" + QByteArray::number(short(c.unicode())) + '?';
  }
  return bytes;
}

}  // namespace

QByteArray writeRichText(const StyledText& text) {
  QStringList fonts = {WINDOW_FONT};
  QList<quint32> colours;
  for (const StyledText::Run& run : text.runs) {
    if (!run.style.font.isEmpty()) numberOf(run.style.font, fonts);
    if (run.style.colour) numberOf(*run.style.colour, colours);
  }

  QByteArray bytes = "{\\rtf1\\ansi\\ansicpg1252\\uc1\\deff0{\\fonttbl";
  for (qsizetype i = 0; i < fonts.size(); ++i)
    bytes += "{\\f" + QByteArray::number(i) + "\\fnil " + escaped(fonts[i]) + ";}";
  bytes += "}\r\n{\\colortbl ;";
  for (const quint32 colour : colours)
    bytes += "\\red" + QByteArray::number(colour >> 16) + "\\green" + QByteArray::number(colour >> 8 & 0xFF) +
             "\\blue" + QByteArray::number(colour & 0xFF) + ';';
  bytes += "}\r\n\\pard\\f0\\fs" + QByteArray::number(WINDOW_HALF_POINTS) + ' ';

  auto object = text.objects.begin();
  // The object iterator is shared by the calls, so pieces must be written from front to back. An
  // object at 3 in the piece 0 to 10 gives the text before 3, its source, then the text from 4,
  // past its placeholder.
  const auto writePiece = [&](int start, int end) {
    for (; object != text.objects.end() && object->position < end; ++object) {
      bytes += escaped(QStringView(text.text).sliced(start, object->position - start)) + object->source;
      start = object->position + 1;
    }
    bytes += escaped(QStringView(text.text).sliced(start, end - start));
  };

  int written = 0;
  for (const StyledText::Run& run : text.runs) {
    writePiece(written, run.start);
    const TextStyle& style = run.style;
    bytes += "{";
    if (!style.font.isEmpty()) bytes += "\\f" + QByteArray::number(numberOf(style.font, fonts));
    if (style.halfPoints > 0) bytes += "\\fs" + QByteArray::number(style.halfPoints);
    // Entry 0 of the table is the empty one, so the first colour is \cf1.
    if (style.colour) bytes += "\\cf" + QByteArray::number(1 + numberOf(*style.colour, colours));
    if (style.bold) bytes += "\\b";
    if (style.italic) bytes += "\\i";
    if (style.underlined) bytes += "\\ul";
    if (style.struckOut) bytes += "\\strike";
    bytes += ' ';
    writePiece(run.start, run.start + run.length);
    bytes += '}';
    written = run.start + run.length;
  }
  writePiece(written, int(text.text.size()));
  return bytes + "\\par\r\n}\r\n";
}

}  // namespace karst
