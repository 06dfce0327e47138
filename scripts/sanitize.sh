#!/usr/bin/env bash
# sanitize.sh [CTEST ARGUMENT...]: builds the program with the address and undefined-behaviour sanitizers and plays
# every session, example and random program with it, first as it is, then without its fast paths. Whatever the
# sanitizers find fails the test.
set -euo pipefail
cd "$(dirname "$0")/.."

scripts/install.sh $(<scripts/packages.txt)
scripts/install_highs.sh
cmake --preset sanitize >/dev/null
ninja -C build/sanitize --quiet karnd18

# An exit code of their own: some sessions end with 1. Without the guess at the size of a library's thread-local data,
# which is wrong for small ones and crashes the search for leaks.
export ASAN_OPTIONS=exitcode=99:intercept_tls_get_addr=0 UBSAN_OPTIONS=exitcode=99:halt_on_error=1:print_stacktrace=1
for plain in none all; do
  KARST_PLAIN=$plain ctest --preset sanitize --parallel "$(nproc)" \
    --tests-regex '^(session|example|random_programs)\.' "$@"
done
