/*
 * Gathers the events to archive, from the database, the users' list or a request, and ties each to
 * the recording partitions that hold it. Where events up to this moment are wanted, the run waits
 * for those about to end, looks up their partitions, makes the recording leave the ones it still
 * writes, and looks them up again. Events that still can't be had are then left out or reported as
 * not whole. Each lookup rebuilds an event's files from nothing, so the earlier partitions that a
 * first picture may need are added last.
 */
#include "transfer/archive/entries.h"

#include "alarms/events/events.h"
#include "fs/tree/tree.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "store/record/record.h"
#include "store/search/search.h"
#include "store/writer/writer.h"
#include "transfer/archive/selected.h"
#include "transfer/archive/settings.h"
#include "transfer/archive/userevents.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace archives {

namespace {

// An event at 1000 with 10 seconds before and 20 after starts at 990 and lasts 30. The part before
// is cut to the time itself: at time 5 it is at most 5, so the start stops at 0 and doesn't wrap
// round. The folder is the day by the event's own UTC offset.
void add_from_database(std::vector<archive_event> &found, std::uint32_t now) {
    if (settings.disable_auto_events != 0) return;
    for (const stored_event &each : dbase_find_archive_events(now)) {
        const db_event &event = each.event;
        const std::uint32_t before = std::min(event.pre_seconds, event.time);
        found.push_back({.source = event_source::database,
                         .id = each.id,
                         .name = std::string(str_trim(event.name)),
                         .folder = time_text(std::int64_t{event.time} + event.utc_offset, "%d%b%Y"),
                         .camera = static_cast<std::int32_t>(event.camera),
                         .start = event.time - before,
                         .duration = before + event.post_seconds,
                         .utc_offset = event.utc_offset,
                         .domain = REC_DOMAIN_ALL,
                         .files = {}});
    }
}

archive_event entry_of(const user_event &event, event_source source, std::uint64_t id,
                       rec_domain domain) {
    return {.source = source,
            .id = id,
            .name = event.name,
            .folder = event.folder,
            .camera = event.camera,
            .cameras = event.cameras,
            .start = event.start,
            .duration = event.duration,
            .utc_offset = event.utc_offset,
            .domain = domain,
            .files = {}};
}

void add_from_lists(std::vector<archive_event> &found, std::uint32_t now) {
    // There were pictures of them: what seems to come much later is from before a clock was set
    // back.
    constexpr std::uint32_t clock_step = 3600;
    // Counts the skipped events too, so an id is the event's place in the list, beginning with 1.
    std::uint64_t number = 0;
    for (const user_event &each : user_events()) {
        ++number;
        // Summed in 64 bits, as an end past the top of 32 bits would wrap and pass for ended. With
        // now at 10000, a start of 13601 counts as ended, one of 13600 doesn't.
        const bool has_ended = std::uint64_t{each.start} + each.duration < now ||
                               each.start > std::uint64_t{now} + clock_step;
        if (each.start == 0 || each.archived != 0 || !has_ended) continue;
        if (each.cameras != 0 && !can_select_pictures()) {
            log_printf(LOG_ERROR,
                       "DOWNLOAD: event %s is left out, no partitions are kept free for archives "
                       "of some cameras (archive_reserve of the machine file)\n",
                       each.name.c_str());
            continue;
        }
        found.push_back(entry_of(each, event_source::user_list, number, REC_DOMAIN_ALL));
    }
}

bool is_being_written(const partition_file &each) {
    return fs_is_being_written(each.id);
}

// Ends the partitions in which events still lie. What can't be ended stays for a later run.
void close_partitions(const std::vector<archive_event> &events) {
    // One move per domain is enough, however many events lie in the partition being written. A
    // refused move is just logged; the callers check afterwards which files are still written.
    for (const rec_domain domain : {REC_DOMAIN_PRIMARY, REC_DOMAIN_SECONDARY}) {
        const auto needs_it = [&](const partition_file &each) {
            return each.domain == domain && is_being_written(each);
        };
        if (std::ranges::none_of(events, [&](const archive_event &event) {
                return std::ranges::any_of(event.files, needs_it);
            }))
            continue;
        log_printf(LOG_DEBUG, "DOWNLOAD: Forcing move from write partition so can archive\n");
        if (record_move_to_next_write_partition(rec_domain_number(domain)) != 0)
            log_printf(LOG_ERROR, "DOWNLOAD: the recording can't move on to another partition\n");
    }
}

partition_file file_of(const fs_partition_record &each, rec_domain domain) {
    return {.id = each.id,
            .start_time = each.entry.start_time,
            .end_time = each.entry.end_time,
            .records = each.entry.entries,
            .path = fs_partition_path(each.id),
            .domain = domain};
}

// A domain's partitions by time, for many questions.
class partition_list {
  public:
    // ends_ keeps the highest end so far: ends of 100, 200 and 150 are kept as 100, 200, 200. It
    // never falls, so add() can stop walking back at the first value that is too early.
    explicit partition_list(rec_domain domain)
        : domain_(domain), all_(fs_find_partitions(domain, 0, ~std::uint32_t{0})) {
        std::uint32_t latest = 0;
        for (const fs_partition_record &each : all_)
            ends_.push_back(latest = std::max(latest, each.entry.end_time));
    }

