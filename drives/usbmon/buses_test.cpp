/*
 * Drives one chain of devices on bus 2, 1 with 2 behind it and 3 behind that, and reads usb_fault
 * through the registry after the notices. The state carries over from step to step, so each
 * expectation depends on the order of those before it.
 */
#include "drives/usbmon/buses.h"

#include "sysvars/registry/sysvars.h"

#include <string>

#include <gtest/gtest.h>

namespace {

std::string fault() {
    char text[8] = {};
    sv_sysvar_value("usb_fault", text, sizeof text);
    return text;
}

// A fault lasts as long as its port has it, whatever else is plugged in and out.
TEST(UsbBuses, TellOfFaults) {
    usb_buses_init();
    usb_mon_notice({.event = usb_event::bus_attached, .bus = 2});
    const auto attach = [](int address, int parent) {
        usb_mon_notice({.event = usb_event::device_attaching,
                        .bus = 2,
                        .address = address,
                        .parent = parent,
                        .port = 1});
    };
    const auto tell = [](usb_event event, int address, int port = 0) {
        usb_mon_notice({.event = event, .bus = 2, .address = address, .port = port});
        return fault();
    };
    attach(1, 0);
    attach(2, 1);
    attach(3, 2);
    EXPECT_EQ(tell(usb_event::overcurrent, 2, 4), "1");
    EXPECT_EQ(tell(usb_event::reset_failed, 2, 3), "1");
    // The overcurrent of port 4 is over, but port 3 still has its reset fault.
    EXPECT_EQ(tell(usb_event::overcurrent_over, 2, 4), "1");
    EXPECT_EQ(tell(usb_event::reset_done, 2, 3), "0");
    EXPECT_EQ(tell(usb_event::reset_failed, 2, 3), "1");
    EXPECT_EQ(tell(usb_event::device_gone, 2), "0"); // it stays until 3 is gone
    // Takes 2 away along with 3, so the next notice for 2 finds no device.
    EXPECT_EQ(tell(usb_event::device_gone, 3), "0");
    EXPECT_EQ(tell(usb_event::overcurrent, 2, 1), "0"); // nobody there any more
    EXPECT_EQ(tell(usb_event::overcurrent, 1, 1), "1");
    // Address 300 is refused before the flag is recomputed; the 1 is left from the step before.
    EXPECT_EQ(tell(usb_event::overcurrent, 300, 1), "1");
    // The fault of device 1 was never cleared; it goes with the bus.
    EXPECT_EQ(tell(usb_event::bus_detached, 0), "0");
}

} // namespace
