#!/usr/bin/env bash
# Runs a script with the packages' own Node.js, which it installs first where it is missing.
set -euo pipefail
root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd -P)
source "$root/dev/prepare.sh"
prepare "$root"
exec "$root/node_modules/.bin/node" "$@"
