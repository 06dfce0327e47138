/*
 * Writes a model text and its password as hexadecimal digits and reads them back. The text is
 * enciphered under the password; the password, enciphered under the outer key, is put inside it,
 * and the whole is padded, mixed and enciphered again under the outer key. decipherText undoes
 * these steps in reverse order, so a change to one side needs its counterpart in the other. Damage
 * shows only where a padding zero, a size or a place doesn't fit.
 */
#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <random>
#include <vector>

#include "engine/compiler/hidden_text.h"

namespace karst {
namespace {

using Bytes = std::vector<std::uint8_t>;

// The password block is 7 whole cipher blocks, so that it can be enciphered by itself.
constexpr std::size_t BLOCK = 8, PASSWORD_BLOCK = LONGEST_PASSWORD, OFFSET_SIZE = 4;

constexpr std::uint32_t PI_WORDS[] = {
#include "engine/compiler/pi_words.inc"
};

/// The Blowfish cipher in 64-bit feedback.
class Cipher {
 public:
  // The key must not be empty, because its size is a divisor below. Its characters repeat until
  // all 18 round words have been changed.
  explicit Cipher(std::string_view key) {
    std::copy_n(PI_WORDS, rounds_.size(), rounds_.begin());
    std::copy_n(PI_WORDS + rounds_.size(), boxes_.size(), boxes_.begin());
    std::size_t next = 0;
    for (std::uint32_t& round : rounds_) {
      std::uint32_t word = 0;
      for (int i = 0; i < 4; ++i) word = word << 8 | static_cast<std::uint8_t>(key[next++ % key.size()]);
      round ^= word;
    }
    // Each result replaces two words at once and is also the next input, so later blocks already
    // run with the changed tables. The rounds must come before the boxes.
    std::uint64_t block = 0;
    const auto replace = [&](auto& words) {
      for (std::size_t i = 0; i < words.size(); i += 2) {
        block = encipher(block);
        words[i] = static_cast<std::uint32_t>(block >> 32);
        words[i + 1] = static_cast<std::uint32_t>(block);
      }
    };
    replace(rounds_);
    replace(boxes_);
  }

  /// Whole blocks only.
  void encipher(std::uint8_t* data, std::size_t size) const { feedback(data, size, true); }
  // Feedback only ever needs the block cipher in its enciphering direction, which is why there is
  // no inverse of the rounds.
  void decipher(std::uint8_t* data, std::size_t size) const { feedback(data, size, false); }

 private:
  std::uint32_t mix(std::uint32_t x) const {
    const std::uint32_t* const box = boxes_.data();
    return ((box[x >> 24] + box[256 + (x >> 16 & 255)]) ^ box[512 + (x >> 8 & 255)]) + box[768 + (x & 255)];
  }
  std::uint64_t encipher(std::uint64_t block) const {
    std::uint32_t left = static_cast<std::uint32_t>(block >> 32), right = static_cast<std::uint32_t>(block);
    for (std::size_t i = 0; i < 16; ++i) {
      left ^= rounds_[i];
      right ^= mix(left);
      std::swap(left, right);
    }
    // The halves are crossed here to undo the swap of the last round.
    return std::uint64_t{right ^ rounds_[17]} << 32 | (left ^ rounds_[16]);
  }
  // The size must be a multiple of BLOCK, or the loop steps past its end mark.
  void feedback(std::uint8_t* data, std::size_t size, bool enciphering) const {
    std::uint64_t chain = 0;
    for (std::uint8_t* block = data; block != data + size; block += BLOCK) {
      std::uint64_t given = 0;
      for (std::size_t i = 0; i < BLOCK; ++i) given = given << 8 | block[i];
      const std::uint64_t result = given ^ encipher(chain);
      for (std::size_t i = 0; i < BLOCK; ++i) block[i] = static_cast<std::uint8_t>(result >> (56 - 8 * i));
      // The chain is the enciphered block in both directions: the result when enciphering, the
      // input when deciphering.
      chain = enciphering ? result : given;
    }
  }

