#pragma once

#include <memory>
#include <utility>
#include <vector>

namespace karst {

/// Lets a vector grow without clearing what is written right afterwards.
template <class T>
struct Uncleared : std::allocator<T> {
  template <class U>
  struct rebind {
    using other = Uncleared<U>;
  };
  template <class U>
  void construct(U* place) noexcept {
    ::new (static_cast<void*>(place)) U;
  }
  template <class U, class... Arguments>
  void construct(U* place, Arguments&&... arguments) {
    ::new (static_cast<void*>(place)) U(std::forward<Arguments>(arguments)...);
  }
};

/// The generated model in the form in which the solver library takes it: postfix code of every row, its
/// constants, and types and bounds of the columns. Arrays count from 0; starts are places in `code`.
struct ScalarModel {
  std::vector<int, Uncleared<int>> code;
  std::vector<double, Uncleared<double>> numbers;

  std::vector<int> rowStart;
  std::vector<int> rowLength;
  std::vector<char> rowType;  ///< L, E, G

  std::vector<char> columnType;  ///< C, I, B
  std::vector<double> lower;
  std::vector<double> upper;

  int objectiveStart = 0;
  int objectiveLength = 0;
  int sense = 0;          ///< 1 minimise, -1 maximise
  bool dummyRow = false;  ///< a row on an extra last column stands first, for a model without rows or columns

  std::vector<std::pair<int, int>> rowProperties;  ///< generated row, convexity mark
};

}  // namespace karst
