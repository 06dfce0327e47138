#include "links/nimba/rows/terms_by_row.h"

namespace karst::nimba {

std::vector<std::vector<LinearTerm>> termsByRow(const ModelData& data) {
  std::vector<std::vector<LinearTerm>> terms(data.rows);
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
      if (data.matrix.value[k] != 0) terms[data.matrix.row[k]].push_back({j, data.matrix.value[k]});
  return terms;
}

}  // namespace karst::nimba
