// The keyboard of the unit's maker. What its keys mean is for whoever reads them.
#include "runtime/logger/logger.h"
#include "usb/hid/hid.h"
#include "usb/host/ids.h"
#include "usb/keyboard/keyboard.h"
#include "usb/node/node.h"

#include <algorithm>
#include <optional>

namespace {

constexpr std::size_t key_size = 2;

class own_keyboard : public usb_node {
  public:
    own_keyboard(usb_device_ref device, const usb_interface &interface,
                 const usb_endpoint &endpoint)
        : device_(std::move(device)), interface_(interface), endpoint_(endpoint) {}

    int open() override {
        if (!usb_is_plugged_in(*device_)) return -OS_ENODEV;
        keys_.clear();
        listener_.emplace(device_, endpoint_, "QVKBD INTR",
                          [this](auto packet) { decode(packet); });
        log_printf(LOG_DEBUG, "QVKBD APP Enable\n");
        return 0;
    }
    void close() override { listener_.reset(); }
    std::int64_t read(void *buffer, std::size_t count, int timeout) override {
        return keys_.read(buffer, count, timeout);
    }
    // Its indicators: a report as it stands, whose first byte is its id.
    std::int64_t write(const void *buffer, std::size_t count, int) override {
        if (count == 0) return 0;
        const std::span report(static_cast<const std::uint8_t *>(buffer), count);
        const usb_moved sent =
            hid_set_report(*device_, interface_, hid_report_type::output, report[0], report);
        return sent ? static_cast<std::int64_t>(count) : -OS_EIO;
    }
    void end() override { keys_.end(); }
    fs_device_identity identify(const dte &node) const override {
        return usb_identify(node, *device_);
    }

  private:
    // Its kind, then up to four keys, or one.
    void decode(std::span<const std::uint8_t> report) {
        if (report.empty() || (report[0] != 1 && report[0] != 2)) return;
        const std::size_t most = report[0] == 1 ? 4 : 1;
        for (std::size_t at = 1; at + key_size <= std::min(report.size(), 1 + most * key_size);
             at += key_size) {
            const auto key = report.subspan(at, key_size);
            if ((key[0] | key[1]) == 0) continue;
            const bool is_lost = !keys_.put(key);
            if (is_lost && !loses_keys_)
                log_printf(LOG_DEBUG, "USB_JQVKBD: event (%02x%02x) failed\n", key[0], key[1]);
            loses_keys_ = is_lost;
        }
    }

    const usb_device_ref device_;
    const usb_interface &interface_; // the device's
    const usb_endpoint endpoint_;
    usb_events keys_{key_size, 30, usb_events::overflow::loses_newest};
    bool loses_keys_ = false; // which the log tells once
    std::optional<usb_listener> listener_;
};

int probe(usb_device &device, const usb_interface &interface) {
    const bool is_own = usb_ids::is_own_vendor(usb_identity_of(device).vendor);
    return is_own && interface.device_class == USB_CLASS_HID ? USB_MATCH_VENDOR : USB_NO_MATCH;
}

std::unique_ptr<usb_attachment> attach(const usb_device_ref &device, const usb_interface &interface,
                                       const std::string &name) {
    constexpr std::uint32_t type = 0x31040810;
    const usb_endpoint *const endpoint = interface.find(usb_transfer_type::interrupt, true);
    if (endpoint == nullptr) {
        log_printf(LOG_ERROR, "QVKBD ATTACH: unexpected endpoint\n");
        return nullptr;
    }
    log_printf(LOG_DEBUG, "QVKBD_PROBE: QV USB keyboard detected\n");
    return usb_node_install(name, type,
                            std::make_shared<own_keyboard>(device, interface, *endpoint));
}

} // namespace

const usb_driver own_keyboard_driver{.name = "UQVKBD", .probe = probe, .attach = attach};
