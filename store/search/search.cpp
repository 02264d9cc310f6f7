/*
 * Answers calls of the search interface with fixed results and keeps no state. Opening gives a
 * null handle, and since no function looks at the handle it gets, null can go through the whole
 * sequence of open, search, read and close. Searches and reads answer with a negative status, so a
 * caller that checks the result stops at its first step.
 */
#include "store/search/search.h"

// Nothing is found until the store starts.

fs_read_control *fs_open_read() {
    return nullptr;
}
void fs_close_read(fs_read_control *) {}
void fs_set_read_pos(fs_read_control *, int, int, int) {}
// The outputs stay as they are: a caller that uses them afterwards must have set them before.
void fs_get_read_pos(const fs_read_control *, int *, int *, int *) {}
rec_domain fs_read_domain(const fs_read_control *) {
    return REC_DOMAIN_PRIMARY;
}
void fs_set_cam_read_mode(fs_read_control *, int, int) {}
int fs_get_cam_read_mode(const fs_read_control *, int) {
    return 0;
}
// Not -1, which would mean a time before every recording and a valid oldest partition in the
// outputs.
int fs_find_by_sorted_time_and_camera(int, rec_domain *, std::uint32_t, int *, int *, int *, bool,
                                      bool) {
    return FS_READ_NOTHING;
}
std::int64_t fs_find_pic(fs_read_control *, std::uint32_t, int, int, rec_domain *) {
    return FS_READ_NOTHING;
}
std::int64_t fs_find_pic_text(fs_read_control *, std::uint32_t, std::uint32_t, int, const char *,
                              rec_domain *) {
    return FS_READ_FAILED;
}
// Neither FS_READ_LIMIT, on which callers ask again in a loop, nor FS_READ_END, which promises
// more later.
int fs_read_pic(fs_read_control *, std::span<std::uint8_t>, mask64, int, const fs_read_limits &) {
    return FS_READ_FAILED;
}
int fs_find_read_seq(fs_read_control *, std::span<std::uint8_t>, mask64, int,
                     const fs_read_limits &, std::size_t *) {
    return FS_READ_FAILED;
}
int fs_read_aud(fs_read_control *, std::span<std::uint8_t>, int, int, std::uint32_t) {
    return FS_READ_FAILED;
}
int fs_skip_pic(fs_read_control *, int, int) {
    return FS_READ_FAILED;
}
int fs_skip_seq(fs_read_control *, mask64, int) {
    return FS_READ_FAILED;
}
int fs_get_record_info(fs_read_control *, fs_record_info *) {
    return FS_READ_FAILED;
}
std::int64_t fs_read_textblock(fs_read_control *, std::span<std::uint8_t>, int, std::uint32_t) {
    return FS_READ_FAILED;
}
int fs_read_next_partition(fs_read_control *) {
    return FS_READ_FAILED;
}
int update_replay_layout(fs_read_control *, int) {
    return FS_READ_FAILED;
}
std::span<const std::uint8_t> fs_replay_layout(const fs_read_control *, int) {
    return {};
}
std::uint32_t fs_take_replay_layouts(fs_read_control *) {
    return 0;
}
// The callback is never called.
int fs_find_selected_cams(std::uint32_t, std::uint32_t, mask64, std::span<std::uint8_t>, void *,
                          fs_selected_callback) {
    return FS_READ_FAILED;
}
std::int32_t fs_get_utc_offset(std::uint32_t) {
    return 0;
}
const char *fs_partition_extension() {
    return "PAR";
}
