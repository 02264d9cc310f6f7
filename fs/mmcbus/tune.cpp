// Bus width and clock of an identified card. The high-speed modes are looked for, and left off: the
// board's lines aren't made for them.
#include "fs/mmcbus/internal.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <array>
#include <optional>

namespace {

// The bus can take a chain and a command in it can still fail, so callers look at both: what
// submit_to returned, and this.
bool all_done(mmc_chain chain) {
    return std::ranges::all_of(chain,
                               [](const mmc_command &each) { return each.status == MMC_DONE; });
}

// The chain is searched in the order of sending, so this is the earliest failure, or MMC_DONE when
// there is none.
int status_of(mmc_chain chain) {
    const auto failed = std::ranges::find_if(
        chain, [](const mmc_command &each) { return each.status != MMC_DONE; });
    return failed != chain.end() ? failed->status : MMC_DONE;
}

// Sets the host's width first and then tells the card, in a chain that selects it and lets it go
// again. If the chain is refused or a command in it fails, the host goes back to 1 bit.
void set_width(mmc_bus &bus, int slot) {
    // A host that is marked as one bit wide isn't asked for 4. One that refuses 4 isn't an error
    // either: the card is then told to use 1 bit, with argument 0 instead of 2.
    const bool wide =
        (bus.host.flags & MMC_HOST_ONE_BIT) == 0 && bus.control(slot, MMC_SET_WIDTH, 4) == 0;
    // The order matters: the application command makes the card take the next index as one of the
    // application set, so nothing may come between those two.
    std::array chain{
        mmc_select,
        mmc_command{.index = sdcard::application_command, .has_address = true},
        mmc_command{.index = sdcard::app_set_bus_width, .argument = wide ? 2U : 0U},
        mmc_command{.index = sdcard::send_status, .has_address = true},
        mmc_deselect,
    };
    const int rejected = bus.submit_to(slot, chain);
    if (rejected == 0 && all_done(chain)) {
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Bus %d card %d, bus width set at %d bits\n", bus.number,
                   slot, wide ? 4 : 1);
        return;
    }
    if (rejected != 0) {
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Error setting bus width for bus %d card %d\n",
                   bus.number, slot);
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Command sequence rejected, status %d\n", rejected);
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Defaulting to bus width = 1\n");
    } else {
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Bus %d card %d, failed to set bus width %d bits\n",
                   bus.number, slot, wide ? 4 : 1);
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Command status 0x%X 0x%X 0x%X 0x%X 0x%X\n",
                   static_cast<unsigned>(chain[0].status), static_cast<unsigned>(chain[1].status),
                   static_cast<unsigned>(chain[2].status), static_cast<unsigned>(chain[3].status),
                   static_cast<unsigned>(chain[4].status));
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Using bus width 1 bit\n");
    }
    // The host may have been switched to 4 bits above, before the card was told.
    bus.control(slot, MMC_SET_WIDTH, 1);
}

// False when the card doesn't give its register.
bool read_register(mmc_bus &bus, int slot, mmc_chain chain, const char *name) {
    // When the bus refuses the chain, the statuses in it aren't looked at; the refusal is what
    // gets logged.
    if (const int rejected = bus.submit_to(slot, chain); rejected != 0) {
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Unable to read %s register, transport status %d\n", name,
                   rejected);
        return false;
    }
    if (all_done(chain)) return true;
    log_printf(LOG_DEBUG, "MMC_DEVMGR: Unable to read %s register, command status 0x%X\n", name,
               static_cast<unsigned>(status_of(chain)));
    return false;
}

// ---------------------------------------------------------------- MMC cards

std::optional<std::uint32_t> read_mmc_version(mmc_bus &bus, int slot) {
    // A card gives its CSD only in stand-by, so it is deselected first. It stays deselected, and
    // look_for_mmc_speeds selects it again for its own chain.
    std::array chain{mmc_deselect, mmc_command{.index = sdcard::send_csd, .has_address = true}};
    const int rejected = bus.submit_to(slot, chain);
    if (rejected == 0 && all_done(chain))
        return sdcard::get_field(chain[1].bits, sdcard::csd_mmc_version);
    log_printf(LOG_DEBUG, "MMC_DEVMGR: Error setting bus speed for bus %d card %d\n", bus.number,
               slot);
    log_printf(
        LOG_DEBUG,
        "MMC_DEVMGR: Unable to read CSD register, transport status %d, command status 0x%X\n",
        rejected, static_cast<unsigned>(chain[1].status));
    return std::nullopt;
}

