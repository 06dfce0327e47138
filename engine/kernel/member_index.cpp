/*
 * Finds the members of a set that have given components in some positions, without walking the
 * whole set each time. membersWith searches a chain of groupings without a lock and, failing that,
 * builds one under the lock and puts it in front. A group can hold members that don't match, and
 * members that joined later are missing, so the number grouped is returned with it. The index that
 * dropMemberIndex(ks) creates must exist before the other functions run, and no thread may still
 * read a grouping when its chain is dropped.
 */
#include "engine/kernel/member_index.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/kernel/kernel.h"

namespace karst {
namespace {

/// One set's members, sorted into groups by the components in some positions.
class Grouping {
 public:
  Grouping(KSTTYPE& ks, int set, std::uint64_t positions);

  bool fits(int set, std::uint64_t positions) const { return set == set_ && positions == positions_; }
  int grouped() const { return static_cast<int>(members_.size()); }
  std::span<const int> group(std::span<const int> tuple) const {
    for (const auto& [position, count] : keys_)
      if (tuple[position] > count) return {};  // a name of another set's index
    const std::size_t g = groupOf(tuple);
    return std::span(members_).subspan(end_[g], end_[g + 1] - end_[g]);
  }

  std::unique_ptr<Grouping> older;

 private:
  std::size_t groupOf(std::span<const int> tuple) const;

  const int set_;
  const std::uint64_t positions_;
  std::vector<std::pair<int, int>> keys_;  ///< the positions, and how many members stand behind each
  bool exact_ = true;                      ///< every combination of components has a group of its own
  std::size_t groups_ = 1;
  std::vector<int> end_;  ///< of the group before
  std::vector<int> members_;
};

Grouping::Grouping(KSTTYPE& ks, int set, std::uint64_t positions)
    : set_(set), positions_(positions), members_(memberCount(ks, set)) {
  const std::size_t most = std::max<std::size_t>(members_.size(), 1);
  const int dimension = dimensionOf(ks, set);
  for (int i = 0; i < dimension; ++i) {
    if ((positions >> i & 1) == 0) continue;
    const int primitive =
        isPrimitive(ks, set) ? set : at(ks, ks.sets.positionSets, at(ks, ks.sets.firstIndexSet, set) + i);
    keys_.emplace_back(i, memberCount(ks, primitive));
    groups_ *= std::max(keys_.back().second, 1);
    exact_ = exact_ && groups_ <= most;
    // There are no more groups than members: with 100 members, counts 5 and 10 give 50 exact
    // groups, but 20 and 10 would give 200, so 100 are shared by scattering. The cap also keeps
    // the next product small.
    if (!exact_) groups_ = most;
  }

  std::array<int, MAX_DIMENSION> tuple{};
  std::vector<int> groupOfMember(members_.size());
  end_.assign(groups_ + 2, 0);
  for (int member = 1; member <= grouped(); ++member) {
    tupleOfMember(ks, set, member, tuple);
    const std::size_t group = groupOf(tuple);
    groupOfMember[member - 1] = static_cast<int>(group);
    // Counting two places ahead makes end_[g + 1] the start of group g after the sums, and its end
    // once the group is filled. Sizes 2, 0, 3 give 0 0 2 2 5, then 0 2 2 5 5. Members stay in
    // ascending order within a group.
    ++end_[group + 2];
  }
  for (std::size_t g = 2; g < end_.size(); ++g) end_[g] += end_[g - 1];
  for (int member = 1; member <= grouped(); ++member)
    members_[end_[groupOfMember[member - 1] + 1]++] = member;
}

std::size_t Grouping::groupOf(std::span<const int> tuple) const {
  std::uint64_t number = 0;
  // The components are digits with the counts as bases: counts 3 and 4 with components 2 and 3
  // give 1 * 4 + 2 = 6.
  for (const auto& [position, count] : keys_) number = number * count + tuple[position] - 1;
  constexpr std::uint64_t scatter = 0x9E3779B97F4A7C15;
  // Different combinations can meet in a scattered group, so membership there is no proof of a
  // match.
  return exact_ ? number : (number * scatter >> 32) % groups_;
}

}  // namespace

/// The groupings that loops have asked for, in chains that some sets share. Threads read a chain while one of
/// them adds to it.
struct MemberIndex {
  struct Chain {
    std::atomic<Grouping*> newest = nullptr;

    void forget() { delete newest.exchange(nullptr); }
    /// None also when too many members have joined the set since.
    const Grouping* find(int set, std::uint64_t positions, int members) const {
      constexpr int fewMore = 32;
      const Grouping* g = newest.load(std::memory_order_acquire);
      while (g != nullptr && !g->fits(set, positions)) g = g->older.get();
      // A grouping of 100 members serves until the set has more than 232; then a new one is worth
      // building.
      return g != nullptr && members <= 2 * g->grouped() + fewMore ? g : nullptr;
    }
  };

  std::array<Chain, 64> chains;
  std::mutex adding;

  ~MemberIndex() {
    for (Chain& chain : chains) chain.forget();
  }
  Chain& chainOf(int set) { return chains[set % chains.size()]; }
};

MatchingMembers membersWith(KSTTYPE& ks, int set, std::uint64_t positions, std::span<const int> tuple) {
  MemberIndex& index = *ks.objects->memberIndex;
  MemberIndex::Chain& chain = index.chainOf(set);
  const int members = memberCount(ks, set);
  const Grouping* found = chain.find(set, positions, members);
  if (found == nullptr) {
    const std::lock_guard lock(index.adding);
    // Another thread may have added the grouping while this one waited for the lock.
    found = chain.find(set, positions, members);
    if (found == nullptr) {
      auto made = std::make_unique<Grouping>(ks, set, positions);
      // The link must be set before the release store below, since readers follow it without the
      // lock. An outgrown grouping stays in the chain because other threads may still be reading
      // it.
      made->older.reset(chain.newest.load());
      found = made.get();
      chain.newest.store(made.release(), std::memory_order_release);
    }
  }
  return {found->group(tuple), found->grouped()};
}

void dropMemberIndex(KSTTYPE& ks, int set) {
  // Sets 5 and 69 share a chain, so this also forgets groupings of other sets, which are built
  // again when asked for.
  ks.objects->memberIndex->chainOf(set).forget();
}

void dropMemberIndex(KSTTYPE& ks) {
  std::shared_ptr<MemberIndex>& index = ks.objects->memberIndex;
  if (index == nullptr) index = std::make_shared<MemberIndex>();
  for (MemberIndex::Chain& chain : index->chains) chain.forget();
}

}  // namespace karst
