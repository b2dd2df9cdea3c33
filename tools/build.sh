# Sourced by ./run and ./test: installs the packages that are missing (on Debian), then builds into build/.
# Usage: . tools/build.sh   (expects the project's folder as current folder)

# Prints those packages of packages.txt that aren't installed.
missing_packages() {
  local wanted installed
  wanted=$(grep -v '^#' packages.txt | sort)  # without comments
  # dpkg-query prints lines such as "libpng-dev:amd64 installed". This keeps the names, without the architecture.
  installed=$(dpkg-query -W -f '${binary:Package} ${db:Status-Status}\n' 2>/dev/null |
    sed -n 's/^\([^: ]*\)[^ ]* installed$/\1/p' | sort -u)
  comm -23 <(echo "$wanted") <(echo "$installed")  # lines that are only in the first list
}

install_packages() {
  command -v apt-get >/dev/null || return 0  # other systems name their packages differently
  local packages
  packages=$(missing_packages)
  [ -n "$packages" ] || return 0
  echo "Installing missing packages:" $packages

  local as_root=()  # empty if the user is root already
  if [ "$(id -u)" -ne 0 ]; then
    as_root=(sudo)
  fi
  "${as_root[@]}" apt-get update -qq
  "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $packages >/dev/null
}

# The arguments go to `cmake --build`, such as: --target game
build_morvane() {
  install_packages
  if [ ! -f build/build.ninja ]; then
    # Sets up the build folder. The messages are only shown if this fails.
    if ! cmake --preset default >build.log 2>&1; then
      cat build.log
      return 1
    fi
  fi
  rm -f build.log
  cmake --build build "$@"
}

# Builds the programs that ./run starts, unless a game is running or the build folder is read-only. File descriptor 7
# is the build folder. Running games have a shared lock on it, and a build has an exclusive one. Afterwards, this process
# has a shared lock.
build_game() {
  # Waits a little for the exclusive lock, since a game server ends a moment after its last game.
  until flock -w 0.7 7; do
    if flock -n -s 7; then  # a game is running
      [ -x build/morvane ] || break  # the program is missing, so it has to be built anyway
      echo "Another game is running, so this one starts without a rebuild. Close all games to rebuild."
      return
    fi
    echo "Another ./run is building the game; waiting for it."
    flock -s 7
  done

  local read_only_file
  read_only_file=$(find build ! -type l ! -writable -print -quit)  # the first one, if any
  if [ -x build/morvane ] && [ -n "$read_only_file" ]; then
    echo "No write access to $read_only_file, so the game starts without a rebuild."
  else
    build_morvane --target game 7>&-  # no program that it starts may keep the lock
  fi
  flock -s 7
}
