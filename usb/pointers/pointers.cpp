/*
 * Turns what drivers report about mice, pads and touch screens into the events that readers get.
 * usb_register_mouse() installs a pointer_device as a node, and the driver's events reach its
 * take(), which sorts them by number. Movements pass through the calibration, buttons through
 * pointer_button objects that call back into put(), and further axes and keys go on under shifted
 * codes. Position and calibration are shared with the ioctl calls under lock_, which is released
 * before an event is put.
 */
#include "usb/pointers/pointers.h"

#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "usb/host/host.h"
#include "usb/node/debug.h"
#include "usb/pointers/internal.h"

#include <algorithm>
#include <utility>

namespace {

usb_debug_level debug{"mouse_debug", "mouse"};

// The whole name also serves as the name of the calibration file, so a changed prefix points to
// another file.
std::string name_of(const pointer_description &description) {
    switch (description.kind) {
    case pointer_kind::touch_screen: return "TSCREEN_" + description.name;
    case pointer_kind::touch_pad: return "TPAD_" + description.name;
    default: return "MOUS_" + description.name;
    }
}

// Half a value that is the lower 16 bits of an event, with its sign.
std::int16_t half(std::uint32_t value) {
    // A movement of 0xFFFE0003 is x = 3 and, after the shift by 16, y = -2.
    return static_cast<std::int16_t>(value & 0xFFFF);
}

bool is_one_of(int event, pointer_event first, int count) {
    return event >= first && event < first + count;
}

} // namespace

int mouse_debug_level() {
    return debug.level();
}

void usb_pointers_init() {
    debug.add_command("Set mouse debug level\r\n",
                      [](tn_session *session) { return debug.choose(session->line); });
}

// ---------------------------------------------------------------- coming and going

pointer_description usb_describe_pointer(const usb_device &device, pointer_kind kind,
                                         const std::string &name) {
    const usb_identity &own = usb_identity_of(device);
    // Maker and model are part of the key under which a calibration is kept. Without the numbers,
    // devices that have no texts would all look alike there; 0x12A becomes "012A".
    const auto or_number = [](const std::string &text, std::uint16_t number) {
        return text.empty() ? str_printf("%04X", number) : text;
    };
    return {.kind = kind,
            .name = name,
            .vendor = own.vendor,
            .product = own.product,
            .version = own.version,
            .maker = or_number(own.maker, own.vendor),
            .model = or_number(own.name, own.product),
            .revision = str_printf("%04X", own.version),
            .serial = own.serial};
}

pointer_device::pointer_device(const pointer_description &description, pointer_methods methods)
    : description_(description), methods_(std::move(methods)), name_(name_of(description)),
      unit_(usb_node_number(name_)) {
    // The buttons report as 0x11 to 0x18. The callbacks hold `this`, so the device must stay at
    // its address.
    for (std::size_t i = 0; i < buttons_.size(); ++i)
        buttons_[i].tell_to([this, i](int value) { put(0x11 + static_cast<int>(i), value); });
}

pointer_device::~pointer_device() {
    for (pointer_button &each : buttons_) each.forget();
}

std::uint32_t pointer_device::type() const {
    // A touch screen gives 0x31040803. The number begins the device part of the calibration key,
    // so another base would orphan what is stored.
    return 0x31040800 + static_cast<std::uint32_t>(description_.kind);
}

std::unique_ptr<usb_attachment> usb_register_mouse(const pointer_description &description,
                                                   pointer_methods methods) {
    const auto pointer = std::make_shared<pointer_device>(description, std::move(methods));
    return usb_node_install(pointer->name(), pointer->type(), pointer);
}

// ---------------------------------------------------------------- events

void usb_mouse_event(pointer_device &pointer, int event, std::uint32_t value) {
    pointer.take(event, value);
}

void pointer_device::take(int event, std::uint32_t value) {
    constexpr int axes = 6, buttons = 8;
    constexpr int reader_axis_at = 9, reader_key = 32; // so much lower are the readers' codes
    if (event == POINTER_MOVED) {
        move({half(value), half(value >> 16)});
    } else if (event == POINTER_AT) {
        move_to({half(value), half(value >> 16)});
    } else if (is_one_of(event, POINTER_AXIS, axes - 1)) { // the sixth would look like POINTER_AT
        // Events 3 to 7 keep their numbers. 8 is the code under which move_to() sends x, so event
        // 8 ends up in the log below.
        put(event, half(value));
    } else if (is_one_of(event, POINTER_AXIS_AT, axes)) {
        // 19 to 24 become 10 to 15, right after the 8 and 9 of move_to().
        put(event - reader_axis_at, half(value));
    } else if (is_one_of(event, POINTER_BUTTON, buttons)) {
        if (debug.level() > 0)
            log_printf(LOG_DEBUG, "USB_MOUSE: Mouse %d button %d event %u\n", unit_,
                       event - POINTER_BUTTON, value);
        // Only the first button begins a stroke, and before the press is passed on.
        if (event == POINTER_BUTTON && value != 0) begin_stroke();
        buttons_[static_cast<std::size_t>(event - POINTER_BUTTON)].press(value != 0);
    } else if (is_one_of(event, POINTER_KEY, buttons)) {
        if (event == POINTER_KEY && value != 0) begin_stroke();
        // 49 to 56 become 17 to 24, the same codes as the buttons' 0x11 to 0x18. Keys bypass
        // pointer_button, so the driver's low byte reaches the reader as it is.
        put(event - reader_key, static_cast<int>(value & 0xFF));
    } else {
        log_printf(LOG_DEBUG, "USB_MOUSE: Mouse %d, unrecognised event type 0x%X, val 0x%X\n",
                   unit_, static_cast<unsigned>(event), value);
    }
}

void pointer_device::move(pointer_position by) {
    const auto add = [](int position, int step) {
        // The sum is made in int and can't overflow 16 bits before it is limited: 16000 + 1000
        // stays at 16383.
        return static_cast<std::int16_t>(std::clamp(position + step, -pointer_edge, pointer_edge));
    };
    pointer_position seen;
    {
        const std::lock_guard hold(lock_);
        position_ = {add(position_.x, by.x), add(position_.y, by.y)};
        seen = calibration_.apply_to_movement(by);
    }
    // An axis that didn't move after calibration sends nothing. The raw position has been moved
    // all the same.
    if (seen.x != 0) put(1, seen.x);
    if (seen.y != 0) put(2, seen.y);
}

void pointer_device::move_to(pointer_position place) {
    pointer_position seen;
    {
        const std::lock_guard hold(lock_);
        position_ = place;
        seen = calibration_.apply(place);
    }
    // Readers never get a negative place, though GET_POSITION still shows it. Both axes are sent
    // even if only one changed.
    put(8, std::max<int>(seen.x, 0));
    put(9, std::max<int>(seen.y, 0));
}

// A mouse that is pressed moves on from there.
void pointer_device::begin_stroke() {
    const std::lock_guard hold(lock_);
    // From here GET_POSITION tells how far a mouse has moved since the press. Pads and screens
    // report places, so theirs is kept.
    if (description_.kind == pointer_kind::mouse) position_ = {};
}
