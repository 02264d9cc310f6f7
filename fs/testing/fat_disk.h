// For tests: an image file as the disk "DI0", with a FAT volume at "/HDD0" while it is mounted, and
// the tools of other systems on the same image.
#pragma once

#include "fs/api/api.h"
#include "fs/fatdrive/fatdrive.h"
#include "fs/imagedisk/imagedisk.h"

#include <array>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <string_view>

#include <unistd.h>

namespace testing_fat {

inline void register_fat() {
    static const bool done = [] {
        fs_init();
        fat_filesys_register();
        return true;
    }();
    static_cast<void>(done);
}

class disk {
  public:
    explicit disk(std::uint64_t size) {
        register_fat();
        path_ = (std::filesystem::temp_directory_path() / "karto-fat-XXXXXX").string();
        ::close(mkstemp(path_.data()));
        std::filesystem::resize_file(path_, size);
    }
    ~disk() {
        unmount();
        std::filesystem::remove(path_);
    }
    disk(const disk &) = delete;
    disk &operator=(const disk &) = delete;

    const std::string &path() const { return path_; }

    int format(const char *label = "TEST") {
        plug();
        return fs_format("DI0", "FAT", label);
    }
    int mount() {
        plug();
        const int status = fs_mount("DI0", "/HDD0", "FAT");
        is_mounted_ = status >= 0;
        return status;
    }
    int unmount() {
        const int status = is_mounted_ ? fs_umount("/HDD0") : 0;
        is_mounted_ = false;
        if (is_plugged_) fs_device_uninstall("DI0");
        is_plugged_ = false;
        return status;
    }

    // Runs a command in which "IMAGE" stands for the image's path. What it printed, with the exit
    // status in front when that isn't 0.
    std::string run(std::string command) const {
        constexpr std::string_view place = "IMAGE";
        for (auto at = command.find(place); at != command.npos; at = command.find(place))
            command.replace(at, place.size(), path_);
        std::FILE *const pipe = popen((command + " 2>&1").c_str(), "r");
        std::string printed;
        std::array<char, 4096> part{};
        while (const std::size_t count = std::fread(part.data(), 1, part.size(), pipe))
            printed.append(part.data(), count);
        const int status = pclose(pipe);
        return status == 0 ? printed : "exit " + std::to_string(status) + "\n" + printed;
    }

  private:
    void plug() {
        if (!is_plugged_) is_plugged_ = image_disk_install("DI0", path_) >= 0;
    }

    std::string path_;
    bool is_plugged_ = false;
    bool is_mounted_ = false;
};

inline std::string read_file(const std::string &path) {
    const int file = fs_open(path.c_str(), posix::RDONLY, 0);
    if (file < 0) return "error " + std::to_string(-file);
    std::string text;
    std::array<char, 5000> part{};
    std::int64_t count = 0;
    while ((count = fs_read(file, part.data(), part.size())) > 0)
        text.append(part.data(), static_cast<std::size_t>(count));
    fs_close(file);
    return count < 0 ? "error " + std::to_string(-count) : text;
}

// 0, or the first error.
inline int write_file(const std::string &path, std::string_view text,
                      int flags = posix::CREAT | posix::TRUNC) {
    const int file = fs_open(path.c_str(), posix::WRONLY | flags, 0);
    if (file < 0) return file;
    const std::int64_t written = fs_write(file, text.data(), text.size());
    const int closed = fs_close(file);
    return written < 0 ? static_cast<int>(written) : closed;
}

// Text that differs at every place and for every seed.
inline std::string pattern(std::size_t size, unsigned seed) {
    std::string text(size + 3, '\0'); // four letters a step: stores have many pictures
    char *const letters = text.data();
    std::uint32_t state = seed * 2654435761U + 1;
    for (std::size_t at = 0; at < size; at += 4) {
        state = state * 1664525 + 1013904223;
        const std::uint32_t four = (state >> 4 & 0x0F0F0F0F) + 0x61616161;
        std::memcpy(letters + at, &four, 4);
    }
    text.resize(size);
    return text;
}

} // namespace testing_fat
