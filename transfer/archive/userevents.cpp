#include "transfer/archive/userevents.h"

#include "fs/posix/descriptor.h"
#include "fs/tree/tree.h"
#include "runtime/bytes/bytes.h"
#include "runtime/inifile/inifile.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"
#include "runtime/times/times.h"
#include "transfer/archive/archive.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <optional>
#include <span>

namespace archives {

namespace {

constexpr const char *path = "/dbase_drive/dbase/user.dbf";
os_mutex changing("user_dbf");

// ---------------------------------------------------------------- records

enum place : std::size_t {
    at_start = 0,
    at_camera = 4,
    at_cameras = 8,
    at_name = 16,
    at_duration = 48,
    at_archived = 52,
    at_offset = 56,
    at_folder = 60,
    at_destination = 188,
    record_size = 316,
};
constexpr std::size_t name_size = at_duration - at_name;
using record = std::array<std::uint8_t, record_size>;

void put_text(record &bytes, std::size_t at, std::size_t size, std::string_view text) {
    text = utf8_cut(text, size - 1);
    std::ranges::copy(text, bytes.begin() + static_cast<std::ptrdiff_t>(at));
}

std::string take_text(const std::uint8_t *bytes, std::size_t size) {
    const auto *const text = reinterpret_cast<const char *>(bytes);
    return {text, strnlen(text, size)};
}

record stored(const user_event &event) {
    record bytes{};
    bytes::store_le32(&bytes[at_start], event.start);
    bytes::store_le32(&bytes[at_camera], static_cast<std::uint32_t>(event.camera));
    bytes::store_le64(&bytes[at_cameras], event.cameras);
    put_text(bytes, at_name, name_size, event.name);
    bytes::store_le32(&bytes[at_duration], event.duration);
    bytes::store_le32(&bytes[at_archived], event.archived);
    bytes::store_le32(&bytes[at_offset], static_cast<std::uint32_t>(event.utc_offset));
    put_text(bytes, at_folder, at_destination - at_folder, event.folder);
    put_text(bytes, at_destination, record_size - at_destination, event.destination);
    return bytes;
}

user_event loaded(const std::uint8_t *bytes) {
    return {
        .start = bytes::load_le32(bytes + at_start),
        .camera = static_cast<std::int32_t>(bytes::load_le32(bytes + at_camera)),
        .cameras = bytes::load_le64(bytes + at_cameras),
        .name = take_text(bytes + at_name, name_size),
        .duration = bytes::load_le32(bytes + at_duration),
        .archived = bytes::load_le32(bytes + at_archived),
        .utc_offset = static_cast<std::int32_t>(bytes::load_le32(bytes + at_offset)),
        .folder = take_text(bytes + at_folder, at_destination - at_folder),
        .destination = take_text(bytes + at_destination, record_size - at_destination),
    };
}

bool write_at(const posix::descriptor &file, std::size_t offset,
              std::span<const std::uint8_t> bytes) {
    return posix::lseek(file.fd(), static_cast<std::int64_t>(offset), 0) >= 0 &&
           posix::write(file.fd(), bytes.data(), bytes.size()) == static_cast<int>(bytes.size()) &&
           posix::fsync(file.fd()) == 0;
}

// Behind the last whole one: a power cut may have left a part of a record.
bool append(std::size_t count, const user_event &event) {
    fs_mkdir_parents(path);
    posix::descriptor file(path, posix::RDWR | posix::CREAT);
    if (!file) {
        log_printf(LOG_ERROR, "DOWNLOAD: failed to open / create user database %s\n", path);
        return false;
    }
    return write_at(file, count * record_size, stored(event)) && file.close() == 0;
}

// ---------------------------------------------------------------- lists

std::uint32_t number_of(std::string_view text) {
    return static_cast<std::uint32_t>(std::strtoll(std::string(text).c_str(), nullptr, 10));
}

mask64 cameras_of(std::string_view text) {
    const std::size_t comma = text.find(',');
    const mask64 first = mask64_from_hex(str_trim(text.substr(0, comma)));
    if (comma == text.npos) return first;
    return first << 32 | (mask64_from_hex(str_trim(text.substr(comma + 1))) & 0xFFFFFFFF);
}

rec_domain domain_of(std::string_view word) {
    if (stricmp(word, "all") == 0) return REC_DOMAIN_ALL;
    return stricmp(word, "secondary") == 0 ? REC_DOMAIN_SECONDARY : REC_DOMAIN_PRIMARY;
}

bool has_pictures(const listed_event &each) {
    const std::uint32_t start = each.event.start;
    const auto recorded = fs_find_partitions(REC_DOMAIN_ALL, start, start + each.event.duration);
    return start != 0 && std::ranges::any_of(recorded, [&](const fs_partition_record &one) {
               return each.event.cameras == 0 || (one.entry.cam_mask & each.event.cameras) != 0;
           });
}

// A cancelled one stays so, though the list on the server goes on naming it.
bool is_same(const user_event &known, const user_event &wanted) {
    const std::uint32_t start = known.start != 0 ? known.start : known.archived;
    return start == wanted.start && known.name == wanted.name;
}

} // namespace

std::string as_file_name(std::string_view name) {
    std::string made(str_trim(name));
    for (char &each : made)
        if (static_cast<unsigned char>(each) < ' ' ||
            std::string_view("/\\:*?\"<>|\x7f").find(each) != std::string_view::npos)
            each = '_';
    // Drives drop these at the end, and a name of nothing else leads elsewhere.
    for (std::size_t i = made.size(); i > 0 && (made[i - 1] == '.' || made[i - 1] == ' '); --i)
        made[i - 1] = '_';
    return made.empty() ? "_" : std::string(utf8_cut(made, 60));
}

std::vector<listed_event> read_event_list(std::string_view text) {
    std::vector<listed_event> found;
    for (const ini_section &section : ini_sections(text)) {
        listed_event each;
        each.event.name = utf8_cut(section.name, name_size - 1);
        bool has_start = false, has_duration = false, is_named = false;
        for (const std::string &line : section.lines) {
            const std::size_t equals = line.find('=');
            if (equals == line.npos) continue;
            const std::string_view key = str_trim(std::string_view(line).substr(0, equals));
            const std::string_view value = str_trim(std::string_view(line).substr(equals + 1));
            if (stricmp(key, "start_time") == 0) {
                each.event.start = number_of(value);
                has_start = true;
            } else if (stricmp(key, "offset") == 0) {
                each.event.utc_offset = static_cast<std::int32_t>(number_of(value));
            } else if (stricmp(key, "duration") == 0) {
                each.event.duration = number_of(value);
                has_duration = true;
            } else if (stricmp(key, "cameras") == 0) {
                each.event.cameras = cameras_of(value);
            } else if (stricmp(key, "event_title_directory") == 0) {
                is_named = number_of(value) != 0;
            } else if (stricmp(key, "domain") == 0) {
                each.domain = domain_of(value);
            }
        }
        const bool ends_before = each.event.start + each.event.duration < each.event.start;
        if (!has_start || !has_duration || ends_before) continue;
        if (~each.event.cameras == 0) each.event.cameras = 0;
        const std::int64_t local = std::int64_t{each.event.start} + each.event.utc_offset;
        each.event.folder = is_named ? as_file_name(each.event.name) : time_text(local, "%d%b%Y");
        found.push_back(std::move(each));
    }
    return found;
}

std::vector<user_event> user_events() {
    std::vector<user_event> found;
    const posix::descriptor file(path, posix::RDONLY);
    std::array<std::uint8_t, record_size> bytes{};
    while (file && posix::read(file.fd(), bytes.data(), bytes.size()) == record_size)
        found.push_back(loaded(bytes.data()));
    return found;
}

int parse_user_list(std::string_view text) {
    const os_mutex_guard hold(changing);
    std::vector<user_event> known = user_events();
    int listed = 0, added = 0, present = 0;
    for (const listed_event &each : read_event_list(text)) {
        const user_event &event = each.event;
        const char *const name = event.name.c_str();
        ++listed;
        if (std::ranges::any_of(known, [&](const auto &one) { return is_same(one, event); })) {
            ++present;
        } else if (!has_pictures(each)) {
            log_printf(LOG_DEBUG, "DOWNLOAD: event %s not on disk\n", name);
        } else if (append(known.size(), event)) {
            log_printf(LOG_DEBUG, "DOWNLOAD: user event %s added to the database.\n", name);
            known.push_back(event);
            ++added;
        }
    }
    log_printf(LOG_DEBUG,
               "DOWNLOAD: %d user events specified, %d added to database, (%d already in "
               "database)\n",
               listed, added, present);
    return added;
}

void parse_cancel_list(std::string_view text) {
    const os_mutex_guard hold(changing);
    for (const std::string &line : text_lines(text)) {
        const std::size_t equals = line.find('=');
        if (line[0] == '#' || equals == line.npos ||
            stristr(std::string_view(line).substr(0, equals), "event") == nullptr)
            continue;
        const std::string name(
            utf8_cut(str_trim(std::string_view(line).substr(equals + 1)), name_size - 1));
        log_printf(LOG_DEBUG, "FSIMAGEP: search for event %s and cancel\n", name.c_str());
        const std::vector<user_event> known = user_events();
        const auto found = std::ranges::find_if(known, [&](const user_event &each) {
            return each.name == name && each.start != 0 && each.archived == 0;
        });
        if (found == known.end()) continue;
        log_printf(LOG_DEBUG, "DOWNLOAD: event %s located!\n", name.c_str());
        user_event cancelled = *found;
        cancelled.archived = std::exchange(cancelled.start, 0);
        const posix::descriptor file(path, posix::RDWR);
        if (!file || !write_at(file, static_cast<std::size_t>(found - known.begin()) * record_size,
                               stored(cancelled)))
            log_printf(LOG_ERROR, "DOWNLOAD: failed to open user database %s\n", path);
    }
}

// The time comes last, since it says that the event is archived.
bool user_event_archived(int number, const std::string &name, std::uint32_t start,
                         std::uint32_t when, const std::string &destination) {
    const os_mutex_guard hold(changing);
    const std::vector<user_event> known = user_events();
    if (number < 1 || known.size() < static_cast<std::size_t>(number)) return false;
    const user_event &own = known[static_cast<std::size_t>(number - 1)];
    if (own.name != name || own.start != start) return false;
    const std::size_t at = static_cast<std::size_t>(number - 1) * record_size;
    record bytes{};
    put_text(bytes, at_destination, record_size - at_destination, destination);
    bytes::store_le32(&bytes[at_archived], when);
    const std::span<const std::uint8_t> all(bytes);
    const posix::descriptor file(path, posix::RDWR);
    return file && write_at(file, at + at_destination, all.subspan(at_destination)) &&
           write_at(file, at + at_archived, all.subspan(at_archived, 4));
}

} // namespace archives

void print_user_dbase_file(std::FILE *stream) {
    for (const archives::user_event &each : archives::user_events()) {
        const bool is_cancelled = each.start == 0;
        std::string text;
        if (!each.name.empty()) text += "Event: " + each.name + ", ";
        if (!each.folder.empty()) text += "Sub-directory: " + each.folder + ", ";
        text += time_text(is_cancelled ? each.archived : each.start, "%d%b%Y %X");
        text += str_printf(" (+%u Seconds) (UTC)\r\n", each.duration);
        if (is_cancelled)
            text += "\tCancelled\r\n";
        else if (each.archived != 0)
            text += "\tArchived at " + time_text(each.archived, "%d%b%Y %X") + " (UTC) to " +
                    each.destination + "\r\n";
        std::fputs(text.c_str(), stream);
    }
}
