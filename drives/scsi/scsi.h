// SCSI devices, whoever brings them: USB sockets, or a bus with ATAPI drives. Each of their logical
// units that is a disk or a disc writer becomes a device of the table: "DU0", "DI0", "CD0".
//
// For threads. Results: 0 or minus an error number.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

// One command, built by the driver of the logical unit.
struct scb {
    int lun = 0;
    std::array<std::uint8_t, 16> command{};
    int command_length = 0;
    std::uint32_t flags = 0; // scb_flags
    void *data = nullptr;    // a write without any stores zeros
    std::int32_t length = 0; // bytes: positive to the unit, negative from it
    std::uint32_t timeout_ms = 10'000;
    std::int32_t moved = 0;
    int status = 0; // scb_status
};
enum scb_flags : std::uint32_t { SCB_NO_RETRY = 0x08, SCB_FAIL_AT_ONCE = 0x10 };
enum scb_status : int {
    SCB_GOOD = 0,
    SCB_CHECK = 2,
    SCB_BUSY = 8,
    SE_NODEV = 0x100,
    SE_TIMEOUT = 0x300,
    SE_GONE = 0x800,
};

struct scsi_bus_record {
    std::uint32_t interface = 0; // bits 16 to 19: the attachment, as in a device's type
    std::uint32_t transport_id = 0;
    int most_lun = 0; // 0 to 15
    std::uint32_t subclass = 0;
    std::uint32_t protocol = 0; // what the transport can carry: bit 16, commands of 16 bytes
    std::string location;
    std::uint16_t vendor = 0; // as USB has them
    std::uint16_t product = 0;
    std::string description;
    // 0 when `status` tells, or minus an error number: -OS_EIO, -OS_ENXIO, -OS_EINVAL.
    std::function<int(scb &)> execute;
};

// It stays until nobody uses it any more, also when it was pulled out.
struct scsi_device;
using scsi_handle = std::shared_ptr<scsi_device>;

// -OS_ENODEV when it has no logical unit that is of use here.
int scsi_device_install(const scsi_bus_record &bus, scsi_handle *device);
int scsi_device_remove(const scsi_handle &device);

// ---------------------------------------------------------------- for drivers of logical units

const scsi_bus_record &scsi_bus_of(const scsi_device &device);
struct scsi_inquiry {
    int device_class = 0; // 0 disk, 5 disc writer
    bool removable = false;
    std::string vendor, product, revision;
};
const scsi_inquiry &scsi_lun_of(const scsi_device &device, int lun);

// Held around each operation. False when the device is gone.
class scsi_lock {
  public:
    explicit scsi_lock(const scsi_handle &device);
    ~scsi_lock();
    scsi_lock(const scsi_lock &) = delete;
    scsi_lock &operator=(const scsi_lock &) = delete;
    explicit operator bool() const { return held_; }

  private:
    scsi_handle device_;
    bool held_ = false;
};
// One command, under the lock.
int scsi_host_execute(scsi_device &device, scb &command);

// The drivers. Each installs a device in the table and gives its name.
int scsi_disk_install(const scsi_handle &device, int lun, std::string *name);
int scsi_cdrw_install(const scsi_handle &device, int lun, std::string *name);
