// HID devices: what their reports mean, as they describe it themselves, and the requests that all
// of them know.
//
// Descriptors come from strangers. One that contradicts itself is refused; whoever reads a report
// asks first whether the field has arrived.
#pragma once

#include "usb/host/host.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

// ---------------------------------------------------------------- reports

enum hid_usage : std::uint32_t { // page and number
    HID_POINTER = 0x00010001,
    HID_MOUSE = 0x00010002,
    HID_KEYBOARD = 0x00010006,
    HID_X = 0x00010030,
    HID_Y = 0x00010031,
    HID_Z = 0x00010032,
    HID_LAST_AXIS = 0x00010038, // the wheel
    HID_BUTTON = 0x00090000,    // the first one is 1 more
    HID_TOUCH_SCREEN = 0x000D0004,
    HID_TOUCH_PAD = 0x000D0005,
    HID_IN_RANGE = 0x000D0032,
    HID_TIP_SWITCH = 0x000D0042,
    HID_DEVICE_MODE = 0x000D0052,
    HID_DEVICE_IDENTIFIER = 0x000D0053,
    HID_CONTACT_COUNT_MAXIMUM = 0x000D0055,
};

enum hid_field_flags : std::uint16_t {
    HID_CONSTANT = 0x01,
    HID_VARIABLE = 0x02, // else an array: each field holds one of the usages
    HID_RELATIVE = 0x04,
    HID_WRAP = 0x08,
    HID_NON_LINEAR = 0x10,
    HID_NO_PREFERRED = 0x20,
    HID_NULL_STATE = 0x40,
    HID_VOLATILE = 0x80,
};

struct hid_field {
    std::uint32_t position = 0; // in bits, from the packet's first byte, which may be the report id
    std::uint32_t size = 0;     // in bits
    std::uint32_t usage = 0;
    std::uint32_t last_usage = 0; // of an array
    std::int64_t minimum = 0;     // the logical range
    std::int64_t maximum = 0;
    std::uint16_t flags = 0; // hid_field_flags
    int collection = -1;
    // A field without a range tells nothing.
    bool is_usable() const { return size > 0 && maximum >= minimum; }
    bool is_in(std::span<const std::uint8_t> packet) const {
        return position + std::uint64_t{size} <= std::uint64_t{packet.size()} * 8;
    }
};

enum class hid_report_type : std::uint8_t { input = 1, output = 2, feature = 3 };

struct hid_report {
    hid_report_type type = hid_report_type::input;
    std::uint8_t id = 0;     // 0: the device has no ids
    std::uint32_t usage = 0; // of its outermost collection
    std::uint32_t size = 0;  // in bits, with the id
    std::vector<hid_field> fields;
    std::size_t bytes() const { return (size + 7) / 8; }
};

struct hid_collection {
    std::uint8_t type = 0; // 1: an application
    std::uint32_t usage = 0;
    int parent = -1;
};

struct hid_description {
    std::vector<hid_collection> collections; // in their order, so that parents come first
    std::vector<hid_report> reports;
};

// Nothing when it is broken. The log tells why, and with `debug` what each item says; `name` is the
// device's there.
std::optional<hid_description>
hid_parse_run(const char *name, std::span<const std::uint8_t> descriptor, bool debug = false);
// The first usable field of this usage; null when there is none.
const hid_field *hid_parse_find_usage(const hid_report &report, std::uint32_t usage);
bool hid_has_collection(const hid_description &description, std::uint32_t usage);
// Into the log.
void hid_parse_print(const char *name, const hid_description &description);

// ---------------------------------------------------------------- bits of a packet
//
// Bit n is bit n % 8 of byte n / 8, the lowest first. Callers see to it that the field is there.

bool bits_get1(std::span<const std::uint8_t> packet, std::uint32_t position);
std::uint8_t bits_get8(std::span<const std::uint8_t> packet, std::uint32_t position,
                       unsigned count);
std::int16_t bits_get16s(std::span<const std::uint8_t> packet, std::uint32_t position,
                         unsigned count); // with its sign
std::uint32_t bits_get32(std::span<const std::uint8_t> packet, std::uint32_t position,
                         unsigned count);
void bits_set(std::span<std::uint8_t> packet, std::uint32_t position, unsigned count,
              std::uint32_t value);

// ---------------------------------------------------------------- requests

// Empty when the device doesn't give it.
std::vector<std::uint8_t> hid_read_descriptor(usb_device &device, const usb_interface &interface);
// With the id as the first byte, where the device has ids.
usb_moved hid_get_report(usb_device &device, const usb_interface &interface, hid_report_type type,
                         std::uint8_t id, std::span<std::uint8_t> report);
usb_moved hid_set_report(usb_device &device, const usb_interface &interface, hid_report_type type,
                         std::uint8_t id, std::span<const std::uint8_t> report);
// Reports come only when something changed.
usb_result hid_set_idle(usb_device &device, const usb_interface &interface);
enum class hid_protocol : std::uint8_t { boot = 0, own_descriptor = 1 };
// Told under `log_name` when the device keeps another one.
void hid_set_protocol(usb_device &device, const usb_interface &interface, hid_protocol wanted,
                      const char *log_name);
