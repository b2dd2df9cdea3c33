# Sourced by ./run and ./test: installs the packages that are missing (on Debian), then builds into build/.
# Usage: . tools/build.sh   (expects the project's folder as current folder)

missing_packages() {
  local wanted installed
  wanted=$(grep -v '^#' packages.txt | sort)
  # One name a line, without the architecture
  installed=$(dpkg-query -W -f '${binary:Package} ${db:Status-Status}\n' 2>/dev/null |
    sed -n 's/^\([^: ]*\)[^ ]* installed$/\1/p' | sort -u)
  comm -23 <(echo "$wanted") <(echo "$installed")
}

install_packages() {
  command -v apt-get >/dev/null || return 0  # other systems name their packages differently
  local packages as_root=()
  packages=$(missing_packages)
  [ -n "$packages" ] || return 0
  echo "Installing missing packages:" $packages
  if [ "$(id -u)" -ne 0 ]; then
    as_root=(sudo)
  fi
  "${as_root[@]}" apt-get update -qq
  "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $packages >/dev/null
}

build_morvane() {
  install_packages
  [ -f build/build.ninja ] || cmake --preset default >build.log 2>&1 || { cat build.log; return 1; }
  rm -f build.log
  cmake --build build "$@"
}

# Builds the programs that ./run starts, unless a game is running or the build folder is read-only. File descriptor 7
# is the build folder; it has a shared lock on it afterwards.
build_game() {
  local closed
  until flock -w 0.7 7; do  # waits, since a game server ends a moment after its last game
    if flock -n -s 7; then
      [ -x build/morvane ] || break
      echo "Another game is running, so this one starts without a rebuild. Close all games to rebuild."
      return
    fi
    echo "Another ./run is building the game; waiting for it."
    flock -s 7
  done
  closed=$(find build ! -type l ! -writable -print -quit)
  if [ -x build/morvane ] && [ -n "$closed" ]; then
    echo "No write access to $closed, so the game starts without a rebuild."
  else
    build_morvane --target game 7>&-  # no program that it starts may keep the lock
  fi
  flock -s 7
}
