#!/usr/bin/env bash
# build.sh [TARGET...]: installs the Debian packages that are missing and builds build/release.
# Says nothing when there is nothing to do; everything it says goes to standard error.
set -euo pipefail
cd "$(dirname "$0")/.."
exec </dev/null >&2

scripts/install.sh scripts/packages.txt
[ -f build/release/build.ninja ] || cmake --preset release >/dev/null
# Of ninja's progress only the first compiler run is worth a line; warnings and errors pass through.
ninja -C build/release "$@" | awk '
  /^ninja: (Entering directory|no work to do)|^-- / { next }
  /^\[[0-9]+\/[0-9]+\] / { if (!told && / Building /) { print "Building KARST; the first time takes some minutes."; told = 1 } next }
  { print; fflush() }'
