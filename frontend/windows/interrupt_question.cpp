/*
 * Asks the user what to do about a running solver and passes the answer to the engine.
 * askToInterrupt() picks one of two dialogs, depending on whether a calculation has started the
 * solve, and both give back an Answer: a code for the engine and whether the active model shall be
 * solved next. A timer closes either dialog once the solver has ended. askToStop() is a plain
 * question apart from these and leaves the stopping to its caller.
 */
#include "frontend/windows/interrupt_question.h"

#include <QLabel>
#include <QMessageBox>
#include <QPushButton>
#include <QRadioButton>
#include <QTimer>
#include <QVBoxLayout>

#include "frontend/core/engine_thread.h"
#include "frontend/windows/dialog_buttons.h"
#include "frontend/windows/main_window.h"

namespace karst {
namespace {

// The values go to EngineThread::interrupt() as they are, except GoOn, for which askToInterrupt()
// doesn't call it.
enum InterruptCode { GoOn = 0, StopAll = 1, StopSolverOnly = 4 };

struct Answer {
  InterruptCode code = GoOn;
  bool solvesNext = false;
};

/// Closes a question that the solver's end has answered.
void closeAtEnd(QDialog& question, const EngineThread& engine) {
  // As a child of the question the timer goes with it, so the references in the lambda don't
  // outlive what they refer to.
  auto* timer = new QTimer(&question);
  QObject::connect(timer, &QTimer::timeout, &question, [&] {
    if (!engine.isSolving()) question.reject();
  });
  timer->start(100);
}

Answer askWhatToStop(MainWindow& main, const QString& runningModel, bool canFollow) {
  QDialog dialog(&main);
  closeAtEnd(dialog, main.engine());
  dialog.setWindowTitle(" Interrupt Calc Section");
  auto* both = new QRadioButton("Interrupt both Solver and Calc script");
  auto* solverOnly = new QRadioButton("Interrupt Solver but continue Calc script");
  both->setChecked(true);
  auto* layout = new QVBoxLayout(&dialog);
  if (!runningModel.isEmpty()) layout->addWidget(new QLabel(runningModel));
  layout->addWidget(both);
  layout->addWidget(solverOnly);
  layout->addWidget(new QRadioButton("Don't interrupt"));
  auto* afterwards = new QRadioButton("Don't interrupt, and solve this model afterwards");
  // A hidden button can't be chosen, so solvesNext stays false unless canFollow is true.
  afterwards->setVisible(canFollow);
  layout->addWidget(afterwards);
  layout->addWidget(makeButtons(dialog, QDialogButtonBox::Ok | QDialogButtonBox::Cancel));
  // Cancel and the timer both end here, with GoOn and no solve afterwards.
  if (dialog.exec() != QDialog::Accepted) return {};
  // "Don't interrupt" needs no pointer: it is what remains when neither of the first two is
  // checked. The last choice gives {GoOn, true}.
  return {both->isChecked()         ? StopAll
          : solverOnly->isChecked() ? StopSolverOnly
                                    : GoOn,
          afterwards->isChecked()};
}

Answer askWhetherToStop(MainWindow& main, const QString& runningModel, bool canFollow) {
  QMessageBox question(QMessageBox::Question, "Karst", "Interrupt the Solver?",
                       QMessageBox::Yes | QMessageBox::No, &main);
  question.setInformativeText(runningModel);
  QPushButton* afterwards = nullptr;
  if (canFollow) {
    afterwards = question.addButton("&Solve This Model Afterwards", QMessageBox::ActionRole);
    question.setDefaultButton(afterwards);
  }
  closeAtEnd(question, main.engine());
  if (question.exec() == QMessageBox::Yes) return {StopAll};
  // The timer's reject() leaves no clicked button, while No does. If the solver ended before the
  // user chose, nothing is left to interrupt, and the active model can be solved at once.
  const bool hasEnded = question.clickedButton() == nullptr && !main.engine().isSolving();
  return {GoOn, canFollow && (hasEnded || question.clickedButton() == afterwards)};
}

}  // namespace

bool askToInterrupt(MainWindow& main, const QString& model, bool canFollow) {
  const QString runningModel = model.isEmpty() ? QString() : "It works on " + model + ".";
  EngineThread& engine = main.engine();
  const auto ask = engine.solvesInCalculation() ? askWhatToStop : askWhetherToStop;
  const Answer answer = ask(main, runningModel, canFollow);
  if (answer.code != GoOn) engine.interrupt(answer.code);
  return answer.solvesNext;
}

bool askToStop(QWidget& parent, const QString& what) {
  QMessageBox question(QMessageBox::Question, "Karst", what, QMessageBox::Cancel, &parent);
  question.setInformativeText("Karst is still at work. What it has found so far will be lost.");
  const QPushButton* const stop = question.addButton("&Stop", QMessageBox::AcceptRole);
  question.setDefaultButton(QMessageBox::Cancel);
  question.exec();
  // The buttons are compared because exec() has no standard value for one that was added with a
  // text and a role.
  return question.clickedButton() == stop;
}

}  // namespace karst
