/*
 * Keeps one table of SD card slots behind one lock, filled from the machine's drives. attach() has
 * to run first, because detect(), power() and sync() use the slot number as an index without
 * checking it. A card is made when detect() gets an image from the plug, takes commands through
 * send() once power() has switched its slot on, and is dropped when its plug is empty.
 */
#include "platform/sdcard/sdcard.h"

#include "platform/machine/plug.h"

#include <mutex>
#include <string_view>
#include <utility>
#include <vector>

namespace sdcard {

namespace {

struct card_slot {
    machine::plug plug;
    std::shared_ptr<card> inserted;
    bool is_powered = false;
};

struct {
    std::mutex lock;
    std::vector<card_slot> slots;
} bus;

} // namespace

int attach() {
    constexpr std::string_view kind = "sd";
    constexpr std::size_t most_slots = 8;
    const std::lock_guard hold(bus.lock);
    bus.slots.clear();
    for (const machine::drive &drive : machine::drives()) {
        if (!drive.name.starts_with(kind) || drive.name.size() != kind.size() + 1) continue;
        const auto slot = static_cast<std::size_t>(drive.name.back() - '0');
        if (slot >= most_slots) continue;
        // The table reaches up to the highest digit: a lone sd2 gives three slots, the first two
        // with a default plug. A last character below '0' wraps to a huge number and was skipped
        // above.
        if (slot >= bus.slots.size()) bus.slots.resize(slot + 1);
        bus.slots[slot].plug = machine::plug(drive.path);
    }
    return static_cast<int>(bus.slots.size());
}

bool detect(int number) {
    const std::lock_guard hold(bus.lock);
    card_slot &slot = bus.slots[static_cast<std::size_t>(number)];
    if (auto image = slot.plug.look()) {
        slot.inserted = std::make_shared<card>(std::move(image), slot.plug.number(),
                                               static_cast<unsigned>(number));
        slot.is_powered = false;
    } else if (!slot.plug.is_in()) {
        slot.inserted.reset();
    }
    return slot.plug.is_in();
}

void power(int number, bool on) {
    const std::lock_guard hold(bus.lock);
    card_slot &slot = bus.slots[static_cast<std::size_t>(number)];
    slot.is_powered = on;
    if (on && slot.inserted != nullptr) slot.inserted->reset();
}

answer send(int number, const command &asked) {
    const std::lock_guard hold(bus.lock);
    answer heard;
    for (std::size_t i = 0; i < bus.slots.size(); ++i) {
        const card_slot &slot = bus.slots[i];
        const bool is_asked = number < 0 || i == static_cast<std::size_t>(number);
        if (!is_asked || slot.inserted == nullptr || !slot.is_powered) continue;
        const answer its = slot.inserted->carry_out(asked);
        // The first answer is the one returned, yet the other cards still carry out the command.
        if (heard.kind == answer::none) heard = its;
        // Two cards that call their names at once: one gives way and waits for the next call.
        if (asked.index == all_send_cid && heard.kind != answer::none) break;
    }
    return heard;
}

bool sync(int number) {
    // The copy keeps the card alive while it syncs without the lock, even if detect() drops it
    // from its slot meanwhile.
    std::shared_ptr<card> inserted;
    {
        const std::lock_guard hold(bus.lock);
        inserted = bus.slots[static_cast<std::size_t>(number)].inserted;
    }
    return inserted != nullptr && inserted->sync();
}

} // namespace sdcard
