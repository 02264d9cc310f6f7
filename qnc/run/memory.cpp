/*
 * Turns a script's 32-bit addresses into bytes, either in the run's own block or, from
 * settings_begin up, in storage that all runs share. Checked access goes through view and touch,
 * which cut a range to what is there; read and write throw if that is less than was asked. For
 * shared storage these give out a private copy, and store_copies later carries the changed bytes
 * back, so writers have to settle afterwards. load_setting and store_setting work on the shared
 * bytes directly, under the settings' lock.
 */
#include "qnc/run/block.h"

#include "sysvars/registry/sysvars.h"

#include <algorithm>
#include <mutex>

namespace {

// The place stays empty, which stands for wherever the script is now.
[[noreturn]] void outside() {
    throw qnc_fault{QNC_NOT_AN_ADDRESS, {}};
}

// ---------------------------------------------------------------- storage of settings

struct shared_storage {
    qnc_address address = 0;
    // Not owned; an empty span means that no setting was found.
    std::span<std::uint8_t> bytes;
};

constexpr qnc_address gap =
    0x1000;             // between settings, so that running over one doesn't reach the next
std::mutex shared_lock; // guards what follows
// Appending keeps the order, since each new address lies above the last; the binary search in
// find_setting needs it.
std::vector<shared_storage> shared; // by address; entries stay for ever

// The setting that holds the address; empty for none.
shared_storage find_setting(qnc_address address) {
    const std::lock_guard hold(shared_lock);
    // Finds the first setting that begins after the address, so only the one before it can hold
    // the address. With 16 bytes at 0x80000000, 0x8000000f is found and 0x80000010, in the gap, is
    // not.
    const auto next = std::upper_bound(
        shared.begin(), shared.end(), address,
        [](qnc_address wanted, const shared_storage &each) { return wanted < each.address; });
    if (next == shared.begin()) return {};
    const shared_storage &found = *std::prev(next);
    return address - found.address < found.bytes.size() ? found : shared_storage{};
}

// The script's access to it; throws where it isn't whole.
std::span<std::uint8_t> setting_bytes(qnc_address address, std::size_t size) {
    const shared_storage found = find_setting(address);
    const std::size_t offset = address - found.address;
    // A found setting holds the address, so the offset is below its size and the subtraction can't
    // wrap.
    if (found.bytes.empty() || found.bytes.size() - offset < size) outside();
    return found.bytes.subspan(offset, size);
}

} // namespace

qnc_address qnc_memory_share(std::span<std::uint8_t> storage) {
    const std::lock_guard hold(shared_lock);
    for (const shared_storage &each : shared)
        if (each.bytes.data() == storage.data() && each.bytes.size() == storage.size())
            return each.address;
    std::uint64_t address = settings_begin;
    // Rounds up to a page boundary at least one gap past the last end: 16 bytes at 0x80000000 put
    // the next setting at 0x80002000.
    if (!shared.empty())
        address = (shared.back().address + shared.back().bytes.size() + 2 * gap - 1) / gap * gap;
    // Summed in 64 bits, so that a large storage can't wrap around and seem to fit.
    if (storage.empty() || address + storage.size() + gap > UINT32_MAX) return 0;
    shared.push_back({static_cast<qnc_address>(address), storage});
    return shared.back().address;
}

void memory_block::load_setting(qnc_address address, void *value, std::size_t size) const {
    const std::span<std::uint8_t> bytes = setting_bytes(address, size);
    const sv_guard guard;
    std::memcpy(value, bytes.data(), size);
}

void memory_block::store_setting(qnc_address address, const void *value, std::size_t size) {
    const std::span<std::uint8_t> bytes = setting_bytes(address, size);
    const sv_guard guard;
    std::memcpy(bytes.data(), value, size);
}

// The unit's functions may wait with a text in their hands, and nobody holds the settings' lock
// while he waits. So they get a copy.
std::span<std::uint8_t> memory_block::copy_of_setting(qnc_address address,
                                                      std::size_t length) const {
    const shared_storage found = find_setting(address);
    if (found.bytes.empty()) return {};
    // Keyed by where the setting begins, so all accesses to it before the next store_copies share
    // one copy and see each other's writes.
    setting_copy &copy = copies_[found.address];
    if (copy.storage.empty()) {
        const sv_guard guard;
        copy.storage = found.bytes;
        copy.before.assign(found.bytes.begin(), found.bytes.end());
        copy.now = copy.before;
    }
    const std::size_t offset = address - found.address;
    return std::span(copy.now).subspan(offset, std::min(length, copy.now.size() - offset));
}

