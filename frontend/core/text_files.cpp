/*
 * Reads and writes the texts of windows. Loading takes the document out of a compound file if
 * there is one, then reads it as rich text or as plain text, judged by its bytes. Saving goes the
 * other way, but the window's kind chooses the form. The encoding found on loading is meant to be
 * passed back to saveText(), so that a western text stays one.
 */
#include "frontend/core/text_files.h"

#include <QFile>
#include <QStringDecoder>
#include <QtEndian>
#include <cerrno>

#include "frontend/core/compound_file.h"
#include "frontend/core/rich_text_format.h"
#include "frontend/core/syntax_scanner.h"
#include "frontend/core/western_text.h"
#include "links/files/atomic_file.h"

namespace karst {
namespace {

/// Opens the document of a native model, before its rich text.
constexpr quint32 NATIVE_TAG = 101356;

QString withLineFeeds(QString text) {
  // The longest ending goes first: otherwise "\r\r\n" would leave a "\r" behind and become two
  // line ends.
  return text.replace("\r\r\n", "\n").replace("\r\n", "\n").replace('\r', '\n');
}

LoadedText plainText(QByteArray bytes) {
  // Some editors write two bytes or more for each character, and say so at the start.
  if (const auto encoding = QStringConverter::encodingForData(bytes); encoding > QStringConverter::Utf8)
    bytes = QString(QStringDecoder(*encoding)(bytes)).toUtf8();
  // Has to follow the conversion above, since UTF-16 has a zero byte in each ASCII character and
  // would be cut after the first one.
  if (const qsizetype end = bytes.indexOf('\0'); end >= 0) bytes.truncate(end);
  LoadedText loaded;
  QStringDecoder decoder(QStringDecoder::Utf8);
  QString text = decoder(bytes);
  // One invalid sequence makes the whole text count as western, for instance a single byte E9
  // between ASCII letters.
  if (decoder.hasError()) {
    text = fromWestern(bytes);
    loaded.encoding = TextEncoding::Western;
  }
  loaded.text.text = withoutLineNumbers(withLineFeeds(text));
  return loaded;
}

/// Files may hold the colours that the editor gives keywords, comments and parentheses. As a style of the
/// text they would stay when a word is changed.
bool isFromEditor(quint32 colour, QStringView text) {
  switch (colour) {
    case 0x000000:
    case 0x00AF00:
      return true;
    case 0x0000FF:
      return isKeyword(text);
    case 0xFF0000:
      return text == u"(" || text == u")";
    default:
      return false;
  }
}

// Only the colour goes: a bold blue keyword stays bold. Runs left without any special style are
// then removed, as StyledText expects.
StyledText withoutEditorColours(StyledText text) {
  for (StyledText::Run& run : text.runs)
    if (run.style.colour &&
        isFromEditor(*run.style.colour, QStringView(text.text).sliced(run.start, run.length)))
      run.style.colour.reset();
  std::erase_if(text.runs, [](const StyledText::Run& run) { return run.style == TextStyle(); });
  return text;
}

LoadedText documentText(const QByteArray& document) {
  const bool isTagged =
      document.size() >= 16 && qFromLittleEndian<quint32>(document.constData()) == NATIVE_TAG;
  // The tag's four bytes come before the rich text and would hide its beginning from isRichText().
  const QByteArray content = isTagged ? document.mid(sizeof NATIVE_TAG) : document;
  if (isRichText(content)) return {withoutEditorColours(readRichText(content))};
  return plainText(content);
}

QByteArray nativeFile(const StyledText& text) {
  QByteArray document(sizeof NATIVE_TAG, Qt::Uninitialized);
  // Little-endian on every machine, as documentText() reads it.
  qToLittleEndian(NATIVE_TAG, document.data());
  return compoundFileOf(document + writeRichText(text));
}

QByteArray plainFile(const StyledText& text, TextEncoding encoding) {
  QString plain = text.text;
  // Plain text can't hold objects, so the characters that stand for them go too.
  plain.remove(StyledText::OBJECT).replace('\n', "\r\n");
  const std::optional<QByteArray> western =
      encoding == TextEncoding::Western ? toWestern(plain) : std::nullopt;
  // A single character that Windows-1252 lacks turns the whole file into UTF-8; nothing is
  // replaced by "?".
  return western ? *western : plain.toUtf8();
}

}  // namespace

std::optional<LoadedText> loadText(const QString& path, QString& error) {
  QFile file(path);
  if (!file.open(QFile::ReadOnly)) {
    error = file.errorString();
    return {};
  }
  const QByteArray bytes = file.readAll();
  if (file.error() != QFile::NoError) {
    error = file.errorString();
    return {};
  }
  if (!isCompoundFile(bytes)) return documentText(bytes);
  const std::optional<QByteArray> document = documentIn(bytes);
  if (!document) {
    error = "The file is damaged.";
    return {};
  }
  return documentText(*document);
}

bool saveText(const QString& path, WindowKind kind, const StyledText& text, TextEncoding encoding,
              QString& error) {
  const QByteArray bytes = kind == WindowKind::NativeModel ? nativeFile(text) : plainFile(text, encoding);
  AtomicFile replacement(QFile::encodeName(path).toStdString());
  QFile file(QFile::decodeName(replacement.path().c_str()));
  if (file.open(QFile::WriteOnly | QFile::Unbuffered)) {  // close() overlooks a buffer that can't be written
    // A disk that gets full takes a part, and tells why only when it is given the rest.
    const qint64 written = file.write(bytes);
    // If 4096 of 10000 bytes were taken, the second call must take the other 5904; its failure
    // sets the error that is reported below.
    const bool isWhole = written == bytes.size() || file.write(bytes.mid(written)) == bytes.size() - written;
    if (isWhole) {
      // Closed before the commit, so that the file which takes the old one's place is complete and
      // no longer open here.
      file.close();
      if (replacement.commit()) return true;
      // Read at once, before another call can change errno.
      error = qt_error_string(errno);
      return false;
    }
  }
  error = file.errorString();
  return false;
}

QString withoutLineNumbers(const QString& text) {
  // Spares texts without a "]" the copying.
  if (!text.contains(u']')) return text;
  QString result;
  result.reserve(text.size());
  for (qsizetype start = 0; start < text.size();) {
    const qsizetype lineEnd = text.indexOf(u'\n', start);
    const qsizetype end = lineEnd < 0 ? text.size() : lineEnd + 1;
    qsizetype number = start;
    const auto pass = [&](auto&& accepts) {
      while (number < end && accepts(text[number])) ++number;
    };
    pass([](QChar c) { return c == u' '; });
    pass([](QChar c) { return c >= u'0' && c <= u'9'; });
    pass([](QChar c) { return c == u' '; });
    // In "  12]X=1;" the passes stop at 4, so the line is taken from 5. "A[1]" stops at its first
    // letter and stays whole. Each pass may accept nothing, so a "]" at the very start is dropped
    // as well.
    if (number < end && text[number] == u']') start = number + 1;
    result += QStringView(text).sliced(start, end - start);
    start = end;
  }
  return result;
}

}  // namespace karst
