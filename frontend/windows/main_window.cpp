/*
 * Holds the document windows in an MDI area and joins them with the menus, the status bar, the
 * help and the engine. A command from the menus goes to the active window first and to a
 * registered handler if the window doesn't know it; the same order decides what is enabled.
 * Changes of focus, title or state mark the display as old, and one queued showState() renews it.
 * order_ lists the frames by use, the active one last, and settles which window comes forward when
 * another closes or goes to the back.
 */
#include "frontend/windows/main_window.h"

#include <QActionGroup>
#include <QApplication>
#include <QCloseEvent>
#include <QDialog>
#include <QElapsedTimer>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMenu>
#include <QMenuBar>
#include <QMessageBox>
#include <QPointer>
#include <QPushButton>
#include <QShortcut>
#include <QStatusTipEvent>
#include <QTabBar>
#include <algorithm>
#include <cmath>

#include "frontend/core/engine_thread.h"
#include "frontend/windows/command_menus.h"
#include "frontend/windows/document_window.h"
#include "frontend/windows/error_dialog.h"
#include "frontend/windows/help_requests.h"
#include "frontend/windows/interrupt_question.h"
#include "frontend/windows/status_bar.h"
#include "frontend/windows/typing.h"

namespace karst {

namespace {

constexpr QSize FIRST_SIZE(1100, 760);
constexpr double PART_OF_ROOM = 0.7;  ///< that a window takes among others
constexpr int STEP = 30;              ///< between windows that lie over one another
constexpr char PROGRAM[] = "KARST";

DocumentWindow* documentIn(const QMdiSubWindow* frame) {
  return frame == nullptr ? nullptr : qobject_cast<DocumentWindow*>(frame->widget());
}

/// Places for windows in columns that fill the room, up to three beside one another before any has two.
QList<QRect> columnsOf(int count, QSize room) {
  // Four windows make 2 columns of 2. With five, int(sqrt(5)) = 2 columns: the first gets 5 / 2 =
  // 2 rows, the last the remaining 3.
  const int columns = count <= 3 ? count : int(std::sqrt(count));
  QList<QRect> places;
  for (int column = 0; column < columns; ++column) {
    const int rows = (count - int(places.size())) / (columns - column);
    // Both edges come from the full width, so rounding leaves no gap: a room 1001 wide is split at
    // 500 into 0 to 500 and 500 to 1001.
    const int left = room.width() * column / columns, right = room.width() * (column + 1) / columns;
    for (int row = 0; row < rows; ++row) {
      const int top = room.height() * row / rows, bottom = room.height() * (row + 1) / rows;
      places += QRect(left, top, right - left, bottom - top);
    }
  }
  return places;
}

/// Its title, and what tells it apart from others that have the same.
QString fullNameOf(const DocumentWindow& window) {
  const QString title = window.windowTitle().remove("[*]"), name = window.tabText().remove("[*]");
  return title.contains(name) ? title : title + ": " + name;
}

const CommandEntry* entryOf(CommandId id) {
  const auto entries = commandEntries();
  const auto entry = std::ranges::find(entries, id, &CommandEntry::id);
  return entry == entries.end() ? nullptr : &*entry;
}

QList<QDialog*> openDialogs(const MainWindow& window) {
  // A dialog that was hidden is still a child of the window, so being visible has to be checked as
  // well.
  QList<QDialog*> dialogs = window.findChildren<QDialog*>(QString(), Qt::FindDirectChildrenOnly);
  dialogs.removeIf([](const QDialog* dialog) { return !dialog->isVisible(); });
  return dialogs;
}

}  // namespace

MainWindow::MainWindow(EngineThread& engine)
    : engine_(engine),
      area_(new QMdiArea),
      menus_(new CommandMenus(*this)),
      status_(new StatusBar(this)),
      help_(new HelpRequests(this)) {
  Typing::instance();  // sees keys only from now on
  setWindowTitle(PROGRAM);
  resize(FIRST_SIZE);
  setAcceptDrops(true);
  // Windows fill the frame and have tabs, until the user tiles them.
  area_->setDocumentMode(true);
  area_->setBackground(palette().mid());
  area_->setTabsClosable(true);
  area_->setTabsMovable(true);
  showTabs();
  setCentralWidget(area_);
  setStatusBar(status_);

  connect(menus_, &CommandMenus::chosen, this, &MainWindow::carryOut);
  connect(menus_, &CommandMenus::aboutToShow, this, &MainWindow::showState);
  connect(menu("Window"), &QMenu::aboutToShow, this, &MainWindow::showWindowList);
  connect(area_, &QMdiArea::subWindowActivated, this, &MainWindow::followActivation);
  connect(qApp, &QApplication::focusChanged, this, &MainWindow::updateCommands);
  connect(help_, &HelpRequests::wanted, this, &MainWindow::showHelp);
  // The area's own keys for this go back and forth between two windows, unless one holds them down.
  // QKeySequence::NextChild has another key as well on some desktops, which opens the options here, and
  // QKeySequence::PreviousChild has one that only some keyboards send.
  connect(new QShortcut(Qt::CTRL | Qt::Key_Tab, this), &QShortcut::activated, this, [this] { stepTabs(1); });
  connect(new QShortcut(Qt::CTRL | Qt::SHIFT | Qt::Key_Tab, this), &QShortcut::activated, this,
          [this] { stepTabs(-1); });
  // Not all desktops do this by themselves.
  connect(new QShortcut(Qt::Key_F10, this), &QShortcut::activated, this,
          [this] { menuBar()->setActiveAction(menuBar()->actions().value(0)); });
  // Without a mouse, only this menu makes a window among others fill the frame again.
  connect(new QShortcut(Qt::ALT | Qt::Key_Minus, this), &QShortcut::activated, this, [this] {
    if (QMdiSubWindow* frame = area_->currentSubWindow();
        area_->viewMode() == QMdiArea::SubWindowView && frame)
      frame->showSystemMenu();
  });
  handle(CommandId::Help, [this] { help_->askAboutFocus(); });
  handle(CommandId::ContextHelp, [this] { help_->askAtNextClick(); });
  handle(CommandId::HelpTopics, [this] { showHelp(0); });
  updateCommands();
}

MainWindow::~MainWindow() {
  disconnect(qApp, nullptr, this, nullptr);  // the focus changes once more while the last of it goes
  // While they are destroyed, the inner windows still use this one, but it must not get signals of their
  // frames.
  for (QMdiSubWindow* frame : area_->subWindowList()) frame->disconnect(this);
  // Deleted here, while this object is still a whole MainWindow. Left to the base class, the inner
  // windows would go after the members they use.
  delete area_;
}

// --- commands

void MainWindow::handle(CommandId id, std::function<void()> action, Test checked) {
  // A second call for the same command replaces the first handler.
  handlers_[id] = {std::move(action), std::move(checked)};
  updateCommands();
}

void MainWindow::carryOut(CommandId id) {
  Typing::instance().end();  // the user waits for the command's result
  // A command that needs the engine may be chosen while the engine waits for another line.
  // isEngineFree() then asks whether to leave that input, and a refusal drops the new command.
  if (const CommandEntry* entry = entryOf(id); entry != nullptr && isForFreeEngine(entry->rule))
    if (engine_.waitsForLine() && !isEngineFree()) return;
  DocumentWindow* const active = activeDocument();
  // The window's answer has three values: none means the command isn't its own and a handler may
  // take it; false means it is its own but can't be done now, so no handler runs either; true lets
  // the window do it.
  const std::optional<bool> ownCommand = active == nullptr ? std::nullopt : active->canDo(id);
  if (ownCommand) {
    if (*ownCommand) active->carryOut(id);
  } else if (const auto handler = handlers_.find(id); handler != handlers_.end()) {
    handler->second.action();
  }
  updateCommands();
}

bool MainWindow::canDo(CommandId id) const {
  const CommandEntry* const entry = entryOf(id);
  // The rule from the table comes first: neither a window nor a handler can enable a command that
  // breaks it.
  if (entry == nullptr || !followsRule(entry->rule)) return false;
  const DocumentWindow* const active = activeDocument();
  const std::optional<bool> ownCommand = active == nullptr ? std::nullopt : active->canDo(id);
  return ownCommand.value_or(handlers_.contains(id));
}

bool MainWindow::isForFreeEngine(CommandRule rule) {
  using enum CommandRule;
  return rule == EngineFree || rule == ModelToRun || rule == Solve;
}

bool MainWindow::followsRule(CommandRule rule) const {
  using enum CommandRule;
  const DocumentWindow* const active = activeDocument();
  const bool isPicture = active != nullptr &&
                         (active->kind() == WindowKind::Graph || active->kind() == WindowKind::MatrixPicture);
  // An empty text window counts as having no text, and so no model to run.
  const bool hasText = active != nullptr && isText(active->kind()) && !active->isEmpty();
  const bool hasModel = hasText && isModel(active->kind());
  switch (rule) {
    case Always:
      return true;
    case WindowDecides:
    case AnyWindow:
    case TextFocused:
      return active != nullptr;
    case TwoWindows:
      return area_->subWindowList().size() >= 2;
    case CloseAll:
      return active != nullptr || hasOpenDialogs();
    case SavableWindow:
    case NoPicture:
      return active != nullptr && !isPicture;
    case EngineFree:
      return !engine_.isAtWork();
    case TextNotEmpty:
      return hasText;
    case ModelToRun:
      return hasModel && !engine_.isAtWork();
    case SelectedText:
      return hasText && active->hasSelection();
    case NativeModelActive:
      return active != nullptr && active->kind() == WindowKind::NativeModel;
    case Solve:
      // Holds while the solver runs too, whichever window is active.
      return hasModel || engine_.isSolving();
    case Browser:
      return active != nullptr &&
             (active->kind() == WindowKind::NativeModel || active->kind() == WindowKind::TextModel);
  }
  return false;
}

void MainWindow::updateCommands() {
  // Many changes in a row cost one showState(): the first call finds false and queues it, and the
  // others find true and return.
  if (std::exchange(isStateOld_, true)) return;
  QMetaObject::invokeMethod(this, &MainWindow::showState, Qt::QueuedConnection);
}

void MainWindow::showState() {
  // Reset first, so that a change reported during the work below queues another round.
  isStateOld_ = false;
  for (const CommandEntry& entry : commandEntries()) {
    QAction* const action = menus_->action(entry.id);
    if (action == nullptr) continue;
    action->setEnabled(canDo(entry.id));
    const auto handler = handlers_.find(entry.id);
    if (handler == handlers_.end() || !handler->second.checked) continue;
    const bool isOn = handler->second.checked();
    action->setCheckable(isOn);  // an empty box beside Solve would puzzle
    action->setChecked(isOn);
  }
  nameTabs();
  const DocumentWindow* const active = activeDocument();
  const bool hasText = active != nullptr && isText(active->kind());
  status_->showModes(hasText && active->overwrites(), hasText && active->isChanged(), engine_.isSolving());
  status_->showCaret(active == nullptr ? std::nullopt : active->caret());
  setWindowTitle(active == nullptr ? PROGRAM : active->windowTitle() + " - " + PROGRAM);
  setWindowModified(active != nullptr && active->isWindowModified());
}

QAction* MainWindow::action(CommandId id) const {
  return menus_->action(id);
}

QMenu* MainWindow::menu(const QString& place) {
  return menus_->menu(place);
}

// --- windows

void MainWindow::addWindow(DocumentWindow* window, Opening opening) {
  // A window that opens by itself while the user types must not take the keys. It is shown and
  // activated as usual; then the earlier window and the widget that had the focus get both back,
  // and the new tab is coloured instead.
  const bool staysBehind = opening == Opening::ByItself && Typing::instance().isGoingOn();
  const QPointer writing = staysBehind ? activeDocument() : nullptr;
  const QPointer focus = QApplication::focusWidget();
  const QMdiSubWindow* const below = area_->currentSubWindow();
  QMdiSubWindow* const frame = area_->addSubWindow(window);
  // Placed just under the last entry, which stands for the active window: with [A, B] the list
  // becomes [A, new, B]. followActivation() moves it to the end once it is activated. A frame that
  // is in the list already isn't entered twice.
  if (!order_.contains(frame)) order_.insert(std::max(order_.size() - 1, qsizetype(0)), frame);
  // The pointer serves for comparison only, since the frame is already being destroyed.
  connect(frame, &QObject::destroyed, this, [this, frame] { order_.removeOne(frame); });
  frame->setAttribute(Qt::WA_DeleteOnClose);
  frame->setWindowIcon(window->windowIcon());
  // Its own key for closing would make the one of File > Close ambiguous, and neither would work.
  for (QAction* action : frame->systemMenu()->actions()) action->setShortcuts(QList<QKeySequence>());
  connect(window, &QWidget::windowIconChanged, frame, &QWidget::setWindowIcon);
  connect(window, &DocumentWindow::stateChanged, this, &MainWindow::updateCommands);
  connect(window, &QWidget::windowTitleChanged, this, &MainWindow::updateCommands);
  // A window that fills the frame again goes back among the tabs, and all others with it.
  connect(frame, &QMdiSubWindow::windowStateChanged, this, [this](Qt::WindowStates, Qt::WindowStates now) {
    if (now.testFlag(Qt::WindowMaximized)) showTabs();
  });
  if (area_->viewMode() == QMdiArea::SubWindowView) {
    const QRect room = area_->viewport()->rect();
    // A step down and right of the window that was current. In a room of 1000 x 600 the size is
    // 700 x 420; below a window at (180, 180) it would reach down to 630, so it goes to the top
    // left corner.
    QRect place(below == nullptr ? QPoint() : below->pos() + QPoint(STEP, STEP), room.size() * PART_OF_ROOM);
    if (!room.contains(place)) place.moveTopLeft({});
    frame->setGeometry(place);
  }
  window->show();
  activate(window);
  // Null if the window wasn't to stay behind, or if the earlier one has gone meanwhile.
  if (!writing) return;
  activate(writing);
  if (focus) focus->setFocus();
  showNewsOf(*window);
}

void MainWindow::showNewsOf(const DocumentWindow& window) {
  auto* const frame = qobject_cast<QMdiSubWindow*>(window.parentWidget());
  auto* const tabs = area_->findChild<QTabBar*>();
  // A tab is found by the index of its frame in subWindowList(). Without tabs there is no bar and
  // nothing is marked. followActivation() takes the colour away again.
  if (tabs != nullptr && &window != activeDocument())
    tabs->setTabTextColor(int(area_->subWindowList().indexOf(frame)), palette().color(QPalette::Link));
}

void MainWindow::showTabs() {
  area_->setViewMode(QMdiArea::TabbedView);
  area_->findChild<QTabBar*>()->setExpanding(false);  // the area makes a new one each time
}

/// The area gives them the whole titles of the windows, and does so again after each change.
void MainWindow::nameTabs() {
  auto* const tabs = area_->findChild<QTabBar*>();
  const QList<QMdiSubWindow*> frames = area_->subWindowList();
  // There is no tab bar while windows lie among others; the loop then ends before its first step.
  for (int i = 0; tabs != nullptr && i < frames.size(); ++i) {
    const DocumentWindow* const window = documentIn(frames[i]);
    if (window == nullptr) continue;
    const QString text =
        window->tabText().replace("[*]", window->isWindowModified() ? "*" : "").replace('&', "&&");
    // showState() comes here often; an unchanged text needn't make the bar lay itself out again.
    if (tabs->tabText(i) != text) tabs->setTabText(i, text);
    tabs->setTabToolTip(i, fullNameOf(*window));
  }
}

void MainWindow::stepTabs(int by) {
  const QList<QMdiSubWindow*> frames = area_->subWindowList();
  if (frames.isEmpty()) return;
  // Adding the size keeps a step back from going below zero: with three windows, from index 0 by
  // -1, it is 0 - 1 + 3 = 2, the last one.
  const qsizetype next = frames.indexOf(area_->currentSubWindow()) + by + frames.size();
  if (DocumentWindow* window = documentIn(frames[next % frames.size()])) activate(window);
}

DocumentWindow* MainWindow::activeDocument() const {
  return documentIn(area_->currentSubWindow());
}

QList<DocumentWindow*> MainWindow::windows() const {
  const QList<QMdiSubWindow*> open = area_->subWindowList();
  QList<DocumentWindow*> windows;
  // order_ can still hold a frame that the area has already given up, so only those in both lists
  // count.
  for (QMdiSubWindow* frame : order_)
    if (DocumentWindow* window = open.contains(frame) ? documentIn(frame) : nullptr) windows += window;
  return windows;
}

/// When a window is closed, the area activates its neighbour instead of the one used before.
void MainWindow::followActivation(QMdiSubWindow* frame) {
  // Say C closes in the order [A, B, C] and the area activates A. C is still last in order_ but no
  // longer in the area, and B is the last one left. B is then brought forward and order_ stays as
  // it is, until the activation of B comes through here and passes the test.
  const bool isActiveClosed = !order_.isEmpty() && !area_->subWindowList().contains(order_.last());
  const QList<DocumentWindow*> left = windows();
  if (frame != nullptr && isActiveClosed && documentIn(frame) != left.last()) {
    const auto bringForward = [this, next = QPointer(left.last())] {
      if (next) activate(next);
    };
    // Queued, so that the area can finish its own change of the active window first. The QPointer
    // covers a window that closes before the call runs.
    QMetaObject::invokeMethod(this, bringForward, Qt::QueuedConnection);
    return;
  }
  // Without a frame no window is active; order_ keeps its entries for when one is activated again.
  if (frame != nullptr) {
    order_.removeOne(frame);
    order_ += frame;
  }
  if (auto* const tabs = area_->findChild<QTabBar*>(); tabs != nullptr && frame != nullptr)
    tabs->setTabTextColor(int(area_->subWindowList().indexOf(frame)), {});  // it has been seen
  emit activeDocumentChanged();
  updateCommands();
}

void MainWindow::activate(DocumentWindow* window) {
  // The window must have gone through addWindow(), as its parent has to be the frame.
  area_->setActiveSubWindow(qobject_cast<QMdiSubWindow*>(window->parentWidget()));
  window->setFocus();
  // Gives the keyboard focus back to an open modal message.
  if (QWidget* const message = QApplication::activeModalWidget()) message->activateWindow();
}

bool MainWindow::closeAll(DocumentWindow* except) {
  hideDialogs();
  // windows() gives a copy, so closing doesn't disturb the loop. The one used longest ago goes
  // first; a refusal ends the loop, and those closed before it stay closed.
  for (DocumentWindow* window : windows())
    if (window != except && !window->parentWidget()->close()) return false;
  return true;
}

void MainWindow::sendToBack() {
  QMdiSubWindow* const frame = area_->currentSubWindow();
  if (frame == nullptr) return;
  frame->lower();
  // Put at the start, it counts as the one used longest ago: [A, B, C] becomes [C, A, B] and B is
  // activated. A single window just becomes active again.
  order_.removeOne(frame);
  order_.prepend(frame);
  activate(windows().last());
}

void MainWindow::cascade() {
  area_->setViewMode(QMdiArea::SubWindowView);
  const QSize room = area_->viewport()->size(), size = room * PART_OF_ROOM;
  QPoint corner;
  // The stacking order runs from the bottom up, so the topmost window gets the last place and
  // covers the others properly.
  for (QMdiSubWindow* frame : area_->subWindowList(QMdiArea::StackingOrder)) {
    frame->showNormal();
    frame->setGeometry({corner, size});
    corner += {STEP, STEP};
    // In a room of 1100 x 700 a window takes 770 x 490. The eighth lies at (210, 210); the next
    // would reach below the room, so it starts at the top again, at (240, 0). From x = 360 on it
    // would pass the right edge, and the places begin anew at the corner.
    if (corner.y() + size.height() > room.height()) corner.setY(0);
    if (corner.x() + size.width() > room.width()) corner = {};
  }
}

void MainWindow::tile(Qt::Orientation direction) {
  area_->setViewMode(QMdiArea::SubWindowView);
  const QSize room = area_->viewport()->size();
  const bool sideBySide = direction == Qt::Vertical;
  const QList<QMdiSubWindow*> frames = area_->subWindowList();
  // For windows above one another the columns are worked out in a room turned on its side, and x
  // and y are swapped back below. Two windows in 1000 x 600 get columns of 300 x 1000 there, which
  // become rows of 1000 x 300.
  const QList<QRect> places = columnsOf(int(frames.size()), sideBySide ? room : room.transposed());
  for (int i = 0; i < frames.size(); ++i) {
    const QRect& place = places[i];
    frames[i]->showNormal();
    frames[i]->setGeometry(sideBySide ? place : QRect(place.y(), place.x(), place.height(), place.width()));
  }
}

void MainWindow::makeWith(WindowKind kind, std::function<DocumentWindow*()> factory) {
  factories_[kind] = std::move(factory);
}

DocumentWindow* MainWindow::newWindow(WindowKind kind, Opening opening) {
  const auto factory = factories_.find(kind);
  // Null if no factory is set for this kind or if the factory gives none; callers have to expect
  // that.
  DocumentWindow* const window = factory == factories_.end() ? nullptr : factory->second();
  if (window != nullptr) addWindow(window, opening);
  return window;
}

bool MainWindow::hasOpenDialogs() const {
  return !openDialogs(*this).isEmpty();
}

void MainWindow::hideDialogs() {
  for (QDialog* dialog : openDialogs(*this)) dialog->hide();
}

void MainWindow::showWindowList() {
  // Built anew whenever the menu opens, so that its items refer to windows that are open then.
  qDeleteAll(windowList_);
  windowList_.clear();
  QMenu* const menu = this->menu("Window");
  if (area_->subWindowList().isEmpty()) return;
  windowList_ += menu->addSeparator();
  int number = 0;
  for (const QMdiSubWindow* frame : area_->subWindowList()) {
    DocumentWindow* const window = documentIn(frame);
    if (window == nullptr) continue;
    const QString title = fullNameOf(*window).replace('&', "&&");
    // The first nine get a digit as their key; from the tenth on there is no number.
    const QString key = ++number < 10 ? "&" + QString::number(number) + " " : QString();
    QAction* const action = menu->addAction(key + title, this, [this, window] { activate(window); });
    action->setCheckable(true);
    action->setChecked(window == activeDocument());
    windowList_ += action;
  }
}

/// What is over in a moment needs no question.
bool MainWindow::isAtWork() const {
  QElapsedTimer waiting;
  waiting.start();
  // Waits up to 300 ms for the engine to finish. Events go on meanwhile, but user input is held
  // back, so no new command can start.
  while (engine_.isAtWork()) {
    if (waiting.hasExpired(300)) return true;
    QApplication::processEvents(QEventLoop::ExcludeUserInputEvents, 10);
  }
  return false;
}

void MainWindow::closeEvent(QCloseEvent* event) {
  Typing::instance().end();
  // Refused at first, so that the returns below all leave the window open; only the end accepts
  // it.
  event->ignore();
  if (engine_.isBusy() && raiseWaitingQuestion()) return;
  // Asks for all windows before it closes the first one, so that Cancel leaves everything as it was.
  for (DocumentWindow* window : windows())
    if (!window->mayClose()) return;
  if (isAtWork() && !askToStop(*this, "Stop the solver and leave Karst?")) return;
  emit closing();
  event->accept();
}

// --- status bar, errors, help

bool MainWindow::event(QEvent* event) {
  // Tips of menu items arrive as events. Taking them here keeps QMainWindow from showing them its
  // own way, and showHint() gets them instead.
  if (event->type() != QEvent::StatusTip) return QMainWindow::event(event);
  status_->showHint(static_cast<QStatusTipEvent*>(event)->tip());
  return true;
}

void MainWindow::lockMessage(const QString& text) {
  status_->lockMessage(text);
}

void MainWindow::unlockMessage(const QString& text) {
  status_->unlockMessage(text);
}

bool MainWindow::startProgress(int total, const QString& caption) {
  return status_->startProgress(total, caption);
}

void MainWindow::stepProgress(int position) {
  status_->stepProgress(position);
}

void MainWindow::endProgress() {
  status_->endProgress();
}

void MainWindow::showError(FrontEndError error, const QString& file) {
  showErrorMessage(this, int(error), textOf(error, file));
}

bool MainWindow::isEngineFree() {
  if (!engine_.isBusy()) return true;
  // A question that is already open has to be answered first, so it comes forward and the caller
  // is told no.
  if (raiseWaitingQuestion()) return false;
  if (engine_.waitsForLine()) return leaveCommand();
  showError(FrontEndError::EngineBusy);
  return false;
}

bool MainWindow::mayLeaveCommand() {
  QMessageBox question(QMessageBox::Question, PROGRAM,
                       "A command in the command window waits for another line.\n\nLeave that command?",
                       QMessageBox::Cancel, this);
  question.setDefaultButton(question.addButton("&Leave It", QMessageBox::AcceptRole));
  execWithoutFocus(question);  // a model that has waited for the engine asks, too
  return question.clickedButton() == question.defaultButton();
}

/// Asks first, unless the command window has been closed already.
bool MainWindow::leaveCommand() {
  const QList<DocumentWindow*> open = windows();
  // Without a command window no further line can be typed, so there is nothing to ask about.
  const bool canGoOn =
      std::ranges::find(open, WindowKind::CommandWindow, &DocumentWindow::kind) != open.end();
  if (canGoOn && !mayLeaveCommand()) return false;
  // Events run while the question is open, so the engine's state may have changed; it is judged
  // from the start again.
  if (!engine_.waitsForLine()) return isEngineFree();  // the line has come meanwhile
  // The engine leaves the command in its own time. The loop below waits for that, so true means
  // that it is free.
  engine_.leaveCommand();
  while (engine_.isBusy()) QApplication::processEvents(QEventLoop::ExcludeUserInputEvents, 10);
  return true;
}

void MainWindow::showHelp(int topic) {
  constexpr int overview = 2835;
  emit helpWanted(topic == 0 ? overview : topic);
}

}  // namespace karst
