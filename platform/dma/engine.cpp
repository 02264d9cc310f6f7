/*
 * Moves rows of bytes between devices and memory, or within memory, along chains of descriptors.
 * Starting a channel loads its first descriptor; then `feed` fills rows as a device delivers,
 * `drain` hands a device the rows of one descriptor, and `copy` works through a whole chain,
 * normally on the thread that `engine` creates at the first copy. A channel's lock guards its
 * state, but `work` lets go of it while rows move and relies on `memory_bus`, which its callers
 * hold. A chain that ends or fails goes through `stop`, which raises the common interrupt.
 */
#include "platform/dma/dma.h"

#include "platform/chip/chip.h"
#include "platform/kernel/kernel.h"
#include "runtime/bytes/bytes.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>

namespace dma {

namespace {

// Held while a device or a copy goes through whole pictures, so that neither sees half of what the
// other does. Taken before a channel's lock.
std::mutex memory_bus;

class channel {
  public:
    std::uint32_t read(std::uint32_t offset) {
        std::lock_guard hold(lock_);
        switch (offset) {
        case descriptor_register: return first_;
        case control_register: return running_;
        case status_register: return status_;
        default: return 0;
        }
    }

    void write(std::uint32_t offset, std::uint32_t value) {
        std::unique_lock hold(lock_);
        switch (offset) {
        case descriptor_register: first_ = value; break;
        case control_register:
            running_ = value == 1;
            if (running_) {
                // A new number for each start lets `feed` tell a late line from one of this
                // transfer. Past the largest number it goes on with 1, as 0 means that none runs.
                number_ = std::max(number_ + 1, 1U);
                // Comes after `running_` is set, because a bad first descriptor makes `load` clear
                // it again.
                load(first_);
            }
            if (running_ || !in_use_) break;
            // Once a stop returns, the driver may use the memory for something else, so it waits
            // here for the rows still moving. The channel's lock must be free by then: `work`
            // needs it to finish, and its caller holds the bus until it has.
            hold.unlock();
            { std::lock_guard until_the_memory_is_free(memory_bus); }
            break;
        case status_register: status_ &= ~value; break;
        default: break;
        }
    }

    unsigned running_transfer() {
        std::lock_guard hold(lock_);
        return running_ ? number_ : 0;
    }

    bool feed(unsigned transfer, std::span<const std::byte> line) {
        std::lock_guard hold(lock_);
        if (transfer != number_) return false;
        while (running_ && !line.empty()) {
            const std::size_t part = std::min<std::size_t>(row_bytes_ - filled_, line.size());
            std::copy_n(line.begin(), part, row_ + filled_);
            line = line.subspan(part);
            filled_ += static_cast<std::uint32_t>(part);
            // Without `row_per_line_`, a line of 100 bytes fills two rows of 40 and leaves 20 in a
            // third, where the next line goes on. With it, the same line fills one row and the
            // rest is dropped, while a short line leaves the end of its row as it was.
            if (filled_ < row_bytes_ && !row_per_line_) break;
            end_row();
            if (row_per_line_) break;
        }
        // Already false for the line that completes the last row of the chain.
        return running_;
    }

    bool drain(const row_taker &take) {
        std::lock_guard bus(memory_bus);
        std::unique_lock hold(lock_);
        if (!running_) return false;
        work(hold, [&](unsigned row, const std::byte *from, std::byte *, std::uint32_t count) {
            if (take) take(row, {from, count});
        });
        return true;
    }

    void copy() {
        std::lock_guard bus(memory_bus);
        std::unique_lock hold(lock_);
        // Each round does one descriptor, and its end either loads the next or clears `running_`.
        while (running_)
            work(hold, [](unsigned, const std::byte *from, std::byte *to, std::uint32_t count) {
                std::copy_n(from, count, to);
            });
    }

  private:
    // Goes through the rows of the current descriptor. Whoever looks at the registers needn't wait.
    template <typename Move> void work(std::unique_lock<std::mutex> &hold, const Move &move) {
        // The rows are walked with copies of the fields, as register writes may come in while the
        // lock is free.
        const std::byte *from = row_;
        std::byte *to = target_;
        const std::uint32_t count = row_bytes_;
        const std::size_t step = std::size_t{count} + skip_;
        // Without a target the step is 0, so that the null pointer stays where it is.
        const std::size_t target_step = to != nullptr ? std::size_t{count} + target_skip_ : 0;
        const std::uint32_t rows = rows_;
        in_use_ = true;
        hold.unlock();
        for (unsigned row = 0; row < rows; ++row, from += step, to += target_step)
            move(row, from, to, count);
        hold.lock();
        in_use_ = false;
        // After a stop in the meantime the chain must neither go on nor report that it finished.
        if (running_) end_descriptor();
    }

    void end_row() {
        filled_ = 0;
        row_ += row_bytes_ + skip_;
        if (--rows_ == 0) end_descriptor();
    }

    // The interrupt comes once for the chain, not for each descriptor.
    void end_descriptor() {
        if (next_ != 0)
            load(next_);
        else
            stop(finished);
    }

