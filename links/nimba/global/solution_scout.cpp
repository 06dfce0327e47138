#include "links/nimba/global/solution_scout.h"

#include <cmath>
#include <system_error>

#include "links/nimba/nonlinear/further_starts.h"
#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/parameters.h"
#include "short_ways/short_ways.h"

namespace karst::nimba {
namespace {

constexpr int STARTS = 16;             // from points of its own, at least
constexpr size_t MOST_SUGGESTED = 16;  // older ones are forgotten
constexpr double SHARE_OF_TIME = 0.3;  // that it may be busy, once the first starts are done
constexpr std::chrono::milliseconds HEAD_START(10);

}  // namespace

SolutionScout::SolutionScout(const NBmodel& model, const ModelData& data, BestSolution& best,
                             const RunWatch& watch)
    : model_(model), data_(data), best_(best), watch_(watch) {
  model_.callback = askToStop;
  model_.callbackData = this;
  model_.mipCallback = nullptr;
  model_.log = nullptr;
  if (isDiscrete(data)) started_ = STARTS;  // decisions taken at random rarely fit together
  if (!taken(ShortWay::SolutionScout)) return;
  try {
    thread_ = std::thread([this] { run(); });
  } catch (const std::system_error&) {  // the search does without
  }
}

SolutionScout::~SolutionScout() {
  {
    const std::lock_guard lock(guard_);
    stopped_ = true;
  }
  changed_.notify_all();
  if (thread_.joinable()) thread_.join();
}

int SolutionScout::askToStop(NBmodel*, int, void* scout) {
  return static_cast<SolutionScout*>(scout)->stopped_;
}

void SolutionScout::suggest(const std::vector<double>& point) {
  const std::lock_guard lock(guard_);
  if (suggested_.size() == MOST_SUGGESTED) suggested_.pop_front();
  suggested_.push_back(point);
  changed_.notify_all();
}

// Empty when it is time to end.
std::vector<double> SolutionScout::nextPoint() {
  const int starts = std::max(STARTS, intParameter(model_, Parameter::Starts));
  std::unique_lock lock(guard_);
  if (!hasBegun_ && !stopped_ && !std::isfinite(best_.objective())) {
    hasBegun_ = true;
    return startingPoint(data_);
  }
  if (started_ < starts && !stopped_ && (started_ % 2 == 0 || suggested_.empty()))
    return FurtherStarts(data_, starts).at(started_++);
  changed_.wait(lock, [&] { return stopped_ || !suggested_.empty(); });
  const auto isBusyEnough = [&] { return secondsUsed_ > SHARE_OF_TIME * watch_.secondsUsed(); };
  while (!stopped_ && started_ >= starts && isBusyEnough())
    changed_.wait_for(lock, std::chrono::milliseconds(5));
  if (stopped_) return {};
  std::vector<double> point = std::move(suggested_.back());
  suggested_.pop_back();
  ++started_;
  return point;
}

void SolutionScout::run() {
  {  // Small problems are done before there is a need for it.
    std::unique_lock lock(guard_);
    changed_.wait_for(lock, HEAD_START, [&] { return stopped_.load(); });
  }
  for (std::vector<double> point; !(point = nextPoint()).empty();) {
    const double start = watch_.secondsUsed();
    try {
      best_.searchFrom(model_, point);
    } catch (...) {  // a search less
    }
    secondsUsed_ += watch_.secondsUsed() - start;
  }
}

}  // namespace karst::nimba
