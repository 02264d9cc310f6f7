#include "pictures/dispbuff/dispbuff.h"

#include "platform/chip/chip.h"
#include "runtime/commands/commands.h"
#include "runtime/logger/logger.h"
#include "runtime/threads/threads.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

// What all records of one picture share.
struct dispbuff_picture {
    int first_segment = 0;
    int segments = 0;
    int owners = 0;
    void (*released)(DISP_BUFF *buffer) = nullptr;
};

namespace {

// As a holder finds it who frees a record twice.
constexpr int queued_count_when_free = -999;

constexpr int segments_for(std::size_t size) {
    return static_cast<int>((size + dispbuff_segment_size - 1) / dispbuff_segment_size);
}

struct peak {
    int now = 0;
    int most = 0;

    bool add(int count) {
        now += count;
        if (now <= most) return false;
        most = now;
        return true;
    }
};

class buffer_pool {
  public:
    buffer_pool(std::byte *memory, int segments)
        : memory_(memory), runs_(segments), records_(segments), pictures_(segments) {
        for (DISP_BUFF &each : records_) {
            each.queued_count = queued_count_when_free;
            free_records_.push_back(&each);
        }
        std::ranges::reverse(free_records_);
        for (dispbuff_picture &each : pictures_) free_pictures_.push_back(&each);
    }

    enum class failure { none, segments, record };
    struct taken {
        DISP_BUFF *buffer = nullptr;
        failure why = failure::none;
        bool is_most = false; // more records than ever are in use
    };

    taken allocate(std::size_t size, const char *file, int line) {
        std::lock_guard hold(lock_);
        const int count = segments_for(size);
        const std::optional<int> first = find_run(count);
        if (!first) return {.why = failure::segments};
        if (free_records_.empty()) return {.why = failure::record};
        if (count > 0) runs_[*first] = count;
        segments_in_use_.add(count);
        dispbuff_picture *const picture = free_pictures_.back();
        free_pictures_.pop_back();
        *picture = {.first_segment = *first, .segments = count, .owners = 1};
        const taken result = take_record();
        *result.buffer = {};
        result.buffer->picture = picture;
        result.buffer->segments = count;
        result.buffer->size = size;
        result.buffer->file = file;
        result.buffer->line = line;
        if (count > 0) result.buffer->img_buff = memory_ + *first * dispbuff_segment_size;
        return result;
    }

    taken duplicate(const DISP_BUFF &original, const char *file, int line) {
        std::lock_guard hold(lock_);
        if (free_records_.empty()) return {.why = failure::record};
        const taken result = take_record();
        *result.buffer = original;
        static_cast<display_links &>(*result.buffer) = {};
        result.buffer->file = file;
        result.buffer->line = line;
        ++original.picture->owners;
        return result;
    }

    void on_release(const DISP_BUFF &buffer, void (*released)(DISP_BUFF *)) {
        std::lock_guard hold(lock_);
        if (buffer.picture != nullptr) buffer.picture->released = released;
    }

    enum class outcome { kept, freed, was_free, was_not_queued };
    struct let_go {
        outcome what;
        // Still to be called with the record, which is then to be given back.
        void (*released)(DISP_BUFF *buffer) = nullptr;
    };

    let_go release(DISP_BUFF &buffer, bool decrement_queued) {
        std::lock_guard hold(lock_);
        if (buffer.picture == nullptr) return {outcome::was_free};
        outcome what = outcome::freed;
        if (decrement_queued) {
            if (buffer.queued_count > 0)
                buffer.queued_count = buffer.queued_count - 1;
            else
                what = outcome::was_not_queued;
        }
        if (buffer.queued_count > 0) return {outcome::kept};
        dispbuff_picture &picture = *buffer.picture;
        if (picture.owners == 1 && picture.released != nullptr)
            return {what, std::exchange(picture.released, nullptr)};
        give_back_locked(buffer);
        return {what};
    }

