#!/usr/bin/env bash
# show_progress.sh TITLE: of ninja's lines, lets through only warnings and errors, and how far it is: in place on a
# terminal, else now and then. The title comes first, if there is anything to build.
set -euo pipefail
shown=-100 step=10 start='' end=$'\n'
if [ -t 1 ]; then step=1 start=$'\r' end=''; fi
while IFS= read -r line; do
  if [[ $line =~ ^\[([0-9]+)/([0-9]+)\]' ' ]]; then
    if ((shown < 0)) && [[ $line != *' Building '* ]]; then continue; fi
    percent=$((100 * BASH_REMATCH[1] / BASH_REMATCH[2]))
    if ((percent < shown + step)); then continue; fi
    ((shown >= 0)) || echo "$1"
    shown=$percent
    printf '%s%3d%%%s' "$start" "$percent" "$end"
  elif [[ ! $line =~ ^('ninja: Entering directory'|'ninja: no work to do'|'-- ') ]]; then
    printf '%s%s\n' "$start" "$line"
  fi
done
if [ -t 1 ] && ((shown >= 0)); then echo; fi
