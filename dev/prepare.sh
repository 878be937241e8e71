# Sourced by ./start and ./test: installs what this machine lacks. With all in place it only looks.
# Expects $root, the folder of the repository.

# What to look for (a program or a file), and the Debian package that brings it.
needs=(npm:npm ffmpeg:ffmpeg vips:libvips-tools)
if [[ $OSTYPE == linux* ]]; then
  needs+=(chromium:chromium Xvfb:xvfb zenity:zenity xdg-open:xdg-utils gio:libglib2.0-bin)
  needs+=(flock:util-linux setpriv:util-linux)
fi
if command -v apt-get >/dev/null; then
  fonts=/usr/share/fonts
  needs+=(
    chromium-headless-shell:chromium-headless-shell
    "$fonts/truetype/liberation/LiberationSans-Regular.ttf:fonts-liberation"
    "$fonts/opentype/noto/NotoSansCJK-Regular.ttc:fonts-noto-cjk"
    "$fonts/truetype/noto/NotoColorEmoji.ttf:fonts-noto-color-emoji"
  )
fi

find_missing() {
  missing=()
  local need
  for need in "${needs[@]}"; do
    case ${need%:*} in
      /*) [ -e "${need%:*}" ] ;;
      *) command -v "${need%:*}" >/dev/null ;;
    esac || missing+=("${need#*:}")
  done
}

find_missing
if ((${#missing[@]})) && command -v apt-get >/dev/null && [ "$EUID" = 0 ]; then
  echo "Installing ${missing[*]}" >&2
  export DEBIAN_FRONTEND=noninteractive
  apt_get=(apt-get -qq -o DPkg::Lock::Timeout=600)
  # Half the lists may do; what really lacks shows in the next step.
  "${apt_get[@]}" update </dev/null >/dev/null || true
  "${apt_get[@]}" install --no-install-recommends "${missing[@]}" </dev/null >/dev/null || true
  find_missing
fi
if ((${#missing[@]})); then
  if command -v apt-get >/dev/null; then
    echo "Something is missing here. Run this, then try again: sudo apt-get install ${missing[*]}" >&2
  else
    echo "Install these first (Debian's names), then try again: ${missing[*]}" >&2
  fi
  exit 1
fi

# npm writes this file last, after each install that succeeded.
packages_fit() { [ "$root/node_modules/.package-lock.json" -nt "$root/package-lock.json" ]; }

if ! packages_fit; then
  {
    # Two starts at once: the second waits, then finds the work done.
    if command -v flock >/dev/null; then flock 9; fi
    packages_fit || (cd "$root" && npm ci --no-audit --no-fund </dev/null >&2)
  } 9<"$root/package-lock.json"
fi
