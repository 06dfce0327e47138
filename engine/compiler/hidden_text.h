#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace karst {

// How the text of a model that is hidden under a password is written to files.

inline constexpr int LONGEST_PASSWORD = 56;

/// The enciphered form, in hexadecimal digits. It carries the password, so that it can be read without one;
/// the password only guards what is shown.
std::string encipherText(std::string_view text, std::string_view password);

struct HiddenText {
  std::string text, password;
};
std::optional<HiddenText> decipherText(std::string_view digits);  ///< none: damaged

/// The older form: one scrambled line for each model line, each of which carries a character of the password.
/// It needs at least LINES lines.
class LineScrambler {
 public:
  static constexpr int LINES = 9, ADDED = 2;  ///< characters that a line gets longer

  void scramble(std::string& line, std::string_view password);
  void unscramble(std::string& line);
  std::string password() const;  ///< what the lines so far have carried

 private:
  std::size_t carrier(std::size_t length) const;

  int lines_ = 0;
  int key_ = 0;
  std::string carried_;
};

}  // namespace karst
