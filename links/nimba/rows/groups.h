#pragma once

#include <numeric>
#include <utility>
#include <vector>

namespace karst::nimba {

// Union-find: which items, numbered from 0, belong together.
class Groups {
 public:
  explicit Groups(int items) : parent_(items), size_(items, 1) {
    std::iota(parent_.begin(), parent_.end(), 0);
  }

  // The item that stands for its group.
  int find(int item) {
    while (parent_[item] != item) item = parent_[item] = parent_[parent_[item]];
    return item;
  }
  void join(int a, int b) {
    a = find(a), b = find(b);
    if (a == b) return;
    if (size_[a] < size_[b]) std::swap(a, b);
    parent_[b] = a;
    size_[a] += size_[b];
  }
  int size(int item) { return size_[find(item)]; }

 private:
  std::vector<int> parent_, size_;
};

}  // namespace karst::nimba
