// What is plugged in as a device of the unit's table, which scripts and programs open by its name:
// "/DEVICE/KBD0".
//
// A driver makes a node when a device comes and takes it out when the device goes. Whoever has it
// open then gets errors, and the node stays for as long as he does.
#pragma once

#include "fs/devices/devices.h"
#include "usb/host/host.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

// ---------------------------------------------------------------- nodes

class usb_node {
  public:
    usb_node() = default;
    virtual ~usb_node() = default;
    usb_node(const usb_node &) = delete;
    usb_node &operator=(const usb_node &) = delete;

    // 0, a count or minus an error number. `timeout`: milliseconds, negative for ever.
    virtual int open() { return 0; } // the first user came
    virtual void close() {}          // the last one left, perhaps after the device
    virtual std::int64_t read(void *, std::size_t, int /*timeout*/) { return -OS_ENOTSUP; }
    virtual std::int64_t write(const void *, std::size_t, int /*timeout*/) { return -OS_ENOTSUP; }
    virtual int ioctl(std::uint32_t, void *) { return -OS_ENOTSUP; }
    // The device is gone: lets go of whoever waits.
    virtual void end() {}
    virtual fs_device_identity identify(const dte &device) const {
        return fs_identify(device, "", "", "", "");
    }
};

// The node is in the table for as long as the result exists, which may be what a driver returns
// when it attaches. The name ends in its number: "KBD0". Null when it can't be installed, which is
// logged.
std::unique_ptr<usb_attachment> usb_node_install(const std::string &name, std::uint32_t type,
                                                 const std::shared_ptr<usb_node> &node);
int usb_node_number(const std::string &name); // 0 for "KBD0"

// What FS_DEV_IDENTITY answers for a device, with its own texts.
fs_device_identity usb_identify(const dte &node, const usb_device &device);

// ---------------------------------------------------------------- events

// What a driver hears, until somebody reads it. An event is a number of bytes that is always the
// same.
class usb_events {
  public:
    enum class overflow { loses_oldest, loses_newest };
    usb_events(std::size_t event_size, std::size_t most, overflow when_full)
        : event_size_(event_size), most_(most), when_full_(when_full) {}

    // Never waits. False when it was lost.
    bool put(std::span<const std::uint8_t> event);
    bool put(std::uint32_t event); // its lowest byte first
    void clear();
    void end(); // no more will come
    // As many whole events as there are and fit; the bytes. -OS_EAGAIN when none came in time,
    // -OS_ENODEV at the end.
    std::int64_t read(void *buffer, std::size_t count, int timeout);

  private:
    const std::size_t event_size_;
    const std::size_t most_;
    const overflow when_full_;
    std::mutex lock_;
    std::vector<std::uint8_t> waiting_;
    bool has_ended_ = false;
    kernel::flag_word news_; // 1: something waits, or nothing will come
};
