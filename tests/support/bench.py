"""Figures of benchmarks, as tests/support/bench.h reports them."""
import glob
import time


def processor_share(unit, seconds):
    """The part of a core that the unit takes."""

    def used():
        seconds = 0
        for task in glob.glob(f"/proc/{unit.process.pid}/task/*/schedstat"):
            with open(task) as file:
                seconds += int(file.read().split()[0]) / 1e9
        return seconds

    before = used()
    time.sleep(seconds)
    return (used() - before) / seconds


def at_most(name, measured, reach):
    print(f"bench {name} {measured:.3g} {reach} {'ok' if measured <= reach else 'short'}")


def at_least(name, measured, reach):
    print(f"bench {name} {measured:.3g} {reach} {'ok' if measured >= reach else 'short'}")
