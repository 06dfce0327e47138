/*
 * Runs the program's main window through whole commands such as solve, save, find, print and
 * close, and checks the text windows they leave behind. A command that opens a dialog is answered
 * by a handler given to atNextDialog() before the command is carried out; where one dialog leads
 * to another, the handler of the first registers that of the second. Most checks then look at
 * top(), the window in front, for its text, kind, path and changed state. Work that goes on after
 * a command has returned is waited for with a time limit.
 */
#include <QAbstractButton>
#include <QCheckBox>
#include <QLineEdit>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QPrintDialog>
#include <QPrinter>
#include <QProgressDialog>
#include <QPushButton>

#include "frontend/core/recent_files.h"
#include "frontend/windows/command_window.h"
#include "frontend/windows/file_commands.h"
#include "frontend/windows/typing.h"
#include "tests/frontend/windows/running_program.h"

namespace karst {
namespace {

// The checks end only this helper when they fail, not the test that called it. They turn an
// unexpected dialog or a missing button into a message that tells which dialog it was, instead of
// a null pointer being used.
void press(QDialog& dialog, QMessageBox::StandardButton button) {
  auto* box = qobject_cast<QMessageBox*>(&dialog);
  ASSERT_NE(box, nullptr) << dialog.windowTitle().toStdString();
  ASSERT_NE(box->button(button), nullptr) << box->text().toStdString();
  box->button(button)->click();
}

using TextWindows = RunningProgram;

TEST_F(TextWindows, ASyntaxErrorPutsTheCaretAtItsPlace) {
  TextWindow* model = top();
  ASSERT_NE(model, nullptr);
  model->setText("MAX = X;\nX <= 3;\nX <= * 4;\nEND\n");
  QString told;
  atNextDialog([&](QDialog& dialog) {
    for (auto* text : dialog.findChildren<QPlainTextEdit*>()) told += text->toPlainText();
    dialog.accept();
  });
  main().carryOut(CommandId::Solve);
  // Solving goes on after carryOut() has returned, so the test waits until the message has been
  // seen and the engine is idle as well.
  ASSERT_TRUE(QTest::qWaitFor([&] { return !told.isEmpty() && !program.engine().isBusy(); }, 20000));
  EXPECT_TRUE(told.contains("syntax error")) << told.toStdString();
  ASSERT_TRUE(model->caret());
  // Lines are counted from 1, so the caret stands in "X <= * 4;", the line with the mistake.
  EXPECT_EQ(model->caret()->line, 3);
  EXPECT_EQ(top(), model) << "nothing hides the mistake";
}

TEST_F(TextWindows, AnUnsavedModelStaysWhenItsUserCancels) {
  TextWindow* model = top();
  type("MAX = X;");
  // Yes leads on to the file dialog, and rejecting that must call off the whole close, not just
  // the saving.
  atNextDialog([&](QDialog& question) {
    press(question, QMessageBox::Yes);
    atNextDialog([](QDialog& files) { files.reject(); });
  });
  main().carryOut(CommandId::Close);
  EXPECT_EQ(top(), model);
  EXPECT_EQ(model->text(), "MAX = X;");
  EXPECT_TRUE(model->isChanged());
  EXPECT_TRUE(model->path().isEmpty());
  // A cancelled save must not leave a file of the program in the current folder either.
  EXPECT_TRUE(QDir::current().entryList({"Karst*"}, QDir::Files).isEmpty());

  atNextDialog([](QDialog& question) { press(question, QMessageBox::No); });
  main().carryOut(CommandId::Close);
  EXPECT_EQ(top(), nullptr);
}

TEST_F(TextWindows, KeysEndTheChoiceOfAFont) {
  type("MAX = X;");
  top()->editor().selectAll();
  // Chooses the entry 20 in every list that has one, sends the key to the first list and returns
  // the font size the selected text has afterwards.
  const auto sizeAfter = [&](Qt::Key key) {
    atNextDialog([key](QDialog& dialog) {
      for (auto* list : dialog.findChildren<QListView*>())
        for (int row = 0; row < list->model()->rowCount(); ++row)
          if (const QModelIndex item = list->model()->index(row, 0); item.data() == "20")
            list->setCurrentIndex(item);
      QTest::keyClick(dialog.findChild<QListView*>(), key);
      if (!dialog.isVisible()) return;
      // A dialog that ignored the key is closed here, since carryOut() would otherwise not return
      // and the test would hang instead of failing.
      dialog.reject();
      FAIL() << "the dialog stayed open";
    });
    main().carryOut(CommandId::SelectFont);
    return top()->editor().textCursor().charFormat().fontPointSize();
  };
  // Escape has to come first: once Return has set the size to 20, a cancelled dialog could no
  // longer be told from an accepted one.
  EXPECT_NE(sizeAfter(Qt::Key_Escape), 20);
  EXPECT_EQ(sizeAfter(Qt::Key_Return), 20);
}

TEST_F(TextWindows, AModelIsSavedClosedAndOpenedAgain) {
  type("MAX = X;");
  top()->editor().selectAll();
  QTextCharFormat bold;
  bold.setFontWeight(QFont::Bold);
  top()->editor().textCursor().mergeCharFormat(bold);
  // The name is given without an extension, so the ".kr4" expected below can only have been added
  // while saving.
  atNextDialog([](QDialog& dialog) { chooseFile(dialog, path("model")); });
  main().carryOut(CommandId::Save);
  EXPECT_EQ(top()->path().toStdString(), path("model.kr4").toStdString())
      << "the chosen type gives the extension";
  EXPECT_FALSE(top()->isChanged());

  // As plain text it loses its fonts, and its user is told.
  atNextDialog([](QDialog& dialog) {
    chooseFile(dialog, path("model.kst"));
    atNextDialog([](QDialog& warning) {
      // The button is found by its label, because it is not one of the standard buttons that
      // press() can ask for.
      for (auto* button : warning.findChildren<QAbstractButton*>())
        if (button->text() == "&Save As Text") return button->click();
      FAIL() << warning.windowTitle().toStdString();
    });
  });
  main().carryOut(CommandId::SaveAs);
  EXPECT_EQ(top()->kind(), WindowKind::TextModel);
  // The latest file comes first, and saving under a new name keeps the earlier one in the list.
  EXPECT_EQ(recentFiles().mid(0, 2), (QStringList{path("model.kst"), path("model.kr4")}));
  main().carryOut(CommandId::Close);
  EXPECT_EQ(top(), nullptr);

  const auto open = [&](const char* name) {
    main().findChild<FileCommands*>()->open(path(name));
    EXPECT_EQ(top()->text(), "MAX = X;") << name;
    return top();
  };
  // The native file brings back the bold text as one run, while the text file comes back with
  // none; the extension also decides the kind of window.
  EXPECT_EQ(open("model.kr4")->editor().styledText().runs.size(), 1u);
  EXPECT_EQ(top()->kind(), WindowKind::NativeModel);
  EXPECT_EQ(open("model.kst")->editor().styledText().runs.size(), 0u);
  EXPECT_EQ(top()->kind(), WindowKind::TextModel);
}

TEST_F(TextWindows, AReportCanBecomeAModelButTheCommandWindowStaysOne) {
  const auto saveAs = [&](const char* name) {
    atNextDialog([name](QDialog& dialog) { chooseFile(dialog, path(name)); });
    main().carryOut(CommandId::SaveAs);
  };
  // A generated model can be read but not solved. Saving it as ".kst" turns the window into a
  // model, which is what makes Solve and Browser available.
  qobject_cast<TextWindow*>(main().newWindow(WindowKind::GeneratedModel))->setText("MAX = X;\nX <= 3;");
  EXPECT_TRUE(main().canDo(CommandId::GoToLine));
  EXPECT_FALSE(main().canDo(CommandId::Solve));
  saveAs("generated.kst");
  EXPECT_TRUE(main().canDo(CommandId::Solve));
  EXPECT_TRUE(main().canDo(CommandId::Browser));

  main().carryOut(CommandId::CommandWindow);
  // The same command gives the command window a file but must leave its kind as it is.
  saveAs("session.krp");
  EXPECT_EQ(top()->kind(), WindowKind::CommandWindow);
}

TEST_F(TextWindows, AFailedSaveIsToldAndLosesNothing) {
  type("MAX = X;");
  atNextDialog([](QDialog& dialog) {
    // No file can be created in this folder, so the write fails after the dialog has accepted the
    // name.
    chooseFile(dialog, "/sys/model.kst");
    atNextDialog([](QDialog& error) { error.accept(); });
  });
  main().carryOut(CommandId::SaveAs);
  EXPECT_TRUE(top()->isChanged());
  EXPECT_TRUE(top()->path().isEmpty());
  // The chosen extension stands for a text model, so an unchanged kind shows that the window takes
  // on its new kind only when the save has succeeded.
  EXPECT_EQ(top()->kind(), WindowKind::NativeModel);
}

TEST_F(TextWindows, TextsBeyondTheLimitHaveNoColours) {
  const auto settle = [] { QTest::qWait(50); };
  QString told;
  const auto answer = [&](QMessageBox::StandardButton button) {
    atNextDialog([&told, button](QDialog& dialog) {
      // The text is read before press() closes the box it belongs to.
      told = static_cast<QMessageBox&>(dialog).text();
      press(dialog, button);
    });
  };
  const auto addLine = [&] {
    QTest::keyClick(&top()->editor(), Qt::Key_Return);
    Typing::instance().end();  // else the question waits at the side
    settle();
  };
  // 999 line breaks make 1000 lines with the empty last one, which still have colours. The next
  // Return makes 1001 and brings the question.
  top()->setText(QString("MAX = X;\n").repeated(999));
  settle();
  EXPECT_TRUE(top()->editor().showsColours());
  int options = 0;
  atNextDialog([&](QDialog& question) {
    atNextDialog([&](QDialog& dialog) {
      ++options;
      // Moving the focus while the second dialog is open must not bring the question up again on
      // top of it; the active dialog is checked to be still this one.
      main().activateWindow();  // as it is when a dialog closes
      top()->editor().clearFocus();
      top()->editor().setFocus();
      settle();
      EXPECT_EQ(QApplication::activeModalWidget(), &dialog);
      dialog.reject();
    });
    press(question, QMessageBox::Cancel);
  });
  addLine();
  // Cancel led to the options exactly once, and since they were rejected too, the colours stay.
  EXPECT_EQ(options, 1);
  EXPECT_TRUE(top()->editor().showsColours());
  answer(QMessageBox::Ok);
  addLine();
  EXPECT_TRUE(told.startsWith("Your document has exceeded")) << told.toStdString();
  EXPECT_FALSE(top()->editor().showsColours());
  // Two undos take back both added lines, from 1002 to 1000, and the colours return without a
  // question.
  for (int i = 0; i < 2; ++i) main().carryOut(CommandId::Undo);
  settle();
  EXPECT_TRUE(top()->editor().showsColours()) << "it is short enough again";

  QFile file(path("long.kst"));
  ASSERT_TRUE(file.open(QFile::WriteOnly));
  file.write(QByteArray("X;\n").repeated(2000));
  file.close();
  auto* files = main().findChild<FileCommands*>();
  // Answering No is remembered: the first opening asks, the second below must not.
  answer(QMessageBox::No);
  files->open(path("long.kst"));
  settle();
  EXPECT_TRUE(told.startsWith("The file you are opening")) << told.toStdString();
  main().carryOut(CommandId::Close);
  // Emptied so that a text found later can only come from a question at the second opening.
  told.clear();
  files->open(path("long.kst"));
  settle();
  EXPECT_TRUE(told.isEmpty()) << "its user wanted to hear no more of it";
  EXPECT_FALSE(top()->editor().showsColours());
}

TEST_F(TextWindows, FindAndReplace) {
  top()->setText("abc Abc\nabcd ABC");
  // Finds a button by its label without the "&" that marks its shortcut, and fails the test if
  // there is none.
  const auto press = [&](const QString& text) {
    for (auto* button : top()->findChildren<QPushButton*>())
      if (button->text().remove('&') == text) return button->click();
    FAIL() << text.toStdString();
  };
  const auto selected = [&] {
    const QTextCursor cursor = top()->editor().textCursor();
    return std::pair(cursor.selectionStart(), cursor.selectionEnd());
  };
  main().carryOut(CommandId::Replace);
  const QList<QLineEdit*> fields = top()->findChildren<QLineEdit*>();
  // Ends the test here if the fields are not as expected, as both are used by index below.
  ASSERT_EQ(fields.size(), 2);
  QTest::keyClicks(fields[0], "abc");
  QTest::keyClicks(fields[1], "xy");
  press("Next");
  EXPECT_EQ(selected(), std::pair(0, 3));
  press("Next");
  // Case does not matter yet, so "Abc" at 4 to 7 is the second match.
  EXPECT_EQ(selected(), std::pair(4, 7));
  press("Replace");
  // "xy" is one character shorter than "Abc", so the next line now starts at 7, and the first
  // three letters of "abcd" are selected as the next match.
  EXPECT_EQ(selected(), std::pair(7, 10));
  press("Previous");
  EXPECT_EQ(selected(), std::pair(0, 3));
  // With every box checked, only the first "abc" still matches: neither "abcd" nor "ABC" is
  // replaced.
  for (auto* box : top()->findChildren<QCheckBox*>()) box->setChecked(true);
  press("Replace All");
  EXPECT_EQ(top()->text(), "xy xy\nabcd ABC");
  main().carryOut(CommandId::Undo);
  EXPECT_EQ(top()->text(), "abc xy\nabcd ABC") << "all at once";
}

TEST_F(TextWindows, WhatIsLookedForCanBeReadInTextsSideBySide) {
  main().resize(1024, 700);
  main().carryOut(CommandId::New);
  top()->setText("MAX = X;");
  // The two windows share a width of 1024, which is where the fields get narrow; each must still
  // show a piece of formula of common length.
  main().tile(Qt::Vertical);
  main().carryOut(CommandId::Replace);
  QCoreApplication::processEvents();
  for (const QLineEdit* field : top()->findChildren<QLineEdit*>())
    EXPECT_GT(field->width(), field->fontMetrics().horizontalAdvance("@SUM( ROUTE( I, J): "));
}

TEST_F(TextWindows, WhatIsTypedIntoADialogReachesItsFirstField) {
  top()->setText("MAX = X;\nX <= 1;\nX >= 0;");
  const auto hasFocus = [](QDialog& dialog) {
    QApplication::setActiveWindow(&dialog);  // without a screen another window may be it
    return QTest::qWaitFor([&] { return dialog.focusWidget() != nullptr; });
  };
  atNextDialog([&](QDialog& dialog) {
    ASSERT_TRUE(hasFocus(dialog));
    QTest::keyClicks(dialog.focusWidget(), "3");
    QTest::keyClick(dialog.focusWidget(), Qt::Key_Return);
  });
  main().carryOut(CommandId::GoToLine);
  EXPECT_EQ(top()->caret()->line, 3);

  main().carryOut(CommandId::SelectAll);
  using enum CommandId;
  for (const CommandId id : {SelectFont, Look, DatabaseUser, NewAs, Tile, ScenarioModel, LogOutput}) {
    atNextDialog([&](QDialog& dialog) {
      EXPECT_TRUE(hasFocus(dialog)) << int(id);
      // With the focus on a button, typed letters would be lost, so each of these dialogs must
      // start on something else.
      EXPECT_EQ(qobject_cast<QPushButton*>(dialog.focusWidget()), nullptr) << int(id);
      dialog.reject();
    });
    main().carryOut(id);
  }
}

TEST_F(TextWindows, ALongReportIsReadAtOnceAndBecomesComplete) {
  constexpr int lines = 100000;
  QString text;
  for (int i = 0; i < lines; ++i) text += QString("X( %1)        0.000000\n").arg(i);
  TextWindow* report = top();
  report->setText(text);
  // Set while the rest of the text is still to come, so the check further down shows that filling
  // in the rest does not reset it.
  report->setChanged(true);
  EXPECT_LT(report->editor().blockCount(), lines) << "its user waits for all of it";
  // The line break at the end adds an empty last line, hence one more than the lines written.
  EXPECT_TRUE(QTest::qWaitFor([&] { return report->editor().blockCount() == lines + 1; }, 20000));
  EXPECT_TRUE(report->isChanged());
  EXPECT_EQ(report->caret()->line, 1);

  report->setText(text);
  EXPECT_EQ(report->text(), text) << "whoever asks gets the whole text";
  report->setText(text);
  // A new text must drop what is left of the one before; the short wait gives late pieces time to
  // turn up.
  report->setText("short");
  QTest::qWait(20);
  EXPECT_EQ(report->text(), "short");
}

TEST_F(TextWindows, PrintingALongTextCanBeStopped) {
  constexpr int lines = 60'000, mostOnAPage = 80;
  top()->setText(QString("VALUE 1.000000\n").repeated(lines));
  atNextDialog([](QDialog& dialog) {
    auto* print = qobject_cast<QPrintDialog*>(&dialog);
    ASSERT_NE(print, nullptr);
    print->printer()->setOutputFileName(path("stopped.pdf"));
    atNextDialog([](QDialog& progress) {
      ASSERT_NE(qobject_cast<QProgressDialog*>(&progress), nullptr);
      // The qualified name is needed: the press() defined above, which takes a standard button,
      // would hide the one in karst that takes a label.
      karst::press(progress, "&Stop");
    });
    dialog.done(QDialog::Accepted);
  });
  main().carryOut(CommandId::Print);
  QFile file(path("stopped.pdf"));
  ASSERT_TRUE(file.open(QFile::ReadOnly));
  // The line break belongs to the pattern, as it keeps the "/Type /Pages" entries from being
  // counted.
  const auto pages = file.readAll().count("/Type /Page\n");
  EXPECT_GT(pages, 0);
  // With at most 80 lines on a page, the whole text would need at least 750 pages, so fewer mean
  // that printing was stopped on the way.
  EXPECT_LT(pages, lines / mostOnAPage);
}

TEST_F(TextWindows, APreviewIsLargeEnoughToBeRead) {
  type("MAX = X;");
  QSize size;
  atNextDialog([&](QDialog& preview) {
    size = preview.size();
    preview.reject();
  });
  main().carryOut(CommandId::PrintPreview);
  EXPECT_GE(size.width(), 0.8 * main().screen()->availableSize().width());
}

TEST_F(TextWindows, TheCommandWindowKeepsItsLastLines) {
  main().carryOut(CommandId::CommandWindow);
  type("SET WNLINE 200");
  QTest::keyClick(&top()->editor(), Qt::Key_Return);
  waitForEngine();
  auto* window = qobject_cast<CommandWindow*>(top());
  ASSERT_NE(window, nullptr);
  for (int i = 0; i < 1000; ++i) window->append(QString("line %1\n").arg(i));
  // Lines that come one at a time are cut as they arrive; the text ends in a line break, whose
  // empty last line counts too.
  EXPECT_LE(window->editor().blockCount(), 401);
  EXPECT_TRUE(window->text().endsWith("line 998\nline 999\n"));
  // The cut falls between lines, so the text does not begin with the rest of one.
  EXPECT_TRUE(window->text().startsWith("line "));
  QString lines;
  for (int i = 0; i < 1000; ++i) lines += QString("\nnext %1").arg(i);
  window->append(lines);
  // A thousand lines in one piece are cut as well: the last 400 are "next 600" to "next 999".
  EXPECT_EQ(window->editor().blockCount(), 400);
  EXPECT_TRUE(window->text().startsWith("next 600\nnext 601\n"));
}

}  // namespace
}  // namespace karst
