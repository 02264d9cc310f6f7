/*
 * Connects the card manager to the platform's SD cards. Commands are sent one after another and
 * have their results when submit returns, so nothing is left to complete later. Since no interrupt
 * tells of a card, a task looks at the slots and reports changes to the bus that sd_host_init
 * installed.
 */
#include "board/sdhost/sdhost.h"

#include "platform/sdcard/sdcard.h"
#include "runtime/interrupts/interrupts.h"
#include "runtime/threads/threads.h"

#include <array>

namespace {

int status_of(const mmc_command &command, const sdcard::answer &answer) {
    // Silence is a success just for commands that expect no answer.
    if (answer.kind == sdcard::answer::none) return command.is_silent ? MMC_DONE : MMC_NO_ANSWER;
    // The error bits count only in a status answer; in other kinds of answer the same bits may
    // carry something else.
    const bool failed =
        answer.kind == sdcard::answer::status && (answer.word & sdcard::status_errors) != 0;
    return failed ? MMC_CARD_ERROR : MMC_DONE;
}

int submit(void *, mmc_chain chain) {
    // A failed command doesn't stop the chain. Each one carries its own status, and the 0 returned
    // says nothing about them.
    for (mmc_command &each : chain) {
        const sdcard::answer answer =
            sdcard::send(each.slot, {each.index, each.argument, each.in, each.out, each.length});
        each.status = status_of(each, answer);
        each.answer = answer.word;
        each.bits = answer.bits;
        each.moved = answer.moved;
    }
    return 0;
}

int control(void *, int slot, mmc_control operation, int) {
    switch (operation) {
    case MMC_POWER_UP: sdcard::power(slot, true); return 0;
    case MMC_POWER_DOWN: sdcard::power(slot, false); return 0;
    case MMC_STORE: return sdcard::sync(slot) ? 0 : -1;
    // These need no work on this controller, but must succeed for the manager to go on.
    case MMC_SET_CLOCK:
    case MMC_SET_WIDTH:
    case MMC_PREPARE_POWER_CYCLE: return 0;
    }
    return -1;
}

// The slots' switches raise no interrupt.
[[noreturn]] void watch_slots(std::intptr_t slots, void *bus) {
    // All slots begin as empty, so a card that is already in is reported as inserted on the first
    // look. There is room for 16 slots.
    std::array<bool, 16> has_card{};
    for (;;) {
        for (int slot = 0; slot < slots; ++slot) {
            bool &had = has_card[static_cast<std::size_t>(slot)];
            const bool has = sdcard::detect(slot);
            if (has != had)
                mmc_devbus_card_event(static_cast<mmc_bus *>(bus),
                                      has ? MMC_CARD_INSERTED : MMC_CARD_REMOVED, slot);
            had = has;
        }
        OS_SLEEP(os_ticks_per_second() / 2);
    }
}

} // namespace

mmc_host sd_host_operations(int slots) {
    return {.control = control, .submit = submit, .slots = slots};
}

int sd_host_init() {
    const int slots = sdcard::attach();
    mmc_bus *bus = nullptr;
    // The task is handed the bus, so it starts only after the installation has filled in the
    // pointer.
    if (slots > 0 && mmc_devbus_install(sd_host_operations(slots), &bus) == 0)
        create_task("SD_SLOTS", watch_slots, slots, bus, 4096, 10);
    return slots;
}
