#include "engine/compiler/hidden_text.h"

#include <gtest/gtest.h>

#include "engine/compiler/compiler.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

TEST(HiddenText, CarriesItsPassword) {
  for (const std::size_t length : {64, 71, 72, 1000})
    for (const std::size_t passwordLength : {1, 8, 55, 56}) {
      const std::string text(length, 'x'), password(passwordLength, 'p');
      const std::string digits = encipherText(text, password);
      EXPECT_EQ(digits, encipherText(text, password));
      const auto found = decipherText(digits);
      ASSERT_TRUE(found) << length << " " << passwordLength;
      EXPECT_EQ(found->text, text);
      EXPECT_EQ(found->password, password);
    }
}

TEST(HiddenText, CutOffItIsNoText) {
  const std::string text(100, 'x'), digits = encipherText(text, "secret");
  for (std::size_t length = 0; length < digits.size(); ++length) {
    const auto found = decipherText(std::string_view(digits).substr(0, length));
    EXPECT_FALSE(found && found->text == text) << length;
  }
}

class HiddenModel : public testing::Test {
 protected:
  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  std::string password;

  void enter(std::string_view lines, const TextEntry& how) {
    test::host.answers = {};
    for (std::size_t end; (end = lines.find('\n')) != std::string_view::npos; lines.remove_prefix(end + 1))
      test::host.answers.emplace_back(lines.substr(0, end));
    ks.line.cursor = 1;
    readModelText(ks, how, password);
  }
  std::string listed(const TextListing& how) {
    test::host.window.clear();
    listModelText(ks, 1, ks.model.lineCount, how);
    return test::host.window;
  }
};

TEST_F(HiddenModel, ScrambledLinesCarryEightCharactersOfThePassword) {
  const std::string text = "MAX = X;\n\nX <= 1; ! a comment longer than the rest;\n";
  enter(text + "END\n", {});
  const std::string scrambled = listed({.password = "password1"});
  EXPECT_EQ(std::ranges::count(scrambled, '\n'), 9);
  enter(scrambled + "END\n", {.form = TextForm::Scrambled});
  EXPECT_EQ(password, "password");
  EXPECT_TRUE(ks.model.hidden);
  EXPECT_EQ(listed({.numbers = false}), "MAX = X;\n\nX <= 1; ! a comment longer than the rest;\n");
}

TEST_F(HiddenModel, OnlyTextWithTheSamePasswordExtendsIt) {
  const auto extend = [&](const char* line, const char* key) {
    enter(encipherText(line, key) + "\nEND\n", {.extend = true, .form = TextForm::Enciphered});
  };
  extend("A\r\rB\r", "secret");
  extend("C\r", "secret");
  EXPECT_EQ(listed({.numbers = false}), "A\n\nB\nC\n");
  extend("D\r", "other");
  EXPECT_EQ(ks.message.lastNumber, 101);
  enter("00\nEND\n", {.extend = true, .form = TextForm::Enciphered});
  EXPECT_EQ(ks.message.lastNumber, 137);
  enter("D\nEND\n", {.extend = true});
  EXPECT_EQ(ks.message.lastNumber, 61);
  EXPECT_EQ(ks.model.lineCount, 4);
  EXPECT_EQ(password, "secret");
}

}  // namespace
