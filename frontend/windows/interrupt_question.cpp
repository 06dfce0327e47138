#include "frontend/windows/interrupt_question.h"

#include <QMessageBox>
#include <QRadioButton>
#include <QVBoxLayout>

#include "frontend/core/engine_thread.h"
#include "frontend/windows/dialog_buttons.h"
#include "frontend/windows/main_window.h"

namespace karst {
namespace {

enum InterruptCode { GoOn = 0, StopAll = 1, StopSolverOnly = 4 };

InterruptCode askWhatToStop(MainWindow& main) {
  QDialog dialog(&main);
  dialog.setWindowTitle(" Interrupt Calc Section");
  auto* both = new QRadioButton("Interrupt both Solver and Calc script");
  auto* solverOnly = new QRadioButton("Interrupt Solver but continue Calc script");
  both->setChecked(true);
  auto* layout = new QVBoxLayout(&dialog);
  layout->addWidget(both);
  layout->addWidget(solverOnly);
  layout->addWidget(new QRadioButton("Don't interrupt"));
  layout->addWidget(makeButtons(dialog, QDialogButtonBox::Ok | QDialogButtonBox::Cancel));
  if (dialog.exec() != QDialog::Accepted) return GoOn;
  return both->isChecked() ? StopAll : solverOnly->isChecked() ? StopSolverOnly : GoOn;
}

}  // namespace

void askToInterrupt(MainWindow& main) {
  EngineThread& engine = main.engine();
  if (engine.solvesInCalculation())
    engine.interrupt(askWhatToStop(main));
  else if (QMessageBox::question(&main, "Karst", "Interrupt the Solver?") == QMessageBox::Yes)
    engine.interrupt(StopAll);
}

}  // namespace karst
