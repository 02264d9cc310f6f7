// Who is on the bus. Cards have no address until they are identified, so all are asked at once, SD
// cards first; those that give way to another card on the bus answer the next call.
#include "fs/mmcbus/internal.h"

#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/numbers/numbers.h"
#include "runtime/timers/timers.h"

#include <algorithm>
#include <optional>

namespace {

// With the 40 ms pause in wait_until_ready this leaves room for about 100 questions for each kind
// of card.
constexpr std::uint32_t identification_ms = 4000;

// Address 0 speaks to no card, so it can't be given to one; 1 and 0xffff are refused as well.
// Slots not yet identified in this pass don't count: their old addresses ended with the reset.
bool is_free_address(mmc_bus &bus, std::uint32_t address) {
    return address > 1 && address != 0xffff &&
           std::ranges::none_of(bus.slots(), [&](const mmc_slot &slot) {
               return slot.is_identified && slot.address == address;
           });
}

// A card that was there before takes its slot again; only a slot without one takes a new card.
void record_card(mmc_bus &bus, int trigger, const sdcard::card_register &cid, std::uint16_t address,
                 mmc_card_type type) {
    // Cards answer in no order of slots, so the CID decides where one belongs. A known card keeps
    // its clock, info and disk; just its address is new.
    for (mmc_slot &slot : bus.slots()) {
        if (!slot.is_ready() || slot.cid != cid) continue;
        slot.address = address;
        slot.is_identified = true;
        return;
    }
    mmc_slot &slot = bus.slot(trigger);
    // A slot that still has a CID waits for that very card. A stranger is dropped here, the slot
    // stays unidentified, and mmc_identify powers it down.
    if (slot.cid != sdcard::card_register{}) return;
    slot.cid = cid;
    slot.address = address;
    slot.is_identified = true;
    // In units of 100 kHz: 250 is 25 MHz for an SD card, 200 is 20 MHz for an MMC card.
    slot.clock = type == mmc_card_type::sd ? mmc_sd_clock : mmc_standard_clock;
    slot.info = {};
    mmc_read_cid(cid, type, slot.info);
}

// ---------------------------------------------------------------- are they ready?

struct conditions {
    int status;
    std::uint32_t answer;
};

conditions ask_sd_cards(mmc_bus &bus) {
    std::array chain{
        mmc_command{.index = sdcard::application_command},
        mmc_command{.index = sdcard::app_send_op_cond,
                    .argument = sdcard::op_cond_high_capacity | sdcard::op_cond_voltages}};
    // The second attempt is for a complaint left over from send_if_cond. It is reported once, so
    // the same chain passes the next time; an answer with other error bits is not repeated.
    for (int attempt = 0; attempt < 2; ++attempt) {
        if (bus.submit(chain) != 0) return {MMC_NO_ANSWER, 0};
        if (chain[0].status != MMC_CARD_ERROR) break;
        // Old cards don't know the question for the voltage, and complain with the next answer.
        if ((chain[0].answer & sdcard::status_errors) != sdcard::illegal_command) break;
    }
    // When the prefix failed, its status counts: the command after it wasn't taken as an
    // application command, and its own status would mislead.
    return {chain[0].status != MMC_DONE ? chain[0].status : chain[1].status, chain[1].answer};
}

conditions ask_mmc_cards(mmc_bus &bus) {
    mmc_command question{.index = sdcard::mmc_send_op_cond, .argument = sdcard::op_cond_voltages};
    if (bus.submit(question) != 0) return {MMC_NO_ANSWER, 0};
    return {question.status, question.answer};
}

// Asks again while the cards are merely busy, and gives up at the deadline. The bus stays locked
// through the pauses, so its other cards wait too.
bool wait_until_ready(mmc_bus &bus, const char *kind, conditions (*ask)(mmc_bus &)) {
    const std::uint32_t deadline = timer_deadline(identification_ms);
    do {
        const conditions now = ask(bus);
        if (now.status == MMC_DONE && (now.answer & sdcard::op_cond_ready) != 0) {
            log_printf(LOG_DEBUG, "MMC_DEVMGR: Bus %d %s card(s) ready for identification\n",
                       bus.number, kind);
            return true;
        }
        // No answer means that no card of this kind is there. Returning at once spares the four
        // seconds and lets the MMC cards be asked.
        if (now.status != MMC_DONE && now.status != MMC_NOT_READY && now.status != MMC_STILL_BUSY)
            return false;
        OS_SLEEP(40);
    } while (!timer_deadline_passed(deadline));
    log_printf(LOG_DEBUG, "MMC_DEVMGR: Bus %d %s card(s) failed to become ready\n", bus.number,
               kind);
    return false;
}

// ---------------------------------------------------------------- SD cards

std::optional<std::uint16_t> ask_address(mmc_bus &bus, int trigger) {
    // An SD card chooses its own address and offers another each time it is asked. The limit ends
    // the loop for a card that keeps offering one that is taken or reserved.
    constexpr int most_attempts = 100;
    for (int attempt = 0; attempt < most_attempts; ++attempt) {
        mmc_command question{.index = sdcard::relative_address};
        if (const int status = bus.submit(question); status != 0) {
            log_printf(LOG_DEBUG, "MMC_DEVMGR: SEND_RELATIVE_ADDR command rejected, status %d\n",
                       status);
            return std::nullopt;
        }
        if (question.status != MMC_DONE) {
            log_printf(LOG_DEBUG,
                       "MMC_DEVMGR: Error during card identification for bus %d card %d\n",
                       bus.number, trigger);
            log_printf(LOG_DEBUG, "MMC_DEVMGR: SEND_RELATIVE_ADDR command failed, status 0x%X\n",
                       static_cast<unsigned>(question.status));
            return std::nullopt;
        }
        // The address is the upper half of the answer: 0x12340520 gives 0x1234.
        const std::uint32_t address = question.answer >> 16;
        if (is_free_address(bus, address)) return static_cast<std::uint16_t>(address);
    }
    return std::nullopt;
}

// Cards that hear all_send_cid answer together and all but one give way. The winner is then the
// one that answers relative_address, so nothing may be sent in between.
bool identify_sd_card(mmc_bus &bus, int trigger) {
    mmc_command question{.index = sdcard::all_send_cid};
    if (const int status = bus.submit(question); status != 0) {
        log_printf(LOG_DEBUG,
                   "MMC_DEVMGR: Error during SD card identification for bus %d card %d\n",
                   bus.number, trigger);
        log_printf(LOG_DEBUG, "MMC_DEVMGR: SEND_ALL_CID command rejected, status %d\n", status);
        log_printf(LOG_DEBUG, "MMC_DEVMGR: SD identification process aborted\n");
        return false;
    }
    if (question.status != MMC_DONE) {
        // Silence is the normal end of the caller's loop, when each card has its address, and
        // isn't logged.
        if (question.status != MMC_NO_ANSWER)
            log_printf(LOG_DEBUG, "MMC_DEVMGR: SEND_ALL_CID command failed, status 0x%X\n",
                       static_cast<unsigned>(question.status));
        return false;
    }
    const auto address = ask_address(bus, trigger);
    if (address) record_card(bus, trigger, question.bits, *address, mmc_card_type::sd);
    // True as soon as the card has an address, even if record_card found no slot for it: the next
    // card may still be waiting.
    return address.has_value();
}

void identify_sd_cards(mmc_bus &bus, int trigger) {
    // Newer cards need this question before they admit to high capacity. Its result isn't looked
    // at, since old cards leave it unanswered.
    mmc_command check{.index = sdcard::send_if_cond, .argument = sdcard::if_cond_check};
    bus.submit(check);
    if (!wait_until_ready(bus, "SD", ask_sd_cards)) return;
    int count = 0;
    while (count < bus.host.slots && identify_sd_card(bus, trigger)) ++count;
    log_printf(LOG_DEBUG, "MMC_DEVMGR: %d SD cards (re)identified\n", count);
}

// ---------------------------------------------------------------- MMC cards

bool identify_mmc_card(mmc_bus &bus, int trigger) {
    // Zero is never free, so at least one number is drawn. With fewer than 16 slots nearly every
    // draw is free, and the loop ends soon.
    std::uint32_t address = 0;
    while (!is_free_address(bus, address)) address = random32() & 0xffff;
    // An MMC card is given its address instead of choosing one. Both commands go in one chain, so
    // that the card that won the first takes the second.
    std::array chain{mmc_command{.index = sdcard::all_send_cid},
                     mmc_command{.index = sdcard::relative_address, .argument = address << 16}};
    if (const int status = bus.submit(chain); status != 0) {
        log_printf(LOG_DEBUG,
                   "MMC_DEVMGR: Error during MMC card identification for bus %d card %d\n",
                   bus.number, trigger);
        log_printf(LOG_DEBUG,
                   "MMC_DEVMGR: SEND_ALL_CID/SET_RELATIVE_ADDR commands rejected, status %d\n",
                   status);
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Identification process aborted\n");
        return false;
    }
    if (chain[0].status != MMC_DONE) {
        if (chain[0].status != MMC_NO_ANSWER)
            log_printf(LOG_DEBUG, "MMC_DEVMGR: SEND_ALL_CID command failed, status 0x%X\n",
                       static_cast<unsigned>(chain[0].status));
        return false;
    }
    // The answer shows the state in which the card received the command, so a card that took its
    // address still reports identification here.
    if (chain[1].status != MMC_DONE ||
        sdcard::state_of(chain[1].answer) != sdcard::card_state::identification) {
        log_printf(LOG_DEBUG, "MMC_DEVMGR: SET_RELATIVE_ADDR command failed, status 0x%X\n",
                   static_cast<unsigned>(chain[1].status));
        return false;
    }
    record_card(bus, trigger, chain[0].bits, static_cast<std::uint16_t>(address),
                mmc_card_type::mmc);
    return true;
}

void identify_mmc_cards(mmc_bus &bus, int trigger) {
    if (!wait_until_ready(bus, "MMC", ask_mmc_cards)) return;
    int count = 0;
    while (count < bus.host.slots && identify_mmc_card(bus, trigger)) ++count;
    log_printf(LOG_DEBUG, "MMC_DEVMGR: %d MMC cards (re)identified\n", count);
}

// Empty and unpowered slots don't count, or the bus would be searched for cards that can't answer.
bool is_unidentified(const mmc_slot &slot) {
    return slot.is_ready() && !slot.is_identified;
}

} // namespace

