/*
 * Models each video input as eight registers and a thread that follows the signal's clock. Field n
 * begins at n * field_ns of kernel time, so the numbers follow from the time and need no counter.
 * The thread raises the frame-sync pin when a field's picture begins; when it ends, it updates the
 * registers, feeds the lines to the DMA channel and lowers the pin. Register writes, pin watching
 * and plug() change the state under lock_ and wake the thread, which then works out its next
 * moment anew. Scenes, presence checks, DMA and the thread's pin changes run without the lock.
 */
#include "platform/videoin/videoin.h"

#include "platform/chip/chip.h"
#include "platform/chip/gpio.h"
#include "platform/dma/dma.h"
#include "platform/kernel/kernel.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

namespace videoin {

namespace {

// The end is exclusive.
struct window {
    unsigned begin, end;
};

// Both halves are cut to the limit: 0x03000010 with a limit of 720 gives 16 to 720. The end may
// still lie before the beginning.
window window_of(std::uint32_t value, unsigned limit) {
    return {std::min(value & 0xffff, limit), std::min(value >> 16, limit)};
}

class port : public chip::device {
  public:
    explicit port(unsigned number)
        : sync_pin_(chip::frame_sync_pin[number]), channel_(chip::video_in_dma_channel[number]) {
        chip::board_pins().drive(sync_pin_, false);
        chip::board_pins().watch(sync_pin_, [this](bool wanted) {
            std::lock_guard hold(lock_);
            // Nobody followed the signal until now, so next_ may be long past. It restarts with a
            // field that is yet to begin.
            if (!runs() && !sync_wanted_) next_ = {field_after(kernel::now_ns()), false};
            sync_wanted_ = wanted;
            wake();
        });
    }

    std::uint32_t read(std::uint32_t offset, unsigned) override {
        std::lock_guard hold(lock_);
        return place(offset);
    }

    void write(std::uint32_t offset, std::uint32_t value, unsigned) override {
        std::lock_guard hold(lock_);
        const bool ran = runs();
        place(offset) = value;
        // Only starting or stopping concerns the thread; other values are read from the registers
        // when a field ends.
        if (ran == runs()) return;
        // The field under way is not taken. This comes after the store, because field_after()
        // looks at whole_frames in the new control value.
        if (runs()) first_field_ = field_after(kernel::now_ns());
        wake();
    }

    void plug(const standard &signal, scene picture, presence present) {
        std::lock_guard hold(lock_);
        signal_ = signal;
        picture_ = std::move(picture);
        present_ = std::move(present);
        // Another field_ns numbers the same instant differently, so both field numbers are
        // computed again for the new signal.
        first_field_ = field_after(kernel::now_ns());
        next_ = {first_field_, false};
        wake();
    }

  private:
    // What the signal does next: a field's picture begins, or ends.
    struct moment {
        std::int64_t field = 0;
        bool end = false;
    };

    // Offsets are in bytes, registers in words. at() throws for offsets from 0x20 on.
    std::uint32_t &place(std::uint32_t offset) { return registers_.at(offset / 4); }
    std::uint32_t &control() { return place(control_register); }
    bool runs() { return (control() & (run | enable)) == (run | enable); }

    std::int64_t field_after(std::int64_t now) {
        // At 50 ms of a 20 ms signal, field 2 is under way and 3 is next. With whole_frames it
        // becomes 4, the next even number; a 4 would stay 4.
        const std::int64_t next = now / signal_.field_ns + 1;
        return (control() & whole_frames) != 0 ? (next + 1) & ~1 : next;
    }

    void wake() {
        // Created at the first need and kept from then on. Callers hold lock_, so there can't be
        // two.
        if (thread_ == nullptr && (runs() || sync_wanted_))
            thread_ = kernel::thread_create(
                "video in", [](void *self) { static_cast<port *>(self)->follow_signal(); }, this, 0,
                25);
        // Ends a wait that was computed from the old state.
        changed_.post();
    }

