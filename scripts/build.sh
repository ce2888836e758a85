# Sourced by ./run, ./test and .ci/run: installs what is missing and builds a preset.

say() { printf '%s\n' "$*" >&2; }

# install_packages LIST...
install_packages() {
  local missing
  missing=$(comm -23 <(sort -u "$@") \
                     <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' | sed -n 's/^installed //p' | sort -u))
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
  "${as_root[@]}" apt-get update -qq &&
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $missing >&2 || {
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
  local fresh=
  lies_in_place "build/$preset" || fresh=--fresh
  cmake $fresh --preset "$preset" -DCMAKE_COMPILE_WARNING_AS_ERROR="${WARNINGS_ARE_ERRORS:-OFF}" >/dev/null || return 1
  cmake --build --preset "$preset" ${@:+--target "$@"}
}