// False when it can't be found out.
bool look_for_mmc_speeds(mmc_bus &bus, int slot) {
    // The version decides whether there is more to ask. What is found goes to the log, and no
    // clock is changed here.
    const std::optional<std::uint32_t> version = read_mmc_version(bus, slot);
    if (!version) return false;
    // The extended CSD came with version 4, so older cards aren't asked for it and count as found
    // out.
    if (*version <= 3) {
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Bus %d card %d, MMC version %d\n", bus.number, slot,
                   static_cast<int>(*version));
        return true;
    }
    // Where the card type byte lies in the 512 bytes of the extended CSD.
    constexpr std::size_t card_type = 196;
    std::array<std::uint8_t, 512> extended{};
    std::array chain{mmc_select, mmc_command{.index = sdcard::mmc_send_ext_csd,
                                             .in = extended.data(),
                                             .length = extended.size()}};
    if (!read_register(bus, slot, chain, "ECSD")) return false;
    log_printf(LOG_DEBUG, "MMC_DEVMGR: Bus %d card %d, ECSD CARD TYPE = %d\n", bus.number, slot,
               extended[card_type]);
    // Either of the two low bits stands for a high-speed mode. They choose the wording, and both
    // outcomes stay at standard speed.
    log_printf(LOG_DEBUG, "MMC_DEVMGR: High speed modes %s, using standard speed = 20 MHz\n",
               (extended[card_type] & 3) != 0 ? "disabled" : "not supported");
    return true;
}

// ---------------------------------------------------------------- SD cards

// Nothing when the card doesn't answer.
std::optional<bool> has_sd_high_speed(mmc_bus &bus, int slot) {
    // The top bit is clear, so the card is asked and doesn't switch. The 1 in the lowest digit
    // names high speed in the first function group, and each 0xf leaves another group as it is.
    constexpr std::uint32_t ask_for_high_speed = 0x00fffff1;
    std::array<std::uint8_t, 64> functions{};
    mmc_command query{.index = sdcard::switch_function,
                      .argument = ask_for_high_speed,
                      .in = functions.data(),
                      .length = functions.size()};
    // Sent without a select: the card is still selected from the chain in look_for_sd_speeds,
    // which has no deselect at its end.
    const int rejected = bus.submit_to(slot, {&query, 1});
    // Bit 1 stands for function 1 of the first group, the one that was asked for.
    if (rejected == 0 && query.status == MMC_DONE) return (functions[13] & 2) != 0;
    log_printf(
        LOG_DEBUG,
        "MMC_DEVMGR: Switch query command failed, transport status %d, command status 0x%X\n",
        rejected, static_cast<unsigned>(query.status));
    return std::nullopt;
}

// Reads the SCR, and asks about high speed if the version allows it. False means that a question
// went unanswered; a card that answers and is slow gives true.
bool look_for_sd_speeds(mmc_bus &bus, int slot) {
    std::array<std::uint8_t, 8> configuration{};
    std::array chain{
        mmc_select,
        mmc_command{.index = sdcard::application_command, .has_address = true},
        mmc_command{.index = sdcard::app_send_scr,
                    .in = configuration.data(),
                    .length = configuration.size()},
    };
    if (!read_register(bus, slot, chain, "SCR")) return false;
    // Both come from the first byte: 0x02 is structure 0 and version 2, a card worth asking.
    const int structure = configuration[0] >> 4;
    const int version = configuration[0] & 0xf;
    // Cards of version 0 don't know the switch command, so has_sd_high_speed isn't called for
    // them.
    const bool may_be_fast = version != 0 && structure == 0;
    // A card that isn't asked gets a false that is present. The optional is empty just when the
    // query failed, which the next line relies on.
    const std::optional<bool> is_fast = may_be_fast ? has_sd_high_speed(bus, slot) : false;
    if (!is_fast) return false;
    if (may_be_fast && !*is_fast) {
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Bus %d card %d, card does not support high speed mode\n",
                   bus.number, slot);
        return true;
    }
    log_printf(LOG_DEBUG, "MMC_DEVMGR: Bus %d card %d, SD version %d SCR struct ver %d\n",
               bus.number, slot, version, structure);
    if (*is_fast)
        log_printf(LOG_DEBUG,
                   "MMC_DEVMGR: High speed modes disabled, using standard speed = 25 MHz\n");
    return true;
}

} // namespace

// Needs the card's type, so its registers have to be read first. Failures show in the log alone;
// the caller isn't told of them.
void mmc_tune(mmc_bus &bus, int slot) {
    if (bus.slot(slot).info.type == mmc_card_type::mmc) {
        // MMC cards stay at 1 bit and return before set_width, whose application commands are for
        // SD cards.
        bus.control(slot, MMC_SET_WIDTH, 1);
        if (!look_for_mmc_speeds(bus, slot))
            log_printf(LOG_DEBUG, "MMC_DEVMGR: Defaulting to standard speed = 20 MHz\n");
        return;
    }
    set_width(bus, slot);
    // For a host that can do standard speed alone, the card's SCR isn't read at all.
    if ((bus.host.flags & MMC_HOST_STANDARD_SPEED) != 0)
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Bus %d card %d, standard speed only interface\n",
                   bus.number, slot);
    else
        log_printf(LOG_DEBUG, "MMC_DEVMGR: %s standard speed = 25 MHz\n",
                   look_for_sd_speeds(bus, slot) ? "Using" : "Defaulting to");
}
