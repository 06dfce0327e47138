#pragma once

#include <optional>
#include <queue>

#include "links/nimba/integer/tree_search.h"

class ClpSimplex;

namespace karst::nimba {

// Plain branch and bound with the simplex method. Gives the solutions of a linear problem with integer
// columns one by one, the best first (Lawler's partition): a further one costs little, since the search goes
// on with the tree of the last one. There are no cuts: where a problem needs them, another search is better.
class KBestSolutions {
 public:
  // For problems without sets and semicontinuous columns. Only solutions with costs below `cutoff`, which is
  // in terms of minimising, count. `basis` is that of the relaxation's optimum, if known.
  KBestSolutions(NBmodel& model, const ModelData& data, const std::vector<unsigned char>& basis = {},
                 double cutoff = NB_INFINITY);
  ~KBestSolutions();

  // The next solution that isn't among those that were given out already. Values are empty when there is none
  // left. False when it was stopped before that was clear, or the simplex method is in doubt.
  bool next(const std::vector<std::vector<double>>& known, RunWatch& watch, std::vector<double>& values);
  // Of the simplex method, for all solutions so far.
  int iterations() const { return iterations_; }
  int nodes() const { return opened_ - 1; }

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
      if (a.bound != b.bound) return a.bound > b.bound;
      return a.isSolution != b.isSolution ? a.isSolution < b.isSolution : a.path.size() < b.path.size();
    }
  };

  static size_t memoryOf(const Node& node);
  void open(std::vector<Change> path, const std::vector<unsigned char>& basis);
  void divide(const Node& node);
  void leaveOut(const Node& node);

  ModelData data_;
  const double step_;  // objectives are multiples of it; 0 = any
  const double cutoff_;
  std::vector<int> ranks_;  // by column
  std::unique_ptr<ClpSimplex> simplex_;
  std::priority_queue<Node, std::vector<Node>, Later> nodes_;
  std::optional<Node> last_;  // a solution that was found; others in its node aren't open yet
  size_t memory_ = 0;
  int iterations_ = 0, opened_ = 0;
  bool isLost_ = false;
};

// Whether plain branch and bound may be worth a try: the MIP solver takes longer to start than most models of
// this size need.
bool isSmall(const NBmodel& model);

// Does for a small problem what searchTree does, by plain branch and bound with the simplex method: it needs
// no child process. Not finished when the problem turns out to be hard.
TreeResult searchSmall(NBmodel& model, const ModelData& data, const std::vector<unsigned char>& basis,
                       double cutoff, RunWatch& watch);

}  // namespace karst::nimba
