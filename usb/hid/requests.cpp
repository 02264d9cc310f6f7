/*
 * Builds the control requests of a HID interface and hands them to usb_ask() or usb_tell(). Each
 * request carries the interface's number as its index; reading the descriptor is a standard
 * request, the others belong to the class. No state is kept here, and each transfer has the usual
 * patience, so the calling thread may have to wait for the device.
 */
#include "usb/hid/hid.h"

#include "runtime/logger/logger.h"

#include <array>

namespace {

constexpr std::uint8_t of_interface = USB_CLASS_REQUEST | USB_TO_INTERFACE;

enum request : std::uint8_t {
    GET_DESCRIPTOR = 6,
    GET_REPORT = 1,
    GET_PROTOCOL = 3,
    SET_REPORT = 9,
    SET_IDLE = 10,
    SET_PROTOCOL = 11,
};

// The type goes into the high byte and the id into the low one: type 3 and id 5 give 0x0305.
std::uint16_t report_value(hid_report_type type, std::uint8_t id) {
    return static_cast<std::uint16_t>(static_cast<unsigned>(type) << 8 | id);
}

} // namespace

std::vector<std::uint8_t> hid_read_descriptor(usb_device &device, const usb_interface &interface) {
    // Descriptor kind 0x22 in the high byte, index 0 in the low one.
    constexpr std::uint16_t report = 0x2200;
    std::vector<std::uint8_t> descriptor(interface.report_descriptor_size);
    if (descriptor.empty()) return {};
    const usb_moved moved =
        usb_ask(device, {USB_TO_INTERFACE, GET_DESCRIPTOR, report, interface.number}, descriptor);
    // Cuts the buffer to what arrived. A failed transfer gives an empty vector, even if some bytes
    // came.
    descriptor.resize(moved ? moved.count : 0);
    return descriptor;
}

usb_moved hid_get_report(usb_device &device, const usb_interface &interface, hid_report_type type,
                         std::uint8_t id, std::span<std::uint8_t> report) {
    return usb_ask(device, {of_interface, GET_REPORT, report_value(type, id), interface.number},
                   report);
}

usb_moved hid_set_report(usb_device &device, const usb_interface &interface, hid_report_type type,
                         std::uint8_t id, std::span<const std::uint8_t> report) {
    return usb_tell(device, {of_interface, SET_REPORT, report_value(type, id), interface.number},
                    report);
}

usb_result hid_set_idle(usb_device &device, const usb_interface &interface) {
    // Value 0 is an unlimited duration for all report ids: the device then reports when something
    // changes.
    return usb_tell(device, {of_interface, SET_IDLE, 0, interface.number}).result;
}

void hid_set_protocol(usb_device &device, const usb_interface &interface, hid_protocol wanted,
                      const char *log_name) {
    const auto value = static_cast<std::uint8_t>(wanted);
    usb_tell(device, {of_interface, SET_PROTOCOL, value, interface.number});
    // Starts as the wanted value, so a readback that brings no byte isn't logged as a difference.
    std::array<std::uint8_t, 1> now{value};
    usb_ask(device, {of_interface, GET_PROTOCOL, 0, interface.number}, now);
    if (now[0] != value)
        log_printf(LOG_DEBUG, "%s: Set protocol error, requested %d, readback %d\n", log_name,
                   value, now[0]);
}
