#!/usr/bin/python3
"""A random month on one unit in some minutes, and what must hold after it: whatever was answered with OK is there,
whole, and the right one. `make month SEED=7` plays one; or, after a build:

    tests/month/play.py build/karto 7                     40 acts, drawn from the number 7
    tests/month/play.py build/karto 7 --pair              with a second unit
    tests/month/play.py build/karto 7 --acts 3,7,12       only these of them: how the cause of a violation is found
    tests/month/play.py build/karto 7 --do "card door_1 cut wait_5"       acts by name

It tells each act as it comes, and what the unit answered; what doesn't hold stands behind VIOLATION. Look first whether
the fault isn't the model's: it knows less than the unit. `--log FOLDER` keeps what the units said."""
import argparse
import os
import random
import re
import sys
import time
import traceback

sys.path.insert(0, os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
from support import networks

arguments = argparse.ArgumentParser()
arguments.add_argument("program")
arguments.add_argument("seed", type=int)
arguments.add_argument("--pair", action="store_true")
arguments.add_argument("--acts")
arguments.add_argument("--do")
arguments.add_argument("--count", type=int, default=40)
arguments.add_argument("--stretch", type=int, default=10, help="after how many acts the site comes to rest")
arguments.add_argument("--log")
options = arguments.parse_args()
networks.enter()

from month import acts, holds
from month.premises import Site

BEGIN = time.time()


def say(*what):
    print(f"{time.time() - BEGIN:7.1f}", *what, flush=True)


def plan():
    """Numbers and names: an act is the same with others left out."""
    if options.do:
        return list(enumerate(options.do.split()))
    table = acts.ACTS | (acts.WITH_OTHER_UNIT if options.pair else {})
    drawer = random.Random(options.seed)
    drawn = drawer.choices(list(table), [often for often, _ in table.values()], k=options.count)
    chosen = map(int, options.acts.split(",")) if options.acts else range(options.count)
    return [(number, drawn[number]) for number in chosen]


def do(site, number, name):
    chance = random.Random(options.seed * 1000 + number)
    name, _, value = re.fullmatch(r"([a-z_]+?)(_(-?\d+))?", name).groups()
    try:
        if value and name == "door":
            answer = acts.move_contact(site, int(value))
        elif value and name == "clock":
            answer = acts.clock(site, chance, int(value))
        elif value:
            answer = time.sleep(int(value))
        else:
            answer = (acts.ACTS | acts.WITH_OTHER_UNIT)[name][1](site, chance)
    except (OSError, EOFError) as error:
        answer = repr(error)
        site.violation(f"no answer to {name}")
    say(f"{number:3} {name}: {answer}")
    time.sleep(chance.choice([0, 0, 0.2, 0.5, 1, 3]))


def check(site, table):
    for why, check_it in table:
        for violation in check_it(site):
            site.violation(f"{why}: {violation}")


def keep_logs(site):
    os.makedirs(options.log, exist_ok=True)
    for name, text in ("unit", site.said + site.unit.text), ("other", site.other.text if site.other else ""):
        with open(os.path.join(options.log, f"{options.seed}.{name}"), "w") as file:
            file.write(text)


site = Site(os.path.abspath(options.program), options.seed, options.pair, say)
say("seed", options.seed, "records", "videos on" if site.has_video else "on", site.layout)
try:
    site.set_up()
    steps = plan()
    for done, (number, name) in enumerate(steps, 1):
        do(site, number, name)
        if done % options.stretch == 0 or done == len(steps):
            holds.rest(site)
            check(site, holds.HOLDS)
    check(site, [("the month's end", holds.month_ends)])
except Exception:  # whatever it is, the month tells how far it came
    site.violation("the month broke off: " + traceback.format_exc())
if options.log:
    keep_logs(site)
say("violations:", len(site.violations))
sys.exit(bool(site.violations))
