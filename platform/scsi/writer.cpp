// The disc writer: "cd0.iso" in the unit's folder is the disc in it. An empty one is blank; once it
// is burnt it is an ordinary ISO image. Ejected discs lie beside it as "disc1.iso" and so on.
#include "platform/scsi/sockets.h"

#include "platform/scsi/protocol.h"
#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <optional>
#include <string_view>
#include <utility>

#include <sys/stat.h>

namespace scsi {

namespace {

constexpr std::uint32_t sector_size = 2048;
constexpr std::uint32_t gap_sectors = 150;              // before the first one of a CD
constexpr std::uint32_t most_cd_sectors = 99 * 60 * 75; // more is a DVD
constexpr std::uint32_t buffer_size = 2 << 20;

enum profile : std::uint8_t {
    no_disc = 0x00,
    cd_rom = 0x08,
    cd_rw = 0x0a,
    dvd_rom = 0x10,
    dvd_rw = 0x14,
};

constexpr sense getting_ready{2, 0x04, 1};
constexpr sense medium_changed{6, 0x28, 0};
constexpr sense no_place_to_write{5, 0x21, 2};
constexpr sense door_is_locked{5, 0x53, 2};

class disc_writer : public device {
  public:
    disc_writer(std::string path, std::uint64_t capacity)
        : path_(std::move(path)), capacity_(static_cast<std::uint32_t>(capacity / sector_size)) {
        look(true);
        is_changed_ = false;
    }
    void execute(request &wanted) override;

  private:
    struct file_state {
        dev_t device;
        ino_t number;
        std::uint64_t size;
        bool is_settled;
        bool is_writable;
    };
    std::optional<file_state> find_file() const;
    void look(bool at_once);

    void carry_out(request &wanted);
    void read(request &wanted, std::uint32_t sector, std::uint32_t count);
    void write(request &wanted, std::int32_t sector, std::uint32_t count);
    void finish(request &wanted);
    void erase(request &wanted);
    void start_or_stop(request &wanted, std::uint8_t what);
    void tell_page(request &wanted, std::uint8_t page) const;
    void tell_disc(request &wanted) const;
    void fail(request &wanted, const sense &why) {
        wanted.status = check_condition;
        last_ = why;
    }

    std::uint32_t sectors() const { return static_cast<std::uint32_t>(size_ / sector_size); }
    bool is_dvd() const { return std::max(capacity_, sectors()) > most_cd_sectors; }
    std::uint8_t disc_profile() const {
        if (disc_ == nullptr) return no_disc;
        if (is_dvd()) return seen_.is_writable ? dvd_rw : dvd_rom;
        return seen_.is_writable ? cd_rw : cd_rom;
    }

