/*
 * Appends picture, audio and layout records to partitions and decides when to go on in the next
 * one. A record passes from the public call to write_record, which checks it and judges clock and
 * room under the control's lock, then to add_record, which enters the partition and gives the
 * bytes to its writer. Bytes that pile up are dealt with after the lock is released: a control
 * with open_ahead posts hand_over, one without stores them itself. Opened partitions come from
 * shared->ahead and are given back through shared->closing. What the domain's writer is doing is
 * published for askers.
 */
#include "store/writer/writer.h"

#include "capture/pretrig/pretrig.h"
#include "runtime/errorlog/errorlog.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/protect/internal.h"
#include "store/services/services.h"
#include "store/writer/control.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace {

constexpr std::uint32_t clock_step = 60; // seconds: the clock was set back
// With 600 KiB waiting, a control with open_ahead posts hand_over and returns; with 5 MiB, which
// is above too_much, its caller waits for the drive.
constexpr std::size_t much = 512 * 1024; // is stored at once
constexpr std::size_t too_much = 4 * 1024 * 1024;
// With 2 faults a partition is still written; with 3 the next record must go elsewhere, as if it
// were full.
constexpr int most_faults = 3;

std::atomic<std::uint32_t> last_written{0};
std::array<std::atomic<std::uint32_t>, rec_domains> domain_space{};

// The domains' own writers. Under their domain's lock.
std::array<fs_write_control *, rec_domains> domain_writers{};

fs_write_control *&writer_of(rec_domain domain) {
    return domain_writers[static_cast<std::size_t>(domain)];
}

