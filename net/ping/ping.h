// Whether another machine answers, and the way to it. Works for an ordinary user, too, where Linux
// gives him no ICMP socket: then a closed UDP port of the other machine does, whose refusal counts
// as an answer. A machine that is silent there may be alive all the same.
//
// For threads, which wait meanwhile.
#pragma once

#include <cstdio>
#include <span>
#include <string>

struct ping_settings {
    int count = 1;
    int timeout_ms = 1000;       // for each answer
    int interval_ms = 1000;      // from one question to the next
    std::FILE *report = nullptr; // gets a line for each answer and a summary
    bool (*is_over)() = nullptr; // asked before each further question, such as tn_interrupted
};

// How many of the questions were answered: 0 for a machine that is down. Below 0 nobody can tell.
enum ping_failure : int {
    PING_CANT_TELL = -1,    // it may drop what we may send
    PING_UNKNOWN_HOST = -2, // its name has no address
    PING_NO_SOCKET = -3,
};
int ping_host(const char *host, const ping_settings &settings = {});

// The console's TRACEROUTE: the words behind the command. "?" explains them.
void traceroute(std::span<const std::string> arguments, std::FILE *report,
                bool (*is_over)() = nullptr);
