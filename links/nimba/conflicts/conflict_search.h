#pragma once

#include <ClpSimplex.hpp>
#include <algorithm>
#include <climits>
#include <vector>

#include "links/nimba/runs/run_watch.h"

// Finds the core of a flaw such as infeasibility: an irreducible set of members (rows, bounds, columns) that
// show it.
namespace karst::nimba {

// From this level on a search also finds out which members are sufficient: without one of them alone, the
// whole problem doesn't have the flaw.
constexpr int SUFFICIENT_LEVEL = 4;

enum class Flaw { Gone, Present, Unknown };

// The limits and the progress of one search, which solves many linear programs.
class ConflictSearch {
 public:
  explicit ConflictSearch(NBmodel& model);

  enum class Method { Primal, Dual };
  enum class Outcome { Optimal, Infeasible, Unknown };

  // Begins with the last basis as a warm start.
  Outcome solve(ClpSimplex& simplex, Method method, int mostIterations = INT_MAX);
  bool stopped() { return reason() != NB_OK || watch_.shallStop(); }
  // NB_OK while the search may go on.
  int reason() const { return iterationsLeft_ > 0 ? watch_.reason() : int{NB_ERR_ITERATION_LIMIT}; }
  void countStep(size_t membersLeft);
  double workUsed() const { return watch_.workUsed(); }
  double secondsLeft() const { return watch_.secondsLeft(); }

 private:
  NBmodel& model_;
  RunWatch watch_;
  int iterationsLeft_;
};

// A tester holds all members at first and offers:
//   Flaw test()                    whether the members that are not dropped show the flaw
//   std::vector<int> culprits()    after a test that found the flaw: members that show it without the others,
//                                  ascending
//   void drop(int), restore(int)   leaves a member out, takes it back

template <class Tester>
class DeletionFilter {
 public:
  DeletionFilter(Tester& tester, std::vector<int> members, ConflictSearch& search,
                 double mostWork = NB_INFINITY)
      : tester_(tester), members_(std::move(members)), search_(search), mostWork_(mostWork) {}

  // Deletion filter: drops each member in turn, whole blocks first, and restores those without which the flaw
  // is gone. The members left show the flaw even if the search is stopped before its end.
  std::vector<int> find(size_t blockSize) {
    const std::vector<int> all = members_;
    for (size_t at = 0; at < all.size(); at += blockSize)
      reduce({all.begin() + at, all.begin() + std::min(at + blockSize, all.size())});
    return std::move(members_);
  }

 private:
  void reduce(std::vector<int> block) {
    std::erase_if(block, [&](int m) { return !std::binary_search(members_.begin(), members_.end(), m); });
    if (block.empty() || search_.stopped() || search_.workUsed() >= mostWork_) return;
    for (int member : block) tester_.drop(member);
    Flaw flaw = tester_.test();
    search_.countStep(members_.size());
    if (flaw == Flaw::Present) {
      std::vector<int> left = tester_.culprits();
      for (int member : members_)
        if (!std::binary_search(left.begin(), left.end(), member)) tester_.drop(member);
      members_ = std::move(left);
      return;
    }
    for (int member : block) tester_.restore(member);
    if (block.size() == 1) return;
    auto middle = block.begin() + block.size() / 2;
    reduce({block.begin(), middle});
    reduce({middle, block.end()});
  }

  Tester& tester_;
  std::vector<int> members_;
  ConflictSearch& search_;
  const double mostWork_;
};

// Puts the sufficient members first and returns their number. Each of a thousand members may need a long
// solve: the search for further ones ends when it has taken as long as that for the core, and two seconds
// more. Rows come first, since most people look for them.
template <class Tester>
int putSufficientFirst(Tester& whole, std::vector<int>& core, ConflictSearch& search) {
  const double enough = 2 * search.workUsed() + 2;
  std::vector<int> hopeful(core.rbegin(), core.rend()), sufficient;
  // If the flaw is there without some members, none of them is sufficient.
  auto forgetUnless = [&](const std::vector<int>& culprits) {
    std::erase_if(hopeful, [&](int m) { return !std::binary_search(culprits.begin(), culprits.end(), m); });
  };
  for (int member : core) whole.drop(member);
  if (whole.test() != Flaw::Gone) hopeful.clear();
  for (int member : core) whole.restore(member);
  while (!hopeful.empty() && !search.stopped() && search.workUsed() < enough) {
    int member = hopeful.back();
    hopeful.pop_back();
    whole.drop(member);
    Flaw flaw = whole.test();
    if (flaw == Flaw::Gone) sufficient.push_back(member);
    if (flaw == Flaw::Present) forgetUnless(whole.culprits());
    whole.restore(member);
    search.countStep(hopeful.size());
  }
  std::sort(sufficient.begin(), sufficient.end());
  std::stable_partition(core.begin(), core.end(),
                        [&](int m) { return std::binary_search(sufficient.begin(), sufficient.end(), m); });
  return int(sufficient.size());
}

}  // namespace karst::nimba
