/*
 * Turns typed lists into names and groups: blanks part names, colons part groups, and blanks in
 * parentheses go first so that an indexed name stays whole.
 */
#include "frontend/core/object_list.h"

#include <algorithm>

namespace karst {
namespace {

QString withoutBlanksInParentheses(const QString& text) {
  QString result;
  int depth = 0;
  for (const QChar character : text) {
    if (character == '(') ++depth;
    // A surplus closing parenthesis leaves the depth at 0, so later blanks still part names.
    if (character == ')') depth = std::max(depth - 1, 0);
    if (character != ' ' || depth == 0) result += character;
  }
  return result;
}

}  // namespace

ObjectList readObjectList(const QString& text) {
  const QString everything = "*";
  const QString plain = withoutBlanksInParentheses(text.isEmpty() ? everything : text);
  // Runs of blanks shrink to one, so a group of blanks is exactly " " and can be removed. "COST
  // SHIP( 1, 2) : : DEMAND" leaves two groups with starts 0, 2, 3.
  QStringList groups = plain.split(' ', Qt::SkipEmptyParts).join(' ').split(':', Qt::SkipEmptyParts);
  groups.removeAll(" ");
  ObjectList list{groups.join(':'), {}, {0}};
  for (const QString& group : groups) {
    list.names += group.split(' ', Qt::SkipEmptyParts);
    list.groupStarts.push_back(int(list.names.size()));
  }
  return list;
}

QString insertName(const QString& text, int selectionStart, int selectionEnd, const QString& name, int& end) {
  QString before = text.left(selectionStart), after = text.mid(selectionEnd);
  while (before.endsWith(' ')) before.chop(1);
  while (after.startsWith(' ')) after.remove(0, 1);
  if (!before.isEmpty()) before += ' ';
  before += name + ' ';
  // The place is behind the added blank too.
  end = int(before.size());
  return before + after;
}

QStringList readLabels(const QString& text) {
  QStringList labels = text.split(':', Qt::SkipEmptyParts);
  for (QString& label : labels) label = label.trimmed();
  return labels;
}

}  // namespace karst