// Of a partition, for its text and the description of all cameras.
std::uint32_t kept_free() {
    constexpr std::uint32_t most_for_one_camera = 768;
    // The cameras outgrow the fixed 10,240 bytes from the fourteenth on: 13 take 9,984, 14 take
    // 10,752.
    return std::max(10'240U, most_for_one_camera * static_cast<unsigned>(sys_camera_count()));
}

std::uint32_t space_of(const fs_write_control &wc) {
    const std::uint32_t taken_by_others = kept_free() + par_sector;
    const std::uint32_t free = wc.current != nullptr ? wc.current->writer->free_space() : 0;
    // The numbers are unsigned: without the comparison a nearly full partition would seem to have
    // gigabytes left.
    return free > taken_by_others ? free - taken_by_others : 0;
}

void note_space(const fs_write_control &wc) {
    // Other controls fill partitions of their own choice, whose space mustn't replace the figure
    // of the domain's writer.
    if (wc.open_ahead) domain_space[static_cast<std::size_t>(wc.domain)] = space_of(wc);
}

// After the control has moved.
void publish(const fs_write_control &wc) {
    note_space(wc);
    if (!wc.open_ahead) return;
    const store_state store;
    store->writing[static_cast<std::size_t>(wc.domain)] =
        wc.current != nullptr ? wc.current->id : fs_partition_id{};
}

// ---------------------------------------------------------------- changing partitions

taken next_opened(fs_write_control &wc) {
    // In ticks. After a fruitless wait timed_out shortens the next one to a single tick, so that a
    // store with nothing to offer doesn't hold up every record, and the lock with it, for 500.
    constexpr std::int64_t patience = 500;
    while (os_sem_timedwait(&wc.ready, wc.timed_out ? 1 : patience) == 0) {
        const auto queues = wc.shared.lock();
        // leave_realm takes partitions out of ahead but leaves the count of ready as it was; a
        // surplus post is used up here.
        if (queues->ahead.empty()) continue; // its realm has gone
        wc.timed_out = false;
        taken next = std::move(queues->ahead.front());
        queues->ahead.pop_front();
        os_sem_post(&wc.open_close);
        return next;
    }
    if (!wc.timed_out) log_printf(LOG_DEBUG, "FSIMAGEP: timeout on par look ahead queue\n");
    wc.timed_out = true;
    return nullptr;
}

// One that isn't entered is given back like that, too: its drive may be dying.
void leave_current(fs_write_control &wc) {
    // Leaving only queues the partition, so that the lock isn't held while a file is closed. It is
    // queued before the post: a thread woken earlier could find nothing to close.
    if (wc.current == nullptr) return;
    wc.is_entered = false;
    wc.shared.lock()->closing.push_back(std::move(wc.current));
    wc.current = nullptr;
    os_sem_post(&wc.open_close);
}

// Recording doesn't wait for a disk that keeps its threads for too long, as a dying one does, while
// there is another one. True when it was left.
bool leave_slow_disk(fs_write_control &wc, bool awaits_close = false) {
    // The callers don't hold wc.lock, which is taken below for the move. A disk may be named
    // several times, but is warned of once.
    slow_disks left;
    for (std::string disk; !(disk = wc.relieve_worker(awaits_close)).empty();)
        if (std::ranges::find(left, disk) == left.end()) left.push_back(disk);
    if (left.empty()) return false;
    for (const std::string &disk : left)
        critical_system_warning(
            ("Warning: Disk " + disk + " is too slow, recording goes on elsewhere").c_str());
    const store_guard hold(wc.lock);
    // Otherwise a former timeout would leave next_opened a single tick to find a partition
    // elsewhere.
    wc.timed_out = false;
    if (wc.current != nullptr && std::ranges::find(left, wc.current->disk) != left.end())
        next_write_partition(wc);
    // True even if no other partition could be had: a caller that waits for the slow disk gives up
    // either way.
    return true;
}

// The drive is slower than the cameras: whoever writes waits with it.
void wait_for_store(fs_write_control &wc) {
    // A post left over from a wait that ended with leave_slow_disk would end this one at once.
    // awaits_store is set before hand_over is posted, so that the woken thread sees it.
    os_sem_trywait(&wc.stored);
    wc.awaits_store = true;
    os_sem_post(&wc.hand_over);
    while (os_sem_timedwait(&wc.stored, os_ticks_per_second()) != 0)
        if (leave_slow_disk(wc)) return;
}

// ---------------------------------------------------------------- one record

using record_bytes = std::span<const std::uint8_t>;

const char *name_of(record_type type) {
    return type == record_type::picture ? "pic" : type == record_type::audio ? "audio" : "layout";
}

bool is_full_for(const fs_write_control &wc, const record_info &info) {
    if (wc.current == nullptr) return false;
    const partition_writer &writer = *wc.current->writer;
    // More text than that is no reason to leave a partition empty.
    const std::uint32_t text =
        std::min(store_calls.text_block_size(wc.domain), writer.file().length() / 4);
    // The text counts with a quarter of the partition at most: in one of 10 MiB a text block of 4
    // MiB reserves 2.5 MiB.
    return !writer.has_room(info.length, kept_free() + text);
}

// The clock, since the last record. By less than a minute only where what follows would stand
// before the beginning of its partition, and wouldn't be found there.
bool was_set_back(const fs_write_control &wc, std::uint32_t now, std::uint32_t time) {
    // With a clock of 1000, now = 930 is a step back, since 990 < 1000. now = 950 is one only if
    // it also lies before the partition's start and the step exceeds fs_clock_correction. Without
    // an entered partition the record's own time stands for the start.
    const std::uint32_t start = wc.is_entered ? wc.current->writer->start_time() : time;
    return now + clock_step < wc.clock || (now + fs_clock_correction < wc.clock && now < start);
}

// Recorded before the clock was set back: the partition that comes next shall not begin with it.
bool is_from_before(const fs_write_control &wc, std::uint32_t now, std::uint32_t time) {
    // Asked only after was_set_back said yes, so now lies before the clock and the difference
    // can't wrap. Clock 1000 and now 800 give a step of 200 and a limit of 900: a record of 950 is
    // from before, one of 850 isn't.
    const std::uint32_t step = wc.clock - now;
    return time > now + (step > clock_step ? step / 2 : fs_clock_correction);
}

// Partitions are ordered, protected and erased by their times: what lies far apart has its own.
// Records from before the clock was set stay together: each would have one of its own.
bool should_change(const fs_write_control &wc, std::uint32_t time) {
    if (!wc.open_ahead || !wc.is_entered) return false;
    const std::uint32_t now = timer_wall_seconds();
    // The smaller of both, so that a record older than the partition gives a length of 0 instead
    // of wrapping around. now > wc.clock guards the other subtraction in the same way.
    const std::uint32_t start = std::min(wc.current->writer->start_time(), time);
    return wc.is_set_back || (now > wc.clock && now - wc.clock > fs_long_gap) ||
           time - start > fs_longest_partition();
}

int add_record(fs_write_control &wc, const record_info &info, record_bytes record);

// Each partition begins with the layouts of its time, so that replay needs no other one.
void repeat_layouts(fs_write_control &wc, const record_info &first) {
    for (std::vector<std::uint8_t> &layout : wc.layouts) {
        if (layout.empty()) continue;
        layout_header header = layout_header_load(layout.data());
        // The kept copy takes the time of the record that opens the partition, so that an old
        // layout doesn't bring an old time with it.
        header.seconds = first.seconds;
        header.milliseconds = first.milliseconds;
        layout_header_store(header, layout.data());
        if (const auto info = record_examine(layout)) add_record(wc, *info, layout);
    }
}

int add_record(fs_write_control &wc, const record_info &info, record_bytes record) {
    // Needs a wc.current, which write_record has seen to. A partition that can't be entered is
    // given up for the next, until one accepts the record's time or none follows.
    while (!wc.is_entered) {
        if (!enter_partition(wc.current, info.seconds, wc.is_set_back)) {
            if (!next_write_partition(wc)) return FS_WRITE_FAILED;
            continue;
        }
        // Set before the layouts are repeated: they come through this function, too, and would
        // enter the partition again without end.
        wc.is_entered = true;
        log_printf(LOG_DEBUG,
                   "FSIMAGEP: writing %s first_entry, realm=%d, part=%d, start_time=%u\n",
                   name_of(info.type), wc.current->id.realm, wc.current->id.file, info.seconds);
        if (info.type != record_type::layout) repeat_layouts(wc, info);
    }
    wc.current->writer->add(info, record.first(info.length));
    note_records(wc.current);
    return FS_WRITTEN;
}

// A larger record would drive the writer through every partition of the store.
bool fits_any(const fs_write_control &wc, const record_info &info) {
    // With up to 13 cameras this is 20,480 bytes, so a partition of 10 MiB takes records below
    // 10,465,280. The sum is made in 64 bits, as a length near 4 GiB would wrap.
    const std::uint32_t around_records = 2 * kept_free();
    // Without a partition there is no length to compare with; write_record asks again when it has
    // one.
    return wc.current == nullptr ||
           info.length + std::uint64_t{around_records} < wc.current->writer->file().length();
}

int write_record(fs_write_control *wc, record_type type, record_bytes record) {
    if (wc == nullptr) return FS_WRITE_FAILED;
    const auto info = record_examine(record);
    if (!info || info->type != type || info->camera < 0 || info->camera >= 64) {
        log_printf(LOG_DEBUG, "FSIMAGEP: Corrupt record header (write), size = %zu\n",
                   record.size());
        fs_set_error(STORE_WRITE_ERROR);
        return FS_WRITE_FAILED;
    }
    // Stands before the lock is taken, since leave_slow_disk takes it itself.
    if (wc->open_ahead) leave_slow_disk(*wc);
    // A copy that outlives the lock: leave_realm may take the partition from the control before
    // its waiting bytes are counted below.
    taken current;
    int result = FS_WRITE_FAILED;
    {
        const store_guard hold(wc->lock);
        if (!fits_any(*wc, *info)) {
            log_printf(LOG_DEBUG, "FSIMAGEP: no partition holds a record of %u bytes\n",
                       info->length);
            return FS_WRITE_FAILED;
        }
        const std::uint32_t now = timer_wall_seconds();
        const bool was_set = was_set_back(*wc, now, info->seconds);
        // Stays false for a record from before the clock was set, which therefore doesn't open a
        // partition of its own.
        wc->is_set_back = was_set && !is_from_before(*wc, now, info->seconds);
        const bool is_full = is_full_for(*wc, *info);
        const bool must = is_full || wc->current == nullptr || wc->current->faults >= most_faults;
        // Also the answer when the control has no partition yet or its partition has too many
        // faults.
        if (must && !wc->open_ahead) return FS_PARTITION_FULL;
        if (must || should_change(*wc, info->seconds)) {
            const bool has_changed = next_write_partition(*wc, is_full);
            // Where the change was wanted but not needed, the record goes into the present
            // partition if no other is ready. The size is tested again because the new partition
            // may be shorter.
            if ((must && !has_changed) || !fits_any(*wc, *info)) return FS_WRITE_FAILED;
        }
        result = add_record(*wc, *info, record);
        // A late record from before the step leaves the old clock standing, so that the first one
        // with the new time is still recognised and begins a partition.
        if (wc->is_set_back || !was_set) wc->clock = now; // it may have been set since
        current = wc->current;
        note_space(*wc);
    }
    if (result != FS_WRITTEN) return result;
    const std::size_t waiting = current->writer->waiting_bytes();
    // This case takes the controls without open_ahead, which store in the caller's thread; the
    // waiting and waking below are left to the domain's writer.
    if (waiting > much && !wc->open_ahead)
        store_records(current, false);
    else if (waiting > too_much)
        wait_for_store(*wc);
    else if (waiting > much)
        os_sem_post(&wc->hand_over);
    return result;
}

// Before its drive is unmounted: what was recorded there is closed, and nothing more is written.
// The drive may be dying: no file is closed under a lock, so that others are recorded meanwhile.
void leave_realm(int realm) {
    const auto lies_there = [&](const taken &each) { return each->id.realm == realm; };
    for (const rec_domain domain : {REC_DOMAIN_PRIMARY, REC_DOMAIN_SECONDARY}) {
        std::vector<taken> left;
        {
            const store_guard hold(lock_fsimage(domain));
            fs_write_control *const wc = writer_of(domain);
            if (wc == nullptr) continue;
            // Goes into closing first, so that the copying below finds the present partition there
            // as well.
            if (wc->current != nullptr && lies_there(wc->current)) leave_current(*wc);
            {
                const auto shared = wc->shared.lock();
                for (const auto *const each : {&shared->closing, &shared->ahead})
                    std::ranges::copy_if(*each, std::back_inserter(left), lies_there);
                // Taken out so that next_opened can't hand one out any more. Those in closing stay
                // queued and are merely copied.
                std::erase_if(shared->ahead, lies_there);
            }
            os_sem_post(&wc->open_close);
            publish(*wc);
        }
        for (const taken &each : left) close_left(each, domain);
    }
}

} // namespace

