// What disks and cards of one model have in common that their drivers only find out by trying:
// which commands they don't stand. A model is tried once; afterwards its quirks are known
// (docs/formats/quirks.md).
//
// For threads. Functions return 0 or minus an error number.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

struct device_model {
    std::uint32_t type = 0; // as the device table has it
    std::string vendor;     // at most 20 characters count
    std::string product;    // and 40
};

std::optional<std::uint32_t> device_quirks_lookup(const device_model &model);
// Drivers call it with their device locked, so it touches no drive.
void device_quirks_set(const device_model &model, std::uint32_t quirks);

// What a drive ("/mdd0") says of a model counts from now on.
int device_quirks_load(const std::string &drive);
// Writes only what isn't there yet. What the drive knows of other models stays.
int device_quirks_save(const std::string &drive);
