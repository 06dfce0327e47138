#include "frontend/windows/text_editor.h"

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QImage>
#include <QScrollBar>
#include <QTest>
#include <QTextBlock>

namespace karst {
namespace {

/// K and C under the letters that are shown as keywords and comments.
std::string coloursOf(const TextEditor& editor, int line) {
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
  QTest::keyClicks(&editor, "MIN ");
  show(editor);
  EXPECT_EQ(coloursOf(editor, 0), "......KKK");
  QTest::qWait(1100);
  EXPECT_EQ(coloursOf(editor, 0), "KKK...KKK");
}

std::string timesText(const char* what, QElapsedTimer& timer) {
  const std::string text = std::string(what) + ": " + std::to_string(timer.nsecsElapsed() / 1000) + " us\n";
  timer.restart();
  return text;
}

TEST(TextEditor, LongTextsAreQuick) {
  QString model;
  for (int i = 0; i < 100000; ++i) model += "@FOR( S( I): X( I) + Y( I) <= 10); ! limit;\n";
  TextEditor editor;
  editor.showColours(true);
  editor.showBrackets(true);
  QElapsedTimer timer;
  timer.start();
  editor.setStyledText({model, {}, {}});
  std::string times = timesText("load", timer);
  show(editor);
  times += timesText("show", timer);
  editor.goToLine(100000);
  show(editor);
  times += timesText("end", timer);
  for (int i = 0; i < 20; ++i) {
    QTest::keyClicks(&editor, "(");
    editor.grab();
  }
  times += timesText("20 keys at end", timer);
  editor.goToLine(1);
  editor.grab();
  times += timesText("start", timer);
  for (int i = 0; i < 20; ++i) {
    QTest::keyClicks(&editor, "(");
    editor.grab();
  }
  times += timesText("20 keys at start", timer);
  QTest::keyClicks(&editor, "!");
  editor.grab();
  times += timesText("!", timer);
  editor.verticalScrollBar()->setValue(50000);
  editor.grab();
  times += timesText("scroll", timer);
  editor.selectMatchingBracket();
  times += timesText("match", timer);
  const QString text = editor.toPlainText();
  times += timesText("text", timer);
  puts(times.c_str());
}

}  // namespace
}  // namespace karst
