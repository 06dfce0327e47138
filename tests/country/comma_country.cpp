// Every unit test runs in a country where people write 1.234,5: nothing may follow it.
#include <clocale>
#include <cstdlib>

namespace {

const bool IS_THERE = [] {
  if (const char* all = std::getenv("LC_ALL")) {  // it would rule out the next
    setenv("LANG", all, 1);
    unsetenv("LC_ALL");
  }
  setenv("LOCPATH", LOCALES, 1);
  setenv("LC_NUMERIC", "comma", 1);
  if (std::setlocale(LC_NUMERIC, "") == nullptr) std::abort();
  return true;
}();

}  // namespace
