// Small named records in non-volatile memory devices, such as the calibration of a video decoder.
// A record is named by its device and its entry, "eeprom0:dmsd_1p"; each part has up to 7
// characters of any case. A power cut leaves the old record or the new one.
//
// For video decoders that are calibrated in production. This board's aren't, so nobody calls this.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

enum nvm_error : int {
    NVM_BAD_ARGUMENT = -1,
    NVM_NO_DEVICE = -2,
    NVM_READ_FAILED = -3,
    NVM_WRITE_FAILED = -4,
    NVM_BAD_CHECKSUM = -7,
    NVM_EMPTY_NAME = -8,
    NVM_NOT_READY = -9,
    NVM_NO_ENTRY = -10,
    NVM_FULL = -11,
};

// The bytes stored, at most the device's slot, or an error.
int nvm_file_write(const void *data, const char *name, std::size_t length);
// The bytes read, or an error.
int nvm_file_read(void *buffer, const char *name, std::size_t length);

// ---------------------------------------------------------------- devices

struct nvm_entry {
    char name[7] = {}; // free when it begins with 0
    std::uint8_t checksum = 0;
};

struct nvm_device {
    const char *name; // lower case
    std::uint32_t entries;
    std::uint32_t slot_size;
    std::uint32_t base;

    // 0 when it worked. `user` is the device's own.
    int (*write)(void *user, std::uint32_t offset, const void *data, std::size_t length);
    int (*read)(void *user, std::uint32_t offset, void *data, std::size_t length);
    int (*fill)(void *user, std::uint32_t offset, std::uint8_t value, std::size_t length);
    void *user = nullptr;

    std::vector<nvm_entry> directory{}; // a copy; empty until the device is ready
};

// Reads the device's directory and makes it ready. 0 or an error.
int nvm_start(nvm_device &device);

// The board's devices; it has none.
extern std::span<nvm_device> nvm_devices;
