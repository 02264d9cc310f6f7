#include "usb/tscreen/tscreen.h"

#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"
#include "usb/host/ids.h"
#include "usb/node/debug.h"
#include "usb/pointers/pointers.h"
#include "usb/tscreen/decode.h"

#include <utility>

namespace {

usb_debug_level debug{"tscreen_debug", "touchscreen"};

// How a screen with several modes is told to report touches.
struct device_config {
    hid_report report;
    hid_field mode;
    std::optional<hid_field> identifier;
};

std::optional<device_config> find_config(const hid_description &description) {
    for (const hid_report &report : description.reports) {
        if (report.type != hid_report_type::feature) continue;
        const hid_field *const mode = hid_parse_find_usage(report, HID_DEVICE_MODE);
        if (mode == nullptr) continue;
        const hid_field *const identifier = hid_parse_find_usage(report, HID_DEVICE_IDENTIFIER);
        return device_config{report, *mode,
                             identifier != nullptr ? std::optional(*identifier) : std::nullopt};
    }
    return {};
}

class touch_screen {
  public:
    touch_screen(usb_device_ref device, const usb_interface &interface,
                 const usb_endpoint &endpoint)
        : device_(std::move(device)), interface_(interface), endpoint_(endpoint) {}

    // What it says of itself; without that it speaks the old language.
    void learn(const hid_description &description) {
        formats_ = find_touch_formats(description);
        config_ = find_config(description);
    }
    bool has_formats() const { return !formats_.empty(); }

    int enable(pointer_device &pointer);
    void disable() {
        listener_.reset();
        decoder_.reset();
    }

  private:
    void configure();
    void decode(std::span<const std::uint8_t> packet);

