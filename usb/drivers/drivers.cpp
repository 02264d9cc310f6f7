#include "usb/drivers/drivers.h"

#include "usb/host/host.h"

#include <array>

namespace {

// Of drivers that suit a device equally well the first one gets it.
const std::array<usb_driver, 0> drivers{};

} // namespace

void usb_start() {
    usb_host_start(drivers);
}
