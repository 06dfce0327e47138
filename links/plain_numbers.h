#pragma once

#include <locale.h>

namespace karst {

/// While it lives, what other people's libraries print and read on this thread has a point before its
/// decimals, whatever country the host has set.
class PlainNumbers {
 public:
  PlainNumbers() : before_(uselocale(plain())) {}
  ~PlainNumbers() { uselocale(before_); }
  PlainNumbers(const PlainNumbers&) = delete;
  PlainNumbers& operator=(const PlainNumbers&) = delete;

 private:
  /// The host's locale but for its numbers, made once.
  static locale_t plain() {
    static const locale_t made = newlocale(LC_NUMERIC_MASK, "C", duplocale(LC_GLOBAL_LOCALE));
    return made;
  }

  locale_t before_;
};

}  // namespace karst