void mmc_identify(mmc_bus &bus, int trigger) {
    bus.set_clock(mmc_identification_clock);
    OS_SLEEP(10);
    // This resets all cards of the bus, not just the new one. Hence every slot is marked
    // unidentified below, and each card has to earn its address again.
    mmc_command reset{.index = sdcard::go_idle, .is_silent = true};
    bus.submit(reset);
    OS_SLEEP(5);
    for (mmc_slot &slot : bus.slots()) slot.is_identified = false;

    if (std::ranges::any_of(bus.slots(), is_unidentified)) identify_sd_cards(bus, trigger);
    // Asked only if a powered card is left over, as the wait for MMC cards may last the full four
    // seconds.
    if (std::ranges::any_of(bus.slots(), is_unidentified)) identify_mmc_cards(bus, trigger);

    // Just the trigger loses its power. Another card that failed to answer keeps its CID and can
    // be recognised in a later pass.
    if (!bus.slot(trigger).is_identified) {
        log_printf(LOG_DEBUG, "MMC_DEVMGR: No identification of card %d, powering down\n", trigger);
        bus.control(trigger, MMC_POWER_DOWN);
        bus.slot(trigger).is_powered = false;
    }
    if (std::ranges::none_of(bus.slots(), &mmc_slot::is_identified)) return;
    // Identification is over, so the slow 400 kHz clock can go before the cards are tuned one by
    // one.
    bus.set_clock(mmc_standard_clock);
    OS_SLEEP(2);
    for (int slot = 0; slot < bus.host.slots; ++slot)
        if (bus.slot(slot).is_identified) mmc_tune(bus, slot);
}
