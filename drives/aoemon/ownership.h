// Inside drives/aoemon: where disks are, and the text that tells who owns them
// (docs/formats/shared-disks.md).
#pragma once

#include "drives/aoemon/aoemon.h"

#include <compare>
#include <string_view>

struct aoe_address {
    eeprom_mac shelf_address{};
    std::uint16_t shelf = 0;
    std::uint8_t slot = 0;

    auto operator<=>(const aoe_address &) const = default;
    std::string device() const;
    static std::optional<aoe_address> of(std::string_view device);
    bool is_valid() const; // some shelf can have it
};

std::string aoe_encode(const aoe_ownership &ownership);
// None for the text of another system.
std::optional<aoe_ownership> aoe_decode(std::string_view text);

// The disk's text. Shelves that forgot it, or never kept one, have its copy on the disk.
struct aoe_text {
    std::string text;
    bool is_copy = false;
};
int aoe_read_text(const std::string &device, aoe_text *found);
// A text that the shelf has forgotten is given back to it. None when the disk doesn't answer or is
// another system's; `status` tells.
std::optional<aoe_ownership> aoe_read_ownership(const std::string &device, int *status);
// This unit is the writer.
int aoe_write_ownership(const std::string &device, aoe_ownership ownership);

// This unit as the owner, from now on.
aoe_owner aoe_this_unit();

// Where the copy can stand: before the first partition. 0 when there is no room.
std::uint32_t aoe_choose_copy_sector(const std::string &device);
// Whether a disk's text also stands on the disk, or has to.
bool aoe_wants_copy(const std::string &device);
