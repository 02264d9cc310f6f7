#!/bin/sh
# What the program's options do, and what it says to wrong ones.
set -u
program=$1
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
failed=0

# expect CODE TEXT arguments...: the exit code, and a text that the output holds
expect() {
    code=$1 text=$2
    shift 2
    output=$("$program" "$@" 2>&1 </dev/null)
    got=$?
    if [ $got != "$code" ] || ! printf %s "$output" | grep -qF -- "$text"; then
        echo "karto $*: exit code $got, expected $code with \"$text\":"
        echo "$output"
        failed=1
    fi
}

expect 0 "Karto 1." --version
expect 0 "--port-offset N" --help
expect 2 "unrecognized option" --colour
expect 2 "unexpected \"start\"" start
expect 2 "requires an argument" --home
expect 2 "0 to 60000, not \"80x\"" --port-offset 80x
expect 2 "0 to 60000" --port-offset 60001
expect 2 "none.ini: can't be read" --home "$folder" --machine "$folder/none.ini"
echo "[board" >"$folder/broken.ini"
expect 2 "broken.ini, line 1" --home "$folder" --machine "$folder/broken.ini"
expect 2 "Not a directory" --home "$folder/broken.ini/home"
exit $failed
