// For tests: a disc writer in memory, "CD0", that takes any image file as its disc, or a blank one.
#pragma once

#include "fs/devices/devices.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace testing_disc {

// Device calls reach this object through a table of plain functions: each takes the object back
// out of the device's state pointer and hands the call to read, write or media. The disc is the
// string bytes, which a test may also change or compare directly. While it is empty, blank_
// describes what is in the drive; once something is stored, media() describes a write-protected
// disc of that size.
class drive {
  public:
    drive() {
        folder_ = (std::filesystem::temp_directory_path() / "karto-disc-XXXXXX").string();
        if (mkdtemp(folder_.data()) == nullptr) std::abort();
        static constexpr blkdev_ops ops{
            .read = [](dte &device, std::int64_t offset, std::size_t count, void *buffer,
                       int) { return of(device).read(offset, count, static_cast<char *>(buffer)); },
            .write =
                [](dte &device, std::int64_t offset, std::size_t count, const void *buffer, int) {
                    return of(device).write(offset, count, static_cast<const char *>(buffer));
                },
            .ioctl =
                [](dte &device, std::uint32_t code, void *argument) {
                    if (code == FS_DEV_MEDIA)
                        *static_cast<fs_media_info *>(argument) = of(device).media();
                    return code == FS_CD_BUFFER ? -OS_ENOTSUP : 0;
                },
        };
        if (fs_device_install("CD0", {.type = FS_TYPE_OPTICAL, .state = this}, ops) != 0)
            std::abort();
    }
    ~drive() {
        fs_device_uninstall("CD0");
        std::filesystem::remove_all(folder_);
    }
    // The installed device points at this very object, so a copy would not be the drive behind
    // "CD0", and its destructor would take the device away from the first.
    drive(const drive &) = delete;
    drive &operator=(const drive &) = delete;

    void insert(const std::string &image) {
        std::ifstream file(image, std::ios::binary);
        // A file that can't be opened gives no bytes, and media() then answers with blank_.
        bytes.assign(std::istreambuf_iterator<char>(file), {});
        ++changes;
    }
    void insert_blank(std::uint64_t capacity, std::uint16_t disc_class) {
        // Has to come before blank_ is set, because it resets it. It also empties bytes, without
        // which media() would not look at blank_.
        eject();
        blank_ = {.capacity = capacity,
                  .block_size = 2048,
                  .flags = FS_MEDIA_PRESENT | FS_MEDIA_BLANK,
                  .disc_class = disc_class};
        // Kept apart from blank_, so that the class stays the same after the first write.
        disc_class_ = disc_class;
    }
    void eject() {
        bytes.clear();
        blank_ = {};
        ++changes;
    }
    const std::string &folder() const { return folder_; } // goes with the drive

    std::string bytes; // none: a blank disc, or none
    std::uint16_t changes = 0;
    std::int64_t full_at = -1; // writes from there on fail

  private:
    static drive &of(dte &device) { return *static_cast<drive *>(device.info.state); }
    fs_media_info media() const {
        if (bytes.empty()) return blank_;
        return {.capacity = bytes.size(),
                .block_size = 2048,
                .flags = FS_MEDIA_PRESENT | FS_MEDIA_WRITE_PROTECTED,
                .changes = changes,
                .disc_class = disc_class_};
    }
    std::int64_t read(std::int64_t offset, std::size_t count, char *buffer) const {
        // A negative offset turns into a huge number and so, like one past the end, becomes the
        // end: copy then gives 0 bytes instead of throwing.
        const auto start = std::min(static_cast<std::size_t>(offset), bytes.size());
        return static_cast<std::int64_t>(bytes.copy(buffer, count, start));
    }

    // In order, as a laser does, after the gap before the first sector.
    std::int64_t write(std::int64_t offset, std::size_t count, const char *buffer) {
        if (offset >= 0 && offset != static_cast<std::int64_t>(bytes.size())) return -OS_EINVAL;
        // Only the start counts: with full_at at 4096, a write of 4096 bytes at 2048 is stored
        // whole, and the next one, at 6144, fails.
        if (full_at >= 0 && offset >= full_at) return -OS_EIO;
        // A null buffer is counted as written but stores nothing, so the next offset stays what it
        // was.
        if (buffer != nullptr) bytes.append(buffer, count);
        return static_cast<std::int64_t>(count);
    }

    std::string folder_;
    fs_media_info blank_;
    std::uint16_t disc_class_ = 16;
};

} // namespace testing_disc
