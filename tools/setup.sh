# What ./play and ./test share: the list of packages, their installation, and the build.

packages_to_play=(
  g++ cmake ninja-build pkg-config
  libsdl2-dev libgl-dev
  libfreetype-dev libpng-dev libjpeg-dev libgif-dev
  zlib1g-dev libbz2-dev libjson-c-dev libzip-dev
  libvorbisidec-dev libbox2d-dev libcurl4-openssl-dev
  libavformat-dev libavcodec-dev libswscale-dev libswresample-dev
  fonts-dejavu-core
)
# They bring 300 MB along, and bat-and-ball uses neither.
packages_for_other_games=(zenity xdg-utils)
packages_to_test=(
  "${packages_to_play[@]}"
  ccache mold
  libgtest-dev libgmock-dev libssl-dev
  vkd3d-compiler spirv-cross
  xvfb xdotool ffmpeg fonts-dejavu-extra xfonts-base
  libbenchmark-dev liblua5.4-dev libsdl2-mixer-dev
)

say() { printf '\n== %s\n' "$*"; }

missing_packages() {
  local package there
  # Another one may provide it under the name that all systems know.
  there=$(dpkg-query -W -f='${db:Status-Status} ${Package} ${Provides}\n' | grep '^installed' | tr -s ',\n' ' ')
  for package in "$@"; do
    [[ $there == *" $package "* ]] || printf '%s ' "$package"
  done
}

apt_install() {
  say "Installing $*"
  export DEBIAN_FRONTEND=noninteractive
  apt-get update -q </dev/null || say "The package lists could not be renewed; going on with the old ones"
  # A new machine is often just updating itself: wait for that.
  apt-get install -q -y --no-install-recommends -o DPkg::Lock::Timeout=600 "$@" </dev/null
}

# install_packages NAME...: installs those that are missing. Without root it names them and ends the script.
install_packages() {
  if ! command -v dpkg-query >/dev/null; then
    say "This is not a Debian system, so nothing is installed. What the build needs, by its Debian names:"
    echo "$*"
    return
  fi
  local missing
  read -ra missing <<<"$(missing_packages "$@")"
  [ ${#missing[@]} = 0 ] && return
  if [ "$(id -u)" != 0 ]; then
    say "Some packages are missing. Please install them, then start this again:"
    echo "sudo apt-get install ${missing[*]}"
    exit 1
  fi
  apt_install "${missing[@]}"
}

# offer_packages USE NAME...: the same for what can be done without.
offer_packages() {
  command -v dpkg-query >/dev/null || return 0
  local missing use=$1
  read -ra missing <<<"$(missing_packages "${@:2}")"
  [ ${#missing[@]} = 0 ] && return
  [ "$(id -u)" = 0 ] && apt_install "${missing[@]}" && return
  say "Going on without $use. For them:"
  echo "sudo apt-get install ${missing[*]}"
}

# build PRESET [TARGET...]: builds the named targets, or everything.
build() {
  local preset=$1
  shift
  say "Building ($preset)"
  local foreign
  foreign=$(find build ! -user "$(id -u)" ! -writable -print -quit 2>/dev/null) || true
  if [ -n "$foreign" ]; then
    echo "$foreign belongs to $(stat -c %U "$foreign"), who has built here before. To go on as $(id -un):"
    echo "sudo chown -R $(id -un) $PWD/build"
    exit 1
  fi
  cmake --preset "$preset" >/dev/null
  cmake --build --preset "$preset" ${1:+--target "$@"}
}
