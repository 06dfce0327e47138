#pragma once

#include <queue>

#include "links/nimba/runs/run_watch.h"

class ClpSimplex;

namespace karst::nimba {

// Gives the solutions of a linear problem with integer columns one by one, the best first (Lawler's
// partition). Each step goes on with the branch-and-bound tree of the last one, so that a further solution
// costs little. There are no cuts: where a problem needs them, a new search for each solution is better.
class KBestSolutions {
 public:
  // Without sets and semicontinuous columns.
  explicit KBestSolutions(NBmodel& model);
  ~KBestSolutions();

  // The next solution that isn't among those that were given out already. Values are empty when there is none
  // left. False when it was stopped before that was clear.
  bool next(const std::vector<std::vector<double>>& known, RunWatch& watch, std::vector<double>& values);
  // Of the simplex method, for all solutions so far.
  int iterations() const { return iterations_; }

 private:
  struct Change {
    int column;
    double lower, upper;
  };
  struct Node {
    double bound;  // minimised
    bool isSolution;
    std::vector<double> values;  // of a solution
    int column = -1;             // to branch on, in other nodes
    double value = 0;
    std::vector<Change> path;
    std::vector<unsigned char> basis;
  };
  struct Later {
    bool operator()(const Node& a, const Node& b) const {
      return a.bound != b.bound ? a.bound > b.bound : a.isSolution < b.isSolution;
    }
  };

  static size_t memoryOf(const Node& node);
  void open(std::vector<Change> path, const std::vector<unsigned char>& basis);
  void divide(const Node& node);
  void leaveOut(const Node& node);

  ModelData data_;
  double step_;  // objectives are multiples of it; 0 = any
  std::unique_ptr<ClpSimplex> simplex_;
  std::priority_queue<Node, std::vector<Node>, Later> nodes_;
  size_t memory_ = 0;
  int iterations_ = 0;
};

}  // namespace karst::nimba
