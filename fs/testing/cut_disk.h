// For tests: a disk in memory, "DC0", that remembers every sector in the order in which it was
// written and shows what a power cut at any moment leaves of them.
//
// What was written before a flush is safe. Of what came after it the disk keeps any part, in any
// order, since it may hold writes back; a request of several sectors may be torn between two.
#pragma once

#include "fs/devices/devices.h"
#include "platform/kernel/kernel.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>
#include <deque>
#include <vector>

namespace testing_fat {

class cut_disk {
  public:
    using block = std::array<std::uint8_t, 512>;

    explicit cut_disk(std::uint64_t size, const char *name = "DC0")
        : name_(name), now_(size / 512, &zeros) {
        plug_in();
    }
    ~cut_disk() { unplug(); }
    cut_disk(const cut_disk &) = delete;
    cut_disk &operator=(const cut_disk &) = delete;

    // One disk at a time has a name.
    void plug_in();
    void unplug() { fs_device_uninstall(name_); }

    const std::uint8_t *sector(std::uint64_t number) const { return now_[number]->data(); }

    // A test also changes them while others use the disk.
    std::atomic<int> writes_left{-1}; // then they fail; -1: no limit
    std::uint16_t media_changes = 0;
    bool write_protected = false;
    std::uint64_t bad_sector = 0;    // can't be read until it is written; 0: none
    std::atomic<int> reads_left{-1}; // then three in a row fail; -1: no limit
    std::atomic<int> command_ms{0};  // that each one takes
    void cut_short(std::uint64_t size) { now_.resize(size / 512); }

    std::size_t sectors() const { return now_.size(); }
    // A sector's own bytes, to be damaged.
    std::uint8_t *damage(std::uint64_t number) {
        block &copy = (phase_ == phase::showing ? scratch_ : stored_).emplace_back(*now_[number]);
        if (phase_ == phase::showing) apply({number, &copy});
        now_[number] = &copy;
        return copy.data();
    }
    // Takes back whatever `work` does to the disk.
    template <typename work> void attempt(work change_it) {
        phase_ = phase::showing;
        change_it();
        take_back();
    }

    // From now on writes are remembered; what is there already is safe.
    void record() {
        phase_ = phase::recording;
        writes_.clear();
        flushes_.assign(1, 0);
    }
    std::size_t written() const { return writes_.size(); }
    std::size_t flushed() const { return flushes_.size() - 1; }

    // Ends the recording and goes back to its start, as after a cut before the first write.
    void rewind();
    // Calls `look()` for every state that a cut right behind the next write can leave, and moves on
    // behind it. Whatever `look` writes is taken back.
    template <typename work> void cut_behind_next(work look);
    void pass_next() { ++next_; } // without a look

  private:
    const char *const name_;
    struct change {
        std::uint64_t sector;
        const block *contents;
    };
    static cut_disk &of(dte &device) { return *static_cast<cut_disk *>(device.info.state); }

    void take_time() const {
        if (command_ms > 0) kernel::thread_sleep(command_ms);
    }
    void put(std::uint64_t sector, const void *data);
    void apply(const change &written) {
        undo_.push_back({written.sector, now_[written.sector]});
        now_[written.sector] = written.contents;
    }
    void take_back() {
        for (; !undo_.empty(); undo_.pop_back()) now_[undo_.back().sector] = undo_.back().contents;
        scratch_.clear();
    }

    unsigned failed_reads_ = 0;
    static constexpr block zeros{};
    std::vector<const block *> now_;
    std::deque<block> stored_;
    std::deque<block> scratch_;
    std::vector<change> undo_;

    enum class phase { preparing, recording, showing };
    phase phase_ = phase::preparing;
    std::vector<change> writes_;
    std::vector<std::size_t> flushes_; // how much was written before each
    std::vector<change> before_;       // what the recording replaced