    // Fails the transfer if the descriptor or its rows don't lie in memory. The row size and count
    // must be stored before `place_of` is called, which computes with them.
    void load(std::uint32_t address) {
        const auto *const words = static_cast<const std::byte *>(chip::host_pointer(address));
        if (words == nullptr) return stop(failed);
        next_ = bytes::load_le32(words + descriptor::next);
        row_bytes_ = bytes::load_le32(words + descriptor::row_bytes);
        rows_ = bytes::load_le32(words + descriptor::rows);
        skip_ = bytes::load_le32(words + descriptor::skip);
        row_per_line_ =
            (bytes::load_le32(words + descriptor::flags) & descriptor::row_per_line) != 0;
        filled_ = 0;
        row_ = place_of(bytes::load_le32(words + descriptor::memory), skip_);
        target_skip_ = bytes::load_le32(words + descriptor::target_skip);
        const std::uint32_t target = bytes::load_le32(words + descriptor::target);
        target_ = target != 0 ? place_of(target, target_skip_) : nullptr;
        if (row_ == nullptr || (target != 0 && target_ == nullptr)) stop(failed);
    }

    // Null unless all rows lie in the memory.
    std::byte *place_of(std::uint32_t begin, std::uint32_t skip) const {
        // The gap after the last row needn't fit: 3 rows of 100 bytes with gaps of 28 take 3 * 128
        // - 28 = 356 bytes. The uncached bit is no part of the place and is masked out.
        const std::uint64_t end = (begin & ~chip::uncached) +
                                  std::uint64_t{rows_} * (std::uint64_t{row_bytes_} + skip) - skip;
        if (row_bytes_ == 0 || rows_ == 0 || end > chip::memory_end) return nullptr;
        return static_cast<std::byte *>(chip::host_pointer(begin));
    }

    void stop(status why) {
        running_ = false;
        // Adds to what is there; the bits stay until the driver writes ones to them.
        status_ |= why;
        kernel::interrupt_raise(chip::dma_vector);
    }

    std::mutex lock_;
    std::uint32_t first_ = 0;
    std::uint32_t status_ = 0;
    bool running_ = false;
    unsigned number_ = 0; // of the transfer that was started last
    bool in_use_ = false; // the memory, without the lock
    // The descriptor at work.
    std::uint32_t next_ = 0, row_bytes_ = 0, rows_ = 0, skip_ = 0;
    bool row_per_line_ = false;
    std::byte *row_ = nullptr;
    std::uint32_t filled_ = 0;
    std::byte *target_ = nullptr;
    std::uint32_t target_skip_ = 0;
};

class engine : public chip::device {
  public:
    std::uint32_t read(std::uint32_t offset, unsigned) override {
        // Offset 0x64 is register 4 of channel 3.
        return channels_[offset / 0x20].read(offset % 0x20);
    }
    void write(std::uint32_t offset, std::uint32_t value, unsigned) override {
        channels_[offset / 0x20].write(offset % 0x20, value);
        // The channel's own write comes first, so that the copying thread finds the transfer
        // running when it wakes.
        if (offset == channel_base(copy_channel) - chip::dma_base + control_register && value == 1)
            start_copy();
    }
    std::array<channel, channels> channels_;

  private:
    void start_copy() {
        // The exchange lets only one start create the thread, even if two come at once.
        if (!copier_.exchange(true))
            kernel::thread_create(
                "dma copy", [](void *self) { static_cast<engine *>(self)->copy_for_ever(); }, this,
                0, 29);
        copies_.post();
    }
    [[noreturn]] void copy_for_ever() {
        for (;;) {
            copies_.wait();
            // Keeps the interrupt from `stop` off this thread until `copy` has released both
            // locks, since its handler has to read this channel's status. `feed` and `drain` below
            // do the same.
            kernel::interrupt_hold until_the_channel_has_let_go;
            channels_[copy_channel].copy();
        }
    }

    std::atomic<bool> copier_{false};
    kernel::semaphore copies_;
};

engine &the_engine() {
    static engine &model = *new engine; // devices deliver until the process is gone
    return model;
}

} // namespace

void attach() {
    // A static's initialiser runs once, also when several threads call, so the device isn't
    // attached twice.
    [[maybe_unused]] static const bool once = [] {
        chip::attach_device(chip::dma_base, 0x20 * channels, the_engine());
        return true;
    }();
}

unsigned running_transfer(unsigned channel) {
    return the_engine().channels_[channel].running_transfer();
}

bool feed(unsigned channel, unsigned transfer, std::span<const std::byte> line) {
    kernel::interrupt_hold until_the_channel_has_let_go;
    return the_engine().channels_[channel].feed(transfer, line);
}

bool drain(unsigned channel, const row_taker &take) {
    kernel::interrupt_hold until_the_channel_has_let_go;
    // Does a waiting copy on this thread if the copying thread hasn't got to it, or waits for the
    // bus if it has. That thread then finds nothing running and goes back to sleep.
    the_engine().channels_[copy_channel].copy(); // was begun before, and takes less than a field
    return the_engine().channels_[channel].drain(take);
}

} // namespace dma
