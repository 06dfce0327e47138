#pragma once

#include <condition_variable>
#include <deque>
#include <thread>

#include "links/nimba/global/best_solution.h"

namespace karst::nimba {

// Looks for better solutions beside the search, by the local solver: first from points spread over the
// bounds, then from where the search thinks that there may be one.
class SolutionScout {
 public:
  SolutionScout(const NBmodel& model, const ModelData& data, BestSolution& best, const RunWatch& watch);
  ~SolutionScout();

  void suggest(const std::vector<double>& point);

 private:
  void run();
  std::vector<double> nextPoint();
  static int askToStop(NBmodel*, int, void* scout);

  NBmodel model_;
  const ModelData& data_;
  BestSolution& best_;
  const RunWatch& watch_;
  std::atomic<bool> stopped_ = false;
  bool hasBegun_ = false;  // at the model's own start point
  int started_ = 0;        // from points of its own
  double secondsUsed_ = 0;
  std::mutex guard_;
  std::condition_variable changed_;
  std::deque<std::vector<double>> suggested_;
  std::thread thread_;
};

}  // namespace karst::nimba
