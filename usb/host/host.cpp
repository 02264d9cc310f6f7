#include "usb/host/host.h"

#include "drives/usbmon/buses.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"
#include "usb/host/plugged.h"

#include <algorithm>

// ---------------------------------------------------------------- results

const char *usb_result_text(int result) {
    static constexpr std::array texts = {
        "NORMAL COMPLETION",     "OPERATION NOT STARTED",
        "OPERATION IN PROGRESS", "OPERATION NOT PERMITTED",
        "NO SUCH ENTRY",         "INPUT/OUTPUT ERROR",
        "DEVICE NOT CONFIGURED", "FAILED ALLOCATING MEMORY",
        "RESOURCE IS BUSY",      "NO SUCH DEVICE",
        "INVALID ARGUMENT",      "OPERATION NOT SUPPORTED",
        "OPERATION TIMED OUT",   "DEVICE IS SUSPENDED",
        "GENERAL-PURPOSE ERROR", "LOGICAL TEST FAILURE",
        "INCORRECT STATE",       "PIPE IS STALLED",
        "INVALID PARAMETER",     "OPERATION ABORTED",
        "SHORT TRANSFER",
    };
    const bool is_known = result >= 0 && result < static_cast<int>(texts.size());
    return is_known ? texts[static_cast<std::size_t>(result)] : "INVALID RESULT_T VALUE";
}

// ---------------------------------------------------------------- devices

const usb_endpoint *usb_interface::find(usb_transfer_type type, bool in) const {
    const auto found = std::ranges::find_if(endpoints, [&](const usb_endpoint &each) {
        return each.type == type && each.is_in() == in;
    });
    return found != endpoints.end() ? &*found : nullptr;
}

const usb_identity &usb_identity_of(const usb_device &device) {
    return device.identity;
}

const std::vector<usb_interface> &usb_interfaces_of(const usb_device &device) {
    return device.interfaces;
}

int usb_port_of(const usb_device &device) {
    return device.port;
}

bool usb_is_plugged_in(usb_device &device) {
    return device.is_plugged_in();
}

// ---------------------------------------------------------------- ports

namespace {

std::span<const usb_driver> all_drivers;

// The ports are those of a hub, as the monitor sees them.
constexpr int bus = 1;
constexpr int hub = 1;

void tell_monitor(usb_event event, int port, const std::string &name = {}) {
    const bool is_fault = event == usb_event::reset_failed || event == usb_event::reset_done;
    usb_mon_notice({.event = event,
                    .bus = bus,
                    .address = is_fault ? hub : hub + port,
                    .parent = hub,
                    .port = port,
                    .name = name});
}

// From plugging in to pulling out.
void serve(usb_line line, int port) {
    usb_stay stay(std::move(line), port, all_drivers);
    if (!stay.works()) {
        tell_monitor(usb_event::reset_failed, port);
        stay.await_end();
        return tell_monitor(usb_event::reset_done, port);
    }
    tell_monitor(usb_event::device_attaching, port, stay.device()->identity.name);
    tell_monitor(usb_event::device_ready, port, stay.device()->identity.name);
    stay.await_end();
    log_printf(LOG_DEBUG, "USB: port %d, the device is gone\n", port);
    tell_monitor(usb_event::device_gone, port);
}

void port_task(std::intptr_t port, void *) {
    constexpr int ms_between_tries = 2000;
    for (;; kernel::thread_sleep(ms_between_tries))
        if (auto line = usbport::connect(static_cast<int>(port)))
            serve(std::move(line), static_cast<int>(port));
}

} // namespace

void usb_host_start(std::span<const usb_driver> drivers) {
    all_drivers = drivers;
    log_printf(LOG_DEBUG, "Starting usb stack...\n");
    usb_mon_notice({.event = usb_event::bus_attached, .bus = bus, .name = "USB ports"});
    usb_mon_notice(
        {.event = usb_event::device_attaching, .bus = bus, .address = hub, .name = "USB ports"});
    for (int port = 1; port <= usbport::port_count; ++port) {
        const std::string name = "USB_PORT" + std::to_string(port);
        constexpr std::size_t stack = 16 * 1024;
        constexpr int priority = 9;
        if (usbport::is_wired(port) &&
            create_task(name.c_str(), port_task, port, nullptr, stack, priority) == nullptr)
            log_printf(LOG_ERROR, "USB: no thread for port %d, which stays off\n", port);
    }
}