    // Whether one of them has the camera; 0 is any.
    bool add(std::vector<partition_file> &found, std::uint32_t start, std::uint32_t end,
             std::int32_t camera) const {
        // Relies on all_ being in order of start times. Take starts of 0, 100, 120 with ends of
        // 100, 200, 150, and ask for 160 to 300: all three start in time, the walk back takes in
        // the third and the second and stops at the first, and the loop then passes over the
        // third, which ended at 150.
        const auto behind = std::ranges::upper_bound(
            all_, end, {}, [](const fs_partition_record &each) { return each.entry.start_time; });
        auto first = static_cast<std::size_t>(behind - all_.begin());
        const std::size_t last = first;
        while (first > 0 && ends_[first - 1] >= start) --first;
        bool has_camera = false;
        for (std::size_t i = first; i < last; ++i) {
            const vid_index_entry &entry = all_[i].entry;
            if (entry.end_time < start) continue;
            found.push_back(file_of(all_[i], domain_));
            // Cameras count from 1 and bits from 0, so camera 1 is bit 0.
            has_camera |=
                camera == 0 || mask64_test_bit(entry.cam_mask, static_cast<unsigned>(camera - 1));
        }
        return has_camera;
    }

  private:
    rec_domain domain_;
    std::vector<fs_partition_record> all_;
    std::vector<std::uint32_t> ends_; // the latest end up to here: clocks are set back
};

// From the event's beginning to its end, but for what lies between two pictures.
bool is_covered(const archive_event &event, rec_domain domain) {
    // Files of 90 to 150 and 152 to 210 cover an event from 100 to 200; if the second began at
    // 153, there would be a gap. The files must come by start time, as partition_list gives them,
    // so this has to run before add_lead() puts others in front.
    constexpr std::uint32_t short_gap = 2;
    std::uint32_t end = event.start;
    for (const partition_file &each : event.files) {
        if (each.domain != domain) continue;
        if (each.start_time > end + short_gap) return false;
        end = std::max(end, each.end_time);
    }
    return end + short_gap >= event.end();
}

// Only a drive that is away makes a gap suspicious: recordings have some.
void find_lacking(std::vector<archive_event> &events) {
    std::array<bool, rec_domains> is_away{};
    for (const fs_realm_record &each : fs_list_realms())
        if (!each.path.empty() && !each.enabled && !each.is_removed)
            is_away.at(static_cast<std::size_t>(each.domain)) = true;
    // Set anew on each lookup. An event tied to one domain isn't suspected because a drive of the
    // other is away.
    for (archive_event &event : events) {
        event.may_lack_files = false;
        for (const rec_domain domain : {REC_DOMAIN_PRIMARY, REC_DOMAIN_SECONDARY})
            if (is_away.at(static_cast<std::size_t>(domain)) &&
                (event.domain == REC_DOMAIN_ALL || event.domain == domain) &&
                !is_covered(event, domain))
                event.may_lack_files = true;
    }
}

// An event of a camera needs only the recording that has this camera.
void find_files(std::vector<archive_event> &events) {
    if (events.empty()) return;
    const std::array<partition_list, rec_domains> recordings{partition_list(REC_DOMAIN_PRIMARY),
                                                             partition_list(REC_DOMAIN_SECONDARY)};
    for (archive_event &each : events) {
        each.files.clear();
        // Undoes the choice that an earlier lookup made for a camera, as the partitions may have
        // changed since. An event without a camera keeps the domain it was asked for.
        if (each.camera != 0) each.domain = REC_DOMAIN_ALL;
        for (const rec_domain domain : {REC_DOMAIN_PRIMARY, REC_DOMAIN_SECONDARY}) {
            if (each.domain != REC_DOMAIN_ALL && each.domain != domain) continue;
            std::vector<partition_file> files;
            const bool has_camera = recordings.at(static_cast<std::size_t>(domain))
                                        .add(files, each.start, each.end(), each.camera);
            // The primary recording is asked first and wins if both have the camera. If just the
            // secondary has it, this assignment throws out the primary's files collected before.
            // If neither has it, the files of both stay.
            if (each.camera != 0 && has_camera) {
                each.files = std::move(files);
                each.domain = domain;
                break;
            }
            std::ranges::move(files, std::back_inserter(each.files));
        }
    }
    find_lacking(events);
}

// Where a camera's first picture needs one that lies in an earlier partition: cameras of the
// network don't begin each partition anew, nor did older versions. Poor lines carry no more than
// the alarms.
void add_lead(archive_event &event) {
    if (event.source == event_source::database || event.cameras != 0) return;
    std::vector<partition_file> found;
    for (const rec_domain domain : {REC_DOMAIN_PRIMARY, REC_DOMAIN_SECONDARY}) {
        if (std::ranges::find(event.files, domain, &partition_file::domain) == event.files.end())
            continue;
        for (const fs_partition_id id : fs_find_lead(domain, event.start, event.end())) {
            fs_partition_record each{.id = id, .entry = {}};
            const auto has_it = [id](const std::vector<partition_file> &files) {
                return std::ranges::find(files, id, &partition_file::id) != files.end();
            };
            // A partition already in the event, or found for the other domain, isn't taken twice.
            // One that is still being written, or whose record can't be read, is passed over.
            if (!has_it(event.files) && !has_it(found) && !fs_is_being_written(id) &&
                fs_get_partition(id, &each.entry))
                found.push_back(file_of(each, domain));
        }
    }
    event.files.insert(event.files.begin(), found.begin(), found.end());
}

std::vector<archive_event> ended_before(std::uint32_t now) {
    std::vector<archive_event> found;
    add_from_database(found, now);
    add_from_lists(found, now);
    return found;
}

// An event of this moment lasts a little longer, and so do its pictures on their way to the drive.
constexpr std::uint32_t soon = 10;
// Events that end ten seconds from now or later aren't waited for. With now at 1000 and the last
// end at 1004 it sleeps 6 seconds, until 1006; with the last end at 998 it doesn't sleep.
void await_end(const std::vector<archive_event> &events) {
    const std::uint32_t now = timer_wall_seconds();
    std::uint32_t last = 0;
    for (const archive_event &each : events)
        if (each.end() < now + soon) last = std::max(last, each.end());
    if (last + 1 >= now) OS_SLEEP((last + 2 - now) * os_ticks_per_second());
}

// What the recording can't leave, or is still to come.
bool drop_unfinished(archive_event &event) {
    // Worked out before the files are erased, as it needs them. A partition being written that
    // begins just at the event's end takes nothing from it: it is erased without making the event
    // incomplete.
    const bool lacks_some = event.end() > timer_wall_seconds() ||
                            std::ranges::any_of(event.files, [&](const partition_file &each) {
                                return is_being_written(each) && each.start_time < event.end();
                            });
    std::erase_if(event.files, is_being_written);
    if (lacks_some)
        log_printf(LOG_ERROR, "DOWNLOAD: Time asked for goes over the current partition!\n");
    return lacks_some;
}

} // namespace