// Called with wc.lock held. The present partition is kept until another is in hand, so that
// recording can go on in it after a timeout. It is given up beforehand only when it is full, none
// waits opened and can_go_on denies that one will follow.
bool next_write_partition(fs_write_control &wc, bool is_full) {
    // Noted before leave_current empties wc.current, because fs_tell_change reports both ends of
    // the move.
    const fs_partition_id previous = wc.current != nullptr ? wc.current->id : fs_partition_id{};
    const bool none_is_open = wc.shared.lock()->ahead.empty();
    if (is_full && none_is_open && !can_go_on(wc.domain, previous)) {
        leave_current(wc);
        publish(wc);
    }
    const taken next = next_opened(wc);
    if (next == nullptr) return false;
    leave_current(wc);
    wc.current = next;
    wc.is_entered = false;
    publish(wc);
    fs_tell_change({previous, next->id, timer_wall_seconds(), wc.domain});
    return true;
}

// The domain's writer shares its lock with leave_realm, which takes partitions from it. Other
// controls have their own and don't hold up the domain.
fs_write_control::fs_write_control(rec_domain own_domain, bool changes_partitions)
    : domain(own_domain), open_ahead(changes_partitions),
      lock(changes_partitions ? lock_fsimage(own_domain) : own_lock) {
    for (os_sem *each : {&ready, &open_close, &hand_over, &ended}) OS_SEM_CREATE(each, "fs_wr", 0);
}

