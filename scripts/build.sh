# Sourced by the other scripts: installs what is missing, builds a preset and runs its tests.

say() { printf '%s\n' "$*" >&2; }

# missing_packages LIST...
missing_packages() {
  comm -23 <(sort -u "$@") <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' | sed -n 's/^installed //p' | sort -u)
}

# install_packages LIST...
install_packages() {
  local missing
  missing=$(missing_packages "$@")
  [ -n "$missing" ] || return 0
  local as_root=()
  if [ "$(id -u)" != 0 ]; then
    if ! command -v sudo >/dev/null; then
      say "These packages are missing, and there is no sudo to install them with:" $missing
      return 1
    fi
    as_root=(sudo)
  fi
  say "Installing" $missing
  # apt-get calls it a success when Ctrl-C has ended it half way, and sudo keeps that key from this script.
  trap 'exit 130' INT
  "${as_root[@]}" apt-get update -qq &&
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $missing >&2 &&
    missing=$(missing_packages "$@") && [ -z "$missing" ] || {
    say "Could not install:" $missing
    return 1
  }
}

# lies_in_place BUILD: false when the folder was moved, renamed or copied since CMake has written its path everywhere.
lies_in_place() { [ "$(sed -n 's/^CMAKE_CACHEFILE_DIR:INTERNAL=//p' "$1/CMakeCache.txt" 2>/dev/null)" -ef "$1" ]; }

# build PRESET [target...]
# Warnings are errors only where WARNINGS_ARE_ERRORS=ON: users have other compilers than CI.
build() {
  local preset=$1
  shift
  if [ "$(id -u)" != 0 ] && [ -n "$(find build -user root -print -quit 2>/dev/null)" ]; then
    say "What root has built, as with \"sudo ./run\", $(id -un) can't build anew. This hands it over:"
    say "  sudo chown -R $(id -un) $(printf %q "$PWD/build")"
    return 1
  fi
  local fresh=
  lies_in_place "build/$preset" || fresh=--fresh
  cmake $fresh --preset "$preset" -DCMAKE_COMPILE_WARNING_AS_ERROR="${WARNINGS_ARE_ERRORS:-OFF}" >/dev/null || return 1
  cmake --build --preset "$preset" ${@:+--target "$@"}
}

# run_tests PRESET [argument for ctest...]
# Ctrl-C ends ctest at once, and the tests before they have stopped their servers and removed their folders. Both are
# known by the folder for temporary files: dovecot clears its environment, but has the folder in its command.
run_tests() (
  # Whatever the caller has set: sockets need a short and plain path, some tests play another user, and some compare
  # the system's messages.
  umask 022
  folder=$(mktemp -d -p /tmp)
  chmod 1777 "$folder"
  clean_up() {
    trap '' INT TERM HUP
    # With the folder in its own command grep would find itself. kill fails when only other users' are left.
    while kill -KILL $(grep -lzFf - /proc/[0-9]*/{environ,cmdline} <<<"$folder" | cut -d / -f 3); do :; done 2>/dev/null
    rm -rf "$folder"
  }
  trap clean_up EXIT
  TMPDIR=$folder LC_ALL=C.UTF-8 LANGUAGE= ctest --preset "$1" --no-tests=error -j "$(nproc)" "${@:2}"
)
