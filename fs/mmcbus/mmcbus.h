// The card manager: it identifies the SD and MMC cards in the slots that the board's host
// controllers report, and brings each into the device table as a disk (fs/mmcdisk).
//
// For threads, except mmc_devbus_card_event. Results are 0 or minus an error number.
#pragma once

#include "platform/sdcard/protocol.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

// ---------------------------------------------------------------- commands

enum mmc_status : int {
    MMC_DONE = 0,
    MMC_CARD_ERROR = 2, // the card's status in `answer` tells which
    MMC_NOT_READY = 8,
    MMC_STILL_BUSY = 768,
    MMC_NO_ANSWER = 1024,
    MMC_CRC_ERROR = 1280,
    MMC_STATE_LOST = 1792, // the card has to be identified again
    MMC_NO_CARD = -3,
};

struct mmc_command {
    unsigned index = 0; // sdcard::command_index
    std::uint32_t argument = 0;
    bool has_address = false; // the manager puts the card's into the argument's upper half
    bool is_silent = false;   // cards don't answer it
    // Data commands have one of these.
    void *in = nullptr;
    const void *out = nullptr;
    std::size_t length = 0;
    int slot = -1; // -1: every card of the bus

    int status = MMC_DONE;
    std::uint32_t answer = 0;
    sdcard::card_register bits{}; // the answer to a question for a whole register
    std::size_t moved = 0;
};
using mmc_chain = std::span<mmc_command>;

inline constexpr mmc_command mmc_select{.index = sdcard::select_card, .has_address = true};
inline constexpr mmc_command mmc_deselect{.index = sdcard::select_card, .is_silent = true};

// ---------------------------------------------------------------- host controllers

enum mmc_control : int {
    MMC_POWER_UP,
    MMC_POWER_DOWN,
    MMC_SET_CLOCK, // the value in units of 100 kHz
    MMC_SET_WIDTH, // 1 or 4 bits; it may refuse
    MMC_PREPARE_POWER_CYCLE,
    MMC_STORE, // returns when the card has stored what it was given; at any time, the others one by
               // one
};

enum mmc_host_flags : std::uint32_t {
    MMC_HOST_ONE_BIT = 1 << 2, // for SD cards
    MMC_HOST_STANDARD_SPEED = 1 << 4,
};

inline constexpr std::uint32_t mmc_board_controller = 0x90000;

struct mmc_host {
    std::uint32_t word = mmc_board_controller; // the attachment in the disks' device type
    int (*control)(void *context, int slot, mmc_control operation, int value) = nullptr;
    // 0 when the chain was carried out, whatever became of each command.
    int (*submit)(void *context, mmc_chain chain) = nullptr;
    void *context = nullptr;
    std::uint32_t flags = 0; // mmc_host_flags
    int slots = 0;           // fewer than 16
};

struct mmc_bus;

int mmc_devbus_install(const mmc_host &host, mmc_bus **bus);

enum mmc_event : int { MMC_CARD_INSERTED = 0, MMC_CARD_REMOVED = 1 };
// Deferred interrupt routines may call it too.
int mmc_devbus_card_event(mmc_bus *bus, mmc_event event, int slot);

// ---------------------------------------------------------------- cards, for their disk driver

// A card in a slot, and never the next one that is put there.
struct mmc_card {
    mmc_bus *bus = nullptr;
    int slot = 0;
    unsigned insertion = 0;
};

enum class mmc_card_type { mmc, sd };

struct mmc_card_info {
    std::uint32_t host_word = 0;
    int bus_number = 0;
    mmc_card_type type = mmc_card_type::sd;
    bool is_removable = true;
    bool is_write_protected = false;
    std::uint16_t command_classes = 0;
    std::uint32_t read_block_length = 0;
    std::uint32_t write_block_length = 0;
    std::uint64_t capacity = 0; // bytes
    std::string vendor;
    std::string product;
    std::string revision;
    std::string serial;
};

// Keeps everybody else off the bus, identification included.
void mmc_bus_lock(mmc_bus *bus);
void mmc_bus_unlock(mmc_bus *bus);

class mmc_bus_guard {
  public:
    explicit mmc_bus_guard(mmc_bus *bus) : bus_(bus) { mmc_bus_lock(bus_); }
    ~mmc_bus_guard() { mmc_bus_unlock(bus_); }
    mmc_bus_guard(const mmc_bus_guard &) = delete;
    mmc_bus_guard &operator=(const mmc_bus_guard &) = delete;

  private:
    mmc_bus *bus_;
};

int mmc_devbus_get_info(const mmc_card &card, mmc_card_info *info);
// 0 when the host carried the chain out: each command has its own status. A card that has lost its
// state is identified again first. -OS_ENXIO when the card is gone.
int mmc_devbus_command(const mmc_card &card, mmc_chain chain);
// What the card was given is stored for good afterwards.
int mmc_devbus_store(const mmc_card &card);
// The card's disk was taken out of the device table.
void mmc_devbus_forget_card(const mmc_card &card);
