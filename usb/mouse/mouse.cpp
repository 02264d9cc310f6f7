#include "usb/mouse/mouse.h"

#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"
#include "usb/hid/hid.h"
#include "usb/pointers/pointers.h"

#include <algorithm>

namespace {

constexpr const char *log_name = "BOOT_MOUSE";

// Where in a report everything lies.
struct mouse_layout {
    std::uint8_t report_id = 0; // 0: packets have none
    std::vector<hid_field> axes;
    std::vector<hid_field> buttons;
};

// Of every mouse that was told to speak as a PC expects it when it starts.
mouse_layout boot_layout() {
    mouse_layout layout;
    constexpr std::uint32_t axis_size = 8, buttons = 8, axes = 3;
    for (std::uint32_t i = 0; i < buttons; ++i)
        layout.buttons.push_back({.position = i, .size = 1});
    for (std::uint32_t i = 1; i <= axes; ++i)
        layout.axes.push_back({.position = axis_size * i, .size = axis_size});
    return layout;
}

const hid_report *find_movement(const hid_description &description) {
    const auto found = std::ranges::find_if(description.reports, [](const hid_report &each) {
        return each.type == hid_report_type::input && hid_parse_find_usage(each, HID_X) != nullptr;
    });
    return found != description.reports.end() ? &*found : nullptr;
}

std::optional<mouse_layout> read_layout(const hid_description &description) {
    constexpr std::size_t most_axes = 7; // an eighth would look like a place to readers
    constexpr std::uint32_t most_buttons = 8;
    const hid_report *const report = find_movement(description);
    if (report == nullptr) return {};
    mouse_layout layout{.report_id = report->id, .axes = {}, .buttons = {}};
    for (std::uint32_t usage = HID_X; usage <= HID_LAST_AXIS; ++usage) {
        const hid_field *const axis = hid_parse_find_usage(*report, usage);
        if (axis != nullptr && layout.axes.size() < most_axes) layout.axes.push_back(*axis);
    }
    for (std::uint32_t i = 1; i <= most_buttons; ++i)
        if (const hid_field *const button = hid_parse_find_usage(*report, HID_BUTTON + i))
            layout.buttons.push_back(*button);
    return layout;
}

class mouse {
  public:
    mouse(usb_device_ref device, const usb_endpoint &endpoint, mouse_layout layout)
        : device_(std::move(device)), endpoint_(endpoint), layout_(std::move(layout)) {}

    int enable(pointer_device &pointer) {
        if (!usb_is_plugged_in(*device_)) return -OS_ENODEV;
        pressed_ = 0;
        listener_.emplace(device_, endpoint_, "JMOUSE_INTR",
                          [this, &pointer](auto packet) { decode(packet, pointer); });
        return 0;
    }
    void disable() { listener_.reset(); }

  private:
    void decode(std::span<const std::uint8_t> packet, pointer_device &pointer);

    const usb_device_ref device_;
    const usb_endpoint endpoint_;
    const mouse_layout layout_;
    std::uint32_t pressed_ = 0; // bit n: button n
    std::optional<usb_listener> listener_;
};

void mouse::decode(std::span<const std::uint8_t> packet, pointer_device &pointer) {
    if (mouse_debug_level() > 1)
        log_printf(LOG_DEBUG, "USB_MOUSE: report of %zu bytes, %02X\n", packet.size(),
                   packet.empty() ? 0 : packet[0]);
    if (layout_.report_id != 0 && (packet.empty() || packet[0] != layout_.report_id)) return;
    const auto axis = [&](std::size_t number) -> std::uint16_t {
        if (number >= layout_.axes.size() || !layout_.axes[number].is_in(packet)) return 0;
        const hid_field &field = layout_.axes[number];
        return static_cast<std::uint16_t>(bits_get16s(packet, field.position, field.size));
    };
    const std::uint32_t x = axis(0), y = axis(1);
    if (x != 0 || y != 0) usb_mouse_event(pointer, POINTER_MOVED, y << 16 | x);
    for (std::size_t i = 2; i < layout_.axes.size(); ++i)
        if (const std::uint16_t moved = axis(i))
            usb_mouse_event(pointer, static_cast<int>(i) + 1, moved);
    for (std::size_t i = 0; i < layout_.buttons.size(); ++i) {
        const hid_field &field = layout_.buttons[i];
        if (!field.is_in(packet)) continue;
        const std::uint32_t bit = std::uint32_t{1} << i;
        const bool is_down = bits_get1(packet, field.position);
        if (is_down == ((pressed_ & bit) != 0)) continue;
        pressed_ ^= bit;
        usb_mouse_event(pointer, POINTER_BUTTON + static_cast<int>(i), is_down ? 1 : 0);
    }
}

bool is_boot_mouse(const usb_interface &interface) {
    constexpr int boot = 1, its_mouse = 2;
    return interface.subclass == boot && interface.protocol == its_mouse;
}

std::optional<hid_description> describe(usb_device &device, const usb_interface &interface) {
    return hid_parse_run(log_name, hid_read_descriptor(device, interface), mouse_debug_level() > 1);
}

// A mouse that no PC's start knows is one by its description. Others tell a place instead of a
// movement: those are touch screens.
int probe(usb_device &device, const usb_interface &interface) {
    if (interface.device_class != USB_CLASS_HID) return USB_NO_MATCH;
    if (is_boot_mouse(interface)) return USB_MATCH_PROTOCOL;
    if (interface.subclass != 0) return USB_NO_MATCH;
    const auto description = describe(device, interface);
    if (!description || !hid_has_collection(*description, HID_MOUSE)) return USB_NO_MATCH;
    const hid_report *const report = find_movement(*description);
    if (report == nullptr) return USB_NO_MATCH;
    const bool is_relative = (hid_parse_find_usage(*report, HID_X)->flags & HID_RELATIVE) != 0;
    return is_relative ? USB_MATCH_PROTOCOL : USB_NO_MATCH;
}

std::unique_ptr<usb_attachment> attach(const usb_device_ref &device, const usb_interface &interface,
                                       const std::string &name) {
    const usb_endpoint *const endpoint = interface.find(usb_transfer_type::interrupt, true);
    if (endpoint == nullptr) {
        log_printf(LOG_ERROR, "MOUSE ATTACH: unexpected endpoint\n");
        return nullptr;
    }
    if (hid_set_idle(*device, interface) != USB_DONE)
        log_printf(LOG_DEBUG, "MOUSE ATTACH: Set idle failed - continuing\n");
    const auto description = describe(*device, interface);
    if (description && mouse_debug_level() > 0) hid_parse_print(log_name, *description);
    const auto layout = description ? read_layout(*description) : std::nullopt;
    if (is_boot_mouse(interface))
        hid_set_protocol(*device, interface,
                         layout ? hid_protocol::own_descriptor : hid_protocol::boot,
                         "MOUSE ATTACH");
    const auto own = std::make_shared<mouse>(device, *endpoint, layout.value_or(boot_layout()));
    return usb_register_mouse(usb_describe_pointer(*device, pointer_kind::mouse, name),
                              {.enable = [own](pointer_device &to) { return own->enable(to); },
                               .disable = [own] { own->disable(); }});
}

} // namespace

const usb_driver mouse_driver{.name = "mouse", .probe = probe, .attach = attach};