  std::array<std::uint32_t, 18> rounds_;
  std::array<std::uint32_t, 4 * 256> boxes_;
};

/// The key of the outer layer. A site may have its own: then others can't read its hidden models.
std::string outerKey() {
  const char* const own = std::getenv("KARST_18_MODEL_KEY");
  const std::string key(own != nullptr ? own : "");
  return key.empty() ? "What is behind this key opens to the password inside it." : key;
}

/// Filler without zeros, a zero, and the data fill whole blocks.
Bytes padToBlocks(const std::uint8_t* data, std::size_t size) {
  // There is always room for the zero: 5 bytes fill 8 with 2 of filler, and 8 bytes take 16 with 7
  // of filler.
  Bytes padded((size / BLOCK + 1) * BLOCK);
  // The seed comes from the data, so equal input gives equal filler.
  std::minstd_rand random(data[0] + (size > 1 ? 256 * data[1] : 0));
  const std::size_t zero = padded.size() - size - 1;
  for (std::size_t i = 0; i < zero; ++i) padded[i] = std::max<std::uint8_t>(random() & 255, 1);
  std::copy_n(data, size, padded.begin() + zero + 1);
  return padded;
}

bool removePadding(Bytes& data) {
  // The filler has no zeros, so the first one ends it; zeros in the data behind it do no harm.
  const auto zero = std::ranges::find(data, 0);
  if (zero == data.end()) return false;
  data.erase(data.begin(), zero + 1);
  return true;
}

/// Makes each byte depend on all others.
void mixBytes(Bytes& b) {
  // Sums wrap at 256. The bytes 1, 2, 3 become 1, 3, 6 going forward and 10, 9, 6 going back.
  for (std::size_t i = 1; i < b.size(); ++i) b[i] += b[i - 1];
  for (std::size_t i = b.size() - 1; i > 0; --i) b[i - 1] += b[i];
}

void unmixBytes(Bytes& b) {
  // Each pass runs against the direction of the one it undoes, so that the neighbour it subtracts
  // still has its mixed value.
  for (std::size_t i = 1; i < b.size(); ++i) b[i - 1] -= b[i];
  for (std::size_t i = b.size() - 1; i > 0; --i) b[i] -= b[i - 1];
}

constexpr std::string_view DIGITS = "0123456789ABCDEF";

std::string toHexadecimal(const Bytes& bytes) {
  std::string text;
  text.reserve(2 * bytes.size());
  for (const std::uint8_t byte : bytes) (text += DIGITS[byte >> 4]) += DIGITS[byte & 15];
  return text;
}

Bytes fromHexadecimal(std::string_view digits) {
  // An odd last digit is dropped. The digits must be 0 to 9 and capital A to F; readModelText
  // filters out other characters.
  Bytes bytes(digits.size() / 2);
  for (std::size_t i = 0; i < bytes.size(); ++i)
    bytes[i] = static_cast<std::uint8_t>(DIGITS.find(digits[2 * i]) << 4 | DIGITS.find(digits[2 * i + 1]));
  return bytes;
}

Bytes passwordBlock(std::string_view password) {
  constexpr unsigned seed = 18;
  Bytes block(PASSWORD_BLOCK);
  std::minstd_rand random(seed);
  std::copy(password.begin(), password.end(), block.begin());
  // Filling starts one behind the password, so a zero stays there as its end. A password of 56
  // characters has no zero and fills the block; a longer one doesn't fit.
  for (std::size_t i = password.size() + 1; i < PASSWORD_BLOCK; ++i) block[i] = (random() + 1) & 255;
  return block;
}

}  // namespace

std::string encipherText(std::string_view text, std::string_view password) {
  Bytes inner = padToBlocks(reinterpret_cast<const std::uint8_t*>(text.data()), text.size());
  Cipher(password).encipher(inner.data(), inner.size());

  const Cipher outer(outerKey());
  Bytes secret = passwordBlock(password);
  outer.encipher(secret.data(), secret.size());
  // The password goes somewhere into the text, and where it is goes to the end.
  const std::size_t place = (256 * inner[0] + secret[0]) * (inner.size() - 1) / 65535;
  inner.insert(inner.begin() + place + 1, secret.begin(), secret.end());
  for (std::size_t i = 0; i < OFFSET_SIZE; ++i) inner.push_back(place >> 8 * i & 255);

  Bytes whole = padToBlocks(inner.data(), inner.size());
  mixBytes(whole);
  outer.encipher(whole.data(), whole.size());
  return toHexadecimal(whole);
}

std::optional<HiddenText> decipherText(std::string_view digits) {
  Bytes whole = fromHexadecimal(digits);
  // Unmixing takes the size minus 1, so empty data must be turned away first.
  if (whole.empty() || whole.size() % BLOCK != 0) return {};
  const Cipher outer(outerKey());
  outer.decipher(whole.data(), whole.size());
  unmixBytes(whole);
  if (!removePadding(whole) || whole.size() < PASSWORD_BLOCK + OFFSET_SIZE + BLOCK) return {};

  std::size_t place = 0;
  // The offset was stored low byte first, so reading from the end gives the high byte first.
  for (std::size_t i = 0; i < OFFSET_SIZE; ++i) place = place << 8 | whole[whole.size() - 1 - i];
  whole.resize(whole.size() - OFFSET_SIZE);
  // This must hold before the iterators are formed, as a damaged offset could point behind the
  // data.
  if (place + 1 + PASSWORD_BLOCK > whole.size() || whole.size() % BLOCK != 0) return {};
  const auto first = whole.begin() + place + 1;
  Bytes secret(first, first + PASSWORD_BLOCK);
  whole.erase(first, first + PASSWORD_BLOCK);
  outer.decipher(secret.data(), secret.size());

  HiddenText found;
  found.password.assign(secret.begin(), std::ranges::find(secret, 0));
  // An empty password can't be a cipher key.
  if (found.password.empty()) return {};
  Cipher(found.password).decipher(whole.data(), whole.size());
  if (!removePadding(whole)) return {};
  found.text.assign(whole.begin(), whole.end());
  return found;
}

}  // namespace karst
