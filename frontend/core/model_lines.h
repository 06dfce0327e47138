#pragma once

#include <QString>
#include <vector>

namespace karst {

/// A model text as an editor holds it. Positions count each line's end as one character.
class ModelLines {
 public:
  virtual ~ModelLines() = default;
  virtual int lineCount() const = 0;
  virtual QString line(int number) const = 0;  ///< from 0, without its end
  virtual int startOfLine(int number) const = 0;
  virtual int lineAt(int position) const = 0;

  /// Whether a comment that began further up goes on in this line.
  bool beginsInComment(int line);
  /// The line with blanks in place of comments and quoted text.
  QString code(int line);

  /// The text is another one from this line on.
  void changedFrom(int line);

 private:
  std::vector<bool> beginsInComment_;  // for the first lines, as far as they were needed
};

}  // namespace karst
