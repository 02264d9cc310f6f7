// Inside store/search: a read handle.
#pragma once

#include "runtime/timers/timers.h"
#include "store/realms/state.h"
#include "store/records/records.h"
#include "store/search/search.h"

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

inline constexpr std::size_t most_read_cameras = 64;

// A partition that is open for reading.
struct read_partition {
    tlist_entry key; // its place in its domain's list when it was opened
    rec_domain domain = REC_DOMAIN_PRIMARY;
    std::uint32_t generation = 0;
    std::unique_ptr<partition_file> file;
    shared_index index;
    std::uint32_t data_offset = par_data_offset;

    // Whether it still holds what was read of it.
    bool is_current() const;
    int read(const idx_entry &entry, std::span<std::uint8_t> into) const;
};
// Without an index when it can't be read.
read_partition open_partition(fs_partition_id id);

struct fs_read_control {
    read_partition at;

    // The record. Late pictures may come to stand before it, so it is known by what it says.
    std::uint32_t offset = 0; // 0: before the partition's first one
    idx_entry record;

    // Nobody who reads on from here wants what ended before.
    std::uint32_t since = 0;
    // In the partition that comes next, where it has older pictures from while the clock was wrong.
    std::uint32_t goes_on_at = 0;
    // What was recorded next follows, whatever time it bears: all that was recorded has been read,
    // or the way led back from there.
    bool in_recorded_order = false;

    std::array<std::uint16_t, most_read_cameras> read_mode{};
    std::array<std::uint8_t, most_read_cameras> rec_mode{}; // of the camera's last picture
    mask64 pretrig_cams = 0; // cameras inside a run of pictures from before an event
    bool is_placed = false;  // on a record, and not by steps that tell the runs around it

    std::array<std::vector<std::uint8_t>, most_layout_monitors> layouts;
    std::uint32_t layouts_found = 0;

    void stand_on(const idx_entry &entry) {
        record = entry;
        offset = entry.offset;
    }
    void place_on(const idx_entry &entry) {
        stand_on(entry);
        is_placed = entry.offset != 0;
    }
};

// Has the handle's partition open, with the handle on its record. False when that can't be read.
bool reopen(fs_read_control &ctl);

// What is later was recorded while the clock was ahead; other units' clocks may be so a little.
inline std::uint32_t present() {
    constexpr std::uint32_t tolerance = 60;
    return timer_wall_seconds() + tolerance;
}

struct record_query {
    mask64 cameras = 0; // 0: all
    mask64 sound = 0;   // of these cameras, too, between the pictures
    bool wants_audio = false;
    bool wants_every_frame = false; // whatever the read modes say
    std::uint32_t end_time = 0;     // 0: none
    std::uint32_t stream_mask = 0;
    bool beyond_present = false;
    int most_partitions = 3; // without a match, unless there is an end time

    // Others want all of a time, however it came there. Sound ends with the picture beside it.
    bool follows_recording() const { return (end_time == 0 || wants_audio) && !beyond_present; }
};
// 0 with the handle on the next record, or a fs_read_status.
int step_read_index(fs_read_control &ctl, int direction, const record_query &query);
// 0 in the next partition that has such records; else the handle stays where it is.
int step_partition(fs_read_control &ctl, int direction, const record_query &query, int &steps);
