/*
 * Builds two texts during an archive, a full one about the present event and a short one for the
 * history, and writes them to the drive of the logs. An event_log has to see begin first, which
 * starts both texts anew and settles the file name; files and errors are then collected in memory
 * until end writes everything out. What end returns is the path of a local copy, place tells where
 * it belongs on the target, and forget deletes the local copy. The list of a run's events stands
 * apart and needs no event_log.
 */
#include "transfer/archive/logs.h"

#include "alarms/events/events.h"
#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "runtime/timers/timers.h"
#include "runtime/times/times.h"
#include "sysvars/core/core.h"
#include "transfer/archive/userevents.h"

#include <array>
#include <cstdlib>

namespace archives {

namespace {

// Has to stay above session_paths, which is built from it: within one file such objects are set up
// in the order in which they are written.
const std::string folder = "/logdrive/logs/";
// The second one is for a drive of the logs that is full or away.
const std::array<std::string, 2> session_paths{folder + "session.txt", "/tempdrive/session.txt"};

void append(const std::string &name, const std::string &text) {
    const std::string path = folder + name + ".txt";
    constexpr std::uint64_t longest = 512'000;
    posix::stat_record known;
    // The size is looked at before writing, so a file may pass 512000 bytes by one text. The next
    // call then moves it to "_bak", in place of the older one.
    if (posix::stat(path.c_str(), &known) == 0 && known.size > longest) {
        const std::string backup = folder + name + "_bak.txt";
        posix::unlink(backup.c_str());
        posix::rename(path.c_str(), backup.c_str());
    }
    const posix::descriptor file(path, posix::WRONLY | posix::CREAT | posix::APPEND);
    if (!file || posix::write(file.fd(), text.data(), text.size()) != static_cast<int>(text.size()))
        log_printf(LOG_ERROR, "DOWNLOAD: failed to append download log to logfile (%s)\n",
                   path.c_str());
}

std::string now_text() {
    const std::int32_t offset = sys_utc_offset();
    // The offset is in seconds and is printed in minutes, so 3600 gives " +0060".
    return time_text(local_time_now(offset), "%d%b%Y %X") + str_printf(" %+05d", offset / 60);
}

// The database's line about an event, which also says what the log is called.
std::string database_line(std::uint64_t id, event_names *names) {
    char *text = nullptr;
    std::size_t length = 0;
    std::FILE *const stream = open_memstream(&text, &length);
    if (stream == nullptr) return "";
    dbase_event_text(stream, id, names);
    // Closing the stream makes text and length final, so the string is built only after it. The
    // buffer is malloc'ed by open_memstream and has to be freed here.
    std::fclose(stream);
    std::string line(text, length);
    std::free(text);
    return line;
}

} // namespace

void event_log::begin(const archive_event &event) {
    session_ = "Logfile for automatic FTP downloading of events\r\n" + target_.log_header();
    if (event.domain != REC_DOMAIN_ALL && fs_domain_partitions(REC_DOMAIN_SECONDARY) != 0)
        session_ += "Record domain, " + std::string(rec_domain_name(event.domain)) + "\r\n";
    session_ += "System name, " + own_folder() + "\r\nDownload started, " + now_text() + "\r\n\n";
    // The event's times are shown with its own offset, not with the unit's present one, which
    // now_text uses.
    const std::int64_t local = std::int64_t{event.start} + event.utc_offset;
    if (event.source == event_source::database) {
        event_names names;
        session_ += database_line(event.id, &names);
        file_name_ = names.file;
    } else {
        session_ += "User Event, ";
        session_ += event.cameras != 0 ? "Cams selected, " : str_printf("Cam %d, ", event.camera);
        session_ += event.name + ", " + time_text(local, "%d%b%Y %X") +
                    str_printf(", %+05d, %u Seconds\r\n", event.utc_offset / 60, event.duration);
        file_name_ = as_file_name(event.name) + ".txt";
    }
    // Only a database event can come here without a name, since a user event's ends in ".txt". It
    // is then called after its local start, such as "235959.txt".
    if (file_name_.empty()) file_name_ = time_text(local, "%H%M%S") + ".txt";
    session_ += "PAR name, realm:filenumber, watermark\r\n";
    constexpr const char *format = "%a %d %b %Y %H:%M:%S";
    archive_ = "#---------------------------------------\r\nDest  " + target_.name() +
               "\r\nFrom  " + time_text(local, format) + "\r\nTo    " +
               time_text(local + event.duration, format) + "\r\n";
}

void event_log::add_file(const partition_file &file, const std::string &place,
                         const std::string &digest) {
    session_ +=
        str_printf("%s, %d:%d, %s\r\n", place.c_str(), file.id.realm, file.id.file, digest.c_str());
    archive_ += "File  " + place + "\r\nWmark " + digest + "\r\n";
}

void event_log::add_error(const partition_file &file) {
    const std::string line = "Error downloading " + file.path + " \r\n";
    session_ += line;
    archive_ += line;
}

std::string event_log::end() {
    session_ += "\r\nDownload ended, " + now_text() + "\r\n\n";
    append("archive", archive_);
    append("download", session_);
    // Unlike the two histories, the event's own log has a second drive to fall back on; the caller
    // gets whichever path took it.
    for (const std::string &each : session_paths)
        if (fs_store_text(each, session_) == 0) return each;
    log_printf(LOG_ERROR, "DOWNLOAD: failed to create logfile (%s)\n", session_paths[0].c_str());
    return "";
}

std::string event_log::place(const archive_event &event) const {
    const bool is_own = event.source == event_source::database;
    return event.folder + (is_own ? "/AUTO/" : "/USER/") + file_name_;
}

void event_log::forget() const {
    // end may have used either path, so both are removed; where there is no file, unlink just
    // fails.
    for (const std::string &each : session_paths) posix::unlink(each.c_str());
}

std::string store_request_list(const std::vector<archive_event> &events) {
    std::string text;
    for (const archive_event &each : events) {
        text += each.source == event_source::database ? "Event, " + each.title() + ", "
                                                      : "User event, " + each.title() + " ";
        // The mask is printed as two halves of 32 bits, the high one first: bit 32 alone gives
        // "Cams 0000000100000000".
        text += each.cameras == 0
                    ? str_printf("Cam %d, ", each.camera)
                    : str_printf("Cams %08X%08X, ", static_cast<std::uint32_t>(each.cameras >> 32),
                                 static_cast<std::uint32_t>(each.cameras));
        text += time_text(each.start, "%d%b%Y %X") + " UTC\r\n";
    }
    std::string path = folder + "request.txt";
    if (fs_store_text(path, text) == 0) return path;
    log_printf(LOG_ERROR, "DOWNLOAD: failed to create requested download list\n");
    return "";
}

} // namespace archives
