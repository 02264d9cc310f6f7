// Reading records, and walks over many of them.
#include "store/search/search.h"

#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/search/control.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <bit>
#include <string_view>

namespace {

// Steps and reads, past what was overwritten meanwhile.
int read_next(fs_read_control &ctl, std::span<std::uint8_t> buffer, int direction,
              const record_query &query) {
    for (;;) {
        const int status = step_read_index(ctl, direction, query);
        if (status != FS_READ_OK) return status;
        const int read = ctl.at.read(ctl.record, buffer);
        // Asked after the read, not before: the partition may be overwritten while its bytes are
        // being fetched, and then they belong to something else. A failed read leaves the handle
        // on the record, so the next step gets past it.
        if (ctl.at.is_current()) return read == 0 ? FS_READ_OK : FS_READ_NOTHING;
        // Without a direction the loop would come back to the same place for ever.
        if (direction == 0) return FS_READ_NOTHING;
    }
}

// What the buffer holds, of the record's length.
int check_picture(const fs_read_control &ctl, std::span<const std::uint8_t> buffer) {
    if (buffer.size() < pic_header_size) return FS_READ_TRUNCATED;
    const pic_struct picture = pic_header_load(buffer.first<pic_header_size>());
    const bool is_picture = picture.version == PIC_VERSION || picture.version == PIC_OLD_VERSION;
    if (!is_picture || picture.size < 3) {
        log_printf(LOG_DEBUG,
                   "FSIMAGEP: Corrupt image header, version = %08X, size = %d, img_no=%u, "
                   "filepos=%u, file=%d\n",
                   picture.version, picture.size, ctl.offset, ctl.offset, ctl.at.key.id.file);
        return FS_READ_CORRUPT;
    }
    // The header was judged first, so a buffer with room for just the header gets
    // FS_READ_TRUNCATED with a usable header in it. fs_get_utc_offset counts on that.
    if (buffer.size() < ctl.record.length) return FS_READ_TRUNCATED;
    return record_examine(buffer.first(ctl.record.length)) ? FS_READ_OK : FS_READ_CORRUPT;
}

// Camera 1 is bit 0 and camera 64 is bit 63. Anything else gives 0, the mask that names no
// particular camera; shifting by 64 or more would be undefined.
mask64 one_camera(int camera) {
    return camera > 0 && camera <= 64 ? mask64{1} << (camera - 1) : 0;
}

} // namespace

int fs_read_pic(fs_read_control *ctl, std::span<std::uint8_t> buffer, mask64 cam_mask,
                int direction, const fs_read_limits &limits) {
    std::size_t length = 0;
    return fs_find_read_seq(ctl, buffer, cam_mask, direction, limits, &length);
}

// The length is set as soon as a record was read, even if the picture is then reported as
// truncated or corrupt. So a caller can make a larger buffer and read the same record again with
// direction 0. When no record was read it stays untouched.
int fs_find_read_seq(fs_read_control *ctl, std::span<std::uint8_t> buffer, mask64 cam_mask,
                     int direction, const fs_read_limits &limits, std::size_t *length) {
    const int status = read_next(*ctl, buffer, direction,
                                 {.cameras = cam_mask,
                                  .wants_every_frame = limits.every_frame,
                                  .end_time = limits.end_time,
                                  .stream_mask = limits.stream_mask,
                                  .beyond_present = limits.beyond_present});
    if (status != FS_READ_OK) return status;
    *length = ctl->record.length;
    return check_picture(*ctl, buffer);
}

int fs_read_aud(fs_read_control *ctl, std::span<std::uint8_t> buffer, int camera, int direction,
                std::uint32_t end_time) {
    const int status =
        read_next(*ctl, buffer, direction,
                  {.cameras = one_camera(camera), .wants_audio = true, .end_time = end_time});
    if (status != FS_READ_OK) return status;
    // Unlike a picture, a sound is not examined in part: the whole record has to fit.
    if (buffer.size() < ctl->record.length) return FS_READ_TRUNCATED;
    const auto info = record_examine(buffer.first(ctl->record.length));
    if (info && info->type == record_type::audio && aud_header_load(buffer.data()).length > 2)
        return FS_READ_OK;
    log_printf(LOG_DEBUG, "FSIMAGEP: Corrupt audio header, filepos=%u, file=%d\n", ctl->offset,
               ctl->at.key.id.file);
    return FS_READ_CORRUPT;
}

int fs_skip_pic(fs_read_control *ctl, int camera, int direction) {
    return fs_skip_seq(ctl, one_camera(camera), direction);
}

