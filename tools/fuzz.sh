#!/bin/sh
# Builds the fuzz targets with clang and runs each for a minute, or for $SECONDS_EACH seconds.
set -eu
cd "$(dirname "$0")/.."
tools/setup.sh clang-16 libclang-rt-16-dev
[ -f build-fuzz/build.ninja ] || cmake -S . -B build-fuzz -G Ninja -DCMAKE_CXX_COMPILER=clang++-16 \
    -DKARTO_FUZZ=ON -DKARTO_SANITIZE=fuzzer-no-link,address,undefined >/dev/null
ninja -C build-fuzz --quiet
for program in build-fuzz/*_fuzz; do
    corpus=$(mktemp -d)
    "$program" -max_total_time="${SECONDS_EACH:-60}" -artifact_prefix=build-fuzz/ "$corpus"
    rm -rf "$corpus"
done
