#include "platform/videoin/videoin.h"

#include "platform/chip/chip.h"
#include "platform/dma/dma.h"
#include "platform/kernel/kernel.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

namespace videoin {

namespace {

struct window {
    unsigned begin, end;
};

window window_of(std::uint32_t value, unsigned limit) {
    return {std::min(value & 0xffff, limit), std::min(value >> 16, limit)};
}

class port : public chip::device {
  public:
    std::uint32_t read(std::uint32_t offset, unsigned) override {
        std::lock_guard hold(lock_);
        return registers_.at(offset / 4);
    }

    void write(std::uint32_t offset, std::uint32_t value, unsigned) override {
        std::lock_guard hold(lock_);
        const bool ran = runs();
        registers_.at(offset / 4) = value;
        if (ran == runs()) return;
        if (runs()) {
            next_field_ = field_after(kernel::now_ns());
            if (thread_ == nullptr)
                thread_ = kernel::thread_create(
                    "video in", [](void *self) { static_cast<port *>(self)->deliver_fields(); },
                    this, 0, 25);
        }
        changed_.post();
    }

    void plug(const standard &signal, scene picture) {
        std::lock_guard hold(lock_);
        signal_ = signal;
        picture_ = picture;
        next_field_ = field_after(kernel::now_ns());
        changed_.post();
    }

  private:
    std::uint32_t &control() { return registers_[0]; }
    bool runs() { return (control() & (run | enable)) == (run | enable); }

    std::uint32_t field_after(std::int64_t now) {
        const auto next = static_cast<std::uint32_t>(now / signal_.field_ns + 1);
        return (control() & whole_frames) != 0 ? (next + 1) & ~1U : next;
    }

    // Milliseconds until the next field's picture is complete.
    std::int64_t time_left() {
        std::lock_guard hold(lock_);
        if (!runs() || picture_ == nullptr) return kernel::forever;
        const std::int64_t end = next_field_ * signal_.field_ns + signal_.picture_ns;
        return std::max<std::int64_t>((end - kernel::now_ns() + 999'999) / 1'000'000, 0);
    }

    [[noreturn]] void deliver_fields() {
        for (;;) {
            const std::int64_t left = time_left();
            if (left == 0)
                deliver_field();
            else
                changed_.wait(left);
        }
    }

    void deliver_field() {
        std::unique_lock hold(lock_);
        if (!runs() || picture_ == nullptr) return;
        const std::uint32_t field = next_field_;
        // Whoever comes too late misses whole frames, so that first and second fields stay in turn.
        do next_field_ += next_field_ == field ? 1 : 2;
        while ((next_field_ + 1) * signal_.field_ns < kernel::now_ns());
        if ((control() & continuous) == 0) control() &= ~std::uint32_t{run};
        const standard signal = signal_;
        const scene picture = picture_;
        window lines = {0, signal.lines};
        window pixels = {0, signal.pixels};
        if ((registers_[1] & cropping_mode) != 0) {
            lines = window_of(registers_[2], 2 * signal.lines);
            lines = {lines.begin / 2, lines.end / 2};
            pixels = window_of(registers_[3], signal.pixels);
        }
        hold.unlock();

        if (pixels.end <= pixels.begin || !dma::is_running(chip::video_in_dma_channel)) return;
        line_.resize(2 * signal.pixels);
        for (unsigned line = lines.begin; line < lines.end; ++line) {
            picture(field, line, line_);
            dma::feed(chip::video_in_dma_channel,
                      std::span(line_).subspan(2 * pixels.begin, 2 * (pixels.end - pixels.begin)));
        }
    }

    std::mutex lock_;
    std::array<std::uint32_t, 8> registers_{};
    standard signal_ = pal;
    scene picture_ = test_picture;
    std::uint32_t next_field_ = 0;
    kernel::thread *thread_ = nullptr;
    kernel::semaphore changed_;
    std::vector<std::byte> line_; // the thread's
};

port &the_port() {
    static port &model = *new port; // its thread runs until the process is gone
    return model;
}

} // namespace

void test_picture(std::uint32_t field, unsigned line, std::span<std::byte> pixels) {
    struct bar {
        std::uint8_t blue, red, luma;
    };
    static constexpr bar bars[] = {{128, 128, 235}, {16, 146, 210}, {166, 16, 170}, {54, 34, 145},
                                   {202, 222, 106}, {90, 240, 81},  {240, 110, 41}, {128, 128, 16}};
    // Two pixels share their colour.
    const std::size_t pairs = pixels.size() / 4;
    std::size_t pair = 0;
    for (std::size_t n = 0; n < std::size(bars); ++n)
        for (; pair < pairs * (n + 1) / std::size(bars); ++pair) {
            pixels[4 * pair] = std::byte{bars[n].blue};
            pixels[4 * pair + 2] = std::byte{bars[n].red};
            pixels[4 * pair + 1] = pixels[4 * pair + 3] = std::byte{bars[n].luma};
        }
    pixels[1] = static_cast<std::byte>(line);
    pixels[3] = static_cast<std::byte>(field);
}

void attach() {
    [[maybe_unused]] static const bool once = [] {
        chip::attach_device(chip::video_in_base, 0x20, the_port());
        return true;
    }();
}

void plug(const standard &signal, scene picture) {
    the_port().plug(signal, picture);
}

} // namespace videoin
