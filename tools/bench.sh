#!/bin/sh
# bench.sh FOLDER: runs every benchmark, one after the other, and lists the figures at the end.
set -eu
cd "$(dirname "$0")/.."
figures=$(mktemp)
trap 'rm -f "$figures"' EXIT
for program in "$1"/*_bench; do
    echo "== $(basename "$program")"
    "$program" | tee -a "$figures"
done
for scenario in tests/bench/*.py; do
    echo "== $(basename "$scenario")"
    "$scenario" "$1/karto" | tee -a "$figures"
done
echo
grep '^bench ' "$figures"
