#include "alarms/text/cache.h"

#include "alarms/text/internal.h"
#include "fs/tree/tree.h"
#include "runtime/logger/logger.h"
#include "runtime/timers/timers.h"
#include "store/writer/writer.h"
#include "sysvars/core/core.h"

#include <algorithm>
#include <array>
#include <functional>
#include <set>
#include <utility>

using namespace text_block;

namespace {

constexpr std::size_t file_size = 0x100000;
constexpr std::size_t sector_size = 512;
constexpr std::size_t longest_text = 1024;
// Texts aren't split at the end of the data file, which costs up to one of them.
constexpr std::size_t most_bytes = file_size - 1 - 2 * longest_text;
constexpr std::size_t most_lines = (file_size - root_size) / entry_size;

std::size_t text_size(const captured_line &line) {
    return line.text.size() + 1;
}

} // namespace

// ---------------------------------------------------------------- in memory

void text_cache::note_size(const contents &now) {
    size_ = now.lines.empty() ? 0 : static_cast<std::uint32_t>(root_size + now.bytes);
}

void text_cache::count(contents &now, const captured_line &line, bool comes) {
    const std::size_t size = text_size(line) + entry_size;
    now.bytes += comes ? size : 0 - size;
    now.bytes_of[static_cast<std::size_t>(line.channel - 1)] += comes ? size : 0 - size;
}

// While recordings take the text, once a minute at most, nobody gets more room than he leaves to
// the others: a till that babbles costs neither their lines nor, by partitions that are closed
// early, video.
bool text_cache::is_babble(const contents &now, const captured_line &line) {
    constexpr std::uint64_t taken_within = 150'000;
    return now.departures != 0 && timer_get_ticks64() - now.departed < taken_within &&
           now.bytes_of[static_cast<std::size_t>(line.channel - 1)] + now.bytes > most_bytes;
}

void text_cache::forget(contents &now, std::uint64_t up_to) {
    for (; !now.lines.empty() && now.first < up_to; ++now.first) {
        count(now, now.lines.front(), false);
        now.lines.pop_front();
    }
    note_size(now);
}

void text_cache::add(captured_line line) {
    line.text.resize(std::min(line.text.size(), longest_text - 1));
    const auto now = contents_.lock();
    if (is_babble(*now, line)) {
        if (!std::exchange(now->is_babbling, true))
            log_printf(LOG_ERROR, "ADDTEXT: text input %d sends too much, some of it is lost\n",
                       line.channel);
        return;
    }
    if (now->bytes + text_size(line) + entry_size > most_bytes) {
        log_printf(LOG_ERROR,
                   "ADDTEXT: no recording takes the text of domain %d, the oldest is lost\n",
                   rec_domain_number(domain_));
        // More than stays, so that the index can be written over it.
        forget(*now, now->first + now->lines.size() * 3 / 4);
    }
    count(*now, line, true);
    now->lines.push_back(std::move(line));
    note_size(*now);
}

std::vector<std::uint8_t> text_cache::block(std::size_t most) {
    const auto now = contents_.lock();
    std::size_t records = 0;
    std::size_t text = 0;
    for (const captured_line &each : now->lines) {
        if (root_size + (records + 1) * entry_size + text + text_size(each) > most) break;
        ++records;
        text += text_size(each);
    }
    if (records == 0) return {};
    const std::size_t data = root_size + records * entry_size;
    std::vector<std::uint8_t> made(data + text);
    std::uint32_t position = 0;
    for (std::size_t i = 0; i < records; ++i) {
        const captured_line &line = now->lines[i];
        const std::string stored = stored_text(line);
        store_entry({position, line.time, static_cast<std::uint16_t>(line.channel - 1),
                     static_cast<std::uint16_t>(stored.size())},
                    &made[root_size + i * entry_size]);
        std::ranges::copy(stored, &made[data + position]);
        position += static_cast<std::uint32_t>(stored.size());
    }
    store_root({static_cast<std::uint32_t>(records), sys_utc_offset(), position,
                now->lines[records - 1].time},
               made.data());
    now->block_length = made.size();
    now->block_end = now->first + records;
    log_printf(LOG_DEBUG,
               "ADDTEXT: text_get_block for domain %d, index size=%zu, data size = %zu, total = "
               "%zu\n",
               rec_domain_number(domain_), data, text, made.size());
    return made;
}

void text_cache::stored(std::size_t length) {
    const auto now = contents_.lock();
    if (length == 0 || length != now->block_length) return;
    now->block_length = 0;
    ++now->departures;
    now->is_babbling = false;
    now->departed = timer_get_ticks64();
    forget(*now, now->block_end);
}

std::uint32_t text_cache::departures() {
    return contents_.lock()->departures;
}

