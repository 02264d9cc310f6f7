// The module on a vehicle's J1708 bus: "/DEVICE/UIF0" reads its reports of 28 bytes and sends
// messages of up to 21. An ioctl takes it into its boot loader, where it becomes "/DEVICE/UATB0",
// which programs it anew from "/mdd0/usbJ1708.hex".
#pragma once

#include "usb/host/host.h"

#include <cstdint>

extern const usb_driver vehicle_module_driver;
extern const usb_driver boot_loader_driver;

// Of the module, with the text "J1708_BOOT": const char *.
inline constexpr std::uint32_t USB_MODULE_BOOT = 0x40100010;
