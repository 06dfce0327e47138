/*
 * Checks the options from the text in a field to the value in the engine. The first tests take the
 * fields without the dialog: how they read a text, show a value and step with the arrows. The
 * others open the dialog, carry out a task in it and compare what the engine has in force
 * afterwards. Fields and buttons are found by their visible texts, so a changed label breaks the
 * tests. Options are written to a file that the next start reads, and tests that save must remove
 * it again.
 */
#include <QFile>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMessageBox>
#include <QPushButton>
#include <QTextBlock>
#include <QTextBrowser>
#include <QToolButton>

#include "frontend/core/option_pages.h"
#include "tests/frontend/windows/running_program.h"

namespace karst {
namespace {

// Goes through all pages and groups for the field of an option. It throws when there is none, so
// callers always get a real field.
const OptionField& fieldOf(opt::Opt option) {
  for (const OptionPage& page : optionPages())
    for (const OptionGroup& group : page.groups)
      for (const OptionField& field : group.fields)
        if (field.option == option) return field;
  throw std::invalid_argument("the dialog doesn't show this option");
}

class Options : public RunningProgram {
 protected:
  // Reads a new record from the engine at each call, so it shows what has really arrived there and
  // not what the dialog displays.
  OptionsRecord inForce() {
    OptionsRecord record;
    EXPECT_TRUE(program.engine().ask([&](EngineCalls& engine) { record.fill(engine); }));
    return record;
  }

  // The dialog holds up carryOut until it is closed, so the task is handed over first and runs
  // inside it. If the task leaves the dialog open, the reject acts as Cancel, and what was neither
  // applied nor saved is lost.
  void openOptions(std::function<void(QDialog&)> task) {
    atNextDialog([task](QDialog& dialog) {
      task(dialog);
      dialog.reject();
    });
    main().carryOut(CommandId::Options);
  }

