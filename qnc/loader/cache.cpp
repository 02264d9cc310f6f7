/*
 * Keeps up to four programs by name, so that a script can run again without being loaded. One lock
 * guards the entries and the counter that stamps each search hit and each write; the lowest stamp
 * marks the entry to replace. Programs are shared and const, so one in use outlives its entry.
 */
#include "qnc/loader/internal.h"

#include "runtime/logger/logger.h"
#include "runtime/sync/guarded.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace qnc {

namespace {

struct entry {
    std::string name; // "" is free
    std::shared_ptr<const qnc_program> program;
    std::uint64_t used = 0; // the higher, the later
};
struct cache_table {
    std::array<entry, 4> entries;
    std::uint64_t uses = 0;
};

os_guarded<cache_table> &cache() {
    static os_guarded<cache_table> the_cache("qnccache");
    return the_cache;
}

// As a ".t" file would have it.
std::size_t size_of(const qnc_program &program) {
    constexpr std::size_t record = 84, lengths = 20, of_a_name = 5;
    std::size_t size =
        lengths + program.code.size() + (program.functions.size() + program.labels.size()) * record;
    // Names are numbered from 1, not 0.
    for (std::uint32_t i = 1; i <= program.names.size(); ++i)
        size += program.names.name(i).size() + of_a_name;
    return size;
}

} // namespace

std::shared_ptr<const qnc_program> cache_search(const std::string &name) {
    const auto table = cache().lock();
    const auto found = std::ranges::find(table->entries, name, &entry::name);
    if (found == table->entries.end()) return nullptr;
    log_printf(LOG_DEBUG, "QNCSTUB: qnc_cache_search, found matching cache entry %td for %s\n",
               found - table->entries.begin(), name.c_str());
    found->used = ++table->uses;
    return found->program;
}

void cache_clear() {
    // The counter goes on. Emptied entries have stamp 0, lower than any used one, and are filled
    // first.
    cache().lock()->entries = {};
}

void cache_write(const std::string &name, std::shared_ptr<const qnc_program> program) {
    constexpr std::size_t largest = 0x10000;
    const auto table = cache().lock();
    auto place = std::ranges::find(table->entries, name, &entry::name);
    // A free one was never used.
    if (place == table->entries.end())
        place = std::ranges::min_element(table->entries, {}, &entry::used);
    else
        *place = {};
    // Too large a program isn't kept. An older one of the same name is gone by now, so no search
    // finds it, but with no such name the entry chosen for replacement stays.
    if (name.size() + 1 + size_of(*program) > largest) return;
    *place = {name, std::move(program), ++table->uses};
}

} // namespace qnc
