#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>

#include "engine/compiler/compiler.h"
#include "engine/kernel/option.h"
#include "tests/engine/test_host.h"
#include "tests/own_folder.h"

using namespace karst;
using test::host;

namespace {

class ModelLines : public testing::Test {
 protected:
  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  std::string password;

  void enter(std::deque<std::string> lines, const TextEntry& how = {}) {
    ks.line.cursor = 1;  // behind the command
    host.answers = std::move(lines);
    readModelText(ks, how, password);
  }

  std::vector<std::string> stored() {
    std::vector<std::string> lines;
    const View<int> start = view(ks, ks.model.lineStart);
    for (int i = 1; i <= ks.model.lineCount; ++i)
      lines.emplace_back(view(ks, ks.model.text).data() + start[i] - 1, start[i + 1] - start[i]);
    return lines;
  }

  /// What the scanners get to see, with [n] for the marker of line n.
  std::string characters() {
    startReading(ks);
    std::string seen;
    EXPECT_EQ(fillLineBuffer(ks), 0);
    for (int i = MARKER_SIZE; i < ks.reader.bufferLength; ++i) {
      if (ks.reader.buffer[i] != '\0') {
        seen += ks.reader.buffer[i];
        continue;
      }
      int line;
      std::memcpy(&line, ks.reader.buffer + i + 1, sizeof line);
      seen += "[" + std::to_string(line) + "]";
      i += MARKER_SIZE - 1;
    }
    return seen;
  }
};

using Lines = std::vector<std::string>;

TEST_F(ModelLines, ListedLinesAreReadBackWithoutTheirNumbers) {
  enter({"  12]x = y;", "  7]", "] abc", " 12 x", "", "! END", "END;", " E n D ", "not read"});
  EXPECT_EQ(stored(), (Lines{"x = y;", "", " abc", " 12 x", "", "! END", "END;"}));
  EXPECT_EQ(host.answers.size(), 1);
}

TEST_F(ModelLines, ExtensionsKeepWhatThereIs) {
  enter({"A", "END"});
  enter({"B", "C"}, {.extend = true});  // the end of the input ends the text
  EXPECT_EQ(stored(), (Lines{"A", "B", "C"}));

  enter({"MAX X", "end"}, {.syntax = 1});
  EXPECT_EQ(stored(), (Lines{"MAX X", "end"}));  // the declarations come behind it
  ks.model.hidden = 1;
  enter({"B", "END"}, {.extend = true, .syntax = 1});
  EXPECT_EQ(ks.message.lastNumber, 61);
  EXPECT_EQ(stored().size(), 2);
}

TEST(ModelText, WithoutRoomTheRestIsNoCommand) {
  test::Engine engine(1 << 12);
  std::string password;
  host.answers.assign(1000, std::string(100, 'x'));
  host.answers.insert(host.answers.end(), {"END", "GO"});
  engine.ks.line.cursor = 1;
  readModelText(engine.ks, {}, password);
  EXPECT_EQ(engine.ks.message.lastNumber, 0);
  EXPECT_EQ(engine.ks.model.lineCount, 0) << "half a text is another model";
  EXPECT_EQ(host.answers.size(), 1);
}

TEST_F(ModelLines, AListingFoldsLinesTooWideForIt) {
  enter({"A", "", std::string(40, 'x') + " " + std::string(40, 'y'), std::string(100, 'z'), "END"});
  integerOption(ks, opt::LINLEN) = 64;
  host.window.clear();
  listModelText(ks, 0, 2, {.header = true, .indent = 1});
  EXPECT_EQ(host.window, " MODEL:\n 1]A\n 2]\n END\n");

  host.window.clear();
  listModelText(ks, 3, 99, {});
  EXPECT_EQ(host.window, "3]" + std::string(40, 'x') + "\n  " + std::string(40, 'y') + "\n4]" +
                             std::string(62, 'z') + "\n  " + std::string(38, 'z') + "\n");
  host.window.clear();
  listModelText(ks, 4, 4, {.longLines = LongLines::Cut});
  EXPECT_EQ(host.window, "4]" + std::string(62, 'z') + "\n");
}

TEST_F(ModelLines, LinesAreMarkedAndCommentsBecomeABlank) {
  const struct {
    int syntax;
    Lines lines;
    const char* characters;
  } cases[] = {
      {0, {"X", "Y"}, "[1] X[2] Y"},
      {0, {"A!note;B"}, "[1] A B"},
      {0, {"A! over", "two lines;", "B"}, "[1] A[3] B"},
      {0, {"'A!B'!;C"}, "[1] 'A!B' C"},
      {0, {"TITLE Bob's;", "! note; X"}, "[1] TITLE Bob's;[2]  X"},
      {0, {"A @ B"}, "[1] A @ B"},
      {1, {"A !note; C", "B", "!", "C"}, "[1] A [2] B[4] C[5] END"},
  };
  for (const auto& c : cases) {
    std::deque<std::string> typed(c.lines.begin(), c.lines.end());
    typed.push_back("END");
    enter(typed, {.syntax = c.syntax});
    EXPECT_EQ(characters(), c.characters);
  }
}

class IncludedFiles : public ModelLines {
 protected:
  IncludedFiles() { std::filesystem::create_directories(folder); }
  ~IncludedFiles() override { std::filesystem::remove_all(folder); }

  std::string file(const char* name, std::string_view text) {
    std::ofstream(folder / name) << text;
    return folder / name;
  }

  const std::filesystem::path folder = ownFolder() + "karst_includes";
};

TEST_F(IncludedFiles, EachReferenceReadsTheNextSection) {
  const std::string numbers = file("numbers.txt", "1\t 2\r\n\n 'a ~!b' ! none of 'this ~;\n~ 3 @FILE(x) ");
  enter({"A=@file('" + numbers + "');", "B=@ FILE ( " + numbers + " );", "END"});
  EXPECT_EQ(characters(), "[1] A= 1 2 'a ~!b' ;[2] B= 3 @FILE(x) ;");
  EXPECT_EQ(ks.files.inUse, 0);
  EXPECT_EQ(ks.compiler.externalInputs, 2);
}

TEST_F(IncludedFiles, FaultsNameTheFile) {
  const struct {
    std::string reference;
    int status;
  } cases[] = {
      {"@FILE(" + (folder / "none").string() + ")", 3},
      {"@FILE(never closed", 1},
      {"@FILE('a' b)", 1},
      {"@FILE(" + std::string(512, 'x') + ")", 1},
  };
  for (const auto& c : cases) {
    enter({c.reference, "END"});
    startReading(ks);
    EXPECT_EQ(fillLineBuffer(ks), c.status) << c.reference;
  }
  enter({cases[0].reference, "END"});
  startReading(ks);
  fillLineBuffer(ks);
  EXPECT_EQ(std::string(ks.message.sourceText), (folder / "none").string());
}

}  // namespace