std::optional<std::vector<captured_line>> text_cache::lines_since(std::uint32_t departures) {
    const auto now = contents_.lock();
    if (now->departures != departures) return std::nullopt;
    return std::vector<captured_line>(now->lines.begin(), now->lines.end());
}

bool text_cache::is_filling() const {
    return size_ > file_size / 2;
}

// ---------------------------------------------------------------- the files

namespace {

// They lie beside the domain's recordings.
std::string folder_of(rec_domain domain) {
    for (const fs_realm_record &each : fs_list_realms())
        if (each.enabled && each.domain == domain) return each.drive + "/TEXT/";
    return "";
}

bool has_full_size(const std::string &path) {
    posix::stat_record found;
    return posix::stat(path.c_str(), &found) == 0 && (found.mode & posix::MODE_REG) != 0 &&
           found.size >= file_size;
}

posix::descriptor open_or_create(const std::string &path) {
    if (!has_full_size(path)) {
        log_printf(LOG_DEBUG, "ADDTEXT: Creating %s\n", path.c_str());
        std::string empty(file_size, '\0');
        if (path.ends_with(".idx")) store_root({}, reinterpret_cast<std::uint8_t *>(empty.data()));
        if (fs_store_text(path, empty) != 0) {
            log_printf(LOG_DEBUG, "ADDTEXT: Failed to create %s\n", path.c_str());
            return {};
        }
    }
    posix::descriptor file(path, posix::RDWR);
    if (!file) log_printf(LOG_DEBUG, "ADDTEXT: failed to open %s for update\n", path.c_str());
    return file;
}

// A sector that the power left half written costs only its own lines.
std::vector<std::uint8_t> read_all(const posix::descriptor &file) {
    std::vector<std::uint8_t> all(file_size);
    for (std::size_t at = 0; at < all.size(); at += sector_size)
        if (posix::lseek(file.fd(), static_cast<std::int64_t>(at), 0) < 0 ||
            posix::read(file.fd(), &all[at], sector_size) != static_cast<int>(sector_size))
            std::fill_n(&all[at], sector_size, std::uint8_t{0});
    return all;
}

// A power cut between the end of a partition and that of its text here: those lines are stored.
void drop_stored(std::vector<captured_line> &lines, rec_domain domain) {
    constexpr std::size_t most_partitions = 8;
    if (lines.empty()) return;
    auto partitions = fs_find_partitions(domain, 0, ~std::uint32_t{0});
    // The last ones by the clock may be older: it was set back since.
    std::ranges::stable_sort(partitions, std::greater(),
                             [](const fs_partition_record &each) { return each.entry.set_backs; });
    const std::size_t skipped = partitions.size() - std::min(partitions.size(), most_partitions);
    for (std::size_t i = skipped; i < partitions.size(); ++i) {
        const auto stored = load_partition_text(partitions[i].id);
        // The last of them may have been on their way to the files.
        const auto both = static_cast<std::ptrdiff_t>(std::min(stored.size(), lines.size()));
        if (std::equal(lines.begin(), lines.begin() + both, stored.begin()))
            lines.erase(lines.begin(), lines.begin() + both);
    }
}

} // namespace

bool text_cache::open_files() {
    if (data_ && index_) return true;
    if (size_ == 0 && !fs_domain_write_partition(domain_)) return false; // the domain isn't used
    const std::string folder = folder_of(domain_);
    if (folder.empty()) return false;
    const std::string name = folder + "text" + std::to_string(rec_domain_number(domain_));
    data_ = open_or_create(name + ".dat");
    index_ = open_or_create(name + ".idx");
    if (!data_ || !index_) return false;
    if (std::exchange(was_read_, true)) {
        // The drive failed or is another one, and the memory has all of it.
        saved_.clear();
        saved_first_ = contents_.lock()->first;
        next_position_ = 0;
        return write_root();
    }
    if (take_from_files()) return true;
    data_.close(); // they are written anew
    index_.close();
    return false;
}

// What the unit had captured when it went down comes in front of what it has captured since.
bool text_cache::take_from_files() {
    const std::vector<std::uint8_t> index = read_all(index_);
    const std::vector<std::uint8_t> data = read_all(data_);
    const auto root = load_root(index.data());
    std::vector<captured_line> lines;
    const std::size_t records = root ? std::min<std::size_t>(root->records, most_lines) : 0;
    // When the power went while the index was written, some lines stand in it twice: in the place
    // of one that has left, and in their own.
    std::set<std::uint32_t> positions;
    for (std::size_t i = records; i-- > 0;) {
        const entry each = load_entry(&index[root_size + i * entry_size]);
        auto line = line_of(each, data);
        if (!line || !positions.insert(each.position).second) continue;
        saved_.push_front(each);
        lines.push_back(std::move(*line));
    }
    std::ranges::reverse(lines);
    next_position_ = root ? std::min<std::uint32_t>(root->data_end, file_size - 1) : 0;
    log_printf(LOG_DEBUG, "ADDTEXT: Text cache of domain %d: current record %zu, data offset %u\n",
               rec_domain_number(domain_), records, next_position_);
    drop_stored(lines, domain_);

    {
        const auto now = contents_.lock();
        saved_first_ = now->first - saved_.size();
        now->first -= lines.size();
        for (const captured_line &each : lines) count(*now, each, true);
        now->lines.insert(now->lines.begin(), lines.begin(), lines.end());
        note_size(*now);
    }
    return saved_.size() == records || write_index();
}

