/*
 * Sorts the words of the command line in one pass: files add up in their order, while of several
 * logs or command files the last one counts.
 */
#include "frontend/core/start_options.h"

#include <QFile>

namespace karst {

StartOptions::StartOptions(const QStringList& words) {
  for (const QString& word : words) {
    // A path may begin with "/", as switches once did.
    const bool isSwitch = word.startsWith('-') || (word.startsWith('/') && !QFile::exists(word));
    if (!isSwitch) {
      files += word;
      continue;
    }
    const QString text = word.mid(1).trimmed();
    const QString name = text.mid(1).trimmed();
    // A lone "-" gives a null letter, which matches no switch; unknown letters are passed over
    // likewise.
    const QChar letter = text.isEmpty() ? QChar() : text[0].toUpper();
    if (letter == 'O') files += name;
    if (letter == 'L') log = name;
    if (letter == 'T') commands = name;
  }
}

}  // namespace karst
