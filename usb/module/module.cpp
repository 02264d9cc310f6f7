#include "usb/module/module.h"

#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "usb/hid/hid.h"
#include "usb/host/ids.h"
#include "usb/node/node.h"

#include <optional>
#include <span>

namespace {

constexpr std::size_t report_size = 28;
constexpr std::size_t longest_message = 21;

class vehicle_module : public usb_node {
  public:
    vehicle_module(usb_device_ref device, const usb_interface &interface, const usb_endpoint &in,
                   const usb_endpoint &out, int unit)
        : device_(std::move(device)), interface_(interface), in_(in), out_(out), unit_(unit) {}

    int open() override {
        log_printf(LOG_DEBUG, "USB_J1708: usb_j1708_open, module %d\n", unit_);
        if (!usb_is_plugged_in(*device_)) return -OS_ENODEV;
        reports_.clear();
        listener_.emplace(device_, in_, "QV1708 INTR", [this](auto report) {
            if (report.size() == report_size) reports_.put(report);
        });
        return 0;
    }
    void close() override {
        log_printf(LOG_DEBUG, "USB_J1708: usb_j1708_close, module %d\n", unit_);
        listener_.reset();
    }
    // One report, or 0 when none came in time.
    std::int64_t read(void *buffer, std::size_t count, int timeout) override {
        if (count != report_size) return -OS_EIO;
        const std::int64_t result = reports_.read(buffer, count, timeout);
        return result == -OS_EAGAIN ? 0 : result;
    }
    std::int64_t write(const void *buffer, std::size_t count, int) override {
        if (count > longest_message) {
            log_printf(LOG_ERROR, "USB_J1708: Failed message to long\n");
            return -OS_EIO;
        }
        const std::span message(static_cast<const std::uint8_t *>(buffer), count);
        const usb_moved sent = usb_write(*device_, out_, message);
        if (sent && sent.count == count) return static_cast<std::int64_t>(count);
        log_printf(LOG_ERROR, sent.count == 0 ? "USB_J1708: Failed write_usb_device\n"
                                              : "USB_J1708: Failed to send message\n");
        return -OS_EIO;
    }
    int ioctl(std::uint32_t code, void *argument) override {
        if (code != USB_MODULE_BOOT) return -OS_ENOTSUP;
        return std::string_view(static_cast<const char *>(argument)) == "J1708_BOOT" ? boot()
                                                                                     : -OS_EINVAL;
    }
    void end() override { reports_.end(); }
    fs_device_identity identify(const dte &node) const override {
        return usb_identify(node, *device_);
    }

  private:
    // It leaves, and comes back as its boot loader.
    int boot() {
        if (const usb_result result = usb_configure(*device_); result != USB_DONE) {
            log_printf(LOG_ERROR, "QV1708: no way into the boot loader, %s\n",
                       usb_result_text(result));
            return -OS_EIO;
        }
        const usb_moved sent =
            hid_set_report(*device_, interface_, hid_report_type::feature,
                           usb_ids::module_boot_request[0], usb_ids::module_boot_request);
        // It may be gone before it has answered.
        return sent || sent.result == USB_NO_DEVICE ? 0 : -OS_EIO;
    }

    const usb_device_ref device_;
    const usb_interface &interface_; // the device's
    const usb_endpoint in_, out_;
    const int unit_;
    usb_events reports_{report_size, 30, usb_events::overflow::loses_newest};
    std::optional<usb_listener> listener_;
};

int probe(usb_device &device, const usb_interface &interface) {
    const usb_identity &own = usb_identity_of(device);
    const bool is_module = usb_ids::is_own_vendor(own.vendor) &&
                           own.product == usb_ids::vehicle_module &&
                           interface.device_class == USB_CLASS_HID;
    return is_module ? USB_MATCH_PRODUCT : USB_NO_MATCH;
}

std::unique_ptr<usb_attachment> attach(const usb_device_ref &device, const usb_interface &interface,
                                       const std::string &name) {
    constexpr std::uint32_t type = 0x31040820;
    const usb_endpoint *const in = interface.find(usb_transfer_type::interrupt, true);
    const usb_endpoint *const out = interface.find(usb_transfer_type::bulk, false);
    if (in == nullptr || out == nullptr) {
        log_printf(LOG_ERROR, "QV1708 ATTACH: unexpected endpoints\n");
        return nullptr;
    }
    log_printf(LOG_DEBUG, "QV1708 PROBE: QV USB J1708 module detected\n");
    return usb_node_install(
        name, type,
        std::make_shared<vehicle_module>(device, interface, *in, *out, usb_node_number(name)));
}

} // namespace

const usb_driver vehicle_module_driver{.name = "UIF", .probe = probe, .attach = attach};
