// One question to another machine, and what came of it.
#pragma once

#include "net/sockets/sockets.h"

namespace probes {

enum class means {
    echo,     // ICMP, as some systems allow it to everybody
    raw_echo, // ICMP, as root
    datagram, // to a closed UDP port
};

enum class outcome {
    answered,
    expired,     // it went as far as it was allowed to
    unreachable, // a router, or this machine, knows no way
    barred,      // somebody refuses to pass it on
    silent,
    not_sent,
};

struct result {
    outcome what = outcome::silent;
    ip_address from{}; // who said so
    double ms = 0;
};

// The best that this process may use.
means best_means();
// `hops`: how many machines it may pass.
result ask(means how, const ip_address &target, int hops, int timeout_ms);

} // namespace probes
