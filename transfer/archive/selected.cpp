/*
 * Copies the records of an event's cameras into reserved partitions and hands each finished file
 * to the caller's taker. A walk through one record domain after the other feeds a writer, which
 * opens a partition at the first record, goes on to another when one is full, and closes at the
 * end of each domain. Closing also overwrites with zeros what the new sections do not cover,
 * before the file is handed on. The same walk, without the writer, tells whether there are
 * pictures and how many bytes the records have. Unless files are freed, the position among the
 * partitions carries over from one event to the next.
 */
#include "transfer/archive/selected.h"

#include "pictures/images/images.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "store/index/index.h"
#include "store/partition/partition.h"
#include "store/protect/protect.h"
#include "store/records/records.h"
#include "store/search/search.h"
#include "store/writer/writer.h"

#include <algorithm>
#include <array>
#include <functional>
#include <optional>
#include <vector>

namespace archives {

namespace {

// What lay in the file before may be of cameras that were not chosen.
bool blank_rest(const std::string &path) {
    int status = 0;
    const auto file = ::partition_file::open(path, posix::RDWR, &status);
    std::array<std::uint8_t, par_sector> sector{};
    if (file == nullptr || file->read(0, sector) != 0) return false;
    const auto header = par_header_load(sector);
    if (!header) return false;
    std::vector<par_section> sections(header->sections.begin(), header->sections.end());
    // A section at offset 0 would sort first and set `at` back to par_round_up(size), so that the
    // zeros could run over the header sector.
    std::erase_if(sections, [](const par_section &each) { return each.offset == 0; });
    std::ranges::sort(sections, {}, &par_section::offset);
    // An empty section at the file's end makes the space behind the last real one a gap like the
    // others.
    sections.push_back({file->length(), 0});
    const std::vector<std::uint8_t> zeros(1 << 20);
    std::uint32_t at = par_sector;
    for (const par_section &each : sections) {
        // Fills one gap in pieces of at most 1 MiB: from 4 MiB to 6.5 MiB it writes 1, 1 and 0.5
        // MiB.
        while (at < each.offset) {
            const std::uint32_t count =
                std::min(each.offset - at, static_cast<std::uint32_t>(zeros.size()));
            if (file->write(at, std::span(zeros).first(count)) != 0) return false;
            at += count;
        }
        at = par_round_up(each.offset + each.size);
    }
    return file->flush() == 0;
}

bool is_sound(const fs_record_info &info) {
    return (info.flags & IDX_AUDIO) != 0;
}

class selection {
  public:
    selection(int &next, bool frees_files, const picture_selector::taker &take)
        : next_(next), frees_files_(frees_files), take_(take) {}

    // Opens a partition only once there is a record to write, so a domain without records leaves
    // no file. A full partition is closed and handed over, then the same record is tried once more
    // in a new one; a second refusal is a failure.
    bool add(const fs_record_info &info, std::span<const std::uint8_t> record) {
        const auto write = is_sound(info) ? fs_write_audio : fs_write_pic;
        if (control_ == nullptr && !open()) return false;
        int written = write(control_, record);
        if (written == FS_PARTITION_FULL) {
            if (!close() || !open()) return false;
            written = write(control_, record);
        }
        // close() sets this back to 0, so the record that did not fit gives the new file its start
        // time.
        if (first_time_ == 0) first_time_ = info.seconds;
        if (written == FS_WRITTEN) return true;
        log_printf(LOG_ERROR, "DOWNLOAD: fs write pic status returned %d writing selected image\n",
                   written);
        return false;
    }

    // The file is whole, and goes where archives go.
    bool close() {
        if (control_ == nullptr) return true;
        // The id has to be read while control_ is open. Blanking and the taker wait until it is
        // closed, as blank_rest() opens the file by its path.
        const fs_partition_id id = fs_write_partition(control_);
        const bool is_stored = fs_flush_write(control_) == 0;
        fs_close_write(std::exchange(control_, nullptr));
        const partition_file file{.id = id,
                                  .start_time = std::exchange(first_time_, 0),
                                  .path = fs_partition_path(id),
                                  .is_made_up = true};
        // Moves on even if storing failed. With frees_files_ next_ is left alone, so the taker
        // must be done with the file when it returns.
        if (!frees_files_) ++next_;
        return is_stored && blank_rest(file.path) && take_(file);
    }

    // Still open here only if the walk broke off: the unfinished file is closed, but the taker
    // does not get it.
    ~selection() {
        if (control_ != nullptr) fs_close_write(control_);
    }

