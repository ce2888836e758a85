#!/usr/bin/env -S --ignore-signal=TSTP bash
# scripts/install.sh DIR [BUILD]: installs what was built into DIR, and makes that the user's installation.
# It builds nothing. BUILD is build/release or what ./run has built, whichever has the newer programs.
set -euo pipefail
[ $# = 1 ] || [ $# = 2 ] || { echo "usage: $0 DIR [BUILD]" >&2; exit 2; }
source=$(realpath "$(dirname "$0")/..")
. "$source/scripts/build.sh"  # for lies_in_place
. "$source/scripts/programs.sh"

# newest BUILD: when the newest of its programs was made. Fails where one is missing, or not for this user to read,
# and where the build was moved: it would install from its old place.
newest() {
  local programs
  lies_in_place "$1" || return 1
  programs=$(sed "s/ .*//; s:^lib:../lib/&:" "$1/versions.txt") &&
    (cd "$1/bin" && cat $programs >/dev/null && stat -c %.Y $programs) | sort -n | tail -n 1
}

build=${2:-}
[ $# = 2 ] || build=$(for folder in "$source"/build/{release,programs}; do
  if made=$(newest "$folder" 2>/dev/null); then echo "$made $folder"; fi
done | sort -n | tail -n 1 | cut -d ' ' -f 2-)
newest "$build" >/dev/null 2>&1 || {
  echo "$(id -un) finds no build with all programs in ${build:-$source/build}. ./run makes one, also after a move." >&2
  exit 1
}
take_turn
# Broken off half way, it would leave programs of two builds, or the user without a mail proxy.
trap '' $endings
echo "Installing what was built in $build"
mkdir -p -- "$1"
home=$(realpath -- "$1")

# An older ./run made links to the build, which cmake would take for installed files.
while read -r file _; do
  [ ! -L "$home/$file" ] || rm "$home/$file"
done <"$build/versions.txt"
cmake --install "$build" --prefix "$home" >/dev/null

if [ ! -d "$home/conf" ]; then
  rm -rf "$home/conf.new"
  mkdir -m 700 "$home/conf.new"
  cp -r --no-preserve=mode "$source/examples/conf/." "$home/conf.new"
  # The word proves that a score header is ours, so no two installations share it.
  word=$(head -c 1000 /dev/urandom | LC_ALL=C tr -dc a-z | cut -c 1-9)
  (umask 077; printf 'digest_word = %s\n' "$word" >>"$home/conf.new/site.conf")
  chmod 600 "$home/conf.new/site.conf" "$home/conf.new/quellex.conf"  # keys; the web proxy's password
  mv "$home/conf.new" "$home/conf"
fi
# Another user could read who writes to this one, and hold up the saving of lessons with a lock.
chmod 700 "$home/conf"
install -m 644 "$source/examples/conf/quellex.conf" "$home/conf/default_quellex.conf"
# Starter data, for each set of rule files that the installation lacks.
for file in "$build"/share/qx*.bin.full.*; do
  name=${file##*/}
  present=("$home/conf/${name%%.full.*}".full.????.??.??.??.??.??)
  [ -e "${present[0]}" ] || cp --no-preserve=mode "$file" "$home/conf/"
done
install -m 644 "$source/examples/languages-notice.txt" "$home/"

# Not every desktop heeds Path=, so the command has the folder: quoted for the shell, for Exec= and for the
# file. A quote in it becomes '"'"', since systemd loses the backslash of '\''.
quoted=$(printf %s "$home" | sed "s/'/'\"'\"'/g")
start=$(printf %s "cd '$quoted'; ./tell start QuellexPlenar; exec ./launcher" |
  sed 's/[\\"`$]/\\&/g; s/%/%%/g; s/\\/\\\\/g')
cat >"$home/quellex.desktop" <<END
[Desktop Entry]
Type=Application
Name=Tolvane Anti-Spam
Comment=Starts the mail proxy and its icon
Exec=sh -c "$start"
Icon=mail-mark-junk
END

# For machines where nobody logs in to a desktop.
cat >"$home/quellex.service" <<END
[Unit]
Description=Tolvane Anti-Spam, the mail proxy and its scoring daemon

[Service]
Type=oneshot
RemainAfterExit=yes
WorkingDirectory=${home//%/%%}
ExecStart=/bin/sh -c "exec ./tell start QuellexPlenar"

[Install]
WantedBy=default.target
END

# Makes this the user's installation. What still runs of another would keep this one from its work.
end_open_run
before=$(installed "$store") || before=
if [ "$before" != "$home/" ]; then
  stop_programs
  [ -z "$ran" ] || echo "Your other installation ran, and is stopped. To start this one:" \
    "${home@Q}/tell start QuellexPlenar" || true
fi
"$home/qxstore" set "$key" ApplicationPath "$home/"
"$home/qxstore" set "$key" ConfDirectory "$home/conf"
"$home/qxrelay" -i
while read -r file version; do
  "$home/qxstore" set "$key\\Installed" "$file" "$version"
done <"$build/versions.txt"

trap - $endings
# Before the user removes the store: a message that an older release had learnt is known only there.
"$home/qxfolders" update || echo "What was learnt before may be learnt once more." >&2
