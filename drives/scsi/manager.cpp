/*
 * Finds the logical units behind one SCSI transport and hands each to the driver for its kind.
 * scsi_device_install() asks each lun who it is and whether it answers, keeps the identity in the
 * shared device object, then calls the driver. Drivers send their commands through
 * scsi_host_execute() while they hold a scsi_lock. Removal marks the device as gone and takes its
 * units out of the table; the object lives on until the last handle is dropped.
 */
#include "drives/scsi/scsi.h"

#include "fs/devices/devices.h"
#include "platform/scsi/protocol.h"
#include "runtime/logger/logger.h"
#include "runtime/sync/sync.h"
#include "runtime/text/text.h"

#include <atomic>
#include <optional>
#include <span>

namespace {

constexpr int most_luns = 16;

struct logical_unit {
    scsi_inquiry identity;
    std::string device; // in the table, once its driver has installed it
};

} // namespace

struct scsi_device {
    explicit scsi_device(const scsi_bus_record &its_bus) : bus(its_bus) {}

    const scsi_bus_record bus;
    os_mutex lock{"SCSILOCK"};
    // Set by scsi_device_remove() without the lock, hence atomic.
    std::atomic<bool> is_gone{false};
    std::array<logical_unit, most_luns> units;
};

namespace {

// Devices choose their texts themselves.
std::string plain_text(std::span<const std::uint8_t> field) {
    std::string text;
    // Bytes outside printable ASCII become spaces, so that zeros which pad a field are trimmed
    // like spaces.
    for (const std::uint8_t each : field) text += each >= ' ' && each <= '~' ? char(each) : ' ';
    return std::string(str_trim(text));
}

std::optional<scsi_inquiry> identify(scsi_device &device, int lun) {
    std::array<std::uint8_t, 36> answer{};
    scb command{.lun = lun,
                .command = {scsi::inquiry, 0, 0, 0, answer.size()},
                .command_length = 6,
                .data = answer.data(),
                .length = answer.size()};
    if (const int status = scsi_host_execute(device, command); status != 0) {
        log_printf(LOG_DEBUG, "SCSI_DEVMGR: lun_discover, DCMD_INQUIRY not accepted, status %d\n",
                   -status);
        return std::nullopt;
    }
    if (command.status != SCB_GOOD) {
        log_printf(LOG_DEBUG, "SCSI_DEVMGR: lun_discover, DCMD_INQUIRY fail, scb.status 0x%X\n",
                   static_cast<unsigned>(command.status));
        return std::nullopt;
    }
    const std::span all(answer);
    return scsi_inquiry{.device_class = answer[0] & 0x1f,
                        .removable = (answer[1] & 0x80) != 0,
                        .vendor = plain_text(all.subspan(8, 8)),
                        .product = plain_text(all.subspan(16, 16)),
                        .revision = plain_text(all.subspan(32, 4))};
}

// A unit without a medium isn't ready, and of use all the same.
bool answers(scsi_device &device, int lun) {
    scb command{.lun = lun, .command = {scsi::test_unit_ready}, .command_length = 6};
    if (const int status = scsi_host_execute(device, command); status != 0) {
        log_printf(LOG_DEBUG, "SCSI_DEVMGR: lun_discover, DCMD_UNITREADY not accepted, status %d\n",
                   -status);
        return false;
    }
    // Only the codes from 0x100 up count as no answer: SCB_CHECK (0x02) passes, SE_TIMEOUT (0x300)
    // doesn't.
    if ((command.status & 0xff00) == 0) return true;
    log_printf(LOG_DEBUG, "SCSI_DEVMGR: lun_discover, DCMD_UNITREADY fail, scb.status 0x%X\n",
               static_cast<unsigned>(command.status));
    return false;
}

bool discover(const scsi_handle &device, int lun) {
    // Both commands run under one lock, which is released before install() calls the driver.
    const scsi_lock hold(device);
    if (!hold) return false;
    log_printf(LOG_DEBUG, "SCSI_DEVMGR: lun_discover, lun %d\n", lun);
    const auto identity = identify(*device, lun);
    if (!identity || !answers(*device, lun)) return false;
    log_printf(LOG_DEBUG, "SCSI_DEVMGR: lun_discover, lun %d, vendor %s, product %s, %s media\n",
               lun, identity->vendor.c_str(), identity->product.c_str(),
               identity->removable ? "removable" : "fixed");
    device->units[static_cast<std::size_t>(lun)].identity = *identity;
    return true;
}

// -OS_ENODEV for a kind of device that the unit has no use for.
int install(const scsi_handle &device, int lun) {
    constexpr int disk = 0, disc_writer = 5;
    logical_unit &unit = device->units[static_cast<std::size_t>(lun)];
    const int device_class = unit.identity.device_class;
    log_printf(LOG_DEBUG, "SCSI_DEVMGR: lun_install, lun %d, device class %d\n", lun, device_class);
    if (device_class == disk) return scsi_disk_install(device, lun, &unit.device);
    if (device_class == disc_writer) return scsi_cdrw_install(device, lun, &unit.device);
    return -OS_ENODEV;
}

} // namespace

