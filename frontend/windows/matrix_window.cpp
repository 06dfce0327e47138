/*
 * Draws the matrix of a model in a window and lets the user see it in other orders of rows and
 * columns. The menu commands generate the active model, read its matrix on the engine's side and
 * open a window with the result. Within a window, the context menu asks the engine for a new
 * arrangement of the matrix already on show, after a check that the engine still holds the same
 * one. In both cases a shared result carries data from the engine's work to the callback that
 * changes windows.
 */
#include "frontend/windows/matrix_window.h"

#include <QApplication>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QMenu>
#include <QMessageBox>
#include <QPointer>
#include <QPrintDialog>
#include <QPrinter>
#include <QVBoxLayout>

#include "frontend/views/matrix_view.h"
#include "frontend/windows/command_dialogs.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/model_runs.h"
#include "frontend/windows/page_setup.h"
#include "frontend/windows/text_window.h"

namespace karst {

namespace {

// `arrange` uses the order's value as an index into this table, so the rows must stand in the
// sequence of the enumeration. The context menu and the commands are made from it as well.
constexpr struct {
  MatrixOrder order;
  CommandId command;
  const char* name;
} ORDERS[] = {
    {MatrixOrder::Own, CommandId::PictureUnpermuted, "Unpermuted"},
    {MatrixOrder::LowerTriangular, CommandId::PictureTriangular, "Lower Triangular"},
    {MatrixOrder::Blocks1, CommandId::PictureBlocks1, "Block Triangular - GP1"},
    {MatrixOrder::Blocks2, CommandId::PictureBlocks2, "Block Triangular - GP2"},
    {MatrixOrder::RowNames, CommandId::PictureRowNames, "Block Triangular - Row Names"},
    {MatrixOrder::UserBlocks, CommandId::PictureUserBlocks, "Block Triangular - User Specified"},
};

bool asksForBlocks(MatrixOrder order) {
  return order == MatrixOrder::Blocks1 || order == MatrixOrder::Blocks2;
}

}  // namespace

// Starts with the model's own order, which needs no arrangement. The name is copied, so the title
// can still be made after the model's window has closed.
MatrixWindow::MatrixWindow(MainWindow& main, ModelRuns& runs, const TextWindow& model, MatrixData matrix)
    : DocumentWindow(WindowKind::MatrixPicture),
      main_(main),
      runs_(runs),
      model_(&model),
      modelName_(model.name()),
      view_(new MatrixView(this)) {
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->addWidget(view_);
  view_->show(std::move(matrix));
  arrange(MatrixOrder::Own, {});
}

void MatrixWindow::arrange(MatrixOrder order, std::optional<MatrixArrangement> arrangement) {
  order_ = order;
  QString title = captionOf(kind()) + " - " + modelName_ + " (" + ORDERS[int(order)].name;
  // Relies on the orders with blocks standing from Blocks1 on in the enumeration. A title may end
  // in "(Block Triangular - GP1 - 4 Blocks)"; without an arrangement the count is 0.
  if (order >= MatrixOrder::Blocks1)
    title += QString(" - %1 Blocks").arg(arrangement ? arrangement->blocks : 0);
  setWindowTitle(title + ')');
  view_->arrange(std::move(arrangement));
}

// The model's own order is at hand at once. The others are computed by the engine, so the picture
// changes later, in the callback, and stays as it is when the user cancels or the engine has no
// arrangement.
void MatrixWindow::choose(MatrixOrder order) {
  if (order == MatrixOrder::Own) return arrange(order, {});
  if (!main_.isEngineFree()) return;
  if (asksForBlocks(order)) {
    const std::optional<int> blocks = askBlockCount(main_, wantedBlocks_);
    if (!blocks) return;
    wantedBlocks_ = *blocks;
  }
  const auto refuse = [this] {
    QMessageBox::information(this, "Karst", "The model has changed since, or was closed. Draw it again.");
  };
  if (!model_) return refuse();
  // It may have been generated from another text since.
  const MatrixData& shown = view_->picture().matrix;
  // Takes copies of the matrix on show, because the work runs apart from this window, which may be
  // closed meanwhile.
  const auto work = [=, wanted = wantedBlocks_, starts = shown.starts, rows = shown.rows,
                     names = shown.rowNames](EngineCalls& engine,
                                             std::optional<MatrixArrangement>& arrangement) {
    const std::optional<MatrixData> generated = readMatrix(engine);
    // Compares the pattern and the row names, not the coefficients: a change of values alone
    // leaves the picture valid. An arrangement for another pattern would not fit the rows and
    // columns drawn here.
    const bool isSame =
        generated && generated->starts == starts && generated->rows == rows && generated->rowNames == names;
    if (isSame) arrangement = arrangeMatrix(engine, order, wanted);
    return isSame;
  };
  struct Result {
    std::optional<MatrixArrangement> arrangement;
    bool isSameModel = false;
  };
  const auto result = std::make_shared<Result>();
  runs_.runOnLoadedModel(
      *model_, [=](EngineCalls& engine) { result->isSameModel = work(engine, result->arrangement); },
      [=, self = QPointer(this)] {
        // The window may have been closed during the work; `refuse` also uses it, so this test
        // must come first.
        if (!self) return;
        if (result->arrangement) return self->arrange(order, std::move(result->arrangement));
        if (!result->isSameModel) refuse();
      });
}

// An empty answer leaves the command to whoever else handles it, while false turns the preview off
// for this window.
std::optional<bool> MatrixWindow::canDo(CommandId id) const {
  using enum CommandId;
  if (id == Copy || id == Print) return true;
  if (id == PrintPreview) return false;
  return {};
}

void MatrixWindow::carryOut(CommandId id) {
  if (id == CommandId::Copy) QApplication::clipboard()->setPixmap(view_->grab());
  if (id == CommandId::Print) print();
}

void MatrixWindow::print() {
  QPrinter printer(QPrinter::HighResolution);
  setUpPrinter(printer, windowTitle());
  if (QPrintDialog dialog(&printer, this); dialog.exec() != QDialog::Accepted) return;
  QPainter painter(&printer);
  // Only the size of the printable area is taken, with its corner at 0,0, in device pixels.
  view_->print(painter, {{}, printer.pageRect(QPrinter::DevicePixel).size().toSize()});
}

void MatrixWindow::contextMenuEvent(QContextMenuEvent* event) {
  // The event counts from this window's corner, but the view zooms around a point in its own
  // coordinates.
  const QPoint place = view_->mapFrom(this, event->pos());
  QMenu menu;
  const auto add = [&](const QString& text, bool isEnabled, std::function<void()> action) {
    QAction* item = menu.addAction(text, this, std::move(action));
    item->setEnabled(isEnabled);
    return item;
  };
  const auto mark = [](QAction* item, bool isOn) {
    item->setCheckable(true);
    item->setChecked(isOn);
  };
  for (const auto& each : ORDERS)
    mark(add(each.name, true, [&] { choose(each.order); }), each.order == order_);
  menu.addSeparator();
  // `in` is captured by value, since the loop variable is gone by the time the menu runs.
  for (const bool in : {true, false})
    add(in ? "Zoom In" : "Zoom Out", view_->canZoom(in, place), [=, this] { view_->zoom(in, place); });
  add("View All", !view_->isWhole(), [this] { view_->showAll(); });
  menu.addSeparator();
  const MatrixPicture& shown = view_->picture();
  mark(add("Row Names", true, [this] { view_->toggleRowNames(); }), shown.showsRowNames);
  mark(add("Var Names", true, [this] { view_->toggleColumnNames(); }), shown.showsColumnNames);
  mark(add("Scroll Bars", true, [this] { view_->toggleScrollBars(); }), view_->showsScrollBars());
  menu.addSeparator();
  add("Print", true, [this] { print(); });
  // These are the main window's own actions, so their state and effect are the same as in its
  // menus.
  for (const CommandId command : {CommandId::Close, CommandId::CloseAllExceptThis})
    menu.addAction(main_.action(command));
  menu.exec(event->globalPos());
}

void connectMatrixPictures(MainWindow& main, ModelRuns& runs) {
  for (const auto& each : ORDERS) {
    main.handle(each.command, [&main, &runs, order = each.order] {
      TextWindow* model = runs.activeModel();
      if (!model) return;
      constexpr int usualBlocks = 4;
      // Orders that need no question take the usual count, so an empty value can only mean that
      // the user cancelled.
      const std::optional<int> blocks = asksForBlocks(order) ? askBlockCount(main, usualBlocks) : usualBlocks;
      if (!blocks) return;
      struct Result {
        std::optional<MatrixData> matrix;
        std::optional<MatrixArrangement> arrangement;
      };
      const auto result = std::make_shared<Result>();
      const auto read = [=](EngineCalls& engine) {
        result->matrix = readMatrix(engine);
        if (result->matrix && order != MatrixOrder::Own)
          result->arrangement = arrangeMatrix(engine, order, *blocks);
      };
      runs.generate(*model, read, [=, &main, &runs, shown = QPointer(model)] {
        // No window opens when there is no matrix or the model's window was closed during the run.
        // When just the arrangement is missing, the window opens in the model's own order.
        if (!result->matrix || !shown) return;
        auto* window = new MatrixWindow(main, runs, *shown, std::move(*result->matrix));
        if (result->arrangement) window->arrange(order, std::move(result->arrangement));
        main.addWindow(window);
      });
    });
  }
}

}  // namespace karst
