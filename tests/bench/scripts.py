#!/usr/bin/env python3
"""What recording loses beside four scripts that never end."""
import os
import sys
import time

sys.path.insert(0, os.path.join(os.path.dirname(__file__), ".."))
from support.bench import at_least
from support.recorded import pictures_a_second
from support.telnet import start_console
from support.unit import Unit

SECONDS = 20

unit = Unit(sys.argv[1])
console = start_console(unit)
with open(unit.path("nvd0/endless.c"), "w") as script:
    # They end when the setting says so, and meanwhile never wait.
    script.write("int main(void)\n{\n    char text[80];\n    int i;\n"
                 "    do {\n        for (i = 0; i < 100000; ++i) ;\n"
                 '        getsysvar("user_data", text);\n'
                 '    } while (strcmp(text, "go") == 0);\n    return 0;\n}\n')


def recorded():
    """Pictures a second, from now on."""
    time.sleep(5)
    begin = time.time() * 1000
    time.sleep(SECONDS + 3)  # the last ones have to get to the drive
    return pictures_a_second(unit, begin, begin + SECONDS * 1000)


rates = {True: 0, False: 0}
for beside in (False, True, True, False):
    console.choose(user_data="go" if beside else "stop")
    running = console.run("threads").count("QNC:endless")
    for _ in range(4 - running if beside else 0):
        console.run("qncexec /nvd0/endless.c")
    if beside:
        unit.expect(console.run("threads").count("QNC:endless") == 4, "they don't run")
    rates[beside] += recorded()
print(f"{rates[False] / 2:.2f} pictures a second without, {rates[True] / 2:.2f} with")
at_least("recorded_beside_scripts", rates[True] / rates[False], 0.99)
