#include "basic/devices/devices.h"

#include <array>

namespace {

std::array<bas_device, bas_devices> devices;

} // namespace

bas_device *bas_device_find(int number) {
    return number >= 0 && number < bas_devices ? &devices[static_cast<std::size_t>(number)]
                                               : nullptr;
}
