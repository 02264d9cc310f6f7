#!/bin/sh
# build.sh FOLDER [CMake options] [-- targets]: sets up what is missing, then builds with every core.
# The program alone needs no test packages.
set -eu
cd "$(dirname "$0")/.."
folder=$1
shift
options=
while [ $# -gt 0 ] && [ "$1" != -- ]; do
    options="$options $1"
    shift
done
[ $# -eq 0 ] || shift
if [ "$*" = karto ]; then
    tools/setup.sh
    must_know=karto
else
    # shellcheck disable=SC2046
    tools/setup.sh $(cat tools/test-packages.txt)
    must_know=test_support
fi
# shellcheck disable=SC2086
grep -qs "$must_know" "$folder/build.ninja" || cmake -S . -B "$folder" -G Ninja $options >/dev/null
exec ninja -C "$folder" --quiet "$@"
