/*
 * Carries text with its fonts, colours and embedded objects into a Qt document and back. Runs and
 * objects count characters from the start of the text; a line break takes one place in the
 * document too, so both sides share their numbers. Going in, the bare text comes first and formats
 * are laid over it; coming out, fragments are read in order and equal neighbours joined.
 */
#include "frontend/windows/styled_document.h"

#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>

namespace karst {
namespace {

/// Where the character that stands for an object keeps what the file said of it.
constexpr int OBJECT_SOURCE = QTextFormat::UserProperty;

QTextCharFormat formatOf(const TextStyle& style) {
  QTextCharFormat format;
  if (!style.font.isEmpty()) format.setFontFamilies({style.font});
  if (style.halfPoints > 0) format.setFontPointSize(style.halfPoints / 2.0);
  if (style.colour) format.setForeground(QColor(QRgb(*style.colour)));
  if (style.bold) format.setFontWeight(QFont::Bold);
  if (style.italic) format.setFontItalic(true);
  if (style.underlined) format.setFontUnderline(true);
  if (style.struckOut) format.setFontStrikeOut(true);
  return format;
}

// Leaves the editor's own font and size unset, so that plain text compares equal to TextStyle()
// and needs no run.
TextStyle styleOf(const QTextCharFormat& format) {
  TextStyle style;
  const QStringList families = format.fontFamilies().toStringList();
  if (!families.isEmpty() && families.first() != WINDOW_FONT) style.font = families.first();
  const int halfPoints = qRound(2 * format.fontPointSize());
  if (halfPoints != WINDOW_HALF_POINTS) style.halfPoints = halfPoints;
  // rgb() has the opacity in its top byte; the mask takes it off, 0xFFFF0000 becoming 0xFF0000.
  if (format.hasProperty(QTextFormat::ForegroundBrush))
    style.colour = format.foreground().color().rgb() & 0xFFFFFF;
  style.bold = format.fontWeight() >= QFont::Bold;
  style.italic = format.fontItalic();
  style.underlined = format.fontUnderline();
  style.struckOut = format.fontStrikeOut();
  return style;
}

}  // namespace

void insertStyledText(QTextCursor& cursor, const StyledText& text) {
  cursor.beginEditBlock();
  const int start = cursor.selectionStart();
  // An empty format, or the text would take on that of the characters before it.
  cursor.insertText(text.text, QTextCharFormat());
  const int end = cursor.position();
  const auto select = [&](int from, int length) {
    cursor.setPosition(start + from);
    cursor.setPosition(start + from + length, QTextCursor::KeepAnchor);
  };
  for (const StyledText::Run& run : text.runs) {
    select(run.start, run.length);
    cursor.setCharFormat(formatOf(run.style));
  }
  for (const StyledText::Object& object : text.objects) {
    select(object.position, 1);
    // Merged, and after the runs: setCharFormat() would wipe the style that a run gave this
    // character.
    QTextCharFormat format;
    format.setProperty(OBJECT_SOURCE, object.source);
    cursor.mergeCharFormat(format);
  }
  cursor.setPosition(end);
  cursor.endEditBlock();
}

StyledText styledTextOf(const QTextDocument& document) {
  StyledText result;
  result.text = document.toPlainText();
  // Bold pieces from 0 to 5 and 5 to 8 become one run of length 8. Bold on two lines stays two
  // runs, as the break between them belongs to no fragment.
  const auto addStyle = [&](int start, int length, const TextStyle& style) {
    if (style == TextStyle()) return;
    StyledText::Run* last = result.runs.empty() ? nullptr : &result.runs.back();
    if (last && last->start + last->length == start && last->style == style)
      last->length += length;
    else
      result.runs.push_back({start, length, style});
  };
  for (QTextBlock line = document.begin(); line.isValid(); line = line.next()) {
    for (auto i = line.begin(); !i.atEnd(); ++i) {
      const QTextFragment piece = i.fragment();
      const QTextCharFormat format = piece.charFormat();
      addStyle(piece.position(), piece.length(), styleOf(format));
      // Neighbouring objects with the same source share a fragment, so each of its characters
      // gives one.
      if (format.hasProperty(OBJECT_SOURCE))
        for (int position = 0; position < piece.length(); ++position)
          result.objects.push_back(
              {piece.position() + position, format.property(OBJECT_SOURCE).toByteArray()});
    }
  }
  return result;
}

}  // namespace karst
