#pragma once

#include "links/nimba/forms/bend_rows.h"
#include "links/nimba/forms/piecewise_linear.h"

namespace karst::nimba {

// Takes the bends out of rows, one after the other, and collects what replaces them.
class BendRemover {
 public:
  // With switches it also takes out bends that make things better, and steps. That needs straight arguments,
  // and limits of all their columns in `region`. For `style` see BendRows.
  BendRemover(ModelData& data, const ModelData& region, const SwitchStyle* style)
      : added(data, region, style), row_(data) {}

  // How many bends can go from a row. `harm` says which way its value makes things worse.
  size_t find(std::span<const int> code, Harm harm);
  // The row's new code, without the bends that the last search found. `source`: see BendRows.
  // `alwaysBinds`: its value counts in every optimum, as that of the objective does.
  std::vector<int> rewrite(int source, bool alwaysBinds);

  BendRows added;
  // Steps stay on the side where this point is, and make way for what they are worth there. Curves may
  // remain.
  const std::vector<double>* point = nullptr;
  bool takesRoots = false;  // those of squares, too, that only make things worse

 private:
  bool isHarmful(int place) const;
  bool canGo(int place) const;
  std::vector<int> bendsIn(int first, int last);

  std::optional<bool> truthOf(int place) const;

  void replace(int place);
  void replaceInside(int place);
  void replaceAtPoint(int place);
  void holdSide(std::vector<int> code, double from, int side);
  void replaceByValue(int argument, int place);
  void replaceByCourse(const Course& course, int place);
  void replaceHarmful(int place);
  void replaceSize(const LinearExpression& argument, int place);
  void replaceRoot(int place);
  void replaceLargest(int place);
  void replaceChoice(int place);
  void replaceComparison(int place);
  void replaceSign(int place);
  void replaceJoined(int place);
  void replaceRounding(int place);
  std::optional<LinearExpression> switchOf(int place) const;
  // Switches that are on where the line is at least 0, and where it is above.
  std::pair<LinearExpression, LinearExpression> sidesOf(const LinearExpression& line);

  RowValues row_;
  std::vector<int> bends_;
  bool alwaysBinds_ = false;
};

}  // namespace karst::nimba
