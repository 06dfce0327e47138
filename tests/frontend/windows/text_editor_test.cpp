/*
 * Drives a real TextEditor with simulated keys and checks what is coloured, what one undo takes
 * back and how processor time grows with length. Colours are read from the text layouts, so tests
 * call show() after a change, which lays out and paints, and then compare coloursOf() with a
 * string that has one letter per character.
 */
#include "frontend/windows/text_editor.h"

#include <gtest/gtest.h>

#include <QScrollBar>
#include <QTest>
#include <QTextBlock>
#include <QTextLayout>
#include <ctime>

namespace karst {
namespace {

/// K and C under the letters that are shown as keywords and comments.
std::string coloursOf(const TextEditor& editor, int line) {
  // Starts with a dot for each character and writes over the coloured ranges. Pure blue gives K
  // and every other colour C, so a blue range at 0 of length 3 in "MAX = X;" gives "KKK.....".
  const QTextBlock block = editor.document()->findBlockByNumber(line);
  std::string colours(block.text().size(), '.');
  for (const auto& range : block.layout()->formats())
    colours.replace(range.start, range.length, range.length,
                    range.format.foreground().color() == QColor(0, 0, 255) ? 'K' : 'C');
  return colours;
}

/// What a person sees of it.
void show(TextEditor& editor) {
  editor.resize(600, 400);
  editor.show();
  // Handles waiting events before the editor is painted by grab(), so that colours are there to be
  // read.
  QCoreApplication::processEvents();
  editor.grab();
}

TEST(TextEditor, ColoursFollowWhatIsTyped) {
  TextEditor editor;
  editor.setStyledText({"MAX = X;\n@FOR", {}, {}});
  editor.showColours(true);
  show(editor);
  EXPECT_EQ(coloursOf(editor, 0), "KKK.....");
  EXPECT_EQ(coloursOf(editor, 1), "KKKK");
  // The caret is still at the start, so the line becomes "! MAX = X;", ten characters that are all
  // comment.
  QTest::keyClicks(&editor, "! ");
  show(editor);
  EXPECT_EQ(coloursOf(editor, 0), "CCCCCCCCCC");
  QTest::keyClick(&editor, Qt::Key_Z, Qt::ControlModifier);
  show(editor);
  EXPECT_EQ(coloursOf(editor, 0), "KKK.....");
  EXPECT_FALSE(editor.document()->isModified()) << "colours are no change";
  editor.showColours(false);
  show(editor);
  EXPECT_EQ(coloursOf(editor, 1), "....");
}

TEST(TextEditor, ColoursWaitForAPauseWhenAsked) {
  TextEditor editor;
  editor.setStyledText({"X MAX", {}, {}});
  editor.showColours(true, 1);
  show(editor);
  EXPECT_EQ(coloursOf(editor, 0), "..KKK");
  // Four typed characters move the coloured MAX from column 2 to 6 at once, while the new MIN
  // stays plain until the pause is over.
  QTest::keyClicks(&editor, "MIN ");
  show(editor);
  EXPECT_EQ(coloursOf(editor, 0), "......KKK");
  QTest::qWait(1100);
  EXPECT_EQ(coloursOf(editor, 0), "KKK...KKK");
}

TEST(TextEditor, TabsCanBeSeenBehindEachColumn) {
  TextEditor editor;
  const double blank = QFontMetricsF(editor.font()).horizontalAdvance(' ');
  for (int column = 0; column < 100; ++column) {
    editor.setStyledText({QString(column, '9') + "\t2", {}, {}});
    show(editor);
    const QTextLine line = editor.document()->begin().layout()->lineAt(0);
    // The distance between the positions before and after the tab is its width on screen, wherever
    // the column falls between two tab stops.
    EXPECT_GT(line.cursorToX(column + 1) - line.cursorToX(column), 0.9 * blank) << column;
  }
}

TEST(TextEditor, AltWithALetterWritesNothing) {
  TextEditor editor;
  QTest::keyClick(&editor, 'n', Qt::AltModifier);
  EXPECT_EQ(editor.toPlainText(), "");
}

TEST(TextEditor, EachLineBreakIsTakenBackByOneUndo) {
  TextEditor editor;
  editor.showColours(true);
  show(editor);
  for (const char* line : {"MAX = X;", "", "X < 1;"}) {
    QTest::keyClicks(&editor, line);
    QTest::keyClick(&editor, Qt::Key_Return);
  }
  // Five undos follow three typed lines and three Returns, as the second line is empty: each
  // Return and each run of letters is a step of its own.
  for (const char* before : {"MAX = X;\n\nX < 1;", "MAX = X;\n\n", "MAX = X;\n", "MAX = X;", ""}) {
    editor.undo();
    EXPECT_EQ(editor.toPlainText(), before);
  }
}

/// Processor time for a person's next steps in a text of so many lines.
double secondsToWork(int lines) {
  TextEditor editor;
  editor.setStyledText({QString("@FOR( S( I): X( I) + Y( I) <= 10); ! limit;\n").repeated(lines), {}, {}});
  editor.showColours(true);
  editor.showBrackets(true);
  editor.goToLine(lines);
  show(editor);
  const std::clock_t start = std::clock();
  const auto typeAndScroll = [&] {
    for (int i = 0; i < 10; ++i) {
      // Halfway a "!" is typed instead of a bracket, so that text after it turns into a comment
      // and has to be coloured anew.
      QTest::keyClicks(&editor, i == 5 ? "!" : "(");
      editor.grab();
      editor.verticalScrollBar()->setValue(i * lines / 10);
      editor.grab();
    }
  };
  typeAndScroll();
  editor.goToLine(1);
  typeAndScroll();
  return double(std::clock() - start) / CLOCKS_PER_SEC;
}

TEST(TextEditor, ALetterThatReplacesAnotherIsOneStepBack) {
  TextEditor editor;
  editor.setPlainText("MIN");
  editor.setOverwriteMode(true);
  QTest::keyClicks(&editor, "X");
  EXPECT_EQ(editor.toPlainText(), "XIN");
  editor.undo();
  EXPECT_EQ(editor.toPlainText(), "MIN");
}

TEST(TextEditor, LongTextsAreAsQuickAsShortOnes) {
  secondsToWork(10);  // loads fonts
  const double aShortOne = secondsToWork(100);
  // The constant 0.1 keeps a tiny first measurement from making the limit too narrow: 0.02 seconds
  // for 100 lines allows 0.3 for a thousand times as many.
  EXPECT_LT(secondsToWork(100000), 10 * aShortOne + 0.1);
}

}  // namespace
}  // namespace karst
