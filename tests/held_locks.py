#!/usr/bin/env python3
"""In `for (auto &each : table.lock()->list)` the lock is free again before the loop begins. It is held
by `for (const auto all = table.lock(); auto &each : all->list)`."""
import pathlib
import re
import sys

root = pathlib.Path(__file__).resolve().parent.parent
loop = re.compile(r"\bfor \([^;{}]*?[^:]:[^:;{}][^;{}]*?\block\(\)(->|\))")
found = [f"{path.relative_to(root)}: {match.group(0)}"
         for folder in sorted(root.iterdir()) if folder.is_dir() and folder.name[:5] != "build"
         for path in folder.rglob("*.cpp") for match in loop.finditer(path.read_text())]
sys.exit("\n".join(found) or 0)
