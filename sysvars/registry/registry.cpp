#include "sysvars/registry/internal.h"

#include "runtime/logger/logger.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <mutex>

namespace {

// Every picture takes it several times. An os_mutex is handed to its most urgent waiter: on a busy
// machine all waited for each other's turn to run, and less urgent cameras for minutes.
constinit std::recursive_mutex lock;

// Look-ups go from a name's home slot to the next empty one.
constexpr std::size_t slots = 1 << 15;
std::array<std::atomic<sysvars::record *>, slots> hashed;

std::vector<sysvars::record *> sorted;

std::size_t home_slot(const sysvars::name_key &key) {
    return key.hash() >> (64 - std::countr_zero(slots));
}

void add_to_hash(sysvars::record &variable) {
    if (sorted.size() >= slots) { // one slot stays empty: look-ups end there
        log_printf(LOG_ERROR, "SYS_VARS: Failed to add %s to hash table\n", variable.name);
        return;
    }
    static std::size_t most_taken = 0;
    std::size_t taken = 0;
    std::size_t slot = home_slot(variable.key);
    for (; hashed[slot] != nullptr; slot = (slot + 1) % slots) ++taken;
    hashed[slot].store(&variable, std::memory_order_release);
    if (taken <= most_taken) return;
    most_taken = taken;
    log_printf(LOG_DEBUG, "SYS_VARS: Added %s to hash table after %d existing entries\n",
               variable.name, static_cast<int>(taken));
}

std::uint64_t load_letters(const char *text) {
    std::uint64_t letters;
    std::memcpy(&letters, text, sizeof letters);
    return letters;
}

// The last, incomplete word of a name.
std::uint64_t last_letters(std::string_view name, std::size_t count) {
    if (name.size() >= 8) return load_letters(name.end() - 8) >> (8 - count) * 8;
    std::uint64_t letters = 0;
    for (std::size_t i = count; i-- > 0;)
        letters = letters << 8 | static_cast<unsigned char>(name[i]);
    return letters;
}

// Eight letters at once: the top bit of each byte tells whether it is one from 'a' to 'z'.
std::uint64_t upper_case(std::uint64_t letters) {
    constexpr std::uint64_t each = 0x0101010101010101;
    const std::uint64_t low_bits = letters & each * 0x7f;
    const std::uint64_t from_a = low_bits + each * (0x80 - 'a');
    const std::uint64_t beyond_z = low_bits + each * (0x7f - 'z');
    return letters ^ ((from_a & ~beyond_z & ~letters & each * 0x80) >> 2);
}

} // namespace

sv_guard::sv_guard() {
    lock.lock();
}
sv_guard::~sv_guard() {
    lock.unlock();
}

namespace sysvars {

name_key::name_key(std::string_view name) {
    name = name.substr(0, sizeof(sysvar_entry::name) - 1);
    const std::size_t whole = name.size() / 8;
    const std::size_t rest = name.size() % 8;
    for (std::size_t i = 0; i < whole; ++i)
        words_[i] = upper_case(load_letters(name.data() + i * 8));
    if (rest > 0) words_[whole] = upper_case(last_letters(name, rest));
}

std::uint64_t name_key::hash() const {
    return words_[0] * 0x9e3779b97f4a7c15 + words_[1] * 0xc2b2ae3d27d4eb4f +
           words_[2] * 0x165667b19e3779f9 + words_[3] * 0x27d4eb2f165667c5;
}

void insert(record &variable) {
    variable.magic = sysvar_magic;
    if (find(variable.name) != nullptr) return;
    sorted.insert(sorted.begin() + static_cast<std::ptrdiff_t>(index_after(variable.key)),
                  &variable);
    add_to_hash(variable);
    count_in_group(variable.group);
}

record *find(std::string_view name) {
    const name_key key(name);
    for (std::size_t slot = home_slot(key);; slot = (slot + 1) % slots) {
        record *variable = hashed[slot].load(std::memory_order_acquire);
        if (variable == nullptr || variable->key == key) return variable;
    }
}

const std::vector<record *> &by_name() {
    return sorted;
}

std::size_t index_after(const name_key &key) {
    const auto place = std::upper_bound(
        sorted.begin(), sorted.end(), key,
        [](const name_key &wanted, const record *each) { return wanted < each->key; });
    return static_cast<std::size_t>(place - sorted.begin());
}

} // namespace sysvars
