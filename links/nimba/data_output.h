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

inline bool hasRow(const NBmodel* model, int row) {
  return model && row >= 0 && row < model->data.rows;
}

}  // namespace karst::nimba
