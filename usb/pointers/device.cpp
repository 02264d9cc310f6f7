// What readers can do with a pointer.
#include "runtime/logger/logger.h"
#include "runtime/text/text.h"
#include "usb/pointers/internal.h"

#include <cstring>

namespace {

// The records are what scripts hand over.
enum request : std::uint32_t {
    // These codes and the records behind them are what callers are built against, so neither may
    // change alone.
    SET_MODE = 0x4004A300,       // a byte
    GET_MODE = 0x8004A301,       // a byte
    GET_POSITION = 0x8008A302,   // pointer_point: as reported, and calibrated
    CHOOSE_DISPLAY = 0xC044A303, // display_record
    CALIBRATE = 0x4018A304,      // three pointer_points
};

struct display_record {
    char name[64];
    std::int32_t status; // 0 calibrated; 2, 200: nothing was known
};
// Both structs are laid over or copied to the caller's memory, so padding must not creep in: 64 +
// 4 bytes are 0x44, and two pairs of 16-bit coordinates are 8.
static_assert(sizeof(display_record) == 0x44 && sizeof(pointer_point) == 8);

} // namespace

// Old events go first and enable() comes last, because a driver may report events from inside
// enable() and clearing later would lose them. When no calibration is found, the one already in
// use stays; the default scaling is for choose_display() alone.
int pointer_device::open() {
    events_.clear();
    int ignored = 0;
    const auto stored = load_calibration(key(), &ignored);
    if (stored) {
        const std::lock_guard hold(lock_);
        calibration_ = *stored;
    }
    // lock_ must be free here: an event sent from within enable() ends in move() or move_to(),
    // which take it.
    if (const int status = methods_.enable(*this); status != 0) {
        log_printf(LOG_ERROR, "USB_MOUSE: Mouse %d enable failed, status %d\n", unit_, status);
        return -OS_EIO;
    }
    log_printf(LOG_DEBUG, "USB_MOUSE: Mouse %d opened for use\n", unit_);
    return 0;
}

// The driver is stopped before the buttons forget, since it may report presses until then.
void pointer_device::close() {
    log_printf(LOG_DEBUG, "USB_MOUSE: usb_mouse_close, mouse %d\n", unit_);
    methods_.disable();
    for (pointer_button &each : buttons_) each.forget();
}

fs_device_identity pointer_device::identify(const dte &device) const {
    return fs_identify(device, description_.maker, description_.model, description_.revision,
                       description_.serial);
}

int pointer_device::ioctl(std::uint32_t code, void *argument) {
    const auto byte = [&]() -> std::uint8_t & { return *static_cast<std::uint8_t *>(argument); };
    switch (code) {
    case SET_MODE: {
        const std::lock_guard hold(lock_);
        mode_ = byte();
        return 0;
    }
    case GET_MODE: {
        const std::lock_guard hold(lock_);
        byte() = mode_;
        return 0;
    }
    case GET_POSITION: {
        const std::lock_guard hold(lock_);
        // Both places are taken under one lock, so the calibrated one belongs to the raw one
        // beside it.
        const pointer_point now{position_, calibration_.apply(position_)};
        std::memcpy(argument, &now, sizeof now);
        return 0;
    }
    case CHOOSE_DISPLAY: {
        auto &record = *static_cast<display_record *>(argument);
        // A name that fills all 64 bytes has no final zero, hence strnlen. The call itself returns
        // 0 even when nothing was known; only the record's status tells.
        record.status = choose_display({record.name, strnlen(record.name, sizeof record.name)});
        return 0;
    }
    case CALIBRATE: {
        std::array<pointer_point, 3> points;
        std::memcpy(points.data(), argument, sizeof points);
        return calibrate(points);
    }
    default: return -OS_ENOTSUP;
    }
}

// ---------------------------------------------------------------- calibration

calibration_key pointer_device::key() const {
    // Each text is cut first and then cleaned, so that a slash within it can't pass for a
    // separator: "Ma/ker" on a touch screen gives "0x31040803/Ma_ker/...".
    const auto part = [](const std::string &text, std::size_t longest) {
        return calibration_name(std::string_view(text).substr(0, longest));
    };
    const std::string device =
        str_printf("0x%8.8X/%s/%s/%s/", type(), part(description_.maker, 9).c_str(),
                   part(description_.model, 17).c_str(), part(description_.revision, 5).c_str());
    // Only display_ changes after construction and needs the lock. Callers must not hold it
    // already.
    const std::lock_guard hold(lock_);
    return {name_, device, display_};
}

// The new calibration is in use before it is stored, so it stays in force when storing fails and
// the error is returned.
int pointer_device::calibrate(std::span<const pointer_point, 3> points) {
    const auto solved = solve_calibration(points);
    if (!solved) return -OS_EINVAL;
    {
        const std::lock_guard hold(lock_);
        calibration_ = *solved;
    }
    const calibration_key place = key();
    log_printf(LOG_DEBUG, "USB_MOUSE: store_calibration, mouse %d dev_id_str %s\n", unit_,
               place.device.c_str());
    return store_calibration(place, *solved);
}

// The files are read without the lock, so events that come meanwhile still use the former
// calibration.
int pointer_device::choose_display(std::string_view display) {
    {
        const std::lock_guard hold(lock_);
        display_ = calibration_name(display);
    }
    int status = 0;
    auto found = load_calibration(key(), &status);
    if (!found) {
        log_printf(LOG_DEBUG, "USB_MOUSE: mouse %d using default scaling\n", unit_);
        // Without a stored calibration a mouse moves one to one, while a touch at 1000 is reported
        // at 100.
        const float scale = description_.kind == pointer_kind::mouse ? 1.0F : 0.1F;
        found = pointer_calibration{{scale, 0, 0, scale, 0, 0}};
    }
    const std::lock_guard hold(lock_);
    calibration_ = *found;
    return status;
}
