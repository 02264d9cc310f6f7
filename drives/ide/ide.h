// Drives that speak ATA, whoever carries their commands. A disk becomes a device of the table, a
// disc writer one behind SCSI commands.
//
// For threads. Results: 0 or minus an error number.
#pragma once

#include "runtime/threads/errors.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

// A drive's registers. In an answer `command` is its status and `features` its error.
struct ata_registers {
    std::uint8_t command = 0;
    std::uint8_t features = 0;
    std::uint16_t count = 0;   // sectors; 0 stands for as many as there can be
    std::uint64_t address = 0; // 28 or 48 bits
    std::uint8_t device = 0;
};
enum ata_command : std::uint8_t {
    ATA_READ = 0x20,
    ATA_READ_48 = 0x24,
    ATA_WRITE = 0x30,
    ATA_WRITE_48 = 0x34,
    ATA_PACKET = 0xA0,
    ATA_IDENTIFY_PACKET = 0xA1,
    ATA_SMART = 0xB0,
    ATA_CHECK_POWER = 0xE5,
    ATA_FLUSH = 0xE7,
    ATA_IDENTIFY = 0xEC,
    ATA_SET_FEATURES = 0xEF,
};

// One command.
struct icb {
    std::uint32_t flags = 0; // icb_flags
    ata_registers request;
    std::array<std::uint8_t, 12> packet{};
    void *data = nullptr;    // without it the drive gets zeros
    std::int64_t length = 0; // bytes: positive from the drive, negative to it
    std::uint32_t timeout_ms = 2000;
    ata_registers answer;
    std::int64_t moved = 0;
    int status = 0; // icb_status
};
enum icb_flags : std::uint32_t { ICB_48_BIT = 1, ICB_PACKET = 2 };
enum icb_status : int {
    ICB_GOOD = 0,
    ICB_DEVICE_ERROR = 2, // the drive says why in its registers
    ICB_ABORTED = 0x100,
    ICB_BUSY = 0x200,
    ICB_TIMEOUT = 0x300,
    ICB_BROKEN = 0x500, // the answer can't be used
    ICB_REJECTED = 0x900,
};

// How a drive is reached.
struct ide_bus_record {
    std::string device_name;      // what its disk is called in the device table
    std::uint32_t attachment = 0; // as in a device's type
    int bus = 0;
    int id = 0;
    // 0 when `status` tells, or minus an error number: -OS_ENXIO while nobody is there.
    std::function<int(icb &)> execute;
    // Control codes of the device table that the bus answers, not the drive.
    std::function<int(std::uint32_t code, void *argument)> control = [](std::uint32_t, void *) {
        return -OS_ENOTSUP;
    };
};

struct ide_device;
using ide_handle = std::shared_ptr<ide_device>;

// Finds out what it is, for up to 15 seconds while it starts, and installs its driver. -OS_ENODEV
// when it is nothing of use here.
int ide_device_install(const ide_bus_record &bus, ide_handle *device);
void ide_device_remove(const ide_handle &device);
// False when another drive answers in its place.
bool ide_device_is_same(ide_device &device);

// ---------------------------------------------------------------- for drivers of drives

struct ide_identity {
    bool is_removable = false;
    bool has_smart = false;
    bool has_48_bit = false;
    std::uint64_t sectors = 0;
    std::string serial, revision, model;
};
const ide_identity &ide_identity_of(const ide_device &device);
const ide_bus_record &ide_bus_of(const ide_device &device);

int ide_host_execute(ide_device &device, icb &command);
