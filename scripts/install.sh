#!/usr/bin/env bash
# install.sh PACKAGE...: installs the Debian packages that are missing. Says nothing when there are none.
set -euo pipefail
exec </dev/null >&2

installed=$(dpkg-query -W -f '${db:Status-Status} ${Package}\n' "$@" 2>/dev/null || true)
missing=()
for package in "$@"; do
  grep -qxF "installed $package" <<<"$installed" || missing+=("$package")
done
[ ${#missing[@]} -gt 0 ] || exit 0

as_root=(env DEBIAN_FRONTEND=noninteractive)
[ "$(id -u)" -eq 0 ] || as_root=(sudo "${as_root[@]}")
for tool in apt-get "${as_root[0]}"; do
  command -v "$tool" >/dev/null && continue
  echo "These Debian packages are missing, and without $tool they can't be installed: ${missing[*]}"
  exit 1
done

echo "Installing Debian packages, which takes some minutes: ${missing[*]}"
"${as_root[@]}" apt-get update -qq || echo "The package lists could not be refreshed; trying with the old ones."
"${as_root[@]}" apt-get install -qq -y --no-install-recommends "${missing[@]}" >/dev/null
