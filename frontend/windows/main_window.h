#pragma once

#include <QMainWindow>
#include <functional>
#include <map>
#include <memory>

#include "frontend/core/command_ids.h"
#include "frontend/core/front_end_errors.h"
#include "frontend/core/window_kinds.h"

class QMdiArea;
class QMdiSubWindow;
class QMenu;

namespace karst {

class CommandMenus;
class DocumentWindow;
class EngineThread;
class HelpRequests;
class StatusBar;

/// The frame around all windows: menus, toolbar, status bar. The other parts of the program register through
/// `handle` what its commands do.
class MainWindow : public QMainWindow {
  Q_OBJECT

 public:
  using Test = std::function<bool()>;

  explicit MainWindow(EngineThread& engine);
  ~MainWindow() override;

  EngineThread& engine() { return engine_; }

  /// Answers a command that the active window does not answer itself; until then it is disabled. `checked`:
  /// whether its menu item has a mark.
  void handle(CommandId id, std::function<void()> action, Test checked = {});
  void carryOut(CommandId id);
  bool canDo(CommandId id) const;
  QAction* action(CommandId id) const;
  QMenu* menu(const QString& place);  ///< "Edit" or "File/&Export File"; made when there is none

  // Windows.
  /// While the user types in a window, what opens by itself stays behind it, and its tab shows that.
  enum class Opening { Wanted, ByItself };
  void addWindow(DocumentWindow* window, Opening opening = Opening::Wanted);  ///< takes ownership
  void showNewsOf(
      const DocumentWindow& window);       ///< its tab shows that something has come, unless it is active
  DocumentWindow* activeDocument() const;  ///< null when there is none
  QList<DocumentWindow*> windows() const;  ///< the topmost last
  void activate(DocumentWindow* window);
  bool closeAll(DocumentWindow* except = nullptr);  ///< false = one of them wants to stay

  void sendToBack();  ///< the active window; the next one takes its place
  void cascade();
  void tile(Qt::Orientation direction);  ///< vertical: side by side

  /// Registers the factory for windows of this kind. NewWindowOfKind: `newWindow` adds it as well; null = no
  /// such window.
  void makeWith(WindowKind kind, std::function<DocumentWindow*()> factory);
  DocumentWindow* newWindow(WindowKind kind, Opening opening = Opening::Wanted);

  // The modeless dialogs, as long as they are direct children of this one: the solver's status, find and
  // replace.
  bool hasOpenDialogs() const;
  void hideDialogs();

  // Status bar.
  void lockMessage(const QString& text);
  void unlockMessage(const QString& text = {});
  bool startProgress(int total, const QString& caption);  ///< false = another operation shows its own
  void stepProgress(int position);
  void endProgress();

  void showError(FrontEndError error, const QString& file = {});
  /// False, after error 1003, while the engine is busy. A command that only waits for its next line can be
  /// left.
  bool isEngineFree();
  void showHelp(int topic);

  /// The commands are asked anew whether they can be used, as soon as nothing else is to do.
  void updateCommands();

 signals:
  void helpWanted(int topic);
  void activeDocumentChanged();
  void closing();  ///< everything is saved, and the window goes

 protected:
  void closeEvent(QCloseEvent* event) override;
  bool event(QEvent* event) override;

 private:
  struct Handler {
    std::function<void()> action;
    Test checked;
  };

  void showTabs();
  void nameTabs();
  void stepTabs(int by);
  void followActivation(QMdiSubWindow* frame);
  static bool isForFreeEngine(CommandRule rule);
  bool followsRule(CommandRule rule) const;
  bool leaveCommand();  ///< asks first
  bool mayLeaveCommand();
  bool isAtWork() const;
  void showState();
  void showWindowList();

  EngineThread& engine_;
  QMdiArea* area_;
  QList<QMdiSubWindow*> order_;  ///< the topmost last; one that is closed stays until it is deleted
  CommandMenus* menus_;
  StatusBar* status_;
  HelpRequests* help_;
  std::map<CommandId, Handler> handlers_;
  std::map<WindowKind, std::function<DocumentWindow*()>> factories_;
  QList<QAction*> windowList_;
  bool isStateOld_ = false;
};

}  // namespace karst
