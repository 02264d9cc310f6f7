#!/bin/sh
# docs.sh PROGRAM: writes the pages that come from the program itself.
set -eu
cd "$(dirname "$0")/.."
program=$1
home=$(mktemp -d)
trap 'rm -rf "$home"' EXIT

# list FOLDER PAGE: the settings of the machine in that folder.
list() {
    "$program" --home "$home/$1" --port-offset 30000 --list-settings "$2" </dev/null \
        >"$home/log" 2>&1 || {
        tail "$home/log"
        exit 1
    }
}

list default docs/settings.md

# What only units with an image sensor have, each name once.
sensors=$(sed -n 's/^    {"\(.*\)", .*_lens},$/\1/p' cameras/frontend/drivers.h)
for sensor in ${sensors:?}; do
    mkdir "$home/$sensor"
    sed "s/^front_end = .*/front_end = $sensor/" "$home/default/machine.ini" \
        >"$home/$sensor/machine.ini"
    list "$sensor" "$home/$sensor.md"
done
{
    printf '\n## Units with an image sensor\n\n'
    grep -m 2 '^| name\|^|---' docs/settings.md
    awk -F'`' 'FNR == NR { known[$2]; next } /^\| `/ && !($2 in known) { known[$2]; print }' \
        docs/settings.md "$home"/*.md | sort
} >"$home/more"
cat "$home/more" >>docs/settings.md
echo "wrote docs/settings.md"
