#pragma once

#include "platform/kernel/kernel.h"
#include "runtime/commands/commands.h"
#include "sysvars/registry/sysvars.h"
#include "telemetry/frontend/frontend.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

namespace telemetry_frontend {

inline constexpr char local_pipe[] = "/tool/spipe/tlm";
inline constexpr char network_pipe[] = "/tool/pipe/tlm";

// The last key of a keyboard that goes away: what it moves stops.
inline constexpr char end_of_keys = 4;

extern sv_int udp_port;      // "telm_port"
extern sv_int proxy_timeout; // "telm_proxy_timeout", seconds

// What is known of each of the last 256 peers. A new one takes the place of whoever has been silent
// longest, of the address that has the most: a program that sends each key from a port of its own
// pushes out nobody else. For one thread.
template <typename Peer> class peer_table {
  public:
    // Its number. `is_new` when its record has to begin afresh.
    int find(std::uint32_t address, int port, bool &is_new) {
        const auto known = std::ranges::find_if(entries_, [=](const entry &each) {
            return each.used_ms >= 0 && each.address == address && each.port == port;
        });
        is_new = known == entries_.end();
        entry &found = is_new ? find_place() : *known;
        found.address = address;
        found.port = port;
        found.used_ms = kernel::now_ms();
        return static_cast<int>(&found - entries_.data());
    }
    Peer &at(int number) { return entries_[static_cast<std::size_t>(number)].peer; }
    void forget(int number) { entries_[static_cast<std::size_t>(number)].used_ms = -1; }
    template <typename Work> void for_each(Work work) {
        for (entry &each : entries_)
            if (each.used_ms >= 0) work(each.peer);
    }

  private:
    struct entry {
        std::uint32_t address = 0;
        int port = 0;
        std::int64_t used_ms = -1;
        Peer peer{};
    };
    entry &find_place() {
        entry *found = nullptr;
        std::pair<std::ptrdiff_t, std::int64_t> least;
        for (entry &each : entries_) {
            if (each.used_ms < 0) return each;
            const std::pair rank(-std::ranges::count(entries_, each.address, &entry::address),
                                 each.used_ms);
            if (found != nullptr && rank >= least) continue;
            found = &each;
            least = rank;
        }
        return *found;
    }

    std::array<entry, 256> entries_{};
};

void run_keys(std::intptr_t, void *);    // "TLM_IO"
void run_network(std::intptr_t, void *); // "TELEM"
void add_commands();
int wait_for_key(int socket);          // of the calling thread's console, or tn_gone
int remote_shell(tn_session *session); // TELEM_SH

} // namespace telemetry_frontend
