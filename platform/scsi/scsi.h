// What is plugged into the unit's USB sockets and its disc writer: they answer SCSI commands.
//
// "usb0.img" to "usb3.img" in the unit's folder are sticks, "cd0.iso" is the disc in the writer
// that the machine file names. They are plugged and pulled by moving their files.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>

namespace scsi {

enum status : int { good = 0, check_condition = 2, busy = 8, no_device = 0x100 };

struct request {
    int lun = 0;
    std::span<const std::uint8_t> command;
    void *data = nullptr;
    std::int32_t length = 0; // bytes: positive to the host, negative from it
    std::int32_t moved = 0;  // the answer: how many there were
    int status = good;
};

class device {
  public:
    virtual ~device() = default;
    // For one caller at a time. A device that was pulled out answers `no_device`.
    virtual void execute(request &wanted) = 0;
};

struct attachment {
    std::string location; // "usb0", "cd0"
    std::uint16_t vendor = 0;
    std::uint16_t product = 0;
    std::string description; // the maker and the product
    int most_lun = 0;
    std::shared_ptr<device> what; // null: something is plugged in that doesn't answer
};

// Called with everything that is plugged in, then with every change, always on the same thread. May
// wait.
using watcher = std::function<void(const attachment &each, bool attached)>;
void watch(const watcher &tell);

} // namespace scsi