    void give_back(DISP_BUFF &buffer) {
        std::lock_guard hold(lock_);
        give_back_locked(buffer);
    }

    struct figures {
        int total;
        peak segments;
        peak records;
        int free_records;
    };
    figures report() {
        std::lock_guard hold(lock_);
        return {static_cast<int>(runs_.size()), segments_in_use_, records_in_use_,
                static_cast<int>(free_records_.size())};
    }

    struct use {
        int number;
        const char *file;
        int line, camera, queued_count;
        std::uint32_t display_mode;
        int segments;
    };
    // Of the records that hold picture memory, what doesn't change or changes in one piece.
    std::vector<use> in_use() {
        std::vector<use> all;
        std::lock_guard hold(lock_);
        for (std::size_t n = 0; n < records_.size(); ++n) {
            DISP_BUFF &each = records_[n];
            if (each.segments == 0) continue;
            all.push_back({static_cast<int>(n), each.file, each.line, each.camera,
                           each.queued_count, each.display_mode, each.segments});
        }
        return all;
    }

  private:
    // The lowest place, which keeps the memory in use together.
    std::optional<int> find_run(int count) const {
        const int total = static_cast<int>(runs_.size());
        int begin = 0;
        for (int at = 0; begin + count <= total;) {
            if (at == begin + count) return begin;
            if (runs_[at] != 0)
                begin = at += runs_[at];
            else
                ++at;
        }
        return {};
    }

    taken take_record() {
        DISP_BUFF *const record = free_records_.back();
        free_records_.pop_back();
        return {.buffer = record, .is_most = records_in_use_.add(1)};
    }

    void give_back_locked(DISP_BUFF &buffer) {
        dispbuff_picture &picture = *buffer.picture;
        if (--picture.owners == 0) {
            if (picture.segments > 0) runs_[picture.first_segment] = 0;
            segments_in_use_.add(-picture.segments);
            free_pictures_.push_back(&picture);
        }
        buffer = {};
        buffer.queued_count = queued_count_when_free;
        records_in_use_.add(-1);
        free_records_.push_back(&buffer);
    }

    std::mutex lock_; // held for a few instructions; nothing else is taken under it
    std::byte *const memory_;
    std::vector<int> runs_; // on an allocation's first segment: its length
    std::vector<DISP_BUFF> records_;
    std::vector<dispbuff_picture> pictures_;
    std::vector<DISP_BUFF *> free_records_; // the next one is the last
    std::vector<dispbuff_picture *> free_pictures_;
    peak segments_in_use_;
    peak records_in_use_;
};

std::atomic<buffer_pool *> the_pool{nullptr};
std::atomic<bool> told_exhausted{false};

void tell_most(const char *function, const char *file, int line) {
    const auto figures = the_pool.load()->report();
    log_printf(LOG_DEBUG, "DISPBUFF: %s, max_buffs_allocated = %d, segments %d %s:%d\n", function,
               figures.records.most, figures.segments.now, file, line);
}

int show_buffers(tn_session *) {
    std::FILE *const out = OS_THREAD_STDOUT_GET();
    buffer_pool &pool = *the_pool.load();
    const auto figures = pool.report();
    std::fprintf(out, "Checking %d buffers\r\n", figures.total);
    const auto all = pool.in_use();
    for (const auto &each : all)
        std::fprintf(out,
                     "Buff %d, %s:%d camera %d, count %d, display_mode 0x%08X, segments %d\r\n",
                     each.number, each.file, each.line, each.camera, each.queued_count,
                     each.display_mode, each.segments);
    std::fprintf(out, "Found %zu dispbuff allocations\r\n", all.size());
    std::fprintf(out, "dispbuff segment report: max %d, allocated %d (max %d), free %d\r\n",
                 figures.total, figures.segments.now, figures.segments.most,
                 figures.total - figures.segments.now);
    std::fprintf(out, "Scanning free list ..\r\nFound %d in free_list\r\n", figures.free_records);
    return 0;
}

} // namespace

