// What happens to a partition while it is written: in memory at once, on the drive a little later
// and in an order that a power cut can't confuse.
#include "store/writer/taken.h"

#include "cameras/capabilities/capabilities.h"
#include "runtime/errorlog/errorlog.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/protect/internal.h"
#include "store/realms/figures.h"
#include "store/services/services.h"

#include <algorithm>

namespace {

// The clock was set back when a partition begins long before the one that was written before it. A
// little earlier may be a record that comes late, unless the writer knows better.
void note_clock(store_data &store, fs_partition_id id, std::uint32_t time, bool was_set_back) {
    const std::uint32_t lateness = was_set_back ? 0 : 60;
    const auto domain = static_cast<std::size_t>(store.realm_of(id)->domain);
    const std::uint32_t previous = std::exchange(store.last_start[domain], time);
    if (previous <= lateness || time >= previous - lateness) return;
    store.note_set_back(id, time);
    fs_protection_changed(); // the task that it wakes stores the lines
}

std::uint32_t next_start(const store_data &store, rec_domain domain, int position) {
    const auto &list = store.list(domain);
    const auto next = static_cast<std::size_t>(position + 1);
    return next < list.size() ? list[next].start_time : timer_wall_seconds();
}

// The realm's first line will name the partition that was entered last. Returns what it named.
std::uint32_t note_last_file(fs_partition_id id) {
    const store_state store;
    const fs_partition *const own = store->find(id);
    if (own == nullptr) return 0;
    std::uint32_t &file_no = store->realm_of(id)->header.file_no;
    const fs_partition *const last = store->find({id.realm, static_cast<int>(file_no)});
    const bool is_later = last == nullptr || last->generation <= own->generation;
    return std::exchange(file_no, is_later ? static_cast<std::uint32_t>(id.file) : file_no);
}

// Line and header say that the partition is being written, and only then its old records go. Where
// recording goes on behind others, the header must not lose its index before the line tells why.
int begin_on_drive(taken_partition &partition) {
    if (partition.is_begun) return 0;
    const std::vector<fs_partition_id> lines{{partition.id.realm, -1}, partition.id};
    const std::uint32_t last_file = partition.is_reserved ? 0 : note_last_file(partition.id);
    int status = 0;
    if (!partition.is_reserved)
        status = partition.is_resumed ? control_store(lines) : control_write(lines);
    if (status == 0) status = partition.writer->write_beginning();
    if (status == 0) status = partition.writer->flush();
    partition.is_begun = status == 0;
    if (partition.is_reserved || partition.is_resumed) return status;
    if (status == 0 && partition.before.entry.start_time != 0)
        fs_tell_erased({partition.id, partition.before.entry.start_time, partition.before_end});
    const store_state store;
    if (fs_realm *const realm = store->realm_of(partition.id); realm != nullptr && status != 0)
        realm->header.file_no = last_file;
    return status;
}

int counted(taken_partition &partition, int status) {
    if (status == 0) {
        partition.faults = 0;
    } else if (fs_set_error(STORE_WRITE_ERROR); partition.faults++ == 0) {
        log_printf(LOG_DEBUG, "FSIMAGEP: realm %d, file %d can't be written: %s\n",
                   partition.id.realm, partition.id.file, os_error_text(-status));
    }
    return status;
}

} // namespace

bool enter_partition(const taken &partition, std::uint32_t time, bool was_set_back) {
    time = std::max(time, 1U); // 0 is an empty partition's
    if (partition->is_reserved) return true;
    const store_state store;
    fs_partition *const found = store->find(partition->id);
    if (found == nullptr || found->generation != partition->generation) return false;
    // It may have been protected since it was chosen.
    if (present_protection(*store).keeps(found->entry)) return false;
    const rec_domain domain = store->realm_of(partition->id)->domain;
    partition->before = *found;
    partition->before_end = next_start(*store, domain, store->list_position(partition->id));
    store->forget(*found);
    found->entry.start_time = found->entry.end_time = time;
    found->entry.expiry_time = fs_expiry_of_new(*store, domain, time);
    found->growing = partition->writer->index();
    store->move_in_list(partition->id, partition->before.entry.start_time);
    note_clock(*store, partition->id, time, was_set_back);
    fs_note_begun(*store, domain, *found);
    return true;
}

