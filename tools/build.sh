#!/bin/sh
# build.sh FOLDER [CMake options] [-- targets]: sets up what is missing, then builds with every core.
set -eu
cd "$(dirname "$0")/.."
tools/setup.sh
folder=$1
shift
options=
while [ $# -gt 0 ] && [ "$1" != -- ]; do
    options="$options $1"
    shift
done
[ $# -eq 0 ] || shift
# shellcheck disable=SC2086
[ -f "$folder/build.ninja" ] || cmake -S . -B "$folder" -G Ninja $options >/dev/null
exec ninja -C "$folder" --quiet "$@"
