#!/usr/bin/env bash
# install_highs.sh: installs HiGHS, the solver for integer models, if it is missing. Debian 13 has a package. Debian 12
# has none, so Debian 13's source package is built there: for the whole machine as root, else for this folder alone.
set -euo pipefail
here=$(dirname "$(readlink -f "$0")")
cd "$here/.."
exec </dev/null >&2

prefix=$PWD/build/highs
PKG_CONFIG_PATH=$prefix/lib/pkgconfig:${PKG_CONFIG_PATH-} pkg-config --exists 'highs >= 1.10' && exit
[ "$(. /etc/os-release && echo "${VERSION_CODENAME-}")" = bookworm ] || exec scripts/install.sh libhighs-dev
[ "$(id -u)" -ne 0 ] || prefix=/usr/local
scripts/install.sh dpkg-dev

mkdir -p build
folder=$(mktemp -d "$PWD/build/highs.XXXXXX")
trap 'rm -rf "$folder"' EXIT
cd "$folder"

# download MIRROR: with a list of sources of its own, so that those of the machine stay as they are. Its proxies and
# passwords count, and Debian's signature is checked as always.
download() {
  rm -rf lists archives highs*
  mkdir -p lists/partial archives/partial
  cat >debian.sources <<END
Types: deb-src
URIs: $1
Suites: trixie
Components: main
Signed-By: /usr/share/keyrings/debian-archive-keyring.gpg
END
  local apt=(apt-get -qq -o APT::Sandbox::User="$(id -un)" -o Dir::Etc::SourceList="$folder/debian.sources"
    -o Dir::Etc::SourceParts=/dev/null -o Dir::State::Lists="$folder/lists" -o Dir::Cache="$folder")
  "${apt[@]}" --error-on=any update && "${apt[@]}" source highs
}

# Where the machine has its own packages from comes first: it may reach nothing else.
mirrors=$(apt-get indextargets --format '$(REPO_URI)' 'Created-By: Packages' 'Codename: bookworm' 'Origin: Debian')
for mirror in $(sort -u <<<"$mirrors") http://deb.debian.org/debian/; do
  if download "$mirror" >>download.log 2>&1; then break; fi
done
if ! [ -d highs-*/ ]; then
  cat download.log
  echo "HiGHS, which solves integer models, could not be downloaded. Try again when Debian's packages can be reached, or"
  echo "install HiGHS 1.10 into /usr/local yourself."
  exit 1
fi

CC=gcc CXX=g++ cmake -G Ninja -S highs-*/ -B build -DCMAKE_BUILD_TYPE=Release -DCMAKE_INSTALL_PREFIX="$prefix" \
  -DCMAKE_INSTALL_LIBDIR=lib -DBUILD_TESTING=OFF -DBUILD_EXAMPLES=OFF -DZLIB=OFF >/dev/null
ninja -C build | "$here/show_progress.sh" "Building HiGHS, which solves integer models; that is done once."
cmake --install build >/dev/null
