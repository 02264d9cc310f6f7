#include "usb/node/node.h"

#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

namespace {

usb_node &node_of(const dte &device) {
    return **static_cast<std::shared_ptr<usb_node> *>(device.info.state);
}

int control(dte &device, std::uint32_t code, void *argument) {
    if (argument == nullptr) return -OS_EINVAL;
    if (code != FS_DEV_IDENTITY) return node_of(device).ioctl(code, argument);
    *static_cast<fs_device_identity *>(argument) = node_of(device).identify(device);
    return 0;
}

constexpr blkdev_ops operations{
    .open = [](dte &device) { return node_of(device).open(); },
    .read = [](dte &device, std::int64_t, std::size_t count, void *buffer,
               int timeout) { return node_of(device).read(buffer, count, timeout); },
    .write =
        [](dte &device, std::int64_t, std::size_t count, const void *buffer, int timeout) {
            return buffer != nullptr ? node_of(device).write(buffer, count, timeout) : -OS_EINVAL;
        },
    .ioctl = control,
    .close =
        [](dte &device) {
            node_of(device).close();
            return 0;
        },
    .remove =
        [](dte &device) { delete static_cast<std::shared_ptr<usb_node> *>(device.info.state); }};

class installed_node : public usb_attachment {
  public:
    installed_node(std::string name, std::shared_ptr<usb_node> node)
        : name_(std::move(name)), node_(std::move(node)) {}
    ~installed_node() override {
        node_->end();
        fs_device_uninstall(name_.c_str());
        log_printf(LOG_DEBUG, "USB: device %s is gone\n", name_.c_str());
    }

  private:
    const std::string name_;
    const std::shared_ptr<usb_node> node_;
};

} // namespace

std::unique_ptr<usb_attachment> usb_node_install(const std::string &name, std::uint32_t type,
                                                 const std::shared_ptr<usb_node> &node) {
    auto held = std::make_unique<std::shared_ptr<usb_node>>(node);
    const auto unit = static_cast<std::uint16_t>(usb_node_number(name));
    const int status = fs_device_install(
        name.c_str(), {.type = type, .unit = unit, .state = held.get()}, operations);
    if (status != 0) {
        log_printf(LOG_ERROR, "USB: Unable to install device %s, %s\n", name.c_str(),
                   os_error_text(-status));
        return nullptr;
    }
    static_cast<void>(held.release()); // the table's, until it's removed
    log_printf(LOG_DEBUG, "USB: Device %s installed\n", name.c_str());
    return std::make_unique<installed_node>(name, node);
}

int usb_node_number(const std::string &name) {
    return std::atoi(name.c_str() + name.find_last_not_of("0123456789") + 1);
}

fs_device_identity usb_identify(const dte &node, const usb_device &device) {
    const usb_identity &own = usb_identity_of(device);
    return fs_identify(node, own.maker, own.name, str_printf("%04X", own.version), own.serial);
}

// ---------------------------------------------------------------- events

bool usb_events::put(std::span<const std::uint8_t> event) {
    const std::lock_guard hold(lock_);
    if (waiting_.size() == most_ * event_size_) {
        if (when_full_ == overflow::loses_newest) return false;
        waiting_.erase(waiting_.begin(),
                       waiting_.begin() + static_cast<std::ptrdiff_t>(event_size_));
    }
    waiting_.insert(waiting_.end(), event.begin(), event.end());
    waiting_.resize((waiting_.size() + event_size_ - 1) / event_size_ * event_size_);
    news_.set(1);
    return true;
}

bool usb_events::put(std::uint32_t event) {
    std::array<std::uint8_t, 4> word;
    bytes::store_le32(word.data(), event);
    return put(word);
}

void usb_events::clear() {
    const std::lock_guard hold(lock_);
    waiting_.clear();
    if (!has_ended_) news_.keep(0);
}

void usb_events::end() {
    const std::lock_guard hold(lock_);
    has_ended_ = true;
    news_.set(1);
}

std::int64_t usb_events::read(void *buffer, std::size_t count, int timeout) {
    if (count < event_size_) return -OS_EINVAL;
    const std::int64_t until = kernel::now_ms() + timeout;
    for (;;) {
        const std::int64_t left =
            timeout < 0 ? kernel::forever : std::max<std::int64_t>(until - kernel::now_ms(), 0);
        if (news_.wait(1, kernel::flag_word::mode::any, false, left) == 0) return -OS_EAGAIN;
        const std::lock_guard hold(lock_);
        if (has_ended_) return -OS_ENODEV;
        const std::size_t taken = std::min(count / event_size_ * event_size_, waiting_.size());
        if (taken == 0) continue; // somebody else was quicker
        const auto end = waiting_.begin() + static_cast<std::ptrdiff_t>(taken);
        std::copy(waiting_.begin(), end, static_cast<std::uint8_t *>(buffer));
        waiting_.erase(waiting_.begin(), end);
        if (waiting_.empty()) news_.keep(0);
        return static_cast<std::int64_t>(taken);
    }
}
