// A device at the other end of a connection.
#pragma once

#include "platform/usb/usb.h"

#include <string>

namespace usbport {

// Takes the socket, which is connected to a USB/IP server. Null when it doesn't give the device.
std::unique_ptr<device> import_device(int socket, const std::string &bus_id);

} // namespace usbport
