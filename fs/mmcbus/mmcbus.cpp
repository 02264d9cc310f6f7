/*
 * Turns card events into disks and carries the disks' commands to the cards. An event only sets
 * flags in its slot and wakes the manager thread, which handles a removal before an insertion: it
 * powers the card, has the bus identified, reads the card's size and then installs the disk. Disk
 * drivers hold an mmc_card, whose insertion number is compared with the slot's on each use, so a
 * handle to a removed card finds nothing. The bus lock guards the slots' card data and the
 * commands; the presence and event flags are changed with interrupts masked instead.
 */
#include "fs/mmcbus/mmcbus.h"

#include "fs/mmcbus/internal.h"
#include "fs/mmcdisk/mmcdisk.h"
#include "runtime/assertions/assertions.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/errors.h"

#include <algorithm>
#include <memory>
#include <utility>

// ---------------------------------------------------------------- slots and commands

int mmc_bus::submit_to(int slot_number, mmc_chain chain) {
    const std::uint32_t address = std::uint32_t{slot(slot_number).address} << 16;
    for (mmc_command &each : chain) {
        each.slot = slot_number;
        // Address 0x1234 with argument 0x0200 becomes 0x12340200. Other commands need all 32 bits
        // for themselves, so theirs stay as they are.
        if (each.has_address) each.argument = address | (each.argument & 0xffff);
    }
    return submit(chain);
}

namespace {

// Null when the card is no longer there. The bus is locked.
const mmc_slot *slot_of(const mmc_card &card) {
    // Presence alone isn't enough: a new card in the same slot is present too, but the number has
    // been raised since.
    const mmc_slot &slot = card.bus->slot(card.slot);
    return slot.is_present && slot.is_identified && slot.insertion == card.insertion ? &slot
                                                                                     : nullptr;
}

bool lost_its_state(mmc_chain chain) {
    return std::ranges::any_of(
        chain, [](const mmc_command &each) { return each.status == MMC_STATE_LOST; });
}

// Only the same card is taken back.
void restart_card(mmc_bus &bus, int number) {
    const kernel::cancel_hold to_the_end;
    mmc_slot &slot = bus.slot(number);
    bus.control(-1, MMC_PREPARE_POWER_CYCLE);
    bus.control(number, MMC_POWER_DOWN);
    slot.is_powered = false;
    OS_SLEEP(10);
    bus.control(number, MMC_POWER_UP);
    // Has to be set before mmc_identify, which passes over slots without power and would not take
    // the card back.
    slot.is_powered = true;
    OS_SLEEP(os_ticks_per_second());
    mmc_identify(bus, number);
}

} // namespace

// The holder must be able to lock it again: card_removed has it when it calls
// mmc_devbus_forget_card, which takes it too.
void mmc_bus_lock(mmc_bus *bus) {
    os_mutex_lock(&bus->lock);
}
void mmc_bus_unlock(mmc_bus *bus) {
    os_mutex_unlock(&bus->lock);
}

int mmc_devbus_command(const mmc_card &card, mmc_chain chain) {
    const mmc_bus_guard hold(card.bus);
    for (int round = 0; round < 2; ++round) {
        // Looked up in each round, because the card may not have come back from the restart.
        const mmc_slot *slot = slot_of(card);
        if (slot == nullptr) {
            for (mmc_command &each : chain) each.status = MMC_NO_CARD;
            return -OS_ENXIO;
        }
        // The bus has one clock and each card its own limit, so the last user's clock may be too
        // fast for this one.
        if (card.bus->clock != slot->clock) card.bus->set_clock(slot->clock);
        if (card.bus->submit_to(card.slot, chain) != 0) return -OS_EIO;
        if (!lost_its_state(chain)) return 0;
        // After the restart the whole chain is sent again, commands that were done included. If
        // the state is lost a second time the result is still 0, and the caller finds
        // MMC_STATE_LOST in the commands.
        if (round == 0) restart_card(*card.bus, card.slot);
    }
    return 0;
}

int mmc_devbus_store(const mmc_card &card) {
    const auto is_there = [&] {
        const mmc_bus_guard hold(card.bus);
        return slot_of(card) != nullptr;
    };
    if (!is_there()) return -OS_ENXIO;
    // This may take long, and others may use the bus meanwhile. The card may be exchanged, too.
    const int status = card.bus->control(card.slot, MMC_STORE);
    // Checked again because a status for a card that left during the wait says nothing about what
    // the caller wrote.
    if (!is_there()) return -OS_ENXIO;
    return status == 0 ? 0 : -OS_EIO;
}

