#pragma once

#include <QLabel>
#include <QStatusBar>
#include <QTimer>
#include <optional>

#include "frontend/core/progress_scale.h"
#include "frontend/windows/document_window.h"

class QProgressBar;

namespace karst {

QString clockText(const QTime& time);  ///< " 1:05 pm"

/// Message, progress bar, keyboard modes, state of the text and the solver, place of the caret, clock.
class StatusBar : public QStatusBar {
  Q_OBJECT

 public:
  explicit StatusBar(QWidget* parent);

  // A locked message stays until it is unlocked: the help texts of menus don't replace it.
  void showHint(const QString& text);
  void lockMessage(const QString& text);
  void unlockMessage(const QString& text);

  bool startProgress(int total, const QString& caption);  ///< false = another operation has the bar
  void stepProgress(int position);
  void endProgress();

  void showCaret(std::optional<DocumentWindow::CaretPlace> caret);
  void showModes(bool overwrites, bool isChanged, bool isSolving);

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  QLabel* addPane(const QString& widest);
  void showKeyLocks(const QKeyEvent& key);

  QLabel* message_;
  QProgressBar* progress_;
  QLabel *capsLock_, *numLock_, *overwrite_, *changed_, *solving_, *caret_, *clock_;
  QTimer clockTimer_;
  ProgressScale scale_;
  bool isLocked_ = false;
};

}  // namespace karst