// ---------------------------------------------------------------- opening and closing

fs_write_control *fs_open_write(bool open_ahead, rec_domain domain) {
    if (!fs_is_initialised()) return nullptr;
    auto wc = std::make_unique<fs_write_control>(domain, open_ahead);
    // It has no partition yet: until fs_write_into_reserved gives it one, writing answers
    // FS_PARTITION_FULL.
    if (!open_ahead) return wc.release();
    store_leave_realm = leave_realm;
    while (fs_domain_partitions(domain) == 0) OS_SLEEP(os_ticks_per_second());
    {
        const store_guard hold(wc->lock);
        if (writer_of(domain) != nullptr) return nullptr; // the domain has its writer
        writer_of(domain) = wc.get();
        wc->current = take_last_partition(domain);
        wc->is_entered = wc->current != nullptr;
        // The end of the last recording stands for the last record, so that a long pause or a
        // clock set back since then is noticed at the first new one.
        if (wc->is_entered) wc->clock = wc->current->writer->end_time();
        publish(*wc);
    }
    wc->start_threads();
    return wc.release();
}

void fs_close_write(fs_write_control *wc) {
    const std::unique_ptr<fs_write_control> owned(wc);
    if (wc == nullptr) return;
    if (wc->open_ahead) {
        const store_guard hold(wc->lock);
        // Taken out of domain_writers first, so that leave_realm doesn't find a control that is
        // about to go. The partition is queued before end_threads is called, and the control is
        // freed after that.
        writer_of(wc->domain) = nullptr;
        leave_current(*wc);
        publish(*wc);
    } else if (wc->current != nullptr) {
        close_partition(wc->current, {});
    }
    if (wc->open_ahead) wc->end_threads();
}

