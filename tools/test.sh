#!/bin/sh
# test.sh FOLDER: runs every test of a build folder, several at a time.
set -eu
cd "$(dirname "$0")/.."
export ASAN_OPTIONS=detect_leaks=0:abort_on_error=0
export UBSAN_OPTIONS=print_stacktrace=1
export TSAN_OPTIONS=halt_on_error=1:second_deadlock_stack=1
exec ctest --test-dir "$1" -j "$(nproc)" --timeout 600 --output-on-failure
