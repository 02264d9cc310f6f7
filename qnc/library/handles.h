// Inside qnc/library: what a script knows by a number, a table for each kind. The numbers of one
// kind are no other's, no address of a script's memory, and come again only after years.
//
// Some things stay until a script deletes them, and scripts forget to. When a table is full, the
// one that was used least lately goes, of those whose scripts have ended. A run gets no more than
// `most_of_run`: else one that forgets a document each day would leave none to others.
#pragma once

#include "runtime/sync/guarded.h"

#include <algorithm>
#include <cstdint>
#include <map>
#include <memory>
#include <utility>

namespace qnc {

enum class handle_kind : std::uint32_t { semaphore = 2, events = 3, xml = 4, ftp = 5, modbus = 6 };

template <typename Record> class handle_table {
  public:
    using pointer = std::shared_ptr<Record>;

    // `parts` bits of the number are left to what belongs to the record. Beyond `most` there are
    // `more`, as long as all belong to scripts that run.
    handle_table(const char *name, handle_kind kind, std::size_t most, unsigned parts = 0,
                 std::size_t more = 0, std::size_t most_of_run = SIZE_MAX)
        : entries_(name), first_(static_cast<std::uint32_t>(kind) << kind_shift), most_(most),
          more_(more), most_of_run_(most_of_run), parts_(parts) {}

    // 0 when there is no room. `owner` goes when the run ends.
    std::int32_t add(pointer record, std::weak_ptr<void> owner) {
        pointer leftover; // destroyed without the lock
        const auto table = entries_.lock();
        const auto count = std::ranges::count_if(table->known, [&owner](const auto &each) {
            const std::weak_ptr<void> &other = each.second.owner;
            return !other.owner_before(owner) && !owner.owner_before(other);
        });
        if (static_cast<std::size_t>(count) >= most_of_run_) return 0;
        if (table->known.size() >= most_ && !(leftover = take_leftover(*table)) &&
            table->known.size() >= most_ + more_)
            return 0;
        do {
            table->last = table->last % ((1U << (kind_shift - parts_)) - 1) + 1;
        } while (table->known.contains(table->last));
        table->known[table->last] = {std::move(record), std::move(owner), ++table->uses};
        return static_cast<std::int32_t>(first_ + (table->last << parts_));
    }

    // Null for a number that nothing has. What is found lives as long as the caller holds it.
    pointer find(std::int32_t handle) {
        const auto table = entries_.lock();
        const auto found = table->known.find(number_of(handle));
        if (found == table->known.end()) return nullptr;
        found->second.used = ++table->uses;
        return found->second.record;
    }

    pointer remove(std::int32_t handle) {
        const auto table = entries_.lock();
        const auto found = table->known.find(number_of(handle));
        if (found == table->known.end()) return nullptr;
        pointer record = std::move(found->second.record);
        table->known.erase(found);
        return record;
    }

  private:
    static constexpr unsigned kind_shift = 28;

    std::uint32_t number_of(std::int32_t handle) const {
        return (static_cast<std::uint32_t>(handle) - first_) >> parts_;
    }

    struct entry {
        pointer record;
        std::weak_ptr<void> owner;
        std::uint64_t used = 0;
    };
    struct entries {
        std::map<std::uint32_t, entry> known;
        std::uint32_t last = 0;
        std::uint64_t uses = 0;
    };

    static pointer take_leftover(entries &table) {
        auto oldest = table.known.end();
        for (auto each = table.known.begin(); each != table.known.end(); ++each)
            if (each->second.owner.expired() &&
                (oldest == table.known.end() || each->second.used < oldest->second.used))
                oldest = each;
        if (oldest == table.known.end()) return nullptr;
        pointer record = std::move(oldest->second.record);
        table.known.erase(oldest);
        return record;
    }

    os_guarded<entries> entries_;
    const std::uint32_t first_;
    const std::size_t most_, more_, most_of_run_;
    const unsigned parts_;
};

// Lives as long as the run.
struct run_owner {
    std::shared_ptr<int> alive = std::make_shared<int>();
};

} // namespace qnc