int dispbuff_init(int segments) {
    static std::mutex once;
    std::lock_guard hold(once);
    if (the_pool != nullptr) return 0;
    void *const memory =
        segments > 0 ? chip::arena_allocate(segments * dispbuff_segment_size) : nullptr;
    if (memory == nullptr) {
        log_printf(LOG_DEBUG,
                   "DISPBUFF: Failed allocate, max_segments %d of size %zu,  sizeof(DISP_BUFF) "
                   "%zu\n",
                   segments, dispbuff_segment_size, sizeof(DISP_BUFF));
        return -1;
    }
    the_pool = new buffer_pool(static_cast<std::byte *>(memory), segments);
    tn_cmd_add("DBINFO", show_buffers, "Print out DISBUFF information\r\n");
    return 0;
}

DISP_BUFF *dispbuff_allocate_size(std::size_t size, const char *file, int line) {
    buffer_pool *const pool = the_pool;
    if (pool == nullptr) return nullptr;
    const buffer_pool::taken result = pool->allocate(size, file, line);
    switch (result.why) {
    case buffer_pool::failure::none: break;
    case buffer_pool::failure::record:
        log_printf(LOG_DEBUG, "DISPBUFF: Allocated segment(s) but could not allocate dispbuff "
                              "structure\n");
        return nullptr;
    case buffer_pool::failure::segments:
        if (!told_exhausted.exchange(true))
            log_printf(LOG_DEBUG, "DISPBUFF: Could not allocate segments (%s:%d)\n", file, line);
        return nullptr;
    }
    if (result.is_most) tell_most("dispbuff_allocate_size", file, line);
    return result.buffer;
}

DISP_BUFF *dispbuff_dup(const DISP_BUFF *buffer, const char *file, int line) {
    buffer_pool *const pool = the_pool;
    if (pool == nullptr || buffer == nullptr || buffer->picture == nullptr) {
        log_printf(LOG_DEBUG, "DISPBUFF: dispbuff_dup, Bad params %d, %p\n", pool != nullptr,
                   static_cast<const void *>(buffer));
        return nullptr;
    }
    const buffer_pool::taken result = pool->duplicate(*buffer, file, line);
    if (result.buffer == nullptr) return nullptr;
    if (result.is_most) tell_most("dispbuff_dup", file, line);
    return result.buffer;
}

void dispbuff_on_release(DISP_BUFF *buffer, void (*released)(DISP_BUFF *buffer)) {
    the_pool.load()->on_release(*buffer, released);
}

void dispbuff_free(DISP_BUFF *buffer, bool decrement_queued, const char *file, int line) {
    buffer_pool *const pool = the_pool;
    if (pool == nullptr || buffer == nullptr) return;
    const buffer_pool::let_go result = pool->release(*buffer, decrement_queued);
    if (result.what == buffer_pool::outcome::was_not_queued)
        log_printf(LOG_DEBUG,
                   "DISPBUFF: dispbuff_free %s:%d, attempt to decrement zero queued count, "
                   "is_in_free_list ? 0\n",
                   file, line);
    if (result.what == buffer_pool::outcome::was_free)
        log_printf(LOG_DEBUG, "DISPBUFF: queued_count gone negative (%d)\n",
                   int{buffer->queued_count});
    if (result.released == nullptr) return;
    result.released(buffer);
    pool->give_back(*buffer);
}

int dispbuff_get_stats(int *max_segments, int *allocated, int *max_allocated) {
    buffer_pool *const pool = the_pool;
    const auto figures = pool != nullptr ? pool->report() : buffer_pool::figures{};
    if (max_segments != nullptr) *max_segments = figures.total;
    if (allocated != nullptr) *allocated = figures.segments.now;
    if (max_allocated != nullptr) *max_allocated = figures.segments.most;
    return 0;
}
