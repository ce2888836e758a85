# Sourced by install.sh and start.sh, which set `build`: finds and stops what runs of Quellex for this user.
key='HKLM\Software\Tolvane Plenar Desktop Client'
store=$(realpath -m -- "${QUELLEX_HOME:-${XDG_DATA_HOME:-$HOME/.local/share}/quellex}")

# What may end a script: a key, a closed terminal, a reader that has gone, a shutdown. Ctrl-Z is not among them: in
# spite of `trap` it could stop what bash is just starting, so these scripts ignore it from their first line on.
endings='INT QUIT HUP PIPE TERM'

# installed STORE: the folder of the installation, with "/" at the end.
installed() { QUELLEX_HOME=$1 "$build/bin/qxstore" get "$key" ApplicationPath 2>/dev/null; }

# Waits until no other ./run or install.sh is at work: each would note and stop what the other has half done. The turn
# ends with the script, or with `flock -u 8`. An install.sh that start.sh calls has inherited it.
take_turn() {
  mkdir -p -m 700 -- "$store"
  [ /dev/fd/8 -ef "$store/turn" ] || exec 8>"$store/turn"
  flock 8
}

# running 'PROGRAM|...': a line "ID PROGRAM" for each process of these. Each holds a lock in the store as long as it
# runs, so it is found wherever its folder is, also when that was moved or removed. The file of our turn is open, and so
# tells where a moved store is now.
running() {
  local process file turn
  turn=$(readlink /proc/$$/fd/8)
  find /proc/[0-9]*/exe -printf '%h %l\n' 2>/dev/null | while read -r process file; do
    file=${file% (deleted)}
    [[ ${file##*/} = @($1) ]] && find "$process/fd" -printf '%l\n' 2>/dev/null |
      grep -F -e "$store/run/" -e "${turn%/turn*}/run/" >/dev/null && echo "${process#/proc/} ${file##*/}"
  done || true
}

# stop 'PROGRAM|...': returns when they have saved what they know. One that Ctrl-Z has stopped has to go on for that.
stop() {
  local process
  running "$1" | while read -r process _; do
    { kill "$process" && kill -CONT "$process"; } 2>/dev/null || true
    for _ in {1..1200}; do [ -e "/proc/$process/exe" ] && sleep 0.05 || break; done
  done
}

# Ends a ./run in another terminal as Ctrl-C does, so the installation that it had set aside is back. It is a script,
# so its program is bash.
end_open_run() {
  [ -z "$(running bash)" ] || echo "Ending the ./run that is still open" || true  # the terminal may be gone
  stop bash
}

# Stops the user's installation, wherever that is: a second one could not run beside it. `ran` then names the programs
# to start for having it back.
stop_programs() {
  ran=$(running 'qxrelay|launcher|admin' | cut -d ' ' -f 2 | sort -u)
  # The updater first: in the middle of its work it starts the others again before it ends.
  stop qxfetch
  stop admin
  # Where nothing is installed it would stop what is tried in the build, also with another store.
  [ -z "$(installed "$store")" ] || "$build/bin/setupact" -uninstall
  stop 'launcher|qxrelay|qxserve'  # setupact knows only the folder that the store names
}
