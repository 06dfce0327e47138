#!/usr/bin/env bash
# build.sh [TARGET...]: installs the Debian packages that are missing and builds build/release.
# Says nothing when there is nothing to do; everything it says goes to standard error.
set -euo pipefail
cd "$(dirname "$0")/.."
exec </dev/null >&2

installed=$(dpkg-query -W -f '${db:Status-Status} ${Package}\n' $(<scripts/packages.txt) 2>/dev/null || true)
missing=()
for package in $(<scripts/packages.txt); do
  grep -qxF "installed $package" <<<"$installed" || missing+=("$package")
done

if [ ${#missing[@]} -gt 0 ]; then
  echo "Installing Debian packages: ${missing[*]}"
  as_root=(env DEBIAN_FRONTEND=noninteractive)
  [ "$(id -u)" -eq 0 ] || as_root=(sudo "${as_root[@]}")
  "${as_root[@]}" apt-get update -qq || echo "The package lists could not be refreshed; trying with the old ones."
  "${as_root[@]}" apt-get install -qq -y --no-install-recommends "${missing[@]}" >/dev/null
fi

[ -f build/release/build.ninja ] || cmake --preset release >/dev/null
# Of ninja's progress only the first compiler run is worth a line; warnings and errors pass through.
ninja -C build/release "$@" | awk '
  /^ninja: (Entering directory|no work to do)|^-- / { next }
  /^\[[0-9]+\/[0-9]+\] / { if (!told && / Building /) { print "Building KARST; the first time takes some minutes."; told = 1 } next }
  { print; fflush() }'
