#include "platform/sdcard/sdcard.h"

#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include <sys/stat.h>

namespace sdcard {

namespace {

struct file_state {
    dev_t device;
    ino_t number;
    off_t size;
    std::int64_t changed; // nanoseconds

    bool operator==(const file_state &) const = default;
    bool is_same_file(const file_state &other) const {
        return device == other.device && number == other.number;
    }
};

std::optional<file_state> look_at(const std::string &path) {
    struct stat now {};
    if (path.empty() || stat(path.c_str(), &now) != 0) return std::nullopt;
    return file_state{now.st_dev, now.st_ino, now.st_size,
                      now.st_mtim.tv_sec * 1'000'000'000 + now.st_mtim.tv_nsec};
}

struct card_slot {
    std::string path;
    std::optional<file_state> seen; // at the last look
    std::shared_ptr<card> inserted; // its image stays open, so that no other file gets its number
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
        if (slot >= bus.slots.size()) bus.slots.resize(slot + 1);
        bus.slots[slot].path = drive.path;
        bus.slots[slot].seen = look_at(drive.path);
    }
    return static_cast<int>(bus.slots.size());
}

bool detect(int number) {
    const std::lock_guard hold(bus.lock);
    card_slot &slot = bus.slots[static_cast<std::size_t>(number)];
    const auto now = look_at(slot.path);
    if (slot.inserted != nullptr) {
        if (now && now->is_same_file(*slot.seen)) return true;
        slot.inserted.reset();
        slot.seen = now;
        return false;
    }
    const bool is_settled = now && now == slot.seen;
    slot.seen = now;
    if (!is_settled) return false;
    auto image = machine::image::open(slot.path);
    if (image == nullptr) return false;
    slot.inserted = std::make_shared<card>(
        std::move(image), static_cast<std::uint32_t>(now->number), static_cast<unsigned>(number));
    slot.is_powered = false;
    return true;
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
        if (heard.kind == answer::none) heard = its;
        // Two cards that call their names at once: one gives way and waits for the next call.
        if (asked.index == all_send_cid && heard.kind != answer::none) break;
    }
    return heard;
}

bool sync(int number) {
    std::shared_ptr<card> inserted;
    {
        const std::lock_guard hold(bus.lock);
        inserted = bus.slots[static_cast<std::size_t>(number)].inserted;
    }
    return inserted != nullptr && inserted->sync();
}

} // namespace sdcard
