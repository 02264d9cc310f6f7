/*
 * Keeps a list of what was copied to each destination, in memory and as text lines in a log on the
 * drive. The constructor reads the log, drops lines that are out of date and writes the rest anew.
 * After that begin() and done() append single lines, while take_leftovers(), forget() and finish()
 * rewrite the whole. A later line about the same file and destination replaces an earlier one, so
 * a copy that was cut short shows as an unfinished line. Text that couldn't be written waits in
 * `unstored` for the next object in this process.
 */
#include "transfer/archive/copied.h"

#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <cstdio>

namespace archives {

namespace {

const std::string path = "/logdrive/logs/partition.txt";
const std::string new_path = "/logdrive/logs/partition.new"; // about to take its place

// What the drive didn't take. A run that forgets what it copied would fill the server with it, each
// time anew.
std::string unstored;

// All of it is on the drive when this returns.
bool write_text(const std::string &file_path, const std::string &text, int how) {
    posix::descriptor file(file_path, posix::WRONLY | posix::CREAT | how);
    // A short write is a failure, too: store() deletes the old log on the strength of this result.
    return file &&
           posix::write(file.fd(), text.data(), text.size()) == static_cast<int>(text.size()) &&
           posix::fsync(file.fd()) == 0 && file.close() == 0;
}

// `is_of_this_run` isn't written, so a line that is read starts with false. The place comes last
// and may hold commas, the digest may not.
std::string text_of_line(const copied_file &line) {
    return str_printf("%d,%d,%u,%u,%u,%s,%s\n", line.id.realm, line.id.file, line.start_time,
                      line.destination, line.records, line.digest.c_str(), line.place.c_str());
}

} // namespace

copied_files::copied_files(const std::string &destination)
    : destination_(crc32_buf(destination.data(), destination.size())) {
    // store() unlinks the old log before it renames the new one, and a power cut in between leaves
    // just the new one.
    if (fs_is_missing(path.c_str())) posix::rename(new_path.c_str(), path.c_str());
    std::string text = fs_read_text(path.c_str()).value_or("");
    // Without a newline rfind() gives npos, and npos + 1 is 0: nothing is left.
    text.resize(text.rfind('\n') + 1); // a power cut may have left a part of the last line
    // Behind the drive's text, because later lines win.
    text += unstored;
    for (const std::string &line : text_lines(text)) {
        copied_file each;
        int behind = 0; // the numbers; older units wrote one less
        int digest = 0;
        // %n doesn't count in the result. "5,12,1700,99,3,AB,x" gives `behind` 13 and `digest` 15;
        // without the "3," `digest` stays 0 and the digest's text starts at 13.
        if (std::sscanf(line.c_str(), "%d,%d,%u,%u,%n%u,%n", &each.id.realm, &each.id.file,
                        &each.start_time, &each.destination, &behind, &each.records, &digest) < 4 ||
            behind == 0)
            continue;
        // A digest such as 07AB starts with digits, and %u has taken the 7 for records before the
        // comma failed to match.
        if (digest == 0) each.records = 0;
        const auto at = static_cast<std::size_t>(std::max(behind, digest));
        const std::size_t comma = line.find(',', at);
        if (comma == line.npos) continue;
        each.digest = line.substr(at, comma - at);
        each.place = line.substr(comma + 1);
        std::erase_if(lines_, [&](const copied_file &older) {
            return older.id == each.id && older.destination == each.destination;
        });
        const bool is_current = is_still_there({.id = each.id, .start_time = each.start_time});
        // An unfinished line outlives its recording, for take_leftovers() has to name the half
        // file.
        if (is_current || !each.is_whole()) lines_.push_back(std::move(each));
    }
    store();
}

std::vector<copied_file> copied_files::take_leftovers() {
    std::vector<copied_file> found;
    std::erase_if(lines_, [&](const copied_file &each) {
        if (each.destination != destination_ || each.is_whole() ||
            is_still_there({.id = each.id, .start_time = each.start_time}) ||
            fs_partition_path(each.id).empty()) // its drive is away
            return false;
        found.push_back(each);
        return true;
    });
    if (!found.empty()) store();
    return found;
}

// The pointer goes into `lines_`: a new entry or an erased one may leave it dangling.
const copied_file *copied_files::find(const partition_file &file) const {
    const auto found = std::ranges::find_if(lines_, [&](const copied_file &each) {
        return each.id == file.id && each.start_time == file.start_time &&
               each.destination == destination_;
    });
    return found == lines_.end() ? nullptr : &*found;
}

copied_file &copied_files::entry_of(const partition_file &file) {
    for (copied_file &each : lines_)
        if (each.id == file.id && each.start_time == file.start_time &&
            each.destination == destination_)
            return each;
    return lines_.emplace_back(
        copied_file{file.id, file.start_time, destination_, file.records, "", "", false});
}

void copied_files::begin(const partition_file &file, const std::string &place) {
    copied_file &line = entry_of(file);
    line.digest = copied_file::unfinished;
    line.records = file.records;
    line.place = place;
    append(line);
}

void copied_files::done(const partition_file &file, const std::string &place,
                        const std::string &digest) {
    copied_file &line = entry_of(file);
    line.digest = digest.empty() ? copied_file::no_digest : digest;
    line.place = place;
    line.is_of_this_run = true;
    append(line);
}

// The start time isn't compared, so lines about earlier recordings in the same partition go, too.
void copied_files::forget(const partition_file &file) {
    std::erase_if(lines_, [&](const copied_file &each) {
        return each.id == file.id && each.destination == destination_;
    });
    store();
}

void copied_files::finish() {
    std::erase_if(lines_, [&](const copied_file &each) {
        return each.destination == destination_ && !each.is_of_this_run;
    });
    store();
}

void copied_files::use(const partition_file &file) {
    entry_of(file).is_of_this_run = true;
}

void copied_files::append(const copied_file &line) const {
    const std::string text = text_of_line(line);
    if (write_text(path, text, posix::APPEND)) return;
    unstored += text;
    log_printf(LOG_ERROR, "DOWNLOAD: failed to create partition log %s\n", path.c_str());
}

void copied_files::store() const {
    unstored.clear();
    if (lines_.empty()) {
        if (!fs_is_missing(path.c_str()) && posix::unlink(path.c_str()) == 0)
            log_printf(LOG_DEBUG, "DOWNLOAD: deleted old partition log <%s>\n", path.c_str());
        return;
    }
    std::string text;
    for (const copied_file &each : lines_) text += text_of_line(each);
    // The new log is synced before the old one goes, so one of them is complete at each moment.
    if (!write_text(new_path, text, posix::TRUNC) ||
        (posix::unlink(path.c_str()) != 0 && !fs_is_missing(path.c_str())) ||
        posix::rename(new_path.c_str(), path.c_str()) != 0) {
        // The whole list: append() may add to it, and the next constructor reads it after the
        // drive's text.
        unstored = text;
        log_printf(LOG_ERROR, "DOWNLOAD: failed to create partition log %s\n", path.c_str());
    }
}

} // namespace archives
