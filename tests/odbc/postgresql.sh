#!/usr/bin/env bash
# postgresql.sh FOLDER: runs a PostgreSQL server of its own in FOLDER, with its socket there, until its standard
# input ends.
set -euo pipefail
export PATH="$PATH:$(ls -d /usr/lib/postgresql/*/bin | tail -n 1)"
mkdir -p "$1"
as_server=()
if [ "$(id -u)" -eq 0 ]; then  # the server refuses to run as root
  chown postgres "$1"
  as_server=(setpriv --reuid=postgres --regid=postgres --clear-groups)
fi
cd "$1"
"${as_server[@]}" initdb --pgdata=data --username=planner --auth=trust --no-sync >/dev/null
"${as_server[@]}" pg_ctl --pgdata=data --options="-k $1 -F -c listen_addresses=''" --log=data/log --wait start >/dev/null
trap '"${as_server[@]}" pg_ctl --pgdata=data --mode=immediate stop >/dev/null' EXIT
touch ready
cat >/dev/null
