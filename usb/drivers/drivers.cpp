#include "usb/drivers/drivers.h"

#include "usb/bridges/bridges.h"
#include "usb/keyboard/keyboard.h"
#include "usb/module/module.h"
#include "usb/mouse/mouse.h"
#include "usb/pointers/pointers.h"
#include "usb/tscreen/tscreen.h"

#include <array>

std::span<const usb_driver> usb_drivers() {
    // Of those that suit a device equally well the first one gets it.
    static const std::array all = {mouse_driver,        tscreen_driver,        keyboard_driver,
                                   own_keyboard_driver, vehicle_module_driver, boot_loader_driver,
                                   tusb926x_driver};
    return all;
}

void usb_start() {
    usb_pointers_init();
    tscreen_init();
    usb_host_start(usb_drivers());
}