int scsi_device_install(const scsi_bus_record &bus, scsi_handle *device) {
    log_printf(LOG_DEBUG,
               "SCSI_DEVMGR: scsi_device_install => if_type 0x%8.8X, transport_id 0x%8.8X, maxlun "
               "%d, subclass %u, location <%s>\n",
               bus.interface, bus.transport_id, bus.most_lun, bus.subclass, bus.location.c_str());
    if (device == nullptr || !bus.execute || bus.most_lun < 0 || bus.most_lun >= most_luns)
        return -OS_EINVAL;
    // From here on a failure leaves the caller with an empty handle, not an older device.
    device->reset();
    const auto made = std::make_shared<scsi_device>(bus);
    unsigned installed = 0;
    int first_error = 0;
    for (int lun = 0; lun <= bus.most_lun; ++lun) {
        // A lun that isn't there is no error; only a driver's refusal is remembered.
        if (!discover(made, lun)) continue;
        const int status = install(made, lun);
        if (status == 0) installed |= 1U << lun;
        if (first_error == 0) first_error = status;
    }
    log_printf(LOG_DEBUG, "SCSI_DEVMGR: scsi_device_install, lun_installed_mask 0x%X\n", installed);
    // One unit is enough for success: with luns 0 and 2 installed the mask is 0x5, and an error of
    // lun 1 is dropped.
    if (installed == 0) return first_error != 0 ? first_error : -OS_ENODEV;
    *device = made;
    return 0;
}

int scsi_device_remove(const scsi_handle &device) {
    // The exchange lets one caller through; a second removal gets -OS_EINVAL and doesn't uninstall
    // twice. Locks taken from now on read as false.
    if (device == nullptr || device->is_gone.exchange(true)) return -OS_EINVAL;
    for (auto unit = device->units.rbegin(); unit != device->units.rend(); ++unit)
        if (!unit->device.empty()) fs_device_uninstall(unit->device.c_str());
    return 0;
}

// ---------------------------------------------------------------- for drivers

const scsi_bus_record &scsi_bus_of(const scsi_device &device) {
    return device.bus;
}

const scsi_inquiry &scsi_lun_of(const scsi_device &device, int lun) {
    return device.units.at(static_cast<std::size_t>(lun)).identity;
}

// The copied handle keeps the mutex alive until the destructor has unlocked it. is_gone is read
// after the wait, as the device may go while this thread queues for the lock.
scsi_lock::scsi_lock(const scsi_handle &device) : device_(device) {
    os_mutex_lock(&device_->lock);
    held_ = !device_->is_gone;
}

scsi_lock::~scsi_lock() {
    // Also when the lock reads as false: the constructor took the mutex in either case.
    os_mutex_unlock(&device_->lock);
}

// Clears what the last try left, so that a command can be sent again as it is. A result of 0 says
// only that status tells how it went.
int scsi_host_execute(scsi_device &device, scb &command) {
    command.moved = 0;
    command.status = SCB_GOOD;
    return device.bus.execute(command);
}
