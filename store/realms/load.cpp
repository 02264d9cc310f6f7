// Reads a realm: its control file, what is damaged in it from the partitions themselves, and what a
// power cut left open.
#include "store/realms/load.h"

#include "fs/api/api.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/realms/settings.h"
#include "store/services/services.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <string_view>

namespace {

std::array<char, 40> file_name(int file) {
    std::array<char, 40> name{};
    std::snprintf(name.data(), name.size(), "/DIR%05d/VID%05d.PAR", file / 64, file);
    return name;
}

// ---------------------------------------------------------------- one partition file

vid_index_entry entry_of(const partition_writer &writer) {
    return {writer.start_time(), std::max(writer.start_time(), writer.end_time()), 0,
            writer.entries(), writer.cameras()};
}

vid_index_entry entry_of(const partition_contents &contents) {
    return entry_of_index(*contents.index->lock(), contents.header.start_time);
}

// The metadata that was recorded among the pictures, as one document that ends with a zero.
std::vector<std::uint8_t> collect_xml(const partition_writer &writer) {
    constexpr std::size_t most = 10'240;
    std::vector<std::uint8_t> document;
    const auto entries = writer.index()->lock()->entries;
    for (const idx_entry &each : entries) {
        if ((each.flags & IDX_XML) == 0 || each.length > most) continue;
        std::vector<std::uint8_t> record(each.length);
        if (writer.file().read(par_data_offset + each.offset, record) != 0) continue;
        const auto info = record_examine(record);
        if (!info || document.size() + record.size() > most) continue;
        const auto text = record.begin() + pic_header_size + info->comment_length;
        document.insert(document.end(), text, std::find(text, record.end(), std::uint8_t{0}));
    }
    if (!document.empty()) document.push_back(0);
    return document;
}

bool is_no_file(int status) {
    return status == -OS_ENOENT || status == -OS_EINVAL;
}

// Closes what a power cut left open. `line` says when it began, or nothing. An empty entry when the
// file holds no such recording; the line as it is when the drive can't tell.
vid_index_entry recover(const std::string &path, const vid_index_entry &line) {
    const std::uint32_t started = line.start_time;
    int status = 0;
    auto file = partition_file::open(path, posix::RDWR, &status);
    std::array<std::uint8_t, par_sector> sector;
    if (file != nullptr) status = file->read(0, sector);
    if (status < 0 && !is_no_file(status)) return line;
    const auto header = status == 0 ? par_header_load(sector) : std::nullopt;
    if (!header) return {};
    // Older units wrote the header before the first record, and not again until they closed it.
    const bool has_no_size =
        header->start_time == 0 && header->sections[PAR_DATA].size == par_first_record;
    if (!has_no_size && started != 0 && header->start_time != started) return {};
    partition_contents contents;
    if (header->sections[PAR_INDEX].offset != 0 && partition_read(*file, &contents))
        return entry_of(contents); // only its line was missing
    const auto writer = partition_writer::resume(file, has_no_size);
    if (writer == nullptr || (started != 0 && writer->start_time() != started)) return {};
    const vid_index_entry found = entry_of(*writer);
    const std::vector<std::uint8_t> xml = collect_xml(*writer);
    if (writer->close({{}, xml}) != 0) return {};
    log_printf(LOG_DEBUG, "FSIMAGEP: recovered %u records of %s\n", found.entries, path.c_str());
    return found;
}

// ---------------------------------------------------------------- the control file

// Calls `work(entry)` for what a folder holds. An error when it can't be read to its end.
template <typename look> int list_folder(const std::string &path, look work) {
    int status = 0;
    fs_dir *const folder = fs_opendir(path.c_str(), &status);
    if (folder == nullptr) return status == -OS_ENOENT ? 0 : status;
    while (const fs_dir_entry *entry = fs_readdir(folder, &status)) work(*entry);
    fs_closedir(folder);
    return std::min(status, 0);
}

// How many partition files there are, by the highest number, and their length. Nothing leads to
// "none" but folders that were read.
int count_files(fs_realm &realm, std::size_t &count) {
    count = 0;
    std::vector<std::string> folders;
    int status = list_folder(realm.path, [&](const fs_dir_entry &entry) {
        if (std::string_view(entry.name).starts_with("DIR")) folders.emplace_back(entry.name);
    });
    const auto take = [&](const fs_dir_entry &file) {
        const std::string_view name = file.name;
        std::size_t number = 0;
        if (!name.starts_with("VID") ||
            std::from_chars(name.data() + 3, name.data() + name.size(), number).ec != std::errc() ||
            number >= most_control_partitions)
            return;
        if (count == 0) realm.filesize = static_cast<std::uint32_t>(file.size);
        count = std::max(count, number + 1);
    };
    for (const std::string &each : folders)
        if (status == 0) status = list_folder(realm.path + "/" + each, take);
    return status;
}

// A drive that can't tell is asked again later; in the end the partition is taken for empty.
int read_from_file(fs_realm &realm, std::size_t file) {
    constexpr int most_failures = 3;
    vid_index_entry &entry = realm.partitions[file].entry;
    const std::uint32_t expiry = entry.expiry_time;
    const int status = entry_of_file(realm, static_cast<int>(file), entry);
    if (entry.start_time != 0) entry.expiry_time = expiry;
    return realm.failures < most_failures ? status : 0;
}

// What a lost first line said: the partition that was written last.
std::uint32_t latest_file(const fs_realm &realm) {
    const auto start = [](const fs_partition &each) { return each.entry.start_time; };
    const auto latest = std::ranges::max_element(realm.partitions, {}, start);
    return static_cast<std::uint32_t>(latest - realm.partitions.begin());
}

// A realm in which nothing was ever recorded, begun or not.
int build_new(fs_realm &realm, when_new what_then) {
    if (!realm.takes_writes()) return -OS_EACCES;
    if (what_then == when_new::leave) return -OS_EAGAIN;
    // A line of its own says that building has begun: whatever the files hold then is no video.
    build_tree(realm.path.c_str());
    const int status = control_build(realm.path, {0, realm.filesize}, {});
    return status == 0 ? realm_build(realm, true) : status;
}

// Takes the control file's lines, and what is missing or damaged in it from the partitions.
// `is_changed` when it has to be written anew.
int read_control(fs_realm &realm, when_new what_then, bool &is_changed) {
    control_contents found;
    int status = control_read(realm.path, &found, realm.takes_writes());
    if (status < 0 && status != -OS_ENOENT) return status;
    is_changed = status != 0 || found.is_doubtful;
    if (status == 0 && found.is_unfinished()) return is_changed = true, build_new(realm, what_then);

    realm.header = found.header;
    if (found.header.file_size != 0) realm.filesize = found.header.file_size;
    std::size_t count = found.entries.size();
    if (is_changed) {
        std::size_t files = 0;
        status = count_files(realm, files);
        if (status < 0) return status;
        if (files == 0 && count == 0) return build_new(realm, what_then);
        count = std::max(count, files);
    }
    realm.partitions.assign(count, {});
    bool is_damaged = false;
    for (std::size_t i = 0; i < count; ++i) {
        if (i < found.entries.size()) realm.partitions[i].entry = found.entries[i];
        if (i < found.entries.size() && !found.is_damaged[i]) continue;
        is_damaged = true;
        status = read_from_file(realm, i);
        if (status < 0) return status;
    }
    if (is_changed) realm.header.file_no = latest_file(realm);
    if (!is_damaged) return 0;
    is_changed = true;
    log_printf(LOG_DEBUG, "FSIMAGEP: rebuilding %s\n", realm.path.c_str());
    if (store_set.auto_rebuild_video != 0)
        store_calls.post_event("Rebuild realm " +
                                   std::to_string(fs_find_realm(realm.path.c_str())) + " (" +
                                   realm.path + ")",
                               0);
    return store_set.auto_disable_video != 0 ? -OS_EBADFORMAT : 0;
}

} // namespace

