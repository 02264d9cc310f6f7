// What was recorded of chosen cameras between two times, with all that it takes to see and hear it.
#include "store/search/search.h"

#include "runtime/logger/logger.h"
#include "store/search/control.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::uint32_t whole = IDX_MPEG4_I | IDX_I_FRAME;
constexpr std::uint32_t partial = IDX_MPEG4_P | IDX_P_FRAME;
constexpr std::uint32_t longest_pause = 60; // seconds; then a camera's recording had ended before

// Of cameras that send a whole picture now and then: where the last one lies that a partition's
// pictures from the start on build upon.
struct lead {
    struct place {
        std::size_t partition = 0;
        idx_entry record;
    };
    std::vector<fs_partition_id> partitions; // up to there, the newest first: the one in need
    std::array<place, most_read_cameras> first{};
    mask64 cameras = 0; // that need one

    bool holds(std::size_t partition, const idx_entry &record) const {
        const place &own = first.at(record.camera & 0xFF);
        return partition != own.partition ? partition < own.partition
                                          : !idx_is_before(record, own.record);
    }
};

// Places the handle on the first record of the time. The cameras whose pictures begin there with
// one that needs others.
mask64 stand_on_start(fs_read_control &ctl, std::uint32_t start, std::uint32_t end) {
    mask64 begun = 0;
    mask64 in_need = 0;
    if (!reopen(ctl)) return 0;
    const auto index = ctl.at.index->lock();
    for (const idx_entry &each : index->entries) {
        if (each.seconds < start || !index->can_read(each)) continue;
        if (end != 0 && each.seconds > end) break;
        if (ctl.offset == 0) ctl.stand_on(each);
        const unsigned camera = each.camera & 0xFF;
        if ((each.flags & (whole | partial)) == 0 || mask64_test_bit(begun, camera)) continue;
        mask64_set_bit(begun, camera);
        if ((each.flags & partial) != 0) mask64_set_bit(in_need, camera);
    }
    return in_need;
}

lead find_lead(const fs_partition_record &partition, std::uint32_t start, std::uint32_t end,
               mask64 cameras) {
    constexpr std::uint32_t longest_group = 600; // of cameras that are recorded slowly
    lead found{.partitions = {partition.id}};
    if (partition.entry.start_time > std::uint64_t{start} + longest_pause) return found;
    fs_read_control ctl;
    fs_set_read_pos(&ctl, partition.id.realm, partition.id.file, 0);
    // What lies in the partition itself is at hand, however slowly it was recorded.
    record_query query{
        .cameras = stand_on_start(ctl, start, end) & cameras,
        .wants_every_frame = true,
        .end_time = std::min(partition.entry.start_time, start - std::min(start, longest_group))};
    mask64 goes_on = 0;
    std::size_t needed = 1;
    while (query.cameras != 0 && step_read_index(ctl, -1, query) == FS_READ_OK) {
        const idx_entry &record = ctl.record;
        const unsigned camera = record.camera & 0xFF;
        if (ctl.at.key.id != found.partitions.back()) found.partitions.push_back(ctl.at.key.id);
        if (record.seconds + longest_pause >= start)
            mask64_set_bit(goes_on, camera);
        else if (found.partitions.size() > 1)
            query.cameras &= goes_on;
        const bool has_begun = record.seconds >= start; // in a partition before this one
        const bool is_first = mask64_test_bit(query.cameras, camera) && (record.flags & whole) != 0;
        if (has_begun || is_first) mask64_clear_bit(query.cameras, camera);
        if (has_begun || !is_first) continue;
        needed = found.partitions.size();
        found.first.at(camera) = {needed - 1, record};
        mask64_set_bit(found.cameras, camera);
    }
    found.partitions.resize(needed);
    return found;
}

struct selected_walk {
    std::uint32_t start;
    std::span<std::uint8_t> buffer;
    void *context;
    fs_selected_callback callback;
    fs_read_control ctl{};

    bool wants(const lead &before, std::size_t number) const {
        const bool has_lead = (ctl.record.flags & IDX_AUDIO) == 0 &&
                              mask64_test_bit(before.cameras, ctl.record.camera & 0xFF);
        return ctl.record.seconds >= start || (has_lead && before.holds(number, ctl.record));
    }

    // Hands over what one of the lead's partitions has.
    int visit(const lead &before, std::size_t number, const record_query &query) {
        const fs_partition_id own = before.partitions.at(number);
        fs_set_read_pos(&ctl, own.realm, own.file, 0);
        for (;;) {
            const mask64 runs = ctl.pretrig_cams;
            if (step_read_index(ctl, 1, query) != FS_READ_OK) return FS_READ_OK;
            if (ctl.at.key.id != own) {
                ctl.pretrig_cams = runs; // its turn comes
                return FS_READ_OK;
            }
            if (!wants(before, number)) continue;
            if (!buffer.empty() && ctl.at.read(ctl.record, buffer) != 0) return FS_READ_NOTHING;
            if (!ctl.at.is_current()) continue;
            fs_record_info info;
            fs_get_record_info(&ctl, &info);
            const int status = callback(
                context, info, buffer.first(std::min<std::size_t>(buffer.size(), info.length)));
            if (status != 0) return status;
        }
    }
};

} // namespace

std::vector<fs_partition_id> fs_find_lead(rec_domain domain, std::uint32_t start,
                                          std::uint32_t end) {
    std::vector<fs_partition_id> found;
    for (const fs_partition_record &each : fs_find_partitions(domain, start, end)) {
        if (each.entry.expiry_time == VID_RESERVED) continue;
        const lead before = find_lead(each, start, end, ~mask64{0});
        std::copy(before.partitions.rbegin(), before.partitions.rend() - 1,
                  std::back_inserter(found));
    }
    return found;
}

int fs_find_selected_cams(std::uint32_t start, std::uint32_t end, mask64 cam_mask,
                          std::span<std::uint8_t> buffer, void *context,
                          fs_selected_callback callback, rec_domain domain) {
    if (!fs_is_initialised()) {
        log_printf(LOG_DEBUG, "FSIMAGEP: fs_find_selected_cams error opening read control\n");
        return FS_READ_FAILED;
    }
    fs_partition_id id;
    if (fs_find_by_sorted_time_and_camera(0, &domain, start, &id.realm, &id.file, nullptr, true,
                                          true) == FS_READ_NOTHING)
        return FS_READ_NOTHING;
    const mask64 cameras = cam_mask != 0 ? cam_mask : ~mask64{0};
    selected_walk walk{start, buffer, context, callback};
    // One by one: after the clock was set back the way on leaves some of the time out.
    for (const fs_partition_record &each :
         fs_find_partitions(domain, start, end != 0 ? end : ~0U)) {
        const mask64 own = cameras & each.entry.cam_mask;
        if (each.entry.expiry_time == VID_RESERVED || own == 0) continue;
        const lead before = find_lead(each, start, end, own);
        for (std::size_t number = before.partitions.size(); number-- > 0;) {
            constexpr mask64 with_sound = 0xFFFFFFFF; // other inputs are no camera's
            const record_query query{.cameras = number == 0 ? cam_mask : before.cameras,
                                     .sound = number == 0 ? own & with_sound : 0,
                                     .wants_every_frame = true,
                                     .end_time = number == 0 ? end : start - 1};
            const int status = walk.visit(before, number, query);
            if (status != FS_READ_OK) return status;
        }
    }
    return FS_READ_OK;
}
