/*
 * Connects the sockets to the SCSI layer and keeps the USB monitor informed. scsi::watch() calls
 * on_socket() for each change, which first tells the monitor and then installs or removes a SCSI
 * device. Commands for an installed device come back through usb_do_scsi(), which hands them to
 * the device in the socket. The handles are kept by location, as that is how a removal finds what
 * was installed.
 */
#include "usb/storage/storage.h"

#include "drives/scsi/scsi.h"
#include "drives/usbmon/buses.h"
#include "platform/scsi/scsi.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"

#include <map>
#include <span>

namespace {

constexpr std::uint32_t usb = 0x00040000;
constexpr std::uint32_t long_commands = 0x00010000;

// Each device answers for itself, so that a slow one holds up nobody else.
int usb_do_scsi(scsi::device &device, scb &command) {
    // Only the first command_length bytes of the command are passed on.
    scsi::request request{
        .lun = command.lun,
        .command =
            std::span(command.command).first(static_cast<std::size_t>(command.command_length)),
        .data = command.data,
        .length = command.length};
    device.execute(request);
    command.moved = request.moved;
    command.status = request.status;
    if (request.status == scsi::no_device)
        log_printf(LOG_DEBUG,
                   "USB_MSC: usb_do_scsi, transfer fail, UWE_NODEV\n"
                   "USB_MSC: lun %d, cmd 0x%X, req_bytes %d\n",
                   command.lun, command.command[0], command.length);
    // 0 even when the transfer failed: the outcome is in command.status, and command.moved tells
    // how much went through.
    return 0;
}

// The sockets are the ports of a hub, from 1.
constexpr int hub = 1;

// "usb0" is port 1 and "usb3" port 4, so the location must end in a single digit. Anything else
// counts as the disc writer's port, 5.
int port_of(const std::string &location) {
    constexpr int writers_port = 5;
    return location.starts_with("usb") ? location.back() - '0' + 1 : writers_port;
}

void tell_monitor(const scsi::attachment &each, bool attached) {
    const int port = port_of(each.location);
    usb_notice notice{.event = usb_event::device_gone,
                      .address = hub + port,
                      .parent = hub,
                      .port = port,
                      .name = each.description};
    // Without a device the notice is about the socket: `attached` then means that a reset failed,
    // its opposite that this is over, and the address is the hub's.
    if (each.what == nullptr) {
        notice.event = attached ? usb_event::reset_failed : usb_event::reset_done;
        notice.address = hub;
    } else if (attached) {
        // A new device is announced twice, as attaching and then as ready.
        notice.event = usb_event::device_attaching;
        usb_mon_notice(notice);
        notice.event = usb_event::device_ready;
    }
    usb_mon_notice(notice);
}

void on_socket(const scsi::attachment &each, bool attached) {
    static std::map<std::string, scsi_handle> devices; // of the one thread that calls
    tell_monitor(each, attached);
    if (each.what == nullptr) return;
    if (!attached) {
        const auto node = devices.extract(each.location);
        // Nothing is found if installing had failed, and then there is nothing to remove.
        if (!node) return;
        log_printf(LOG_DEBUG, "USB_MSC: %s was pulled out of %s\n", each.description.c_str(),
                   each.location.c_str());
        scsi_device_remove(node.mapped());
        return;
    }
    log_printf(LOG_DEBUG, "USB_MSC: %s was plugged into %s, maxlun = %d\n",
               each.description.c_str(), each.location.c_str(), each.most_lun);
    scsi_handle device;
    // The lambda copies `what`, because commands arrive long after `each` has gone out of reach.
    // The transport id comes from the location, so a socket keeps its id whatever is plugged in.
    const int status = scsi_device_install(
        {.interface = usb,
         .transport_id = static_cast<std::uint32_t>(std::hash<std::string>()(each.location)),
         .most_lun = each.most_lun,
         .protocol = long_commands,
         .location = each.location,
         .vendor = each.vendor,
         .product = each.product,
         .description = each.description,
         .execute = [what = each.what](scb &command) { return usb_do_scsi(*what, command); }},
        &device);
    // Only a device that was installed gets an entry, so a removal never meets an unset handle.
    if (status == 0)
        devices[each.location] = device;
    else
        log_printf(LOG_ERROR, "USB_MSC: %s can't be used, %s\n", each.location.c_str(),
                   os_error_text(-status));
}

} // namespace

void usb_storage_start() {
    // Bus and hub are announced before the watching starts, since the notices for the sockets name
    // the hub as their parent.
    usb_mon_notice({.event = usb_event::bus_attached, .name = "USB"});
    usb_mon_notice({.event = usb_event::device_attaching, .address = hub, .name = "USB sockets"});
    scsi::watch(on_socket);
}