// The first record may be younger than a late one behind it: line and header have the time of the
// first, by which they are known to belong together.
vid_index_entry entry_of_index(const partition_index &index, std::uint32_t start_time) {
    vid_index_entry entry{start_time, start_time, 0, 0, 0};
    for (const idx_entry &each : index.entries) {
        if (!index.can_read(each)) continue;
        if (entry.entries++ == 0 && start_time == 0) entry.start_time = each.seconds;
        entry.end_time = std::max(entry.end_time, each.seconds);
        if ((each.flags & (IDX_AUDIO | IDX_LAYOUT | IDX_SVARS)) == 0)
            mask64_set_bit(entry.cam_mask, each.camera & 0xFF);
    }
    return entry.entries != 0 ? entry : vid_index_entry();
}

std::string fs_realm::file_path(int file) const {
    return path + file_name(file).data();
}

int entry_of_file(const fs_realm &realm, int file, vid_index_entry &entry) {
    entry = {};
    const std::string path = realm.file_path(file);
    int status = 0;
    const auto opened = partition_file::open(path, posix::RDONLY, &status);
    std::array<std::uint8_t, par_sector> sector;
    if (opened != nullptr) status = opened->read(0, sector);
    if (status < 0) return is_no_file(status) ? 0 : status;
    partition_contents contents;
    if (!partition_read(*opened, &contents)) return 0;
    const bool is_closed = contents.header.sections[PAR_INDEX].offset != 0;
    if (is_closed)
        entry = entry_of(contents);
    else if (realm.takes_writes())
        entry = recover(path, {});
    else
        entry.start_time = contents.header.start_time; // it stays open
    return 0;
}

