// What the files of this module share.
#pragma once

#include "fs/mmcbus/mmcbus.h"
#include "runtime/sync/sync.h"

#include <array>
#include <atomic>

struct mmc_slot {
    // Events change these, with interrupts masked.
    std::atomic<bool> is_present{false};
    std::atomic<bool> is_powered{false};
    bool was_pulled = false; // still to be handled, the removal first
    bool was_filled = false;

    // The rest is guarded by the bus. A slot knows its card by the CID until the card is forgotten.
    sdcard::card_register cid{};
    unsigned insertion = 0;
    bool is_identified = false;
    bool is_described = false; // its CSD was read
    bool has_disk = false;
    std::uint16_t address = 0;
    int clock = 0;
    mmc_card_info info;

    bool is_ready() const { return is_present && is_powered; }
};

struct mmc_bus {
    int number = 0;
    mmc_host host;
    os_mutex lock;
    int clock = 0;
    std::array<mmc_slot, 16> all_slots;
    mmc_bus *next = nullptr; // of the installed ones

    std::span<mmc_slot> slots() {
        return std::span(all_slots).first(static_cast<std::size_t>(host.slots));
    }
    mmc_slot &slot(int number_of_slot) {
        return all_slots[static_cast<std::size_t>(number_of_slot)];
    }

    int control(int slot_number, mmc_control operation, int value = 0) const {
        return host.control(host.context, slot_number, operation, value);
    }
    void set_clock(int hundred_khz) {
        clock = hundred_khz;
        control(-1, MMC_SET_CLOCK, hundred_khz);
    }
    int submit(mmc_chain chain) const { return host.submit(host.context, chain); }
    int submit(mmc_command &command) const { return submit(mmc_chain(&command, 1)); }
    // Gives the commands the card's slot and address.
    int submit_to(int slot_number, mmc_chain chain);
};

inline constexpr int mmc_identification_clock = 4;
inline constexpr int mmc_standard_clock = 200;
inline constexpr int mmc_sd_clock = 250;

// Every function below is called with the bus locked.

// Identifies all cards on the bus anew. The one in the slot `trigger` is new or was lost; when it
// doesn't answer, the slot is powered down.
void mmc_identify(mmc_bus &bus, int trigger);
// Chooses the width and the clock for an identified card.
void mmc_tune(mmc_bus &bus, int slot);

// What a card tells about itself.
void mmc_read_cid(const sdcard::card_register &cid, mmc_card_type type, mmc_card_info &info);
void mmc_read_csd(const sdcard::card_register &csd, mmc_card_info &info);