std::string archive_event::title() const {
    return source == event_source::database ? std::to_string(static_cast<std::uint32_t>(id)) : name;
}

// A partition can be written again for a later time; its start then differs from the one
// remembered, and the file counts as gone.
bool is_still_there(const partition_file &file) {
    vid_index_entry entry;
    return fs_get_partition(file.id, &entry) && entry.start_time == file.start_time;
}

std::vector<archive_event> waiting_events(bool up_to_now, bool *is_done) {
    // Looking ahead by soon finds the events about to end, so that they are waited for and join
    // this run.
    if (up_to_now) await_end(ended_before(timer_wall_seconds() + soon));
    std::vector<archive_event> found = ended_before(timer_wall_seconds());
    find_files(found);
    if (up_to_now) {
        close_partitions(found);
        // The partitions just ended may have other end times and counts than the copies taken
        // before.
        find_files(found);
    }
    const auto still_lies_there = [](const archive_event &each) {
        return std::ranges::any_of(each.files, is_being_written);
    };
    // Worked out before the erasing below, which removes the very events that make it false.
    // Without up_to_now it is false in any case, as no partition was ended for the events.
    if (is_done != nullptr) *is_done = up_to_now && std::ranges::none_of(found, still_lies_there);
    std::erase_if(found, [&](const archive_event &each) {
        return each.files.empty() || still_lies_there(each);
    });
    std::ranges::for_each(found, add_lead);
    return found;
}

