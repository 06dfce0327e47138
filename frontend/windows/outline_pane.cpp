/*
 * Shows a model's objects as a tree beside its text and offers reports on them in a context menu.
 * Showing or focusing the pane leads to refresh(), which generates a changed model, reads its
 * outline and passes the list to show(). connectOutlines() adds the other way in: when the engine
 * announces an outline outside a quiet run, the pane of the last model gets it. Lists go from the
 * engine callback to the window callback through shared pointers, and the window callback checks a
 * QPointer first, as the widget may be gone by then.
 */
#include "frontend/windows/outline_pane.h"

#include <QContextMenuEvent>
#include <QMenu>
#include <QPainter>
#include <QPointer>
#include <QShortcut>
#include <map>
#include <memory>

#include "frontend/windows/engine_windows.h"
#include "frontend/windows/grid_window.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/model_runs.h"
#include "frontend/windows/text_window.h"

namespace karst {

namespace {

// Item data under this role holds the ObjectKind as an int, which contextMenuEvent() casts back.
constexpr int KIND = Qt::UserRole;

/// A letter on a ground of its own colour; groups have none.
QIcon iconOf(ObjectKind kind) {
  const struct {
    ObjectKind kind;
    const char* letter;
    QColor colour;
  } icons[] = {
      {ObjectKind::Set, "S", QColor(0x8a6d3b)},
      {ObjectKind::Attribute, "A", QColor(0x2b7a78)},
      {ObjectKind::Variable, "V", QColor(0x2f6fb0)},
      {ObjectKind::Row, "R", QColor(0x9c4f5b)},
  };
  for (const auto& icon : icons) {
    if (icon.kind != kind) continue;
    // Twice the 14 pixels that the constructor sets as the icon size, so that the letter stays
    // sharp on a screen scaled to 200%.
    QPixmap picture(28, 28);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(icon.colour);
    painter.drawRoundedRect(picture.rect(), 6, 6);
    QFont font = painter.font();
    font.setPixelSize(20);
    font.setBold(true);
    painter.setFont(font);
    painter.setPen(Qt::white);
    painter.drawText(picture.rect(), Qt::AlignCenter, icon.letter);
    return picture;
  }
  // A null icon: the item then shows its text alone.
  return {};
}

}  // namespace

OutlinePane::OutlinePane(MainWindow& main, ModelRuns& runs, TextWindow& model)
    : main_(main), runs_(runs), model_(model) {
  setHeaderHidden(true);
  setIconSize({14, 14});
  setFrameShape(QFrame::NoFrame);
  // Lets the view measure one row instead of all of them, which holds as long as the items differ
  // in neither font nor icon size.
  setUniformRowHeights(true);
  setAccessibleName("Outline");
  // Within a text Tab is a letter.
  connect(new QShortcut(Qt::Key_F6, &model, nullptr, nullptr, Qt::WidgetWithChildrenShortcut),
          &QShortcut::activated, this, [this] {
            // One key goes both ways. From the text it moves to the tree, which also refreshes it
            // through focusInEvent(); from the tree, or while the tree is hidden, it moves to the
            // text.
            if (isVisible() && !hasFocus())
              setFocus();
            else
              model_.setFocus();
          });
  show({OutlineObject()});
}

void OutlinePane::show(const std::vector<OutlineObject>& objects) {
  clear();
  std::map<ObjectKind, QIcon> icons;
  QList<QTreeWidgetItem*> top;         // the tree gets them whole: it looks at each one that comes later
  std::vector<QTreeWidgetItem*> last;  // of each level
  for (const OutlineObject& object : objects) {
    auto* item = new QTreeWidgetItem({object.name});
    // Each kind's icon is painted once per call and then shared by its items; a null icon is kept
    // in the same way.
    const auto icon = icons.find(object.kind);
    item->setIcon(0, icon != icons.end() ? icon->second : icons[object.kind] = iconOf(object.kind));
    item->setData(0, KIND, int(object.kind));
    // Cuts the path back to the ancestors of this object; the last one left is its parent. Levels
    // 0, 1, 1, 2 give a root, two children of it, and a child of the second. A level that skips
    // some, such as 3 straight after 0, hangs the item under the deepest one there is.
    last.resize(std::min<std::size_t>(last.size(), object.level));
    if (last.empty())
      top += item;
    else
      last.back()->addChild(item);
    last.push_back(item);
  }
  addTopLevelItems(top);
  // Opens levels 0 and 1, so that items down to level 2 can be seen.
  expandToDepth(1);
}

void OutlinePane::showEvent(QShowEvent* event) {
  QTreeWidget::showEvent(event);
  refresh();
}

void OutlinePane::focusInEvent(QFocusEvent* event) {
  QTreeWidget::focusInEvent(event);
  refresh();
}

/// Generates the model if it has changed. That is no run of the user's, so it says nothing.
void OutlinePane::refresh() {
  if (!isVisible() || model_.isEmpty() || shownVersion_ == model_.textVersion()) return;
  // Puts the call off until the engine is free. It then starts from the top, because the pane may
  // be hidden or the text changed by that time.
  if (main_.engine().isBusy())
    return main_.engine().whenFree([pane = QPointer(this)] {
      if (pane) pane->refresh();
    });
  // Noted before the run starts, so that a further show or focus event meanwhile doesn't start a
  // second one for the same text. Text typed during the run has another version and is read at the
  // next such event.
  shownVersion_ = model_.textVersion();
  const auto objects = std::make_shared<std::vector<OutlineObject>>();
  runs_.generateQuietly(
      model_, [objects](EngineCalls& engine) { *objects = readOutline(engine); },
      [pane = QPointer(this), objects] {
        if (pane) pane->show(*objects);
      });
}

void OutlinePane::report(const ObjectReport& report, const QString& object) {
  // Stays empty for a report in text form, which writeReport() puts out itself; the window
  // callback then has nothing to open.
  const auto grid = std::make_shared<std::optional<Grid>>();
  const auto work = [grid, report, object](EngineCalls& engine) {
    if (report.form == ObjectReport::Grid)
      *grid = readGrid(engine, report, object);
    else
      writeReport(engine, report, object);
  };
  runs_.reportOnObjects(model_, work, [&main = main_, grid, object] {
    if (*grid) main.addWindow(new GridWindow(std::move(**grid), object));
  });
}

void OutlinePane::reportSolution() {
  if (!runs_.hasSolution(model_)) return;
  // These arguments equal those of writeSolution() in solution_reports.cpp for a text report that
  // is not full and has neither header nor object names.
  runs_.run(model_, WindowKind::SolutionReport, [](EngineCalls& engine) {
    const int none = 0, full = 0, messages = 1;
    RESULTSUMMARY(engine.pool, engine.state);
    OUTSOL(engine.pool, engine.state, &full, "", 0, &none, "", 0, &none, &messages, &none);
  });
}

void OutlinePane::contextMenuEvent(QContextMenuEvent* event) {
  QTreeWidgetItem* item = itemAt(event->pos());
  if (item) setCurrentItem(item);
  // A click beside the items counts as one on the model: it gets Solve, Statistics and Solution,
  // but no object reports.
  const auto kind = item ? ObjectKind(item->data(0, KIND).toInt()) : ObjectKind::Model;
  QMenu menu;
  const QString name = item ? item->text(0) : QString();
  // The actions copy the report and the name, since the list lives only as long as this loop and
  // they are triggered later, in exec().
  for (const ObjectReport& each : item ? reportsOn(kind, name) : std::vector<ObjectReport>())
    menu.addAction(each.name, this, [=, this] { report(each, name); });
  if (!menu.isEmpty()) menu.addSeparator();
  menu.addAction("Expand All", this, &QTreeWidget::expandAll);
  menu.addAction("Collapse All", this, &QTreeWidget::collapseAll);
  if (kind == ObjectKind::Model) {
    menu.addSeparator();
    menu.addAction("Solve", this, [this] { main_.carryOut(CommandId::Solve); });
    menu.addAction("Statistics", this, [this] { main_.carryOut(CommandId::ModelStatistics); });
    menu.addAction("Solution", this, [this] { reportSolution(); });
  }
  menu.addSeparator();
  menu.addAction("Close Browser", this, [this] { model_.showOutline(false); });
  menu.exec(event->globalPos());
}

void connectOutlines(MainWindow& main, ModelRuns& runs, EngineWindows& engineWindows) {
  // The maker keeps references to `main` and `runs` and is called after this function has
  // returned, so both must outlive it.
  TextWindow::makeOutlinesWith([&](TextWindow& model) { return new OutlinePane(main, runs, model); });
  QObject::connect(&engineWindows, &EngineWindows::outlineIsNew, &main, [&main, &runs] {
    if (runs.isQuiet()) return;  // it reads the outline itself
    TextWindow* const model = runs.lastModel();
    if (model == nullptr || model->outline() == nullptr) return;
    const auto objects = std::make_shared<std::vector<OutlineObject>>();
    runs.runOnLoadedModel(
        *model, [objects](EngineCalls& engine) { *objects = readOutline(engine); },
        [objects, model = QPointer(model)] {
          // The model may have been closed since, or have an outline of another class; the list is
          // then dropped.
          if (auto* pane = model ? qobject_cast<OutlinePane*>(model->outline()) : nullptr)
            pane->show(*objects);
        });
  });
}

}  // namespace karst
