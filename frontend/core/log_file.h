#pragma once

#include <QFile>
#include <mutex>
#include <string_view>

namespace karst {

/// A file that gets what the command window shows. The windows open and close it while the engine writes.
class LogFile {
 public:
  enum class Start { Empty, Append };

  bool open(const QString& path, Start start, bool windowToo);  ///< false = it can't be had
  void close();
  bool isOpen() const;
  bool replacesWindow() const;  ///< an open one does, unless the window shall get the text as well

  /// False when text was lost for the first time since it was opened.
  bool write(std::string_view text);

 private:
  mutable std::mutex mutex_;
  QFile file_;
  bool windowToo_ = false, hasFailed_ = false;
};

}  // namespace karst