int mmc_devbus_get_info(const mmc_card &card, mmc_card_info *info) {
    const mmc_bus_guard hold(card.bus);
    const mmc_slot *slot = slot_of(card);
    if (slot == nullptr || info == nullptr) return -OS_EINVAL;
    *info = slot->info;
    info->host_word = card.bus->host.word;
    info->bus_number = card.bus->number;
    return 0;
}

void mmc_devbus_forget_card(const mmc_card &card) {
    const mmc_bus_guard hold(card.bus);
    mmc_slot &slot = card.bus->slot(card.slot);
    if (slot.insertion != card.insertion) return; // forgotten before; another may be there
    // From here on slot_of returns null for every copy of the old handle: one with insertion 0 no
    // longer fits a slot that has 1.
    ++slot.insertion;
    // Cards in use elsewhere on the bus are identified by calls to all; this one keeps quiet then.
    card.bus->control(card.slot, MMC_POWER_DOWN);
    slot.is_powered = false;
    // The empty CID is what allows record_card to give the slot to another card.
    slot.cid = {};
    slot.is_identified = slot.is_described = slot.has_disk = false;
}

// ---------------------------------------------------------------- the manager

namespace {

struct {
    os_sem waiting;
    std::atomic<mmc_bus *> first_bus{nullptr};
    int buses = 0;
} manager;

// Reads and clears in one step. An event between the two would otherwise be wiped out unhandled.
bool take(bool &flag) {
    const kernel::interrupt_mask masked;
    return std::exchange(flag, false);
}

// Reads the size and abilities of the cards that are new. Those that don't tell can't be used.
void describe_card(mmc_bus &bus, int number) {
    mmc_slot &slot = bus.slot(number);
    mmc_command csd{.index = sdcard::send_csd, .has_address = true};
    // One CRC error is forgiven, a second is not. The card then stays undescribed and gets no
    // disk, but is asked again when another card is inserted on this bus.
    for (int attempt = 0; attempt < 2; ++attempt) {
        if (bus.submit_to(number, {&csd, 1}) != 0) return;
        if (csd.status != MMC_CRC_ERROR) break;
        log_printf(LOG_DEBUG, "MMC_DEVMGR: CRC error reading CSD for bus %d card %d, retrying\n",
                   bus.number, number);
    }
    switch (csd.status) {
    case MMC_DONE: break;
    case MMC_CRC_ERROR: return;
    case MMC_NOT_READY:
    case MMC_STILL_BUSY:
    case MMC_NO_ANSWER:
        log_printf(
            LOG_DEBUG,
            "MMC_DEVMGR: error reading CSD for bus %d card %d, status %d, assuming card dead\n",
            bus.number, number, csd.status);
        return;
    default:
        log_printf(LOG_DEBUG, "MMC_DEVMGR: error reading CSD for bus %d card %d, status %d\n",
                   bus.number, number, csd.status);
        return;
    }
    mmc_read_csd(csd.bits, slot.info);
    log_printf(LOG_DEBUG, "MMC_DEVMGR: Card capacity %lld bytes\n",
               static_cast<long long>(slot.info.capacity));
    slot.is_described = true;
}

// The disks are installed by the caller once the bus is free: whoever hears of them uses them.
void card_inserted(mmc_bus &bus, int number) {
    if (bus.control(number, MMC_POWER_UP) != 0) {
        log_printf(LOG_DEBUG, "MMC_DEVMGR: Power up failed for bus %d card %d\n", bus.number,
                   number);
        return;
    }
    bus.slot(number).is_powered = true;
    // The card gets two seconds to start up. The bus isn't locked yet, so the other cards can be
    // used meanwhile.
    OS_SLEEP(2 * os_ticks_per_second());
    const mmc_bus_guard hold(&bus);
    mmc_identify(bus, number);
    // A card tells its CSD only while it isn't selected, so whichever one is selected is released
    // first.
    mmc_command deselect = mmc_deselect;
    bus.submit(deselect);
    for (int each = 0; each < bus.host.slots; ++each)
        if (bus.slot(each).is_identified && !bus.slot(each).is_described) describe_card(bus, each);
}

// True when a card can't be read that may be later. Where others share the bus they would wait for
// it, so it isn't tried again.
bool install_disks(mmc_bus &bus) {
    bool is_failing = false;
    bool has_disks = false;
    for (int number = 0; number < bus.host.slots; ++number) {
        mmc_slot &slot = bus.slot(number);
        mmc_card card{&bus, number, 0};
        {
            const mmc_bus_guard hold(&bus);
            has_disks |= slot.has_disk;
            if (!slot.is_identified || !slot.is_described || slot.has_disk) continue;
            card.insertion = slot.insertion;
            // Claimed under the lock, before the installation runs without it, and taken back
            // below if that fails.
            slot.has_disk = true;
        }
        const int status = mmc_disk_install(card);
        is_failing |= status == -OS_EIO;
        has_disks |= status == 0;
        if (status == 0) continue;
        const mmc_bus_guard hold(&bus);
        // If the card was forgotten meanwhile, the flag belongs to its successor and is left
        // alone.
        if (slot.insertion == card.insertion) slot.has_disk = false;
    }
    // A failing card that is alone on its bus is tried again; one beside a working disk is not.
    // Only -OS_EIO counts as failing.
    return is_failing && !has_disks;
}

void card_removed(mmc_bus &bus, int number) {
    mmc_slot &slot = bus.slot(number);
    mmc_card card{&bus, number, 0};
    bool had_disk = false;
    {
        const mmc_bus_guard hold(&bus);
        card.insertion = slot.insertion;
        had_disk = slot.has_disk;
        // At once: the disk may stay open for long, and the next card has to come up meanwhile.
        mmc_devbus_forget_card(card);
    }
    // Called without the lock, so that a slow removal doesn't keep other cards off the bus.
    if (had_disk) mmc_disk_remove_device(bus.number, number);
}

void manage_cards(std::intptr_t, void *) {
    const std::int64_t pause = 10 * os_ticks_per_second();
    for (bool is_failing = false;;) {
        // Waits without end unless a card is failing, then for ten seconds. A result other than 0
        // means that time ran out with no event, which makes this round a retry.
        const bool is_retry = os_sem_timedwait(&manager.waiting, is_failing ? pause : -1) != 0;
        if (is_retry) is_failing = false;
        for (mmc_bus *bus = manager.first_bus; bus != nullptr; bus = bus->next) {
            if (is_retry) is_failing |= install_disks(*bus);
            for (int slot = 0; slot < bus->host.slots; ++slot) {
                // A card exchanged before the thread got here has both flags set: the old one is
                // removed, then the new one is brought up.
                if (take(bus->slot(slot).was_pulled)) card_removed(*bus, slot);
                if (!take(bus->slot(slot).was_filled)) continue;
                card_inserted(*bus, slot);
                is_failing |= install_disks(*bus);
            }
        }
    }
}

void start_manager() {
    OS_SEM_CREATE(&manager.waiting, "MMC_DEVMGR_QUEUE", 0);
    static os_thread_record thread;
    if (OS_THREAD_CREATE(&thread, "MMC_DEVMGR", manage_cards, 0, nullptr, &thread, 8192, 10) == 0)
        return;
    log_printf(LOG_ERROR, "MMC_DEVMGR: Error creating MMC devmgr bg task\n");
    system_error(103);
}

} // namespace