    const usb_device_ref device_;
    const usb_interface &interface_; // the device's
    const usb_endpoint endpoint_;
    std::vector<touch_format> formats_;
    std::optional<device_config> config_;
    std::optional<touch_decoder> decoder_;
    std::optional<usb_listener> listener_;
};

int touch_screen::enable(pointer_device &pointer) {
    if (!usb_is_plugged_in(*device_)) return -OS_ENODEV;
    if (config_) configure();
    decoder_.emplace(
        [&pointer](int event, std::uint32_t value) { usb_mouse_event(pointer, event, value); });
    listener_.emplace(device_, endpoint_, "JTSCREEN_INTR", [this](auto packet) { decode(packet); });
    return 0;
}

// DEVICE CONFIG: it keeps what else stands in the report.
void touch_screen::configure() {
    constexpr std::uint32_t reports_touches = 2;
    std::vector<std::uint8_t> report(config_->report.bytes());
    const std::uint8_t id = config_->report.id;
    const usb_moved got =
        hid_get_report(*device_, interface_, hid_report_type::feature, id, report);
    if (!got) {
        log_printf(LOG_DEBUG, "TSCREEN: unable to get DEVICE CONFIG feature report => %s\n",
                   usb_result_text(got.result));
        return;
    }
    if (id != 0) report[0] = id;
    bits_set(report, config_->mode.position, config_->mode.size, reports_touches);
    if (config_->identifier)
        bits_set(report, config_->identifier->position, config_->identifier->size, 0);
    const usb_moved set =
        hid_set_report(*device_, interface_, hid_report_type::feature, id, report);
    if (!set)
        log_printf(LOG_DEBUG, "TSCREEN: unable to set DEVICE CONFIG feature report => %s\n",
                   usb_result_text(set.result));
}

void touch_screen::decode(std::span<const std::uint8_t> packet) {
    if (debug.level() > 1)
        log_printf(LOG_DEBUG, "TSCREEN: report of %zu bytes, %02X\n", packet.size(),
                   packet.empty() ? 0 : packet[0]);
    if (formats_.empty())
        decoder_->decode_legacy(packet);
    else
        decoder_->decode(packet, formats_);
}

// ---------------------------------------------------------------- choosing

bool describes_itself(const usb_interface &interface) {
    return interface.device_class == USB_CLASS_HID && interface.subclass == 0;
}

bool is_egalax(const usb_device &device) {
    const usb_identity &identity = usb_identity_of(device);
    const std::string text = identity.maker + " " + identity.name;
    return usb_ids::is_egalax(identity.vendor, identity.product) ||
           (text.find("eGalax") != text.npos && text.find("Touch") != text.npos);
}

std::optional<hid_description> describe(usb_device &device, const usb_interface &interface) {
    return hid_parse_run("TSCREEN", hid_read_descriptor(device, interface), debug.level() > 1);
}

int probe(usb_device &device, const usb_interface &interface) {
    if (is_egalax(device)) return USB_MATCH_PRODUCT;
    if (describes_itself(interface)) {
        const auto description = describe(device, interface);
        const bool tells_a_place =
            description && (hid_has_collection(*description, HID_POINTER) ||
                            hid_has_collection(*description, HID_TOUCH_SCREEN) ||
                            hid_has_collection(*description, HID_TOUCH_PAD));
        return tells_a_place ? USB_MATCH_SUBCLASS : USB_NO_MATCH;
    }
    const bool is_own = interface.device_class == USB_CLASS_OWN && interface.subclass == 0xFF;
    return is_own ? USB_MATCH_CLASS : USB_NO_MATCH;
}

pointer_kind kind_of(const hid_description &description) {
    if (hid_has_collection(description, HID_TOUCH_SCREEN)) return pointer_kind::touch_screen;
    if (hid_has_collection(description, HID_TOUCH_PAD)) return pointer_kind::touch_pad;
    return pointer_kind::mouse;
}

// ---------------------------------------------------------------- attaching

// Some screens tell of touches only once they were asked for how many.
void ask_for_contacts(usb_device &device, const usb_interface &interface,
                      const hid_description &description) {
    for (const hid_report &report : description.reports) {
        const hid_field *const most = hid_parse_find_usage(report, HID_CONTACT_COUNT_MAXIMUM);
        if (report.type != hid_report_type::feature || most == nullptr) continue;
        std::vector<std::uint8_t> answer(report.bytes());
        hid_get_report(device, interface, hid_report_type::feature, report.id, answer);
        log_printf(LOG_DEBUG, "TSCREEN: Multi-touch screen, contact count maximum = %u\n",
                   bits_get32(answer, most->position, most->size));
    }
}

// Nothing when the screen can't be understood.
std::optional<pointer_kind> learn(touch_screen &screen, usb_device &device,
                                  const usb_interface &interface) {
    if (!describes_itself(interface)) return pointer_kind::touch_screen;
    const auto description = describe(device, interface);
    if (!description) {
        log_printf(LOG_ERROR, "TSCREEN ATTACH: Unable to get report descriptor\n");
        return {};
    }
    if (debug.level() > 0) hid_parse_print("TSCREEN", *description);
    screen.learn(*description);
    ask_for_contacts(device, interface, *description);
    const pointer_kind kind = kind_of(*description);
    if (screen.has_formats()) return kind;
    log_printf(LOG_ERROR, "TSCREEN: No input formats identified, dev_type = %d\n",
               static_cast<int>(kind));
    return {};
}

std::unique_ptr<usb_attachment> attach(const usb_device_ref &device, const usb_interface &interface,
                                       const std::string &name) {
    const usb_endpoint *const endpoint = interface.find(usb_transfer_type::interrupt, true);
    if (endpoint == nullptr || endpoint->packet_size == 0) {
        log_printf(LOG_ERROR, "TSCREEN ATTACH: unexpected endpoint\n");
        return nullptr;
    }
    if (is_egalax(*device)) log_printf(LOG_DEBUG, "TSCREEN ATTACH: eGalax device detected\n");
    const auto screen = std::make_shared<touch_screen>(device, interface, *endpoint);
    const auto kind = learn(*screen, *device, interface);
    if (!kind) return nullptr;
    return usb_register_mouse(
        usb_describe_pointer(*device, *kind, name),
        {.enable = [screen](pointer_device &to) { return screen->enable(to); },
         .disable = [screen] { screen->disable(); }});
}

} // namespace

void tscreen_init() {
    debug.add_command("Set touchscreen debug level\r\n",
                      [](tn_session *session) { return debug.choose(session->line); });
}

const usb_driver tscreen_driver{.name = "tscreen", .probe = probe, .attach = attach};
