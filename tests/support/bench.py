"""Figures of benchmarks, as tests/support/bench.h reports them."""
import glob
import time


def processor_share(unit, seconds, name=None):
    """The part of a core that the unit takes, or its tasks of one name."""

    def used():
        if name is None:  # with those of tasks that have ended
            return time.clock_gettime(~unit.process.pid << 3 | 2)
        seconds = 0
        for task in glob.glob(f"/proc/{unit.process.pid}/task/*"):
            with open(f"{task}/schedstat") as file, open(f"{task}/comm") as own_name:
                if own_name.read().strip() == name:
                    seconds += int(file.read().split()[0]) / 1e9
        return seconds

    before = used()
    time.sleep(seconds)
    return (used() - before) / seconds


def at_most(name, measured, reach):
    print(f"bench {name} {measured:.3g} {reach} {'ok' if measured <= reach else 'short'}")


def at_least(name, measured, reach):
    print(f"bench {name} {measured:.3g} {reach} {'ok' if measured >= reach else 'short'}")
