/*
 * Keeps a table of devices for each of eight buses and boils their port faults down to one flag,
 * usb_fault. A notice comes in through usb_mon_notice, which checks its ranges, locks the tables
 * and passes it to the bus or device handling. The flag is then worked out afresh from the whole
 * tree, and the registry hears of it only when it flips. usb_buses_init has to register the flag
 * before the first notice.
 */
#include "drives/usbmon/buses.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"
#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <optional>

namespace {

// The two fault sets are separate because a port can have both faults at once, and the end of one
// must not clear the other.
struct usb_device {
    int parent = 0;
    std::string name;
    bool is_gone = false;           // it waits for what is plugged into it
    std::uint32_t reset_faults = 0; // bit n: port n
    std::uint32_t overcurrents = 0;
};
using usb_bus = std::map<int, usb_device>; // by address
using usb_tree = std::array<std::optional<usb_bus>, 8>;

// Built on the first call; the tree is reached only through this lock.
os_guarded<usb_tree> &buses() {
    static os_guarded<usb_tree> tree("USB_MON");
    return tree;
}
// The registry holds a pointer to this, so others read it without the tree's lock. Writing it
// takes sv_guard.
std::uint32_t usb_fault = 0;

void attach_bus(usb_tree &tree, const usb_notice &notice) {
    auto &bus = tree[static_cast<std::size_t>(notice.bus)];
    log_printf(LOG_DEBUG,
               bus ? "USB_MON: Bus attaching, bus number = %d already in use\n"
                   : "USB_MON: Bus attaching, bus num %d, name <%s>\n",
               notice.bus, notice.name.c_str());
    // A second attach of a bus keeps the devices already known on it.
    if (!bus) bus.emplace();
}

void attach_device(usb_bus &bus, const usb_notice &notice) {
    if (bus.contains(notice.address)) {
        log_printf(LOG_DEBUG, "USB_MON: Device attaching, bus %d address %d already in use\n",
                   notice.bus, notice.address);
        return;
    }
    // Parent 0 is the bus itself and has no entry. Any other parent must be known first, so a hub
    // has to be reported before what is plugged into it.
    if (notice.parent != 0 && !bus.contains(notice.parent)) {
        log_printf(LOG_DEBUG,
                   "USB_MON: Device attaching, bus %d address %d, invalid parent device\n",
                   notice.bus, notice.address);
        return;
    }
    log_printf(LOG_DEBUG,
               "USB_MON: %s attaching, bus %d address %d, parent addr %d, port %d <%s>\n",
               notice.parent != 0 ? "Device" : "Root device", notice.bus, notice.address,
               notice.parent, notice.port, notice.name.c_str());
    // Starts without faults and not gone.
    bus[notice.address] = {.parent = notice.parent, .name = notice.name};
}

// A hub goes after the last device behind it.
void remove_device(usb_bus &bus, const usb_notice &notice) {
    // Climbs from the reported device towards the bus, erasing as it goes. With 3 behind 2 behind
    // 1, the end of 2 only marks it, because 3 still names it as parent. The end of 3 then erases
    // 3 and after it 2, and stops at 1, which was never reported gone.
    for (int address = notice.address; address != 0;) {
        const auto device = bus.find(address);
        if (device == bus.end()) return;
        if (address != notice.address && !device->second.is_gone) return;
        device->second.is_gone = true;
        // Cleared at once, not on erasing, so that a hub still waiting for its devices doesn't
        // hold usb_fault at 1.
        device->second.reset_faults = device->second.overcurrents = 0;
        if (std::ranges::any_of(bus,
                                [&](const auto &each) { return each.second.parent == address; }))
            return;
        log_printf(LOG_DEBUG, "USB_MON: Removing device from bus %d address %d\n", notice.bus,
                   address);
        // Read before the erase, which invalidates the iterator.
        address = device->second.parent;
        bus.erase(device);
    }
}

void note_port(usb_device &device, const usb_notice &notice) {
    const bool is_reset =
        notice.event == usb_event::reset_failed || notice.event == usb_event::reset_done;
    const bool is_fault =
        notice.event == usb_event::reset_failed || notice.event == usb_event::overcurrent;
    std::uint32_t &faults = is_reset ? device.reset_faults : device.overcurrents;
    // The shift is defined only for ports 0 to 31, which usb_mon_notice has checked. Port 4 is
    // mask 16.
    const std::uint32_t port = std::uint32_t{1} << notice.port;
    faults = is_fault ? faults | port : faults & ~port;
    log_printf(is_fault ? LOG_ERROR : LOG_DEBUG,
               "USB_MON: %s %s fault, bus %d address %d, port %d\n", is_fault ? "New" : "Cleared",
               is_reset ? "port reset" : "port overcurrent", notice.bus, notice.address,
               notice.port);
}

void note(usb_bus &bus, const usb_notice &notice) {
    // Handled before the lookup, since a new device isn't in the table yet; the other events need
    // a known one.
    if (notice.event == usb_event::device_attaching) return attach_device(bus, notice);
    const auto device = bus.find(notice.address);
    if (device == bus.end()) {
        log_printf(LOG_DEBUG, "USB_MON: bus %d address %d not known\n", notice.bus, notice.address);
        return;
    }
    switch (notice.event) {
    case usb_event::device_ready:
        device->second.name = notice.name;
        log_printf(LOG_DEBUG, "USB_MON: New device ready, bus %d address %d <%s>\n", notice.bus,
                   notice.address, notice.name.c_str());
        return;
    case usb_event::device_gone: return remove_device(bus, notice);
    case usb_event::reset_failed:
    case usb_event::reset_done:
    case usb_event::overcurrent:
    case usb_event::overcurrent_over: return note_port(device->second, notice);
    default: return;
    }
}

bool has_fault(const usb_tree &tree) {
    return std::ranges::any_of(tree, [](const std::optional<usb_bus> &bus) {
        return bus && std::ranges::any_of(*bus, [](const auto &each) {
                   return (each.second.reset_faults | each.second.overcurrents) != 0;
               });
    });
}

} // namespace

