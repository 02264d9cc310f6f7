// Finding and reading what was recorded. A read handle stands on one record; searches place it, and
// the read calls move it to the next record of the wanted cameras and read that, across partition
// files, up to the latest picture of a recording that goes on.
//
// For threads; a handle is used by one at a time. Negative results are fs_read_status.
#pragma once

#include "store/realms/realms.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

struct fs_read_control;

enum fs_read_status : int {
    FS_READ_OK = 0,
    FS_READ_FAILED = -1,
    FS_READ_END = -2,     // of the recordings, or the end time was reached
    FS_READ_NOTHING = -3, // nothing found, or the drive can't read it
    FS_READ_CORRUPT = -5, // the handle stands on the record: reading goes on behind it
    FS_READ_TRUNCATED =
        -6,               // the buffer is too small; the header in it tells how large the record is
    FS_READ_LIMIT = -7,   // several partitions without a match: ask again to search on
    FS_READ_NOT_YET = -8, // this partition's text is stored when the partition is full
};

// ---------------------------------------------------------------- handles

// Null until the store has started.
fs_read_control *fs_open_read();
void fs_close_read(fs_read_control *ctl);

// A place is a partition and a number within it, which stays the record's own as long as the
// partition isn't overwritten; 0 is the partition's first record.
void fs_set_read_pos(fs_read_control *ctl, int realm_no, int file_no, int img_no);
void fs_get_read_pos(const fs_read_control *ctl, int *realm_no, int *file_no, int *img_no);

// Which pictures of a camera are read, camera index from 0: 0 JPEG pictures and I frames, 1 I
// frames, 3 all of H.264 and of MPEG-4 with groups, 2 those and the P frames of other MPEG-4. When
// the kind of recording changes, a camera goes back to 0.
void fs_set_cam_read_mode(fs_read_control *ctl, int cam_index, int mode);
int fs_get_cam_read_mode(const fs_read_control *ctl, int cam_index);

// ---------------------------------------------------------------- searching

// Which partition holds a camera's pictures at a time. `camera` from 1, 0 for any; `domain` REC_
// DOMAIN_ALL searches both, and tells whose partition it is. `list_index` may be null.
//
// 0 found, -1 before every recording (the oldest partition), 1 at the newest partition, -3 none.
// Without `no_oldest_skip`, "oldest" stays clear of those that are overwritten next; without
// `no_gap_step`, a time between two partitions gives the later one.
int fs_find_by_sorted_time_and_camera(int camera, rec_domain *domain, std::uint32_t time,
                                      int *realm_no, int *file_no, int *list_index,
                                      bool no_oldest_skip, bool no_gap_step);

// Which record domain has any of several cameras at a time: they are read from one.
rec_domain fs_find_domain(mask64 cameras, std::uint32_t time);

// Places the handle on the record nearest to a time. `milliseconds` -1: any picture; else only one
// that can be decoded by itself. `domain` may be null. 0 or more, or a fs_read_status.
std::int64_t fs_find_pic(fs_read_control *ctl, std::uint32_t time, int milliseconds, int camera,
                         rec_domain *domain);
// On the first picture of the cameras (0: of any) within `window` seconds whose alarm text contains
// `text`: the next forward read of them returns it.
std::int64_t fs_find_pic_text(fs_read_control *ctl, std::uint32_t time, std::uint32_t window,
                              mask64 cameras, const char *text, rec_domain *domain);

// ---------------------------------------------------------------- reading
//
// `direction` is 1, -1, or 0 for the record that the handle stands on. `cam_mask` 0 is every
// camera.

struct fs_read_limits {
    std::uint32_t end_time = 0;    // 0: none
    std::uint32_t stream_mask = 0; // 0: every stream
    bool every_frame = false;      // whatever the read modes say
    // The latest pictures of a recording that goes on aren't on the drive yet. Reading ends there,
    // to go on when they are, or leaves them out: a clock that was wrong has later ones.
    bool beyond_present = false;
};
// The record with its pic_struct, in `buffer`.
int fs_read_pic(fs_read_control *ctl, std::span<std::uint8_t> buffer, mask64 cam_mask,
                int direction, const fs_read_limits &limits = {});
// The next picture that the read modes and the pre-trigger rules accept; `length` is the record's.
int fs_find_read_seq(fs_read_control *ctl, std::span<std::uint8_t> buffer, mask64 cam_mask,
                     int direction, const fs_read_limits &limits, std::size_t *length);
int fs_read_aud(fs_read_control *ctl, std::span<std::uint8_t> buffer, int camera, int direction,
                std::uint32_t end_time);

// One step without reading.
int fs_skip_pic(fs_read_control *ctl, int camera, int direction);
int fs_skip_seq(fs_read_control *ctl, mask64 cam_mask, int direction);

// What the handle's record is.
struct fs_record_info {
    int camera = 0; // from 0
    std::uint32_t offset = 0;
    std::uint32_t length = 0;
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0;
    std::uint32_t flags = 0; // idx_flags of store/index
};
int fs_get_record_info(fs_read_control *ctl, fs_record_info *info);
// Of all records of a partition, by time; nothing when it can't be read.
std::optional<std::vector<fs_record_info>> fs_list_records(int realm_no, int file_no);

// The text block of the handle's partition; the handle moves on by a partition. Its length.
std::int64_t fs_read_textblock(fs_read_control *ctl, std::span<std::uint8_t> buffer, int direction,
                               std::uint32_t end_time);
// To the first record of the realm's next partition file; -1 behind the last.
int fs_read_next_partition(fs_read_control *ctl);

// The layout of a monitor (1 to 16) at the handle's place, as it was recorded; empty when none was.
// The monitors for which one was found since the last call, bit n for monitor n + 1.
int update_replay_layout(fs_read_control *ctl, int monitor);
std::span<const std::uint8_t> fs_replay_layout(const fs_read_control *ctl, int monitor);
std::uint32_t fs_take_replay_layouts(fs_read_control *ctl);

// Hands the pictures and the sound of the cameras between two times to `callback`, which ends the
// walk with a nonzero result. With an empty buffer only their figures. They are those of one
// domain: any that has the start. Pictures that can't be decoded alone come with those before them
// that they need.
using fs_selected_callback = int (*)(void *context, const fs_record_info &info,
                                     std::span<std::uint8_t> record);
int fs_find_selected_cams(std::uint32_t start, std::uint32_t end, mask64 cam_mask,
                          std::span<std::uint8_t> buffer, void *context,
                          fs_selected_callback callback, rec_domain domain = REC_DOMAIN_ALL);

// Of those who take whole partitions of a time: the ones in front of them that hold such pictures,
// oldest first.
std::vector<fs_partition_id> fs_find_lead(rec_domain domain, std::uint32_t start,
                                          std::uint32_t end);

// The offset of local time, in seconds, at a time that was recorded; else today's.
std::int32_t fs_get_utc_offset(std::uint32_t time);

const char *fs_partition_extension(); // "PAR"
