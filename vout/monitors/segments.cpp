#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "vout/monitors/internal.h"
#include "vout/monitors/source_text.h"

#include <algorithm>
#include <array>

namespace {

using monitor_segments = std::array<vout_segment_state, most_vout_segments>;
os_guarded<std::array<monitor_segments, most_monitors>> segments("VOUT2LIST");

// Held while a segment's caller looks at data, and while that function changes. Taken before
// "VOUT2LIST".
std::array<os_mutex, most_monitors> data_calls;

bool exists(int monitor, int segment) {
    return monitor >= 0 && monitor < vout_monitor_count() && segment >= 0 &&
           segment < most_vout_segments;
}

vout_segment_state &segment_of(std::array<monitor_segments, most_monitors> &all, int monitor,
                               int segment) {
    return all.at(static_cast<std::size_t>(monitor)).at(static_cast<std::size_t>(segment));
}

} // namespace

int setup_segment(int monitor, int segment, const vout_segment_state &wanted) {
    constexpr int most_cameras_of_source = 32;
    if (!exists(monitor, segment)) return -1;
    vout_segment_state state = wanted;
    state.type = vout_source_type(wanted.url);
    // Only the web server makes a stream of recordings.
    if (state.type == VOUT2_LOCAL_REPLAY && state.data != nullptr) state.type = VOUT2_REMOTE_REPLAY;
    if (state.type == VOUT2_LOCAL_LIVE && wanted.type == VOUT2_LOCAL_AUX_LIVE) {
        state.type = VOUT2_LOCAL_AUX_LIVE; // as vout_wanted told it
    } else if (state.type == VOUT2_LOCAL_LIVE && state.local_camera > most_cameras_of_source) {
        log_printf(LOG_DEBUG, "VOUTPUT2: setup_segment, setting VOUT2_LOCAL_AUX_LIVE\n");
        state.type = VOUT2_LOCAL_AUX_LIVE;
        state.local_camera -= most_cameras_of_source;
        state.server_camera -= most_cameras_of_source;
    }
    for (const int camera : {state.local_camera, state.server_camera})
        if (camera < 0 || camera > most_cameras_of_source) return -1;
    if (state.data != nullptr) vout_drop_programs_choice(monitor, segment);
    {
        static std::uint64_t turns = 0; // under "VOUT2LIST"
        const os_mutex_guard no_call(data_calls.at(static_cast<std::size_t>(monitor)));
        const auto all = segments.lock();
        if (state.turn == 0) state.turn = ++turns;
        segment_of(*all, monitor, segment) = state;
    }
    vout_schedule_update();
    return 0;
}

vout_segment_state vout_wanted(int monitor, int segment) {
    if (!exists(monitor, segment)) return {};
    return segment_of(*segments.lock(), monitor, segment);
}

bool vout_is_connected(int monitor) {
    if (!exists(monitor, 0)) return false;
    const auto all = segments.lock();
    return std::ranges::any_of(all->at(static_cast<std::size_t>(monitor)),
                               [](const auto &each) { return each.type != VOUT2_NONE; });
}

void vout_pass_data(int monitor, int segment, std::span<const std::uint32_t, 2> words,
                    std::span<const std::byte> bytes) {
    if (!exists(monitor, segment)) return;
    if (segment_of(*segments.lock(), monitor, segment).data == nullptr) return;
    const os_mutex_guard calling(data_calls.at(static_cast<std::size_t>(monitor)));
    const auto [data, argument] = [&] {
        const auto all = segments.lock();
        const vout_segment_state &state = segment_of(*all, monitor, segment);
        const bool is_its_own = std::ranges::equal(state.words, words);
        return std::pair(is_its_own ? state.data : nullptr, state.argument);
    }();
    if (data != nullptr && data(argument, bytes.data(), bytes.size()) < 0)
        segment_of(*segments.lock(), monitor, segment).data = nullptr;
}
