#pragma once

#include <gtest/gtest.h>

#include <QApplication>
#include <QDialog>
#include <QDir>
#include <QFileDialog>
#include <QLineEdit>
#include <QListView>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTest>
#include <QTimer>
#include <functional>
#include <memory>

#include "frontend/windows/application.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/text_editor.h"
#include "frontend/windows/text_window.h"
#include "tests/own_folder.h"

namespace karst {

/// Does what a person would do with the next dialog that opens.
inline void atNextDialog(std::function<void(QDialog&)> answer) {
  // One that is open now may come forward again before the next one opens.
  static constexpr const char* known = "openedBefore";
  for (QWidget* window : QApplication::topLevelWidgets()) window->setProperty(known, true);
  auto* timer = new QTimer(qApp);
  QObject::connect(timer, &QTimer::timeout, timer, [timer, answer] {
    auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    if (!dialog || dialog->property(known).toBool()) return;
    timer->stop();
    timer->deleteLater();
    answer(*dialog);
  });
  timer->start(10);
}

inline void chooseFile(QDialog& dialog, const QString& path) {
  auto* files = qobject_cast<QFileDialog*>(&dialog);
  ASSERT_NE(files, nullptr) << dialog.windowTitle().toStdString();
  files->findChild<QListView*>("listView")->clearSelection();  // it counts more than the typed name
  files->findChild<QLineEdit*>("fileNameEdit")->setText(path);
  static_cast<QDialog*>(files)->accept();
}

inline void press(QDialog& dialog, const QString& text) {
  for (auto* button : dialog.findChildren<QPushButton*>())
    if (button->text() == text) return button->click();
  ADD_FAILURE() << text.toStdString() << " isn't in " << dialog.windowTitle().toStdString();
}

/// What a dialog says that nobody has answered.
inline std::string openDialog() {
  const QWidget* dialog = QApplication::activeModalWidget();
  if (!dialog) return {};
  const auto* text = dialog->findChild<QPlainTextEdit*>();
  return (dialog->windowTitle() + ": " + (text ? text->toPlainText() : QString())).toStdString();
}

/// The whole program, started in a folder of the test's own.
class RunningProgram : public testing::Test {
 protected:
  RunningProgram() {
    QDir::setCurrent(QString::fromStdString(ownFolder()));
    start();
  }
  void restart() {
    std::destroy_at(&program);
    std::construct_at(&program);
    start();
  }

  MainWindow& main() { return program.mainWindow(); }
  TextWindow* top() { return qobject_cast<TextWindow*>(main().activeDocument()); }
  void type(const char* text) { QTest::keyClicks(&top()->editor(), text); }
  static QString path(const char* name) { return QString::fromStdString(ownFolder()) + name; }

  /// Until the engine has done all that was asked of it.
  void waitForEngine() {
    QTest::qWait(20);
    ASSERT_TRUE(QTest::qWaitFor([&] { return !program.engine().isBusy(); }, 20000)) << openDialog();
    QTest::qWait(20);
  }

  Application program;

 private:
  void start() { EXPECT_TRUE(program.start({})); }
};

}  // namespace karst
