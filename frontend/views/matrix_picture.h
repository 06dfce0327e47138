#pragma once

#include <QFont>
#include <QPainter>
#include <QRect>
#include <optional>

#include "frontend/core/matrix_data.h"
#include "frontend/views/visible_span.h"

namespace karst {

/// What a picture of a matrix shows, and how much of it.
struct MatrixPicture {
  MatrixData matrix;
  std::optional<MatrixArrangement> arrangement;  ///< none = in the model's own order
  VisibleSpan rows, columns;
  bool showsRowNames = true, showsColumnNames = true;

  int columnAt(int place) const;  ///< from 0, of a place from 1
  int rowAt(int place) const;
  int placeOfRow(int row) const;
};

/// Where the parts of the picture lie. A cell of 0 pixels means that several rows or columns share a pixel.
struct MatrixLayout {
  QRect matrix;  ///< without its frame
  int cellWidth = 0, cellHeight = 0;
  int columnsPerPixel = 1, rowsPerPixel = 1;
  int rowNameWidth = 0, columnNameHeight = 0;  ///< 0 = no room for names
  QFont rowFont, columnFont;
};

/// None when the space is too small.
std::optional<MatrixLayout> layOut(const MatrixPicture& picture, QRect space, const QFont& font);

void draw(const MatrixPicture& picture, const MatrixLayout& layout, QPainter& painter);

/// What one pixel shows when it stands for several coefficients.
enum class Mark : unsigned char { Empty, Positive, Negative, BothSigns, Nonlinear };
constexpr Mark merged(Mark mark, bool isNonlinear, double coefficient) {
  if (isNonlinear || mark == Mark::Nonlinear) return Mark::Nonlinear;
  const Mark sign = coefficient < 0 ? Mark::Negative : Mark::Positive;
  return mark == Mark::Empty || mark == sign ? sign : Mark::BothSigns;
}

}  // namespace karst