  private:
    bool open() {
        control_ = fs_open_write(false, REC_DOMAIN_PRIMARY);
        if (control_ != nullptr && fs_open_next_reserved_partition(&next_, control_) == 0)
            return true;
        log_printf(LOG_ERROR, "DOWNLOAD: no partition is kept free for selected pictures\n");
        if (control_ != nullptr) fs_close_write(std::exchange(control_, nullptr));
        return false;
    }

    int &next_;
    bool frees_files_;
    const picture_selector::taker &take_;
    fs_write_control *control_ = nullptr;
    std::uint32_t first_time_ = 0;
};

// Gives the records of one record domain after the other's. A camera that both record is taken
// from the one that was asked for. Nothing when something failed, else the cameras of which there
// are any.
class picture_walk {
  public:
    using taker = std::function<bool(const fs_record_info &, std::span<const std::uint8_t>)>;

    std::optional<mask64> run(const archive_event &event, std::span<std::uint8_t> buffer,
                              const taker &take, const std::function<bool()> &end_domain) {
        take_ = &take;
        const rec_domain first =
            event.domain == REC_DOMAIN_SECONDARY ? REC_DOMAIN_SECONDARY : REC_DOMAIN_PRIMARY;
        const rec_domain second =
            first == REC_DOMAIN_PRIMARY ? REC_DOMAIN_SECONDARY : REC_DOMAIN_PRIMARY;
        for (const rec_domain domain : {first, second}) {
            // The second round looks only for cameras without a picture so far: with event.cameras
            // 0b0111 and found_ 0b0011 it asks for 0b0100. A domain without partitions in the
            // event's time is skipped and is no failure.
            const mask64 cameras = event.cameras & ~found_;
            if (cameras == 0 || fs_find_partitions(domain, event.start, event.end()).empty())
                continue;
            if (fs_find_selected_cams(event.start, event.end(), cameras, buffer, this, take_record,
                                      domain) != FS_READ_OK ||
                !end_domain())
                return std::nullopt;
        }
        return found_;
    }

  private:
    static int take_record(void *walk, const fs_record_info &info, std::span<std::uint8_t> record) {
        auto &own = *static_cast<picture_walk *>(walk);
        // Sound alone does not count, so such a camera is looked for in the second domain too.
        // run() does not clear found_, so each run needs a new picture_walk.
        if (!is_sound(info)) mask64_set_bit(own.found_, static_cast<unsigned>(info.camera));
        return (*own.take_)(info, record) ? 0 : 1;
    }

    const taker *take_ = nullptr;
    mask64 found_ = 0;
};

// Asks to stop at the first picture, so the answer is in is_found and not in what run() returns.
// Only `info` is looked at, hence no buffer.
bool has_pictures(const archive_event &event) {
    bool is_found = false;
    picture_walk().run(
        event, {},
        [&is_found](const fs_record_info &info, auto) {
            is_found = !is_sound(info);
            return !is_found;
        },
        [] { return true; });
    return is_found;
}

} // namespace

bool can_select_pictures() {
    return static_cast<bool>(fs_get_reserved_partition(0));
}

// Chooses cameras and domains as select() does, but only adds up lengths. If the search breaks
// off, this is the sum so far.
std::uint64_t size_of_selected(const archive_event &event) {
    std::uint64_t size = 0;
    picture_walk().run(
        event, {},
        [&size](const fs_record_info &info, auto) {
            size += info.length;
            return true;
        },
        [] { return true; });
    return size;
}

bool picture_selector::select(const archive_event &event, bool frees_files, const taker &take) {
    selection pictures(next_, frees_files, take);
    std::vector<std::uint8_t> buffer(pic_max_size() + pic_header_size);
    std::optional<mask64> found = 0;
    if (has_pictures(event)) // else each try would leave a file of sound there
        found = picture_walk().run(
            event, buffer,
            [&](const fs_record_info &info, auto record) { return pictures.add(info, record); },
            [&] { return pictures.close(); });
    // After a failure `found` is empty: no message, and false. Without pictures it is 0, also
    // false. If only some cameras have pictures, say 0b0010 of 0b0110, the list of 0b0100 is
    // logged and the answer is still true.
    if (found && *found != event.cameras)
        log_printf(LOG_ERROR, "DOWNLOAD: event %s has no pictures of cameras %s\n",
                   event.title().c_str(), mask64_to_list_string(event.cameras & ~*found).c_str());
    return found.value_or(0) != 0;
}

} // namespace archives