void note_records(const taken &partition) {
    const partition_writer &writer = *partition->writer;
    const vid_index_entry now{0, writer.end_time(), 0, writer.entries(), writer.cameras()};
    const store_state store;
    fs_partition *const found = store->find(partition->id);
    if (found == nullptr || found->growing != writer.index()) return;
    found->entry.end_time = std::max(found->entry.end_time, now.end_time);
    found->entry.entries = now.entries;
    found->entry.cam_mask = now.cam_mask;
}

int store_records(const taken &partition, bool at_once) {
    const os_mutex_guard hold(partition->working);
    partition_writer &writer = *partition->writer;
    int status = 0;
    if (writer.waiting_bytes() != 0) {
        status = begin_on_drive(*partition);
        if (status == 0) status = writer.hand_over();
        if (status == 0) status = writer.flush();
        if (status == 0) status = writer.write_header();
        partition->header_waits = status == 0;
    } else if (partition->header_waits) {
        at_once = true;
    }
    if (status == 0 && at_once && partition->header_waits) {
        status = writer.flush();
        partition->header_waits = status != 0;
    }
    return counted(*partition, status);
}

// In memory: it can be overwritten again. What couldn't be closed stays open for the next try or
// start, and for readers meanwhile. A partition of which the drive took nothing holds what it held
// before: a card that can't be written any more still has its video.
static void release(const taken &partition, bool is_closed) {
    const partition_writer &writer = *partition->writer;
    const vid_index_entry stored = entry_of_index(*writer.index()->lock(), writer.start_time());
    const store_state store;
    fs_partition *const found = store->find(partition->id);
    if (found == nullptr || found->growing != writer.index()) return;
    if (is_closed) {
        found->growing = nullptr;
        found->entry.end_time = std::max(found->entry.start_time, stored.end_time);
        found->entry.entries = stored.entries;
        found->entry.cam_mask = stored.cam_mask;
    } else if (!partition->is_begun) {
        const std::uint32_t start_time = found->entry.start_time;
        *found = partition->before;
        found->generation = ++store->generations;
        store->move_in_list(partition->id, start_time);
    }
    if (partition->is_left) found->use = partition_use::idle;
    if (!is_closed && partition->tries > 1) return; // which has been told
    fs_realm &realm = *store->realm_of(partition->id);
    const int errors = std::exchange(realm.errors, is_closed ? 0 : realm.errors + 1);
    store_show_errors(partition->id.realm, realm.errors);
    if (is_closed ? errors > 2 : errors == 2)
        log_printf(LOG_DEBUG, "FSIMAGEP: Detected %s of realm %d on path %s\n",
                   is_closed ? "recovery" : "failure", partition->id.realm, realm.path.c_str());
    if (!is_closed && errors == 2)
        critical_system_warning(("Warning: Drive refuses recordings, " + realm.path).c_str());
}

// The cameras as they are now; stored with every partition.
std::string describe_cameras(const taken_partition &partition) {
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0;
    time_ms(&seconds, &milliseconds);
    return capability_str_to_xml(rec_domain_cameras(fs_partition_domain(partition.id)), seconds,
                                 milliseconds);
}

bool is_changed(taken_partition &partition) {
    const os_mutex_guard hold(partition.working);
    return partition.is_begun || partition.writer->waiting_bytes() != 0;
}

int close_partition(const taken &partition, std::span<const std::uint8_t> text, bool is_last_try) {
    const bool has_news = is_changed(*partition);
    const os_mutex_guard hold(partition->working);
    partition_writer &writer = *partition->writer;
    int status = 0;
    if (has_news) {
        status = begin_on_drive(*partition);
        const std::string xml = describe_cameras(*partition);
        const std::span<const std::uint8_t> document(
            reinterpret_cast<const std::uint8_t *>(xml.c_str()), xml.empty() ? 0 : xml.size() + 1);
        if (status == 0) status = writer.close({text, document}, is_last_try);
        counted(*partition, status);
    }
    ++partition->tries;
    partition->is_left = status == 0 || is_last_try || !partition->is_begun;
    release(partition, status == 0);
    if (has_news && !partition->is_reserved && (status == 0 || !partition->is_begun)) {
        const int written = control_write({partition->id});
        if (status == 0) status = written;
    }
    partition->close_status = status;
    os_sem_post(&partition->closed);
    return status;
}
