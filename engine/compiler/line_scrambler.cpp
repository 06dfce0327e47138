/*
 * Scrambles lines by shifting each character by a secret plus a running sum of the scrambled
 * characters, and hides that secret in the line itself. Both directions hand key_ and lines_ on to
 * the next line, so one object must unscramble the lines in the order in which they were
 * scrambled.
 */
#include <chrono>

#include "engine/compiler/hidden_text.h"

namespace karst {
namespace {

constexpr int FIRST_CHARACTER = 31, MODULUS = 256 - FIRST_CHARACTER;
constexpr std::size_t PASSWORD_WIDTH = 8;

int codeOf(char character) {
  return static_cast<unsigned char>(character);
}

char shifted(int character, int by) {
  // The second remainder lifts negative places, which unscramble produces, so that results stay
  // within 31 to 255.
  const int place = ((character - FIRST_CHARACTER + by) % MODULUS + MODULUS) % MODULUS;
  return static_cast<char>(FIRST_CHARACTER + place);
}

int tick(int range) {
  return static_cast<int>(std::chrono::system_clock::now().time_since_epoch().count() / 1000 % range);
}

}  // namespace

/// Place, from 0, of the character that makes way for the one of the password.
std::size_t LineScrambler::carrier(std::size_t length) const {
  // For a length of 20 and lines_ at 4 the place is 20 * 4 / 16 = 5; it stays below the length
  // unless that is 0.
  constexpr int stride = 16;
  return length * (lines_ % stride) / stride;
}

void LineScrambler::scramble(std::string& line, std::string_view password) {
  line.erase(line.find_last_not_of(' ') + 1);
  const std::size_t place = carrier(line.size()), from = (lines_ - 1) % PASSWORD_WIDTH;
  // The first line carries a filler taken from the clock; the lines after it carry the password in
  // turns of eight, blanks standing in for missing characters.
  const int secret = lines_ == 0              ? FIRST_CHARACTER + tick(MODULUS)
                     : from < password.size() ? codeOf(password[from])
                                              : ' ';
  int sum = key_;
  for (char& character : line) {
    character = shifted(codeOf(character), secret + sum);
    sum = (sum + codeOf(character)) % 256;
  }
  // The displaced character must be saved at the end before its place is overwritten, since
  // unscramble fetches it from there.
  line += line.empty() ? ' ' : line[place];
  line[place] = shifted(secret, key_);
  key_ = (sum + codeOf(line[place])) % 256;
  line += static_cast<char>('!' + tick(30));  // so that no line ends in a blank or reads END
  ++lines_;
}

void LineScrambler::unscramble(std::string& line) {
  // A line this short leaves key_ and lines_ as they are.
  if (line.size() < ADDED) return line.clear();
  const std::size_t length = line.size() - ADDED, place = carrier(length);
  const int carried = codeOf(line[place]);
  const int secret = codeOf(shifted(carried, -key_));
  line[place] = line[length];
  line.resize(length);
  int sum = key_;
  for (char& character : line) {
    const int scrambled = codeOf(character);
    character = shifted(scrambled, -secret - sum);
    sum = (sum + scrambled) % 256;
  }
  key_ = (sum + carried) % 256;
  if (lines_ > 0 && carried_.size() < PASSWORD_WIDTH) carried_ += static_cast<char>(secret);
  ++lines_;
}

std::string LineScrambler::password() const {
  return carried_.substr(0, carried_.find_last_not_of(' ') + 1);
}

}  // namespace karst
