#pragma once

#include "links/nimba/forms/bend_rows.h"
#include "links/nimba/forms/piecewise_linear.h"

namespace karst::nimba {

// Takes the bends out of rows, one after the other, and collects what replaces them.
class BendRemover {
 public:
  BendRemover(ModelData& data, const ModelData& region) : added(data, region), row_(data) {}

  // How many bends can go from a row. `harm` says which way its value makes things worse.
  size_t find(std::span<const int> code, Harm harm);
  // The row's new code, without the bends that the last search found. `source`: see BendRows.
  // `alwaysBinds`: its value counts in every optimum, as that of the objective does.
  std::vector<int> rewrite(int source, bool alwaysBinds);

  BendRows added;
  // Steps stay on the side where this point is, and make way for what they are worth there. Curves may
  // remain.
  const std::vector<double>* point = nullptr;
  double relativeGap = 0;   // how far columns stay away from the open end of a step
  bool takesRoots = false;  // those of squares, too, that only make things worse

 private:
  bool isHarmful(int place) const;
  bool canGo(int place) const;
  std::vector<int> bendsIn(int first, int last);

  std::optional<bool> truthOf(int place) const;

  void replace(int place);
  void replaceAtPoint(int place);
  void holdSide(std::vector<int> code, double from, int side);
  void replaceByValue(int argument, int place);
  void replaceByCourse(const Course& course, int place);
  void replaceHarmful(int place);
  void replaceSize(const LinearExpression& argument, int place);
  void replaceRoot(int place);

  RowValues row_;
  std::vector<int> bends_;
  bool alwaysBinds_ = false;
};

}  // namespace karst::nimba
