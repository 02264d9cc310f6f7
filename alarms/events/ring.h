// Inside alarms/events: the file of events. They lie in the order of their ids in a ring of slots;
// the oldest go first when it is full, and it grows before that. Expired events in the middle are
// taken out by moving older ones up, a few hundred at a time, which leaves a gap meanwhile.
//
// Events have places from 0, the oldest, up to `count`: what lies in the gap has none. A place may
// be empty, where the drive can't read it. Places change with every call that changes the file.
//
// One thread at a time. After a change that wasn't stored the file has to be opened again.
#pragma once

#include "alarms/events/records.h"
#include "fs/blkfile/blkfile.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

inline constexpr std::uint32_t most_slots = 819'200;

// Seconds in which events were created, both included.
struct time_window {
    std::uint32_t from = 0;
    std::uint32_t to = ~std::uint32_t{0};

    bool has(std::uint32_t seconds) const { return seconds >= from && seconds <= to; }
    bool has_all() const { return from == 0 && to == ~std::uint32_t{0}; }
};
struct place_range {
    std::uint32_t begin = 0, end = 0;
};

class event_ring {
  public:
    enum class opened { yes, no_drive, older_style, damaged };
    // Makes a new file where there is none.
    opened open(const std::string &path, std::uint32_t slots);
    void close() { file_.reset(); }
    // False also once the drive has gone or a change wasn't stored.
    bool is_open() const { return file_ != nullptr && file_->is_alive(); }

    const ring_headers &headers() const { return headers_; }
    std::uint32_t size() const { return file_->blocks() * slots_per_block; } // in slots

    // ------------------------------------------------ changes; false when they weren't stored

    // The new id is `headers().last_id`. Several are stored at once with the last one, or by
    // `store`.
    [[nodiscard]] bool add(const db_event &event, const dbase_time &created, bool is_last = true);
    [[nodiscard]] bool change(std::uint32_t place, const db_event &event, bool is_last = true);
    [[nodiscard]] bool store();
    // Leaves one event, which tells of it.
    [[nodiscard]] bool reset(const dbase_time &now);

    // ------------------------------------------------ reading

    std::uint32_t count() const;
    std::optional<event_record> at(std::uint32_t place);
    // The first place with such an id or a higher one; `count` when there is none.
    std::uint32_t find(std::uint64_t id);

    // Where the clock was set back, times begin anew. Looks for such places among events from
    // before the file was opened, some thousand a call; true once it knows all. `find` does it by
    // itself, which takes a moment.
    bool learn_times();
    std::vector<place_range> find(const time_window &window);

    // ------------------------------------------------ upkeep, a part in each call

    enum class progress { done, more, wait, failed };

    // Expires what was created within the window and may go, from an id on. The newest event stays.
    // `next_id` tells where to go on.
    using may_expire = std::function<bool(const event_record &)>;
    progress expire(const time_window &window, const may_expire &may_go, std::uint64_t *next_id,
                    std::uint32_t *expired);
    // Takes out what has expired between others.
    progress clean_up();
    // Once `headers().is_extending`.
    progress grow();

  private:
    std::uint32_t above(std::uint32_t slot) const {
        return slot + 1 >= headers_.wrap_point ? first_slot : slot + 1;
    }
    std::uint32_t below(std::uint32_t slot) const {
        return slot <= first_slot ? headers_.wrap_point - 1 : slot - 1;
    }
    std::uint32_t distance(std::uint32_t from, std::uint32_t to) const {
        return to >= from ? to - from : to + (headers_.wrap_point - first_slot) - from;
    }
    std::uint32_t slot_of(std::uint32_t place) const;

    bool make(const dbase_time &now);
    bool begin_anew(const dbase_time &now, const char *name, std::uint32_t slot);
    bool is_empty();
    bool is_sound() const;
    void make_sure_of_gap();

    const std::uint8_t *read_slot(std::uint32_t slot);
    std::uint8_t *change_slot(std::uint32_t slot);
    record_place place_at(std::uint32_t slot);
    std::optional<record_head> head_at(std::uint32_t place);
    template <typename test>
    std::uint32_t first_not(std::uint32_t begin, std::uint32_t end, test is_before);

    std::uint8_t *take_next_slot(std::uint32_t *slot);
    void drop_first();
    void drop_expired_first();
    void end_gap();
    void begin_to_grow(std::uint32_t free_slots);
    progress use_new_slots();
    progress move_up();

    std::unique_ptr<blkfile> file_;
    std::string path_;
    ring_headers headers_;
    int read_failures_ = 0; // in a row, while events move
    bool has_no_room_ = false;

    struct clock_step {
        std::uint64_t id = 0;                // of the first event afterwards
        std::uint32_t before = 0, after = 0; // seconds
    };
    std::vector<clock_step> steps_;
    std::uint64_t known_from_ = 0; // the id from which on all of them are known
};
