// Sound between machines, by itself: RTP to port 2074 and what is said about it to port 2075, both
// ways. A session is somebody to whom this unit sends a channel; one machine may have several.
#pragma once

#include "net/sockets/sockets.h"
#include "web/realms/realms.h"

#include <cstdint>
#include <optional>
#include <span>

struct sound_session {
    ip_address peer{};
    int channel = 0;
    // Who asked for it, and gets nothing any more once he has lost his right.
    std::optional<realm_visit> listener = std::nullopt;
    // It sends what it is given, at the pace of its times, in place of what the channel hears.
    bool is_fed = false;
};

// Starts the tasks that wait for other machines.
void sound_sessions_start();

// Its number, or -1 when there is no room.
int sound_session_open(const sound_session &wanted);
void sound_session_feed(int number, std::span<const std::uint8_t> record); // with its aud_header
void sound_session_close(int number);
