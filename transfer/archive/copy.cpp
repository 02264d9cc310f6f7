/*
 * Copies a list of events to one target and tells whether the run was whole. run() takes the
 * events in turn: copy_event() brings over partition files, or files of selected pictures, through
 * copy_file() and send(), then complete() puts the event's log there and has the event marked as
 * archived. `known_` holds what earlier runs left at the target, so whole files are skipped and
 * halves replaced. A failed event is counted and the next one tried, but a lost target ends the
 * run. For targets that are burnt later the marking is put off to the end of run().
 */
#include "transfer/archive/copy.h"

#include "alarms/events/events.h"
#include "fs/posix/descriptor.h"
#include "pictures/watermark/watermark.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "transfer/archive/archive.h"
#include "transfer/archive/copied.h"
#include "transfer/archive/estimate.h"
#include "transfer/archive/logs.h"
#include "transfer/archive/manager.h"
#include "transfer/archive/selected.h"
#include "transfer/archive/settings.h"
#include "transfer/archive/userevents.h"

#include <algorithm>
#include <utility>

namespace archives {

namespace {

// copy_file() tells `overwritten` of a single file, and copy_files() turns that into `in_part` or
// `no` for the event. Of these results just `lost` makes run() give up the events that follow.
enum class copied {
    yes,
    in_part,     // the rest of the event was overwritten
    overwritten, // before it was there
    no,
    lost,
};

constexpr int most_refusals = 3; // of one file, under different names

bool domains_have_folders() {
    return fs_domain_partitions(REC_DOMAIN_PRIMARY) != 0 &&
           fs_domain_partitions(REC_DOMAIN_SECONDARY) != 0;
}

// "31Dec2026/DIR00001/VID00064.PAR"
std::string wanted_place(const archive_event &event, const partition_file &file) {
    const std::size_t name = file.path.rfind('/');
    // In "/mnt/a/DIR00001/VID00064.PAR" this is 6, and "/DIR00001/VID00064.PAR" goes behind the
    // event's folder. The path needs two slashes, as substr() throws for npos.
    const std::size_t folder = file.path.rfind('/', name - 1);
    std::string place = event.folder;
    // Where both domains have partitions, the domain's name keeps their files apart.
    if (domains_have_folders()) place += "/" + std::string(rec_domain_name(file.domain));
    return place + file.path.substr(folder);
}

std::string digest_of(const partition_file &file) {
    constexpr int step = 256;
    watermark digest{};
    // An empty digest doesn't fail the copy: done() writes NO_DIGEST for it.
    if (watermark_hash_file(file.path.c_str(), step, &digest) != 0) return "";
    std::string text;
    // Two digits for each byte, so 10 becomes "0A" and the length stays the same.
    for (const std::uint8_t each : digest) text += str_printf("%02X", each);
    return text;
}

class copier {
  public:
    // `known_` reads and rewrites its log right here, before run(). The target is held by
    // reference and has to outlive the copier.
    copier(archive_target &target, std::uint32_t options)
        : target_(target), options_(options), known_(target.identity()), log_(target) {}

    result run(const std::vector<archive_event> &events);

  private:
    copied copy_event(const archive_event &event);
    copied copy_files(const archive_event &event);
    copied copy_selected(const archive_event &event);
    copied copy_file(const archive_event &event, const partition_file &file);
    copied send(const archive_event &event, const partition_file &file, std::string &place);
    std::string free_place(const std::string &wanted, int &number);
    bool may_replace(const std::string &place, const std::string &local);
    std::uint64_t bytes_to_copy(const archive_event &event) const;
    void mark(const archive_event &event);
    copied complete(const archive_event &event);

