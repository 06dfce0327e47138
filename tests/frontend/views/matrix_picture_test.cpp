/*
 * Checks which part of a matrix is visible after zooming, moving and picking, and what the picture
 * of it looks like. The picture tests build a diagonal matrix, have it laid out in a given size,
 * draw it into an image and look at single pixels. The layout is needed twice: for drawing and for
 * finding the pixels.
 */
#include "frontend/views/matrix_picture.h"

#include <gtest/gtest.h>

#include <QImage>

namespace karst {
namespace {

std::string text(const VisibleSpan& span) {
  return std::to_string(span.first) + '-' + std::to_string(span.last);
}

TEST(VisibleSpan, ZoomsAndMovesWithinTheMatrix) {
  // A span holds the total, the first and the last visible index, counted from 1 and both
  // included. Zooming in on 101 to 200 at its middle takes 25 from each side: 126 to 175. At an
  // edge the span is shifted, not shortened, so moving 880 to 979 by 26 stops at 901 to 1000.
  // Picking takes fractions: 0.32 and 0.35 of the ten from 11 on both fall on 14.
  const struct {
    VisibleSpan start;
    void (*change)(VisibleSpan&);
    const char* shown;
  } cases[] = {
      {{1000, 101, 200}, [](VisibleSpan& s) { s.zoom(true, 50, 100); }, "126-175"},
      {{10, 1, 10}, [](VisibleSpan& s) { s.zoom(true, 50, 100); }, "4-7"},
      {{1000, 101, 200}, [](VisibleSpan& s) { s.zoom(false, 50, 100); }, "76-225"},
      {{1000, 1, 100}, [](VisibleSpan& s) { s.zoom(false, 0, 100); }, "1-150"},
      {{1000, 901, 1000}, [](VisibleSpan& s) { s.zoom(false, 99, 100); }, "851-1000"},
      {{3, 2, 3}, [](VisibleSpan& s) { s.zoom(true, 99, 100); }, "3-3"},
      {{1000, 101, 200}, [](VisibleSpan& s) { s.move(26); }, "127-226"},
      {{1000, 1, 100}, [](VisibleSpan& s) { s.move(-1); }, "1-100"},
      {{1000, 880, 979}, [](VisibleSpan& s) { s.move(26); }, "901-1000"},
      {{100, 1, 100}, [](VisibleSpan& s) { s.pick(0.5, 1); }, "51-100"},
      {{100, 11, 20}, [](VisibleSpan& s) { s.pick(0.32, 0.35); }, "14-14"},
  };
  for (const auto& each : cases) {
    VisibleSpan span = each.start;
    each.change(span);
    EXPECT_EQ(text(span), each.shown) << "from " << text(each.start);
  }
}

/// Coefficients 1, -1 ... along the diagonal of so many rows and columns, below an objective.
MatrixPicture diagonal(int size) {
  // The coefficients lie column by column: those of column i go from starts[i] up to, but not
  // including, starts[i + 1]. Row 0, the objective, has none, so column i has its only one in row
  // i + 1.
  MatrixPicture picture;
  MatrixData& matrix = picture.matrix;
  matrix.rowNames.assign(size + 1, "ROW");
  matrix.columnNames.assign(size, "X");
  for (int i = 0; i < size; ++i) {
    matrix.starts.push_back(i);
    matrix.rows.push_back(i + 1);
    matrix.isNonlinear.push_back(false);
    matrix.coefficients.push_back(i % 2 == 0 ? 1 : -1);
  }
  // Closes the last column, which would have no end otherwise.
  matrix.starts.push_back(size);
  picture.rows = VisibleSpan::whole(size + 1);
  picture.columns = VisibleSpan::whole(size);
  return picture;
}

QImage drawn(const MatrixPicture& picture, const MatrixLayout& layout, QSize size) {
  // The pixels are undefined at first, so a white one in the tests was painted by draw().
  QImage image(size, QImage::Format_RGB32);
  QPainter painter(&image);
  draw(picture, layout, painter);
  return image;
}

TEST(MatrixPicture, MarksStandWhereTheirRowsAndColumnsAre) {
  constexpr QSize size(400, 300);
  MatrixPicture picture = diagonal(4);
  // Columns and constraints backwards: the diagonal stays one, with the last coefficient first.
  picture.arrangement = MatrixArrangement{{3, 2, 1, 0}, {3, 2, 1, 0}, {3, 2, 1, 0}, 0};
  const auto layout = layOut(picture, QRect({}, size), QFont("Liberation Mono"));
  ASSERT_TRUE(layout);
  EXPECT_TRUE(QRect({}, size).contains(layout->matrix));
  const QImage image = drawn(picture, *layout, size);
  const auto colourAt = [&](int row, int column) {
    // Two pixels in from the corner of the cell, to miss its edge.
    return image.pixel(layout->matrix.left() + column * layout->cellWidth + 2,
                       layout->matrix.top() + row * layout->cellHeight + 2);
  };
  for (int i = 0; i < 4; ++i) {
    // Position 0 shows the last column, whose coefficient is -1, in red; positive ones are blue.
    EXPECT_EQ(colourAt(i + 1, i), i % 2 == 0 ? qRgb(255, 0, 0) : qRgb(0, 0, 255)) << i;
    EXPECT_EQ(colourAt(0, i), qRgb(255, 255, 255)) << i;
  }
  // A width of 150 leaves too little room, so there is no layout.
  EXPECT_FALSE(layOut(picture, {0, 0, 150, 300}, QFont()));
}

TEST(MatrixPicture, PixelsOfManyCoefficientsShowAllTheirSigns) {
  constexpr QSize size(400, 300);
  MatrixPicture picture = diagonal(20000);
  // The last coefficient, which falls on the bottom right pixel.
  picture.matrix.isNonlinear[19999] = true;
  const auto layout = layOut(picture, QRect({}, size), QFont());
  ASSERT_TRUE(layout);
  const QImage image = drawn(picture, *layout, size);
  const QRect& matrix = layout->matrix;
  EXPECT_TRUE(QRect({}, size).contains(matrix));
  // At least 20000 / 400 = 50 columns share a pixel here. Red and blue together give this colour
  // for both signs, while a single nonlinear coefficient turns its pixel black.
  EXPECT_EQ(image.pixel(matrix.topLeft()), qRgb(255, 0, 255));
  EXPECT_EQ(image.pixel(matrix.bottomRight()), qRgb(0, 0, 0));
  EXPECT_EQ(image.pixel(matrix.topRight()), qRgb(255, 255, 255));
}

}  // namespace
}  // namespace karst
