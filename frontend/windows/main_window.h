#pragma once

#include <QMainWindow>
#include <functional>
#include <map>

#include "frontend/core/command_ids.h"
#include "frontend/core/front_end_errors.h"
#include "frontend/core/window_kinds.h"

class QMdiArea;

namespace karst {

class DocumentWindow;
class EngineThread;

/// The frame around all windows: menus, toolbar, status bar. What its commands do is told by the other parts
/// of the program, through `handle`.
class MainWindow : public QMainWindow {
  Q_OBJECT

 public:
  using Test = std::function<bool()>;

  explicit MainWindow(EngineThread& engine);
  ~MainWindow() override;

  EngineThread& engine() { return engine_; }

  /// Answers a command that the window on top does not answer itself; until then it is greyed. `checked`:
  /// whether its menu item has a mark.
  void handle(CommandId id, std::function<void()> action, Test checked = {});
  void carryOut(CommandId id);
  bool canDo(CommandId id) const;
  QAction* action(CommandId id) const;
  QMenu* menu(const QString& place);  ///< "Edit" or "File/&Export File"; made when there is none

  // Windows.
  void addWindow(DocumentWindow* window);  ///< shows it on top; it belongs to the main window from now on
  DocumentWindow* topWindow() const;       ///< null when there is none
  QList<DocumentWindow*> windows() const;  ///< the topmost last
  void activate(DocumentWindow* window);
  bool closeAll(DocumentWindow* except = nullptr);  ///< false = one of them wants to stay

  /// Who makes windows of this kind. NewWindowOfKind: `newWindow` adds it as well; null = no such window.
  void makeWith(WindowKind kind, std::function<DocumentWindow*()> factory);
  DocumentWindow* newWindow(WindowKind kind);

  // Status bar.
  void showMessage(const QString& text);  ///< unless a message is locked
  void lockMessage(const QString& text);
  void unlockMessage(const QString& text = {});
  bool startProgress(int total, const QString& caption);  ///< false = another operation shows its own
  void stepProgress(int position);
  void endProgress();

  void showError(FrontEndError error, const QString& file = {});
  /// False, after error 1003, while the engine is busy.
  bool isEngineFree();
  void showHelp(int topic);

 signals:
  void helpWanted(int topic);
  void topWindowChanged();

 protected:
  void closeEvent(QCloseEvent* event) override;

 private:
  EngineThread& engine_;
  struct Parts;
  std::unique_ptr<Parts> parts_;
};

}  // namespace karst
