#!/usr/bin/env python3
"""Calls go down: a file includes headers of its own row of folders and of the rows below.

What has to come up is a callback, a queue or a registered table (docs/architecture.md). No circle joins
folders either: one of them offers a record of calls, which the others set."""
import graphlib
import pathlib
import re
import sys

ROWS = [  # from the top
    "alarms streams analytics telemetry transfer qnc basic vehicle",
    "cmd web delivery vout",
    "capture store net drives usb",
    "cameras",
    "pictures",
    "fs sysvars board",
    "runtime",
    "platform",
]
LEVEL = {folder: -row for row, folders in enumerate(ROWS) for folder in folders.split()}
GROUND = set("fs sysvars board".split())  # they may include each other

EXCEPTIONS = [  # who, what, why
    ("platform/main.cpp", "", "switches the machine on and hands over to the unit"),
    ("board/startup/", "", "its tables start every service"),
    ("board/tooldev/table.cpp", "", 'names every device under "/tool"'),
    ("platform/", "runtime/bytes/", "byte orders, which stand on nothing else"),
    ("platform/", "runtime/text/", "lists of numbers, which stand on nothing else either"),
]

root = pathlib.Path(__file__).resolve().parent.parent
include = re.compile(r'^#include "(([a-z0-9]+)/.*)"', re.MULTILINE)
between = {}  # the first include of each folder by each other one


def faults(path):
    name = path.relative_to(root).as_posix()
    own = name.split("/")[0]
    level = LEVEL[own]
    for header, folder in include.findall(path.read_text()):
        if any(name.startswith(who) and header.startswith(what) for who, what, _ in EXCEPTIONS):
            continue
        if own != folder and not {own, folder} <= GROUND:
            between.setdefault((own, folder), f"{name} includes {header}")
        if folder not in LEVEL:
            yield f"{name}: {header} is in no row of folders"
        elif LEVEL[folder] > level:
            yield f"{name}: {header} stands above it"
        elif header.startswith("platform/machine/") and level > LEVEL["board"]:
            yield f"{name}: {header} is for the board, which tells services what they need"


# Tests may try a module together with whatever they like.
sources = [
    path
    for folder in LEVEL
    for path in sorted(root.glob(f"{folder}/**/*.*"))
    if path.suffix in (".cpp", ".h") and not re.search(r"_(test|bench|fuzz)\.cpp$|/testing/", path.as_posix())
]
found = [fault for path in sources for fault in faults(path)]
graph = {}
for one, other in between:
    graph.setdefault(one, set()).add(other)
try:
    graphlib.TopologicalSorter(graph).prepare()
except graphlib.CycleError as error:
    circle = error.args[1][::-1]  # each includes the next one
    found += ["a circle; one of them offers a record of calls:"]
    found += [f"    {between[pair]}" for pair in zip(circle, circle[1:])]
print(*found, sep="\n")
sys.exit(1 if found or not sources else 0)
