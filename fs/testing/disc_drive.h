// For tests: a disc drive in memory, "CD0", that takes any image file as its disc.
#pragma once

#include "fs/devices/devices.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace testing_disc {

class drive {
  public:
    drive() {
        folder_ = (std::filesystem::temp_directory_path() / "karto-disc-XXXXXX").string();
        if (mkdtemp(folder_.data()) == nullptr) std::abort();
        static constexpr blkdev_ops ops{
            .read = [](dte &device, std::int64_t offset, std::size_t count, void *buffer,
                       int) { return of(device).read(offset, count, static_cast<char *>(buffer)); },
            .ioctl =
                [](dte &device, std::uint32_t code, void *argument) {
                    if (code != FS_DEV_MEDIA) return -OS_ENOTSUP;
                    *static_cast<fs_media_info *>(argument) = of(device).media();
                    return 0;
                },
        };
        if (fs_device_install("CD0", {.type = FS_TYPE_OPTICAL, .state = this}, ops) != 0)
            std::abort();
    }
    ~drive() {
        fs_device_uninstall("CD0");
        std::filesystem::remove_all(folder_);
    }
    drive(const drive &) = delete;
    drive &operator=(const drive &) = delete;

    void insert(const std::string &image) {
        std::ifstream file(image, std::ios::binary);
        bytes.assign(std::istreambuf_iterator<char>(file), {});
        ++changes;
    }
    void eject() {
        bytes.clear();
        ++changes;
    }
    const std::string &folder() const { return folder_; } // goes with the drive

    std::string bytes; // none: no disc
    std::uint16_t changes = 0;

  private:
    static drive &of(dte &device) { return *static_cast<drive *>(device.info.state); }
    fs_media_info media() const {
        return {.capacity = bytes.size(),
                .block_size = 2048,
                .flags = bytes.empty() ? 0U : std::uint32_t{FS_MEDIA_PRESENT},
                .changes = changes};
    }
    std::int64_t read(std::int64_t offset, std::size_t count, char *buffer) const {
        const auto start = std::min(static_cast<std::size_t>(offset), bytes.size());
        return static_cast<std::int64_t>(bytes.copy(buffer, count, start));
    }

    std::string folder_;
};

} // namespace testing_disc
