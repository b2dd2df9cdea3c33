# Sourced by ./run and ./test: installs the packages that are missing (on Debian and Ubuntu), then builds into build/.
# Usage: . tools/build.sh   (expects the project's folder as current folder)

# Fails if a character in the folder's path prevents a build, and warns if one makes it slow, or the folder's drive.
check_path() {
  local forbidden='[][#<>|;"\]'  # CMake can't build in paths with these characters
  if [[ $PWD =~ $forbidden ]]; then
    echo "Please rename the folder: because of the ${BASH_REMATCH[0]} in \"$PWD\", the game can't be built there."
    return 1
  fi

  local unreadable="['&*?^\`]"  # ninja can't read paths with these characters in lists of dependencies
  if [[ $PWD =~ $unreadable ]]; then
    echo "Please rename the folder: because of the ${BASH_REMATCH[0]} in \"$PWD\", each start compiles everything again."
  fi

  # The file system 9p, by which WSL accesses the drives of Windows, such as /mnt/c
  if [ "$(stat -f -c %T .)" = v9fs ]; then
    echo "Please copy the folder to your Linux home folder: on a drive of Windows, the build is slow and can fail."
  fi
}

# Prints those packages of packages.txt that aren't installed.
missing_packages() {
  local wanted installed
  wanted=$(grep -v '^#' packages.txt)  # without comments
  # dpkg-query prints lines such as "libpng-dev:amd64 installed". This keeps the names, without the architecture.
  installed=$(dpkg-query -W -f '${binary:Package} ${db:Status-Status}\n' 2>/dev/null |
    sed -n 's/^\([^: ]*\)[^ ]* installed$/\1/p')
  # Prints the wanted lines that aren't among the installed ones. grep fails if there are none.
  grep -vxF -f <(echo "$installed") <(echo "$wanted") || true
}

install_packages() {
  command -v apt-get >/dev/null || return 0  # other systems name their packages differently
  local packages
  packages=$(missing_packages | xargs)
  [ -n "$packages" ] || return 0
  echo "Installing missing packages, which can take some minutes: $packages"

  # `update` fails if one of the system's sources isn't available, such as a DVD. The others are usually enough.
  local commands="apt-get update -qq; "
  # Waits up to 600 s while the system installs its own updates.
  commands+="DEBIAN_FRONTEND=noninteractive apt-get -o DPkg::Lock::Timeout=600 "
  commands+="install -y -qq --no-install-recommends $packages"
  if [ "$(id -u)" -eq 0 ]; then
    sh -c "$commands" >/dev/null
  elif sudo true; then
    sudo sh -c "$commands" >/dev/null
  else
    echo "You may not use sudo. This command installs the packages with root's password:"
    echo "su - -c '$commands'"
    return 1
  fi
}

# Prints a value that CMake has stored in the build folder.
cached() {
  sed -n "s/^$1:INTERNAL=//p" build/CMakeCache.txt
}

# Sets up the build folder if necessary. It contains absolute paths, so it has to be set up again after the project's folder
# was moved or copied, or after an upgrade of the system has replaced CMake.
set_up_build() {
  mkdir -p build  # if the project's folder is read-only, this says so
  # ZIP files have no time zone, so unpacked files can have a date in the future, with which ninja fails. Files that are
  # older than the build folder keep theirs: on a network drive whose clock is ahead, everything would be compiled again.
  find . -path ./build -prune -o -type f -newer build -newermt now -exec touch {} + 2>/dev/null || true

  if [ -f build/build.ninja ]; then
    # -ef: is the same folder as
    if [ "$(cached CMAKE_HOME_DIRECTORY)" -ef . ] && [ -d "$(cached CMAKE_ROOT)" ]; then return; fi
  fi

  # CMake creates build.ninja last, so the next start tries again if CMake fails.
  rm -rf build/build.ninja build/CMakeCache.txt build/CMakeFiles
  local messages  # only shown if this fails
  if messages=$(cmake --preset default 2>&1); then return; fi
  echo "$messages"
  command -v apt-get >/dev/null || echo "docs/other-systems.md lists the packages that the game needs."
  return 1
}

# Prints how many compilers may run at the same time: one for each processor, if each has 1 GB of free memory.
count_compilers() {
  local processors gigabytes limit
  processors=$(nproc)
  gigabytes=$(awk '/^MemAvailable:/ { print int($2 / 1000000) }' /proc/meminfo)
  # A container's memory limit in bytes, or "max". Older systems have the second file instead, and others have neither.
  limit=$(cat /sys/fs/cgroup/memory.max /sys/fs/cgroup/memory/memory.limit_in_bytes 2>/dev/null) || true
  if [[ $limit =~ ^[0-9]+$ ]]; then
    local allowed=$((limit / 1000000000 - 1))  # 1 GB less, since `bake` needs more than a compiler
    if ((allowed < gigabytes)); then gigabytes=$allowed; fi
  fi
  if ((gigabytes < 1)); then gigabytes=1; fi
  echo $((gigabytes < processors ? gigabytes : processors))
}

# The arguments go to `cmake --build`, such as: --target game
build_morvane() {
  check_path
  # File descriptor 6 is the folder src. Its lock prevents two builds at once.
  flock -n 6 || { echo "Another ./run or ./test is building; waiting for it."; flock 6; }
  install_packages
  set_up_build
  cmake --build build -j "$(count_compilers)" "$@" 6>&-  # no program that it starts may keep the lock
} 6<src

# Builds the programs that ./run starts, unless a game is running or the build folder is read-only. File descriptor 7
# is the build folder. Running games have a shared lock on it, and a build has an exclusive one. Afterwards, this process
# has a shared lock.
build_game() {
  # Waits a little for the exclusive lock, since a game server ends a moment after its last game.
  until flock -w 1 7; do  # whole seconds, because some languages write 0.7 as 0,7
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
    # After `sudo ./run`, the build folder belongs to root. The owner (-O) of the project's folder can change that.
    if [ -O . ] && [ -w . ]; then echo "This command corrects it: sudo chown -R $(id -un) ${PWD@Q}/build"; fi
  else
    build_morvane --target game 7>&-  # no program that it starts may keep the lock
    # Otherwise, a power cut soon after an update could leave empty files, which the next build wouldn't notice.
    sync -f build 7>&- &>/dev/null &  # no start waits for it, and it mustn't keep the lock
  fi
  flock -s 7
}
