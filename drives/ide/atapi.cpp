/*
 * Lets the SCSI device manager use an IDE drive that takes packets. atapi_install describes the
 * drive as a SCSI bus whose execute function wraps each SCSI command in an ATA packet, sends it
 * through ide_host_execute and copies the outcome back.
 */
#include "drives/ide/atapi.h"

#include <algorithm>

namespace {

// The two kinds of commands have the same numbers for how they ended.
static_assert(int{ICB_GOOD} == SCB_GOOD && int{ICB_DEVICE_ERROR} == SCB_CHECK &&
              int{ICB_ABORTED} == SE_NODEV && int{ICB_TIMEOUT} == SE_TIMEOUT);

int execute(ide_device &drive, scb &command) {
    constexpr std::uint64_t most_at_once = 0xFFE000; // bytes, where others have an address
    icb packet;
    packet.flags = ICB_PACKET;
    packet.request.command = ATA_PACKET;
    packet.request.address = most_at_once;
    std::copy_n(command.command.begin(), packet.packet.size(), packet.packet.begin());
    packet.data = command.data;
    packet.length = command.length;
    packet.timeout_ms = command.timeout_ms;
    const int status = ide_host_execute(drive, packet);
    command.moved = static_cast<std::int32_t>(packet.moved);
    // Can be copied as it is because the asserts above hold the two sets of numbers equal.
    command.status = packet.status;
    return status;
}

} // namespace

int atapi_install(const ide_handle &drive, scsi_handle *installed) {
    const ide_bus_record &its_bus = ide_bus_of(*drive);
    scsi_bus_record bus;
    bus.interface = its_bus.attachment;
    bus.transport_id = static_cast<std::uint32_t>(std::hash<std::string>()(its_bus.device_name));
    bus.location = its_bus.device_name;
    bus.description = ide_identity_of(*drive).model;
    // The function keeps a handle, so the drive lives at least as long as the function does.
    bus.execute = [drive](scb &command) { return execute(*drive, command); };
    return scsi_device_install(bus, installed);
}
