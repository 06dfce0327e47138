/*
 * Saves and loads models in real files and compares both the text and the bytes. Plain text,
 * native models with styles and objects, and rich text are covered, then the ways in which reading
 * and saving fail. The helpers work in the tests' own folder. Several tests change limits,
 * permissions or the user id of the whole process, and put them back before they read the result
 * or end.
 */
#include "frontend/core/text_files.h"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/resource.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <csignal>

#include "frontend/core/compound_file.h"
#include "frontend/core/rich_text_format.h"
#include "tests/own_folder.h"

namespace karst {
namespace {

QString path(const char* name) {
  return QString::fromStdString(ownFolder()) + name;
}

// The file is closed when the function returns, so its bytes are on hand for the next reader.
void write(const QString& path, const QByteArray& bytes) {
  QFile file(path);
  ASSERT_TRUE(file.open(QFile::WriteOnly));
  file.write(bytes);
}

// A missing file looks like an empty one here.
QByteArray read(const QString& path) {
  QFile file(path);
  return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

// A failure is reported, but the test goes on with an empty text.
LoadedText load(const QString& path) {
  QString error;
  const auto loaded = loadText(path, error);
  EXPECT_TRUE(loaded) << error.toStdString();
  return loaded.value_or(LoadedText());
}

TEST(TextFiles, PlainTextKeepsItsFormAndEncoding) {
  // The text ends at the first NUL. Line ends, even "\r\r\n", become "\n" in memory and "\r\n" in
  // the file. A row number with its bracket goes from the start of a line, as in "  12]X", but "12
  // X]" stays. Bytes that aren't valid UTF-8 are read one by one and saved as they were; two-byte
  // text is saved as UTF-8.
  const struct {
    QByteArray file, saved;
    QString text;
  } cases[] = {
      {QByteArrayLiteral("MAX=X;\r\nEND\0behind the end"), "MAX=X;\r\nEND", "MAX=X;\nEND"},
      {"a\nb\r\r\nc\r\n", "a\r\nb\r\nc\r\n", "a\nb\nc\n"},
      {"  12]X=1;\n12 X]\n]Y", "X=1;\r\n12 X]\r\nY", "X=1;\n12 X]\nY"},
      {"! caf\xC3\xA9;", "! caf\xC3\xA9;", QString::fromUtf8("! café;")},
      {"! caf\xE9 5 \x80 \x96 \x81;", "! caf\xE9 5 \x80 \x96 \x81;",
       QString::fromUtf8("! café 5 € – \u0081;")},
      {QByteArrayLiteral("\xFF\xFEX\0=\0\xE9\0;\0\r\0\n\0"), "X=\xC3\xA9;\r\n", QString::fromUtf8("X=é;\n")},
      {"", "", ""},
  };
  for (const auto& each : cases) {
    write(path("text.kst"), each.file);
    const LoadedText loaded = load(path("text.kst"));
    EXPECT_EQ(loaded.text.text, each.text);
    QString error;
    EXPECT_TRUE(saveText(path("text.kst"), WindowKind::TextModel, loaded.text, loaded.encoding, error));
    EXPECT_EQ(read(path("text.kst")), each.saved) << each.file.constData();
  }
}

TEST(TextFiles, NativeModelsKeepFontsColoursAndObjects) {
  StyledText text;
  text.text = QString::fromUtf8("MAX = {X};\n\\é\t") + StyledText::OBJECT + QString::fromUtf8("€😀\n");
  // Each run has a start, a length and a style. The first covers "MAX"; the second starts at 11,
  // just behind the line break, and covers the backslash and the é, which both need escapes in the
  // file.
  text.runs = {{0, 3, {"Times New Roman", 28, 0x123456, true, true, true, true}}, {11, 2, {"", 0, {}, true}}};
  text.objects = {
      {int(text.text.indexOf(StyledText::OBJECT)), "{\\object\\objemb{\\*\\objdata 0105}{\\result (}}"}};
  QString error;
  ASSERT_TRUE(saveText(path("model.kr4"), WindowKind::NativeModel, text, TextEncoding::Utf8, error));

  const StyledText loaded = load(path("model.kr4")).text;
  EXPECT_EQ(loaded.text, text.text);
  ASSERT_EQ(loaded.runs.size(), text.runs.size());
  for (std::size_t i = 0; i < text.runs.size(); ++i) {
    // Positions are compared too: an escape counted as more than one character would shift the
    // later runs.
    EXPECT_EQ(loaded.runs[i].start, text.runs[i].start);
    EXPECT_EQ(loaded.runs[i].length, text.runs[i].length);
    EXPECT_EQ(loaded.runs[i].style, text.runs[i].style);
  }
  ASSERT_EQ(loaded.objects.size(), 1u);
  EXPECT_EQ(loaded.objects[0].position, text.objects[0].position);
  EXPECT_EQ(loaded.objects[0].source, text.objects[0].source);

  // A text model has no place for objects, so their placeholder must vanish from the text.
  ASSERT_TRUE(saveText(path("model.kst"), WindowKind::TextModel, loaded, TextEncoding::Utf8, error));
  EXPECT_EQ(load(path("model.kst")).text.text, QString(text.text).remove(StyledText::OBJECT));
}

TEST(TextFiles, ReadsRichTextOfOtherPrograms) {
  const struct {
    const char* file;
    const char* text;
  } cases[] = {
      {"{\\rtf1\\ansi{\\fonttbl{\\f0\\fnil Arial;}}{\\*\\generator Any;}\\f0 a\\par\r\nb\\'e9\\par}",
       "a\nbé"},
      {"{\\rtf1{\\info{\\title no}}\\uc2 \\u8364\\'80\\'80x{\\uc0\\u233}\\~\\{\\}\\\\}", "€xé {}\\"},
      {"{\\rtf1 open {\\b group", "open group"},
      {"{\\rtf1 }}}more", "more"},
      {"{\\rtf1 a{\\b b\\par}}", "ab"},
      {"{\\rtf1{\\fonttbl{\\f0 A{\\pict};}}a\\'zz\\f0 b}", "ab"},
      {"{\\rtf1 a{\\pict\\bin3 }}}}b}", "a\uFFFCb"},
      {"{\\rtf1 {\\object never closed", ""},
  };
  for (const auto& each : cases) {
    const StyledText text = readRichText(each.file);
    EXPECT_EQ(text.text, QString::fromUtf8(each.text)) << each.file;
    // What the writer makes of the text must read back as the same text.
    EXPECT_EQ(readRichText(writeRichText(text)).text, text.text) << each.file;
  }
}

TEST(TextFiles, ColoursOfTheEditorAreNoStyles) {
  write(path("coloured.kr4"),
        "{\\rtf1{\\colortbl ;\\red0\\green0\\blue255;\\red0\\green175\\blue0;\\red9\\green0\\blue0;}"
        "\\cf1 MAX\\cf0  = \\cf1 X\\cf0 ; \\cf2 !a;\\cf3 Y}");
  const StyledText text = load(path("coloured.kr4")).text;
  EXPECT_EQ(text.text, "MAX = X; !a;Y");
  // Blue is dropped from the keyword MAX and green from the comment, since the editor would colour
  // them so itself. Blue on the name X, at 6, and the third colour on Y, at 12, are kept as
  // styles.
  ASSERT_EQ(text.runs.size(), 2u);
  EXPECT_EQ(text.runs[0].start, 6) << "a person's own blue";
  EXPECT_EQ(text.runs[1].start, 12);
}

TEST(TextFiles, AFullDiskKeepsTheOldText) {
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  // Going over the size limit raises this signal, which would end the process; ignored, it lets
  // the write fail with an error instead.
  std::signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit is lowered, to 10 bytes, so that it can be raised again without special
  // rights.
  const rlimit full{10, usual.rlim_max};
  // A short text can stay in a buffer until it is flushed, while a long one can fail during the
  // write itself.
  for (const int size : {100, 100000}) {
    write(path("full.kst"), "old text");
    StyledText text;
    text.text = QString(size, 'x');
    QString error;
    setrlimit(RLIMIT_FSIZE, &full);
    const bool isSaved = saveText(path("full.kst"), WindowKind::TextModel, text, TextEncoding::Utf8, error);
    // Restored before anything else is written, since the limit holds for the whole process.
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_FALSE(isSaved);
    EXPECT_EQ(error, "File too large");
    EXPECT_EQ(read(path("full.kst")), "old text");
  }
}

TEST(TextFiles, DamagedFilesAreToldAndFailedSavesKeepTheOldFile) {
  QString error;
  EXPECT_FALSE(loadText(path("missing.kst"), error));
  EXPECT_FALSE(error.isEmpty());
  // The same beginning, once with nothing behind it and once with 600 bytes of no meaning; both
  // must be refused.
  for (const QByteArray& rest : {QByteArray(), QByteArray(600, 'x')}) {
    write(path("damaged.kr4"), "\xD0\xCF\x11\xE0" + rest);
    EXPECT_FALSE(loadText(path("damaged.kr4"), error));
  }
  EXPECT_FALSE(saveText(path("no/such/folder.kst"), WindowKind::TextModel, {}, TextEncoding::Utf8, error));

  // Nothing can be written into a folder's own name.
  ASSERT_TRUE(QFile::link(path("missing folder/x"), path("link.kst")));
  // The link leads into a folder that doesn't exist. The save has to fail and leave the link
  // alone, not put a file in its place.
  EXPECT_FALSE(saveText(path("link.kst"), WindowKind::TextModel, {}, TextEncoding::Utf8, error));
  EXPECT_TRUE(QFileInfo(path("link.kst")).isSymLink());
}

TEST(TextFiles, AFileIsSavedWhereItsFolderTakesNoNewOne) {
  QDir().mkpath(path("shared"));
  write(path("shared/plan.kst"), "old text");
  // Qt keeps one hexadecimal digit each for owner, user, group and others: 6 is read and write, 5
  // is read and enter.
  QFile::setPermissions(path("shared/plan.kst"), QFile::Permissions(0x6666));
  QFile::setPermissions(path("shared"), QFile::Permissions(0x5555));
  constexpr uid_t nobody = 65534;
  // Changes the user for file access only and returns the former one. Without the right to do so
  // it has no effect, and the folder's permissions suffice.
  const auto user = uid_t(setfsuid(nobody));  // permissions don't stop root
  QString error;
  const StyledText text{"new text", {}, {}};
  // No new file can be made beside the old one, so the text must go into the existing file.
  EXPECT_TRUE(saveText(path("shared/plan.kst"), WindowKind::TextModel, text, TextEncoding::Utf8, error));
  setfsuid(user);
  EXPECT_EQ(error, "");
  EXPECT_EQ(read(path("shared/plan.kst")), "new text");
  // Makes the folder writable again, so that its contents can be deleted.
  QFile::setPermissions(path("shared"), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
}

}  // namespace
}  // namespace karst
