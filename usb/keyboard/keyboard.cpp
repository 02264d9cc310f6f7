#include "usb/keyboard/keyboard.h"

#include "runtime/logger/logger.h"
#include "usb/hid/hid.h"
#include "usb/keyboard/keys.h"
#include "usb/node/node.h"

#include <optional>

namespace {

class keyboard : public usb_node {
  public:
    keyboard(usb_device_ref device, const usb_interface &interface, const usb_endpoint &endpoint,
             int unit)
        : device_(std::move(device)), interface_(interface), endpoint_(endpoint), unit_(unit) {}

    int open() override {
        if (!usb_is_plugged_in(*device_)) return -OS_ENODEV;
        events_.clear();
        keys_.emplace([this](std::uint32_t event) { events_.put(event); });
        listener_.emplace(device_, endpoint_, "JKBD_INTR",
                          [this](auto packet) { keys_->decode(packet); });
        log_printf(LOG_DEBUG, "USB_KBD: Keyboard %d opened for use\n", unit_);
        return 0;
    }
    void close() override {
        log_printf(LOG_DEBUG, "USB_KBD: usb_kbd_close, keyboard %d\n", unit_);
        listener_.reset();
    }
    std::int64_t read(void *buffer, std::size_t count, int timeout) override {
        return events_.read(buffer, count, timeout);
    }
    // The lamps: bit 0 Num Lock, 1 Caps Lock, 2 Scroll Lock.
    std::int64_t write(const void *buffer, std::size_t count, int) override {
        if (count == 0) return 0;
        const std::span lamps(static_cast<const std::uint8_t *>(buffer), 1);
        const usb_moved sent =
            hid_set_report(*device_, interface_, hid_report_type::output, 0, lamps);
        return sent ? static_cast<std::int64_t>(count) : -OS_EIO;
    }
    void end() override { events_.end(); }
    fs_device_identity identify(const dte &node) const override {
        return usb_identify(node, *device_);
    }

  private:
    const usb_device_ref device_;
    const usb_interface &interface_; // the device's
    const usb_endpoint endpoint_;
    const int unit_;
    usb_events events_{4, 127, usb_events::overflow::loses_oldest};
    std::optional<key_decoder> keys_;
    std::optional<usb_listener> listener_;
};

int probe(usb_device &, const usb_interface &interface) {
    constexpr int boot = 1, its_keyboard = 1;
    const bool is_keyboard = interface.device_class == USB_CLASS_HID &&
                             interface.subclass == boot && interface.protocol == its_keyboard;
    return is_keyboard ? USB_MATCH_PROTOCOL : USB_NO_MATCH;
}

std::unique_ptr<usb_attachment> attach(const usb_device_ref &device, const usb_interface &interface,
                                       const std::string &name) {
    constexpr std::uint32_t type = 0x31040801;
    const usb_endpoint *const endpoint = interface.find(usb_transfer_type::interrupt, true);
    if (endpoint == nullptr) {
        log_printf(LOG_ERROR, "KBD ATTACH: unexpected endpoint\n");
        return nullptr;
    }
    hid_set_idle(*device, interface);
    hid_set_protocol(*device, interface, hid_protocol::boot, "KBD ATTACH");
    const auto node =
        std::make_shared<keyboard>(device, interface, *endpoint, usb_node_number(name));
    return usb_node_install(name, type, node);
}

} // namespace

const usb_driver keyboard_driver{.name = "KBD", .probe = probe, .attach = attach};
