// Disks of shelves that several units share. Each disk is divided into partitions, and who owns
// which stands in a text that the shelf keeps for the disk and every unit reads. Each partition of
// this unit is a drive: "DE3", mounted at "/edd3".
//
// "AOE_MON" does all changes, one after the other; whoever asks for one waits for it, from seconds
// to minutes. For threads. Results: 0 or minus an error number, of which aoe_error_text knows what
// they mean here.
#pragma once

#include "board/eeprom/eeprom.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// Once, when the network is there.
void aoe_mon_init();
// Where the application drive is memory, somebody else keeps the file that names this unit's
// partitions. Gets its name there, and its text after each change.
void aoe_keep_claims_with(void (*keep)(const char *file, const std::string &text));

inline constexpr int aoe_most_partitions = 31;
inline constexpr int aoe_most_drives = 64;

// ---------------------------------------------------------------- what there is

struct aoe_owner {
    std::uint32_t time = 0; // of the claim
    eeprom_mac unit{};      // zeros: it is free; all ones: nobody can use it
    std::string name;

    bool is_free() const;
    bool is_unusable() const;
    bool is_this_unit() const;
};

struct aoe_ownership {
    int count = 0; // of the partitions; more than there can be in a text that is damaged
    std::array<aoe_owner, aoe_most_partitions> owners;
    eeprom_mac writer{}; // who changed it last
    std::uint32_t time = 0;
    std::uint32_t copy_sector = 0; // of the disk, where the same text stands; 0: nowhere

    int partitions() const; // at most aoe_most_partitions
};

struct aoe_disk {
    std::string name; // "AOE0010A4C3B2E1000A003"
    int status = 0;   // minus an error number when it doesn't answer
    bool has_medium = false;
    std::uint64_t capacity = 0;
    std::optional<std::string> text;        // none when it can't be read
    std::optional<aoe_ownership> ownership; // none: the disk is another system's

    int own_partitions() const;
    int free_partitions() const;
};
std::vector<std::string> aoe_disk_names();
aoe_disk aoe_look_at(const std::string &device);

struct aoe_drive {
    int number = 0;
    std::string device;
    int partition = 0; // from 0
    std::string state; // for people: "mounted => /edd3"
    // Of a drive that is there.
    std::optional<int> status; // minus an error number when it doesn't answer
    bool has_medium = false;
    std::uint64_t capacity = 0;

    std::string name() const; // "DE3"
};
std::vector<aoe_drive> aoe_drives();
// The number of "DE3"; -1 for anything else.
int aoe_drive_number(const std::string &name);
// Whether a device can have this name.
bool aoe_is_disk_name(const std::string &name);

// ---------------------------------------------------------------- changes

// By force also what another unit owns, and for good: this unit takes it back when it starts.
// A drive of -1 is the first free one. The drive's number.
int aoe_claim(const std::string &device, int partition, int drive, bool force);
int aoe_release(int drive, bool force);
// Everything on it is lost.
int aoe_format(int drive);
// Everything on the disk is lost, whoever owns it.
int aoe_fdisk(const std::string &device, int partitions);
// Forgets all owners. The recordings stay.
int aoe_init_config(const std::string &device);
int aoe_clear_partition(const std::string &device, int partition);

std::string aoe_error_text(int status);
