// For tests: a store on a drive at "/hdd0", and pictures that can be told from each other.
#pragma once

#include "fs/api/api.h"
#include "fs/testing/fat_disk.h"
#include "platform/kernel/kernel.h"
#include "runtime/timers/timers.h"
#include "store/realms/state.h"
#include "store/records/records.h"
#include "store/search/search.h"
#include "store/writer/writer.h"

#include <cstdint>
#include <cstring>
#include <string>
#include <vector>

namespace testing_store {

using record = std::vector<std::uint8_t>;

// When recordings of tests begin.
inline constexpr std::uint32_t start = 1'700'000'000;

inline void set_clock(std::uint32_t seconds) {
    timer_init(); // whose count pictures take their times from
    timer_set_wall_seconds(seconds);
}

// It's so late by now, and nobody has set the clock.
inline void pass_until(std::uint32_t seconds) {
    const store_state store;
    set_clock(seconds);
    store->clock = {};
}

// Picture `number`: its bytes follow from it.
inline record make_picture(std::uint32_t number, std::uint32_t seconds, int camera = 1,
                           std::size_t size = 20'000, std::uint32_t milliseconds = 0) {
    pic_struct header{};
    header.version = PIC_VERSION;
    header.camera = camera;
    header.size = static_cast<std::int32_t>(size);
    header.time = seconds;
    header.milliseconds = milliseconds;
    header.request_tag = static_cast<std::int32_t>(number);
    record made(pic_header_size);
    pic_header_store(std::span<std::uint8_t, pic_header_size>(made.data(), pic_header_size),
                     header);
    const std::string data = testing_fat::pattern(size, number);
    made.insert(made.end(), data.begin(), data.end());
    return made;
}

// The number of a picture that is as it was made, or -1.
inline int number_of(std::span<const std::uint8_t> bytes) {
    if (bytes.size() < pic_header_size) return -1;
    const pic_struct header = pic_header_load(bytes.first<pic_header_size>());
    const auto size = static_cast<std::size_t>(header.size);
    if (bytes.size() < pic_header_size + size) return -1;
    const std::string data =
        testing_fat::pattern(size, static_cast<std::uint32_t>(header.request_tag));
    const bool is_whole = std::memcmp(data.data(), bytes.data() + pic_header_size, size) == 0;
    return is_whole ? header.request_tag : -1;
}

// Every picture of the store, oldest first.
inline std::vector<int> read_all(rec_domain domain = REC_DOMAIN_PRIMARY) {
    std::vector<int> found;
    fs_read_control *const ctl = fs_open_read();
    record buffer(64 * 1024);
    int realm = 0;
    int file = 0;
    if (ctl != nullptr && fs_find_by_sorted_time_and_camera(0, &domain, 1, &realm, &file, nullptr,
                                                            true, true) != FS_READ_NOTHING) {
        fs_set_read_pos(ctl, realm, file, 0);
        for (;;) {
            // With an end, also what seems to be of the future since the clock was set back.
            const int status = fs_read_pic(ctl, buffer, 0, 1, {.end_time = ~0U});
            if (status == FS_READ_END) break;
            if (status == FS_READ_LIMIT) continue;
            found.push_back(status == FS_READ_OK ? number_of(buffer) : status * 1000);
            if (found.size() > 100'000) break;
        }
    }
    fs_close_read(ctl);
    return found;
}

inline std::vector<int> numbers(int first, int last) {
    std::vector<int> all;
    for (; first <= last; ++first) all.push_back(first);
    return all;
}

inline constexpr int partitions = 5;

// Says which partitions "/hdd0/video" has, and starts the store; once in a program. False when
// there are none.
inline bool configure_store(int count, std::uint32_t size) {
    const std::string config = "/hdd0/vidcfg.ini";
    return testing_fat::write_file(
               config, "[partition 0]\npath=/hdd0/video\nmax_blocks=" + std::to_string(count) +
                           "\nfile_size=" + std::to_string(size) + "\ndisk_offset=0\n") == 0 &&
           fs_init_realms(config.c_str(), false) == 1;
}

// The store of the drive that was just mounted at "/hdd0", with partitions of 1 MiB.
inline bool start_store() {
    if (!fs_is_initialised() && !configure_store(partitions, 1 << 20)) return false;
    kernel::settle();
    return fs_domain_partitions(REC_DOMAIN_PRIMARY) == static_cast<unsigned>(partitions);
}

// The disk "DC0", empty, at "/hdd0".
inline bool mount_new_drive() {
    testing_fat::register_fat();
    return fs_format("DC0", "FAT", "") == 0 && fs_mount("DC0", "/HDD0", "FAT") == 0;
}

inline bool start_new_store() {
    set_clock(start);
    return mount_new_drive() && start_store();
}

} // namespace testing_store