    std::size_t next_ = 0; // write
    std::size_t safe_ = 0; // writes
    std::uint32_t random_ = 1;
};

inline void cut_disk::plug_in() {
    static constexpr blkdev_ops ops{
        .read = [](dte &device, std::int64_t offset, std::size_t count, void *buffer,
                   int) -> std::int64_t {
            auto &disk = of(device);
            disk.take_time();
            if (disk.reads_left == 0) {
                if (++disk.failed_reads_ % 3 == 0) disk.reads_left = -1;
                return -OS_EIO;
            }
            if (disk.reads_left > 0) --disk.reads_left;
            const auto first = static_cast<std::size_t>(offset) / 512;
            count = std::min(count, (disk.now_.size() - std::min(first, disk.now_.size())) * 512);
            if (disk.bad_sector != 0 && disk.bad_sector - first < count / 512) return -OS_EIO;
            for (std::size_t done = 0; done < count; done += 512)
                std::memcpy(static_cast<char *>(buffer) + done, disk.sector(first + done / 512),
                            512);
            return static_cast<std::int64_t>(count);
        },
        .write = [](dte &device, std::int64_t offset, std::size_t count, const void *buffer,
                    int) -> std::int64_t {
            auto &disk = of(device);
            disk.take_time();
            if (disk.write_protected) return -OS_EACCES;
            if (disk.writes_left == 0) return -OS_EIO;
            if (disk.writes_left > 0) --disk.writes_left;
            const auto first = static_cast<std::size_t>(offset) / 512;
            count = std::min(count, (disk.now_.size() - std::min(first, disk.now_.size())) * 512);
            if (disk.bad_sector - first < count / 512) disk.bad_sector = 0;
            for (std::size_t done = 0; done < count; done += 512)
                disk.put(first + done / 512,
                         buffer != nullptr ? static_cast<const char *>(buffer) + done : nullptr);
            return static_cast<std::int64_t>(count);
        },
        .ioctl =
            [](dte &device, std::uint32_t code, void *argument) {
                auto &disk = of(device);
                if (disk.phase_ == phase::recording &&
                    (code == FS_DEV_FLUSH || code == FS_DEV_SYNC))
                    disk.flushes_.push_back(disk.writes_.size());
                if (code == FS_DEV_MEDIA)
                    *static_cast<fs_media_info *>(argument) = {
                        disk.now_.size() * 512, 512, 512,
                        FS_MEDIA_PRESENT | FS_MEDIA_READABLE |
                            (disk.write_protected ? FS_MEDIA_WRITE_PROTECTED : FS_MEDIA_WRITABLE),
                        disk.media_changes};
                if (code == FS_DEV_GET_WINDOW) *static_cast<fs_window *>(argument) = device.window;
                return code == FS_DEV_GEOMETRY ? -OS_ENOTSUP : 0;
            },
    };
    fs_device_install(name_, {.type = FS_TYPE_DISK, .state = this}, ops);
}

inline void cut_disk::put(std::uint64_t sector, const void *data) {
    const block *contents = &zeros;
    if (data != nullptr) {
        block &copy = (phase_ == phase::showing ? scratch_ : stored_).emplace_back();
        std::memcpy(copy.data(), data, copy.size());
        contents = &copy;
    }
    if (phase_ == phase::showing) return apply({sector, contents});
    if (phase_ == phase::recording) {
        before_.push_back({sector, now_[sector]});
        writes_.push_back({sector, contents});
    }
    now_[sector] = contents;
}

inline void cut_disk::rewind() {
    phase_ = phase::showing;
    for (; !before_.empty(); before_.pop_back())
        now_[before_.back().sector] = before_.back().contents;
    next_ = safe_ = 0;
}

template <typename work> void cut_disk::cut_behind_next(work look) {
    const std::size_t safe = *(std::ranges::upper_bound(flushes_, next_) - 1);
    for (; safe_ < safe; ++safe_) now_[writes_[safe_].sector] = writes_[safe_].contents;

    // The write itself and some of those before it; without it the state was shown before.
    const std::size_t open = next_ - safe_;
    constexpr std::size_t few = 4;
    const std::uint32_t states = open <= few ? 1U << open : 8;
    for (std::uint32_t state = 0; state < states; ++state) {
        for (std::size_t each = 0; each < open; ++each) {
            random_ = random_ * 1664525 + 1013904223;
            const bool kept = open <= few  ? (state >> each & 1) != 0
                              : state == 0 ? true
                              : state == 1 ? false
                                           : random_ >> 31 != 0;
            if (kept) apply(writes_[safe_ + each]);
        }
        apply(writes_[next_]);
        look();
        take_back();
    }
    ++next_;
}

} // namespace testing_fat