    archive_target &target_;
    std::uint32_t options_;
    copied_files known_;
    event_log log_;
    picture_selector selector_;
    // Counts down over the whole run, for estimate_progress().
    int files_left_ = 0;
    std::uint32_t percent_ = 0;
    int copied_ = 0, repeated_ = 0, skipped_ = 0, errors_ = 0;
    bool is_full_ = false;
    // Points into the vector that run() was given, so it is good during that call only.
    std::vector<const archive_event *> to_be_burnt_;
};

// What lies there stays, whatever it is. "" when a server says that it has every name.
std::string copier::free_place(const std::string &wanted, int &number) {
    constexpr int most = 1000;
    // A name without a dot gets its number at the end, since npos is cut down to the length.
    const std::size_t extension = std::min(wanted.rfind('.'), wanted.size());
    // `number` belongs to the caller, so the next call goes on behind a refused name. 2 turns
    // "VID00064.PAR" into "VID00064_2.PAR"; 1 leaves it as it is. Cancelling ends the search with
    // "", too.
    for (; number < most && !is_cancelled(); ++number) {
        std::string place = wanted;
        if (number > 1) place.insert(extension, "_" + std::to_string(number));
        if (target_.size_of(place) < 0) return place;
    }
    log_printf(LOG_ERROR, "DOWNLOAD: no name is free for %s\n", wanted.c_str());
    return "";
}

// A half file that was left there. Where the next depot's server has the same address a whole one
// is another recording.
bool copier::may_replace(const std::string &place, const std::string &local) {
    posix::stat_record own;
    if (posix::stat(local.c_str(), &own) != 0) return false;
    const auto size = static_cast<std::int64_t>(own.size);
    const std::int64_t there = target_.size_of(place);
    // With 1000 bytes here, 400 there are a half file and may be replaced, 1000 may not. A
    // negative size that isn't `unknown_size` passes as well.
    if (there != archive_target::unknown_size) return there < size;
    // Without a size, the bytes where a whole file would end decide: if none can be had, it counts
    // as a half.
    return target_.end_of(place, size).value_or("").empty();
}

// `place` goes both ways: a half file's place to try first, or "", and on return the one that was
// used, which copy_file() needs for done() or remove().
copied copier::send(const archive_event &event, const partition_file &file, std::string &place) {
    const std::string wanted = wanted_place(event, file);
    int number = 1;
    for (int refusals = 0; refusals < most_refusals; ++refusals) {
        if (place.empty()) place = free_place(wanted, number);
        if (place.empty()) return copied::no;
        // Before the first byte is sent, so that after a power cut the log names the half file.
        known_.begin(file, place);
        const put_result sent = target_.put(file.path, place);
        if (sent == put_result::done) return copied::yes;
        if (sent == put_result::lost) return copied::lost;
        if (sent == put_result::failed) return copied::no;
        place.clear(); // a half one that may not be replaced, or a name that others took
        ++number;
    }
    return copied::no;
}

copied copier::copy_file(const archive_event &event, const partition_file &file) {
    tell_phase(0x100000 | percent_);
    // Made-up files aren't looked up, so they are sent each time.
    const copied_file *known = file.is_made_up ? nullptr : known_.find(file);
    if (known != nullptr && known->is_whole()) {
        // What this run has copied or found needs no second look at the target. Otherwise has()
        // compares, and where it can't read the end, it believes a line that has a record count.
        if (known->has_all_of(file) &&
            (known->is_of_this_run || target_.has(file.path, known->place, known->records != 0))) {
            // Counted before use(), which sets the flag that tells the two apart.
            ++(known->is_of_this_run ? repeated_ : skipped_);
            log_printf(LOG_DEBUG, "DOWNLOAD: already downloaded %s\n", file.path.c_str());
            known_.use(file);
            log_.add_file(file, known->place, known->digest);
            return copied::yes;
        }
        // This erases the line that `known` points to. The old copy's place isn't taken again:
        // send() looks for a free name.
        known_.forget(file);
        known = nullptr;
    }
    std::string place =
        known != nullptr && may_replace(known->place, file.path) ? known->place : "";
    // Recording may reuse the partition at any time, so this is asked before sending and once more
    // after the digest. Then the bytes sent and the digest are of the same recording.
    const auto is_gone = [&] { return !file.is_made_up && !is_still_there(file); };
    copied done = is_gone() ? copied::overwritten : send(event, file, place);
    std::string digest;
    if (done == copied::yes) {
        tell_phase(0x20000 | percent_);
        if ((options_ & OPTION_NO_WATERMARK) == 0) digest = digest_of(file);
    }
    // A lost target keeps its result, as run() has to stop for it.
    if (done != copied::lost && is_gone()) {
        log_printf(LOG_ERROR, "DOWNLOAD: %s was overwritten before it was copied\n",
                   file.path.c_str());
        if (done == copied::yes) target_.remove(place);
        done = copied::overwritten;
    }
    if (done != copied::yes) {
        log_printf(LOG_ERROR, "DOWNLOAD: Error downloading %s\n", file.path.c_str());
        log_.add_error(file);
        return done;
    }
    ++copied_;
    known_.done(file, place, digest);
    log_.add_file(file, place, digest);
    return done;
}

copied copier::copy_files(const archive_event &event) {
    std::size_t overwritten = 0;
    for (const partition_file &file : event.files) {
        if (is_cancelled()) return copied::no;
        const copied done = copy_file(event, file);
        if (done == copied::overwritten)
            ++overwritten;
        else if (done != copied::yes)
            return done;
        --files_left_;
        if (event.source != event_source::request) estimate_progress(files_left_, event.domain);
    }
    // One of three files overwritten gives `in_part`, all three give `no`. An event without files
    // is `yes`.
    if (overwritten == 0) return copied::yes;
    return overwritten < event.files.size() ? copied::in_part : copied::no;
}

// Pictures of some cameras are put together in files of their own.
copied copier::copy_selected(const archive_event &event) {
    copied done = copied::yes;
    // Once `done` isn't `yes`, no further file is copied and the first failure is kept.
    const bool is_whole = selector_.select(event, !target_.is_burnt_later(), [&](const auto &file) {
        if (is_cancelled()) done = copied::no;
        if (done == copied::yes) done = copy_file(event, file);
        return done == copied::yes;
    });
    // The files made here don't match the event's partitions one by one, so all of those are taken
    // off at once.
    files_left_ -= static_cast<int>(event.files.size());
    // The selection itself may fail though each file that it made was copied.
    return done == copied::yes && !is_whole ? copied::no : done;
}

void copier::mark(const archive_event &event) {
    // A clock that isn't set could give a time as low as the mark for waiting events, and the
    // event would still seem to wait.
    const std::uint32_t now = std::max(timer_wall_seconds(), EVENT_AWAITS_ARCHIVE + 1);
    bool is_marked = true;
    if (event.source == event_source::request) return; // nobody asks again
    if ((options_ & OPTION_KEEPS_WAITING) != 0) return;
    if (event.source == event_source::database) {
        const int result = dbase_event_archived(event.id, event.end(), now);
        // Above 0 the event has grown since it was listed. It stays unmarked, and that is no
        // error.
        if (result > 0) {
            log_printf(LOG_DEBUG, "DOWNLOAD: event %s has become longer, its rest waits\n",
                       event.title().c_str());
            return;
        }
        is_marked = result == 0;
    } else {
        is_marked = user_event_archived(static_cast<int>(event.id), event.name, event.start, now,
                                        target_.name());
    }
    log_printf(is_marked ? LOG_DEBUG : LOG_ERROR, "DOWNLOAD: %s archive time for event %s\n",
               is_marked ? "update" : "couldn't update", event.title().c_str());
    if (!is_marked) ++errors_;
}

// The event's log belongs to it: only there the files' watermarks stand.
copied copier::complete(const archive_event &event) {
    const std::string log = log_.end();
    // Starts as `refused` just to enter the loop; without a log the loop is passed over.
    put_result sent = log.empty() ? put_result::failed : put_result::refused;
    int number = 1;
    for (int i = 0; sent == put_result::refused && i < most_refusals; ++i, ++number) {
        const std::string place = free_place(log_.place(event), number);
        sent = place.empty() ? put_result::failed : target_.put(log, place);
    }
    // Not before the loop, which may send the local log up to three times.
    log_.forget();
    if (sent != put_result::done) {
        ++errors_;
        log_printf(LOG_ERROR, "DOWNLOAD: error uploading the log of event %s\n",
                   event.title().c_str());
        return sent == put_result::lost ? copied::lost : copied::no;
    }
    if (target_.is_burnt_later())
        to_be_burnt_.push_back(&event);
    else
        mark(event);
    return copied::yes;
}

copied copier::copy_event(const archive_event &event) {
    log_.begin(event);
    const copied done = event.cameras == 0 ? copy_files(event) : copy_selected(event);
    const bool is_request = event.source == event_source::request;
    // Each disc would hold the same beginning again, and so would files of selected pictures.
    const bool may_wait = !is_request && event.cameras == 0 && !target_.is_burnt_later();
    // The event is neither marked nor given its log yet. Its files are in `known_`, so a later run
    // can skip them and fetch the rest.
    if (done == copied::yes && event.may_lack_files && may_wait) {
        log_printf(LOG_DEBUG, "DOWNLOAD: event %s waits for a drive that may have more of it\n",
                   event.title().c_str());
        return done;
    }
    if (done == copied::yes) return complete(event);
    ++errors_;
    // It still counts as an error, so the run ends as incomplete though the log is sent.
    if (done == copied::in_part && is_request) return complete(event); // nobody asks again
    log_printf(LOG_ERROR, "DOWNLOAD: error uploading realms for event %s\n", event.title().c_str());
    log_.add_text("*** Error uploading realms for event " + event.title() + "\r\n");
    log_.end();
    log_.forget();
    return done;
}

// Files of one size hold selected pictures, too, and the last of them isn't full.
std::uint64_t copier::bytes_to_copy(const archive_event &event) const {
    std::uint64_t size = 0, largest = 1;
    for (const partition_file &each : event.files) {
        posix::stat_record local;
        const copied_file *const known = known_.find(each);
        if (posix::stat(each.path.c_str(), &local) != 0) continue;
        largest = std::max<std::uint64_t>(largest, local.size);
        // A half file counts in full, since it is sent again from its beginning or under another
        // name.
        if (known == nullptr || !known->has_all_of(each)) size += local.size;
    }
    if (event.cameras == 0) return size;
    // Rounded up to whole files, with one to spare: for files of 100 bytes, 250 selected bytes
    // give 300, and 200 give 300 as well. `largest` starts at 1, so there is no division by zero.
    return (size_of_selected(event) / largest + 1) * largest;
}

result copier::run(const std::vector<archive_event> &events) {
    // No line is of this run yet, so this drops what is known of this destination.
    if (target_.is_burnt_later()) known_.finish(); // a new disc has nothing
    // A file there that is as large as a whole one stays, since it may be another recording.
    for (const copied_file &each : known_.take_leftovers())
        if (may_replace(each.place, fs_partition_path(each.id))) target_.remove(each.place);
    for (const archive_event &each : events) files_left_ += static_cast<int>(each.files.size());
    bool is_lost = false;
    std::size_t index = 0;
    for (const archive_event &each : events) {
        // The third of eight events gives 2 * 100 / 8 = 25. It stays below 100, clear of the bits
        // that tell_phase() gets with it.
        percent_ = static_cast<std::uint32_t>(index++ * 100 / events.size());
        constexpr int least_minutes = 2;
        // A negative value doesn't stop the run; 0 and 1 do.
        if (const int left = minutes_left(); left >= 0 && left < least_minutes) {
            log_printf(LOG_ERROR, "DOWNLOAD: power down in %d minutes, download terminated\n",
                       left);
            database_write("Download terminated", 0);
            ++errors_;
            break;
        }
        if (!target_.can_hold(bytes_to_copy(each))) {
            log_printf(LOG_ERROR, "DOWNLOAD: no room for event %s\n", each.title().c_str());
            is_full_ = true;
            continue; // a smaller one may fit
        }
        is_lost = copy_event(each) == copied::lost;
        if (is_lost || is_cancelled()) break;
    }
    tell_phase(100);
    result burnt = RUN_DONE;
    if (target_.is_burnt_later() && !to_be_burnt_.empty() && !is_cancelled())
        burnt = target_.finish();
    if (burnt == RUN_DONE) {
        for (const archive_event *each : to_be_burnt_) {
            // finish() may come long after copy_file() looked at the partitions, so they are
            // checked again. Selected pictures have files of their own and don't depend on them.
            if (each->cameras != 0 || std::ranges::all_of(each->files, is_still_there)) {
                mark(*each);
                continue;
            }
            log_printf(LOG_ERROR, "DOWNLOAD: event %s was overwritten before it was burnt\n",
                       each->title().c_str());
            ++errors_;
        }
    }
    log_printf(LOG_DEBUG,
               "DOWNLOAD: %d realms downloaded, %d realms duplicated in list, %d realms downloaded "
               "last session\n",
               copied_, repeated_, skipped_);
    const bool is_whole =
        errors_ == 0 && !is_lost && !is_full_ && !is_cancelled() && burnt == RUN_DONE;
    if (errors_ != 0) log_printf(LOG_ERROR, "DOWNLOAD: %d download errors\n", errors_);
    // What a request took isn't all that waiting events have there.
    const bool is_request = !events.empty() && events[0].source == event_source::request;
    // After an incomplete run the old lines stay, so the next one needn't send those files again.
    // The first event speaks for the whole list here.
    if ((is_whole && !is_request) || target_.is_burnt_later()) known_.finish();
    if (burnt != RUN_DONE) return burnt;
    return is_cancelled() ? RUN_CANCELLED : is_whole ? RUN_DONE : RUN_INCOMPLETE;
}

} // namespace

std::string end_of_file(const std::string &path, std::int64_t size) {
    const posix::descriptor file(path, posix::RDONLY);
    std::string bytes(end_length, '\0');
    // A file shorter than `end_length` is read from its start, as the offset can't go below 0.
    posix::lseek(file.fd(), std::max<std::int64_t>(size - end_length, 0), 0);
    const int read = posix::read(file.fd(), bytes.data(), bytes.size());
    // A failed read gives -1 and so an empty string, which has() never takes for a match.
    bytes.resize(static_cast<std::size_t>(std::max(read, 0)));
    return bytes;
}

// Another depot's server may have the same address, and another stick the same name, with another
// recording of that name there: all have the same size. Each ends with the times of its pictures.
bool archive_target::has(const std::string &local, const std::string &place, bool otherwise) {
    posix::stat_record own;
    if (posix::stat(local.c_str(), &own) != 0) return false;
    const auto size = static_cast<std::int64_t>(own.size);
    const std::int64_t there = size_of(place);
    // An unknown size isn't a mismatch yet: the end of the file decides.
    if (there != size && there != unknown_size) return false;
    const auto end = end_of(place, size);
    // No value means that the target can't tell, and the caller's `otherwise` holds. An empty end
    // is an answer, and it means no.
    return end ? !end->empty() && *end == end_of_file(local, size) : otherwise;
}

// A new copier for each run, so counters and lists start empty.
result download_files(archive_target &target, const std::vector<archive_event> &events,
                      std::uint32_t options) {
    return copier(target, options).run(events);
}

} // namespace archives
