// One core's two message rings, seen from the core.
#pragma once

#include "platform/dsp/protocol.h"

#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>

namespace dsp {

class core_link {
  public:
    core_link(core which, unsigned in, unsigned out) : core_(which), in_{in}, out_{out} {}

    // Takes the rings as the unit described them in the shared page.
    void open();

    std::optional<message> take();

    // From any thread. What finds no room waits here for the next `flush`: a core that waited for a
    // slot would stop taking messages, and the unit may be waiting for just that. False while
    // something waits.
    bool send(message content);
    bool flush();

  private:
    struct ring {
        unsigned number;
        std::byte *slots = nullptr;
        std::uint32_t mask = 0;

        bool open();
        std::byte *slot(std::uint32_t count) const { return slots + (count & mask) * slot_size; }
    };

    bool flush_locked();

    core core_;
    ring in_;
    bool usable_ = false;
    std::mutex sending_; // of the rest
    ring out_;
    std::deque<message> waiting_;
};

} // namespace dsp
