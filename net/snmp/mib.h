// Inside net/snmp: what the unit's own objects are, without the agent library.
//
// A group is a table of objects in the order of their numbers. Only "SNMP" asks for their values.
#pragma once

#include "runtime/timers/timers.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <variant>
#include <vector>

namespace snmp {

using number = unsigned long; // a piece of an object's number
using numbers = std::vector<number>;

// As they are called on the wire.
enum class kind : unsigned char {
    integer = 0x02,
    text = 0x04,
    object = 0x06,
    counter = 0x41,
    gauge = 0x42,
    ticks = 0x43,
};

// The first is none: there is no such value now.
using value = std::variant<std::monostate, std::int64_t, std::string, numbers>;

// The rows of a table, from 0. Without indexes of their own they are numbered from 1.
struct table {
    int (*rows)();
    const numbers &(*index)(int row) = nullptr;
};

// What is set from outside.
struct setter {
    // 0, or an error of the protocol. The value has the object's kind.
    int (*check)(const value &wanted);
    void (*apply)(const value &wanted);
    const char *wrong_kind; // a line for the log
};
// The protocol's errors.
enum set_error : int { WRONG_TYPE = 7, WRONG_LENGTH = 8, WRONG_VALUE = 10 };

struct object {
    std::array<std::uint8_t, 3> place; // below the group's number; zeros fill it up
    kind type;
    value (*get)(int row);
    const table *rows = nullptr; // null: a single value
    const setter *set = nullptr;

    std::size_t depth() const {
        return static_cast<std::size_t>(std::ranges::find(place, 0) - place.begin());
    }
};

struct group {
    const char *name;
    numbers root;
    std::span<const object> objects;
};

// The groups by their place in the MIB.
std::span<const group> site_groups(); // counters
std::span<const group> unit_groups(); // memory, recording, threads, version, processors
std::span<const group> disk_groups();
std::span<const group> system_groups();
std::span<const group> lldp_groups();

inline numbers own_root(std::initializer_list<number> below = {}) {
    numbers root{1, 3, 6, 1, 4, 1, 47219};
    root.insert(root.end(), below);
    return root;
}

template <typename constant> constexpr bool in_order(const constant &objects) {
    return std::ranges::is_sorted(objects, std::less{}, &object::place);
}

// What is read as a whole for many objects, at most once a second.
template <typename record> class recent {
  public:
    explicit constexpr recent(record (*read)()) : read_(read) {}
    const record &get() {
        const std::uint64_t now = timer_get_ticks64();
        if (next_ <= now) {
            record_ = read_();
            next_ = now + 1000;
        }
        return record_;
    }

  private:
    record (*read_)();
    record record_{};
    std::uint64_t next_ = 0;
};

// A member of a row's record; nothing when the row has gone.
template <typename records> const auto *row_of(const records &all, int row) {
    return row >= 0 && row < std::ssize(all) ? &all[static_cast<std::size_t>(row)] : nullptr;
}

inline value index_of(int row) {
    return std::int64_t{row};
}

// Switches the library's own messages in the log.
bool debugging();
void set_debugging(bool on);

std::int32_t alarm_counter(int counter);

} // namespace snmp
