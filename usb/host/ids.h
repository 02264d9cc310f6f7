// The vendors and products that drivers know by their numbers.
#pragma once

#include <array>
#include <cstdint>

namespace usb_ids {

// The unit's own maker, who has used two numbers. What else of his speaks HID is his keyboard.
inline constexpr std::uint16_t own_vendor = 0xD0D9;
constexpr bool is_own_vendor(std::uint16_t vendor) {
    return vendor == own_vendor || vendor == 0x00D0;
}
inline constexpr std::uint16_t microbus_screen = 0x0506;
// A stand-in: the module's real number comes with the module.
inline constexpr std::uint16_t vehicle_module = 0x1708;
// What takes the module into its boot loader: a report and its guard, also a stand-in.
inline constexpr std::array<std::uint8_t, 5> module_boot_request = {3, 0x17, 0x08, 0xB0, 0x07};

// The vehicle module's microcontroller, while its boot loader runs.
inline constexpr std::uint16_t boot_loader_vendor = 0x03EB;

// Bridges to storage, which need firmware first.
inline constexpr std::uint16_t tusb926x_vendor = 0x0451;
inline constexpr std::uint16_t tusb926x = 0x926B;

// Touch screens that speak a language of their own.
constexpr bool is_egalax(std::uint16_t vendor, std::uint16_t product) {
    const bool is_vendor =
        vendor == 0x1234 || vendor == 0x0123 || vendor == 0x3823 || vendor == 0x0EEF;
    return is_vendor && (product == 1 || product == 2);
}

} // namespace usb_ids
