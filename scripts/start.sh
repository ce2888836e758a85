#!/usr/bin/env bash
# scripts/start.sh DIR BUILD: what ./run does once it has built. It installs into DIR, starts the programs
# and stays until Ctrl-C stops them again.
set -euo pipefail
[ $# = 2 ] || { echo "usage: $0 DIR BUILD" >&2; exit 2; }
mkdir -p -- "$1"
home=$(realpath -- "$1")
build=$(realpath -- "$2")
key='HKLM\Software\Tolvane Plenar Desktop Client'

# running FILE: the ids of the processes that run this program, also if it was replaced since.
running() {
  find /proc/[0-9]*/exe -maxdepth 0 -printf '%h %l\n' 2>/dev/null | while read -r process file; do
    [ "${file% (deleted)}" != "$1" ] || echo "${process#/proc/}"
  done || true
}

# Stops the user's installation, wherever that is: a second one could not run beside it.
stop_programs() {
  local folder program process
  folder=$("$build/bin/qxstore" get "$key" ApplicationPath 2>/dev/null) || return 0
  # The updater first: in the middle of its work it starts the others again before it ends.
  for program in qxfetch admin; do
    for process in $(running "$folder$program"); do
      kill "$process" 2>/dev/null || true
      timeout 30 tail -s 0.02 --pid="$process" -f /dev/null || true
    done
  done
  "$build/bin/setupact" -uninstall
}

finish() {
  trap '' INT TERM HUP
  stop_programs
  kill $(jobs -p) 2>/dev/null || true
}

# Of several lines the proxy takes the first.
setting() { sed -n "/^\s*$1\s*=/I { s/^[^=]*=\s*//; s/\s*$//; p; q }" "$home/conf/quellex.conf"; }

stop_programs
[ -e "$home/admin" ] && new=no || new=yes
"$(dirname "$0")/install.sh" "$home" "$build"
trap finish EXIT
trap 'exit 0' INT TERM HUP

port=$(setting listen_port)
if "$home/tell" start QuellexPlenar; then
  cat <<END

Quellex is running; Ctrl-C stops it.
  settings     $home/conf/quellex.conf
  in a window  $home/admin
  mail proxy   127.0.0.1, port $port ($(setting protocol))
In your mail program set the incoming server to 127.0.0.1, port $port, without encryption,
and put your real server behind the user name: ann#pop.example.org

END
else
  cat >&2 <<END

The mail proxy did not start. Is port $port free? $home/proxyreport.txt tells more.
Stop the rest with Ctrl-C, name another listen_port in $home/conf/quellex.conf, and start again.

END
fi
if [ -n "${DISPLAY:-}${WAYLAND_DISPLAY:-}" ]; then
  "$home/launcher" &
  [ $new = no ] || "$home/admin" -install &
fi

# Not a wait for these programs: an update replaces them.
sleep infinity &
wait $!
