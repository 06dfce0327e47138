#pragma once

#include <algorithm>

#include "links/nimba/model.h"

namespace karst::nimba {

// Outputs of the C interface: a null one is not wanted.
template <class T>
void give(T* output, const T& value) {
  if (output) *output = value;
}

template <class T>
void give(T* output, const std::vector<T>& values) {
  if (output) std::copy(values.begin(), values.end(), output);
}

// One figure of each item.
template <class T, class Items, class Figure>
void giveEach(T* output, const Items& items, Figure figure) {
  if (output) std::ranges::transform(items, output, figure);
}

inline void giveLengths(int* lengths, const SparseMatrix& matrix) {
  if (lengths)
    std::transform(matrix.start.begin() + 1, matrix.start.end(), matrix.start.begin(), lengths, std::minus());
}

// The columns of sets, one set behind the other, and where each begins; returns how many they are.
template <class Set>
int giveMembers(const std::vector<Set>& sets, int* counts, int* starts, int* columns) {
  int total = 0;
  for (const Set& set : sets) {
    const int count = static_cast<int>(set.columns.size());
    if (counts) *counts++ = count;
    if (starts) *starts++ = total;
    if (columns) std::ranges::copy(set.columns, columns + total);
    total += count;
  }
  return total;
}

// The output of an information item: an int or a double, whichever the item has.
struct InfoOutput {
  void* output;
  int set(int value) const { return *static_cast<int*>(output) = value, NB_OK; }
  int set(double value) const { return *static_cast<double*>(output) = value, NB_OK; }
};

inline int countColumns(const ModelData& data, char type) {
  return static_cast<int>(std::count(data.columnType.begin(), data.columnType.end(), type));
}

inline bool hasRow(const NBmodel* model, int row) {
  return model && row >= 0 && row < model->data.rows;
}

}  // namespace karst::nimba