int realm_survey(fs_realm &realm) {
    std::size_t count = 0;
    const int status = count_files(realm, count);
    if (status < 0) return status;
    realm.partitions.resize(std::max(count, realm.partitions.size()));
    for (std::size_t i = 0; i < realm.partitions.size(); ++i)
        if (const int read = read_from_file(realm, i); read < 0) return read;
    return 0;
}

int realm_write_control(fs_realm &realm) {
    realm.header.nfiles = static_cast<std::uint32_t>(realm.partitions.size());
    realm.header.file_size = realm.filesize;
    std::vector<vid_index_entry> entries;
    for (const fs_partition &each : realm.partitions) entries.push_back(each.entry);
    return control_build(realm.path, realm.header, entries);
}

namespace {

// What a power cut left open on a drive that can't be written is read as it is.
void recover_in_memory(const fs_realm &realm, int file, fs_partition &partition) {
    int status = 0;
    auto opened = partition_file::open(realm.file_path(file), posix::RDONLY, &status);
    const auto writer = opened != nullptr ? partition_writer::resume(opened, false) : nullptr;
    partition.entry = writer != nullptr ? entry_of(*writer) : vid_index_entry();
    if (writer == nullptr) return;
    partition.growing = writer->index();
    partition.growing->lock()->is_growing = false;
}

// The partitions whose lines have changed.
std::vector<int> recover_open_partitions(fs_realm &realm, bool can_write) {
    std::vector<int> recovered;
    for (std::size_t i = 0; i < realm.partitions.size(); ++i) {
        fs_partition &partition = realm.partitions[i];
        const vid_index_entry before = partition.entry;
        if (!before.is_open()) continue;
        const int file = static_cast<int>(i);
        if (can_write)
            partition.entry = recover(realm.file_path(file), before);
        else
            recover_in_memory(realm, file, partition);
        if (partition.entry.entries != 0) partition.entry.expiry_time = before.expiry_time;
        recovered.push_back(file);
    }
    return recovered;
}

// Lines that don't tell that the clock was set back, since an older unit or one without power then
// wrote them: what began before the recording went on, and what lies in the future unless the clock
// is wrong now, is older than the rest.
void note_older_set_back(fs_realm &realm) {
    const std::uint32_t went_on = realm.header.last_write;
    if (went_on == 0 || realm.header.file_no >= realm.partitions.size()) return;
    const std::uint32_t now = timer_wall_seconds();
    const bool is_clock_right = realm.partitions[realm.header.file_no].entry.start_time <= now;
    for (fs_partition &each : realm.partitions) {
        vid_index_entry &entry = each.entry;
        const bool is_older =
            entry.start_time < went_on || (entry.start_time > now && is_clock_right);
        if (entry.start_time != 0 && entry.set_backs == 0 && is_older) entry.set_backs = 1;
    }
}

} // namespace

int realm_load(fs_realm &realm, when_new what_then) {
    realm.partitions.clear();
    realm.header = {};
    realm.control = std::make_shared<realm_control>(control_file(), store_drive(realm.mount()));
    realm.is_protected = realm.control->drive.is_write_protected();
    bool is_new = false;
    int status = read_control(realm, what_then, is_new);
    if (status == 0 && realm.partitions.empty()) status = -OS_ENOSPC;
    if (status < 0) {
        realm.reason = status == -OS_EBADFORMAT                       ? "Corrupted"
                       : status == -OS_ENOSPC                         ? "Realm create failed"
                       : status == -OS_EAGAIN || status == -OS_EACCES ? uncreated_realm
                                                                      : unreadable_realm;
        return status;
    }
    const bool can_write = realm.takes_writes();
    const std::vector<int> recovered = recover_open_partitions(realm, can_write);
    note_older_set_back(realm);
    if (can_write && is_new) status = realm_write_control(realm);
    realm.control->file = control_file(realm.path);
    if (can_write && !recovered.empty()) {
        for (const int file : recovered)
            realm.control->file.write(static_cast<std::size_t>(file),
                                      realm.partitions[static_cast<std::size_t>(file)].entry);
        realm.control->drive.flush();
    }
    realm.reason = is_new ? "Created" : "Read/create 2 added";
    return status;
}
