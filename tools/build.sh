# Sourced by ./run and ./test: installs the packages that are missing, then builds into build/.
# Usage: . tools/build.sh   (expects the project's folder as current folder)

missing_packages() {
  local wanted installed
  wanted=$(grep -v '^#' packages.txt | sort)
  # The list names each package once, so what dpkg knows as installed drops out.
  installed=$(dpkg-query -W -f '${binary:Package} ${db:Status-Status}\n' 2>/dev/null |
    sed -n 's/^\([^: ]*\)[^ ]* installed$/\1/p' | sort -u)
  comm -23 <(echo "$wanted") <(echo "$installed")
}

install_packages() {
  local packages as_root=()
  packages=$(missing_packages)
  [ -n "$packages" ] || return 0
  echo "Installing:" $packages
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
