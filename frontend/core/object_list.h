#pragma once

#include <QStringList>
#include <vector>

namespace karst {

/// Names of attributes and rows as people list them: "COST SHIP(1,2) : DEMAND" has two groups.
struct ObjectList {
  QString text;                  ///< with no more blanks than it needs; "*" = all objects
  QStringList names;             ///< of all groups
  std::vector<int> groupStarts;  ///< how many names precede each group, and their number

  int groupCount() const { return int(groupStarts.size()) - 1; }
};

ObjectList readObjectList(const QString& text);

/// Puts a name in place of the selected part of such a text, apart from its neighbours. `end` becomes the
/// place behind the name.
QString insertName(const QString& text, int selectionStart, int selectionEnd, const QString& name, int& end);

/// The parts between colons, without blanks around them.
QStringList readLabels(const QString& text);

}  // namespace karst
