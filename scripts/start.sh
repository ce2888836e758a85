#!/usr/bin/env -S --ignore-signal=TSTP bash
# scripts/start.sh DIR BUILD: what ./run does once it has built. It installs into DIR, starts the programs
# and stays until Ctrl-C stops them again. An installation that the user had before then comes back.
set -euo pipefail
[ $# = 2 ] || { echo "usage: $0 DIR BUILD" >&2; exit 2; }
mkdir -p -- "$1"
home=$(realpath -- "$1")
build=$(realpath -- "$2")
. "$(dirname "$0")/programs.sh"
# What the store said before, and which programs ran. It outlives a power cut: the next end puts it back.
found=$home/found
# In front of what is started to stay: no key of this terminal reaches it, but every other signal does.
afresh="env --default-signal setsid"

# Stops what runs, and keeps an installation in another folder in mind.
set_aside() {
  local folder
  end_open_run
  folder=$(installed "$store") || folder=
  stop_programs
  [ "$folder" != "$home/" ] && [ -d "$folder" ] || return 0
  rm -rf "$found"
  mkdir "$found"
  cp -a "$store/hklm" "$found"
  echo "$ran" >"$found/programs"
}

give_back() {
  local folder program
  folder=$(installed "$found") && [ -d "$folder" ] || return 0
  # Who has installed Quellex elsewhere meanwhile wants to keep that.
  [[ $(installed "$store") = @("$home/"|"$folder") ]] || return 0
  rm -rf "$store/hklm"
  cp -a "$found/hklm" "$store" || return 0
  echo "Your installation in ${folder%/} is back."
  # Nobody would end its programs again at a shutdown, which would wait 90 s for them.
  [ "$(systemctl is-system-running 2>/dev/null)" != stopping ] || : >"$found/programs"
  for program in $(cat "$found/programs"); do
    case $program in
      qxrelay) $afresh "$folder/tell" start QuellexPlenar && echo "Its mail proxy runs again." ;;
      launcher) $afresh -f "$folder/launcher" </dev/null &>/dev/null ;;
      admin) $afresh -f "$folder/admin" -hide </dev/null &>/dev/null ;;
    esac
  done
  rm -rf "$found"
}

finish() {
  [ "$BASHPID" = $$ ] || return 0  # a signal may come to a child that hasn't become its program yet
  set +e  # the terminal may be gone, and nobody reads what is said here
  trap '' $endings
  # A signal may have come before anything was set aside. Then the user's own programs run, and go on. But where `found`
  # is left of a ./run that was killed, its programs may still run.
  if [ -d "$found" ] || [ -n "${begun:-}" ]; then stop_programs; fi
  kill $(jobs -p) 2>/dev/null || true
  give_back 8>&- 9>&-  # what it starts is no open ./run, and has no turn
}

# Of several lines the last counts. Quotes may stand around a word, and a remark behind it.
setting() { sed -n "s/^\s*$1\s*=\s*['\"]\?\(\w*\).*/\1/Ip" "$home/conf/quellex.conf" | tail -n 1; }

take_turn  # what is started to stay must not inherit it
trap finish EXIT
# At a shutdown two signals come at once, and the second must not end what the first began.
trap "trap '' $endings; exit 0" $endings
(trap '' $endings; set_aside)  # Ctrl-C waits until everything is noted
begun=yes
[ -e "$home/admin" ] && new=no || new=yes
"$(dirname "$0")/install.sh" "$home" "$build"
[ ! -d "$found" ] || echo "Your installation in $(installed "$found") waits until this one is stopped."

port=$(setting listen_port)
if $afresh "$home/tell" start QuellexPlenar 8>&-; then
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

The mail proxy did not start; the reason stands above, and in $home/proxyreport.txt.
Stop the rest with Ctrl-C, mend the settings in $home/conf/quellex.conf, and start again.

END
fi
if [ -n "${DISPLAY:-}${WAYLAND_DISPLAY:-}" ]; then
  $afresh "$home/launcher" 8>&- &
  [ $new = no ] || $afresh "$home/admin" -install 8>&- &
fi

# Not a wait for these programs: an update replaces them. By the open file end_open_run finds this script until it has
# given everything back.
sleep infinity 8>&- &
exec 9>"$store/run/trial"
flock -u 8
wait $!
