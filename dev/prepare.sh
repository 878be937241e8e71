# Sourced by ./start and ./test.

# Installs what this machine lacks to run the repository in folder $1; with all in place it only
# looks. Further arguments name more needs: a program or a file, and the Debian package that has it.
prepare() {
  local root=$1
  # What is opened from a Mac's Dock finds nothing of what Homebrew has installed.
  if [[ $OSTYPE == darwin* ]]; then export PATH=$PATH:/opt/homebrew/bin:/usr/local/bin; fi
  local needs=(npm:npm ffmpeg:ffmpeg vips:libvips-tools "${@:2}")
  if [[ $OSTYPE == linux* ]]; then
    needs+=(chromium:chromium Xvfb:xvfb zenity:zenity xwininfo:x11-utils xdg-open:xdg-utils gio:libglib2.0-bin)
    needs+=(flock:util-linux setpriv:util-linux secret-tool:libsecret-tools)
  fi
  if has apt-get; then
    needs+=(
      chromium-headless-shell:chromium-headless-shell
      /usr/share/fonts/truetype/liberation/LiberationSans-Regular.ttf:fonts-liberation
      /usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc:fonts-noto-cjk
      /usr/share/fonts/truetype/noto/NotoColorEmoji.ttf:fonts-noto-color-emoji
    )
  fi

  local missing
  missing=$(packages_missing "${needs[@]}")
  if [ "$missing" ] && has apt-get && [ "$EUID" = 0 ]; then
    echo "Installing$missing" >&2
    apt_get update || true # what really lacks shows in the next step
    apt_get install --no-install-recommends $missing || true
    missing=$(packages_missing "${needs[@]}")
  fi
  if [ "$missing" ]; then
    if has apt-get; then echo "Run this first: sudo apt-get install$missing" >&2
    else echo "Install these first (by Debian's names):$missing" >&2; fi
    return 1
  fi

  packages_fit "$root" || install_packages "$root"
  link_tools "$root"
}

has() { command -v "$1" >/dev/null; }

packages_missing() {
  local need
  for need; do
    case $need in
      /*) [ -e "${need%:*}" ] ;;
      *) has "${need%:*}" ;;
    esac || printf ' %s' "${need#*:}"
  done
}

apt_get() {
  DEBIAN_FRONTEND=noninteractive apt-get -qq -o DPkg::Lock::Timeout=600 "$@" </dev/null >/dev/null
}

# npm writes this file last, after every install that succeeded.
packages_fit() { [ "$1/node_modules/.package-lock.json" -nt "$1/package-lock.json" ]; }

install_packages() {
  (
    cd "$1"
    # Of two at once the second waits, and then finds the work done.
    if has flock; then flock 9; fi
    packages_fit . || npm ci --no-audit --no-fund </dev/null >&2
  ) 9<"$1/package-lock.json"
}

# What an installed studio has of its own, and gives to agents: here it is the packages' and the computer's.
link_tools() {
  local os=linux arch=x64 root name program
  root=$(cd "$1" && pwd)
  [[ $OSTYPE != darwin* ]] || os=darwin
  [[ $HOSTTYPE != a*64 ]] || arch=arm64
  local bin=$root/vendor/$os-$arch/bin
  mkdir -p "$bin"
  for name in node ffmpeg ffprobe; do
    program=$root/node_modules/node/bin/node
    [ "$name" = node ] || program=$(command -v "$name")
    [ "$bin/$name" -ef "$program" ] || ln -sfn "$program" "$bin/$name"
  done
}