// Moves the handle through the index without reading the record's data, so a corrupt one isn't
// noticed here.
int fs_skip_seq(fs_read_control *ctl, mask64 cam_mask, int direction) {
    return step_read_index(*ctl, direction, {.cameras = cam_mask});
}

// The camera is the low byte and counts from 0, not from 1 as in the calls that take a camera
// number.
static fs_record_info info_of(const idx_entry &record) {
    return {static_cast<int>(record.camera & 0xFF),
            record.offset,
            record.length,
            record.seconds,
            record.milliseconds,
            record.flags};
}

int fs_get_record_info(fs_read_control *ctl, fs_record_info *info) {
    // reopen also succeeds when the handle stands on no record, hence the second test.
    if (!reopen(*ctl) || ctl->offset == 0) return FS_READ_FAILED;
    *info = info_of(ctl->record);
    return FS_READ_OK;
}

// Opens the partition for itself and touches no handle. No value means it couldn't be opened; an
// empty list means that it has no readable records.
std::optional<std::vector<fs_record_info>> fs_list_records(int realm_no, int file_no) {
    const read_partition opened = open_partition({realm_no, file_no});
    if (opened.index == nullptr) return {};
    std::vector<fs_record_info> list;
    const auto index = opened.index->lock();
    for (const idx_entry &each : index->entries)
        if (index->can_read(each)) list.push_back(info_of(each));
    return list;
}

// ---------------------------------------------------------------- blocks and layouts

std::int64_t fs_read_textblock(fs_read_control *ctl, std::span<std::uint8_t> buffer, int direction,
                               std::uint32_t end_time) {
    const record_query query{.end_time = end_time, .most_partitions = 0};
    for (;;) {
        if (!reopen(*ctl)) return FS_READ_NOTHING;
        vid_index_entry entry;
        fs_get_partition(ctl->at.key.id, &entry);
        // Going back, a partition that ended before the limit is too far; going forward, one that
        // began after it. With a limit of 1000, an end at 900 stops the first and a start at 1100
        // the second.
        if (end_time != 0 &&
            (direction < 0 ? entry.end_time < end_time : entry.start_time > end_time))
            return FS_READ_END;
        // This and the text have to be fetched before the step, which moves the handle to another
        // partition.
        const bool is_growing = ctl->at.index->lock()->is_growing;
        std::vector<std::uint8_t> text;
        if (!is_growing) text = partition_read_block(*ctl->at.file, PAR_TEXT);
        int steps = 0;
        const int moved = step_partition(*ctl, direction, query, steps);
        // The handle has been asked to step on even so; the text of a partition still being
        // written isn't looked for.
        if (is_growing) return FS_READ_NOT_YET;
        if (!text.empty()) {
            std::copy_n(text.begin(), std::min(text.size(), buffer.size()), buffer.begin());
            return static_cast<std::int64_t>(std::min(text.size(), buffer.size()));
        }
        // A failed step matters only here: text that was found is handed out first, even if no
        // partition follows.
        if (moved != FS_READ_OK) return moved;
    }
}

// Goes by file number within the realm, not by time. Empty partitions and those that can't be
// opened are passed over. On failure the handle may be left at the last one that was tried.
int fs_read_next_partition(fs_read_control *ctl) {
    const fs_partition_id now = ctl->at.key.id;
    for (fs_partition_id next{now.realm, now.file + 1};; ++next.file) {
        vid_index_entry entry;
        if (!fs_get_partition(next, &entry)) return FS_READ_FAILED;
        if (entry.entries == 0) continue;
        fs_set_read_pos(ctl, next.realm, next.file, 0);
        if (reopen(*ctl)) return FS_READ_OK;
    }
}

