#!/usr/bin/env bash
# build.sh [TARGET]: installs the Debian packages that are missing and builds build/release.
# Says nothing when there is nothing to do; everything it says goes to standard error.
set -euo pipefail
cd "$(dirname "$0")/.."
exec </dev/null >&2

# Somebody else's build is theirs to renew; the program that is there can be started.
log=build/release/.ninja_log
if [ -e "$log" ] && [ ! -w "$log" ] && [ -f "build/release/bin/${1-}" ]; then
  if find engine fast_paths frontend hosts links numerics -newer "$log" | grep -q .; then
    echo "KARST is started as $(stat -c %U "$log") built it: only they can build it again, with what has changed."
  fi
  exit
fi

scripts/install.sh $(<scripts/packages.txt)
scripts/install_highs.sh
# After an upgrade of the system, compiler and libraries lie elsewhere, and so does CMake itself.
configured_by=$(sed -n 's/^CMAKE_ROOT:INTERNAL=//p' build/release/CMakeCache.txt 2>/dev/null || true)
[ -f build/release/build.ninja ] && [ -d "$configured_by" ] || cmake --fresh --preset release >/dev/null
ninja -C build/release "$@" | scripts/show_progress.sh "Building KARST; the first time takes some minutes."