int mmc_devbus_install(const mmc_host &host, mmc_bus **installed) {
    if (installed == nullptr || host.control == nullptr || host.submit == nullptr ||
        host.slots < 0 || host.slots >= 16) {
        log_printf(LOG_DEBUG, "MMC_DEVMGR: mmc_devbus_install, invalid parameters\n");
        return -OS_EINVAL;
    }
    // Started by the first valid call and only once, even if several threads install a bus at the
    // same time.
    static const bool is_started = (start_manager(), true);
    static_cast<void>(is_started);
    auto bus = std::make_unique<mmc_bus>();
    bus->host = host;
    os_mutex_create(&bus->lock, "MMC_LOCK");
    {
        const mmc_bus_guard hold(bus.get());
        mmc_command reset{.index = sdcard::go_idle, .is_silent = true};
        bus->submit(reset);
    }
    const kernel::interrupt_mask masked;
    bus->number = manager.buses++;
    // The bus is complete and linked before first_bus points to it, because the manager walks the
    // list without a lock.
    bus->next = manager.first_bus;
    manager.first_bus = *installed = bus.release(); // for as long as the unit runs
    return 0;
}

int mmc_devbus_card_event(mmc_bus *bus, mmc_event event, int number) {
    if (bus == nullptr || number < 0 || number >= bus->host.slots) return -OS_EINVAL;
    const bool is_there = event == MMC_CARD_INSERTED;
    {
        const kernel::interrupt_mask masked;
        mmc_slot &slot = bus->slot(number);
        slot.is_present = is_there;
        slot.is_powered = false;
        // A removal also cancels an insertion not yet handled, while an insertion leaves
        // was_pulled set, so the old card's disk still goes first.
        slot.was_filled = is_there;
        slot.was_pulled |= !is_there;
    }
    // Posted after the flags are set, so the woken thread finds them. A surplus post costs one
    // round that finds nothing.
    os_sem_post(&manager.waiting);
    return 0;
}