int update_replay_layout(fs_read_control *ctl, int monitor) {
    if (monitor < 1 || monitor > most_layout_monitors || !reopen(*ctl)) return FS_READ_FAILED;
    idx_entry found;
    {
        const auto index = ctl->at.index->lock();
        for (const idx_entry &each : index->entries) {
            // Entries behind the handle's record don't count, so the last layout up to it wins:
            // with layouts at the 3rd and 8th entry and the handle on the 6th, it is the 3rd. A
            // handle on no record gets the last one of the partition.
            if (ctl->offset != 0 && idx_is_before(ctl->record, each)) break;
            if ((each.flags & IDX_LAYOUT) != 0 && index->can_read(each) &&
                (each.camera & 0xFF) + 1 == static_cast<std::uint32_t>(monitor))
                found = each;
        }
    }
    if (found.offset == 0) return FS_READ_NOTHING;
    std::vector<std::uint8_t> layout(found.length);
    // The entry was copied, so the index is no longer locked during the read.
    if (ctl->at.read(found, layout) != 0) return FS_READ_NOTHING;
    const auto info = record_examine(layout);
    if (!info || info->type != record_type::layout) {
        log_printf(LOG_DEBUG, "FSIMAGEP: update_replay_layout, bad layout version\n");
        return FS_READ_CORRUPT;
    }
    // Replaced only after the checks, so a bad record leaves the monitor's former layout in place.
    ctl->layouts[static_cast<std::size_t>(monitor - 1)] = std::move(layout);
    mask32_set_bit(ctl->layouts_found, static_cast<unsigned>(monitor - 1));
    return FS_READ_OK;
}

// The view points into the handle: it ends with the next layout loaded for this monitor, or with
// the handle. It is empty if none was loaded.
std::span<const std::uint8_t> fs_replay_layout(const fs_read_control *ctl, int monitor) {
    if (monitor < 1 || monitor > most_layout_monitors) return {};
    return ctl->layouts[static_cast<std::size_t>(monitor - 1)];
}

// Bit 0 stands for monitor 1. Only the marks are cleared; the layouts can still be fetched.
std::uint32_t fs_take_replay_layouts(fs_read_control *ctl) {
    return std::exchange(ctl->layouts_found, 0);
}

// ---------------------------------------------------------------- walks

std::int64_t fs_find_pic_text(fs_read_control *ctl, std::uint32_t time, std::uint32_t window,
                              mask64 cameras, const char *text, rec_domain *domain) {
    // The search by time takes one camera or all. A mask with only bit 2 set gives camera 3;
    // several bits give 0, and the loop below sorts out the others.
    const int only_camera = std::has_single_bit(cameras) ? std::countr_zero(cameras) + 1 : 0;
    // With -1 for the milliseconds, frames that need another one are accepted as well.
    if (fs_find_pic(ctl, time, -1, only_camera, domain) < 0) {
        log_printf(LOG_DEBUG, "FSIMAGEP: failed to find image at %u\n", time);
        return FS_READ_FAILED;
    }
    const record_query before{.cameras = cameras, .wants_every_frame = true};
    record_query query = before;
    // The window limits the search forward; the step back at the end uses the query without a
    // limit.
    query.end_time = time + window;
    std::array<std::uint8_t, pic_header_size> head{};
    for (int direction = 0;; direction = 1) { // the one that was found counts, too
        const int status = read_next(*ctl, head, direction, query);
        if (status == FS_READ_NOTHING) continue; // one that can't be read
        if (status != FS_READ_OK) return status;
        // Needed for the record found by time, which may be from a camera outside the mask.
        if (cameras != 0 && !mask64_test_bit(cameras, ctl->record.camera & 0xFF)) continue;
        const pic_struct picture = pic_header_load(head);
        const std::string_view field(picture.alarm_text, sizeof picture.alarm_text);
        // Text that fills the field has no terminator; then the whole field is taken.
        const std::string_view alarm = field.substr(0, field.find('\0'));
        // A picture without alarm text never matches, while an empty search text matches every
        // other one.
        if (alarm.empty() || alarm.find(text) == alarm.npos) continue;
        const std::int64_t length = ctl->record.length;
        // One step back, so that the caller's next read forward delivers the match itself. If
        // nothing lies before it, the handle is put on no record. The length was saved first
        // because the step changes the record.
        if (step_read_index(*ctl, -1, before) != FS_READ_OK) ctl->stand_on({});
        return length;
    }
}

// Takes the offset stored with the picture nearest to the time, times 60: a stored 120 gives 7200.
// Without a readable picture the system's own offset is returned.
std::int32_t fs_get_utc_offset(std::uint32_t time) {
    const std::unique_ptr<fs_read_control> ctl(fs_open_read());
    std::array<std::uint8_t, pic_header_size> head{};
    if (ctl != nullptr && fs_find_pic(ctl.get(), time, 0, 0, nullptr) >= 0) {
        const int status = fs_read_pic(ctl.get(), head, 0, 0);
        if (status == FS_READ_OK || status == FS_READ_TRUNCATED)
            return pic_header_load(head).utc_offset * 60;
    }
    return sys_utc_offset();
}

const char *fs_partition_extension() {
    return "PAR";
}