// is_whole must not be null. An unreadable list returns with it false. Once the first files are
// checked, later steps can only turn it off: for unfinished events, drives that are away, or
// events left without files.
std::vector<archive_event> requested_events(const std::string &list, bool *is_whole) {
    *is_whole = false;
    std::vector<archive_event> found;
    const auto text = fs_read_text(list.c_str());
    if (!text) {
        log_printf(LOG_ERROR, "DOWNLOAD: failed to open user INI file (%s) for reading\n",
                   list.c_str());
        return found;
    }
    for (const listed_event &each : read_event_list(*text))
        found.push_back(entry_of(each.event, event_source::request, 0, each.domain));
    find_files(found);
    // Keeps the partitions as they were before the wait and the move, which may cost some of them;
    // a later lookup wouldn't show what is gone.
    const std::vector<archive_event> first = found;
    await_end(found);
    find_files(found);
    close_partitions(found);
    find_files(found);
    // A full store has gone on over its oldest partitions, which may have been asked for.
    *is_whole = std::ranges::all_of(first, [](const archive_event &each) {
        return std::ranges::all_of(each.files, is_still_there);
    });
    // drop_unfinished() stands first because it also erases files: behind a true may_lack_files it
    // would be skipped.
    for (archive_event &each : found)
        if (drop_unfinished(each) || each.may_lack_files) *is_whole = false;
    std::erase_if(found, [is_whole](const archive_event &each) {
        if (!each.files.empty()) return false;
        *is_whole = false;
        log_printf(LOG_ERROR, "DOWNLOAD: The event is not on the disk and can therefore no longer "
                              "be archived off!!!\n");
        return true;
    });
    std::ranges::for_each(found, add_lead);
    // Stable, so events with the same start keep the order of the list.
    std::ranges::stable_sort(found, {}, &archive_event::start);
    log_printf(LOG_DEBUG, "DOWNLOAD: Manual %zu entries\n", found.size());
    return found;
}

} // namespace archives
