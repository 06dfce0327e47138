/*
 * One mutex guards the file and its flags, so that one thread can write while another opens,
 * closes or asks; text written while no file is open is dropped and counts as success.
 */
#include "frontend/core/log_file.h"

#include <utility>

namespace karst {

bool LogFile::open(const QString& path, Start start, bool windowToo) {
  const std::lock_guard lock(mutex_);
  file_.close();
  file_.setFileName(path);
  windowToo_ = windowToo;
  hasFailed_ = false;
  return file_.open(QIODevice::WriteOnly |
                    (start == Start::Append ? QIODevice::Append : QIODevice::Truncate));
}

void LogFile::close() {
  const std::lock_guard lock(mutex_);
  file_.close();
}

bool LogFile::isOpen() const {
  const std::lock_guard lock(mutex_);
  return file_.isOpen();
}

bool LogFile::replacesWindow() const {
  const std::lock_guard lock(mutex_);
  return file_.isOpen() && !windowToo_;
}

bool LogFile::write(std::string_view text) {
  const std::lock_guard lock(mutex_);
  if (!file_.isOpen()) return true;
  const auto length = static_cast<qint64>(text.size());
  const bool written = file_.write(text.data(), length) == length && file_.flush();
  // The first failure sets the flag and returns its old value, false; later failures return true
  // until open() clears it.
  return written || std::exchange(hasFailed_, true);
}

}  // namespace karst