    // Milliseconds until the next moment that somebody is interested in.
    std::int64_t time_left() {
        if (!runs() && !sync_wanted_) return kernel::forever;
        const std::int64_t now = kernel::now_ns();
        // Whoever comes too late misses whole frames, so that first and second fields stay in turn,
        // and a first one gets the second of its own frame.
        const std::int64_t behind = now / signal_.field_ns - next_.field;
        // Only a first field jumps, and by an even number: with 10 due while 15 is under way,
        // behind is 5 and the port goes on with 14. A second field that is due gets finished
        // first.
        if (behind >= 2 && next_.field % 2 == 0) next_ = {next_.field + (behind & ~1), false};
        // The beginning only moves the pin, so without a watcher the thread sleeps through to the
        // end.
        if (!sync_wanted_) next_.end = true;
        const std::int64_t begin = next_.field * signal_.field_ns;
        const std::int64_t due = next_.end ? begin + signal_.picture_ns : begin;
        // Rounds up, so that 0 means the moment has really come. Rounding down would return 0 up
        // to a millisecond early.
        return std::max<std::int64_t>((due - now + 999'999) / 1'000'000, 0);
    }

    [[noreturn]] void follow_signal() {
        for (;;) {
            std::unique_lock hold(lock_);
            const std::int64_t left = time_left();
            if (left != 0) {
                // Registers must stay accessible during the wait; the state is then read anew in
                // the next turn.
                hold.unlock();
                changed_.wait(left);
            } else if (next_.end) {
                end_field(hold);
            } else {
                begin_field(hold);
            }
        }
    }

    void begin_field(std::unique_lock<std::mutex> &hold) {
        // Set before unlocking, since plug() may replace next_ as soon as the lock is free.
        next_.end = true;
        const std::int64_t field = next_.field;
        const bool is_plugged = picture_ != nullptr;
        const presence present = present_;
        hold.unlock();
        if (is_plugged && (!present || present(field))) chip::board_pins().drive(sync_pin_, true);
    }

    void end_field(std::unique_lock<std::mutex> &hold) {
        // One that is started from here on waits for a field of its own.
        const unsigned transfer = dma::running_transfer(channel_);
        const std::int64_t field = next_.field;
        next_ = {field + 1, false};
        ++place(count_register);
        // Fields from before the port was started are counted, but neither recorded nor delivered.
        const bool wanted = runs() && field >= first_field_;
        if (wanted) {
            place(field_register) = static_cast<std::uint32_t>(field);
            place(begin_register) = chip::hw_ticks_at(field * signal_.field_ns);
            // A single capture stops before its lines are delivered, so software may already set
            // `run` again meanwhile; that start then waits for a later field.
            if ((control() & continuous) == 0) control() &= ~std::uint32_t{run};
        }
        // Copies, because plug() may replace the originals once the lock is released.
        const standard signal = signal_;
        const scene picture = picture_;
        const presence present = present_;
        window lines = {0, signal.lines};
        window pixels = {0, signal.pixels};
        if ((place(mode_register) & cropping_mode) != 0) {
            // The register counts lines of a frame, which has two fields: with 288 lines each, 100
            // to 500 of 576 become 50 to 250.
            lines = window_of(place(line_window_register), 2 * signal.lines);
            lines = {lines.begin / 2, lines.end / 2};
            pixels = window_of(place(pixel_window_register), signal.pixels);
        }
        hold.unlock();

        if (wanted && picture && (!present || present(field)))
            deliver(transfer, field, picture, signal, lines, pixels);
        chip::board_pins().drive(sync_pin_, false);
    }

    void deliver(unsigned transfer, std::int64_t field, const scene &picture,
                 const standard &signal, window lines, window pixels) {
        // Without this check, a reversed window would wrap around in the unsigned subtraction
        // below.
        if (pixels.end <= pixels.begin || transfer == 0) return;
        // The scene paints the full width at two bytes a pixel; the pixel window is cut out
        // afterwards.
        line_.resize(2 * signal.pixels);
        for (unsigned line = lines.begin; line < lines.end; ++line) {
            picture(field, line, line_);
            if (!dma::feed(
                    channel_, transfer,
                    std::span(line_).subspan(2 * pixels.begin, 2 * (pixels.end - pixels.begin))))
                break; // the next transfer begins with the next field
        }
    }

    const unsigned sync_pin_;
    const unsigned channel_;
    std::mutex lock_;
    std::array<std::uint32_t, 8> registers_{};
    standard signal_ = pal;
    scene picture_ = test_picture;
    presence present_;
    bool sync_wanted_ = false;
    // Later than the field under way at the start, and even with whole_frames.
    std::int64_t first_field_ = 0; // that the running port takes
    moment next_;
    kernel::thread *thread_ = nullptr;
    kernel::semaphore changed_;
    // Used by deliver() alone, hence without lock_; kept to reuse its memory.
    std::vector<std::byte> line_; // the thread's
};

// The first call creates the models, whether it comes from attach() or plug(). They are never
// deleted, as their threads keep using them.
port &model_of(unsigned number) {
    // Their threads run until the process is gone.
    static const auto models = [] {
        std::array<port *, ports> all{};
        for (unsigned n = 0; n < ports; ++n) all[n] = new port(n);
        return all;
    }();
    return *models.at(number);
}

} // namespace

void test_picture(std::int64_t field, unsigned line, std::span<std::byte> pixels) {
    struct bar {
        std::uint8_t blue, red, luma;
    };
    static constexpr bar bars[] = {{128, 128, 235}, {16, 146, 210}, {166, 16, 170}, {54, 34, 145},
                                   {202, 222, 106}, {90, 240, 81},  {240, 110, 41}, {128, 128, 16}};
    // Two pixels share their colour.
    const std::size_t pairs = pixels.size() / 4;
    std::size_t pair = 0;
    // `pair` runs on from bar to bar. A line of 720 pixels has 360 pairs, 45 for each of the 8
    // bars; widths that don't divide evenly still get filled to the last pair.
    for (std::size_t n = 0; n < std::size(bars); ++n)
        for (; pair < pairs * (n + 1) / std::size(bars); ++pair) {
            pixels[4 * pair] = std::byte{bars[n].blue};
            pixels[4 * pair + 2] = std::byte{bars[n].red};
            pixels[4 * pair + 1] = pixels[4 * pair + 3] = std::byte{bars[n].luma};
        }
    // Overwrites the luma of the first bar's first two pixels, so the line needs at least four
    // bytes.
    pixels[1] = static_cast<std::byte>(line);
    pixels[3] = static_cast<std::byte>(field);
}

void attach() {
    // The static's initialisation runs once, even if several threads call at the same time.
    [[maybe_unused]] static const bool once = [] {
        for (unsigned n = 0; n < ports; ++n)
            chip::attach_device(chip::video_in_base[n], 0x20, model_of(n));
        return true;
    }();
}

void plug(unsigned port, const standard &signal, scene picture, presence present) {
    model_of(port).plug(signal, std::move(picture), std::move(present));
}

} // namespace videoin
