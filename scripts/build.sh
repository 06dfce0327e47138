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

# Of ninja's lines only warnings and errors, and how far it is: in place on a terminal, else now and then.
show_progress() {
  local line percent shown=-100 step=10 start='' end=$'\n'
  if [ -t 1 ]; then step=1 start=$'\r' end=''; fi
  while IFS= read -r line; do
    if [[ $line =~ ^\[([0-9]+)/([0-9]+)\]' ' ]]; then
      if ((shown < 0)) && [[ $line != *' Building '* ]]; then continue; fi
      percent=$((100 * BASH_REMATCH[1] / BASH_REMATCH[2]))
      if ((percent < shown + step)); then continue; fi
      ((shown >= 0)) || echo "Building KARST; the first time takes some minutes."
      shown=$percent
      printf '%s%3d%%%s' "$start" "$percent" "$end"
    elif [[ ! $line =~ ^('ninja: Entering directory'|'ninja: no work to do'|'-- ') ]]; then
      printf '%s%s\n' "$start" "$line"
    fi
  done
  if [ -t 1 ] && ((shown >= 0)); then echo; fi
}

scripts/install.sh scripts/packages.txt
# After an upgrade of the system, compiler and libraries lie elsewhere, and so does CMake itself.
configured_by=$(sed -n 's/^CMAKE_ROOT:INTERNAL=//p' build/release/CMakeCache.txt 2>/dev/null || true)
[ -f build/release/build.ninja ] && [ -d "$configured_by" ] || cmake --fresh --preset release >/dev/null
ninja -C build/release "$@" | show_progress
