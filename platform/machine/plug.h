// A place of the machine where image files are plugged in and pulled out while the unit runs, by
// moving them there and away. For one thread at a time.
#pragma once

#include "platform/machine/machine.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include <sys/types.h>

namespace machine {

class plug {
  public:
    plug() = default; // nothing is ever plugged in
    // What lies there already is in at the first look.
    explicit plug(std::string path);

    // The image that was plugged in since the last look. It stays open while it is in, so that no
    // other file gets its number. An exchanged one is out for one look at least, and one that is
    // still being written, from outside, isn't in yet.
    std::unique_ptr<image> look();
    bool is_in() const { return is_in_; }
    // Something lies there that can't be opened.
    bool is_broken() const { return is_broken_; }
    // Of the file that is in: another file has another one.
    std::uint32_t number() const { return seen_ ? static_cast<std::uint32_t>(seen_->number) : 0; }

  private:
    struct file_state {
        dev_t device;
        ino_t number;
        off_t size;
        std::int64_t changed; // nanoseconds

        bool operator==(const file_state &) const = default;
    };
    std::optional<file_state> read() const;

    std::string path_;
    std::optional<file_state> seen_; // at the last look
    bool is_in_ = false;
    bool is_broken_ = false;
};

} // namespace machine