// Only what the function changed: others may have set the rest meanwhile.
void memory_block::store_copies() {
    {
        const sv_guard guard;
        for (const auto &[address, copy] : copies_)
            for (std::size_t i = 0; i < copy.now.size(); ++i)
                if (copy.now[i] != copy.before[i]) copy.storage[i] = copy.now[i];
    }
    // Ends the spans given out before; the next access takes a fresh copy.
    copies_.clear();
}

// ---------------------------------------------------------------- all of it

memory_block::memory_block(std::span<const std::uint8_t> code)
    : bytes_((literals_begin + code.size() + 15) / 16 * 16) {
    // The run writes to its own copy of the code, never to the caller's.
    std::ranges::copy(code, bytes_.begin() + literals_begin);
}

std::span<const std::uint8_t> memory_block::view(qnc_address address, std::size_t length) const {
    if (address >= settings_begin) return copy_of_setting(address, length);
    if (address >= bytes_.size()) return {};
    // Compares with what is left instead of adding address and length, which could overflow when
    // text passes SIZE_MAX.
    return std::span(bytes_).subspan(address, std::min(length, bytes_.size() - address));
}

// Unlike view, gives nothing below data_begin, so a write through NULL throws where a read gets
// the first page.
std::span<std::uint8_t> memory_block::touch(qnc_address address, std::size_t length) {
    if (address >= settings_begin) return copy_of_setting(address, length);
    if (address < data_begin || address >= bytes_.size()) return {};
    return std::span(bytes_).subspan(address, std::min(length, bytes_.size() - address));
}

// A length of 0 never throws, whatever the address.
std::span<const std::uint8_t> memory_block::read(qnc_address address, std::size_t length) const {
    const std::span<const std::uint8_t> there = view(address, length);
    if (there.size() < length) outside();
    return there;
}

std::span<std::uint8_t> memory_block::write(qnc_address address, std::size_t length) {
    const std::span<std::uint8_t> there = touch(address, length);
    if (there.size() < length) outside();
    return there;
}

// The two ranges may overlap, hence memmove. Without settle, bytes meant for a setting would stay
// in the copy.
void memory_block::copy(qnc_address to, qnc_address from, std::size_t length) {
    std::memmove(write(to, length).data(), read(from, length).data(), length);
    settle();
}

void memory_block::clear(qnc_address address, std::size_t length) {
    std::ranges::fill(write(address, length), std::uint8_t{0});
    settle();
}

// ---------------------------------------------------------------- what callers mostly want

std::string_view qnc_memory::text(qnc_address address, std::size_t limit) const {
    const std::span<const std::uint8_t> there = view(address, limit);
    const auto *const first = reinterpret_cast<const char *>(there.data());
    if (there.empty()) {
        if (limit > 0) outside();
        return {};
    }
    // A NUL ends the text. Without one, it is whole only if `limit` characters were there: "abcd"
    // with a limit of 3 gives "abc", but memory that ends sooner throws.
    const void *const end = std::memchr(first, 0, there.size());
    if (end != nullptr) return {first, static_cast<const char *>(end)};
    if (there.size() < limit) outside();
    return {first, there.size()};
}

void qnc_memory::set_text(qnc_address address, std::string_view text) {
    // Checks room for text and NUL together, so nothing is written when it doesn't fit. Settling
    // is left to the caller.
    const std::span<std::uint8_t> there = write(address, text.size() + 1);
    // It may stand in the same memory.
    if (!text.empty()) std::memmove(there.data(), text.data(), text.size());
    there[text.size()] = 0;
}

std::uint32_t qnc_memory::word(qnc_address address) const {
    std::uint32_t value = 0;
    // Copied bytewise, so the address needn't be aligned.
    std::memcpy(&value, read(address, sizeof value).data(), sizeof value);
    return value;
}

void qnc_memory::set_word(qnc_address address, std::uint32_t value) {
    std::memcpy(write(address, sizeof value).data(), &value, sizeof value);
}

std::unique_ptr<qnc_memory> qnc_memory_make() {
    return std::make_unique<memory_block>();
}