  /// The number field behind a label.
  static QLineEdit& edit(QDialog& dialog, const QString& label) {
    for (auto* form : dialog.findChildren<QFormLayout*>())
      for (int row = 0; row < form->rowCount(); ++row) {
        const QLayoutItem* text = form->itemAt(row, QFormLayout::LabelRole);
        // A row may have no label. The & that marks an access key is taken out before comparing.
        if (!text || qobject_cast<QLabel*>(text->widget())->text().remove('&') != label) continue;
        // The form holds a compound widget, and the line edit is a child of it.
        return *form->itemAt(row, QFormLayout::FieldRole)->widget()->findChild<QLineEdit*>();
      }
    throw std::invalid_argument(label.toStdString());
  }
  /// The only one of a group.
  static QLineEdit& fieldIn(QDialog& dialog, const QString& title) {
    for (auto* group : dialog.findChildren<QGroupBox*>())
      if (group->title().remove('&') == title) return *group->findChild<QLineEdit*>();
    throw std::invalid_argument(title.toStdString());
  }
  static QPushButton& button(QDialog& dialog, const QString& text) {
    for (auto* button : dialog.findChildren<QPushButton*>())
      if (button->text().remove('&') == text) return *button;
    throw std::invalid_argument(text.toStdString());
  }
};

TEST_F(Options, TextsStandForValues) {
  const OptionsRecord limits = inForce();
  // A case without a value is a text the field must refuse. OptionValue holds a whole number and a
  // real one: THREADS uses the first, STARTP the second. HURDLE uses both, so {1, -5} is a hurdle
  // of -5 and {0, 0} is none. Words are read in any case, and "No" is enough for "None".
  const struct {
    opt::Opt option;
    const char* typed;
    std::optional<OptionValue> value;
    const char* shown;
  } cases[] = {
      {opt::NTHRDS, "max", OptionValue{0, 0}, "Max Available"},
      {opt::NTHRDS, "none", OptionValue{0, 0}, "Max Available"},
      {opt::NTHRDS, "33", {}, ""},
      {opt::BNPBLK, "1", OptionValue{1, 0}, "Specified"},
      {opt::BNPBLK, "row names", OptionValue{-1, 0}, "Row Names"},
      {opt::BNPBLK, "12x", {}, ""},
      {opt::KBESTS, "0", {}, ""},
      {opt::PRECIS, "0", {}, ""},
      {opt::SPMAXS, "None", OptionValue{-1, 0}, "None"},
      {opt::MULTIS, "off", OptionValue{1, 0}, "Off"},
      {opt::CUTOFF, "none", OptionValue{0, 0}, "None"},
      {opt::FLFTOL, "1e-17", {}, ""},
      {opt::STARTP, "1.2345678", OptionValue{0, 1.2345678}, "1.2345678"},
      {opt::HURDLE, "-5", OptionValue{1, -5}, "-5"},
      {opt::HURDLE, "No", OptionValue{0, 0}, "None"},
  };
  for (const auto& c : cases) {
    const OptionField& field = fieldOf(c.option);
    const std::optional<OptionValue> value = field.read(c.typed, limits);
    ASSERT_EQ(value.has_value(), c.value.has_value()) << field.label.toStdString() << c.typed;
    if (!value) continue;
    // The comparison goes by the kind of the option, as taken from the engine's record.
    EXPECT_FALSE(isOtherValue(limits.kindOf(c.option), *c.value, *value)) << c.typed;
    EXPECT_EQ(field.textOf(*value), c.shown) << c.typed;
  }
}

TEST_F(Options, ArrowsStepThroughWordsAndStopAtTheLimits) {
  const OptionsRecord limits = inForce();
  // Words are steps of the same scale as numbers: BNPBLK goes down from Off to Row Names and stops
  // there, and up from Off to Specified. HEURIS stops at 100 instead of reaching 109. The step
  // from 2147483647, the largest 32-bit number, must not overflow, and a text that can't be read
  // stays as it is.
  const struct {
    opt::Opt option;
    const char* text;
    int steps;
    const char* result;
  } cases[] = {
      {opt::BNPBLK, "Off", 1, "Specified"},
      {opt::BNPBLK, "Off", -1, "Row Names"},
      {opt::BNPBLK, "Row Names", -1, "Row Names"},
      {opt::TIMLIM, "None", 1, "1"},
      {opt::MXMEMB, "1", -1, "1"},
      {opt::HEURIS, "99", 10, "100"},
      {opt::WNLINE, "2147483647", 1, "2147483647"},
      {opt::NTHRDS, "many", 1, "many"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(fieldOf(c.option).stepped(c.text, c.steps, limits), c.result) << c.text;
}

TEST_F(Options, SavedOnesAreKeptAfterARestart) {
  openOptions([&](QDialog& dialog) {
    EXPECT_FALSE(button(dialog, "Apply").isEnabled());
    edit(dialog, "Threads:").setText("4");
    edit(dialog, "Final Linear Feasibility Tol:").setText("1e-6");
    EXPECT_TRUE(button(dialog, "Apply").isEnabled());
    // Save also puts the values in force, so afterwards nothing is left to apply or save. Default
    // stays enabled, as the values differ from the defaults.
    button(dialog, "Save").click();
    EXPECT_FALSE(button(dialog, "Apply").isEnabled());
    EXPECT_FALSE(button(dialog, "Save").isEnabled());
    EXPECT_TRUE(button(dialog, "Default").isEnabled());
  });
  restart();
  EXPECT_EQ(inForce()[opt::NTHRDS].integer, 4);
  EXPECT_EQ(inForce()[opt::FLFTOL].real, 1e-6);
  // A file left behind would change the options at the start of later tests.
  QFile::remove("KARST.CNF");
}

TEST_F(Options, TheDialogStaysOpenAfterAFailedSave) {
  openOptions([&](QDialog& dialog) {
    edit(dialog, "Threads:").setText("2");
    button(dialog, "Save").click();
    QFile::remove("KARST.CNF");
    // A folder with the name of the file makes the next attempt to write fail.
    QDir().mkdir("KARST.CNF");
    fieldIn(dialog, "Generator Memory Limit (MB):").setText("64");
    // Another memory limit brings up a question, and its Yes leads on to the message about the
    // failed save. The inner handler must be in place before that click.
    atNextDialog([](QDialog& question) {
      atNextDialog([](QDialog& message) {
        EXPECT_TRUE(openDialog().find("Unable to write parameters") != std::string::npos) << openDialog();
        message.accept();
      });
      dynamic_cast<QMessageBox&>(question).button(QMessageBox::Yes)->click();
    });
    button(dialog, "OK").click();
    waitForEngine();
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_TRUE(button(dialog, "Save").isEnabled());
  });
  QDir().rmdir("KARST.CNF");
}

TEST_F(Options, AWrongValueIsShownAndNothingOfItsPageIsTaken) {
  openOptions([&](QDialog& dialog) {
    edit(dialog, "Precision:").setText("9");
    edit(dialog, "Iterations:").setText("100");
    // Threads refuses 33. Iterations is on the same page and must stay at 0 although its 100 is
    // valid, while the page with Precision is taken before.
    edit(dialog, "Threads:").setText("33");
    QString told;
    atNextDialog([&](QDialog& message) {
      told = dynamic_cast<QMessageBox&>(message).text();
      message.accept();
    });
    button(dialog, "OK").click();
    EXPECT_EQ(told, "The selected field contains an invalid value.");
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_EQ(dialog.findChild<QListWidget*>()->currentItem()->text(), "General Solver");
    EXPECT_EQ(edit(dialog, "Threads:").selectedText(), "33");
  });
  EXPECT_EQ(inForce()[opt::PRECIS].integer, 9) << "its page comes before";
  EXPECT_EQ(inForce()[opt::ITRLIM].integer, 0);
}

TEST_F(Options, DefaultReachesTheEngineAtOnceAndCancelTakesItBack) {
  program.engine().ask([](EngineCalls& engine) {
    OptionsRecord options(engine);
    options.set(opt::TIMLIM, {50, 0});
    // The dialog can't show this value. An OK without changes must leave it alone, not replace it
    // with an entry of the list.
    options.set(opt::SPMTHD, {4, 0});  // the list has no such entry
    options.sendTo(engine);
  });
  openOptions([&](QDialog& dialog) {
    button(dialog, "OK").click();
    EXPECT_FALSE(dialog.isVisible());
  });
  EXPECT_EQ(inForce()[opt::SPMTHD].integer, 4);
  openOptions([&](QDialog& dialog) {
    button(dialog, "Default").click();
    EXPECT_EQ(edit(dialog, "Time (sec):").text(), "None");
    EXPECT_TRUE(button(dialog, "Apply").isEnabled());
    // The dialog is still open here, so the engine has the defaults before OK or Apply. Cancel
    // must then restore both 50 and the value that the list doesn't know.
    EXPECT_EQ(inForce()[opt::TIMLIM].integer, 0);
    EXPECT_EQ(inForce()[opt::SPMTHD].integer, 0);
  });
  EXPECT_EQ(inForce()[opt::TIMLIM].integer, 50) << "Cancel";
  EXPECT_EQ(inForce()[opt::SPMTHD].integer, 4);
  openOptions([&](QDialog& dialog) {
    button(dialog, "Default").click();
    button(dialog, "OK").click();
  });
  EXPECT_EQ(inForce()[opt::TIMLIM].integer, 0);
}

TEST_F(Options, TheKeyboardReachesEverything) {
  openOptions([&](QDialog& dialog) {
    // Apply and Save are disabled without a change, and Tab passes over disabled buttons.
    edit(dialog, "Precision:").setText("9");  // so that all buttons can be used
    dialog.findChild<QListWidget*>()->setFocus();
    QSet<QWidget*> reached;
    // Tab moves on until the focus comes back to a widget already reached, or until nothing has
    // it; the set also keeps the loop from running forever.
    for (QWidget* focus = dialog.focusWidget(); focus && !reached.contains(focus);
         focus = dialog.focusWidget()) {
      reached += focus;
      QTest::keyClick(focus, Qt::Key_Tab);
    }
    for (const char* name : {"OK", "Cancel", "Apply", "Save", "Default", "Help"})
      EXPECT_TRUE(reached.contains(&button(dialog, name))) << name;
    EXPECT_TRUE(reached.contains(dialog.findChild<QListWidget*>()));
    // The focus is held by the widget around the line edit, not by the line edit itself.
    EXPECT_TRUE(reached.contains(edit(dialog, "Precision:").parentWidget()));
  });
}

TEST_F(Options, AnotherMemoryLimitWantsARestart) {
  QStringList told;
  // Sets the answer to the next question and has to be called before each click on OK. Cancel goes
  // back to the open dialog; No closes it and takes the new limit without a restart.
  const auto answer = [&](QMessageBox::StandardButton wanted) {
    atNextDialog([&told, wanted](QDialog& message) {
      auto& box = dynamic_cast<QMessageBox&>(message);
      told += box.text().left(12);
      box.button(wanted)->click();
    });
  };
  openOptions([&](QDialog& dialog) {
    fieldIn(dialog, "Generator Memory Limit (MB):").setText("64");
    answer(QMessageBox::Cancel);
    button(dialog, "OK").click();
    EXPECT_TRUE(dialog.isVisible());
    answer(QMessageBox::No);
    button(dialog, "OK").click();
    EXPECT_FALSE(dialog.isVisible());
  });
  EXPECT_EQ(told, QStringList({"You will nee", "You will nee"}));
  EXPECT_EQ(inForce()[opt::MXMEMB].integer, 64);
}

TEST_F(Options, TheManualCanBeReadWhileTheyAreOpen) {
  openOptions([&](QDialog& dialog) {
    button(dialog, "Help").click();
    QTextBrowser* pages = nullptr;
    for (QWidget* window : QApplication::topLevelWidgets())
      if (window->isVisible() && !pages) pages = window->findChild<QTextBrowser*>();
    ASSERT_NE(pages, nullptr);
    EXPECT_EQ(pages->source().fileName() + " " + pages->source().fragment(), "options.md Interface");
    ASSERT_TRUE(QTest::qWaitForWindowActive(pages->window()));
    // F1 goes to the widget with the focus, so the dialog must be the active window again and not
    // the manual.
    dialog.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    edit(dialog, "Line Limit:").setFocus();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_F1);
    // The entry of an option has its name in one block and its label in the next.
    const QTextBlock line = pages->textCursor().block();
    EXPECT_EQ((line.text() + ' ' + line.next().text()).toStdString(), "SCLRLM Syntax Coloring: Line Limit");
    QWidget& contents = *pages->window()->findChild<QToolButton*>();
    // The click goes through the native window, where Qt holds back input that a modal dialog
    // blocks. Sent straight to the button it would arrive in either case and prove nothing.
    QTest::mouseClick(pages->window()->windowHandle(), Qt::LeftButton, {},
                      contents.mapTo(pages->window(), contents.rect().center()));
    EXPECT_TRUE(QTest::qWaitFor([&] { return pages->source().fileName() == "index.md"; }));
    // Topic 5011 leads to message 11 in the manual.
    main().showHelp(5011);  // as a message does
    EXPECT_EQ(pages->source().fileName() + " " + pages->source().fragment(), "messages.md 11");
  });
}

}  // namespace
}  // namespace karst
