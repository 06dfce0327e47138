#pragma once

#include <QString>
#include <QStringView>
#include <vector>

namespace karst {

// Model text, one line at a time. A comment goes on through the lines until a semicolon ends it; quoted text
// ends with its line at the latest.

enum class SyntaxPart { Keyword, Comment };

/// A piece of a line that has a colour of its own.
struct SyntaxRange {
  int start;
  int length;
  SyntaxPart part;
};

std::vector<SyntaxRange> scanLine(QStringView line, bool beginsInComment);

/// Whether the comment in which the line ends goes on in the next one.
bool endsInComment(QStringView line, bool beginsInComment);

/// Puts blanks in place of comments and quoted text.
void blankOutNonCode(QString& line, bool beginsInComment);

/// Words of the language that are shown in colour, in either case.
bool isKeyword(QStringView word);

}  // namespace karst
