/*
 * Lays out and paints the coefficients of a sparse matrix, with names beside them where they fit.
 * layOut() comes first and settles the sizes of cells, letters and margins; draw() then paints by
 * that layout alone. Where cells are larger than one pixel both ways, drawCells fills a rectangle
 * for each coefficient; otherwise drawPoints gathers them in a small image and stretches it. Both
 * go through visit(), which turns the model's indices into places in view, and both take their
 * colours from merged().
 */
#include "frontend/views/matrix_picture.h"

#include <QImage>
#include <algorithm>

namespace karst {

namespace {

// In the order of Mark, whose number is the index here. drawPoints uses the same list as its
// colour table, so a pixel's value there is a Mark as well.
constexpr QRgb COLOURS[] = {qRgb(255, 255, 255), qRgb(0, 0, 255), qRgb(255, 0, 0), qRgb(255, 0, 255),
                            qRgb(0, 0, 0)};
constexpr QRgb GROUND = qRgb(224, 226, 235);
constexpr QSize SMALLEST{200, 100};
constexpr int MARGIN = 6;
constexpr int SMALLEST_LETTERS = 6, LARGEST_LETTERS = 16;
constexpr int VALUE_HEIGHT = 12;  ///< of a cell that has room for its coefficient

QColor colourOf(Mark mark) {
  return COLOURS[static_cast<int>(mark)];
}

// Places are turned into indices by `nameAt`, so only names in view count. The length is in bytes,
// which for letters beyond ASCII is more than the letters shown.
std::size_t longest(const std::vector<std::string>& names, const VisibleSpan& span, auto nameAt) {
  std::size_t length = 0;
  for (int place = span.first; place <= span.last; ++place)
    length = std::max(length, names[nameAt(place)].size());
  return length;
}

/// The largest letters, up to `height` pixels, in which so many fit into `width`; 0 = none do.
int lettersFor(QFont& font, int height, std::size_t count, int width) {
  // The font belongs to the caller and keeps the size that was found, so the layout can measure
  // and draw with it afterwards. The width is estimated with the digit 0 for each letter.
  for (int size = std::min(height, LARGEST_LETTERS); size >= SMALLEST_LETTERS; --size) {
    font.setPixelSize(size);
    if (QFontMetrics(font).horizontalAdvance('0') * int(count) < width) return size;
  }
  return 0;
}

void drawNames(const MatrixPicture& picture, const MatrixLayout& layout, QPainter& painter) {
  painter.setPen(Qt::black);
  if (layout.rowNameWidth > 0) {
    painter.setFont(layout.rowFont);
    QRect box(layout.matrix.left() - layout.rowNameWidth - 4, layout.matrix.top(), layout.rowNameWidth,
              layout.cellHeight);
    for (int place = picture.rows.first; place <= picture.rows.last;
         ++place, box.translate(0, layout.cellHeight))
      painter.drawText(box, Qt::AlignRight | Qt::AlignVCenter,
                       QString::fromStdString(picture.matrix.rowNames[picture.rowAt(place)]));
  }
  if (layout.columnNameHeight > 0) {
    painter.setFont(layout.columnFont);
    QRect box(layout.matrix.left(), layout.matrix.top() - layout.columnNameHeight - 2, layout.cellWidth,
              layout.columnNameHeight);
    for (int place = picture.columns.first; place <= picture.columns.last;
         ++place, box.translate(layout.cellWidth, 0))
      painter.drawText(box, Qt::AlignCenter,
                       QString::fromStdString(picture.matrix.columnNames[picture.columnAt(place)]));
  }
}

/// Calls `use` with the place and the index of each coefficient in view.
void visit(const MatrixPicture& picture, auto use) {
  const MatrixData& matrix = picture.matrix;
  for (int column = picture.columns.first; column <= picture.columns.last; ++column) {
    const int source = picture.columnAt(column);
    // Coefficients are stored by column: those of `source` lie from starts[source] up to, but
    // without, starts[source + 1]. Their rows may stand in any order and outside the view, so each
    // one is turned into its place and tested.
    for (int i = matrix.starts[source]; i < matrix.starts[source + 1]; ++i) {
      const int row = picture.placeOfRow(matrix.rows[i]);
      if (row >= picture.rows.first && row <= picture.rows.last)
        use(row - picture.rows.first, column - picture.columns.first, i);
    }
  }
}

void drawCells(const MatrixPicture& picture, const MatrixLayout& layout, QPainter& painter) {
  const bool hasGaps = layout.cellWidth >= 7 && layout.cellHeight >= 7;
  QFont font = layout.rowFont;
  // A font needs a pixel size above 0, but cells may be only 2 pixels high, which would give -2
  // here.
  font.setPixelSize(std::clamp(layout.cellHeight - 4, 1, LARGEST_LETTERS));
  painter.setFont(font);
  const QFontMetrics letters(font);
  painter.setPen(Qt::white);
  visit(picture, [&](int row, int column, int i) {
    const bool isNonlinear = picture.matrix.isNonlinear[i];
    const double coefficient = picture.matrix.coefficients[i];
    QRect cell(layout.matrix.left() + column * layout.cellWidth,
               layout.matrix.top() + row * layout.cellHeight, layout.cellWidth, layout.cellHeight);
    if (hasGaps) cell.adjust(1, 1, -1, -1);
    painter.fillRect(cell, colourOf(merged(Mark::Empty, isNonlinear, coefficient)));
    if (layout.cellHeight < VALUE_HEIGHT) return;
    const QString text = isNonlinear ? "?" : QString::number(coefficient);
    if (letters.horizontalAdvance(text) < layout.cellWidth - 6) painter.drawText(cell, Qt::AlignCenter, text);
  });
}

/// One point for each row and column, or group of them, then enlarged to the cells' size.
void drawPoints(const MatrixPicture& picture, const MatrixLayout& layout, QPainter& painter) {
  // Rounded up, so that a last group that isn't full has a point too: 1000 rows with 3 per pixel
  // give 999 / 3 + 1 = 334.
  QImage points((picture.columns.count() - 1) / layout.columnsPerPixel + 1,
                (picture.rows.count() - 1) / layout.rowsPerPixel + 1, QImage::Format_Indexed8);
  points.setColorTable(QList<QRgb>(std::begin(COLOURS), std::end(COLOURS)));
  points.fill(int(Mark::Empty));
  uchar* const pixels = points.bits();
  // Lines of an image may be padded, so the step from one to the next is not the number of
  // columns.
  const auto width = points.bytesPerLine();
  visit(picture, [&](int row, int column, int i) {
    uchar& pixel = pixels[row / layout.rowsPerPixel * width + column / layout.columnsPerPixel];
    // The pixel itself holds what was gathered so far. A positive coefficient followed by a
    // negative one gives BothSigns, and a nonlinear one outweighs whatever came before or comes
    // later.
    pixel = uchar(merged(Mark(pixel), picture.matrix.isNonlinear[i], picture.matrix.coefficients[i]));
  });
  painter.drawImage(layout.matrix, points);
}

}  // namespace

int MatrixPicture::columnAt(int place) const {
  return arrangement ? arrangement->columns[place - 1] : place - 1;
}

// Row 0 keeps place 1 in any arrangement, which counts the other rows from 0 without it. Hence the
// shifts: if rows[5] is 2, place 7 shows row 3.
int MatrixPicture::rowAt(int place) const {
  return arrangement && place > 1 ? arrangement->rows[place - 2] + 1 : place - 1;
}

// Undoes rowAt: with rowPlace[2] = 5, row 3 goes back to place 7. The two lists of an arrangement
// must therefore be the inverse of each other.
int MatrixPicture::placeOfRow(int row) const {
  return arrangement && row > 0 ? arrangement->rowPlace[row - 1] + 2 : row + 1;
}

// The order matters: the cells' height limits the letters of the row names, their width is taken
// from what the columns share, and the cells' width then decides on the column names. Rows and
// columns must both have at least one place in view, as their counts are divisors.
std::optional<MatrixLayout> layOut(const MatrixPicture& picture, QRect space, const QFont& font) {
  if (space.width() < SMALLEST.width() || space.height() < SMALLEST.height()) return {};
  const int rows = picture.rows.count(), columns = picture.columns.count();
  const QRect inside = space.adjusted(MARGIN, MARGIN, -MARGIN, -MARGIN);
  MatrixLayout layout;
  layout.rowFont = layout.columnFont = font;

  const int height = inside.height() - QFontMetrics(font).height() - 4;  // leaves room for the columns' names
  layout.cellHeight = height / rows;
  // Rounded up, or the rows would need more pixels than there are. For 1000 rows in 300 pixels
  // this gives 4 per pixel and a picture 250 pixels high.
  if (layout.cellHeight == 0) layout.rowsPerPixel = (rows + height - 1) / height;
  if (picture.showsRowNames && layout.cellHeight >= SMALLEST_LETTERS + 2) {
    const std::size_t length =
        longest(picture.matrix.rowNames, picture.rows, [&](int place) { return picture.rowAt(place); });
    if (lettersFor(layout.rowFont, layout.cellHeight - 2, length, inside.width() / 2) > 0)
      layout.rowNameWidth = QFontMetrics(layout.rowFont).horizontalAdvance('0') * int(length) + 3;
  }
  const int width = inside.width() - layout.rowNameWidth - 4;
  layout.cellWidth = width / columns;
  if (layout.cellWidth == 0) layout.columnsPerPixel = (columns + width - 1) / width;
  if (picture.showsColumnNames && layout.cellWidth >= SMALLEST_LETTERS) {
    const std::size_t length = longest(picture.matrix.columnNames, picture.columns,
                                       [&](int place) { return picture.columnAt(place); });
    if (lettersFor(layout.columnFont, LARGEST_LETTERS, length, layout.cellWidth - 2) > 0)
      layout.columnNameHeight = QFontMetrics(layout.columnFont).height();
  }

  const QSize matrix(
      layout.cellWidth > 0 ? layout.cellWidth * columns : (columns - 1) / layout.columnsPerPixel + 1,
      layout.cellHeight > 0 ? layout.cellHeight * rows : (rows - 1) / layout.rowsPerPixel + 1);
  // Column names may use larger letters than the line of `font` that was set aside for them, so
  // the free height can fall below 0. The picture then starts right below the names.
  const QSize free(width - matrix.width(), inside.height() - layout.columnNameHeight - 4 - matrix.height());
  layout.matrix = QRect(inside.left() + layout.rowNameWidth + 2 + free.width() / 2,
                        inside.top() + layout.columnNameHeight + 2 + std::max(free.height(), 0) / 2,
                        matrix.width(), matrix.height());
  return layout;
}

void draw(const MatrixPicture& picture, const MatrixLayout& layout, QPainter& painter) {
  painter.fillRect(painter.viewport(), QColor(GROUND));
  drawNames(picture, layout, painter);
  painter.setPen(QColor(GROUND).darker(140));
  painter.setBrush(Qt::white);
  painter.drawRect(layout.matrix.adjusted(-1, -1, 0, 0));
  if (layout.cellWidth > 1 && layout.cellHeight > 1)
    drawCells(picture, layout, painter);
  else
    drawPoints(picture, layout, painter);
}

}  // namespace karst
