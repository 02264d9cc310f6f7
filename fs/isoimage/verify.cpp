/*
 * Mounts a burnt disc and compares the files of an image with their sources, byte by byte.
 * iso_image_verify mounts it, lets one comparison see file after file, and unmounts it whatever
 * the result. The first file that differs or can't be read ends the walk and gives the status. The
 * comparison keeps its buffers and its count of bytes from file to file, so the progress covers
 * the whole image.
 */
#include "fs/isoimage/image.h"

#include "fs/api/api.h"
#include "fs/paths/paths.h"
#include "fs/posix/descriptor.h"
#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

namespace {

// Takes the number without its minus sign, so callers negate what they got. Whatever isn't listed
// counts as a bad file.
int status_of_error(int error) {
    switch (error) {
    case OS_EIO: return ISO_READ_ERROR;
    case OS_EBADF:
    case OS_EMFILE: return ISO_FILE_SYSTEM_ERROR;
    case OS_ENOMEM: return ISO_NO_MEMORY;
    case OS_ENODEV: return ISO_DRIVE_ERROR;
    case OS_ENOMEDIUM:
    case OS_ENOTREADY: return ISO_NO_DISC;
    default: return ISO_BAD_FILE;
    }
}

// Fewer bytes only at the end. An error number below 0.
std::int64_t read_whole(const posix::descriptor &file, std::vector<char> &buffer) {
    std::size_t done = 0;
    while (done < buffer.size()) {
        // One read may bring less than was asked for. Without the loop, a short read on one side
        // would look like a difference in size.
        const int count = posix::read(file.fd(), &buffer[done], buffer.size() - done);
        if (count < 0) return -os_error();
        if (count == 0) break;
        done += static_cast<std::size_t>(count);
    }
    return static_cast<std::int64_t>(done);
}

class comparison {
  public:
    comparison(iso_image &image, std::string mount_point)
        : image_(image), mount_point_(std::move(mount_point)) {}

    int compare(const iso_node &file) {
        const std::string path = mount_point_ + path_of(file);
        log_printf(LOG_DEBUG, "ISO_BURN: image_verify, file = %s\n", path.c_str());
        const posix::descriptor burnt(path, posix::RDONLY);
        const posix::descriptor source(file.source, posix::RDONLY);
        if (!burnt) {
            // Here the reason matters, as it may be the drive or the disc. A source that doesn't
            // open is a bad file in any case.
            const int status = status_of_error(-burnt.error());
            return fail(path, iso_strerror(status), 0, status);
        }
        if (!source) return fail(path, "unable to open source file", 0, ISO_BAD_FILE);
        for (std::int64_t place = 0;;) {
            const std::int64_t count = read_whole(burnt, burnt_);
            const std::int64_t expected = read_whole(source, source_);
            // Errors are looked at before the sizes, as a negative count is no length. The sizes
            // come before the bytes, so that memcmp gets a length that holds for both buffers.
            if (count < 0) return fail(path, "CD read fail", place, ISO_READ_ERROR);
            if (expected < 0) return fail(path, "source read fail", place, ISO_BAD_FILE);
            if (count != expected) return fail(path, "file size mismatch", place, ISO_BAD_FILE);
            if (std::memcmp(burnt_.data(), source_.data(), static_cast<std::size_t>(count)) != 0)
                return fail(path, "data mismatch", place, ISO_BAD_FILE);
            // Both files ended at the same place. A file of 70,001 bytes takes three rounds:
            // 65,536, 4,465 and 0.
            if (count == 0) return ISO_OK;
            place += count;
            bytes_ += count;
            image_.verify_progress = static_cast<std::int32_t>(bytes_ / 1024);
        }
    }

  private:
    static std::string path_of(const iso_node &node) {
        // The root is its own parent, which ends the recursion and gives "". A file A in the
        // folder B becomes "/B/A".
        return node.parent == &node ? "" : path_of(*node.parent) + "/" + node.name;
    }
    static int fail(const std::string &path, const char *why, std::int64_t place, int status) {
        log_printf(LOG_DEBUG, "ISO_BURN: verify_cd_file fail, file %s, %s at %lld bytes\n",
                   path.c_str(), why, static_cast<long long>(place));
        return status;
    }

    static constexpr std::size_t piece = 64 * 1024;
    iso_image &image_;
    const std::string mount_point_;
    std::int64_t bytes_ = 0;
    std::vector<char> burnt_ = std::vector<char>(piece);
    std::vector<char> source_ = std::vector<char>(piece);
};

} // namespace

int iso_image_verify(iso_image *image, const std::string &drive) {
    if (image == nullptr) return ISO_BAD_IMAGE;
    image->verify_progress = 0;
    std::array<char, fs_path_size> mount_point{};
    fs_make_unique_name("/", "!", mount_point.data());
    // "CD0:" becomes "CD0". Without a colon, find gives npos and the whole name is taken.
    const std::string device = drive.substr(0, drive.find(':'));
    if (const int answer = fs_mount(device.c_str(), mount_point.data(), "ISO9660"); answer < 0) {
        log_printf(LOG_DEBUG, "ISO_BURN: iso_image_verify fail, cannot mount media\n");
        // Nothing was mounted, so there is nothing to unmount on this way out.
        return status_of_error(-answer);
    }
    comparison with_sources(*image, mount_point.data());
    const int status = iso_for_each_file(
        image->root, [&](const iso_node &file) { return with_sources.compare(file); });
    // compare closes its descriptors when it returns, so none of them is still open on the disc
    // here.
    fs_umount(mount_point.data());
    return status;
}
