"""Figures of benchmarks, as tests/support/bench.h reports them."""


def at_most(name, measured, reach):
    print(f"bench {name} {measured:.3g} {reach} {'ok' if measured <= reach else 'short'}")


def at_least(name, measured, reach):
    print(f"bench {name} {measured:.3g} {reach} {'ok' if measured >= reach else 'short'}")
