# Sourced by ./run and ./test: installs what is missing and builds. Silent when there is nothing to do.

packages=(
  # the program
  g++ cmake ninja-build mold ccache pkg-config
  libgtkmm-4.0-dev libsqlitecpp-dev libexpected-dev libfmt-dev libhowardhinnant-date-dev nlohmann-json3-dev
  libcurl4-openssl-dev libssl-dev libqrencode-dev libargon2-dev libqpdf-dev liblcms2-dev zlib1g-dev
  libwebkitgtk-6.0-dev tesseract-ocr tesseract-ocr-deu tesseract-ocr-fra
  ca-certificates xdg-utils adwaita-icon-theme librsvg2-common heif-gdk-pixbuf fonts-dejavu-core fonts-liberation2
  sqlite3
  # its tests
  libgtest-dev xvfb xauth libxtst-dev openssl locales zbar-tools clang-format qpdf poppler-utils libxml2-utils unzip dbus
)

install_packages() {
  local missing
  missing=$(comm -23 <(printf '%s\n' "${packages[@]}" | sort) \
    <(dpkg-query -W -f '${db:Status-Status} ${Package}\n' | sed -n 's/^installed //p' | sort))
  [ -z "$missing" ] && return
  local as_root=()
  if [ "$(id -u)" != 0 ]; then
    as_root=(sudo)
    if ! command -v sudo >/dev/null || ! sudo -v; then
      echo "Some packages are missing, and only root may install them. Let root run this once:" >&2
      echo "  apt-get update && apt-get install --no-install-recommends ${missing//$'\n'/ }" >&2
      echo "Then start this again as yourself, not as root." >&2
      exit 1
    fi
  fi
  echo "Installing: ${missing//$'\n'/ }" >&2
  {
    "${as_root[@]}" apt-get update -qq
    # Behind sudo, which passes no variables on.
    # shellcheck disable=SC2086
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $missing
  } >&2
}

# build PRESET FOLDER TARGET...: the progress goes to standard error.
build() {
  local preset=$1 folder=$2 said
  shift 2
  # A folder that was copied, moved or renamed still names its old place.
  if [ ! -f "$folder/build.ninja" ] || ! grep -qxF "CMAKE_HOME_DIRECTORY:INTERNAL=$root" "$folder/CMakeCache.txt"; then
    said=$(cd "$root" && cmake --preset "$preset" --fresh 2>&1) || { echo "$said" >&2; exit 1; }
  fi
  ninja -C "$folder" "$@" | sed -u '/Entering directory\|Re-checking globbed\|no work to do/d' >&2
}

install_packages
