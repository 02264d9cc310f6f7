// Read handles, and the partition that each has open.
#include "store/search/control.h"

#include "runtime/logger/logger.h"
#include "store/realms/settings.h"
#include "store/services/services.h"

#include <algorithm>
#include <set>

// Gives callers a read handle that stands on one record of one partition, and opens that partition
// when it is needed. fs_set_read_pos merely notes a partition and an offset; reopen later has
// open_partition fetch the file and its index, then looks the offset up there. An index that is
// null means not open, and the readers go by that alone. The generation copied on opening lets
// is_current tell whether the partition has been reused since. The caller owns the handle and
// gives it back with fs_close_read; before the store is initialised there is none.
fs_read_control *fs_open_read() {
    fs_set_error(STORE_OK);
    return fs_is_initialised() ? new fs_read_control : nullptr;
}

void fs_close_read(fs_read_control *ctl) {
    delete ctl;
}

// Nothing is opened or checked here. The empty record makes a nonzero offset differ from the
// record's, which is what sends reopen to the index. A negative img_no becomes 0, the offset for
// standing on no record.
void fs_set_read_pos(fs_read_control *ctl, int realm_no, int file_no, int img_no) {
    const fs_partition_id id{realm_no, file_no};
    if (ctl->at.key.id != id) ctl->at = {};
    ctl->at.key.id = id;
    ctl->record = {};
    ctl->since = 0;
    ctl->in_recorded_order = false;
    ctl->offset = static_cast<std::uint32_t>(std::max(img_no, 0));
}

void fs_get_read_pos(const fs_read_control *ctl, int *realm_no, int *file_no, int *img_no) {
    *realm_no = ctl->at.key.id.realm;
    *file_no = ctl->at.key.id.file;
    *img_no = static_cast<int>(ctl->offset);
}

// ---------------------------------------------------------------- read modes

namespace {

// The position is the mode. The four have to differ, as fs_get_cam_read_mode finds the mode by
// searching for its flags.
constexpr std::array<std::uint16_t, 4> mode_flags{0, IDX_MPEG4_I | IDX_I_FRAME,
                                                  IDX_MPEG4_P | IDX_I_FRAME | IDX_P_FRAME,
                                                  IDX_I_FRAME | IDX_P_FRAME};

} // namespace

// Cameras count from 0 here, while fs_find_pic counts them from 1. A mode outside 1 to 3 is stored
// as mode 0.
void fs_set_cam_read_mode(fs_read_control *ctl, int cam_index, int mode) {
    if (cam_index < 0 || cam_index >= static_cast<int>(most_read_cameras)) return;
    ctl->read_mode[static_cast<std::size_t>(cam_index)] =
        mode > 0 && mode < 4 ? mode_flags[static_cast<std::size_t>(mode)] : mode_flags[0];
}

int fs_get_cam_read_mode(const fs_read_control *ctl, int cam_index) {
    if (cam_index < 0 || cam_index >= static_cast<int>(most_read_cameras)) return 0;
    const std::uint16_t flags = ctl->read_mode[static_cast<std::size_t>(cam_index)];
    return static_cast<int>(std::ranges::find(mode_flags, flags) - mode_flags.begin());
}

// ---------------------------------------------------------------- partitions

namespace {

// The reader will soon be at the partitions beside this one: their drives leave standby in time.
void wake_drives(fs_partition_id id) {
    std::set<std::string> drives;
    {
        const store_state store;
        const int position = store->list_position(id);
        if (position < 0) return;
        const auto &list = store->list(store->realm_of(id)->domain);
        // Capped before it becomes an int. At position 2 of 6 with a read-ahead of 5, the loop
        // runs from 0 to 5.
        const int around = static_cast<int>(std::min<std::uint32_t>(store_set.read_ahead, 1000));
        const int last = std::min(position + around, static_cast<int>(list.size()) - 1);
        for (int i = std::max(position - around, 0); i <= last; ++i) {
            const fs_partition_id each = list[static_cast<std::size_t>(i)].id;
            if (each.realm != id.realm) drives.insert(store->realm_of(each)->mount());
        }
    }
    // The mounts were collected in a set, so a drive is called once however many partitions it has
    // nearby, and store_state isn't held meanwhile.
    for (const std::string &each : drives) {
        store_calls.drive_access(each.c_str(), true);
        store_calls.drive_access(each.c_str(), false);
    }
}

} // namespace

read_partition open_partition(fs_partition_id id) {
    read_partition opened;
    opened.key.id = id;
    std::string path;
    {
        const store_state store;
        const fs_partition *const found = store->find(id);
        if (found == nullptr) return opened;
        opened.key.start_time = found->entry.start_time;
        opened.domain = store->realm_of(id)->domain;
        opened.generation = found->generation;
        // A partition that is still being written lends its live index; otherwise this is null and
        // the index comes from the file below.
        opened.index = found->growing;
        path = store->realm_of(id)->file_path(id.file);
    }
    wake_drives(id);
    int status = 0;
    opened.file = partition_file::open(path, posix::RDONLY, &status);
    partition_contents contents;
    if (opened.file == nullptr) {
        // Without a file even a live index is of no use, and callers look at the index alone.
        opened.index = nullptr;
    } else if (opened.index == nullptr && partition_read(*opened.file, &contents)) {
        opened.index = contents.index;
        opened.data_offset = contents.header.sections[PAR_DATA].offset;
    }
    if (opened.index == nullptr)
        log_printf(LOG_DEBUG, "FSIMAGEP: Error opening next read partition num %d(%s)\n", id.file,
                   path.c_str());
    return opened;
}

bool read_partition::is_current() const {
    const store_state store;
    const fs_partition *const found = store->find(key.id);
    return found != nullptr && found->generation == generation;
}

// Reads the smaller of buffer and record: 100 bytes of room for a record of 5000 gets its first
// 100. The partition must be open.
int read_partition::read(const idx_entry &entry, std::span<std::uint8_t> into) const {
    return file->read(data_offset + entry.offset,
                      into.first(std::min<std::size_t>(into.size(), entry.length)));
}

bool reopen(fs_read_control &ctl) {
    if (ctl.at.index == nullptr) {
        read_partition opened = open_partition(ctl.at.key.id);
        // The handle keeps its partition number, so a later call can try again.
        if (opened.index == nullptr) return false;
        ctl.at = std::move(opened);
    }
    if (ctl.offset == ctl.record.offset) return true;
    const auto index = ctl.at.index->lock();
    const auto found = std::ranges::find(index->entries, ctl.offset, &idx_entry::offset);
    // An offset that isn't in the index leaves the handle on an empty record, still with true: who
    // needs a record checks the offset as well.
    ctl.place_on(found != index->entries.end() ? *found : idx_entry{});
    return true;
}