void usb_mon_notice(const usb_notice &notice) {
    constexpr int most_addresses = 127, most_ports = 31;
    const auto tree = buses().lock();
    // Address 0 passes, because notices about a whole bus leave it at its default. The bus is
    // checked before it is used as an index into the array.
    if (notice.bus < 0 || notice.bus >= static_cast<int>(tree->size()) || notice.address < 0 ||
        notice.address > most_addresses || notice.port < 0 || notice.port > most_ports) {
        log_printf(LOG_DEBUG, "USB_MON: invalid bus number = %d, address %d or port %d\n",
                   notice.bus, notice.address, notice.port);
        return;
    }
    auto &bus = (*tree)[static_cast<std::size_t>(notice.bus)];
    if (notice.event == usb_event::bus_attached)
        attach_bus(*tree, notice);
    else if (!bus)
        log_printf(LOG_DEBUG, "USB_MON: bus number = %d not known\n", notice.bus);
    else if (notice.event == usb_event::bus_detached)
        bus.reset();
    else
        note(*bus, notice);
    // Recomputed from all buses, since a fault can also vanish with its device or its bus, without
    // a notice that clears it.
    const std::uint32_t fault = has_fault(*tree) ? 1 : 0;
    {
        // This guard ends before sv_mark_changed, but the tree stays locked until the return, so
        // two notices can't report their changes in the wrong order.
        const sv_guard others_read_it;
        if (fault == usb_fault) return;
        usb_fault = fault;
    }
    sv_mark_changed("usb_fault");
}

void usb_buses_init() {
    static const sv_definition settings[] = {
        {"usb_fault", SV_UNSIGNED | SV_NO_STORE | SV_READ_ONLY, &usb_fault, 4, 1, nullptr,
         "1 while a USB port has a fault: what is plugged in there doesn't answer, or takes too "
         "much "
         "current"},
    };
    sv_register(SV_INST, settings);
}
