#!/usr/bin/env bash
# sanitize.sh [CTEST ARGUMENT...]: builds the program with the address and undefined-behaviour sanitizers and
# plays every session and example with it. Whatever they find fails the test.
set -euo pipefail
cd "$(dirname "$0")/.."

scripts/install.sh scripts/packages.txt
cmake --preset sanitize >/dev/null
ninja -C build/sanitize --quiet karnd18

# An exit code of their own: some sessions end with 1.
export ASAN_OPTIONS=exitcode=99 UBSAN_OPTIONS=exitcode=99:halt_on_error=1:print_stacktrace=1
exec ctest --preset sanitize --parallel "$(nproc)" --tests-regex '^(session|example)\.' "$@"