// ---------------------------------------------------------------- writing

int fs_write_pic(fs_write_control *wc, std::span<const std::uint8_t> picture) {
    const int result = write_record(wc, record_type::picture, picture);
    if (result != FS_WRITTEN) return result;
    const pic_struct header = pic_header_load(picture.first<pic_header_size>());
    last_written = static_cast<std::uint32_t>(header.time);
    // Whoever raised the alarm may cut the power next.
    if ((header.flags & pretrig_last) != 0) os_sem_post(&wc->hand_over);
    return result;
}

int fs_write_audio(fs_write_control *wc, std::span<const std::uint8_t> audio) {
    return write_record(wc, record_type::audio, audio);
}

int fs_write_layout(fs_write_control *wc, std::span<const std::uint8_t> layout) {
    const int result = write_record(wc, record_type::layout, layout);
    if (result != FS_WRITTEN) return result;
    const layout_header header = layout_header_load(layout.data());
    const store_guard hold(wc->lock);
    // One layout is kept for each monitor, counted from 1, for repeat_layouts. Bytes behind its
    // end are dropped.
    wc->layouts[header.monitor - 1].assign(layout.begin(),
                                           layout.begin() + layout_header_size + header.size);
    return result;
}

int fs_move_to_next_write_partition(fs_write_control *wc) {
    if (wc == nullptr || !wc->open_ahead) return -1;
    taken left;
    {
        const store_guard hold(wc->lock);
        // A partition without records isn't passed over; there is nothing to close.
        if (!wc->is_entered || wc->current == nullptr) return 0;
        // Held here because the control lets go of it below, while closed and close_status are
        // still needed.
        left = wc->current;
        // In a store that mustn't be overwritten nothing follows, and recording has ended.
        if (!can_go_on(wc->domain, {}))
            leave_current(*wc);
        else if (!next_write_partition(*wc))
            return -1;
        publish(*wc);
    }
    // Awaited without the lock, so that others can go on. Once a second a disk that is too slow is
    // looked for, and then the result is -1.
    while (os_sem_timedwait(&left->closed, os_ticks_per_second()) != 0)
        if (leave_slow_disk(*wc, true)) return -1;
    return left->close_status == 0 ? 0 : -1;
}