bool text_cache::save() {
    std::vector<captured_line> added;
    const bool is_open = open_files();
    std::uint64_t first = 0;
    {
        const auto now = contents_.lock();
        first = now->first;
        const std::uint64_t from = std::max(first, saved_first_ + saved_.size());
        added.assign(now->lines.begin() + static_cast<std::ptrdiff_t>(from - first),
                     now->lines.end());
    }
    bool is_saved = is_open;
    if (is_saved && saved_first_ < first) {
        const auto gone = std::min<std::uint64_t>(first - saved_first_, saved_.size());
        saved_.erase(saved_.begin(), saved_.begin() + static_cast<std::ptrdiff_t>(gone));
        saved_first_ = first;
        is_saved = write_index();
    }
    if (is_saved && !added.empty()) is_saved = append(added);
    if (is_saved || !is_open) return is_saved;
    log_printf(LOG_DEBUG, "ADDTEXT: failed to write the text files of domain %d\n",
               rec_domain_number(domain_));
    data_.close();
    index_.close();
    return false;
}

bool text_cache::write_all(const posix::descriptor &file, std::size_t at, const void *data,
                           std::size_t length) {
    return posix::lseek(file.fd(), static_cast<std::int64_t>(at), 0) >= 0 &&
           posix::write(file.fd(), data, length) == static_cast<int>(length);
}

bool text_cache::write_root() {
    std::array<std::uint8_t, root_size> root{};
    store_root({static_cast<std::uint32_t>(saved_.size()), sys_utc_offset(), next_position_,
                saved_.empty() ? 0 : saved_.back().time},
               root.data());
    return write_all(index_, 0, root.data(), root.size()) && posix::fsync(index_.fd()) == 0;
}

// After lines have left. The first sector, with the count, comes last: until then the old count
// holds, and what was written behind it took the place of lines that have left.
bool text_cache::write_index() {
    if (saved_.empty()) next_position_ = 0;
    std::vector<std::uint8_t> made(root_size + saved_.size() * entry_size);
    store_root({static_cast<std::uint32_t>(saved_.size()), sys_utc_offset(), next_position_,
                saved_.empty() ? 0 : saved_.back().time},
               made.data());
    for (std::size_t i = 0; i < saved_.size(); ++i)
        store_entry(saved_[i], &made[root_size + i * entry_size]);
    if (made.size() > sector_size &&
        (!write_all(index_, sector_size, &made[sector_size], made.size() - sector_size) ||
         posix::fsync(index_.fd()) != 0))
        return false;
    return write_all(index_, 0, made.data(), std::min(sector_size, made.size())) &&
           posix::fsync(index_.fd()) == 0;
}

// Texts first, then their entries, then the count that makes them valid.
bool text_cache::append(const std::vector<captured_line> &lines) {
    std::vector<std::uint8_t> entries;
    std::string texts;
    std::uint32_t position = next_position_;
    std::size_t texts_at = position;
    std::vector<entry> added;
    for (const captured_line &each : lines) {
        const std::string text = stored_text(each);
        if (position + text.size() > file_size - 1) {
            if (!write_all(data_, texts_at, texts.data(), texts.size())) return false;
            texts.clear();
            texts_at = position = 0;
        }
        added.push_back({position, each.time, static_cast<std::uint16_t>(each.channel - 1),
                         static_cast<std::uint16_t>(text.size())});
        texts += text;
        position += static_cast<std::uint32_t>(text.size());
    }
    entries.resize(added.size() * entry_size);
    for (std::size_t i = 0; i < added.size(); ++i) store_entry(added[i], &entries[i * entry_size]);
    if (!write_all(data_, texts_at, texts.data(), texts.size()) ||
        !write_all(index_, root_size + saved_.size() * entry_size, entries.data(),
                   entries.size()) ||
        posix::fsync(data_.fd()) != 0 || posix::fsync(index_.fd()) != 0)
        return false;
    saved_.insert(saved_.end(), added.begin(), added.end());
    next_position_ = position;
    return write_root();
}