    const std::string path_;
    const std::uint32_t capacity_; // of a blank disc
    std::unique_ptr<machine::image> disc_;
    file_state seen_{};
    std::uint64_t size_ = 0;
    std::uint64_t burnt_ = 0; // since the disc was blank, until it is finished
    bool is_arriving_ = false;
    bool is_changed_ = false; // which the host doesn't know yet
    bool is_locked_ = false;
    std::uint16_t read_speed_ = 0xffff;
    std::uint16_t write_speed_ = 0xffff;
    sense last_;
};

void give(request &wanted, std::span<const std::uint8_t> answer) {
    if (wanted.data == nullptr || wanted.length <= 0) return;
    wanted.moved = std::min(wanted.length, static_cast<std::int32_t>(answer.size()));
    std::memcpy(wanted.data, answer.data(), static_cast<std::size_t>(wanted.moved));
}

// ---------------------------------------------------------------- the file as a disc

std::optional<disc_writer::file_state> disc_writer::find_file() const {
    struct stat now {};
    if (stat(path_.c_str(), &now) != 0) return std::nullopt;
    // Somebody may still be copying it.
    const bool is_settled = std::abs(std::time(nullptr) - now.st_mtime) > 1;
    return file_state{now.st_dev, now.st_ino, static_cast<std::uint64_t>(now.st_size), is_settled,
                      (now.st_mode & S_IWUSR) != 0};
}

// Finds out whether the disc was exchanged: it is another file, or somebody else wrote into it.
void disc_writer::look(bool at_once) {
    const auto now = find_file();
    const bool is_same = disc_ != nullptr && now && now->device == seen_.device &&
                         now->number == seen_.number && now->size == size_;
    if (is_same) return;
    disc_.reset();
    burnt_ = 0;
    is_arriving_ = now.has_value();
    if (!now || !(now->is_settled || at_once)) return;
    disc_ = machine::image::open(path_);
    is_arriving_ = false;
    is_changed_ = true;
    seen_ = *now;
    size_ = now->size;
}

void disc_writer::read(request &wanted, std::uint32_t sector, std::uint32_t count) {
    const std::uint32_t length = count * sector_size;
    if (sector > sectors() || count > sectors() - sector) return fail(wanted, out_of_range);
    if (std::int64_t{wanted.length} != length) return fail(wanted, invalid_field);
    const std::int64_t moved =
        disc_->read(std::uint64_t{sector} * sector_size, wanted.data, length);
    if (moved != length) return fail(wanted, medium_error);
    wanted.moved = wanted.length;
}

// A blank disc is written once, from its first sector on.
void disc_writer::write(request &wanted, std::int32_t sector, std::uint32_t count) {
    const std::uint32_t length = count * sector_size;
    if (-std::int64_t{wanted.length} != length) return fail(wanted, invalid_field);
    if ((size_ != 0 && burnt_ == 0) || !seen_.is_writable) return fail(wanted, write_protected);
    if (sector >= 0) { // the gap before it isn't in an image
        if (std::uint64_t{static_cast<std::uint32_t>(sector)} * sector_size != size_)
            return fail(wanted, no_place_to_write);
        if (count > capacity_ - sectors()) return fail(wanted, out_of_range);
        if (disc_->write(size_, wanted.data, length) != length) return fail(wanted, medium_error);
        size_ += length;
        burnt_ += length;
        // All at the end would keep recordings waiting, which lie on the same computer's disk.
        constexpr std::uint64_t portion = 8 << 20;
        if (burnt_ / portion != (burnt_ - length) / portion) disc_->begin_sync();
    }
    wanted.moved = wanted.length;
}

void disc_writer::finish(request &wanted) {
    burnt_ = 0;
    if (!disc_->sync()) fail(wanted, medium_error);
}

void disc_writer::erase(request &wanted) {
    std::error_code error;
    if (!seen_.is_writable) return fail(wanted, write_protected);
    std::filesystem::resize_file(path_, 0, error);
    if (error) return fail(wanted, medium_error);
    size_ = 0;
    burnt_ = 0;
}

void disc_writer::start_or_stop(request &wanted, std::uint8_t what) {
    constexpr std::uint8_t eject = 2;
    if ((what & 3) != eject || disc_ == nullptr) return;
    if (is_locked_ || burnt_ != 0) return fail(wanted, door_is_locked);
    std::error_code error;
    std::filesystem::path beside;
    for (int number = 1; beside.empty() || std::filesystem::exists(beside, error); ++number)
        beside = machine::home() + "/disc" + std::to_string(number) + ".iso";
    std::filesystem::rename(path_, beside, error);
    if (error) return fail(wanted, medium_error);
    look(false);
}

// ---------------------------------------------------------------- what the drive says of itself

void disc_writer::tell_page(request &wanted, std::uint8_t page) const {
    constexpr std::uint8_t changeable = 1;
    constexpr std::uint8_t write_parameters = 0x05, capabilities = 0x2a;
    constexpr std::uint16_t top_speed = 24 * 176;
    constexpr std::size_t header = 8;
    std::array<std::uint8_t, header + 52> answer{};
    std::uint8_t *const at = &answer[header];
    at[0] = page & 0x3f;
    if (at[0] == write_parameters) {
        at[1] = 50;
        if (page >> 6 == changeable) std::fill_n(at + 2, 14, std::uint8_t{0xff});
    } else {
        at[0] = capabilities;
        at[1] = 30;
        at[2] = at[3] = 0x3f; // reads and writes every kind
        at[6] = 0x29;         // a tray that can be locked and ejects
        bytes::store_be16(&at[8], top_speed);
        bytes::store_be16(&at[12], buffer_size / 1024);
        bytes::store_be16(&at[14], std::min(read_speed_, top_speed));
        bytes::store_be16(&at[18], top_speed);
        bytes::store_be16(&at[20], std::min(write_speed_, top_speed));
    }
    const std::size_t length = header + 2 + at[1];
    bytes::store_be16(answer.data(), static_cast<std::uint16_t>(length - 2));
    give(wanted, std::span(answer).first(length));
}

void disc_writer::tell_disc(request &wanted) const {
    constexpr std::uint8_t erasable = 0x10, complete = 0x0e;
    constexpr std::uint32_t per_second = 75, per_minute = 60 * per_second;
    const std::uint32_t end = capacity_ + gap_sectors;
    std::array<std::uint8_t, 34> answer{0, 32};
    answer[2] =
        static_cast<std::uint8_t>((seen_.is_writable ? erasable : 0) | (size_ != 0 ? complete : 0));
    answer[3] = answer[4] = answer[5] = answer[6] = 1; // one session, one track
    answer[21] = static_cast<std::uint8_t>(std::min(end / per_minute, 99U));
    answer[22] = static_cast<std::uint8_t>(end % per_minute / per_second);
    answer[23] = static_cast<std::uint8_t>(end % per_second);
    give(wanted, answer);
}

std::array<std::uint8_t, 36> make_inquiry() {
    std::array<std::uint8_t, 36> answer{5, 0x80, 5, 2, 31};
    std::string_view("ZRK     DISC WRITER     1.0 ")
        .copy(reinterpret_cast<char *>(&answer[8]), answer.size() - 8);
    return answer;
}

// ---------------------------------------------------------------- commands

bool needs_disc(std::uint8_t command) {
    constexpr std::array without{request_sense, inquiry,        start_stop_unit, prevent_removal,
                                 mode_sense_10, mode_select_10, set_cd_speed,    get_configuration};
    return std::ranges::count(without, command) == 0;
}

void disc_writer::execute(request &wanted) {
    wanted.moved = 0;
    wanted.status = good;
    if (wanted.lun != 0 || wanted.command.empty()) return fail(wanted, invalid_field);
    look(false);
    if (!needs_disc(wanted.command[0])) return carry_out(wanted);
    if (disc_ == nullptr) return fail(wanted, is_arriving_ ? getting_ready : no_medium);
    if (std::exchange(is_changed_, false)) return fail(wanted, medium_changed);
    carry_out(wanted);
}

void disc_writer::carry_out(request &wanted) {
    std::array<std::uint8_t, 16> c{};
    std::ranges::copy(wanted.command.first(std::min(wanted.command.size(), c.size())), c.begin());
    switch (c[0]) {
    case request_sense: {
        const sense last = std::exchange(last_, {});
        const std::array<std::uint8_t, 18> answer{
            0x70, 0, last.key, 0, 0, 0, 0, 10, 0, 0, 0, 0, last.code, last.qualifier};
        return give(wanted, answer);
    }
    case inquiry: return give(wanted, make_inquiry());
    case start_stop_unit: return start_or_stop(wanted, c[4]);
    case prevent_removal: is_locked_ = (c[4] & 1) != 0; return;
    case mode_sense_10: return tell_page(wanted, c[2]);
    case set_cd_speed:
        read_speed_ = bytes::load_be16(&c[2]);
        write_speed_ = bytes::load_be16(&c[4]);
        return;
    case get_configuration:
        return give(wanted, std::array<std::uint8_t, 8>{0, 0, 0, 4, 0, 0, 0, disc_profile()});
    case read_capacity_10: {
        std::array<std::uint8_t, 8> answer{};
        bytes::store_be32(&answer[0], std::max(sectors(), 1U) - 1);
        bytes::store_be32(&answer[4], sector_size);
        return give(wanted, answer);
    }
    case read_disc_information: return tell_disc(wanted);
    case read_track_information: {
        std::array<std::uint8_t, 36> answer{0, 34, 1, 1};
        bytes::store_be32(&answer[16], size_ == 0 ? capacity_ : 0); // free
        return give(wanted, answer);
    }
    case read_buffer_capacity: {
        // It burns as fast as it is given data, from a buffer that is half full.
        const auto waiting =
            static_cast<std::uint32_t>(std::min<std::uint64_t>(burnt_, buffer_size / 2));
        std::array<std::uint8_t, 12> answer{0, 10};
        bytes::store_be32(&answer[4], buffer_size);
        bytes::store_be32(&answer[8], buffer_size - waiting);
        return give(wanted, answer);
    }
    case read_10: return read(wanted, bytes::load_be32(&c[2]), bytes::load_be16(&c[7]));
    case write_10:
        return write(wanted, static_cast<std::int32_t>(bytes::load_be32(&c[2])),
                     bytes::load_be16(&c[7]));
    case synchronize_cache_10: return finish(wanted);
    case blank: return erase(wanted);
    case test_unit_ready:
    case mode_select_10:
    case reserve_track:
    case send_opc_information:
    case close_track_or_session:
    case send_cue_sheet:
    case send_disc_structure: wanted.moved = wanted.length; return;
    default: return fail(wanted, invalid_command);
    }
}

} // namespace

attachment find_writer() {
    const std::int64_t capacity = machine::number("drives.cd0");
    if (capacity <= 0) return {};
    return {.location = "cd0",
            .vendor = 0x1209,
            .product = 0x0002,
            .description = "Karto disc writer",
            .what = std::make_shared<disc_writer>(machine::home() + "/cd0.iso",
                                                  static_cast<std::uint64_t>(capacity))};
}

} // namespace scsi
