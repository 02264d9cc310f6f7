// The TW9910 video decoders: one of four analogue inputs becomes the signal of each one's port.
#include "platform/cameras/cameras.h"
#include "platform/imagers/internal.h"
#include "platform/imagers/levels.h"
#include "platform/imagers/registers.h"
#include "platform/kernel/kernel.h"
#include "platform/machine/machine.h"
#include "platform/videoin/videoin.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>

namespace imagers {

namespace {

// The decoder needs a while to find the lines and fields of another camera.
constexpr std::int64_t lock_ns = 30'000'000;

class tw9910 : public register_chip {
  public:
    // A camera is connected to the input of its number at one of the board's decoders.
    tw9910(unsigned port, unsigned decoders, unsigned cameras) : register_chip(1, 1), port_(port) {
        for (unsigned n = port; n < std::min<std::size_t>(cameras, cameras_.size()); n += decoders)
            cameras_[n] = cameras::open(static_cast<int>(n) + 1);
        registers_[identity] = 0x5b;
        registers_[horizontal_active] = 720 & 0xff;
        registers_[high_bits] = 720 >> 8;
        registers_[contrast] = 100;
        registers_[blue_gain] = registers_[red_gain] = 128;
    }

    void plug(const videoin::standard &signal) {
        videoin::plug(
            port_, signal,
            [this](std::int64_t field, unsigned line, std::span<std::byte> pixels) {
                paint(field, line, pixels);
            },
            [this](std::int64_t field) { return begin_field(field); });
    }

  private:
    // The port's side; its thread only.
    bool begin_field(std::int64_t field) {
        std::unique_lock hold(lock_);
        seen_ = registers_;
        const std::int64_t switched = switched_ns_;
        const std::size_t before = input_before_;
        hold.unlock();

        const videoin::standard &signal = standard();
        const std::int64_t begin = field * signal.field_ns;
        const auto look = [&](std::size_t which) {
            return cameras_[which] != nullptr &&
                   cameras_[which]->look({signal.pixels, 2 * signal.lines}, begin / 1'000'000);
        };
        const std::int64_t line_ns = signal.picture_ns / signal.lines;
        lines_before_ = 0;
        if (begin < switched && look(before))
            lines_before_ = static_cast<unsigned>(
                std::min<std::int64_t>((switched - begin) / line_ns, signal.lines));
        before_ = cameras_[before].get();
        now_ = cameras_[input_of(seen_)].get();
        is_locked_ = begin >= switched + lock_ns;
        const bool pal = &signal == &videoin::pal;
        // A PAL signal is as strong as an NTSC signal at other gains.
        levels_.set({.contrast = seen_[contrast] / (pal ? 128.0 : 100.0) * cameras::daylight(),
                     .brightness = static_cast<std::int8_t>(seen_[brightness]),
                     .blue = seen_[blue_gain] / (pal ? 96.0 : 134.0),
                     .red = seen_[red_gain] / (pal ? 85.0 : 134.0)});
        return look(input_of(seen_));
    }

    void paint(std::int64_t field, unsigned line, std::span<std::byte> pixels) {
        const videoin::standard &signal = standard();
        cameras::view *const seen = line < lines_before_ ? before_ : now_;
        unsigned row = line + first_line();
        if (!is_locked_ && seen == now_) row += signal.lines / 3; // the picture rolls
        seen->paint(2 * (row % signal.lines) + (field & 1), pixels);
        if (const std::size_t left = 2 * first_pixel(); left > 0) {
            std::memmove(pixels.data(), pixels.data() + left, pixels.size() - left);
            std::ranges::fill(pixels.last(left), std::byte{16});
        }
        levels_.apply(pixels);
    }

    enum place : std::uint8_t {
        identity = 0x00,
        status = 0x01,
        input = 0x02,
        high_bits = 0x07, // of the four registers behind it, two each
        vertical_delay = 0x08,
        horizontal_delay = 0x0a,
        horizontal_active = 0x0b,
        brightness = 0x10,
        contrast = 0x11,
        blue_gain = 0x13,
        red_gain = 0x14,
        chosen_standard = 0x1c, // 0 NTSC, 1 PAL
    };
    static constexpr std::uint8_t no_signal = 0x80;
    using register_file = std::array<std::uint8_t, 256>;

    static std::size_t input_of(const register_file &registers) {
        return registers[input] >> 2 & 3;
    }
    const videoin::standard &standard() const {
        return seen_[chosen_standard] == 1 ? videoin::pal : videoin::ntsc;
    }
    int with_high_bits(place low, int shift) const {
        return seen_[low] | (seen_[high_bits] >> shift & 3) << 8;
    }
    unsigned first_line() const {
        const int blank = &standard() == &videoin::pal ? 23 : 21;
        return static_cast<unsigned>(std::max(with_high_bits(vertical_delay, 6) - blank, 0));
    }
    unsigned first_pixel() const {
        int delay = with_high_bits(horizontal_delay, 2);
        if (delay >= 512) delay -= 1024;
        const int first = delay + 710 - with_high_bits(horizontal_active, 0);
        return static_cast<unsigned>(std::clamp(first, 0, 718)) & ~1U;
    }

    std::uint32_t read(std::uint32_t number) override {
        std::lock_guard hold(lock_);
        if (number != status) return registers_[number & 0xff];
        cameras::view *const seen = cameras_[input_of(registers_)].get();
        return seen != nullptr && seen->has_signal() ? 0 : no_signal;
    }

    void write(std::uint32_t number, std::uint32_t value) override {
        std::unique_lock hold(lock_);
        const std::size_t before = input_of(registers_);
        registers_[number & 0xff] = static_cast<std::uint8_t>(value);
        if (number == input && input_of(registers_) != before) {
            input_before_ = before;
            switched_ns_ = kernel::now_ns();
        }
        hold.unlock();
        if (number == chosen_standard) plug(value == 1 ? videoin::pal : videoin::ntsc);
    }

    const unsigned port_;
    std::array<std::unique_ptr<cameras::view>, 4> cameras_;
    std::mutex lock_;
    register_file registers_{};
    std::size_t input_before_ = 0;
    std::int64_t switched_ns_ = 0;

    // Of the field that the port takes.
    register_file seen_{};
    cameras::view *before_ = nullptr;
    cameras::view *now_ = nullptr;
    unsigned lines_before_ = 0;
    bool is_locked_ = true;
    level_table levels_;
};

} // namespace

void attach_tw9910() {
    const auto count = static_cast<unsigned>(machine::decoders());
    const auto inputs = static_cast<unsigned>(machine::camera_inputs());
    for (unsigned n = 0; n < count; ++n) {
        auto *const decoder = new tw9910(n, count, inputs); // answers until the process is gone
        chip::board_i2c().attach(chip::video_decoder_address[n], *decoder);
        videoin::plug(n, videoin::pal, {}); // until the driver has chosen a standard
    }
}

} // namespace imagers
