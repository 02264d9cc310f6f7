// What the drivers share: motion as a protocol's bits, and frames that keep a camera moving.
#pragma once

#include "telemetry/protocols/protocols.h"

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

using tlm_frame = std::vector<std::uint8_t>;
template <typename bytes> void append(tlm_frame &frame, const bytes &more) {
    for (const auto byte : more) frame.push_back(std::uint8_t(byte));
}

struct motion_bit {
    std::uint32_t motion;
    std::uint8_t bit;
};
inline std::uint8_t motion_bits(const tlm_camera &camera, std::span<const motion_bit> table) {
    std::uint8_t bits = 0;
    for (const motion_bit &each : table)
        if ((camera.motion & each.motion) != 0) bits |= each.bit;
    return bits;
}

inline int speed_of(int asked) {
    return std::clamp(asked, 0, 15);
}

// For protocols with a frame for each axis: sends the one that has changed, which stands in front,
// and repeats those that move something.
struct axis_frame {
    tlm_frame frame;
    bool moves;
};
inline void send_and_keep(tlm_script &script, std::uint32_t interval_ms, std::uint32_t gap_ms,
                          const std::vector<axis_frame> &axes) {
    script.replace_repeated();
    for (const axis_frame &axis : axes) {
        if (axis.moves)
            script.repeat(axis.frame, interval_ms);
        else if (&axis == &axes.front())
            script.send(axis.frame);
        else
            continue;
        script.pause(gap_ms);
    }
}
