/*
 * Compares what lies at a path from one look to the next, to tell when an image arrives or goes.
 */
#include "platform/machine/plug.h"

#include <utility>

#include <sys/stat.h>

namespace machine {

plug::plug(std::string path) : path_(std::move(path)), seen_(read()) {}

std::optional<plug::file_state> plug::read() const {
    struct stat now {};
    if (path_.empty() || stat(path_.c_str(), &now) != 0) return std::nullopt;
    return file_state{now.st_dev, now.st_ino, now.st_size,
                      now.st_mtim.tv_sec * 1'000'000'000 + now.st_mtim.tv_nsec};
}

std::unique_ptr<image> plug::look() {
    const auto before = std::exchange(seen_, read());
    if (is_in_) {
        // Size and time don't count here, since writing to the image changes them.
        is_in_ = seen_ && seen_->device == before->device && seen_->number == before->number;
        return nullptr;
    }
    // Two equal looks in a row are needed, so a growing file waits.
    const bool is_settled = seen_ && seen_ == before;
    auto arrived = is_settled ? image::open(path_) : nullptr;
    is_in_ = arrived != nullptr;
    is_broken_ = is_settled && !is_in_;
    return arrived;
}

} // namespace machine
