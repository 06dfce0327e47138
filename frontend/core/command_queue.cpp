/*
 * Passes lines and work from the GUI thread to the worker thread, which sleeps in nextLine() until
 * a line, some work or a flag wakes it. One mutex guards both queues and all flags, and the
 * private helpers expect it to be held. Each piece of work remembers how many lines came before
 * it, which keeps the order across the two queues. Work runs on the worker thread with the mutex
 * released.
 */
#include "frontend/core/command_queue.h"

#include <algorithm>

namespace karst {

void CommandQueue::addLine(std::string line) {
  const std::lock_guard lock(mutex_);
  lines_.push_back(std::move(line));
  news_.notify_all();
}

void CommandQueue::addWork(Work work, Work afterwards) {
  const std::lock_guard lock(mutex_);
  // With two lines still unread, linesBefore is 2; nextLine() takes one off for each line it hands
  // out, and the work runs at 0.
  work_.emplace_back(std::move(work), std::move(afterwards), lines_.size());
  news_.notify_all();
}

void CommandQueue::forgetLines() {
  const std::lock_guard lock(mutex_);
  lines_.clear();
  // The lines that this work stood behind are gone; with its old count it would wait for later
  // ones.
  for (QueuedTask& task : work_) task.linesBefore = 0;
}

void CommandQueue::endWait() {
  const std::lock_guard lock(mutex_);
  endsWait_ = true;
  news_.notify_all();
}

void CommandQueue::quit() {
  const std::lock_guard lock(mutex_);
  quits_ = true;
  news_.notify_all();
}

void CommandQueue::start() {
  const std::lock_guard lock(mutex_);
  waits_ = false;
}

bool CommandQueue::hasStarted() const {
  const std::lock_guard lock(mutex_);
  return hasStarted_;
}

std::string CommandQueue::lineAhead() const {
  const std::lock_guard lock(mutex_);
  return lines_.empty() ? std::string() : lines_.front();
}

bool CommandQueue::isIdle() const {
  const std::lock_guard lock(mutex_);
  return canWork();
}

bool CommandQueue::waitsForLine() const {
  const std::lock_guard lock(mutex_);
  return !isFree_ && !leaves_ && wantsLine();
}

bool CommandQueue::wantsLine() const {
  return waits_ && !isAsked_ && !endsWait_ && lines_.empty();
}

bool CommandQueue::canWork() const {
  return isFree_ && wantsLine() &&
         std::ranges::none_of(work_, [](const QueuedTask& e) { return bool(e.work); });
}

void CommandQueue::leaveCommand() {
  const std::lock_guard lock(mutex_);
  // Has an effect only while a command runs; setFree(true) ends it.
  leaves_ = !isFree_;
  news_.notify_all();
}

bool CommandQueue::isLeaving() const {
  const std::lock_guard lock(mutex_);
  return leaves_;
}

bool CommandQueue::whileIdle(const Work& question) {
  std::unique_lock lock(mutex_);
  if (!canWork()) return false;
  // The flag keeps the worker asleep while the mutex is released, so the question may itself call
  // the queue. A whileIdle() inside it returns false.
  isAsked_ = true;
  lock.unlock();
  question();
  lock.lock();
  isAsked_ = false;
  news_.notify_all();
  return true;
}

void CommandQueue::setFree(bool free) {
  const std::lock_guard lock(mutex_);
  isFree_ = free;
  if (free) leaves_ = false;
}

void CommandQueue::callWaiting() {
  // These callbacks run with the mutex held, so they must not call the queue.
  for (const QueuedTask& task : work_)
    if (!task.work) task.afterwards();
  std::erase_if(work_, [](const QueuedTask& task) { return !task.work; });
}

CommandQueue::Next CommandQueue::nextLine() {
  std::unique_lock lock(mutex_);
  hasStarted_ = true;
  if (!isFree_ && lines_.empty()) callWaiting();
  for (;;) {
    waits_ = true;
    news_.wait(lock, [&] {
      return !isAsked_ && (quits_ || leaves_ || endsWait_ || !lines_.empty() || (isFree_ && !work_.empty()));
    });
    waits_ = false;
    if (quits_ || leaves_) return {{}, true};
    // Work behind unread lines waits its turn, and lines_ can't be empty then, so the code below
    // finds a line to take.
    if (isFree_ && !work_.empty() && work_.front().linesBefore == 0) {
      const auto [work, afterwards, none] = std::move(work_.front());
      work_.pop_front();
      if (work) {
        lock.unlock();
        work();
        lock.lock();
      }
      // The engine counts as waiting again while `afterwards` runs, and the mutex is free, so the
      // callback may use the queue.
      waits_ = true;
      lock.unlock();
      afterwards();
      lock.lock();
      continue;
    }
    // Comes before the lines: the empty answer leaves them in place for the next call.
    if (std::exchange(endsWait_, false)) return {};
    std::string line = std::move(lines_.front());
    lines_.pop_front();
    for (QueuedTask& task : work_)
      if (task.linesBefore > 0) --task.linesBefore;
    return {std::move(line), false};
  }
}

}  // namespace karst