int fs_write_text(fs_write_control *wc) {
    return fs_move_to_next_write_partition(wc);
}

int fs_flush_write(fs_write_control *wc) {
    if (wc == nullptr) return -1;
    taken current;
    {
        const store_guard hold(wc->lock);
        // A partition that isn't entered has no records of this control, which counts as flushed.
        if (wc->is_entered) current = wc->current;
    }
    return current == nullptr || store_records(current, true) == 0 ? 0 : -1;
}

bool fs_write_into_reserved(fs_write_control *wc, fs_partition_id partition) {
    if (wc == nullptr || wc->open_ahead) return false;
    const store_guard hold(wc->lock);
    // Closed in the caller's thread, as a control without open_ahead starts none.
    if (wc->current != nullptr) close_partition(wc->current, {});
    wc->current = take_reserved_partition(partition);
    // The first record enters it, through add_record.
    wc->is_entered = false;
    return wc->current != nullptr;
}

int fs_checkpoint_write(fs_write_control *wc) {
    return fs_flush_write(wc);
}

// ---------------------------------------------------------------- questions

std::uint32_t fs_write_space(fs_write_control *wc, bool with_text) {
    if (wc == nullptr) return 0;
    const store_guard hold(wc->lock);
    const std::uint32_t text = with_text ? store_calls.text_block_size(wc->domain) : 0;
    // Never below 0: with 30,000 bytes of space and 40,000 of text the answer is 0.
    return space_of(*wc) - std::min(space_of(*wc), text);
}

std::uint32_t fs_domain_write_space(rec_domain domain) {
    return domain_space[static_cast<std::size_t>(domain)];
}

fs_partition_id fs_write_partition(fs_write_control *wc) {
    if (wc == nullptr) return {};
    const store_guard hold(wc->lock);
    return wc->current != nullptr ? wc->current->id : fs_partition_id{};
}

fs_partition_id fs_domain_write_partition(rec_domain domain) {
    const store_state store;
    // Read from what publish noted, without the domain's lock, which next_write_partition may hold
    // for as long as it waits for a partition.
    return store->writing[static_cast<std::size_t>(domain)];
}

int fs_domain_write_realm(int domain) {
    return fs_domain_write_partition(domain == 1 ? REC_DOMAIN_SECONDARY : REC_DOMAIN_PRIMARY).realm;
}

bool fs_is_write_partition(int realm, int file, rec_domain domain) {
    const fs_partition_id writing = fs_domain_write_partition(domain);
    // The first test keeps a question for {-1, -1} from being answered with yes while nothing is
    // written.
    return writing && writing == fs_partition_id{realm, file};
}

bool fs_is_being_written(fs_partition_id partition) {
    const store_state store;
    const fs_partition *const found = store->find(partition);
    return found != nullptr && found->growing != nullptr;
}

int fs_write_partition_info(fs_write_control *wc, std::string *path, int *realm, int *file) {
    const fs_partition_id writing = fs_write_partition(wc);
    // The three results are left untouched then.
    if (!writing) return -1;
    *path = fs_partition_path(writing);
    *realm = writing.realm;
    *file = writing.file;
    return 0;
}

std::uint32_t fs_last_written_time() {
    return last_written;
}

std::uint32_t record_index_count() {
    std::uint32_t count = 0;
    const store_state store;
    for (const fs_partition_id &each : store->writing)
        if (const fs_partition *const partition = store->find(each))
            count += partition->entry.entries;
    return count;
}

std::uint64_t fs_count_written_entries() {
    // Asked before store is made, since the question makes a store_state of its own. When nothing
    // is written, file is -1 and the loop doesn't run.
    const fs_partition_id writing = fs_domain_write_partition(REC_DOMAIN_PRIMARY);
    std::uint64_t count = 0;
    const store_state store;
    for (int file = 0; file <= writing.file; ++file)
        if (const fs_partition *const each = store->find({0, file})) count += each->entry.entries;
    return count;
}
