#!/bin/sh
# docs.sh PROGRAM: writes the pages that come from the program itself.
set -eu
cd "$(dirname "$0")/.."
home=$(mktemp -d)
trap 'rm -rf "$home"' EXIT
"$1" --home "$home" --port-offset 30000 --list-settings docs/settings.md </dev/null >"$home/log" 2>&1 || {
    tail "$home/log"
    exit 1
}
echo "wrote docs/settings.md"
